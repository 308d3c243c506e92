#include "tools/transform/T_MoveFreehand.h"

#include <glm/gtx/quaternion.hpp>

#include "core/MessageBox.h"
#include "core/RunState.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Shader.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "link/EditRecords.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "model/GeomColliders.h"
#include "tools/snapping/ClosestFinder.h"
#include "tools/transform/T_Move.h"
#include "wire/KApplyGeometry.h"
#include "wire/KSimpleCommand.h"

using namespace engine;

ENGINE_COMPONENT(T_MoveFreehand)

namespace {

constexpr const char* RESCALE_PREFERENCE = "unity_freehand_rescale";
constexpr int MOST_FALLING = 25000; // faces; beyond, a box falls
constexpr double SAME_SPOT = 0.02;  // metres in the world, as for a double click

RunState<std::optional<bool>> rescale_allowed;

Quaternion YawOnly(const Quaternion& rotation)
{
    const Vector3 forward = rotation * Vector3(0, 0, 1);
    Quaterniond yaw;
    Quaterniond::TryLookRotationHorizontal(Vector3d(forward), 1e-5, yaw);
    return Quaternion(yaw);
}
Quaternion Facing(Vector3 direction)
{
    Quaterniond rotation;
    Quaterniond::TryLookRotation(Vector3d(direction), 1e-5, rotation);
    return Quaternion(rotation);
}

// What becomes of a size when the hands that turn it stretch their distance by that factor. No turn
// keeps it exactly: small changes count for nothing, large ones fully, those between in part.
float SizeBetweenHands(float stretch)
{
    constexpr float NOTHING = 0.1f, FULLY = 0.2f; // of the distance
    const float counts = (std::abs(stretch - 1) - NOTHING) / (FULLY - NOTHING);
    return std::lerp(1.0f, stretch, std::clamp(counts, 0.0f, 1.0f));
}

// A soft band on the model's faces at the height of the hand, so that people see what lies level
// with a group that may fall. It lasts one frame, as overlays do.
struct LevelBand {
    static constexpr const char* SHADERS = "HighVisGravity3"; // strength: max(0, z - |x * Y + y|)
    int shown_in = -1;
    uint64_t listening = Frame::before_render.Add([this] {
        if (shown_in >= 0 && shown_in != Frame::Number()) {
            GlobalProperties().Set(SHADERS, Vector4(0));
            shown_in = -1;
        }
    });
    ~LevelBand() { Frame::before_render.Remove(listening); }
};
RunState<LevelBand> level_band;

void ApplyHighVisGravity3(Vector3 hand, bool for_icon_only)
{
    const float narrow = for_icon_only ? 100 : 20; // 2 / metres to where it ends
    GlobalProperties().Set(LevelBand::SHADERS, Vector4(narrow, -narrow * hand.y, 2, 0));
    level_band->shown_in = Frame::Number();
}

} // namespace

bool T_MoveFreehand::RescaleAllowed()
{
    auto& allowed = *rescale_allowed;
    if (!allowed) {
        allowed = ParseInt(MessageBox::ReadRegistry(RESCALE_PREFERENCE, "")).value_or(1) > 0;
    }
    return *allowed;
}
void T_MoveFreehand::SetRescaleAllowed(bool allowed)
{
    *rescale_allowed = allowed;
    if (!allowed && carried)
        carried->scale = 1;
    MessageBox::WriteRegistry(RESCALE_PREFERENCE, allowed ? "1" : "0");
}

void T_MoveFreehand::InitializeTool()
{
    KApplyGeometry::SetIcon("Move freehand", GetToolPrefab());
    KApplyGeometry::SetIcon("Copy freehand", copyIcon->object);
}

// ── Hovering ──

