#pragma once
// What edits ask of the selection: the records that pick its items on the desktop, and which of
// them may be changed. Main thread.

#include "geometry/NativeTransform.h"
#include "tools/snapping/Picks.h"
#include "wire/KBase.h"

struct SelectionQueries {
    // Adds at most one record; none for what the desktop can't name. `nat`: of the opened group.
    static void AddPickMsg(const NativeTransform& nat, RecordList& msgs, const Picks::Pick& sel,
                           bool allow_vertex = false);
    static bool AnyUnlockedSelection();
    static std::vector<Picks::Pick> GetUnlockedSelection();
    static std::vector<std::shared_ptr<GroupGeometry>> EnumUnlockedSelectedComponentInstances();
};
