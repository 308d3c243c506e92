#include "tools/transform/T_Rotate.h"

#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "model/Model.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Rotate)

namespace {

constexpr float POINTER_ABOVE = 0.024f;           // metres in the world, so that it hides nothing
constexpr float RULER_RADIUS = 0.2f;              // metres in the world
constexpr float SAME_SPOT = 0.02f;                // metres in the world, as for a double click
constexpr double AT_CENTER = 1e-5;                // metres: no direction can be told there
constexpr double NOT_TURNED = 1e-5;               // in each element of the matrix
constexpr double WIDE_STEP = 15, NARROW_STEP = 5; // degrees, near the centre and near the rim
constexpr double WIDE_STEPS_WITHIN = 0.666;       // of the protractor's radius

using RulerOrientation = CircularRuler::RulerOrientation;

double AngleOf(const RulerOrientation& ruler, const Vector3d& arm) // −180 to 180
{
    return glm::degrees(
        std::atan2(Vector3d::Dot(ruler.Upwards(), arm), Vector3d::Dot(ruler.start, arm)));
}
Vector3d DirectionAt(const RulerOrientation& ruler, double degrees)
{
    const double angle = glm::radians(degrees);
    return ruler.start * std::cos(angle) + ruler.Upwards() * std::sin(angle);
}

// Copies that divide the turn stay where they are when the hand passes the far side: of the turns
// that end there, the one nearest to the last frame's. None of the steps goes further than half
// round.
double NearestTurn(double angle, int steps, double last)
{
    const double nearest = angle + 360 * RoundEven((last - angle) / 360), most = 180.0 * steps;
    return nearest > most ? nearest - 2 * most : nearest < -most ? nearest + 2 * most : nearest;
}

std::string AngleText(double degrees)
{
    auto is_whole = [](double number) { return std::abs(number - RoundEven(number)) < 1e-5; };
    if (is_whole(degrees))
        return NumberText(degrees, 0) + "°";
    return (is_whole(10 * degrees) ? "" : "~ ") + NumberText(degrees, 1) + "°";
}

} // namespace

void T_Rotate::InitializeTool()
{
    KApplyGeometry::SetIcon("Rotate", GetToolPrefab());
    KApplyGeometry::SetIcon("Rotate copy", copyIcon ? copyIcon->object : Ref<SceneObject>());
}

// ── Hovering ──

bool T_Rotate::HandleHover(Controller& ctrl)
{
    ProcessDefaultControllerWheelOnHover(ctrl);
    const bool selected = Selection::Current().HasSelection();
    constexpr int ANYTHING = SnapCodes::ACCEPT_SUBGROUP | SnapCodes::ACCEPT_SECTIONPLANE;
    Pick closest = FindClosest(ctrl, ANYTHING | (selected ? 0 : SnapCodes::IGN_VERTEX_ALONE));
    if (!selected) { // a corner can't turn, but a group about one of its own
        // Where it touches a face, that one's corner would come first.
        const int faces = closest->IsSubgroup(false) ? SnapCodes::IGN_FACE_IN_CURRENT_GROUP : 0;
        const Pick corner = FindClosest(ctrl, ANYTHING | faces, GetPos(ctrl));
        if (corner->IsSubgroup(false))
            closest = corner;
    }
    AutoAdjust(closest, {.hovering = true, .follow_ctrl = &ctrl});
    const bool over_plane = bool(std::dynamic_pointer_cast<SectionPlanePick>(closest));
    const bool turns_selection = selected && !over_plane;
    CustomHintAndInputPoint(ctrl, closest,
                            turns_selection ? "rotate selection" : closest->GetText("rotate "));
    const bool copy = default_will_be_copy && !over_plane;
    if (!turns_selection)
        FlashFlat(ctrl, closest, copy ? Selection::ADD_COLOR : Selection::SELECTED_COLOR);
    else if (copy)
        ShowSelectionAsCopied();

    const Quaternion turned = GetRotConstrained(ctrl, *closest->GetSubspace());
    OverlayPointer(ShiftUpwards(closest->GetPoint(), turned, POINTER_ABOVE), turned,
                   copy ? copyIcon : GetToolPrefab(), GetMirror(ctrl));
    closest->FlashSnatchIcon(true);
    return PressDown(ctrl) && StartRotation(ctrl, closest, selected, copy);
}

