/*
 * Keeps one shared map from moved groups to their matrices, and a face tree that is built from it
 * on demand. Publish changes the map and drops the tree; the two Fetch functions hand both out. A
 * fetch marks the map as read, and the next Publish then writes into a copy, so a reader's map
 * doesn't change under it. The state is touched under its lock alone, while the tree is built
 * outside it.
 */
#include "dyncomp/PositionTweaks.h"

#include <mutex>

#include "core/CheckFinite.h"
#include "core/RunState.h"
#include "dyncomp/AnimationContext.h"
#include "geometry/AbstractGeometry.h"

using namespace engine;

namespace {

struct State {
    std::mutex lock; // guards all that follows
    std::shared_ptr<PositionTweaks::Tweaks> tweaks;
    bool fetched = false;                    // somebody reads them: the next change makes new ones
    std::shared_ptr<const BVH> tweaked_tree; // made from them; or none yet
};
RunState<State> current;

// A copy of the group for the tree alone, where the tweak has brought it.
std::shared_ptr<GroupGeometry> PlacedAt(const PositionTweaks::Group& ggeom, const Matrix4x4d& place)
{
    auto copy = std::make_shared<GroupGeometry>(
        ggeom->geometry, ggeom->gdef, place, ggeom->material, ggeom->no_casts_shadows(),
        ggeom->no_receives_shadows(), ggeom->edges_hidden());
    // Without a clickable group the copy keeps the parent its constructor gave it.
    if (auto clickable = PositionTweaks::GetClickableGroup(ggeom))
        copy->parent = clickable;
    return copy;
}

std::shared_ptr<FaceGeometry> PlacedFace(const std::shared_ptr<GroupGeometry>& group,
                                         const std::shared_ptr<FaceDefinition>& face)
{
    // The box is made from the corners in the moved place, because the definition's loop is in the
    // group's own coordinates.
    BBoxBuilder box;
    for (const Vector3d& corner : face->loop)
        box.Add(Vector3(group->matrix().MultiplyPoint(corner)));
    const BBox found = box.GetBBox();
    if (!CheckFinite::IsFinite(found.min) || !CheckFinite::IsFinite(found.max))
        return nullptr; // it would spoil the tree
    auto placed = std::make_shared<FaceGeometry>(group, face);
    placed->SetBBox(found);
    return placed;
}

std::shared_ptr<const BVH> ComputePositionTweakedTree(const PositionTweaks::Tweaks& tweaks)
{
    auto tree = std::make_shared<BVH>();
    BVH::ObjectsAdder adder(*tree);
    for (const auto& [moved, tweak] : tweaks) {
        const Matrix4x4d by(tweak);
        // A stack of the groups still to visit. Children without an entry in the map inherit the
        // matrix of the moved group above them; a hidden group is skipped with all below it.
        std::vector<PositionTweaks::Group> open{moved};
        while (!open.empty()) {
            const PositionTweaks::Group ggeom = std::move(open.back());
            open.pop_back();
            if (ggeom->visibility == GroupGeometry::Visibility::Hidden)
                continue;
            const auto copy = PlacedAt(ggeom, by * ggeom->matrix());
            const FaceEdgeList& all = ggeom->gdef->cdef->FacesEdges();
            adder.AddObjects(int(all.size()), [&](int i) -> std::shared_ptr<BVHNodeBase> {
                auto face = std::dynamic_pointer_cast<FaceDefinition>(all[size_t(i)]);
                return face ? PlacedFace(copy, face) : nullptr;
            });
            for (const auto& child : ggeom->children)
                if (!tweaks.contains(child)) // else it has an entry of its own
                    open.push_back(child);
        }
    }
    return tree;
}

} // namespace

PositionTweaks::TweaksRef PositionTweaks::FetchPositionTweaks()
{
    std::lock_guard hold(current->lock);
    current->fetched = true;
    return current->tweaks;
}

Matrix4x4d PositionTweaks::TweakMatrix(const TweaksRef& pos_tweaks, const Group& ggeom)
{
    if (pos_tweaks)
        if (auto tweak = pos_tweaks->find(ggeom); tweak != pos_tweaks->end())
            return Matrix4x4d(tweak->second) * ggeom->matrix();
    return ggeom->matrix();
}

std::shared_ptr<const BVH> PositionTweaks::FetchPositionTweakedTree(Geometry& geometry)
{
    TweaksRef tweaks;
    {
        std::lock_guard hold(current->lock);
        current->fetched = true;
        // Publish and Forget clear the tree, so without tweaks it is null here, and one return
        // serves both cases.
        if (!current->tweaks || current->tweaks->empty() || current->tweaked_tree)
            return current->tweaked_tree;
        tweaks = current->tweaks;
    }
    // Neither waits nor stores anything when access is refused, so a later call tries again.
    auto access = geometry.TryReadAccess();
    if (!access)
        return nullptr;
    auto tree = ComputePositionTweakedTree(*tweaks);
    std::lock_guard hold(current->lock);
    // A Publish during the build has put another map in place, since this one was marked as
    // fetched. The tree then goes to this caller but isn't kept for the new map.
    if (current->tweaks == tweaks && !current->tweaked_tree)
        current->tweaked_tree = tree;
    return tree;
}

PositionTweaks::Group PositionTweaks::GetClickableGroup(const Group& group)
{
    Group clickable;
    // Goes outwards and keeps the last match, which is the outermost; null if none matches.
    for (Group at = group; at && at->is_active_rec() && !at->is_active_self(); at = at->Parent())
        if (AnimationContext::GroupIsClickable(*at->gdef))
            clickable = at;
    return clickable;
}

void PositionTweaks::Publish(std::span<const Moved> moved)
{
    std::lock_guard hold(current->lock);
    if (!current->tweaks)
        current->tweaks = std::make_shared<Tweaks>();
    else if (current->fetched)
        current->tweaks = std::make_shared<Tweaks>(*current->tweaks);
    // Whichever branch ran, nobody else holds this map yet. Several calls without a fetch between
    // them therefore write into the same map and copy nothing.
    current->fetched = false;
    current->tweaked_tree = nullptr;
    for (const Moved& one : moved) {
        if (one.tweak)
            (*current->tweaks)[one.ggeom] = *one.tweak;
        else
            current->tweaks->erase(one.ggeom);
    }
}

void PositionTweaks::ForgetTree()
{
    std::lock_guard hold(current->lock);
    current->tweaked_tree = nullptr;
}

void PositionTweaks::Forget()
{
    std::lock_guard hold(current->lock);
    // Drops just this reference; readers that hold the map keep it alive.
    current->tweaks = nullptr;
    current->tweaked_tree = nullptr;
}
