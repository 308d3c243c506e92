#pragma once
// Plays the animations of the model's groups. It shows which one a hand points at or touches, and a
// press starts that; what moves then, and until when, say its Plays. Its menu (AnimationMenu.cpp)
// changes the animations.
//
// One for the whole program. Main thread.

#include "dyncomp/Plays.h"
#include "tools/snapping/SnappingTool.h"

class T_EditAnimation;

class T_Animation : public SnappingTool {
public:
    using Group = std::shared_ptr<GroupGeometry>;
    using DrawMode = AnimationFinder::DrawMode;

    // ── Set in the template ──
    engine::Ref<engine::Mesh> cubeMesh; // of one metre, about the origin
    engine::Ref<engine::Material> cubeMaterial, cubeMaterialHighlight, cubeMaterialEdit,
        cubeMaterialInvalid, cubeMaterialOutliner;
    engine::Ref<engine::Material> laserMoveMat, laserMissMat;
    engine::Ref<O_Pointer> interactClosePointer;
    engine::Ref<T_EditAnimation> editAnimationTool;

    // ── The tool ──
    void InitializeTool() override; // offers its plays (core/Offered.h)
    bool HandleHover(Controller& controller) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override { plays.Accept(); }
    void HandleCancel() override { plays.Cancel(); }
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    bool AlwaysStopAfterTriggerRelease() override { return plays.AlwaysStopAfterTriggerRelease(); }
    void HandleClickToolBoxButton() override;
    Modes EditToolMode() const override { return {false, false}; }
    bool OpensMenuLater(Controller& ctrl) override; // searches what the laser points at
    void GiveUpMenu() { menu_ray = {}; }            // that search
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

    Plays plays{*this};

    ~T_Animation() override;

private:
    void ForgetModel();
    void DrawBoxes(engine::Camera& camera);

    // ── Hovering ──
    void HoverAtDistance(Controller& ctrl, const AnimationFinder::Found& found);
    void HoverTouching(Controller& ctrl, const AnimationFinder::Found& found);

    // ── The menu ──
    static engine::Task OpenMenuAfterRay(engine::Ref<T_Animation> tool,
                                         engine::Ref<Controller> ctrl, engine::Ray ray,
                                         IdentityToken token);
    std::vector<PopupMenuItem> BuildToolMenuCommands(Controller& ctrl, const Group& ggeom);
    static engine::Task ShowGroupOfMenu(engine::Ref<T_Animation> tool, engine::Ref<Controller> ctrl,
                                        Group ggeom);
    struct EditState;
    void AddChanges(std::vector<PopupMenuItem>& items, int group_id, const EditState& state);
    void EditAnimationMode(Controller& ctrl, const Group& ggeom);
    void SendEdit(const Record& edit, const char* undo_name);
    void RemoveAnimation(int group_id);
    void SetAnimSpeed(int group_id, double seconds);

    IdentityToken menu_ray; // the one that is awaited; or none
    struct {
        bool ready = false; // the ray has answered, and the menu opens
        Group ggeom;
    } menu;
    engine::Event<>::Token model_begins = 0;
};
BOOST_DESCRIBE_STRUCT(T_Animation, (ToolBase),
                      (cubeMesh, cubeMaterial, cubeMaterialHighlight, cubeMaterialEdit,
                       cubeMaterialInvalid, cubeMaterialOutliner, laserMoveMat, laserMissMat,
                       interactClosePointer, editAnimationTool))
