#include "tools/transform/OtherHandTurn.h"

#include <boost/algorithm/string/case_conv.hpp>

#include "core/MessageBox.h"
#include "core/RunState.h"
#include "tools/snapping/ClosestFinder.h"

using namespace engine;

namespace {

using RotMode = OtherHandTurn::RotMode;

constexpr const char* PREFERENCE = "unity_move_rot_mode";
constexpr std::array<const char*, 6> MODE_NAMES{"none",  "horizontal", "vertical",
                                                "scale", "auto",       "teleport"};
constexpr double NO_LENGTH2 = 1e-10, SMALLEST_SCALE = 0.001;
constexpr int PULSE = 500; // microseconds

RunState<std::optional<RotMode>> chosen_mode;

Vector3d LevelAxis(const Vector3d& arm) // at right angles to it
{
    return {arm.z, 0, -arm.x};
}

// Whether the arm's end has stayed on the circle that it runs about the axis.
bool OnCircle(const Vector3d& start, const Vector3d& now, const Vector3d& axis, double tolerance)
{
    auto radius = [&](const Vector3d& arm) {
        return Vector3d::ProjectOnPlane(arm, axis).magnitude();
    };
    const double r = radius(now) - radius(start), h = now.Along(axis) - start.Along(axis);
    return r * r + h * h < tolerance * tolerance;
}

Quaternion Facing(const Vector3d& direction)
{
    Quaterniond rotation;
    Quaterniond::TryLookRotation(direction, 1e-5, rotation);
    return Quaternion(rotation);
}

} // namespace

RotMode OtherHandTurn::GetAvailableRotMode()
{
    auto& mode = *chosen_mode;
    if (!mode) {
        const std::string text =
            boost::algorithm::to_lower_copy(MessageBox::ReadRegistry(PREFERENCE, ""));
        const auto name = std::find(MODE_NAMES.begin(), MODE_NAMES.end(), text);
        mode = name == MODE_NAMES.end() ? RotMode::Auto : RotMode(name - MODE_NAMES.begin());
    }
    return *mode;
}

void OtherHandTurn::SetAvailableRotMode(RotMode mode)
{
    *chosen_mode = mode;
    MessageBox::WriteRegistryLazy(PREFERENCE, MODE_NAMES.at(size_t(mode)));
}

// ── One frame ──

Matrix4x4d OtherHandTurn::Follow(Controller& other, const Frame& seen, const Look& look)
{
    Frame frame = seen;
    RotMode mode = GetAvailableRotMode();
    if (!IsActive() && mode != RotMode::Teleport) {
        // The geometry is found where it was before it was dragged.
        const Vector3d shift = frame.dragged - frame.source;
        const auto found = NewClosestFinder::FindClosest(
            other, ToolBase::GetPos(other) - shift, SnapCodes::ACCEPT_MARKED_GEOMETRY_ANYWHERE);
        if (mode == RotMode::Auto && found->IsVoid())
            mode = RotMode::Teleport;
        else
            frame.other_point = found->GetPoint() + shift;
    }
    const Vector3d arm = frame.other_point - frame.dragged;
    if (ToolBase::PressDown(other) && !frame.over_label)
        Press(mode, arm, Vector3d::Distance(frame.other_point, frame.source) > Selection::EPSILON);
    else if (IsActive())
        Move(mode, other, frame, look);

    if (!IsActive()) {
        if (mode != RotMode::Teleport) {
            DrawIcons(mode, {}, other, frame, look);
            ToolBase::OverlayEdge(frame.dragged, frame.other_point, look.hint);
        }
        return Matrix4x4d::identity;
    }
    const auto axis = Axis();
    const Matrix4x4d turned = current == RotMode::Scale ? Scale(frame, look)
                              : axis                    ? Turn(*axis, frame, look)
                                                        : Matrix4x4d::identity;
    DrawIcons(current, axis, other, frame, look);
    return turned;
}

void OtherHandTurn::Press(RotMode mode, const Vector3d& arm, bool can_start)
{
    if (IsStopped()) {
        step = RotStep::PressedDownMoving;
        now = arm;
    } else if (!IsActive() && mode != RotMode::Teleport && can_start) {
        start = now = arm;
        current = mode == RotMode::Auto ? RotMode::Horizontal : mode;
        step = RotStep::PressedDownNoMove;
    }
}

void OtherHandTurn::Move(RotMode mode, Controller& other, const Frame& frame, const Look& look)
{
    const auto& assets = SelectionAssets::Current();
    const bool held = ToolBase::StillPressingDown(other);
    if (step == RotStep::PressedDownMoving && !held)
        step = RotStep::Stopped;
    else if (step == RotStep::PressedDownNoMove && !held)
        step = RotStep::ReleasedMoving;
    else if (step == RotStep::PressedDownNoMove &&
             Vector3d::Distance(now, start) >= 1.2 * assets.DistanceVertexMin())
        step = RotStep::PressedDownMoving;
    if (mode != RotMode::Auto)
        current = mode;
    if (step == RotStep::Stopped)
        return;
    now = frame.other_point - frame.dragged;
    if (mode != RotMode::Auto)
        return;
    ToolBase::OverlayPointer(frame.dragged + start, Quaternion(1, 0, 0, 0),
                             assets.smallSpherePrefab, look.thick);
    const RotMode meant = Recognize();
    if (meant != RotMode::None && meant != current) {
        current = meant;
        other.HapticPulse(PULSE);
    }
}

