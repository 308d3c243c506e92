#include "tools/transform/T_Axes.h"

#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "tools/framework/ToolSelectionUI.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Axes)

namespace {

constexpr double NO_LENGTH2 = 1e-10;
constexpr std::array<const char*, 3> AXIS_COLOR{"red", "blue", "green"};
constexpr int ANYWHERE = SnapCodes::ACCEPT_SECTIONPLANE | SnapCodes::ACCEPT_ANYGROUP;

} // namespace

void T_Axes::InitializeTool()
{
    KApplyGeometry::SetIcon("Move Axes", GetToolPrefab());
}

T_Axes::Axes T_Axes::CurrentAxes()
{
    return {model().axes[0], model().axes[1], model().axes[2]};
}

// ── Hovering ──

int T_Axes::FindWhat(const Vector3d& from_origin)
{
    const double reach = SelectionAssets::Current().DistanceEdgeMin();
    int what = NEW_ORIGIN, near = 0;
    for (int axis = 0; axis < 3; ++axis) {
        const Vector3d& along = model().axes[size_t(axis) + 3];
        if (along.sqrMagnitude() <= NO_LENGTH2 ||
            Vector3d::ProjectOnPlane(from_origin, along).magnitude() >= reach)
            continue;
        what = axis;
        ++near;
    }
    return near > 1 ? ORIGIN : what; // the lines cross there
}

bool T_Axes::HandleHover(Controller& ctrl)
{
    const Vector3d origin = model().ReferentialToPosition({}), from_origin = GetPos(ctrl) - origin;
    const int what = FindWhat(from_origin);
    const Quaternion rotation = model().axes_transform.ExtractRotation();
    DrawHandles();
    if (what == NEW_ORIGIN) {
        Pick closest = FindClosest(ctrl, ANYWHERE);
        AutoAdjust(closest, {.hovering = true, .follow_ctrl = &ctrl});
        CustomHintSticky(ctrl, closest, "set axes origin" + closest->GetText(" on "));
        OverlayPointer(closest->GetPoint(), rotation);
        closest->FlashSnatchIcon(true);
    } else if (what == ORIGIN) {
        CustomHint(ctrl, "move origin");
        AlignmentHapticFeedback(SinglePoint(origin).Shared(), ctrl, true);
        OverlayPointer(origin, rotation);
        for (int axis = 0; axis < 3; ++axis)
            DrawLine(origin, model().axes[size_t(axis)], axis);
    } else {
        const Vector3d& axis = model().axes[size_t(what)];
        const Line line(origin, axis.normalized());
        CustomHint(ctrl, std::string("move ") + AXIS_COLOR[size_t(what)] + " axis");
        AlignmentHapticFeedback(line.Shared(), ctrl, true);
        OverlayPointer(line.ProjectPointInside(GetPos(ctrl)), rotation);
        DrawLine(origin, axis, what);
    }
    if (!PressDown(ctrl))
        return false;
    Change begun{.what = what, .origin = origin, .axes = CurrentAxes()};
    begun.on_negative_side =
        what >= 0 && Vector3d::Dot(from_origin, model().axes[size_t(what) + 3]) < 0;
    begun.guide = std::make_shared<InputPoint>();
    begun.guide->SetPosition(origin);
    change.Begin(std::move(begun));
    if (auto shown = model().referentialObject)
        shown->SetActive(false); // the new ones show in its place
    return true;
}

// ── Dragging ──

void T_Axes::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    Pick closest = FindClosest(follow_ctrl, ANYWHERE);
    AddOtherInputPointsLockable(other_ctrl, closest, change->guide);
    AutoAdjust(closest, {.follow_ctrl = &follow_ctrl}, change->guide);
    CustomHintAndInputPoint(follow_ctrl, closest, change->what < 0 ? "move axes" : "rotate axes");
    closest->FlashSnatchIcon(true);
    if (change->what < 0) {
        change->origin = closest->GetPoint();
    } else {
        const Vector3d to = closest->GetPoint() - change->origin;
        change->axes = Turned(change->what, change->on_negative_side ? -to : to);
    }
    for (int axis = 0; axis < 3; ++axis)
        DrawLine(change->origin, change->axes[size_t(axis)], axis);
}

