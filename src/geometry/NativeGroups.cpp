// Which group is open: on the desktop, and natively on the headset. While a group is open natively,
// its definition's content stands in model coordinates, and so does all that is edited there.

#include "core/CheckFinite.h"
#include "core/SceneLoader.h"
#include "geometry/GeomBkgndThreadState.h"
#include "geometry/Geometry.h"
#include "geometry/GroupWalk.h"
#include "geometry/IModelFeed.h"

namespace {

// The path is linked from the group itself upwards, so the ids are turned round to have the
// outermost first. Without a path the list is empty.
std::vector<int> PathIds(const GroupGeometry& ggeom)
{
    std::vector<int> ids;
    for (auto level = ggeom.path.get(); level; level = level->above.get())
        ids.push_back(level->group_id);
    std::reverse(ids.begin(), ids.end());
    return ids;
}

GroupWalk::Group ChildWithId(const GroupGeometry& ggeom, int id)
{
    for (auto& child : ggeom.children)
        if (child->gdef->group_id == id)
            return child;
    return nullptr;
}

} // namespace

bool GroupWalk::MayBeParentOfOpenedGroup(const GroupDefinition& gdef) const
{
    return parents_of_active_sketchup_group.contains(gdef.group_id) ||
           gdef.contains_natively_opened_group;
}

// The id alone isn't enough, since a definition may be placed in several groups: those above must
// lie on the path that is open on the desktop as well.
bool GroupWalk::IsTopActiveSketchupGroupGeometry(const GroupGeometry& ggeom) const
{
    if (ggeom.gdef->group_id != top_active_sketchup_group)
        return false;
    for (auto above = ggeom.path ? ggeom.path->above.get() : nullptr; above;
         above = above->above.get())
        if (!parents_of_active_sketchup_group.contains(above->group_id))
            return false;
    return true;
}

// Walks down from the top through the parents of the open group. Where the way breaks off, the
// deepest group reached is returned in its place.
GroupWalk::Group GroupWalk::FindTopActiveSketchupGroupGeometry() const
{
    Group reached = geometry.topggeom;
    if (top_active_sketchup_group == 0)
        return reached;
    while (true) {
        if (auto opened = ChildWithId(*reached, top_active_sketchup_group))
            return opened;
        auto next = std::find_if(
            reached->children.begin(), reached->children.end(), [this](const Group& child) {
                return parents_of_active_sketchup_group.contains(child->gdef->group_id);
            });
        if (next == reached->children.end())
            return reached;
        reached = Group(*next);
    }
}

// ── One level ──

bool GroupWalk::PreOpenGroup(const Group& ggeom, ComponentDefinition::NativeCache& cache,
                             bool check_too_cramped)
{
    const Matrix4x4d placement = ggeom->GetRotatedGDefMatrix();
    // Measured in single precision: a scale of 0.0004 along all three axes gives 6.4e-11 and is
    // refused, 0.001 gives 1e-9 and passes. Nothing has changed yet when this returns false.
    if (check_too_cramped &&
        std::abs(glm::determinant(static_cast<engine::Matrix4x4>(placement))) < 1e-10f)
        return false;
    ggeom->gdef->cdef->Th_NativeTransformCDef(ggeom, placement, cache);
    ggeom->Parent()->gdef->contains_natively_opened_group = true;
    // The list runs from the outermost to the innermost, and PreCloseInnermost takes from its end.
    native_groups.push_back(ggeom);
    MarkNeedsUpdate(ggeom);
    return true;
}

// Undoes PreOpenGroup for the last group in the list, which must not be empty. Passing no matrix
// puts the content back into its own frame.
void GroupWalk::PreCloseInnermost(ComponentDefinition::NativeCache& cache)
{
    const Group ggeom = std::move(native_groups.back());
    native_groups.pop_back();
    ggeom->gdef->cdef->Th_NativeTransformCDef(ggeom, std::nullopt, cache);
    if (auto parent = ggeom->Parent())
        parent->gdef->contains_natively_opened_group = false;
    MarkNeedsUpdate(ggeom);
}

// Walks afresh from the top. Callers open and close the levels first, so that the walk finds
// native_groups settled.
void GroupWalk::OpenCloseGroup(const Group& new_ggeom)
{
    ClearAll();
    NewCookies();
    MarkNeedsUpdate(new_ggeom);
    pending_walk.push_back(geometry.topggeom);
    WalkPending();
}

// ── Requests ──

void GroupWalk::ResetOrientations(const ComponentDefinition& cdef)
{
    for (auto& ggeom : cdef.rendered_groups.All())
        if (ggeom->Th_HasOrientationAngle())
            UpdateOrientationAngleRec(ggeom, 0);
}

