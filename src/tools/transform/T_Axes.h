#pragma once
// Moves and turns the model's axes; so far only what it sends.

#include <string>
#include <vector>

#include "wire/KBase.h"

class T_Axes {
public:
    struct KMoveAxes : KBase { // in the opened group's inches and axes
        std::string cmd = "edit_move_axes";
        std::vector<double> org, x, y, z; // red, green and the upright blue axis
    };
};
BOOST_DESCRIBE_STRUCT(T_Axes::KMoveAxes, (KBase), (cmd, org, x, y, z))
