#pragma once
// Circles and polygons; so far only what they send.

#include <string>
#include <vector>

#include "wire/KBase.h"

class T_Circle {
public:
    struct KCircle : KBase {
        std::string cmd = "edit_circle";
        int numsegs = 0;
        int smooth = 0;            // 1: a circle, 0: a polygon
        std::vector<double> delta; // places the unit circle; 16 numbers
    };
};
BOOST_DESCRIBE_STRUCT(T_Circle::KCircle, (KBase), (cmd, numsegs, smooth, delta))
