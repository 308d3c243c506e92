#pragma once
// Tells the desktop what is selected here.

#include "wire/KBase.h"

struct KSelection : KBase {
    std::string cmd = "selection";
    std::vector<int> id_list; // faces and groups
    std::vector<double> v;    // both ends of each edge
};
BOOST_DESCRIBE_STRUCT(KSelection, (KBase), (cmd, id_list, v))
