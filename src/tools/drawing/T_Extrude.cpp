#include "tools/drawing/T_Extrude.h"

#include "core/MessageBox.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/ExecuteOp.h"
#include "tools/drawing/EdgePath.h"
#include "tools/drawing/SelectedShape.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Extrude)

namespace {

constexpr double EPSILON = Selection::EPSILON;
constexpr double AT_END = 1 - EPSILON, PAST_END = 1 + EPSILON; // of a piece, as fractions
constexpr Color GREY{0.5f, 0.5f, 0.5f, 1};
constexpr Color DRAWING_COLOR{0.16f, 0.2f, 0.35f, 1}; // in the menu

// ── What people have chosen ──

constexpr const char *CAP_KEY = "unity_extrude_cap", *SNAP_KEY = "unity_extrude_force_snap";

struct Choices {
    Sweep::CapMode cap = Sweep::CapMode(
        ParseInt(MessageBox::ReadRegistry(CAP_KEY, "")).value_or(int(Sweep::CapMode::Flat)));
    bool force_snap_to_plane = ParseInt(MessageBox::ReadRegistry(SNAP_KEY, "")).value_or(0) > 0;
};
RunState<Choices> choices;

void SetCapMode(int mode)
{
    choices->cap = Sweep::CapMode(mode);
    MessageBox::WriteRegistry(CAP_KEY, NumberText(double(mode)));
}

void ToggleForceSnapToPlane()
{
    choices->force_snap_to_plane = !choices->force_snap_to_plane;
    MessageBox::WriteRegistry(SNAP_KEY, choices->force_snap_to_plane ? "1" : "0");
}

} // namespace

void T_Extrude::InitializeTool()
{
    KApplyGeometry::SetIcon("Follow path", GetToolPrefab());
    KApplyGeometry::SetIcon("Extrude", GetToolPrefab());
}

// ── Hovering ──

bool T_Extrude::HandleHover(Controller& ctrl)
{
    Pick closest = FindClosest(ctrl, SnapCodes::ACCEPT_SUBGROUP | SnapCodes::IGN_VERTEX_ALONE);
    const bool has_shape = SelectedShape::IsThere();
    Ref<O_Pointer> pointer = GetToolPrefab();
    std::string hint = closest->GetText("follow path from ");
    if (has_shape) {
        hint = "follow path from selection";
    } else if (closest->IsSubgroup(false)) {
        hint = "can't follow path" + closest->GetText(" from ");
        closest = Select::GiveUpSelection(GetPos(ctrl));
        pointer = Selection::Current().cantUseToolPrefab;
    }
    CustomHintSticky(ctrl, closest, hint);
    AlignmentHapticFeedback(*closest, ctrl, true);
    if (!has_shape) {
        FlashFlat(ctrl, closest, Selection::ADD_COLOR);
        closest->FlashSnatchIcon(false);
    }
    OverlayPointer(closest->GetPoint(), GetRotConstrained(ctrl, *closest->GetSubspace()), pointer);
    return PressDown(ctrl) && StartExtrude(closest);
}

bool T_Extrude::StartExtrude(const Pick& closest)
{
    const auto geometry = Selection::geometry();
    if (!geometry)
        return false;
    Extrusion found;
    PathStarts::Shape shape;
    std::vector<Vector3d> corners;
    std::vector<SymEdge> edges_alone;
    {
        auto access = geometry->WaitReadAccess();
        for (const Pick& item :
             SelectedShape::IsThere() ? SelectedShape::Items() : std::vector{closest}) {
            const auto* on_face = item->IfFace();
            if (on_face && on_face->face)
                shape.items.push_back({FaceDefinition::TemporaryTransformedFace(
                    *on_face->face, Matrix4x4d::identity, false)});
            for (const SymEdge& edge : item->EnumEdges()) {
                if (edge.v1 == edge.v2)
                    continue;
                corners.insert(corners.end(), {edge.v1, edge.v2});
                if (on_face) {
                    found.start_edges.push_back(edge);
                    found.normals.push_back(on_face->face->plane.normal);
                } else {
                    edges_alone.push_back(edge);
                    shape.items.push_back({nullptr, edge});
                }
            }
        }
    }
    for (const auto& line : EdgePath::Lines(edges_alone)) {
        Vector3d normal; // of what it encloses; zero: it is straight
        for (const auto& [v1, v2] : line)
            normal += Vector3d::Cross(v2 - line[0].v1, v1 - line[0].v1);
        found.start_edges.insert(found.start_edges.end(), line.begin(), line.end());
        found.normals.resize(found.start_edges.size(), normal);
    }
    if (corners.empty())
        return false;
    shape.subspace = AffineSubspace::UnionOfPoints(corners);
    const Vector3d start = closest->GetPoint();
    found.ignore_snaps = IgnoreSnaps::InSubspace(
        shape.subspace->Dimension() == 3 ? SinglePoint(start).Shared() : shape.subspace);
    found.guide = std::make_shared<InputPoint>();
    found.guide->SetPosition(closest, nullptr); // with its faces, whose normals are guides, too
    found.shape = std::make_shared<PathStarts::Shape>(std::move(shape));
    found.compute_red_edges = PathStarts::Start(geometry, found.shape);
    extrusion.Begin(std::move(found));
    return true;
}

