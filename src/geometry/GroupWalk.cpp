// The cycle of an update and the walk over the placed groups. Opening and closing:
// NativeGroups.cpp.

#include "geometry/GroupWalk.h"

#include "core/HugePages.h"
#include "core/MachineMemory.h"
#include "geometry/AbstractGeometry.h"
#include "geometry/GeomBkgndThreadState.h"
#include "geometry/Geometry.h"
#include "geometry/IModelFeed.h"
#include "geometry/SourceMaterial.h"

// Carries one update cycle from the announcement of definitions to the finished picture.
// StartUpdate marks the places of the announced definitions and walks down from the top group,
// parking what still waits. ContentArrived and ResumeWalking then rebuild the places of a
// definition as it comes, and Flush settles the rest and shows the result; SetFacesEdges does a
// whole cycle at once for content already at hand. The steps share a stack of pending groups, two
// tokens that tell waiting definitions from delivered ones, and the list of places each definition
// keeps. Parents must be handled before their children, which take matrix, material and visibility
// from them.
GroupWalk::GroupWalk(GeomBkgndThread& thread, SpatialIndexThread& index)
    : thread(thread), geometry(thread.geometry), feed(*thread.geometry.huge_sketch), index(index)
{
}

// ── Cycle ──

void GroupWalk::StartUpdate(const std::optional<std::vector<int>>& id_list,
                            const std::optional<std::vector<int>>& path_group_id,
                            std::optional<Visibility> visibility)
{
    // Must come before NewCookies: the parked groups are recognised by the old waiting token.
    SettleWaiting();
    ClearAll();
    if (path_group_id) {
        parents_of_active_sketchup_group.clear();
        top_active_sketchup_group = 0;
        // The last id is the opened group, those before it are its parents, and 0 stands for the
        // top. {4, 9} gives parents {0, 4} and opened group 9; an empty path leaves no parents and
        // 0.
        for (int id : *path_group_id) {
            parents_of_active_sketchup_group.insert(top_active_sketchup_group);
            top_active_sketchup_group = id;
        }
    }
    if (visibility)
        visibility_outside_current = *visibility;
    index.StartCounting();
    NewCookies();
    if (!id_list)
        return;

    MarkNeedsUpdate(geometry.current_ggeom()); // it may no longer be the opened one
    MarkNeedsUpdate(geometry.topggeom);
    // The places are marked first and only then struck from the definition's list. The walk enters
    // them again as it reaches them, so the list tells ResumeWalking which places to follow up.
    for (int id : *id_list) {
        auto cdef = FindCDef(id);
        for (auto& ggeom : cdef->rendered_groups.All())
            MarkNeedsUpdate(ggeom);
        cdef->rendered_groups.Clear();
        cdef->build_flag = cookie_wait_for_data;
    }
    // Leads the walk down to the natively opened group, where FetchVisibility makes it the current
    // one again.
    if (!native_groups.empty())
        MarkNeedsUpdate(native_groups.back()->Parent());
    pending_walk.push_back(geometry.topggeom);
    WalkPending();
}

void GroupWalk::Flush()
{
    // Runs while recurse_all_groups still holds, so that a change of layers also reaches what lies
    // below parked groups.
    SettleWaiting();
    recurse_all_groups = false;
    FixNativeOpenGroupIfMissing();
    // What is drawn in the opened group must lie where the desktop has it.
    for (Group open = geometry.current_ggeom(); open; open = open->Parent())
        if (open->Th_HasOrientationAngle())
            UpdateOrientationAngleRec(open, 0);
    Show();
}

void GroupWalk::Show()
{
    ClearAll();
    if (!thread.IsShutdown())
        feed.Th_Flush();
    // Also reached on shutdown, so that the counting begun with StartCounting is closed either
    // way.
    index.CycleDone();
}

void GroupWalk::NewCookies()
{
    // Fresh tokens make flags from earlier cycles match neither state, so no definition has to be
    // reset by hand.
    cookie_wait_for_data = IdentityToken::New();
    cookie_got_data = IdentityToken::New();
}

void GroupWalk::ClearAll()
{
    // Leaves `parked` alone; SettleWaiting empties that, and has to run first because it needs the
    // stack for its own walks.
    pending_walk.clear();
    record_add_entities.clear();
    components_updated.clear();
    feed.Th_ClearEdgesProfileBuilder();
}