bool T_MoveFreehand::HandleHover(Controller& ctrl)
{
    ProcessDefaultControllerWheelOnHover(ctrl);
    const Pick closest =
        FindClosest(ctrl, SnapCodes::ACCEPT_SECTIONPLANE | SnapCodes::ACCEPT_SUBGROUP |
                              SnapCodes::IGN_MIDPOINT | (copy ? SnapCodes::IGN_VERTEX : 0));
    AlignmentHapticFeedback(*closest, ctrl, true);
    const std::string verb = copy ? "freehand copy " : "freehand move ";
    const bool at_corner = bool(closest->IfCorner());
    std::string hint;
    if (std::dynamic_pointer_cast<SectionPlanePick>(closest)) {
        hint = "move section plane";
        FlashFlat(ctrl, closest, Selection::SELECTED_COLOR);
    } else if (Selection::Current().HasSelection() && !at_corner) { // which moves alone
        hint = verb + "selection" + closest->GetText(" from ");
        if (copy)
            ShowSelectionAsCopied();
    } else {
        hint = closest->IfFace()   ? verb + "face"
               : closest->IfEdge() ? verb + "edge"
                                   : closest->GetText(verb);
        FlashFlat(ctrl, closest, copy ? Selection::ADD_COLOR : Selection::SELECTED_COLOR);
    }
    OverlayPointer(closest->GetPoint(), GetRot(ctrl), Pointer(), GetMirror(ctrl));
    CustomHintSticky(ctrl, closest, hint);
    const bool over_group = closest->IsSubgroup(false) ? !closest->IsLocked() : CouldRunFreeFall();
    if (over_group && !std::dynamic_pointer_cast<SectionPlanePick>(closest))
        ApplyHighVisGravity3(ctrl.position(), !Selection::Current().HasSelection());
    return PressDown(ctrl) && StartMovement(ctrl, closest);
}

void T_MoveFreehand::MoveScrollWheel(Controller& ctrl, bool up)
{
    if (carried && carried->faller)
        return;
    if (up)
        SwapMoveCopy(!copy);
    else
        AskForFreefallNow(ctrl, true);
}

void T_MoveFreehand::SwitchToToolOnController(Controller&)
{
    copy = false;
}

// ── The start ──

// The move tool does this better: one corner can't be turned.
void T_MoveFreehand::HandOverVertex(Controller& ctrl, const Pick& vertex)
{
    SceneLoader::OneShotEvent([hand = Ref<Controller>(&ctrl), vertex] {
        auto move = FindTool<T_Move>();
        if (!CurrentlyUsingSomeTool() && hand && hand->isReady() && move &&
            move->StartMovementOfSingleVertex(vertex))
            StartUsingTool(*move, *hand, false);
    });
}

bool T_MoveFreehand::StartMovement(Controller& ctrl, const Pick& closest)
{
    if (closest->IfCorner()) {
        HandOverVertex(ctrl, closest);
        return false;
    }
    Carried found;
    found.held = GetPos(ctrl);
    found.hand_rotation = GetRot(ctrl);
    found.section_plane = std::dynamic_pointer_cast<SectionPlanePick>(closest);
    if (!found.section_plane) {
        found.moved = MovedGeometry::Touching(Selection::Current().SelectionOrSingle(closest));
        if (found.moved.IsEmpty())
            return false;
        found.groups = MovedGroups(found.moved.groups);
        found.keep_selected = Selection::Current().HasSelection();
    }
    carried.Begin(std::move(found));
    ShowWhatIsTaken();
    return true;
}

void T_MoveFreehand::ShowWhatIsTaken()
{
    ShowAllGeometry();
    if (carried->section_plane)
        return;
    carried->moved.HideParts(copy ? AbstractGeometry::MARKED
                                  : AbstractGeometry::HIDDEN | AbstractGeometry::MARKED);
    ToolBase::Transfer how{.hide = !copy, .mark = true};
    if (carried->CouldFreeFall()) {
        how.total_size_limit = MOST_FALLING;
        how.force_hide = !copy;
        how.use_cube_if_too_complex = carried->moved.groups[0];
    }
    carried->groups.Show(copy ? groupsCopyMeshPrefab : groupsMoveMeshPrefab, how);
    UpdateTextOnControllers();
}