void GroupWalk::NativeOpenGroup(const Group& new_ggeom,
                                const std::function<void()>& report_too_cramped)
{
    const auto current = geometry.current_ggeom();
    if (std::find(current->children.begin(), current->children.end(), new_ggeom) ==
        current->children.end())
        return; // gone since it was picked
    ComponentDefinition::NativeCache cache;
    if (PreOpenGroup(new_ggeom, cache, true))
        OpenCloseGroup(new_ggeom);
    else if (report_too_cramped)
        SceneLoader::OneShotEvent(report_too_cramped);
}

void GroupWalk::NativeCloseGroup(int close_levels)
{
    Group ggeom = geometry.current_ggeom();
    ComponentDefinition::NativeCache cache;
    for (; close_levels > 0 && !native_groups.empty(); close_levels--) {
        // The parent has to be taken before the group leaves the list. Asking for more levels than
        // are open closes them all.
        ggeom = native_groups.back()->Parent();
        PreCloseInnermost(cache);
    }
    OpenCloseGroup(ggeom);
}

void GroupWalk::ChangeNativeOpenedGroup(const Group& new_ggeom)
{
    SettleWaiting();
    // The group may have been rebuilt since. Look up the whole way before anything is closed.
    const std::vector<int> ids = PathIds(*new_ggeom);
    std::vector<Group> way;
    Group target = geometry.topggeom;
    for (int id : ids) {
        target = ChildWithId(*target, id);
        if (!target)
            throw std::runtime_error("Th_PreOpenGroup() call failed: group " + std::to_string(id) +
                                     " is gone");
        way.push_back(target);
    }
    if (target == geometry.current_ggeom())
        return;

    // The way begins below the group that is open on the desktop; what is open already stays.
    const size_t outside = PathIds(*FindTopActiveSketchupGroupGeometry()).size();
    // With ids 4, 7, 9 on the way, 4 open on the desktop and 7 open natively, outside is 1 and
    // stays becomes 1, so only way[2], group 9, is opened below.
    size_t stays = 0;
    while (stays < native_groups.size() && outside + stays < way.size() &&
           native_groups[stays] == way[outside + stays])
        stays++;
    // Only the new levels are multiplied, from the outermost in. A placement that can't be
    // inverted shows as one that isn't finite, and throwing here comes before any group is closed.
    Matrix4x4d placement = Matrix4x4d::identity;
    for (size_t i = outside + stays; i < way.size(); i++) {
        placement = placement * way[i]->gdef->original_matrix;
        if (!CheckFinite::IsFinite(Matrix4x4d::Inverse(placement)))
            throw std::runtime_error("Th_PreOpenGroup() call failed: group " +
                                     std::to_string(way[i]->gdef->group_id) + " is flat");
    }

    ClearAll();
    NewCookies();
    // Turns go back to 0 before PreOpenGroup reads the rotated placement, wherever these
    // definitions are drawn.
    for (size_t i = outside + stays; i < way.size(); i++)
        ResetOrientations(*way[i]->gdef->cdef);
    ComponentDefinition::NativeCache cache;
    // Closing goes from the innermost out and opening from the outermost in, so that a group opens
    // inside one that is open already.
    while (native_groups.size() > stays)
        PreCloseInnermost(cache);
    for (size_t i = outside + stays; i < way.size(); i++)
        PreOpenGroup(way[i], cache, false);
    OpenCloseGroup(target);
    Show();
}

// An update may have replaced the opened group or one around it. Then the groups with the same ids
// are opened in their place, as far as there are any.
void GroupWalk::FixNativeOpenGroupIfMissing()
{
    if (native_groups.empty())
        return;
    const Group base = FindTopActiveSketchupGroupGeometry();
    bool intact = native_groups.front()->Parent() == base;
    // The parent must still hold the very same definition object under the id; a new definition
    // with an equal id counts as replaced.
    for (auto& ggeom : native_groups) {
        auto& cdef = *ggeom->gdef->cdef;
        auto parent = ggeom->Parent();
        intact = intact && parent && cdef.rendered_groups.Contains(*ggeom) &&
                 parent->gdef->cdef->Subgroup(ggeom->gdef->group_id) == ggeom->gdef;
    }
    if (intact)
        return;

    // Read now, since closing empties native_groups.
    const std::vector<int> ids = PathIds(*native_groups.back()), outside = PathIds(*base);
    ComponentDefinition::NativeCache cache;
    while (!native_groups.empty())
        PreCloseInnermost(cache);
    Group opened = base;
    // The old way must lead through the group now open on the desktop. With ids 4, 7, 9 and 4
    // outside, 7 and then 9 are opened; if 9 is gone, 7 stays open.
    if (outside.size() <= ids.size() && std::equal(outside.begin(), outside.end(), ids.begin()))
        for (size_t i = outside.size(); i < ids.size(); i++) {
            auto next = ChildWithId(*opened, ids[i]);
            if (!next || !PreOpenGroup(next, cache, true))
                break;
            opened = next;
        }
    OpenCloseGroup(opened);
}
