#include "tools/drawing/T_FreeHand.h"

#include "core/MessageBox.h"
#include "core/Offered.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "tools/snapping/ISectionPlane.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_FreeHand)

namespace {

constexpr Color GREY{0.5f, 0.5f, 0.5f, 1};
constexpr double HALF_SQUARE = 0.06; // metres in the world, of the square that shows the plane
constexpr const char* PREFERENCE = "unity_freehand_snap_to_plane";

std::optional<int>& ChosenMode()
{
    static RunState<std::optional<int>> mode;
    return *mode;
}

} // namespace

int T_FreeHand::SnapToPlane()
{
    if (!ChosenMode())
        ChosenMode() = ParseInt(MessageBox::ReadRegistry(PREFERENCE, "1")).value_or(FACE);
    return *ChosenMode();
}

void T_FreeHand::SetSnapToPlane(int mode)
{
    ChosenMode() = mode;
    MessageBox::WriteRegistry(PREFERENCE, NumberText(double(mode)));
}

void T_FreeHand::InitializeTool()
{
    KApplyGeometry::SetIcon("Freehand curve", GetToolPrefab());
}

// ── Hovering ──

bool T_FreeHand::HandleHover(Controller& ctrl)
{
    Pick closest = FindClosest(ctrl, SnapCodes::ACCEPT_ANYGROUP);
    AutoAdjust(closest, {.hovering = true, .follow_ctrl = &ctrl});
    std::string hint = "draw freehand" + closest->GetText(" from ");
    FlashFlat(ctrl, closest, Selection::SELECTED_COLOR);
    closest->FlashSnatchIcon(false);
    OverlayPointer(closest->GetPoint(), GetRot(ctrl), GetMirror(ctrl));
    const auto normal = FindNormal(ctrl, closest, hint);
    CustomHintAndInputPoint(ctrl, closest, hint);

    const Vector3d start = closest->GetPoint();
    if (normal)
        OverlayPlane(start, *normal);
    if (!PressDown(ctrl))
        return false;
    Stroke begun{.points = {start}, .last_time = Timed::time(), .hand = start};
    if (normal)
        begun.plane = AffineSpace::Plane::FromPointAndNormal(start, *normal);
    stroke.Begin(std::move(begun));
    return true;
}

// A square in the colours of its axes.
void T_FreeHand::OverlayPlane(const Vector3d& middle, const Vector3d& normal)
{
    Vector3d u(normal.z, 0, -normal.x);
    if (u.sqrMagnitude() < 1e-10)
        u = {normal.y, -normal.x, 0};
    const double half = HALF_SQUARE / double(model().transform->LocalScale().y);
    u = u.normalized() * half;
    const Vector3d w = Vector3d::Cross(normal, u);
    const auto [along_u, along_w] = EdgeMaterials(u, w);
    const LineLook look{.thickness = HALFTHICK_LINE};
    OverlayEdge(middle - u - w, middle - u + w, along_w, look);
    OverlayEdge(middle - u + w, middle + u + w, along_u, look);
    OverlayEdge(middle + u + w, middle + u - w, along_w, look);
    OverlayEdge(middle + u - w, middle - u - w, along_u, look);
}

std::optional<Vector3d> T_FreeHand::FindNormal(const Controller& ctrl, Pick& closest,
                                               std::string& hint)
{
    const auto& axes = model().axes; // the last three: at right angles to two of the first
    switch (SnapToPlane()) {
    case FACE:
        return FindNormalNearby(ctrl, closest, hint);
    case XY:
        return axes[4].normalized();
    case XZ:
        return axes[5].normalized();
    case YZ:
        return axes[3].normalized();
    }
    return std::nullopt;
}

// Of the nearest face of the pick, or of the section plane if that is nearer.
std::optional<Vector3d> T_FreeHand::FindNormalNearby(const Controller& ctrl, Pick& closest,
                                                     std::string& hint)
{
    const Vector3d hand = GetPos(ctrl);
    std::optional<Vector3d> normal;
    double nearest2 = std::numeric_limits<double>::infinity();
    const Geometries there = closest->GetAbstractGeometries(true);
    if (there && !there->empty()) {
        const auto geometry = Selection::geometry();
        // A press decides for the whole line, so it waits.
        auto access = PressDown(ctrl) ? geometry->WaitBVHAccess() : geometry->TryBVHAccess();
        for (const auto& one : access ? *there : AbstractGeometryList())
            if (auto face = dynamic_cast<const FaceGeometry*>(one.get())) {
                const double distance2 = face->SqrDistanceToPointFromInsideFace(Vector3(hand));
                if (distance2 < nearest2) {
                    nearest2 = distance2;
                    normal = face->GetLocalPlane().normal;
                }
            }
    }
    const auto section = Offered<ISectionPlane>();
    const auto plane = section ? section->TryGetSectionPlane() : std::nullopt;
    if (!plane)
        return normal;
    const double distance = plane->AbsoluteDistanceToPoint(hand);
    if (distance * distance >= nearest2 || distance >= Selection::Current().DistanceFaceMin())
        return normal;
    closest = section->SelectSectionPlane(hand);
    hint = "draw freehand on section plane";
    return plane->normal;
}

// ── Drawing ──

void T_FreeHand::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    stroke->hand = GetPos(follow_ctrl);
    if (stroke->plane) {
        const Vector3d flat = stroke->plane->ProjectPointInside(stroke->hand);
        OverlayEdge(stroke->hand, flat, Selection::GetMaterial(GREY));
        stroke->hand = flat;
    }
    if (Timed::time() - stroke->last_time >= recordIntervalTime &&
        Vector3d::Distance(stroke->points.back(), stroke->hand) >=
            Selection::Current().ScaleDistance(double(recordIntervalDistance))) {
        stroke->points.push_back(stroke->hand);
        stroke->last_time = Timed::time();
    }
    OverlayLoop(stroke->points, newCurveMat, {.closed = false});
}

void T_FreeHand::HandleAccept()
{
    std::vector<Vector3d> points = stroke->points;
    if (points.size() < 2)
        return;
    if (points.back() != stroke->hand)
        points.push_back(stroke->hand);
    OverlayLoop(points, Selection::Current().looks.defaultMaterial, {.closed = false}); // blinks
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    auto curve = NewRecord<KAddCurve>();
    curve->v_list = nat.Point3a(points);
    ExecuteOp::ExecuteOperations(nat, {curve, KApplyGeometry::Named("Freehand curve")});
}

std::vector<PopupMenuItem> T_FreeHand::ToolMenuCommands(Controller&)
{
    std::vector<std::string> columns{"off", "face", "XY", "XZ", "YZ"};
    for (size_t mode = 0; mode < columns.size(); ++mode)
        if (int(mode) == SnapToPlane())
            columns[mode] = "✓" + columns[mode];
    return {PopupMenuItem("snap to plane", PopupMenuItem::ECheckbox::Centered, {}),
            PopupMenuItem(columns, SetSnapToPlane,
                          "Force drawn line to be inside a plane.\nThe 'face' mode also snaps to "
                          "section plane,\nwhen enabled.")};
}