// What was announced but didn't come stays as it was. What lies inside may have changed, though,
// and must not be left marked: a mark stops later ones on their way up.
void GroupWalk::SettleWaiting()
{
    for (size_t i = 0; i < parked.size(); i++) { // grows on the way
        // A copy, not a reference: the walk below may park more groups and move the vector's
        // contents.
        const Group ggeom = parked[i];
        auto& cdef = *ggeom->gdef->cdef;
        // The place has been removed, or its definition's list cleared, since it was parked.
        if (!cdef.rendered_groups.Contains(*ggeom))
            continue;
        // Without its token the definition no longer parks the group, and the walk passes on to
        // the children. A second place of the same definition finds the flag already empty and is
        // walked too; any other flag means the content has come and ResumeWalking saw to it.
        if (cdef.build_flag == cookie_wait_for_data)
            cdef.build_flag = {};
        else if (cdef.build_flag)
            continue;
        ggeom->SetFlag(GroupGeometry::F_NEEDS_UPDATE, true);
        pending_walk.push_back(ggeom);
        WalkPending();
    }
    parked.clear();
}

GroupWalk::Definition GroupWalk::FindCDef(std::optional<int> id)
{
    return geometry.Th_FindComponentDefinitionFromId(id, cookie_wait_for_data);
}

void GroupWalk::RecordChange(IdentityToken old_version, UpdateCDef change)
{
    record_add_entities[old_version] = std::move(change);
}

void GroupWalk::ContentArrived(const Definition& cdef, bool incremental)
{
    // ChangeVisibility reads this later: content that came as a whole (false) need not be
    // requested again.
    components_updated[cdef] = incremental;
    ForgetBounds(*cdef);
}

// Whoever asked for a box since the cycle began has kept the old one, here and all the way up. If
// nobody has asked since the last walk up, this one ends where that one went.
void GroupWalk::ForgetBounds(ComponentDefinition& cdef)
{
    cdef.ClearThisLevelBounds();
    cdef.ClearGlobalBounds();
    // A new number makes the stamps of earlier walks void. While nobody keeps a box the number
    // stays: of ten places under one parent, the first goes to the top and the other nine stop at
    // that parent.
    if (const auto kept = ComponentDefinition::TimesKept(); kept != kept_before_walk_up) {
        kept_before_walk_up = kept;
        walks_up++;
    }
    for (auto& ggeom : cdef.rendered_groups.All())
        for (auto above = ggeom->Parent();
             above && std::exchange(above->seen_by_walk, walks_up) != walks_up;
             above = above->Parent())
            above->gdef->cdef->ClearGlobalBounds();
}

void GroupWalk::ResumeWalking(const Definition& cdef)
{
    // Places not yet reached, because they lie inside another waiting group, aren't in the list
    // below. This flag makes the walk rebuild them when it gets there.
    cdef->build_flag = cookie_got_data;
    auto waiting = cdef->rendered_groups.All();
    for (auto ggeom = waiting.rbegin(); ggeom != waiting.rend(); ++ggeom) {
        if (thread.IsShutdown())
            return;
        UpdateGroupGeomFromCDef(*ggeom, FetchVisibility(*ggeom));
    }
    WalkPending();
}

void GroupWalk::SetFacesEdges(
    const Definition& cdef, FaceEdgeList fedefs,
    const std::optional<std::vector<std::shared_ptr<GroupDefinition>>>& subgroups, int old_size,
    std::vector<int> remove_indices)
{
    SettleWaiting();
    ClearAll();
    index.StartCounting();
    NewCookies();

    // Taken before the version is replaced: the places still carry the old one, and UpdateRendered
    // looks the change up by it.
    const IdentityToken old_version = cdef->face_edge_definitions_version;
    cdef->face_edge_definitions = std::move(fedefs);
    cdef->face_edge_definitions_version = IdentityToken::New();
    if (subgroups) {
        cdef->ClearSubgroups();
        for (auto& gdef : *subgroups)
            cdef->AddSubgroup(gdef);
    }
    // Needs the list of places to climb to the parents, so it must precede the Clear below.
    ForgetBounds(*cdef);

    geometry.topggeom->SetFlag(GroupGeometry::F_NEEDS_UPDATE, true);
    for (auto& ggeom : cdef->rendered_groups.All())
        MarkNeedsUpdate(ggeom);
    cdef->rendered_groups.Clear();
    cdef->build_flag = cookie_got_data;
    // Without a usable old state nothing is recorded, and the places are rebuilt in full.
    if (old_size > 0 && old_version)
        RecordChange(old_version,
                     {old_size, cdef->face_edge_definitions_version, std::move(remove_indices)});
    pending_walk.push_back(geometry.topggeom);
    WalkPending();
    FixNativeOpenGroupIfMissing();
    Show();
}

