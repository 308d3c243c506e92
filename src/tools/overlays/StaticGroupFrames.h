#pragma once
// Frames round the groups and components of the opened group, for people who want to see them.
// Stands on an object with two O_InstancedBoxEdges: the first for groups, the second for
// components. Main thread.

#include "core/NotAlignedBounds.h"
#include "geometry/GroupGeometry.h"
#include "tools/overlays/O_Instanced.h"

class StaticGroupFrames : public engine::Component {
public:
    // After a change of the model or of the option.
    static void UpdateGroupFrames();
    // False: nobody knows how large it is.
    static bool TryGetNABounds(const GroupGeometry& topggeom, NotAlignedBounds& nabounds,
                               float expand_extra);

    void OnCreated() override; // offers itself (core/Offered.h)
    void OnDestroyed() override;

private:
    void Rebuild();
};
BOOST_DESCRIBE_STRUCT(StaticGroupFrames, (engine::Component), ())