void T_MoveFreehand::UpdateTextOnControllers()
{
    std::string text =
        copy ? "<right!><size=90>copy</size> ▲   \n" : "<right!><size=90>move</size> ▲   \n";
    text += carried->CouldFreeFall() ? "<size=90><i>FALL</i></size> ▼   " : "▼   ";
    SetTextOnControllersWithWheel(std::move(text));
}

void T_MoveFreehand::SwapMoveCopy(bool to_copy)
{
    if (copy == to_copy || (carried && carried->last_copy))
        return;
    copy = to_copy;
    if (carried && !carried->faller)
        ShowWhatIsTaken();
}

// ── Dragging ──

void T_MoveFreehand::HandleDrag(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    overlay_selection_color() = {0, 0, 0, 0};
    if (carried->faller) {
        WatchFall(follow_ctrl, other_ctrl);
        return;
    }
    OverlayPointer(GetPos(follow_ctrl), GetRot(follow_ctrl), Pointer(), GetMirror(follow_ctrl));
    const bool falls = carried->ask_for_freefall != EAskForFreefall::No;
    if (carried->turn != RotStep::No) {
        if (other_ctrl && !falls)
            TurnByOtherHand(follow_ctrl, *other_ctrl);
        else
            EndTurn(follow_ctrl);
    }
    if (!falls) {
        ComputeFreehandMatrix(follow_ctrl);
        if (carried->turn == RotStep::No && other_ctrl && !carried->section_plane)
            OfferTurn(follow_ctrl, *other_ctrl);
    }
    if (carried->section_plane) {
        carried->section_plane->MoveHandleDrag(Matrix4x4d(carried->matrix));
        return;
    }
    DrawMoved();
    if (!carried->CouldFreeFall())
        carried->ask_for_freefall = EAskForFreefall::No;
    else if (falls && StartFreefalling(follow_ctrl))
        ContinueLockingUsingTool();
    else
        ApplyHighVisGravity3(follow_ctrl.position(), false);
    if (carried->last_copy)
        CustomHint(follow_ctrl, carried->IsAtLastCopy() ? "done" : "copy");
}

Vector3d T_MoveFreehand::Carried::HeldPoint() const
{
    return Matrix4x4d(matrix).MultiplyPoint(held);
}
bool T_MoveFreehand::Carried::IsAtLastCopy() const
{
    return last_copy && Vector3d::Distance(HeldPoint(), *last_copy) <
                            Selection::Current().ScaleDistance(SAME_SPOT);
}

// The held point stays in the hand.
void T_MoveFreehand::ComputeFreehandMatrix(Controller& ctrl)
{
    Carried& c = *carried;
    if (c.turn == RotStep::No) {
        c.rotation = GetRot(ctrl) * glm::inverse(c.hand_rotation);
        if (lock_vertical)
            c.rotation = YawOnly(c.rotation);
    }
    const Vector3d hand = GetPos(ctrl);
    const Vector3 start = Vector3(hand) - c.scale * (c.rotation * Vector3(c.held));
    c.matrix = glm::translate(Matrix4x4(1), start) * glm::mat4_cast(c.rotation) *
               glm::scale(Matrix4x4(1), Vector3(c.scale));
    const auto geometry = Selection::geometry();
    if (c.CouldFreeFall() && !RescaleAllowed() && geometry && !c.groups.Boxes().empty() &&
        c.flush.Adjust(*geometry, c.groups.Boxes()[0], hand, c.matrix, outlineSnappingMat))
        SendHapticPulse(ctrl, false);
}

void T_MoveFreehand::DrawMoved()
{
    const Carried& c = *carried;
    const MovedBrushes brushes(copy ? copyMat : moveMat, blackMat);
    const Matrix4x4d matrix(c.matrix);
    c.moved.Draw(brushes, matrix, c.held, copy);
    carried->groups.AddBoxes(*brushes.thick, matrix);
    carried->groups.Place(1, matrix);
}

// ── The other hand turns and scales ──

