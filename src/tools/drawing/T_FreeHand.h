#pragma once
// The freehand curve tool; so far only what it sends.

#include <string>
#include <vector>

#include "wire/KBase.h"

class T_FreeHand {
public:
    struct KAddCurve : KBase { // one line through at least two points
        std::string cmd = "edit_add_curve";
        std::vector<double> v_list; // in the opened group's inches, three numbers each
    };
};
BOOST_DESCRIBE_STRUCT(T_FreeHand::KAddCurve, (KBase), (cmd, v_list))
