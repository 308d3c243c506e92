#pragma once
// The sculpt tool; so far only what it sends.

#include <string>
#include <vector>

#include "wire/KBase.h"

class T_Smoove {
public:
    struct KSculpt : KBase {
        std::string cmd = "edit_sculpt";
        std::vector<double> vv; // six numbers a vertex: where it is, and where it goes
        std::vector<int> edges; // two vertices an edge; the second as ~j: soft and smooth
    };
};
BOOST_DESCRIBE_STRUCT(T_Smoove::KSculpt, (KBase), (cmd, vv, edges))
