#include "tools/snapping/Selection.h"

#include <unordered_map>
#include <unordered_set>

#include "core/Offered.h"
#include "core/Options.h"
#include "core/Pieces.h"
#include "engine/scene/Template.h"
#include "geometry/ComponentDefinition.h"
#include "model/ITextLabels.h"
#include "tools/framework/ToolSelectionUI.h"
#include "tools/snapping/ClosestFinder.h"
#include "tools/snapping/LaserFinder.h"
#include "tools/snapping/NearbyVertices.h"
#include "tools/snapping/RedoSelection.h"
#include "tools/snapping/SelectionIndex.h"
#include "tools/snapping/SelectionQueries.h"
#include "tools/snapping/SnappingServices.h"
#include "tools/snapping/SnappingTool.h"

using namespace engine;

Ref<Model> Selection::GetModel()
{
    return SceneLoader::Get<Model>();
}

std::shared_ptr<Geometry> Selection::geometry()
{
    return GetModel()->geometry;
}

void Selection::Start()
{
    Offer<SelectionAssets>(this);
    Offer<ISelectionSide>(this);
    OfferSnapping();
}

// ── Life ──

void Selection::Setup()
{
    currently_selected = {};
    version_selection_in_sketchup = currently_selected.Version();
    SnappingTool::ChangedSnapDistance(); // radii and steps of the new model's scale
    ready = true;
}

void Selection::ModelBegins()
{
    current_group_bounds.reset();
    // Picks and answers hold on to faces, and so to the whole model that they are of.
    ClearSelection();
    SnappingTool::UpdateSelectionDisplay({0, 0, 0, 0});
    RedoSelection::Reset();
    ClearInputPoints();
    SnappingTool::explicit_guide_point() = nullptr;
    SnappingTool::ForgetInputPointCandidates();
    LockableInputPointSetting::Reset();
    NewClosestFinder::ClearCache();
    LaserFinder::ClearCache();
    NearbyVertices::ClearCache();
}

void Selection::UpdateComplete(bool orient_anim_only)
{
    if (!orient_anim_only)
        ClearSelection();
    RedoSelection::Reset();
    current_group_bounds.reset();
    NewClosestFinder::ClearCache();
    LaserFinder::ClearCache();
    NearbyVertices::ClearCache();
    ClearInputPoints();
    if (auto toolbox = SceneLoader::Get<ToolSelectionUI>())
        toolbox->ModelWasUpdated(orient_anim_only);
    if (auto labels = Offered<ITextLabels>(); labels && !orient_anim_only)
        labels->UpdateTextNotes();
}

// ── The set ──

int Selection::GetSelectedIndex(const Select& check) const
{
    if (cache_last_selected_index < currently_selected.Count() &&
        currently_selected[cache_last_selected_index]->SameAs(check))
        return cache_last_selected_index;
    if (const auto index = SelectionIndex::Of(currently_selected.Version()))
        return index->Find(check, currently_selected.ToArray());
    for (int i = 0; i < currently_selected.Count(); ++i)
        if (currently_selected[i]->SameAs(check))
            return cache_last_selected_index = i;
    return -1;
}

bool Selection::IsSelected(const Select& check) const
{
    return !check.IsVoid() && GetSelectedIndex(check) >= 0;
}

bool Selection::IsSelected(const Vector3d& point) const
{
    return std::any_of(currently_selected.begin(), currently_selected.end(),
                       [&](const Pick& one) { return one->ContainsPoint(point); });
}

bool Selection::IsTogetherWithSelection(const Select& sel) const
{
    return IsSelected(sel) || IsSelected(sel.GetPoint());
}

std::vector<Picks::Pick> Selection::TogetherWithSelection(const Pick& sel) const
{
    std::vector<Pick> together{sel};
    if (IsTogetherWithSelection(*sel))
        for (const Pick& one : currently_selected)
            if (!one->SameAs(*sel))
                together.push_back(one);
    return together;
}