void T_Rotate::MoveScrollWheel(Controller&, bool up)
{
    if (!rotation)
        default_will_be_copy = !default_will_be_copy;
    else if (!rotation->Turns())
        ChangeNCopies(rotation->copies ? 0 : 1);
    else
        ChangeNCopies(rotation->copies.AfterWheel(up));
}

void T_Rotate::SwitchToToolOnController(Controller&)
{
    default_will_be_copy = false;
}

bool T_Rotate::StartRotation(const Controller& ctrl, const Pick& closest, bool selected,
                             bool as_copy)
{
    Rotation found;
    found.start = closest;
    found.hand = ctrl.position();
    found.center = closest->GetPoint();
    found.guide = std::make_shared<InputPoint>();
    found.guide->SetPosition(closest, nullptr);
    found.ignore_snaps = IgnoreSnaps::AtPoint(found.center);
    found.keep_selected = selected;
    found.section_plane = std::dynamic_pointer_cast<SectionPlanePick>(closest);
    if (!found.section_plane) {
        found.moved = MovedGeometry::Touching(Selection::Current().SelectionOrSingle(closest));
        if (found.moved.IsEmpty())
            return false;
        found.groups = MovedGroups(found.moved.groups);
    }
    rotation.Begin(std::move(found));
    ChangeNCopies(as_copy ? 1 : 0);
    return true;
}

// ── Copies ──

void T_Rotate::ChangeNCopies(int copies)
{
    Rotation& r = *rotation;
    if (!r.CanCopy()) {
        RemoveTextOnControllers();
        return;
    }
    const bool changes_way = (copies != 0) != bool(r.copies);
    r.copies.number = copies;
    if (changes_way && r.Turns())
        ShowWhatTurns();
    UpdateTextOnControllers();
}

void T_Rotate::UpdateTextOnControllers()
{
    SetTextOnControllersWithWheel(
        rotation->Turns() ? std::optional(rotation->copies.Text("no\ncopy")) : std::nullopt);
}

void T_Rotate::ShowWhatTurns()
{
    const bool copy(rotation->copies);
    ShowAllGeometry();
    if (!copy)
        rotation->moved.HideParts(AbstractGeometry::HIDDEN);
    rotation->groups.Show(copy ? groupsCopyMeshPrefab : groupsMoveMeshPrefab, {.hide = !copy});
}

// ── Where the turn begins ──

void T_Rotate::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    Rotation& r = *rotation;
    if (!r.Turns() && (r.beginning_is_good || r.angle.Fixed() != 0) && !BeginTurning()) {
        r.beginning_is_good = false;
        r.angle.Fix(0);
    }
    if (r.Turns())
        Turn(follow_ctrl, other_ctrl);
    else
        PointOutBeginning(follow_ctrl);
}

void T_Rotate::PointOutBeginning(Controller& ctrl)
{
    Rotation& r = *rotation;
    Pick closest = FindClosest(ctrl, SnapCodes::ACCEPT_ANYGROUP);
    AutoAdjust(
        closest,
        {.fixed_distance_origin = r.center, .follow_ctrl = &ctrl, .ignore_snaps = r.ignore_snaps},
        r.guide);
    const Vector3d point = closest->GetPoint();
    if (!IsStillAtCenter(ctrl, *closest)) {
        r.beginning = point - r.center;
        CustomHintSticky(ctrl, closest, "initial direction");
        OverlayEdgeForAlignment(point, r.center, THICK_LINE);
        OverlayPointer(point, Look(Vector3(-r.beginning)),
                       r.copies ? rotate2CopyPrefab : rotate2Prefab);
        closest->Flash(Selection::SELECTION_COLOR);
    } else {
        r.beginning = Vector3d::zero;
        CustomHint(ctrl, "↔ pick initial direction");
        OverlayPointer(point, GetRot(ctrl), rotate2DisabledPrefab);
    }
    closest->FlashSnatchIcon(false);
    if (r.copies)
        ShowSelectionAsCopied();
}

