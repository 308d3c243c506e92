#include "tools/drawing/T_CopyAlongSpline.h"

#include "core/MessageBox.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "tools/drawing/SelectedShape.h"
#include "tools/drawing/T_Extrude.h"
#include "wire/KApplyGeometry.h"
#include "wire/KSimpleCommand.h"

using namespace engine;

ENGINE_COMPONENT(T_CopyAlongSpline)

namespace {

constexpr double EPSILON = Selection::EPSILON;
constexpr Color GREY{0.5f, 0.5f, 0.5f, 1};
constexpr Quaternion UNTURNED{1, 0, 0, 0};
constexpr const char* PREFERENCE = "unity_copy_along_rot";

std::optional<int>& ChosenRotation()
{
    static RunState<std::optional<int>> mode;
    return *mode;
}

void OverlaySphere(const Vector3d& at, Color color)
{
    OverlayDrawing::OverlayPointer(at, UNTURNED, Selection::Current().verySmallSpherePrefab,
                                   Selection::GetMaterial(color));
}

// How a point lies beside an edge: its foot on the edge, and the corner, from where the way to the
// foot runs straight across the edge and the one to the point along it.
struct Beside {
    Vector3d foot, corner;

    Beside(const Vector3d& point, const SymEdge& edge)
        : foot(point.MoveBetweenPoints(edge.v1, edge.v2)),
          corner(point + Vector3d::Project(foot - point, edge.v2 - edge.v1))
    {
    }
};

} // namespace

T_CopyAlongSpline::RotationMode T_CopyAlongSpline::GetRotationMode()
{
    auto& mode = ChosenRotation();
    if (!mode)
        mode = ParseInt(MessageBox::ReadRegistry(PREFERENCE, ""))
                   .value_or(int(RotationMode::AvoidTwist));
    return RotationMode(*mode);
}

void T_CopyAlongSpline::SetRotationMode(int mode)
{
    ChosenRotation() = mode;
    MessageBox::WriteRegistry(PREFERENCE, NumberText(double(mode)));
}

void T_CopyAlongSpline::InitializeTool()
{
    KApplyGeometry::SetIcon("Copy Along", GetToolPrefab());
    KApplyGeometry::SetIcon("Tube", GetToolPrefab());
}

// ── The path ──

// Selected edges are the path. Once there are none, it is what clicks make of it.
void T_CopyAlongSpline::FollowSelection()
{
    const IdentityToken version = Selection::Current().currently_selected.Version();
    if (selection_version == version)
        return;
    selection_version = version;
    EdgePath::Edges edges;
    for (const Pick& pick : SelectedShape::Items())
        if (const auto* edge = pick->IfEdge())
            if (edge->p1 != edge->p2)
                edges.insert(edge->AsEdge());
    if (edges.empty() && !path_is_selection)
        return;
    path_is_selection = !edges.empty();
    SetPath(std::move(edges));
}

void T_CopyAlongSpline::SetPath(EdgePath::Edges edges)
{
    path = std::make_shared<const EdgePath::Edges>(std::move(edges));
    hovered.clear();
}

void T_CopyAlongSpline::ForgetPath()
{
    SetPath({});
    path_is_selection = false;
    selection_version = {};
}

void T_CopyAlongSpline::ShowPath(const EdgePath::Edges& except) const
{
    if (path->empty())
        return;
    const auto edges = ManyBoldLines(DarkerLineColor(Selection::ADD_COLOR));
    for (const SymEdge& edge : *path)
        if (!except.contains(edge))
            edges->Add(edge.v1, edge.v2);
}

// The one that the hand is at. What doesn't belong to it is no longer selected.
std::vector<Vector3d> T_CopyAlongSpline::ChoosePath(const Vector3d& from)
{
    const std::vector<Vector3d> points = EdgePath::ThroughNearestEdge(*path, from);
    if (path_is_selection && !points.empty()) {
        Selection& selection = Selection::Current();
        selection.ClearSelection();
        for (size_t i = 1; i < points.size(); ++i)
            selection.AddToSelection(points[i - 1], points[i]);
    }
    return points;
}

