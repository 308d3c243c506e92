#pragma once
// The extrude tool; so far only what it sends.

#include <string>
#include <vector>

#include "wire/KBase.h"

class T_Extrude {
public:
    struct KAddFace : KBase { // one face, without holes
        std::string cmd = "edit_add_face";
        std::vector<double> v_list; // its corners in the opened group's inches, three numbers each
    };
};
BOOST_DESCRIBE_STRUCT(T_Extrude::KAddFace, (KBase), (cmd, v_list))