// A hand trembles, and the centre may have snapped away from it.
bool T_Rotate::IsStillAtCenter(const Controller& ctrl, const Select& closest) const
{
    const Vector3d center = rotation->center;
    if (Vector3d::Distance(closest.GetPoint(), center) <= AT_CENTER)
        return true;
    const Vector3 center_in_room = model().transform->PointToWorld(Vector3(center));
    return closest.IsVoid() && (glm::distance(ctrl.position(), rotation->hand) < SAME_SPOT ||
                                glm::distance(ctrl.position(), center_in_room) < SAME_SPOT);
}

// Faces at the centre come first, since people turn things along them.
std::vector<CircularRuler::PlaneRef> T_Rotate::FindPlanes() const
{
    const Vector3d direction = rotation->beginning.normalized();
    const Line line(rotation->center, direction);
    std::vector<CircularRuler::PlaneRef> planes;
    auto add = [&](const AffineSpace::Plane& plane) {
        planes.push_back(std::make_shared<const AffineSpace::Plane>(plane));
    };
    if (const auto geometries = rotation->start->GetAbstractGeometries(true))
        for (const auto& one : *geometries)
            if (const auto* face = dynamic_cast<const FaceGeometry*>(one.get()))
                if (const AffineSpace::Plane plane = face->GetLocalPlane(); plane.Contains(line))
                    add(plane);
    for (size_t axis : {1, 2, 0}) {
        const Vector3d normal = Vector3d::Cross(direction, model().axes[axis]);
        if (normal.sqrMagnitude() >= 1e-10)
            add(AffineSpace::Plane::FromPointAndNormal(rotation->center, normal.normalized()));
    }
    return planes;
}

bool T_Rotate::BeginTurning()
{
    Rotation& r = *rotation;
    if (r.beginning == Vector3d::zero)
        return false;
    r.planes = FindPlanes();
    r.plane = r.planes.front();
    if (r.CanCopy()) {
        ShowWhatTurns();
        UpdateTextOnControllers();
    }
    return true;
}

bool T_Rotate::ContinueDragAfterAccept(Controller&, Ref<Controller>)
{
    return !rotation->Turns() && BeginTurning();
}

bool T_Rotate::DragClickBothControllers()
{
    return rotation && !rotation->Turns();
}

// ── Turning ──

void T_Rotate::Turn(Controller& ctrl, Ref<Controller> other_ctrl)
{
    Rotation& r = *rotation;
    overlay_selection_color() = {0, 0, 0, 0};
    Pick closest = FindClosest(ctrl, SnapCodes::ACCEPT_ANYGROUP);
    const Vector3d pointed = closest->GetPoint();
    const bool typed = r.angle.Fixed() != 0;
    const bool snaps = !typed && !r.plane_locked && FindPlane(*closest, ctrl);

    RulerOrientation ruler;
    ruler.SetOrientation(r.plane->normal, r.beginning);
    const double radius = CircularRuler::OverlayRuler(r.center, ruler, RULER_RADIUS, 0);
    const double length = std::max(radius, r.beginning.magnitude());
    OverlayEdgeForAlignment(r.center + r.beginning.normalized() * length, r.center, THICK_LINE);

    double angle;
    if (typed) {
        angle = ReadTypedAngle(ruler, pointed, radius);
    } else {
        const Reading reading = ReadAngle(ruler, closest, pointed, snaps ? radius : 0, ctrl);
        DrawPointed(closest, reading, radius);
        angle = reading.angle;
    }
    r.last_tick = angle;
    r.angle.Show(std::abs(angle));

    const int steps = r.copies.Steps();
    r.last_turn = typed ? angle : NearestTurn(angle, steps, r.last_turn);
    angle = r.last_turn / steps;
    const Quaterniond turn = Quaterniond::AngleAxis(angle, ruler.axis);
    r.copies.step = Matrix4x4d::GetTranslationRotationMatrix(r.center, turn) *
                    Matrix4x4d::GetTranslationMatrix(-r.center);

    const std::string text =
        AngleText(std::abs(angle)) + (steps > 1 ? "×" + NumberText(steps) : "");
    const Vector3d beside = ruler.start * (0.02 * radius);
    const auto label = OverlayTextHint(r.center + beside, r.center + turn * beside, text);
    AddClickZone(label, other_ctrl, r.angle.Listener(), r.angle.Current(), 0, true);

    if (r.section_plane) {
        r.section_plane->MoveHandleDrag(r.copies.step);
        return;
    }
    const MovedBrushes brushes(r.copies ? copyMat : moveMat, blackMat);
    r.copies.Draw(r.moved, r.groups, *brushes.thick, [&](const Matrix4x4d& place) {
        r.moved.Draw(brushes, place, r.center, bool(r.copies));
    });
}

