// Lengths, and the angle between the last one and where the hand is now.

#include "notes/MeasuringByTouch.h"
#include "engine/platform/Numbers.h"

using namespace engine;

// Tests for a whole number first, then for a whole number of tenths. 45.5 is half a degree from
// the nearest whole, but its 455 tenths are whole, so it stays "45.5°"; 33.333 gives 333.33 tenths
// and so gets the "~ ".
std::string AngleText(double degrees)
{
    constexpr double PRECISE = 1e-5;
    if (std::abs(degrees - std::round(degrees)) < PRECISE)
        return NumberText(degrees, 0) + "°";
    const double tenths = degrees * 10;
    // The tolerance applies to tenths here, so it is ten times stricter in degrees than the test
    // above.
    return (std::abs(tenths - std::round(tenths)) < PRECISE ? "" : "~ ") + NumberText(degrees, 1) +
           "°";
}

namespace {

constexpr int ANYWHERE = SnapCodes::ACCEPT_ANYGROUP | SnapCodes::ACCEPT_REFERENTIAL;
// A shorter measure counts as none, and a shorter arm has no direction to take an angle from.
constexpr double NO_LENGTH = 1e-5;

// Draws the arm from the corner to c, an arc from the direction of a round to that of c, and the
// angle as text on the arc. Draws nothing if an arm has no length or both lie on one line.
void DrawAngle(const Vector3d& a, const Vector3d& corner, const Vector3d& c)
{
    const Vector3d to_a = a - corner, to_c = c - corner;
    const double length_a = to_a.magnitude(), length_c = to_c.magnitude();
    if (length_a < NO_LENGTH || length_c < NO_LENGTH)
        return;
    const Vector3d from = to_a / length_a;
    const double cosine = Vector3d::Dot(from, to_c / length_c);
    // Within about 0.26° of 0° or 180° the projection below would be almost zero and have no
    // usable direction to normalise.
    if (std::abs(cosine) > 0.99999)
        return;
    OverlayDrawing::OverlayEdgeForAlignment(corner, c, 0);

    const double angle = std::acos(cosine), degrees = angle * 180 / M_PI;
    // At right angles to the first arm, in the plane of both and on the side of c. So a turn of 0
    // points along the first arm, and a turn of the full angle along the second.
    const Vector3d across = Vector3d::ProjectOnPlane(to_c, from).normalized();
    const double model_scale =
        glm::length(ToolBase::model().transform->LocalScale()); // of all three axes together
    // Dividing by the scale keeps the arc about the same size in the room however large the model
    // is shown; the shorter arm limits it, so that it doesn't reach past either end.
    const double radius = std::min({0.12 / model_scale, length_a, length_c});
    // Even and at least 2, so the text below finds two neighbouring points at the middle. 90°
    // gives 2 * 4 + 2 = 10 parts of 9°, and the text goes between points 4 and 5.
    const int parts = 2 * int(degrees / 20) + 2;
    std::vector<Vector3d> arc;
    for (int i = 0; i <= parts; ++i) {
        const double turn = angle * i / parts;
        arc.push_back(corner + (from * std::cos(turn) + across * std::sin(turn)) * radius);
    }
    const auto& assets = SelectionAssets::Current();
    OverlayDrawing::OverlayLoop(arc, SelectionAssets::GetMaterial(assets.textHintPrefab->colors[1]),
                                {.closed = false});
    OverlayDrawing::OverlayTextHint(arc[size_t(parts) / 2 - 1], arc[size_t(parts) / 2],
                                    AngleText(degrees));
}

// Hover runs until a press sets both points, Drag then moves the end, and Accept leaves the
// measure in place. Later calls of Hover by the same hand go on showing it through ShowLast.
class TouchMeasuring : public T_TapeMeasure::IHandler {
public:
    bool Hover(T_TapeMeasure& tm, Controller& ctrl) override
    {
        Pick closest = SnappingTool::FindClosest(ctrl, ANYWHERE);
        SnappingTool::AutoAdjust(closest,
                                 {.hovering = true, .max_inputpoints = 4, .follow_ctrl = &ctrl});
        tm.DrawPointer(ctrl);
        closest->FlashSnatchIcon(true);
        // Stays false until a first Drag, which also means that start and end exist when ShowLast
        // reads them.
        if (drawn_with == ctrl.index())
            ShowLast(closest->GetPoint(), ToolBase::StillPressingDown(ctrl));
        SnappingTool::CustomHintAndInputPoint(
            ctrl, closest,
            closest->IsVoid() ? "measure from point" : "measure" + closest->GetText(" from "));
        if (!ToolBase::PressDown(ctrl))
            return false;
        // Both begin at the same place, so the measure has no length until Drag moves the end.
        for (InputPointRef* point : {&start, &end}) {
            *point = std::make_shared<InputPoint>(); // the old one may serve as a touched point
            (*point)->SetPosition(closest->GetPoint());
        }
        return true;
    }