// ── Hovering ──

bool T_CopyAlongSpline::HandleHover(Controller& ctrl)
{
    FollowSelection();
    const auto nearest_edge = ctrl.GetAdditionalData(hovered).NearestEdge(path, GetPos(ctrl));
    int ignore = Selection::IgnHiddenEdgeIfReallyHidden() | SnapCodes::IGN_VERTEX;
    if (!nearest_edge)
        ignore |= SnapCodes::IGN_FACE;
    else
        ignore |= SnapCodes::ACCEPT_SUBGROUP | SnapCodes::IGN_FACE_IN_CURRENT_GROUP |
                  (path_is_selection ? SnapCodes::IGN_EDGE : 0);
    const Pick closest = FindClosest(ctrl, ignore);
    AlignmentHapticFeedback(*closest, ctrl, true);

    const auto* edge = closest->IfEdge();
    if (edge && !path_is_selection)
        return HoverOverEdge(ctrl, closest, edge->AsEdge());
    ShowPath();
    if (!nearest_edge) {
        OverlayPointer(closest->GetPoint(), GetRot(ctrl));
        CustomHint(ctrl, "click on edges to define the path");
        return false;
    }
    const auto* group = closest->IfGroup();
    return group && group->topggeom ? HoverOverGroup(ctrl, closest, *group)
                                    : HoverForTube(ctrl, closest, *nearest_edge);
}

// A click adds the whole chain to the path, or takes it away.
bool T_CopyAlongSpline::HoverOverEdge(Controller& ctrl, const Pick& closest, const SymEdge& edge)
{
    const Edges chain = ctrl.GetAdditionalData(hovered).ChainThrough(edge, Selection::geometry());
    if (!chain) {
        ShowPath();
        OverlaySphere(closest->GetPoint(), GREY);
        return false;
    }
    ShowPath(*chain);
    const bool removes = path->contains(edge);
    const Color color = removes ? Selection::DELETE_COLOR : Selection::ADD_COLOR;
    OverlaySphere(closest->GetPoint(), color);
    const auto lines = ManyBoldLines(color);
    for (const SymEdge& one : *chain)
        lines->Add(one.v1, one.v2);
    CustomHintSticky(
        ctrl, closest,
        (removes ? "deselect " : "select ") +
            (chain->size() == 1 ? "edge" : NumberText(double(chain->size())) + " edges"));
    if (!PressDown(ctrl))
        return false;
    EdgePath::Edges edges = *path;
    for (const SymEdge& one : *chain)
        if (removes)
            edges.erase(one);
        else
            edges.insert(one);
    SetPath(std::move(edges));
    edge_click.Begin();
    return true;
}

bool T_CopyAlongSpline::HoverOverGroup(Controller& ctrl, const Pick& closest,
                                       const Selection::SelectGroup& group)
{
    FlashFlat(ctrl, closest, Selection::ADD_COLOR);
    OverlayPointer(closest->GetPoint(), UNTURNED, Selection::Current().smallSpherePrefab, greenMat);
    CustomHintSticky(ctrl, closest, closest->GetText("copy ") + " along path");
    return PressDown(ctrl) && StartCopies(group);
}

bool T_CopyAlongSpline::HoverForTube(Controller& ctrl, const Pick& closest,
                                     const SymEdge& nearest_edge)
{
    const Vector3d point = closest->GetPoint();
    const Beside beside(point, nearest_edge);
    OverlayEdge(point, beside.corner, greenMat, {.thickness = HALFTHICK_LINE});
    OverlayEdge(beside.corner, beside.foot, greenMat, {.thickness = HALFTHICK_LINE});
    const auto across =
        AffineSpace::Plane::FromPointAndNormal(point, nearest_edge.v2 - nearest_edge.v1);
    OverlayPointer(point, GetRotConstrained(ctrl, across), circlePointer);
    CustomHint(ctrl, path_is_selection
                         ? "click for a tube; or pick a component to copy"
                         : "click for a tube; or pick a component; or pick more edges");
    return PressDown(ctrl) && StartTube(point, nearest_edge);
}