std::vector<Picks::Pick> Selection::SelectionOrSingle(const Pick& sel) const
{
    return HasSelection() ? currently_selected.ToArray() : std::vector<Pick>{sel};
}

bool Selection::RemoveSelection(const Select& sel)
{
    const int index = GetSelectedIndex(sel);
    if (index >= 0)
        currently_selected.RemoveAt(index);
    return index >= 0;
}

bool Selection::EnsureSelection(const Pick& sel)
{
    const bool can_be_selected = sel->IfEdge() || sel->IfFace() || sel->IsSubgroup(false);
    if (!can_be_selected || IsSelected(*sel))
        return false;
    currently_selected.Add(sel);
    return true;
}

void Selection::AddToSelection(const std::shared_ptr<FaceDefinition>& face)
{
    currently_selected.Add(TurnToSelection(face));
}

void Selection::AddToSelection(const Vector3d& v1, const Vector3d& v2)
{
    currently_selected.Add(TurnToSelection(v1, v2, 0.5));
}

void Selection::AddToSelection(const std::shared_ptr<GroupGeometry>& group)
{
    const auto model_geometry = geometry();
    auto access = model_geometry->WaitReadAccess();
    if (auto pick = _TurnToSelection(*access, group, nullptr))
        currently_selected.Add(pick);
}

void Selection::AddToSelectionAlmost(const Vector3d& v1, const Vector3d& v2,
                                     const Geometry::BVHAccess& access)
{
    SymEdge edge{v1, v2};
    if (access.TryFindExactEdge(edge))
        AddToSelection(edge.v1, edge.v2);
}

void Selection::SetSelection(const std::vector<int>& id_list,
                             const std::vector<Vector3d>& edge_list)
{
    const auto model_geometry = geometry();
    if (!model_geometry)
        return;
    auto access = model_geometry->WaitBVHAccess();
    ClearSelection();
    if (!id_list.empty()) {
        const std::unordered_set<int> ids(id_list.begin(), id_list.end());
        for (const auto& face : access->read_access.FindCurrentFacesWithIds(ids))
            AddToSelection(face);
        for (const auto& child : access->read_access.CurrentGroup()->children)
            if (ids.contains(child->gdef->group_id))
                AddToSelection(child);
    }
    for (size_t i = 0; i + 1 < edge_list.size(); i += 2)
        AddToSelectionAlmost(edge_list[i], edge_list[i + 1], *access);
    version_selection_in_sketchup = currently_selected.Version();
}

void Selection::SetSelection(const std::vector<std::shared_ptr<FaceDefinition>>& faces,
                             const std::vector<SymEdge>& edges,
                             const std::vector<std::shared_ptr<GroupDefinition>>& groups)
{
    const auto model_geometry = geometry();
    if (!model_geometry)
        return;
    auto access = model_geometry->WaitBVHAccess();
    ClearSelection();
    std::unordered_map<int, const FaceDefinition*> by_id;
    for (const auto& face : faces)
        by_id[face->entity_id] = face.get();
    if (!by_id.empty())
        for (const auto& one : access->read_access.CurrentCDef()->FacesEdges()) {
            const auto found = by_id.find(one->entity_id);
            if (found != by_id.end() && one.get() == found->second)
                AddToSelection(std::static_pointer_cast<FaceDefinition>(one));
        }
    for (const SymEdge& edge : edges)
        AddToSelectionAlmost(edge.v1, edge.v2, *access);
    std::unordered_set<const GroupDefinition*> wanted;
    for (const auto& group : groups)
        wanted.insert(group.get());
    for (const auto& child : access->read_access.CurrentGroup()->children)
        if (wanted.contains(child->gdef.get()))
            AddToSelection(child);
    version_selection_in_sketchup = currently_selected.Version();
}