void GroupWalk::ShowLayers(std::vector<bool> visible_layers)
{
    // Only stored here; the next walk applies it. The flag makes that walk enter unmarked branches
    // too, until Flush resets it.
    recurse_all_groups = true;
    show_layers = std::move(visible_layers);
}

// ── Walk ──

// Groups may double with each level: then a few lines of a model place more than any machine holds.
void GroupWalk::MakeRoomFor(size_t things)
{
    constexpr size_t MANY = 20'000; // take up to 50 MB
    // Adds up over many calls: 15,000 faces and then 6,000 make 21,000, which triggers one request
    // and starts again from 0.
    placed += things;
    if (placed < MANY)
        return;
    RequireMemory(); // or the next thing asks again
    placed = 0;
}

void GroupWalk::MarkNeedsUpdate(Group ggeom)
{
    // Stops at the first marked group, relying on the marks above it reaching the top. A gap in
    // that chain would keep the walk from coming down here.
    for (; ggeom && !ggeom->Has(GroupGeometry::F_NEEDS_UPDATE); ggeom = ggeom->Parent())
        ggeom->SetFlag(GroupGeometry::F_NEEDS_UPDATE, true);
}

void GroupWalk::PushChildren(const GroupGeometry& ggeom)
{
    // The last child ends up on top of the stack, so the walk goes depth first.
    pending_walk.insert(pending_walk.end(), ggeom.children.begin(), ggeom.children.end());
}

void GroupWalk::WalkPending()
{
    while (!pending_walk.empty()) {
        const Group ggeom = std::move(pending_walk.back());
        pending_walk.pop_back();
        // Asked even for groups that are skipped afterwards, as this is also what makes the opened
        // group current.
        const Visibility visibility = FetchVisibility(ggeom);
        auto& cdef = *ggeom->gdef->cdef;
        const bool same_look = ggeom->visibility == visibility;
        // An unmarked group with an unchanged look ends the branch, unless layers changed or the
        // opened group may lie below.
        if (!ggeom->Has(GroupGeometry::F_NEEDS_UPDATE) && same_look) {
            if (!recurse_all_groups && !MayBeParentOfOpenedGroup(*ggeom->gdef))
                continue;
        } else {
            if (thread.IsShutdown())
                return;
            // Taken off before the group is handled, so that a later change can mark it anew.
            ggeom->SetFlag(GroupGeometry::F_NEEDS_UPDATE, false);
            cdef.ClearGlobalBounds();
            cdef.rendered_groups.Add(ggeom);
            // The children wait too, since the new content may bring other subgroups.
            // ResumeWalking or SettleWaiting takes them up.
            if (cdef.build_flag == cookie_wait_for_data) {
                parked.push_back(ggeom);
                continue;
            }
            // A group that meets none of these was marked only as a way to something below it: its
            // own faces stay and the walk goes on to its children.
            if (cdef.build_flag == cookie_got_data || !ggeom->HasGotRenderedGeometries() ||
                !same_look) {
                UpdateGroupGeomFromCDef(ggeom, visibility);
                continue;
            }
        }
        FixEdgesProfile(*ggeom);
        PushChildren(*ggeom);
    }
}

void GroupWalk::UpdateGroupGeomFromCDef(const Group& ggeom, Visibility visibility)
{
    // The definition has ceased to face the camera. The turn must go before anything is built,
    // because children derive their matrix from this group.
    if (ggeom->Th_HasOrientationAngle() && !ggeom->gdef->cdef->CfAlwaysFacingCamera())
        Turn(ggeom, 0);
    UpdateRendered(ggeom, visibility);
    if (!thread.IsShutdown())
        UpdateChildren(ggeom);
}

