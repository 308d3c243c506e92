// What a snapping tool tells the person: the hint at the hand, pulses, and what the other hand may
// add while this one drags. A hand that rests on something makes it a touched point.

#include "tools/snapping/SnapFrame.h"
#include "tools/snapping/SnappingTool.h"
#include "vrui/DistanceKeypad.h"

using namespace engine;

namespace {

using Pick = Picks::Pick;
using LockResult = LockableInputPointSetting::LockResult;
using SelectLocked = LockableInputPointSetting::SelectLocked;

struct InputPointCandidate {
    static constexpr float REST = 0.3f; // seconds until the held pick counts as touched
    static constexpr float FAST = 0.5f; // m/s
    static constexpr Timed::Time AT_ONCE{-1};
    Timed::Time end_time; // 0: nothing is held
    Pick prev_select;
    Subspace stick_to_subspace;

    void Hold(const Pick& pick, Timed::Time until)
    {
        end_time = until;
        prev_select = pick;
        stick_to_subspace = pick->GetSubspace();
    }

    void MaterializeNewInputPoint(const Controller& ctrl, Pick closest)
    {
        auto locked = std::dynamic_pointer_cast<SelectLocked>(closest);
        if (closest->IsVoid() || glm::length(ctrl.velocity()) >= FAST ||
            (locked && locked->laser_finder)) {
            end_time = {};
            return;
        }
        if (locked)
            closest = locked->original;
        const Timed::Time now = Timed::time();
        if (end_time == Timed::Time() || !Selection::SelectNear(prev_select, closest)) {
            Hold(closest, now + REST);
            return;
        }
        if (now < end_time)
            return;
        auto ip = std::make_shared<InputPoint>();
        ip->SetPosition(closest, closest->GetSubspace());
        Selection::Current().AddInputPoint(std::move(ip));
        end_time = AT_ONCE; // renewed for as long as the hand stays
    }
};

struct HapticFeedback {
    static constexpr double MIN_TIME_INTERVAL = 0.15; // seconds
    static constexpr int STRENGTH_HOVERING = 300, STRENGTH_DRAGGING = 500;
    Subspace subspace = WholeSpace::singleton();
    int extra_alignment = 0;
    Timed::Time silent_before;
};

struct Hands {
    std::deque<InputPointCandidate> input_point_candidates;
    std::deque<HapticFeedback> haptic_feedback;
};
RunState<Hands> hands;

} // namespace

void SnappingTool::ForgetInputPointCandidates()
{
    hands->input_point_candidates.clear();
}

void SnappingTool::ForgetHapticFeedback()
{
    hands->haptic_feedback.clear();
}

// ── Hints ──

void SnappingTool::CustomHintAndInputPoint(Controller& ctrl, const Pick& closest,
                                           const std::string& hint)
{
    ctrl.GetAdditionalData(hands->input_point_candidates).MaterializeNewInputPoint(ctrl, closest);
    ++SnapFrame::Now().offered_points;
    closest->FlashHiddenEdges();
    CustomHint(ctrl, hint);
}

void SnappingTool::CustomHintSticky(Controller& ctrl, const Pick& closest, const std::string& hint)
{
    ctrl.GetAdditionalData(hands->input_point_candidates)
        .Hold(closest, InputPointCandidate::AT_ONCE);
    closest->FlashHiddenEdges();
    CustomHint(ctrl, hint);
}

// ── The other hand ──

SnappingTool::Pick SnappingTool::AddOtherInputPoints(Ref<Controller> other_ctrl,
                                                     const std::string& custom_hint)
{
    if (!other_ctrl)
        return nullptr;
    Pick pick =
        FindClosest(*other_ctrl, SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP);
    AlignmentHapticFeedback(*pick, *other_ctrl, true);
    SnapFrame::Now().other_hand = pick->GetPoint();
    if (!pick->IsVoid())
        OtherHandStays();
    std::string hint = pick->GetText("align to ");
    if (hint.empty())
        hint = custom_hint;
    CustomHintAndInputPoint(*other_ctrl, pick, hint);
    return pick;
}

