#pragma once
// Cuts the model open. A drag from a point sets a plane there, across the way that the hand goes,
// and cuts away what lies ahead. The plane that is there moves with the hand, or goes at a click.

#include "notes/SectionPlane.h"
#include "tools/snapping/SnappingTool.h"

class T_SectionPlane : public SnappingTool {
public:
    using CutPlaneParameters = ::CutPlaneParameters;
    using SelectSectionPlane = ::SelectSectionPlane;

    // ── Set in the template ──
    engine::Ref<O_Pointer> starPlaneMovingPrefab, starPlaneFixedPrefab;
    engine::Ref<O_Pointer> starPlaneSelectPrefab; // about to be moved, or to go

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    bool AlwaysStopAfterTriggerRelease() override { return use && use->existing; }
    void SwitchToToolOnController(Controller& ctrl) override;
    Modes EditToolMode() const override { return {false, false}; }
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    struct Use {
        InputPointRef initial_input_point;            // where the hand pressed
        std::shared_ptr<SelectSectionPlane> existing; // none: it places a new plane
        bool existing_moved = false;
    };
    void MoveExisting(Controller& follow_ctrl, Pick closest);
    void PlaceNew(Controller& follow_ctrl, Pick closest);

    PerUse<Use> use{*this};
};
BOOST_DESCRIBE_STRUCT(T_SectionPlane, (ToolBase),
                      (starPlaneMovingPrefab, starPlaneFixedPrefab, starPlaneSelectPrefab))
