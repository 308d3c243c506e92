#pragma once

#include <boost/describe/class.hpp>

#include "engine/scene/Object.h"

// The root of the model that is open.
class Model : public engine::Component {
public:
    void OnCreated() override;
};
BOOST_DESCRIBE_STRUCT(Model, (engine::Component), ())
