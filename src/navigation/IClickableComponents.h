#pragma once
// Components that do something when they are clicked. The room of dynamic components offers this
// (core/Offered.h); without it nothing can be clicked.

#include <memory>

#include "core/BVH.h"
#include "core/Offered.h"
#include "geometry/GroupGeometry.h"

class Controller;
class Geometry;

class IClickableComponents {
public:
    using Group = std::shared_ptr<GroupGeometry>;
    enum class Highlight { Normal = 1, Refused = 3, Outliner = 4 };
    virtual ~IClickableComponents() = default;

    // ── Any thread: the teleport arc is searched in the background ──

    virtual bool GroupIsClickable(const GroupDefinition& gdef) const = 0;
    // The outermost clickable one among the group and those around it; or none.
    virtual Group GetClickableGroup(const Group& ggeom) const = 0;
    // The faces of moved components where they are now; or none, also while the geometry is busy.
    virtual std::shared_ptr<const BVH> FetchPositionTweakedTree(Geometry& geometry) = 0;

    // ── Main thread ──

    virtual Group TryFindHover(Controller& ctrl) = 0; // or none
    // In this frame.
    virtual void HighlightAnimationGroup(Controller& ctrl, const Group& ggeom, Highlight mode) = 0;
    // False: it isn't clickable, or can't be moved.
    virtual bool StartAnimation(bool at_distance, const Group& ggeom, Controller& ctrl) = 0;
    virtual void StartUsingTool(Controller& ctrl) = 0; // the animation's drag goes on with it
    virtual void ResetAnimationFinder() = 0;
};

// Whether a click there does something. Any thread.
inline bool IsClickable(const GroupGeometry& ggeom)
{
    const auto components = Offered<IClickableComponents>();
    return components && components->GroupIsClickable(*ggeom.gdef);
}
