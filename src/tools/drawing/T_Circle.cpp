#include "tools/drawing/T_Circle.h"

#include <numbers>

#include "core/Quaterniond.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "tools/overlays/CircularRuler.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Circle)

namespace {

constexpr Color GREY{0.5f, 0.5f, 0.5f, 1}, BLACK{0, 0, 0, 1};
constexpr Quaternion UNTURNED{1, 0, 0, 0};

// Those of the faces there, then one across each of the model's axes, the horizontal one first.
std::vector<std::shared_ptr<const AffineSpace::Plane>> PlanesAt(Picks::Select& center)
{
    std::vector<std::shared_ptr<const AffineSpace::Plane>> planes;
    auto add = [&](const AffineSpace::Plane& plane) {
        planes.push_back(std::make_shared<AffineSpace::Plane>(plane));
    };
    if (const Geometries there = center.GetAbstractGeometries(true)) {
        auto access = Selection::geometry()->WaitBVHAccess();
        for (const auto& geometry : *there)
            if (auto face = dynamic_cast<const FaceGeometry*>(geometry.get()))
                add(face->GetLocalPlane());
    }
    for (size_t axis : {1, 2, 0})
        add(AffineSpace::Plane::FromPointAndNormal(center.GetPoint(),
                                                   ToolBase::model().axes[axis].normalized()));
    return planes;
}

} // namespace

void T_Circle::InitializeTool()
{
    KApplyGeometry::SetIcon(operationName, GetToolPrefab());
}

std::string T_Circle::GetStatToolName() const
{
    return smoothed ? "T_Circle" : "T_CircleForPolygon";
}

bool T_Circle::HandleHover(Controller& ctrl)
{
    Pick closest = HoverStart(ctrl, hintName, {});
    OverlayPointer(closest->GetPoint(), GetRotConstrained(ctrl, *closest->GetSubspace()));
    if (!PressDown(ctrl))
        return false;
    Begin(closest);
    return true;
}

void T_Circle::Begin(const Pick& center)
{
    NewCircle found;
    found.center = center->GetPoint();
    found.planes = PlanesAt(*center);
    found.plane = found.planes.front();
    found.guide = std::make_shared<InputPoint>();
    found.guide->SetPosition(center, nullptr);
    found.ignore_snaps = IgnoreSnaps::AtPoint(found.center);
    circle.Begin(std::move(found));
    ShowSides();
}

// ── Dragging ──

void T_Circle::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    const Selection& selection = Selection::Current();
    Pick closest = FindClosest(follow_ctrl, SnapCodes::ACCEPT_ANYGROUP);
    AddOtherInputPoints(other_ctrl);
    const Vector3d point = PointOnOutline(follow_ctrl, closest);
    const Vector3d radius = point - circle->center;
    if (radius.magnitude() < Selection::EPSILON) {
        OverlayPointer(circle->center, UNTURNED, selection.smallSpherePrefab, newEdgeMat);
        circle->corners.clear();
        return;
    }
    CustomHintAndInputPoint(follow_ctrl, closest, "draw " + hintName);
    OverlayPointer(point, UNTURNED, selection.verySmallSpherePrefab, newEdgeMat);
    closest->FlashSnatchIcon(true);
    OverlayEdge(closest->GetPoint(), point, Selection::GetMaterial(GREY));
    OverlayPointer(circle->center, UNTURNED, selection.smallSpherePrefab,
                   Selection::GetMaterial(BLACK));

    FindCorners(radius);
    DrawDiameter(radius);
    const auto axes = size_t(AlignmentOfEdge(radius).code);
    OverlayLoop(circle->corners, Selection::GetMaterial(Selection::COLOR_FOR_ALIGNMENT.at(axes)),
                {.thickness = THICK_LINE});
    OverlayDistanceKeypad(other_ctrl, circle->center, point, circle->radius);
}

// Also changes to another plane when the hand goes there.
Vector3d T_Circle::PointOnOutline(Controller& follow_ctrl, Pick& closest)
{
    PlaneRef common =
        CircularRuler::FindCommonPlaneToAlignTo(circle->planes, *closest, circle->plane);
    if (common && common != circle->plane) {
        circle->plane = common;
        SendHapticPulse(follow_ctrl, false);
    }
    const double typed = circle->radius.Fixed();
    try {
        AutoAdjust(closest,
                   {.fixed_distance_origin = circle->center,
                    .fixed_distance = common ? typed : 0,
                    .follow_ctrl = &follow_ctrl,
                    .ignore_snaps = circle->ignore_snaps},
                   circle->guide, common);
    } catch (const EmptyIntersection&) { // what it lines up with never meets the plane
        common = nullptr;
    }
    const Vector3d point = circle->plane->ProjectPointInside(closest->GetPoint());
    if (common || typed == 0)
        return point;
    return circle->plane->AdjustAtDistance(circle->center, point, typed).value_or(point);
}