// ── Dragging along a straight line ──

void T_Extrude::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    const bool typed = extrusion->length.Fixed() > 0;
    Pick closest = FindClosest(follow_ctrl, typed ? ANYTHING | SnapCodes::IGN_VERTEX : ANYTHING);
    AddOtherInputPointsLockable(other_ctrl, closest, extrusion->guide);
    if (extrusion->path_along_edges)
        DragAlongEdges(follow_ctrl, closest);
    else
        DragStraight(follow_ctrl, other_ctrl, closest);
}

void T_Extrude::DragStraight(Controller& follow_ctrl, Ref<Controller> other_ctrl, Pick closest)
{
    const Vector3d start = extrusion->guide->GetPosition();
    AutoAdjust(closest,
               {.force_ip_overlay = true,
                .thick_ip_overlay = true,
                .fixed_distance_origin = start,
                .allow_lock_current_line = true,
                .fixed_distance = extrusion->length.Fixed(),
                .follow_ctrl = &follow_ctrl,
                .ignore_snaps = extrusion->ignore_snaps},
               extrusion->guide);
    if (TryEnablePathMode(follow_ctrl, *closest))
        return;
    const bool may_follow = DrawPathStarts();
    Vector3d end = closest->GetPoint();
    extrusion->follow_path.clear();
    if (Vector3d::Distance(start, end) < EPSILON)
        return;
    closest->FlashSnatchIcon(true);

    Target target = GetLastTarget({start, end}, end);
    std::string hint = "extrude" + closest->GetText(" to ");
    bool pushed_out = false;
    if (const auto face = FindEndFace(follow_ctrl, *closest)) {
        const bool against = Vector3d::Dot(face->normal, end - start) < 0;
        target.target_plane = against ? face->Reverse() : *face;
        target.force_snap_to_target_plane = choices->force_snap_to_plane;
        if (choices->force_snap_to_plane || choices->cap == CapMode::Flat)
            hint = "extrude onto face";
    } else if (choices->cap == CapMode::Flat && ExtendCapToShape(target.target_plane)) {
        pushed_out = true;
        end = target.target_plane.ProjectPointInside(end);
        target.follow_edge.v2 = target.limit_point = end;
    }
    extrusion->follow_path = {target};

    DrawOverlayFaces(end);
    if (pushed_out)
        OverlayEdge(start, end, Selection::GetMaterial(GREY));
    else
        OverlayDistanceKeypad(other_ctrl, start, end, extrusion->length);
    if (may_follow)
        hint += " (orange line: 'follow path')";
    CustomHintAndInputPoint(follow_ctrl, closest, hint);
}

// The plane on which the cap may lie: of the picked face, or of the nearest one at the pick.
std::optional<AffineSpace::Plane> T_Extrude::FindEndFace(const Controller& follow_ctrl,
                                                         Select& closest)
{
    if (const auto* on_face = closest.IfFace())
        return on_face->plane;
    const auto geometry = Selection::geometry();
    const Geometries there =
        choices->force_snap_to_plane ? closest.GetAbstractGeometries(true) : nullptr;
    if (!there || !geometry)
        return std::nullopt;
    auto access = geometry->TryReadAccess();
    if (!access)
        return extrusion->end_face; // as in the last frame
    extrusion->end_face.reset();
    const Vector3 hand(GetPos(follow_ctrl));
    float nearest = std::numeric_limits<float>::infinity();
    for (const auto& one : *there)
        if (const auto* face = dynamic_cast<const FaceGeometry*>(one.get()))
            if (const float away = face->SqrDistanceToPointFromInsideFace(hand); away < nearest) {
                nearest = away;
                extrusion->end_face = face->GetLocalPlane();
            }
    return extrusion->end_face;
}

