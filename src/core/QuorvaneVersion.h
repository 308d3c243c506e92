#pragma once

#include <boost/describe/class.hpp>

#include "engine/scene/Object.h"

inline constexpr const char* QUORVANE_VERSION = "28.0.0"; // as people read it
inline constexpr int RB_VERSION_ID = 280000;              // as desktops and reports get it

// Makes the text beside it tell the program's version.
class QuorvaneVersion : public engine::Component {
public:
    void OnStart() override;
};
BOOST_DESCRIBE_STRUCT(QuorvaneVersion, (engine::Component), ())