// False: the hand is at none of them, and the last one stays.
bool T_Rotate::FindPlane(Select& closest, Controller& ctrl)
{
    Rotation& r = *rotation;
    const auto found = CircularRuler::FindCommonPlaneToAlignTo(r.planes, closest, r.plane);
    if (!found)
        return false;
    if (found != r.plane)
        SendHapticPulse(ctrl, false);
    r.plane = found;
    return true;
}

// Inside the protractor in whole steps, as far as the pick can follow them; else as the hand says.
T_Rotate::Reading T_Rotate::ReadAngle(const RulerOrientation& ruler, Pick& closest,
                                      const Vector3d& pointed, double steps_within,
                                      Controller& ctrl) const
{
    const Rotation& r = *rotation;
    Reading reading{.point = r.plane->ProjectPointInside(closest->GetPoint())};
    const double distance = Vector3d::Distance(r.center, reading.point);
    if (distance < AT_CENTER)
        return reading;
    if (distance < steps_within) {
        const auto plane = AffineSpace::Plane::FromPointAndNormal(r.center, ruler.axis);
        Subspace where = closest->GetSubspace();
        if (!AffineSubspace::TryIntersect(where, plane)) {
            closest = Select::GiveUpSelection(closest->GetPoint());
            where = plane.Shared();
        }
        const double step = distance < WIDE_STEPS_WITHIN * steps_within ? WIDE_STEP : NARROW_STEP;
        const double angle = step * RoundEven(AngleOf(ruler, pointed - r.center) / step);
        const Vector3d direction = DirectionAt(ruler, angle);
        if (AffineSubspace::TryIntersect(where, Line(r.center, direction))) {
            closest->Adjust(where->ProjectPointInside(r.center + direction * distance));
            reading = {.angle = angle, .point = closest->GetPoint(), .in_steps = true};
            if (angle != r.last_tick)
                SendHapticPulse(ctrl, true);
        }
    }
    if (!reading.in_steps)
        reading.angle = AngleOf(ruler, reading.point - r.center);
    CustomHintSticky(ctrl, closest,
                     reading.in_steps ? "rotate by " + NumberText(std::abs(reading.angle), 0) + "°"
                                      : "rotate");
    return reading;
}

// The hand says only in which way.
double T_Rotate::ReadTypedAngle(const RulerOrientation& ruler, const Vector3d& pointed,
                                double radius) const
{
    const Vector3d center = rotation->center;
    const double typed = rotation->angle.Fixed(),
                 angle = AngleOf(ruler, pointed - center) < -1e-5 ? -typed : typed;
    const Vector3d direction = DirectionAt(ruler, angle);
    const Vector3d end =
        center + direction * std::max(radius, Vector3d::Dot(direction, pointed - center));
    OverlayEdge(center, end, newEdgeMat, {.thickness = THICK_LINE});
    OverlayEdge(end, pointed, newEdgeMat);
    return angle;
}

// ── What people see ──