// So that this axis points there. Where that lies in the plane across another axis, they turn about
// that one alone. The dragged axis takes the length of the way.
T_Axes::Axes T_Axes::Turned(int dragged, Vector3d to)
{
    const auto& now = model().axes;
    Axes axes = CurrentAxes();
    const size_t moved = size_t(dragged);
    auto lies_across = [&](int step) {
        const Vector3d& normal = now[(moved + size_t(step)) % 3 + 3];
        return normal.sqrMagnitude() >= NO_LENGTH2 &&
               Vector3d::Project(to, normal).sqrMagnitude() < NO_LENGTH2;
    };
    const bool across_first = lies_across(1), across_second = lies_across(2);
    if (across_first && across_second)
        return axes; // along the axis itself
    if (!across_first && !across_second) {
        if (to.sqrMagnitude() < NO_LENGTH2)
            to = now[moved];
        const Matrix4x4d turn = Matrix4x4d::GetTranslationRotationMatrix(
            {}, Quaterniond::FromToRotation(now[moved], to));
        for (Vector3d& axis : axes)
            axis = turn.MultiplyVector(axis);
        axes[moved] = to;
        return axes;
    }
    const size_t fixed = (moved + (across_second ? 2 : 1)) % 3, third = 3 - fixed - moved;
    const Vector3d& normal = now[fixed + 3];
    Vector3d level = Vector3d::ProjectOnPlane(to, normal);
    if (level.sqrMagnitude() < NO_LENGTH2)
        level = now[moved];
    const Matrix4x4d turn = Matrix4x4d::GetTranslationRotationMatrix(
        {}, Quaterniond::FromToRotationAlongAxis(now[moved], level, normal));
    axes[moved] = level;
    axes[third] = turn.MultiplyVector(now[third]);
    return axes;
}

// ── What people see ──

void T_Axes::DrawHandles() const
{
    constexpr double FROM_ORIGIN = 0.15; // metres in the world
    const double away = FROM_ORIGIN / double(model().transform->LocalScale().y);
    const Vector3d origin = DrawHandle(3, {}, 2);
    // Red, green, blue; each with the line of its own colour.
    const Vector3d places[] = {{1, 0, 0}, {0, 0, 1}, {0, 1, 0}};
    const size_t lines[] = {0, 2, 1};
    for (int handle = 0; handle < 3; ++handle)
        OverlayEdge(origin, DrawHandle(handle, places[handle] * away, handle),
                    axesMaterials.at(lines[handle]));
}

Vector3d T_Axes::DrawHandle(int pointer, const Vector3d& place, int forward) const
{
    const Vector3d directions[] = {{1, 0, 0}, {0, 0, 1}, {0, 1, 0}};
    auto in_model = [&](int index) {
        return Vector3(model().ReferentialToVector(directions[index % 3]));
    };
    const Vector3d at = model().ReferentialToPosition(place);
    const Vector3 ahead = glm::normalize(in_model(forward)),
                  side = glm::normalize(glm::cross(in_model(forward + 1), ahead));
    OverlayDrawing::OverlayPointer(at,
                                   glm::quat_cast(glm::mat3(side, glm::cross(ahead, side), ahead)),
                                   axesPointers.at(size_t(pointer)));
    return at;
}

void T_Axes::DrawLine(const Vector3d& origin, const Vector3d& axis, int index) const
{
    constexpr double ENDLESS = 1000; // metres
    if (axis.magnitude() < 1e-5)
        return;
    const Vector3d half = axis.normalized() * ENDLESS;
    // As wide as the model's own axes: lines of some millimetres vanish beyond arm's length.
    ManyBoldLines(GetMaterialColor(axesMaterials.at(size_t(index))))
        ->Add(origin - half, origin + half);
}

// ── The end ──

void T_Axes::HandleCancel()
{
    if (change)
        ToolSelectionUI::RefreshSoon(); // shows the model's own axes, if they are to show
}

void T_Axes::HandleAccept()
{
    HandleCancel();
    ChangeAxes(change->origin, change->axes);
}

void T_Axes::ChangeAxes(const Vector3d& origin, const Axes& axes)
{
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    auto record = NewRecord<KMoveAxes>();
    record->org = nat.Point3a(origin);
    record->x = nat.Vector3a(axes[0]);
    record->y = nat.Vector3a(axes[2]);
    record->z = nat.Vector3a(axes[1]);
    ExecuteOp::ExecuteOperations(nat, {record, KApplyGeometry::Named("Move Axes")});
}

std::vector<PopupMenuItem> T_Axes::ToolMenuCommands(Controller&)
{
    auto reset = [this](bool origin_too) {
        return ForTool(*this, [origin_too](T_Axes& tool) {
            tool.ChangeAxes(origin_too ? Vector3d() : model().ReferentialToPosition({}),
                            {Vector3d::right, Vector3d::up, Vector3d::forward});
        });
    };
    return {PopupMenuItem("reset", reset(true),
                          "Resets the axes to\nthe original position\nand orientation"),
            PopupMenuItem("reset orientation", reset(false),
                          "Resets the axes to\nthe original orientation,\n"
                          "without resetting the position")};
}
