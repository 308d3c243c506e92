#pragma once
// How an edit tells the desktop which entities it works on: one record for each pick, before the
// record of the edit itself.

#include "wire/KBase.h"

struct KPickFace : KBase {
    std::string cmd = "edit_pick_face";
    int id = 0;
};
struct KPickVertices : KBase {
    std::string cmd = "edit_pick_vertices";
    int id = 0; // of a face or edge that has them
    std::vector<double> v_list;
};
struct KPickGroup : KBase {
    std::string cmd = "edit_pick_group";
    int id = 0;
};
struct KPickEdge : KBase { // names the edge, not a direction
    std::string cmd = "edit_pick_edge";
    std::vector<double> v1, v2;
};
struct KPickNewEdge : KBase { // drawn first, if there is none between the two
    std::string cmd = "edit_pick_new_edge";
    std::vector<double> v1, v2;
};
struct KMove : KBase { // what was picked
    std::string cmd = "edit_move";
    int copy = 0;              // so many copies, each one step further; 0: itself
    std::vector<double> delta; // one step: a vector, or a matrix of 16 numbers
};
BOOST_DESCRIBE_STRUCT(KPickFace, (KBase), (cmd, id))
BOOST_DESCRIBE_STRUCT(KPickVertices, (KBase), (cmd, id, v_list))
BOOST_DESCRIBE_STRUCT(KPickGroup, (KBase), (cmd, id))
BOOST_DESCRIBE_STRUCT(KPickEdge, (KBase), (cmd, v1, v2))
BOOST_DESCRIBE_STRUCT(KPickNewEdge, (KBase), (cmd, v1, v2))
BOOST_DESCRIBE_STRUCT(KMove, (KBase), (cmd, copy, delta))
