#pragma once
// Moves the person through the model. The trigger throws an arc, and its release leads to where the
// arc ends: at once, or in jumps at the pace of a walk. Pointing up and behind the head leads back
// to the room. The stick glides and turns.
//
// Main thread.

#include "core/Timed.h"
#include "navigation/Teleporter.h"
#include "tools/framework/ISnapping.h"
#include "tools/framework/ToolBase.h"

class IClickableComponents;

class T_Teleport : public ToolBase, public IOtherHandTeleports {
public:
    // ── Set in the template ──
    engine::Ref<O_Pointer> teleportRingPrefab, interactClosePointer;
    engine::Ref<GrayTool> configurationPrefab;
    engine::Ref<engine::Texture> backToWarehouseSprite, lookLeftSprite, lookRightSprite,
        undoViewSprite, rallySprite, rallyAutoSprite;

    void InitializeTool() override; // offers itself (core/Offered.h)
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    bool AlwaysStopAfterTriggerRelease() override { return true; }
    Modes EditToolMode() const override { return {false, false}; }
    ETouchpadHighlight TouchpadHighlight(Controller&) override
    {
        return ETouchpadHighlight::MenuIconLeftRight;
    }
    bool HandleCustomJoystick(Controller& ctrl, bool side_effects, float& sensitivity) override;
    void HandleClickToolBoxButton() override;
    void DeactivateLocalSelection() override;
    void SerializeExtraOverlays(ISerialization& ser) override;
    void PrepareMenuOptions(const AddGrayedToolDelegate& add_tool) override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

    // ── Aiming, also by the hand that rests ──
    bool CanTeleport() const override;
    void StartTeleport(Controller& ctrl) override;
    bool HandleTeleport(Controller& follow_ctrl) override; // false: it isn't allowed
    bool HandleTeleport(Controller& follow_ctrl, Teleporter::TeleportAnim& anim);
    void AcceptTeleport() override;
    void CancelTeleport() override;
    engine::Ref<O_Pointer> GetBlinkingTeleportRing(float alpha) override;

    // ── Moving ──
    void StartTeleportingTo(engine::Vector3 global_dest_pt); // teleports or walks, as chosen
    static void HandActionStopWalking();
    struct RunParameters {
        float stride = 0, frequency = 0; // metres, and jumps a second
        bool Walks() const { return stride > 0 && frequency > 0; }
    };
    static RunParameters GetRunParameters();
    static void SetRunParameters(RunParameters chosen);
    // What a smooth walk would not have covered yet of the last jump.
    static engine::Vector3 GetPositionDelay();

    // Each frame in which no grip holds the model: gliding and smooth turning.
    static void DoJoystickTrackingForContinuousMovement(const Controllers& controllers);

    static void ShowSettingsDialog(Controller& ctrl);

    ~T_Teleport() override;

private:
    static void _Turn(Controller& ctrl, int direction);
    void SwipeTurn(Controller& ctrl);
    bool HoverComponent(Controller& ctrl, IClickableComponents& components,
                        const std::shared_ptr<GroupGeometry>& ggeom); // true: pressed

    std::shared_ptr<GroupGeometry> pointing_to_anim_ggeom; // under the arc; or none
    bool back_to_warehouse = false;                        // the hand points up and behind
    bool beam_enabled = false;
    engine::Ref<O_Pointer> ring; // made at the first use
    engine::Color base_color;    // of it, between two pulses
};
BOOST_DESCRIBE_STRUCT(T_Teleport, (ToolBase),
                      (teleportRingPrefab, interactClosePointer, configurationPrefab,
                       backToWarehouseSprite, lookLeftSprite, lookRightSprite, undoViewSprite,
                       rallySprite, rallyAutoSprite))