// A flat cap moves out until no point of the shape lies beyond it.
bool T_Extrude::ExtendCapToShape(AffineSpace::Plane& cap) const
{
    bool moved = false;
    for (const auto& [v1, v2] : extrusion->start_edges) {
        moved |= AdjustTargetPlaneForPoint(cap, v1);
        moved |= AdjustTargetPlaneForPoint(cap, v2);
    }
    return moved;
}

bool T_Extrude::DrawPathStarts() const
{
    const PathStarts::Found starts = extrusion->PathStartsSoFar();
    if (!starts || starts->IsEmpty())
        return false;
    const auto lines = ManyLines(extrudePathMat, THICK_LINE);
    starts->ForEachEdge([&](const SymEdge& edge) { lines->Add(edge.v1, edge.v2); });
    return true;
}

// ── Dragging along edges ──

PathStarts::Found T_Extrude::Extrusion::PathStartsSoFar() const
{
    return compute_red_edges->TryGetAnswer().value_or(nullptr);
}

std::vector<SymEdge> T_Extrude::EdgesAt(Select& closest)
{
    std::vector<SymEdge> edges;
    if (const auto geometry = Selection::geometry())
        if (auto access = geometry->TryReadAccess())
            for (const auto& edge : closest.FindEdges(*access))
                edges.push_back(edge->AsEdge());
    return edges;
}

T_Extrude::Target T_Extrude::GetLastTarget(const SymEdge& edge, const Vector3d& free_point)
{
    const Vector3d along = edge.v2 - edge.v1;
    return {edge, free_point, AffineSpace::Plane::FromPointAndNormal(free_point, along)};
}

bool T_Extrude::TryEnablePathMode(Controller& follow_ctrl, Select& closest)
{
    const PathStarts::Found starts = extrusion->PathStartsSoFar();
    if (!starts)
        return false;
    const Vector3d point = closest.GetPoint();
    for (const SymEdge& edge : EdgesAt(closest)) {
        const auto leaving = starts->LeavingShape(edge);
        if (!leaving)
            continue;
        const Target target = GetLastTarget(*leaving, point);
        if (!(target.Fraction(point) > EPSILON))
            continue;
        extrusion->follow_path = {target};
        extrusion->path_along_edges = true;
        SendHapticPulse(follow_ctrl, false);
        return true;
    }
    return false;
}

void T_Extrude::DragAlongEdges(Controller& follow_ctrl, Pick closest)
{
    AutoAdjust(closest, {.max_inputpoints = 1, .follow_ctrl = &follow_ctrl});
    std::vector<Target>& path = extrusion->follow_path;
    const Vector3d point = closest->GetPoint();
    const double reached = path.back().Fraction(point);
    const SymEdge followed = path.back().follow_edge;
    const auto* on_face = closest->IfFace();
    const bool ends_on_face =
        on_face && on_face->plane.Contains(followed.v2) && !on_face->plane.Contains(followed.v1);
    CustomHintAndInputPoint(follow_ctrl, closest,
                            ends_on_face ? "follow path ending on face" : "follow path");
    const bool back = !ends_on_face && reached < EPSILON;
    if (back)
        path.pop_back();
    if (path.empty()) {
        extrusion->path_along_edges = false;
        SendHapticPulse(follow_ctrl, false);
        return;
    }

    if (!TryContinuePath(*closest)) {
        const Target& last = path.back();
        const auto& [v1, v2] = last.follow_edge;
        const bool whole = back || ends_on_face || reached > AT_END;
        Target target = GetLastTarget(last.follow_edge, whole ? v2 : v1 + (v2 - v1) * reached);
        if (ends_on_face)
            target.target_plane = on_face->plane;
        else if (whole && last.target_plane.Contains(v2))
            target.target_plane = last.target_plane; // also that of a joint which has gone
        path.back() = target;
    }

    std::vector<Vector3d> line{path.front().follow_edge.v1};
    for (const Target& piece : path)
        line.push_back(piece.limit_point);
    OverlayLoop(line, extrudePathMat, {.thickness = EXTRATHICK_LINE, .closed = false});
    DrawOverlayFaces({});
    closest->FlashSnatchIcon(true);
    if (reached < PAST_END)
        OverlayEdge(point, path.back().limit_point, extrudePathMat);
}