void T_MoveFreehand::OfferTurn(Controller& ctrl, Controller& other)
{
    Carried& c = *carried;
    const Vector3 hand(GetPos(other)), centre(GetPos(ctrl));
    const Vector3 at_old_place(glm::inverse(c.matrix) * Vector4(hand, 1));
    const Pick found = NewClosestFinder::FindClosest(other, Vector3d(at_old_place),
                                                     SnapCodes::ACCEPT_MARKED_GEOMETRY_ANYWHERE);
    if (!found || found->IsVoid())
        return;
    OtherHandIsBusy();
    CustomHint(other, "rotate");
    const Quaternion level = Facing(centre - hand);
    OverlayPointer(Vector3d(hand), level, rotateIcon);
    OverlayPointer(Vector3d(hand), level * glm::angleAxis(glm::half_pi<float>(), Vector3(0, 0, 1)),
                   rotateIcon);
    if (!PressDown(other))
        return;
    const Vector3 arm = Vector3(c.matrix * Vector4(Vector3(found->GetPoint()), 1)) - centre;
    if (glm::length(arm) < SelectionAssets::Current().DistanceFaceMin() * 0.25)
        return;
    c.turn_start = c.rotation;
    c.turn_start_scale = c.scale;
    c.turn_from = c.turn_to = arm;
    c.turn = RotStep::PressedDownNoMove;
}

void T_MoveFreehand::TurnByOtherHand(Controller& ctrl, Controller& other)
{
    Carried& c = *carried;
    const auto& assets = SelectionAssets::Current();
    OtherHandIsBusy();
    const Vector3 centre(GetPos(ctrl));
    Vector3 arm = Vector3(GetPos(other)) - centre;
    if (glm::length(arm) < assets.DistanceFaceMin() * 0.25)
        arm = c.turn_to;
    const bool held = StillPressingDown(other),
               moved = glm::distance(arm, c.turn_from) >= assets.DistanceVertexMin();
    switch (c.turn) {
    case RotStep::PressedDownNoMove:
        if (moved)
            c.turn = held ? RotStep::PressedDownMoving : RotStep::No;
        else if (!held)
            c.turn = RotStep::ReleasedMoving; // a click: it goes on until the next one
        break;
    case RotStep::PressedDownMoving:
        if (!held)
            c.turn = RotStep::No;
        break;
    case RotStep::ReleasedMoving:
        if (held)
            c.turn = RotStep::PressedToFinish;
        break;
    case RotStep::PressedToFinish:
        if (!held)
            c.turn = RotStep::No;
        break;
    case RotStep::No:
        break;
    }
    if (c.turn == RotStep::No) {
        EndTurn(ctrl);
        return;
    }
    if (c.turn != RotStep::PressedToFinish)
        c.turn_to = arm;
    if (RescaleAllowed())
        c.scale = c.turn_start_scale *
                  SizeBetweenHands(glm::length(c.turn_to) / glm::length(c.turn_from));
    Quaternion turn = glm::rotation(glm::normalize(c.turn_from), glm::normalize(c.turn_to));
    if (lock_vertical)
        turn = YawOnly(turn);
    c.rotation = turn * c.turn_start;
    DrawTurn(centre);
}

// From here on it follows the hand again, from where it is.
void T_MoveFreehand::EndTurn(Controller& ctrl)
{
    carried->turn = RotStep::No;
    carried->hand_rotation = glm::inverse(carried->rotation) * GetRot(ctrl);
}

void T_MoveFreehand::DrawTurn(const Vector3& centre)
{
    constexpr float STEPS_PER_DEGREE = 0.18f;
    const Carried& c = *carried;
    const Quaternion turn = c.rotation * glm::inverse(c.turn_start);
    const Vector3 from = c.turn_from / c.turn_start_scale; // as long as without any scaling
    auto edges = ManyLines(rotScaleThinMat);
    const int steps = int(glm::degrees(glm::angle(turn)) * STEPS_PER_DEGREE) + 2;
    Vector3 end = centre + from;
    edges->Add(centre, end);
    for (int i = 1; i <= steps; ++i) {
        const Quaternion part = glm::slerp(Quaternion(1, 0, 0, 0), turn, float(i) / float(steps));
        const Vector3 next = centre + part * from;
        edges->Add(end, next);
        end = next;
    }
    edges->Add(end, centre);
    const Vector3 scaled = centre + (end - centre) * c.scale;
    OverlayPointer(Vector3d(scaled), Facing((centre - end) * c.scale), rotateAnimIcon);
    if (c.scale != 1)
        OverlayTextHint(Vector3d(scaled), Vector3d(centre),
                        "~ " + NumberText(double(c.scale), 2) + "×", {.centre = Vector3d(scaled)});
}

