#pragma once
// The arc tool; so far only what it sends.

#include <string>
#include <vector>

#include "wire/KBase.h"

class T_PencilArc {
public:
    struct KArc : KBase { // in the model's inches
        std::string cmd = "edit_arc";
        std::vector<double> center, xaxis, normal;
        double radius = 0, start_angle = 0, end_angle = 0; // radians
        int numsegs = 0;
    };
};
BOOST_DESCRIBE_STRUCT(T_PencilArc::KArc, (KBase),
                      (cmd, center, xaxis, normal, radius, start_angle, end_angle, numsegs))
