#pragma once
// Where moved groups are. An animation leaves the model as it is; here stands how each moved group
// gets from its place in the model to the one where people see it, for all who search there.
//
// Any thread. Whoever has fetched tweaks or a tree keeps them, unchanged.

#include <memory>
#include <span>

#include "core/OrderedMap.h"
#include "geometry/Geometry.h"

struct PositionTweaks {
    using Group = std::shared_ptr<GroupGeometry>;
    using Tweaks = OrderedMap<Group, engine::Matrix4x4>; // in the model's coordinates
    using TweaksRef = std::shared_ptr<const Tweaks>;     // none: nothing has moved

    static TweaksRef FetchPositionTweaks();
    // From the group's own coordinates to its place now.
    static Matrix4x4d TweakMatrix(const TweaksRef& pos_tweaks, const Group& ggeom);

    // The faces of all moved groups where they are now. A face's group is a copy, whose parent is
    // the group to be clicked. None: nothing has moved, or the geometry is busy.
    static std::shared_ptr<const BVH> FetchPositionTweakedTree(Geometry& geometry);
    // The outermost clickable one among the group and those around it, inside the opened one.
    static Group GetClickableGroup(const Group& group);

    // ── For animators ──
    struct Moved {
        Group ggeom;
        std::optional<engine::Matrix4x4> tweak; // none: it has no place
    };
    static void Publish(std::span<const Moved> moved);
    static void ForgetTree(); // a tag has shown or hidden some
    static void Forget();     // everything is at its place in the model
};