// ── Falling ──

bool T_MoveFreehand::CouldRunFreeFall()
{
    const auto& selected = Selection::Current().currently_selected;
    if (selected.Count() != 1)
        return false;
    const Pick only = *selected.begin();
    return only->IsSubgroup(false) && !only->IsLocked();
}

void T_MoveFreehand::AskForFreefallNow(Controller& ctrl, bool dynamic)
{
    if (carried) {
        if (carried->section_plane)
            return;
        carried->ask_for_freefall =
            dynamic ? EAskForFreefall::FollowCtrlMovement : EAskForFreefall::StraightDown;
        return;
    }
    SceneLoader::OneShotEvent([tool = Ref<T_MoveFreehand>(this), hand = Ref<Controller>(&ctrl)] {
        if (!tool || CurrentlyUsingSomeTool() || !CouldRunFreeFall() || !hand || !hand->isReady() ||
            !tool->StartMovement(*hand, Select::GiveUpSelection(GetPos(*hand))))
            return;
        StartUsingTool(*tool, *hand, false);
        tool->carried->ask_for_freefall = EAskForFreefall::StraightDown;
    });
}

bool T_MoveFreehand::StartFreefalling(Controller& ctrl)
{
    const auto falling = carried->groups.FirstCopy();
    if (!falling)
        return false;
    FreeFaller::Throw thrown;
    if (carried->ask_for_freefall == EAskForFreefall::FollowCtrlMovement)
        thrown = {ctrl.position(), ctrl.velocity(), ctrl.angularVelocity()};
    carried->faller = FreeFaller::Drop(*falling, thrown);
    if (!carried->faller)
        return false;
    carried->ask_for_freefall = EAskForFreefall::No;
    return true;
}

void T_MoveFreehand::WatchFall(Controller& follow_ctrl, Ref<Controller> other_ctrl)
{
    Carried& c = *carried;
    if (c.faller->IsTooFarDown()) {
        Cancel();
    } else if (c.faller->IsAtRest()) {
        c.matrix = c.faller->Stop();
        HideUntilDone(ExecuteMove(true)); // or it would show at its old place until then
        Cancel();
    } else if (PressDown(follow_ctrl)) {
        Catch(follow_ctrl);
    } else if (other_ctrl && PressDown(*other_ctrl)) {
        ContinueButSwitchFollowCtrl(*other_ctrl); // whose next press lets go of it
        Catch(*other_ctrl);
    } else {
        GeomColliders::LazilyUpdateAllVisibleMeshes();
        ContinueLockingUsingTool(); // or a press would end the use, not catch it
    }
}

void T_MoveFreehand::Catch(Controller& ctrl)
{
    Carried& c = *carried;
    c.matrix = c.faller->Stop();
    c.faller = nullptr;
    const Matrix4x4d caught(c.matrix);
    const Quaternion back = glm::inverse(caught.ExtractRotation());
    c.held = Vector3d(back * (Vector3(GetPos(ctrl)) - caught.ExtractPosition()) / c.scale);
    c.hand_rotation = back * GetRot(ctrl);
    c.ask_for_freefall = EAskForFreefall::No;
    c.turn = RotStep::No;
    ContinueLockingUsingTool(); // this press has caught it; the next one ends the use
}

// ── The end ──

void T_MoveFreehand::HandleAccept()
{
    if (carried->section_plane)
        carried->section_plane->MoveHandleAccept();
    else if (!carried->IsAtLastCopy())
        ExecuteMove(false);
}

