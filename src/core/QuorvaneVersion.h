#pragma once

#include <boost/describe/class.hpp>

#include "engine/scene/Object.h"

// Makes the text beside it tell the program's version.
class QuorvaneVersion : public engine::Component {
public:
    void OnStart() override;
};
BOOST_DESCRIBE_STRUCT(QuorvaneVersion, (engine::Component), ())