SnappingTool::Pick SnappingTool::AddOtherInputPointsLockable(Ref<Controller> other_ctrl,
                                                             Pick& closest,
                                                             const InputPointRef& initial_ip,
                                                             const std::string& custom_hint,
                                                             bool register_inputpoints)
{
    using IPS = LockableInputPointSetting;
    const Selection& selection = Selection::Current();
    if (IPS::CurrentlyLockedAndShowingIcon() || CurrentlyRedLocked())
        OtherHandStays();

    const bool usable = other_ctrl && !DistanceKeypad::ControllerWasOverClickZone();
    std::optional<Vector3d> other_pos;
    RedLock lock;
    bool click = false, red = true;
    if (usable) {
        other_pos = GetPos(*other_ctrl);
        click = PressDown(*other_ctrl);
        lock = HoverRedLock(*other_pos, click);
    }
    if (lock.result != LockResult::Locked) {
        Vector3d guide_position;
        const LockResult guide =
            IPS::HoverOverAlignmentGuide(other_pos, selection, initial_ip, guide_position, click);
        if (guide == LockResult::Locked || guide == LockResult::LockedWithoutIcon ||
            (guide == LockResult::Unlocked && lock.result == LockResult::None)) {
            lock = {guide, guide_position, "lock alignment"};
            red = false;
        }
    }

    switch (lock.result) {
    case LockResult::Unlocked:
        OverlayPointer(lock.position, GetRot(*other_ctrl),
                       red ? selection.lockRedUnlockedPrefab : selection.lockUnlockedPrefab);
        CustomHint(*other_ctrl, lock.hint);
        OtherHandIsBusy();
        return nullptr;
    case LockResult::Locked:
        OverlayPointer(lock.position, {1, 0, 0, 0},
                       red ? selection.lockRedPrefab : selection.lockPrefab);
        OtherHandIsBusy();
        if (!red)
            closest = std::make_shared<SelectLocked>(closest);
        if (register_inputpoints)
            AddOtherInputPoints(other_ctrl, "remove lock");
        return nullptr;
    case LockResult::LockedWithoutIcon:
        closest = std::make_shared<SelectLocked>(closest);
        if (register_inputpoints)
            AddOtherInputPoints(other_ctrl, custom_hint);
        return nullptr;
    case LockResult::None:
        break;
    }
    if (!register_inputpoints)
        return nullptr;
    Pick pick = AddOtherInputPoints(other_ctrl, usable ? custom_hint : "");
    return usable ? pick : nullptr;
}

void SnappingTool::AddOtherInputPointsForHover(Controller& idle_ctrl, Pick pick)
{
    if (!pick) {
        pick = FindClosest(idle_ctrl, SnapCodes::IGN_FACE | SnapCodes::ACCEPT_REFERENTIAL |
                                          SnapCodes::ACCEPT_ANYGROUP);
        if (!pick->IsVoid())
            OverlayPointer(pick->GetPoint(), {1, 0, 0, 0},
                           Selection::Current().crossTransparentPointerPrefab);
    }
    if (!pick->IsVoid())
        idle_ctrl.GetAdditionalData(hands->input_point_candidates)
            .MaterializeNewInputPoint(idle_ctrl, pick);
}

// ── Pulses ──

void SnappingTool::AlignmentHapticFeedback(const Select& closest, Controller& haptic_ctrl,
                                           bool hovering, int extra_alignment,
                                           const InputPointRef& base_ip)
{
    AlignmentHapticFeedback(closest.GetSubspace(), haptic_ctrl, hovering, extra_alignment, base_ip);
}

void SnappingTool::AlignmentHapticFeedback(const Subspace& subspace, Controller& haptic_ctrl,
                                           bool hovering, int extra_alignment,
                                           const InputPointRef& base_ip)
{
    HapticFeedback& feedback = haptic_ctrl.GetAdditionalData(hands->haptic_feedback);
    const bool follows_forced_plane = base_ip && base_ip->HasForcedPlaneDirection() &&
                                      subspace->Dimension() == feedback.subspace->Dimension();
    if (!follows_forced_plane &&
        (!subspace->Contains(*feedback.subspace) || extra_alignment > feedback.extra_alignment))
        SendHapticPulse(haptic_ctrl, hovering);
    feedback.subspace = subspace;
    feedback.extra_alignment = extra_alignment;
}

void SnappingTool::SendHapticPulse(Controller& ctrl, bool hovering)
{
    HapticFeedback& feedback = ctrl.GetAdditionalData(hands->haptic_feedback);
    const Timed::Time now = Timed::time();
    if (now < feedback.silent_before)
        return;
    ctrl.HapticPulse(hovering ? HapticFeedback::STRENGTH_HOVERING
                              : HapticFeedback::STRENGTH_DRAGGING);
    feedback.silent_before = now + HapticFeedback::MIN_TIME_INTERVAL;
}