Ref<ExecuteOp> T_MoveFreehand::ExecuteMove(bool after_fall)
{
    constexpr int64_t LAST_TO_PICK_COPIES = 249999; // of the extension's versions
    Carried& c = *carried;
    const Matrix4x4d matrix(c.matrix);
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    const int64_t version = SceneLoader::Get<NetworkConn>()->ruby_version;
    copy = copy || c.last_copy; // the other hand may have chosen the tool anew
    if (!c.last_copy)
        c.picks = c.moved.PickRecords(nat, copy);
    else if (version >= 1 && version <= LAST_TO_PICK_COPIES)
        c.picks = {KSimpleCommand::edit_pick_last_copied_entities()};
    RecordList edit = c.picks;
    auto move = NewRecord<KMove>();
    move->copy = copy ? 1 : 0;
    move->delta = nat.Matrix16a(matrix);
    edit.push_back(std::move(move));
    const auto apply = KApplyGeometry::Named(copy ? "Copy freehand" : "Move freehand");
    const bool ends = !copy || after_fall; // else the next copy is on its way
    edit.push_back(c.keep_selected && ends ? apply->KeepSelected() : apply);

    if (!copy && !after_fall) {
        c.moved.OverlayLeaving(moveMat);
        c.groups.OverlayLeaving();
    }
    auto edges = ManyLines(LineMaterial(moveMat));
    for (const MovedPart& part : c.moved.parts)
        part.AddOutlines(*edges, *edges, matrix, c.held, copy);
    c.groups.OverlayArriving(1, matrix);
    return ExecuteOp::ExecuteOperations(nat, std::move(edit));
}

bool T_MoveFreehand::ContinueDragAfterAccept(Controller& follow_ctrl, Ref<Controller>)
{
    Carried& c = *carried;
    if (c.IsAtLastCopy()) {
        if (PressDown(follow_ctrl)) // not a long press for that copy, which ends only now
            return false;
    } else {
        if (!copy || c.section_plane)
            return false;
        c.last_copy = c.HeldPoint();
    }
    ShowWhatIsTaken();
    return true;
}

void T_MoveFreehand::HandleCancel()
{
    if (carried && carried->section_plane)
        carried->section_plane->MoveHandleCancel();
}

std::string T_MoveFreehand::GetStatToolName() const
{
    return carried && carried->section_plane ? "T_MoveFreehandSectionPlane" : "T_MoveFreehand";
}

std::vector<PopupMenuItem> T_MoveFreehand::ToolMenuCommands(Controller& ctrl)
{
    using Item = PopupMenuItem;
    auto act = [this](std::function<void(T_MoveFreehand&)> what) { return ForTool(*this, what); };
    const bool can_fall = carried ? carried->CouldFreeFall() : CouldRunFreeFall();
    Item fall("make group fall",
              Item::ActionIf(can_fall, act([hand = Ref<Controller>(&ctrl)](T_MoveFreehand& tool) {
                                 if (hand)
                                     tool.AskForFreefallNow(*hand, false);
                             })),
              "when moving or copying a group,\nuse this menu item or scroll down\n"
              "to make it fall (gives it gravity,\nbounces off the rest of the model)");
    fall.unicode_icon = "▼";
    return {Item("copy", Item::BulletIf(copy), act([](auto& tool) { tool.SwapMoveCopy(true); })),
            Item("move", Item::BulletIf(!copy), act([](auto& tool) { tool.SwapMoveCopy(false); })),
            Item::separator(),
            Item("keep vertical axis", Item::CheckedIf(lock_vertical),
                 act([](auto& tool) { tool.lock_vertical = !tool.lock_vertical; }),
                 "only rotate in a horizontal\nplane (no tilt)"),
            Item("rescale with other controller", Item::CheckedIf(RescaleAllowed()),
                 act([](auto& tool) { tool.SetRescaleAllowed(!RescaleAllowed()); }),
                 "clicking on the shape with the other\ncontroller allows changing the scale"),
            Item::separator(),
            std::move(fall)};
}
