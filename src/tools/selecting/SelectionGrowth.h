#pragma once
// Adds to the selection what a walk through the model finds around it. The walk runs in the
// background, since it may pass a hundred thousand faces; what it has found is selected in one step
// when it ends, unless something else has been selected meanwhile.
//
// Main thread. One walk at a time: a newer one takes its place.

#include "core/FunctionRef.h"
#include "tools/selecting/PickedItems.h"

struct SelectionGrowth {
    // Runs in the background. It may stop where `goes_on` says no: then nobody waits any more.
    using Walk =
        std::function<PickedItems(const Geometry::BVHAccess& access, FunctionRef<bool()> goes_on)>;

    static void Begin(Walk walk);
    static void GiveUp();
};