double T_Circle::SideFraction() const
{
    return std::cos(std::numbers::pi / nsides);
}

void T_Circle::FindCorners(const Vector3d& radius)
{
    const Vector3d& normal = circle->plane->normal;
    circle->to_corner =
        IsCircumscribed() ? Quaterniond::AngleAxis(180.0 / nsides, normal) * radius / SideFraction()
                          : radius;
    const Vector3d across = Vector3d::Cross(normal, circle->to_corner);
    circle->corners.resize(size_t(nsides));
    for (int i = 0; i < nsides; ++i) {
        const double turn = 2 * std::numbers::pi * i / nsides;
        circle->corners[size_t(i)] =
            circle->center + circle->to_corner * std::cos(turn) + across * std::sin(turn);
    }
}

// To the opposite corner, or to the middle of the opposite side.
void T_Circle::DrawDiameter(const Vector3d& radius) const
{
    const double odd = IsCircumscribed() ? 1 / SideFraction() : SideFraction();
    const double beyond = nsides % 2 == 0 ? 1 : odd;
    OverlayEdgeForAlignment(circle->center + radius, circle->center - radius * beyond,
                            HALFTHICK_LINE);
}

// ── The end ──

void T_Circle::HandleAccept()
{
    const std::vector<Vector3d>& corners = circle->corners;
    if (corners.size() != size_t(nsides)) // no size, or the wheel was turned since it was drawn
        return;
    const Vector3d& normal = circle->plane->normal;
    OverlayConvexPolygon(corners, normal, Selection::GetMaterial(Selection::ADD_COLOR)); // blinks
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit;
    if (SceneLoader::Get<NetworkConn>()->OpenGroupsNatively()) {
        edit = NewEdges(nat, corners, true);
    } else {
        // Its X goes to the first corner, its normal to the plane's; both as long as the radius.
        const Vector3d x = circle->to_corner * KApplyGeometry::RSCALE;
        const Matrix4x4d unit_circle =
            Matrix4x4d::GetMatrixFrom3x3(x, normal * x.magnitude(), Vector3d::Cross(x, normal));
        auto record = NewRecord<KCircle>();
        record->numsegs = nsides;
        record->smooth = smoothed ? 1 : 0;
        record->delta =
            nat.Matrix16a(Matrix4x4d::GetTranslationMatrix(circle->center) * unit_circle);
        edit.push_back(record);
    }
    edit.push_back(KApplyGeometry::Named(operationName));
    ExecuteOp::ExecuteOperations(nat, std::move(edit));
}

// ── Sides ──

void T_Circle::SetSides(int number)
{
    nsides = std::clamp(number, NSIDES_MIN, NSIDES_MAX);
    if (circle)
        ShowSides();
}

void T_Circle::ShowSides()
{
    SetTextOnControllersWithWheel("<size=180>" + NumberText(double(nsides)) + "</size>\nsides");
}

std::vector<PopupMenuItem> T_Circle::ToolMenuCommands(Controller& ctrl)
{
    std::vector<PopupMenuItem> items;
    AddDigitsMenu(items, "number of sides",
                  {{3, 4, 5, 6, 7, 8, 9, 10},
                   {12, 15, 16, 18, 20, 24, 25, 27},
                   {30, 32, 36, 40, 45, 48, 50, 60}},
                  nsides, ForTool(*this, &T_Circle::SetSides));
    items.push_back(PopupMenuItem::separator());
    items.push_back(DistanceMenuItem("set radius...", ctrl, circle ? &circle->radius : nullptr));
    if (!smoothed) {
        auto toggle = ForTool(*this, [](T_Circle& tool) {
            tool.setting_circumscribed = !tool.setting_circumscribed;
        });
        items.emplace_back("circumscribed", PopupMenuItem::CheckedIf(setting_circumscribed), toggle,
                           "Inscribed: the radius you draw ends on\na vertex of the new polygon.\n"
                           "Circumscribed: the radius ends on\nthe middle of an edge instead.");
    }
    return items;
}
