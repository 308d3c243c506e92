#pragma once
// What the commands on the selection tell the desktop, apart from picks and those that say nothing
// but their name.

#include "wire/KBase.h"

struct KUndoHistory : KBase {
    std::string cmd = "undo_history";
    int delta = 0; // steps; below 0 undoes, above 0 redoes
};
struct KExplode : KBase {
    std::string cmd = "edit_explode";
    int id = 0; // of the placed group
};
struct KEdgeOption : KBase { // of the edges picked before
    std::string cmd = "edit_edge_option";
    int mask = 3; // which flags change: 1 soft, 2 smooth
    int set = 0;  // what they become
};
struct KSave : KBase {
    std::string cmd = "save";
    std::string filename; // on the desktop, with its path
};
struct KOpenCloseGroup : KBase {
    static constexpr int ALL_LEVELS = 9999;
    std::string cmd = "open_close_group";
    int id = 0;          // of the placed group to open; 0: closes
    int close_group = 0; // levels to close; 0: opens
};
BOOST_DESCRIBE_STRUCT(KUndoHistory, (KBase), (cmd, delta))
BOOST_DESCRIBE_STRUCT(KExplode, (KBase), (cmd, id))
BOOST_DESCRIBE_STRUCT(KEdgeOption, (KBase), (cmd, mask, set))
BOOST_DESCRIBE_STRUCT(KSave, (KBase), (cmd, filename))
BOOST_DESCRIBE_STRUCT(KOpenCloseGroup, (KBase), (cmd, id, close_group))
