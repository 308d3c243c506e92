#pragma once
// Selects at a distance: a ray from the hand finds a face or a group. A click takes it into the
// selection or out of it, a sweep does so with all that the ray passes. Main thread.

#include "tools/framework/PerUse.h"
#include "tools/selecting/ItemClicks.h"
#include "tools/selecting/SelectionGrowth.h"
#include "tools/snapping/SnappingTool.h"

class T_LaserSelect : public SnappingTool {
public:
    // ── Set in the template ──
    engine::Ref<O_Pointer> plusPointer, minusPointer; // at the hand
    engine::Ref<engine::Material> plusMat, minusMat;  // of the ray
    engine::Ref<engine::Material> cantApplyMat;       // it meets nothing that could be selected

    bool HandleHover(Controller& controller) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    bool AlwaysStopAfterTriggerRelease() override { return true; }
    void HandleCancel() override { SelectionGrowth::GiveUp(); }
    void HandleClickToolBoxButton() override;
    void DeactivateLocalSelection() override { clicks.Forget(); }
    Modes EditToolMode() const override { return {.needs_connection = false}; }
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    struct Target {
        Pick pick;                // none: nothing to select
        engine::Vector3 place{0}; // where the ray meets it, in the model
        bool selected = false;
        engine::Quaternion turn{1, 0, 0, 0}; // from the hand's forward direction to the ray
    };
    struct Sweep {
        bool adds = false;
        engine::Ref<O_Pointer> idle_pointer; // the rest of this press selects nothing more
        engine::Quaternion turn{1, 0, 0, 0};
    };
    // Draws the ray, too. `sweep`: the one that is under way.
    Target PickSelectionWithLaserLine(Controller& ctrl, const Sweep* sweep) const;
    bool IsWhereItClicked(const Controller& ctrl) const;
    bool StartLaserSelection(Controller& ctrl, const Target& target);
    bool ContinueSelection(const Pick& sel);

    PerUse<Sweep> sweep{*this};
    ItemClicks clicks;
    engine::Vector3 clicked_place{0}; // by the first of them, in the model
};
BOOST_DESCRIBE_STRUCT(T_LaserSelect, (ToolBase),
                      (plusPointer, minusPointer, plusMat, minusMat, cantApplyMat))