    void Drag(T_TapeMeasure& tm, Controller& follow_ctrl, Ref<Controller> other_ctrl) override
    {
        const Vector3d from = start->GetPosition();
        Pick closest = SnappingTool::FindClosest(follow_ctrl, ANYWHERE);
        tm.AddOtherInputPointsLockable(other_ctrl, closest, start);
        SnappingTool::AutoAdjust(closest,
                                 {.fixed_distance_origin = from,
                                  .allow_lock_current_line = true,
                                  .follow_ctrl = &follow_ctrl},
                                 start);
        const Vector3d to = closest->GetPoint();
        tm.DrawPointer(follow_ctrl);
        closest->FlashSnatchIcon(true);
        ToolBase::OverlayEdgeForAlignment(to, from, 0, true);
        const double length = Vector3d::Distance(from, to);
        // A drag that comes back to its start puts the end exactly there, and ShowLast then shows
        // nothing.
        end->SetPosition(length > NO_LENGTH ? to : from);
        if (length > NO_LENGTH)
            DrawLength(from, to, to);
        SnappingTool::CustomHintAndInputPoint(follow_ctrl, closest,
                                              length > NO_LENGTH ? closest->GetText("to ") : "");
        drawn_with = follow_ctrl.index();
    }
    void Accept(T_TapeMeasure&) override { newly_drawn = true; }

private:
    using Pick = SnappingTool::Pick;

    static void DrawLength(const Vector3d& from, const Vector3d& to, std::optional<Vector3d> centre)
    {
        ToolBase::OverlayTextHint(from, to,
                                  ToolBase::Distance2Text(Vector3d::Distance(from, to), true, true),
                                  {.centre = centre});
    }
    // With the angle at its end, once the trigger has been let go.
    void ShowLast(const Vector3d& hand, bool pressed)
    {
        const Vector3d from = start->GetPosition(), to = end->GetPosition();
        if (Vector3d::Distance(from, to) < NO_LENGTH)
            return;
        // After Accept the trigger may still be down. Until it is up, the measure is shown as in
        // Drag, without an angle; then the flag drops and a later press doesn't bring it back.
        const bool still_drawing = newly_drawn && pressed;
        newly_drawn = still_drawing;
        ToolBase::OverlayEdgeForAlignment(to, from, 0, true);
        DrawLength(from, to, still_drawing ? std::optional(to) : std::nullopt);
        if (!still_drawing)
            DrawAngle(from, to, hand);
        Selection::Current().AddInputPoint(start);
        Selection::Current().AddInputPoint(end);
    }

    InputPointRef start, end;
    int drawn_with = -1; // the hand's index
    // Set by Accept, dropped by ShowLast at its first call without the trigger pressed.
    bool newly_drawn = false;
};

} // namespace

std::unique_ptr<T_TapeMeasure::IHandler> NewTouchMeasuring()
{
    return std::make_unique<TouchMeasuring>();
}