void GroupWalk::UpdateRendered(const Group& ggeom, Visibility visibility)
{
    // Replaces the group's leaves, reusing those that a recorded change left alone. Slots before
    // `start` hold reused leaves; those from `start` on are made by the feed.
    const Definition cdef = ggeom->gdef->cdef;
    const FaceEdgeList& definitions = cdef->FacesEdges();
    MakeRoomFor(definitions.size());
    auto geoms = std::make_shared<AbstractGeometryList>();
    ReserveLarge(*geoms, definitions.size());
    geoms->resize(definitions.size());
    size_t start = 0;
    std::optional<AbstractGeometryList> changed; // came or went; none: all

    if (auto old = ggeom->Th_RenderedGeometries(); old.geometries) {
        auto change = record_add_entities.find(old.version);
        // Leaves are reused only if the look is the same and the recorded change leads from
        // exactly what this place shows to the present version. Otherwise everything goes and
        // `start` stays 0.
        if (ggeom->visibility == visibility && change != record_add_entities.end() &&
            change->second.new_version == cdef->face_edge_definitions_version &&
            change->second.old_size == static_cast<int>(old.geometries->size())) {
            AbstractGeometryList removed;
            auto next = change->second.removes.begin();
            const auto end = change->second.removes.end();
            // Both lists ascend, so one pass is enough. With 5 old leaves and removes {1, 3},
            // leaves 0, 2 and 4 move to slots 0 to 2, `start` becomes 3, and definitions from 3 on
            // are new.
            for (size_t i = 0; i < old.geometries->size(); i++)
                if (next != end && *next == static_cast<int>(i)) {
                    removed.push_back((*old.geometries)[i]);
                    ++next;
                } else {
                    geoms->at(start++) = (*old.geometries)[i];
                }
            RemoveGeometryList(removed);
            changed = std::move(removed);
        } else {
            RemoveGroupGeometry(*ggeom);
        }
        if (thread.IsShutdown())
            return;
    }

    // Not earlier: the comparison above needs the former look.
    ChangeVisibility(*ggeom, visibility);
    // A group that turns hidden has lost its leaves above, as a change of look rules out reuse.
    if (visibility == Visibility::Hidden) {
        ggeom->Th_ForgetEdgesProfile();
        return;
    }
    auto group_feed = feed.Th_FeedGroup(ggeom);
    group_feed->MakeGeometries(*geoms, definitions, start);
    ggeom->Th_UpdateRenderedGeometries(geoms, cdef->face_edge_definitions_version);
    // An existing outline is only renewed, from the leaves that went and those that came.
    if (changed && ggeom->Th_EdgesProfile() != 0) {
        changed->insert(changed->end(), geoms->begin() + start, geoms->end());
        feed.Th_RenewEdgesProfile(ggeom->Th_EdgesProfile(), *ggeom, *changed);
    } else if (visibility == Visibility::Regular) {
        BuildEdgesProfile(*ggeom);
    } else if (group_feed->needs_default_texture_pos_update && components_updated.contains(cdef))
        ggeom->SetFlag(GroupGeometry::F_NEEDS_DEFAULT_TEXTURE_POS_UPDATE, true);
    // The leaves just made must be given the running animation as well.
    if (ggeom->hs_anim > 1)
        SetGroupAnim(*ggeom, ggeom->hs_anim);
    thread.state->stat_fgeoms += group_feed->stat_fgeoms;
    thread.state->stat_egeoms += group_feed->stat_egeoms;
    // Reused leaves are in the index already, hence `start`.
    index.Insert(std::move(geoms), start);
}

