#pragma once
// Frames round the groups and components of the opened group, for people who want to see them.
// Stands on an object with two O_InstancedBoxEdges: the first for groups, the second for
// components. Main thread.

#include "core/NotAlignedBounds.h"
#include "geometry/Geometry.h"
#include "tools/overlays/O_Instanced.h"

class StaticGroupFrames : public engine::Component {
public:
    // After a change of the model or of the option.
    static void UpdateGroupFrames();
    // None: nobody knows how large it is. On any thread.
    static std::optional<NotAlignedBounds> TryGetNABounds(const Geometry::ReadAccess& access,
                                                          const GroupGeometry& topggeom,
                                                          float expand_extra);

    void OnCreated() override; // offers itself (core/Offered.h)
    void OnDestroyed() override;

private:
    void Rebuild();
};
BOOST_DESCRIBE_STRUCT(StaticGroupFrames, (engine::Component), ())