// ── Dragging and the end ──

void T_CopyAlongSpline::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    if (copies)
        DragCopies(follow_ctrl);
    else if (tube)
        DragTube(follow_ctrl, other_ctrl);
    else
        ShowPath();
}

void T_CopyAlongSpline::HandleAccept()
{
    if (edge_click)
        return;
    if (copies)
        AcceptCopies();
    else
        AcceptTube();
    ForgetPath();
}

// ── Copies ──

bool T_CopyAlongSpline::StartCopies(const Selection::SelectGroup& group)
{
    const auto geometry = Selection::geometry();
    if (!geometry)
        return false;
    Copies found;
    found.group_id = group.topggeom->gdef->group_id;
    {
        auto access = geometry->WaitReadAccess();
        found.box = Selection::SelectGroup::GetNABounds(*access, *group.topggeom, 0);
    }
    float reach = 0;
    for (const Vector3& axis : {found.box.dx, found.box.dy, found.box.dz})
        reach = std::max(reach, glm::length(axis));
    if (reach == 0)
        return false; // there is nothing in it
    const Vector3d source = group.GetPoint();
    found.along = {ChoosePath(source), source, GetRotationMode(), size_t(maximumNumberOfCopies)};
    const std::vector<Vector3d>& points = found.along.path;
    if (points.empty())
        return false;
    const double away = Vector3d::Distance(points.front(), source);
    found.moves_to_start = away > EPSILON && away < 0.13 * double(reach) && !group.IsLocked();
    found.least_spacing = EdgePath::Length(points) / maximumNumberOfCopies;
    copies.Begin(std::move(found));
    return true;
}

void T_CopyAlongSpline::DragCopies(const Controller& follow_ctrl)
{
    const Vector3d start = copies->along.path.front(), hand = GetPos(follow_ctrl);
    OverlaySphere(start, GREY);
    OverlaySphere(hand, GREY);
    OverlayEdge(start, hand, futureRadiusMat);
    copies->along.mode = GetRotationMode();
    copies->places =
        copies->along.Place(std::max(Vector3d::Distance(start, hand), copies->least_spacing));
    DrawCopies();
}

void T_CopyAlongSpline::DrawCopies() const
{
    const auto edges = ManyLines(greenEdgesMat);
    for (const Matrix4x4d& place : copies->places)
        OverlayBoxEdges(*edges, NotAlignedBounds(copies->box, Matrix4x4(place)));
}

void T_CopyAlongSpline::AcceptCopies() const
{
    if (copies->places.empty())
        return;
    DrawCopies(); // blink
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    auto group = NewRecord<KPickGroup>();
    group->id = copies->group_id;
    RecordList edit{group};
    auto move = [&](const Matrix4x4d& place, bool copy) {
        if (edit.size() > 1)
            edit.push_back(KSimpleCommand::edit_pick_last_copied_entities());
        auto record = NewRecord<KMove>();
        record->copy = copy;
        record->delta = nat.Matrix16a(place);
        edit.push_back(record);
    };
    for (size_t i = copies->moves_to_start ? 1 : 0; i < copies->places.size(); ++i)
        move(copies->places[i], true);
    if (copies->moves_to_start)
        move(copies->places[0], false);
    edit.push_back(KApplyGeometry::Named("Copy Along"));
    ExecuteOp::ExecuteOperations(nat, std::move(edit));
}

// ── A tube ──

bool T_CopyAlongSpline::StartTube(const Vector3d& point, const SymEdge& nearest_edge)
{
    const std::vector<Vector3d> points = ChoosePath(point);
    if (points.size() < 2)
        return false;
    auto guide = std::make_shared<InputPoint>();
    guide->SetPosition(point);
    tube.Begin({Tube(points), nearest_edge, std::move(guide), {}});
    return true;
}