void GroupWalk::UpdateChildren(const Group& ggeom)
{
    auto& subgroups = ggeom->gdef->cdef->subgroups();
    std::vector<Group> children;
    children.reserve(subgroups.size());
    std::unordered_set<const GroupDefinition*> kept;
    for (auto& child : ggeom->children) {
        if (thread.IsShutdown())
            return;
        auto entry = subgroups.find(child->gdef->group_id);
        // Kept only if the id still leads to the same object; an equal but newly made subgroup
        // replaces the child.
        if (entry != subgroups.end() && entry->second == child->gdef) {
            // The list may have been cleared at the start of the cycle.
            child->gdef->cdef->rendered_groups.Add(child);
            kept.insert(child->gdef.get());
            children.push_back(child);
        } else {
            RemoveGroupGeometryRecursively(child);
        }
    }
    // Kept children match distinct subgroups, so equal numbers mean that nothing is to be added.
    if (children.size() < subgroups.size())
        for (auto& [id, entry] : subgroups) {
            if (kept.contains(entry.get()))
                continue;
            // If A holds B and B holds A, the inner A is refused here; otherwise the walk would
            // place groups without end.
            if (LiesInside(*ggeom, *entry->cdef)) {
                engine::Log::Warning("Group " + std::to_string(id) +
                                     " places a definition inside itself and is left out");
                continue;
            }
            MakeRoomFor(1);
            auto child = std::make_shared<GroupGeometry>(
                ggeom->geometry, entry, ggeom->matrix() * entry->original_matrix,
                !entry->material || entry->material->is_default_material ? ggeom->material
                                                                         : entry->material,
                ggeom->no_casts_shadows() || entry->no_casts_shadows,
                ggeom->no_receives_shadows() || entry->no_receives_shadows,
                ggeom->edges_hidden() || entry->AreEdgesHidden());
            // Must be set before the walk reaches the child, which takes its visibility from the
            // parent.
            child->parent = ggeom;
            child->path = std::make_shared<GroupPath>(GroupPath{id, ggeom->path});
            child->SetFlag(GroupGeometry::F_NEEDS_UPDATE, true);
            thread.state->stat_ggeoms++;
            entry->cdef->rendered_groups.Add(child);
            children.push_back(std::move(child));
        }
    ggeom->children = std::move(children);
    PushChildren(*ggeom);
}

bool GroupWalk::LiesInside(const GroupGeometry& ggeom, const ComponentDefinition& cdef) const
{
    // The group itself counts as well as those above it: a definition may name itself directly.
    if (ggeom.gdef->cdef.get() == &cdef)
        return true;
    if (cdef.rendered_groups.empty())
        return false; // stands nowhere, so not around here either
    for (auto above = ggeom.Parent(); above; above = above->Parent())
        if (above->gdef->cdef.get() == &cdef)
            return true;
    return false;
}

// ── Look ──

GroupWalk::Visibility GroupWalk::FetchVisibility(const Group& ggeom)
{
    // A natively opened group takes precedence over the one opened on the desktop.
    const bool opened = native_groups.empty() ? IsTopActiveSketchupGroupGeometry(*ggeom)
                                              : ggeom == native_groups.back();
    if (opened) {
        geometry.Th_ChangeCurrentGroup(ggeom);
        return Visibility::Regular;
    }
    const Group parent = ggeom->Parent();
    if (!parent)
        return visibility_outside_current;
    // A negative layer, or one beyond the list, counts as shown. The opened group was dealt with
    // above, so its own layer can't hide it.
    if (const int layer = ggeom->gdef->group_layer; show_layers && layer >= 0 &&
                                                    layer < static_cast<int>(show_layers->size()) &&
                                                    !(*show_layers)[layer])
        return Visibility::Hidden;
    // Passes the look down level by level: what lies inside the opened group is Regular, what lies
    // inside a hidden one is hidden.
    return parent->visibility;
}

void GroupWalk::ChangeVisibility(GroupGeometry& ggeom, Visibility visibility)
{
    ggeom.visibility = visibility;
    if (visibility != Visibility::Regular ||
        !ggeom.Has(GroupGeometry::F_NEEDS_DEFAULT_TEXTURE_POS_UPDATE))
        return;
    // The group has just come into the opened part, where the missing texture positions can be
    // found.
    ggeom.SetFlag(GroupGeometry::F_NEEDS_DEFAULT_TEXTURE_POS_UPDATE, false);
    const Definition cdef = ggeom.gdef->cdef;
    auto updated = components_updated.find(cdef);
    if (updated != components_updated.end() && !updated->second)
        return; // it has just come as a whole
    // Noted as whole, so that further places of this definition in the same cycle don't ask again.
    components_updated[cdef] = false;
    if (thread.refresh_cdef)
        thread.refresh_cdef(cdef);
}

void GroupWalk::FixEdgesProfile(GroupGeometry& ggeom)
{
    // For groups the walk passes without rebuilding; in an ordinary walk their outlines still
    // hold.
    if (!recurse_all_groups)
        return;
    if (ggeom.visibility == Visibility::Regular)
        BuildEdgesProfile(ggeom);
    else
        ggeom.Th_ForgetEdgesProfile();
}