// Along an edge that leads on from the end of the last one.
bool T_Extrude::TryContinuePath(Select& closest)
{
    std::vector<Target>& path = extrusion->follow_path;
    const Vector3d point = closest.GetPoint(), joint = path.back().follow_edge.v2;
    for (SymEdge edge : EdgesAt(closest)) {
        if (edge.v2 == joint)
            edge = edge.Reverse();
        if (edge.v1 != joint || edge.v2 == joint)
            continue;
        const Target next = GetLastTarget(edge, point);
        const double reached = next.Fraction(point);
        // Half-way between both directions; zero if the edge turns straight back.
        const Vector3d across = path.back().GetDirection() + next.GetDirection();
        const auto& shape = extrusion->start_edges;
        if (reached < EPSILON || reached > PAST_END || across.sqrMagnitude() < 1e-10 ||
            std::find(shape.begin(), shape.end(), edge) != shape.end())
            continue;
        path.back().limit_point = joint;
        path.back().target_plane = AffineSpace::Plane::FromPointAndNormal(joint, across);
        path.push_back(next);
        return true;
    }
    return false;
}

// ── The new faces ──

std::vector<Sweep::ExtrudedEdge> T_Extrude::NewFaces() const
{
    const std::vector<Target>& path = extrusion->follow_path;
    if (path.empty())
        return {};
    std::vector<SymEdge> edges = extrusion->start_edges;
    for (size_t i = 0; i < edges.size(); ++i)
        if (Vector3d::Dot(extrusion->normals[i], path[0].GetDirection()) < 0)
            edges[i] = edges[i].Reverse(); // else its faces would look into the new body
    return GenerateNewFaces(std::move(edges), path, choices->cap);
}

void T_Extrude::DrawOverlayFaces(std::optional<Vector3d> closing_with_center) const
{
    const auto faces = ManyFaces(copyMat);
    const auto edges = ManyLines(blackMat), to_center = ManyLines(Selection::GetMaterial(GREY));
    for (const ExtrudedEdge& face : NewFaces()) {
        OverlayRectangle(*faces, Vector3(face.v1), Vector3(face.v2), Vector3(face.v3),
                         Vector3(face.v4), edges);
        if (!closing_with_center || !face.final)
            continue;
        to_center->Add(*closing_with_center, face.v3);
        to_center->Add(*closing_with_center, face.v4);
    }
}

void T_Extrude::HandleAccept()
{
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit;
    for (const ExtrudedEdge& face : NewFaces()) {
        if (extrusion->path_along_edges) {
            for (const auto& polygon : SimplifiedFaces(face))
                edit.push_back(NewFace(nat, polygon));
        } else { // the desktop finds the faces between edges
            // A local model's faces run against the edge that closes them, if nothing else counts.
            std::vector<Vector3d> line{face.v1, face.v4, face.v3, face.v2};
            line.erase(std::unique(line.begin(), line.end()), line.end());
            const RecordList edges = NewEdges(nat, line);
            edit.insert(edit.end(), edges.begin(), edges.end());
        }
    }
    if (!edit.empty()) {
        DrawOverlayFaces({}); // blink
        edit.push_back(
            KApplyGeometry::Named(extrusion->path_along_edges ? "Follow path" : "Extrude"));
        ExecuteOp::ExecuteOperations(nat, std::move(edit));
    }
    HandleCancel();
}

void T_Extrude::HandleCancel()
{
    if (extrusion)
        extrusion->compute_red_edges->Interrupt();
}

std::vector<PopupMenuItem> T_Extrude::ToolMenuCommands(Controller& ctrl)
{
    const bool has_length = extrusion && !extrusion->path_along_edges;
    std::vector<std::string> caps{"    parallel", "    flat", "    turn"};
    if (const auto chosen = size_t(choices->cap); chosen < caps.size())
        caps[chosen] = "✓" + caps[chosen];
    return {LockMenuItem(true),
            DistanceMenuItem("set distance...", ctrl, has_length ? &extrusion->length : nullptr),
            PopupMenuItem::separator(),
            PopupMenuItem("end cap orientation", PopupMenuItem::ECheckbox::Centered, {}),
            PopupMenuItem(caps, endCapSprites, DRAWING_COLOR, SetCapMode,
                          "Control the orientation of the cap\nwhen doing an oblique extrusion.\n"
                          "Flat (orthogonal) caps can be\nshorter than the base."),
            PopupMenuItem("force snap to plane",
                          PopupMenuItem::CheckedIf(choices->force_snap_to_plane),
                          ToggleForceSnapToPlane,
                          "When checked, look for the closest plane that\nyou are hovering over "
                          "and (if found) always\nsnap the end of the extrusion to that plane.")};
}
