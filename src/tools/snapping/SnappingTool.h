#pragma once
// The base of all tools whose point snaps. In each frame such a tool asks for what its hand is at,
// lets it line up, and draws what it found:
//
//     auto closest = FindClosest(ctrl, SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP);
//     AutoAdjust(closest, {.hovering = true, .follow_ctrl = &ctrl});
//     CustomHintAndInputPoint(ctrl, closest, "line" + closest->GetText(" from "));
//
// A tool that moves the pick itself calls AutoAdjustStart before and AutoAdjustDone after it. Picks
// are shared: who is given one by reference may get another one back.
//
// Positions are in the model's coordinates. Main thread.

#include "tools/framework/ToolBase.h"
#include "tools/snapping/InputPoint.h"
#include "tools/snapping/LockableInputPointSetting.h"
#include "tools/snapping/Selection.h"

class SnappingTool : public ToolBase {
public:
    using Select = Selection::Select;
    using Pick = Selection::Pick;
    using IgnoreSnaps = ::IgnoreSnaps;

    struct AdjustOpt {
        bool hovering = false;         // not dragging: softer pulses, fewer touched points
        bool force_ip_overlay = false; // always draws the guide to the tool's own point
        bool thick_ip_overlay = false;
        bool align_isocele = false;                    // also with force_ip_overlay
        int max_inputpoints = 0;                       // 0: all
        std::optional<Vector3d> fixed_distance_origin; // distances from here are round
        bool fixed_distance_origin_not_for_remotes = false;
        bool allow_lock_current_line = false;
        double fixed_distance = 0; // above 1e-5: exactly so far from the origin
        engine::Ref<Controller> follow_ctrl;
        IgnoreSnapsRef ignore_snaps;
    };
    struct AdjustToken {
        Subspace subspace; // where the pick lies now
        using AOverlay = std::function<void(const Vector3d& final_position, const AdjustToken&)>;
        std::vector<AOverlay> aov; // drawn by AutoAdjustDone
        bool ip_overlay_drawn = false;
    };

    // ── What a hand is at; SnapCodes in `ignore` ──
    static Pick FindClosest(Controller& ctrl, int ignore);
    static Pick FindClosest(Controller& ctrl, int ignore, const Vector3d& pos);
    static void OverlayCrossForCtrl(const Controller& ctrl);

    // ── Lining up ──
    // With a restriction that the pick can't meet: EmptyIntersection.
    static AdjustToken AutoAdjustStart(Pick& closest, const AdjustOpt& adjust_opt,
                                       const InputPointRef& ip = {},
                                       const Subspace& restrict_subspace = {});
    static void AutoAdjustDone(const Pick& closest, const AdjustToken& aatoken);
    static void AutoAdjust(Pick& closest, const AdjustOpt& adjust_opt, const InputPointRef& ip = {},
                           const Subspace& restrict_subspace = {});

    // To the step that suits the scale; false: the person doesn't want round lengths.
    static bool TryRoundDistanceToCmScale(double& distance);
    static double current_centimeter_scale(); // metres
    static void ChangedSnapDistance();
    // After every change of the model's placement.
    static void ChangedTopLevelScalePositionRotation(bool more_changes_coming);

    static std::vector<InputPointRef>& GetInputPoints();
    static InputPointRef& explicit_guide_point(); // of the tape measure; or none
    // Turned to the plane's normal, or at right angles to the line.
    static engine::Quaternion GetRotConstrained(const Controller& controller,
                                                const AffineSubspace& subspace);
    static PopupMenuItem LockMenuItem(bool active);

    // ── Hints, and points that the hand rests on ──
    static void CustomHintAndInputPoint(Controller& ctrl, const Pick& closest,
                                        const std::string& hint);
    // The next hint at about the same pick makes it a touched point at once.
    static void CustomHintSticky(Controller& ctrl, const Pick& closest, const std::string& hint);

    // ── The other hand, while this one drags. None: it has nothing to say ──
    static Pick AddOtherInputPoints(engine::Ref<Controller> other_ctrl,
                                    const std::string& custom_hint = {});
    // It may also lock the guides; then `closest` becomes a locked pick.
    Pick AddOtherInputPointsLockable(engine::Ref<Controller> other_ctrl, Pick& closest,
                                     const InputPointRef& initial_ip,
                                     const std::string& custom_hint = {},
                                     bool register_inputpoints = true);
    static void AddOtherInputPointsForHover(Controller& idle_ctrl, Pick idle_ctrl_closest);

    // Tools with a lock of their own show it in red.
    using LockResult = LockableInputPointSetting::LockResult;
    virtual bool CurrentlyRedLocked() { return false; }
    struct RedLock {
        LockResult result = LockResult::None;
        Vector3d position; // of the icon
        std::string hint;
    };
    virtual RedLock HoverRedLock(const Vector3d& other_hand, bool click) { return {}; }

    // ── Pulses: for a snap that is tighter than the last one, or another one ──
    static void AlignmentHapticFeedback(const Select& closest, Controller& haptic_ctrl,
                                        bool hovering, int extra_alignment = 0,
                                        const InputPointRef& base_ip = {});
    static void AlignmentHapticFeedback(const Subspace& subspace, Controller& haptic_ctrl,
                                        bool hovering, int extra_alignment = 0,
                                        const InputPointRef& base_ip = {});
    static void SendHapticPulse(Controller& ctrl, bool hovering);
    static void ForgetInputPointCandidates(); // a use was cancelled
    static void ForgetHapticFeedback();       // the tools are gone

    // ── The selection, drawn and told to the desktop ──
    static void UpdateSelectionDisplay(engine::Color color);     // if it has changed
    static OverlayList* GetSelectionOverlays();                  // none: nothing is shown
    static void SerializeSelectionOverlays(ISerialization& ser); // for other users
    static IdentityToken selection_overlays_tag(); // another one after each change of them
    static void IgnoreVertices(std::shared_ptr<const IgnoreVertexTable> moving); // none: none
    static void SendSelectionUpdateToSketchup();
    static void OverlayOpenedGroup(); // the box around it, unless that is the whole model

protected:
    // The pointer of this tool's icon; its object stands for the undo step as well.
    engine::Ref<O_Pointer> GetToolPrefab() const;
    using OverlayDrawing::OverlayPointer;
    void OverlayPointer(const Vector3d& position, engine::Quaternion rotation,
                        EMirror mirror = EMirror::None) const
    {
        OverlayPointer(position, rotation, GetToolPrefab(), mirror);
    }

private:
    static void ImposeInitialSubspaceRestriction(Select& closest, Subspace& subspace,
                                                 const Subspace& restrict_subspace);
    static int NumInputPoints(const AdjustOpt& adjust_opt);
    static bool RemoveAlignments(const Select& closest, const InputPointRef& ip,
                                 const AdjustOpt& adjust_opt);
    static bool FindAlignment(Pick& closest, AdjustToken& aatoken, const InputPointRef& ip,
                              const AdjustOpt& adjust_opt, const Subspace& restrict_subspace);
    static void AddAlignment(const Vector3d& initial_point, Select& closest,
                             const InputPointRef& ip, AdjustToken& aatoken,
                             const AdjustOpt& adjust_opt, bool base_ip);
    static bool AdjustAtDistance(Pick& closest, AdjustToken& aatoken, const AdjustOpt& adjust_opt,
                                 const Subspace& restrict_subspace);
    static bool AlignForIsoceleTriangle(Select& closest, const Vector3d& org, AdjustToken& aatoken);
};
