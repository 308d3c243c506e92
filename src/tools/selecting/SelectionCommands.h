#pragma once
// What menus ask about the selection, to know which lines make sense. Main thread.

#include "geometry/GroupGeometry.h"
#include "tools/snapping/Picks.h"

struct SelectionCommands {
    struct SingleGroup {
        std::shared_ptr<GroupGeometry> group;
        bool locked = false;
        explicit operator bool() const { return group != nullptr; }
    };
    // If exactly one thing is selected, and it is a group or component of the opened group.
    static SingleGroup SingleSelectedGroup();

    // `realgroup`: pictures don't count. `unlocked`: nor do locked ones.
    static bool IsSelectableGroup(const Picks::Select& sel, bool realgroup, bool unlocked);
    static int CountSelectedGroups(bool realgroup, bool unlocked);

    struct Faces {
        int count = 0;
        bool any_surface = false; // one of them has a soft edge
    };
    static Faces CountSelectedFaces();

    struct Edges {
        bool any = false, is_part_of_curve = false;
        explicit operator bool() const { return any; }
    };
    static Edges AnySelectedEdge();
    static bool AnySelectionAtAll();
};