void T_CopyAlongSpline::DragTube(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    Pick closest = FindClosest(follow_ctrl, ANYTHING);
    AddOtherInputPointsLockable(other_ctrl, closest, tube->guide);
    Vector3d point = closest->GetPoint();
    OverlayPointer(point, UNTURNED, Selection::Current().smallSpherePrefab,
                   Selection::GetMaterial(GREY));
    auto [foot, corner] = Beside(point, tube->nearest_edge);
    const double reached = Vector3d::Distance(foot, corner);
    if (reached < EPSILON) {
        tube->tube.SetRadius(0, {}, tube_n_sides);
        return;
    }
    const LineLook look{.thickness = HALFTHICK_LINE};
    if (const double typed = tube->radius.Fixed(); typed > EPSILON) {
        const Vector3d shift = (corner - foot) * (typed / reached - 1);
        OverlayEdge(point, point + shift, futureRadiusMat, look);
        point += shift;
        corner += shift;
    }
    OverlayEdge(point, corner, futureRadiusMat, look);
    OverlayEdge(corner, foot, futureRadiusMat, look);
    OverlayDistanceKeypad(other_ctrl, corner, foot, tube->radius);
    tube->tube.SetRadius(Vector3d::Distance(corner, foot), corner - foot, tube_n_sides);
    DrawTube();
}

void T_CopyAlongSpline::DrawTube() const
{
    const auto edges = ManyLines(greenEdgesMat);
    const Tube::Ring* last = nullptr;
    for (const Tube::Ring& ring : tube->tube.Rings()) {
        OverlayLoop(*edges, ring);
        for (size_t i = 0; last && i < ring.size(); ++i)
            edges->Add((*last)[i], ring[i]);
        last = &ring;
    }
}

void T_CopyAlongSpline::AcceptTube() const
{
    const std::span<const Tube::Ring> rings = tube->tube.Rings();
    if (rings.empty())
        return;
    DrawTube(); // blinks
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit;
    for (size_t end = 1; end < rings.size(); ++end) {
        const Tube::Ring &from = rings[end - 1], &to = rings[end];
        for (size_t i = 0; i < from.size(); ++i) {
            const size_t before = (i + from.size() - 1) % from.size();
            edit.push_back(NewFace(nat, {from[i], from[before], to[before], to[i]}));
        }
    }
    edit.push_back(KApplyGeometry::Named("Tube"));
    ExecuteOp::ExecuteOperations(nat, std::move(edit));
}

std::vector<PopupMenuItem> T_CopyAlongSpline::ToolMenuCommands(Controller& ctrl)
{
    std::vector<PopupMenuItem> items;
    AddDigitsMenu(items, "tube: number of sides",
                  {{3, 4, 5, 6, 7, 8, 9, 10},
                   {12, 15, 16, 18, 20, 24, 25, 27},
                   {30, 32, 36, 40, 45, 48, 50, 60}},
                  tube_n_sides, ForTool(*this, [](T_CopyAlongSpline& tool, int number) {
                      tool.tube_n_sides = number;
                  }));
    items.push_back(DistanceMenuItem("tube radius...", ctrl, tube ? &tube->radius : nullptr));
    items.push_back(PopupMenuItem::separator());
    items.emplace_back("copy component rotation", PopupMenuItem::ECheckbox::Centered,
                       PopupMenuItem::Action());
    std::vector<std::string> modes{"    free 3D", "    no twist", "    XY plane", "    none"};
    if (const auto chosen = size_t(GetRotationMode()); chosen < modes.size())
        modes[chosen] = "✓" + modes[chosen];
    items.emplace_back(modes, SetRotationMode,
                       "component copies are rotated:\n• free 3D: rotate freely\n"
                       "• no twist: draw a horizontal bar and keep it horizontal\n"
                       "• XY plane: keep the vertical\n• none: no rotation");
    return items;
}