void GroupWalk::BuildEdgesProfile(GroupGeometry& ggeom)
{
    // The old outline goes in any case, so with outlines off this merely removes it.
    ggeom.Th_ForgetEdgesProfile();
    if (outlines && ggeom.HasGotRenderedGeometries())
        ggeom.Th_SetEdgesProfile(feed.Th_BuildEdgesProfile(ggeom));
}

void GroupWalk::ShowOutlines(bool on)
{
    outlines = on;
    // Goes through the tree by itself, as no faces change and no marks are needed.
    std::vector<Group> open{geometry.topggeom};
    while (!open.empty() && !thread.IsShutdown()) {
        const Group next = std::move(open.back());
        open.pop_back();
        if (next->visibility == Visibility::Regular)
            BuildEdgesProfile(*next);
        open.insert(open.end(), next->children.begin(), next->children.end());
    }
    feed.Th_ClearEdgesProfileBuilder();
    feed.Th_FlushEdgesProfiles();
}

void GroupWalk::SetGroupAnim(GroupGeometry& ggeom, uint8_t new_anim)
{
    ggeom.hs_anim = new_anim;
    // Needs a stored list of leaves; UpdateRendered stores it just before calling.
    for (auto& geom : *ggeom.RenderedGeometries())
        if (geom && geom->drawn_name)
            feed.Th_SetAnimation(geom->drawn_name, new_anim);
    BuildEdgesProfile(ggeom);
}

void GroupWalk::UpdateOrientationAngleRec(const Group& ggeom, float angle)
{
    // Turn leaves the group without a picture and marks all below it. The next call builds the
    // group and pushes its children, and the walk does the rest.
    Turn(ggeom, angle);
    UpdateGroupGeomFromCDef(ggeom, ggeom->visibility);
    WalkPending();
}

// All that lies inside must be built again. The walk does that, from the group on.
void GroupWalk::Turn(const Group& ggeom, float angle)
{
    ggeom->Th_SetOrientationAngle(angle);
    RemoveGroupGeometry(*ggeom);
    std::vector<Group> open = ggeom->children;
    while (!open.empty()) {
        const Group next = std::move(open.back());
        open.pop_back();
        next->Th_SetOrientationAngle(0);
        RemoveGroupGeometry(*next);
        // Marked at every depth, or the walk would stop at the first unmarked group and leave
        // those below without faces.
        next->SetFlag(GroupGeometry::F_NEEDS_UPDATE, true);
        open.insert(open.end(), next->children.begin(), next->children.end());
    }
}

// ── Removal ──

void GroupWalk::RemoveGeometryList(AbstractGeometryList geomlst)
{
    // Empty slots are what couldn't be drawn. Taking the name out of the leaf keeps it from being
    // removed from the renderer twice.
    for (auto& geom : geomlst)
        if (geom && geom->drawn_name)
            feed.Th_Remove(std::exchange(geom->drawn_name, {}));
    index.Remove(std::move(geomlst));
}

void GroupWalk::RemoveGroupGeometry(GroupGeometry& ggeom)
{
    auto old = ggeom.Th_RenderedGeometries();
    ggeom.Th_UpdateRenderedGeometries(nullptr, {});
    ggeom.Th_ForgetEdgesProfile();
    if (old.geometries)
        RemoveGeometryList(*old.geometries); // a list of its own: tools may still hold the group's
}

void GroupWalk::RemoveGroupGeometryRecursively(const Group& ggeom)
{
    std::vector<Group> leaving{ggeom};
    // By index, since the vector grows with each level. It also keeps the groups alive once their
    // parents have let go of them.
    for (size_t i = 0; i < leaving.size(); i++) {
        auto children = std::exchange(leaving[i]->children, {});
        std::move(children.begin(), children.end(), std::back_inserter(leaving));
    }
    // Backwards, so that children go before their parents: A with B and C, and D in B, are
    // collected as A, B, C, D and removed as D, C, B, A.
    for (auto last = leaving.rbegin(); last != leaving.rend(); ++last) {
        RemoveGroupGeometry(**last);
        (*last)->gdef->cdef->rendered_groups.Remove(**last);
    }
}