bool Selection::SelectNear(const Pick& a, const Pick& b)
{
    return a && b && typeid(*a) == typeid(*b) &&
           Vector3d::Distance(a->GetPoint(), b->GetPoint()) < Current().DistanceFaceMin();
}

int Selection::IgnHiddenEdgeIfReallyHidden()
{
    return GetOptionDashedEdges() ? 0 : IGN_EDGE_MARKED_AS_HIDDEN;
}

// ── Touched points ──

void Selection::AddInputPoint(InputPointRef ip)
{
    for (size_t i = 0; i < input_points.size();) {
        InputPoint& item = *input_points[i];
        if (item.ContainsInputPoint(*ip)) {
            ip->MergeWithOlder(item);
            input_points.erase(input_points.begin() + ptrdiff_t(i));
        } else if (ip->ContainsInputPoint(item)) {
            item.MergeWithNewer(*ip);
            return;
        } else {
            ++i;
        }
    }
    if (input_points.size() >= MAX_INPUTPOINTS)
        input_points.erase(input_points.begin() + MAX_INPUTPOINTS - 1);
    input_points.insert(input_points.begin(), std::move(ip));
}

// ── Picks ──

std::shared_ptr<Picks::SelectVertex> Selection::SelectArtificialVertex(const Vector3d& position)
{
    return std::make_shared<SelectVertex>(position, nullptr);
}

std::shared_ptr<Picks::SelectOnFace>
Selection::TurnToSelection(const std::shared_ptr<FaceDefinition>& face,
                           std::optional<Vector3d> position)
{
    auto pick = Pieces::Make<SelectOnFace>();
    pick->face = face;
    pick->plane = face->plane;
    pick->position = position ? *position : face->Center();
    return pick;
}

std::shared_ptr<Picks::SelectOnFace>
Selection::TurnToSelection(const std::shared_ptr<FaceGeometry>& fgeom,
                           std::optional<Vector3d> position)
{
    auto pick = TurnToSelection(fgeom->fdef, position);
    pick->fgeom = fgeom;
    return pick;
}

std::shared_ptr<Picks::SelectAlongEdge>
Selection::TurnToSelection(const Vector3d& edge_start, const Vector3d& edge_end, double fraction)
{
    return Pieces::Make<SelectAlongEdge>(edge_start, edge_end, fraction);
}

std::shared_ptr<Picks::SelectGroup>
Selection::_TurnToSelection(const Geometry::ReadAccess& access,
                            const std::shared_ptr<GroupGeometry>& group, const Pick& item_select)
{
    if (!group->HasGotRenderedGeometries())
        return nullptr;
    std::shared_ptr<GroupGeometry> topggeom;
    if (group->is_active_rec()) {
        for (auto current = group; !current->is_active_self(); current = current->Parent()) {
            topggeom = current;
            if (!current->Parent()) {
                Log::Warning("_TurnToSelection: parent == null");
                topggeom = nullptr;
                break;
            }
        }
    }
    return std::make_shared<SelectGroup>(access, item_select, group, topggeom);
}

std::shared_ptr<Picks::SelectGroup>
Selection::TryTurnToSelection(const std::shared_ptr<GroupGeometry>& group, const Pick& item_select)
{
    const auto model_geometry = group->geometry.lock();
    if (!model_geometry)
        return nullptr;
    auto access = model_geometry->TryReadAccess();
    return access ? _TurnToSelection(*access, group, item_select) : nullptr;
}

// ── The desktop link's questions ──

RecordList Selection::PickMessages(const NativeTransform& nat) const
{
    RecordList messages;
    const auto model_geometry = geometry();
    if (!model_geometry)
        return messages;
    auto access = model_geometry->WaitReadAccess(); // the ids are the model's
    for (const Pick& one : currently_selected)
        SelectionQueries::AddPickMsg(nat, messages, one);
    return messages;
}

Ref<Material> Selection::BlinkMaterial(int slot) const
{
    return looks.blinkMaterials.at(size_t(slot));
}