void T_Rotate::DrawPointed(const Pick& closest, const Reading& reading, double radius) const
{
    const Rotation& r = *rotation;
    const auto& assets = SelectionAssets::Current();
    const Vector3d at_hand = closest->GetPoint();
    const bool apart = Vector3d::Distance(at_hand, reading.point) > AT_CENTER;
    const bool free = !reading.in_steps && closest->IsVoid();
    if (apart)
        OverlayEdge(at_hand, reading.point, Selection::GetMaterial({0.5f, 0.5f, 0.5f, 1}));
    if (apart || free)
        OverlayPointer(reading.point, Quaternion(1, 0, 0, 0), assets.verySmallSpherePrefab,
                       r.copies ? copyMat : moveMat);
    if (apart || !free)
        closest->FlashSnatchIcon(true);
    const Vector3d arm = reading.point - r.center;
    OverlayEdgeForAlignment(reading.in_steps ? r.center + arm.normalized() * radius : reading.point,
                            r.center, THICK_LINE);
}

// ── The end ──

void T_Rotate::HandleAccept()
{
    const Rotation& r = *rotation;
    if (!r.Turns())
        return; // only the beginning is known now
    if (r.section_plane) {
        r.section_plane->MoveHandleAccept();
        return;
    }
    const bool copy(r.copies);
    default_will_be_copy = copy;
    if (Matrix4x4d::AlmostEqual(r.copies.step, Matrix4x4d::identity, NOT_TURNED))
        return;
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    RecordList edit = r.moved.PickRecords(nat, copy);
    auto move = NewRecord<KMove>();
    move->copy = std::abs(r.copies.number);
    move->delta = nat.Matrix16a(r.copies.step);
    edit.push_back(std::move(move));
    const auto apply = KApplyGeometry::Named(copy ? "Rotate copy" : "Rotate");
    edit.push_back(r.keep_selected ? apply->KeepSelected() : apply);
    r.copies.BlinkUntilDone(r.moved, r.groups, copy ? copyMat : moveMat,
                            [&](O_InstancedEdgesBase& edges, const Matrix4x4d& place) {
                                for (const MovedPart& part : r.moved.parts)
                                    part.AddOutlines(edges, edges, place, r.center, copy);
                            });
    ExecuteOp::ExecuteOperations(nat, std::move(edit));
}

void T_Rotate::HandleCancel()
{
    if (!rotation)
        return;
    if (rotation->section_plane)
        rotation->section_plane->MoveHandleCancel();
    else
        default_will_be_copy = bool(rotation->copies);
}

std::string T_Rotate::GetStatToolName() const
{
    return rotation && rotation->section_plane ? "T_RotateSectionPlane" : "T_Rotate";
}

// ── The menu ──

std::vector<PopupMenuItem> T_Rotate::ToolMenuCommands(Controller& ctrl)
{
    using Item = PopupMenuItem;
    const Copies::Words words{.last_numbers = {25, 27, 30, 32, 36, 40, 45, 48},
                              .divide = "divide angle in steps",
                              .move = "rotate without copy"};
    std::vector<Item> items;
    if (rotation)
        rotation->copies.AddMenuLines(
            items, words, rotation->CanCopy(),
            ForTool(*this, [](T_Rotate& tool, const Copies::Change& next) {
                if (!tool.rotation)
                    return;
                tool.ChangeNCopies(next(tool.rotation->copies.number));
                tool.rotation->beginning_is_good = true; // what it is done to is known, then
            }));
    else
        Copies::AddStartLines(
            items, words, default_will_be_copy,
            ForTool(*this, [](T_Rotate& tool, bool copy) { tool.default_will_be_copy = copy; }));
    const bool turns = rotation && rotation->Turns();
    items.emplace_back("lock rotation plane", Item::CheckedIf(turns && rotation->plane_locked),
                       Item::ActionIf(turns, ForTool(*this, [](T_Rotate& tool) {
                                          if (tool.rotation)
                                              tool.rotation->plane_locked ^= true;
                                      })));
    Item::Action type;
    if (rotation && rotation->beginning != Vector3d::zero)
        type = [hand = Ref<Controller>(&ctrl), now = rotation->angle.Current(),
                listener = rotation->angle.Listener()] {
            constexpr float CLOSER = 0.1f;
            DistanceKeypad::OpenKeypad(hand, CLOSER, now, listener, 0, true);
        };
    items.emplace_back("enter angle...", std::move(type));
    return items;
}