// None: more than one could be meant.
RotMode OtherHandTurn::Recognize() const
{
    const double tolerance = SelectionAssets::Current().DistanceEdgeMin();
    const Vector3d level = LevelAxis(start);
    const bool has_axis = level.sqrMagnitude() >= NO_LENGTH2;
    const bool turns = has_axis && OnCircle(start, now, Vector3d::up, tolerance);
    const bool tips = has_axis && OnCircle(start, now, level.normalized(), tolerance);
    bool scales = false;
    if (start.sqrMagnitude() >= NO_LENGTH2) {
        const Vector3d along = start.normalized();
        const double length = now.Along(along), off = Vector3d::Distance(now, along * length);
        scales = off < tolerance && length >= std::max(1e-5, off - 1e-5);
    }
    if (int(turns) + int(tips) + int(scales) != 1)
        return RotMode::None;
    return turns ? RotMode::Horizontal : tips ? RotMode::Vertical : RotMode::Scale;
}

std::optional<Vector3d> OtherHandTurn::Axis() const
{
    const Vector3d level = LevelAxis(start);
    if (current == RotMode::Horizontal)
        return Vector3d::up;
    if (current == RotMode::Vertical && level.sqrMagnitude() > NO_LENGTH2)
        return level.normalized();
    return std::nullopt;
}

// ── The two movements, with the lines that explain them ──

Matrix4x4d OtherHandTurn::Scale(const Frame& frame, const Look& look) const
{
    const double length2 = start.sqrMagnitude();
    const double factor = Vector3d::Dot(now, start) / length2;
    if (length2 < NO_LENGTH2 || factor < SMALLEST_SCALE)
        return Matrix4x4d::identity;
    const Vector3d scaled = frame.dragged + start * factor;
    ToolBase::OverlayEdge(frame.dragged, frame.dragged + start, look.thin);
    ToolBase::OverlayEdge(scaled, frame.other_point, look.thin);
    ToolBase::OverlayEdge(frame.dragged, scaled, look.thick,
                          {.thickness = ToolBase::HALFTHICK_LINE});
    return Matrix4x4d::GetTranslationScalingMatrix({}, Vector3d::one * factor);
}

Matrix4x4d OtherHandTurn::Turn(const Vector3d& axis, const Frame& frame, const Look& look) const
{
    const Vector3d from = Vector3d::ProjectOnPlane(start, axis),
                   to = Vector3d::ProjectOnPlane(now, axis);
    if (from.sqrMagnitude() < NO_LENGTH2 || to.sqrMagnitude() < NO_LENGTH2)
        return Matrix4x4d::identity;
    const Matrix4x4d turn = Matrix4x4d::GetTranslationRotationMatrix(
        {}, Quaterniond::FromToRotationAlongAxis(from, to, axis));
    const Vector3d end = frame.dragged + turn.MultiplyVector(start);
    if (step != RotStep::Stopped) {
        Vector3d corner;
        if (current == RotMode::Horizontal) {
            const Line arm(end, (frame.dragged - end).normalized());
            const double along = arm.PointAlongLineClosestTo(Line(frame.other_point, Vector3d::up));
            corner = std::isfinite(along) ? end + arm.axis * along : end;
        } else {
            corner = AffineSpace::Plane::FromPointAndNormal(end, axis).ProjectPointInside(
                frame.other_point);
        }
        ToolBase::OverlayEdge(end, corner, look.thin);
        ToolBase::OverlayEdge(corner, frame.other_point, look.thin);
    }
    ToolBase::OverlayEdge(frame.dragged, end, look.thick, {.thickness = ToolBase::HALFTHICK_LINE});
    return turn;
}

void OtherHandTurn::DrawIcons(RotMode mode, const std::optional<Vector3d>& axis, Controller& other,
                              const Frame& frame, const Look& look)
{
    ToolBase::OtherHandIsBusy();
    ToolBase::CustomHint(other, "rotate/scale");
    if (frame.over_label)
        return;
    Vector3d towards = frame.dragged - frame.other_point;
    if (axis)
        towards = Vector3d::ProjectOnPlane(towards, *axis);
    const Quaternion level = Facing(towards),
                     upright = level * glm::angleAxis(glm::radians(90.0f), Vector3(0, 0, 1));
    auto show = [&](Quaternion rotation, Ref<O_Pointer> icon) {
        ToolBase::OverlayPointer(frame.other_point, rotation, icon);
    };
    if (mode == RotMode::Horizontal || mode == RotMode::Auto)
        show(level, look.rotate);
    if (mode == RotMode::Vertical || mode == RotMode::Auto)
        show(upright, look.rotate);
    if (mode == RotMode::Scale || mode == RotMode::Auto)
        show(level, look.scale);
}
