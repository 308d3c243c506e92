#pragma once
// Plays the animations of the model's groups. A click with the laser lets a group move by itself, a
// hand that touches one drags it along. What has moved stays there until the person takes a tool
// that edits, the model is updated, or the menu resets it; the model itself never changes.
//
// One for the whole program. Lower rooms reach it by IAnimations and IClickableComponents. Main
// thread, except for what IClickableComponents offers to any.

#include "dyncomp/AnimationFinder.h"
#include "dyncomp/RunningAnimations.h"
#include "navigation/IClickableComponents.h"
#include "tools/framework/IUpperTools.h"
#include "tools/snapping/SnappingTool.h"

class T_EditAnimation;

class T_Animation : public SnappingTool, public IAnimations, public IClickableComponents {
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
    void InitializeTool() override; // offers itself (core/Offered.h)
    bool HandleHover(Controller& controller) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    bool AlwaysStopAfterTriggerRelease() override;
    void HandleClickToolBoxButton() override;
    Modes EditToolMode() const override { return {false, false}; }
    bool OpensMenuLater(Controller& ctrl) override; // searches what the laser points at
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

    // ── Playing ──
    // `at_distance`: it plays by itself. False: there is nothing to play. Without a hand, errors of
    // formulas show nowhere.
    bool StartAnimation(bool at_distance, const Group& anim_ggeom, engine::Ref<Controller> ctrl);
    bool AnimationIsRunning() const { return anim_params != nullptr; }
    void DeactivateAnimations(bool reset_animation_finder, bool model_was_updated) override;
    // Plays that group as soon as the desktop has sent the model that this edit changes.
    void PlayAfterUpdate(int group_id, engine::Ref<ExecuteOp> edit);

    // ── Boxes, in this frame ──
    void HighlightAnimationGroup(Controller& ctrl, const Group& ggeom, DrawMode mode);
    void ActivateAnimationForEdit(Controller& ctrl, const Group& ggeom,
                                  std::optional<engine::Matrix4x4> move_rot_matrix = {});
    bool ShowAnimationGroups(); // true: there are some, as far as is known yet

    // ── IClickableComponents ──
    bool GroupIsClickable(const GroupDefinition& gdef) const override;
    Group GetClickableGroup(const Group& ggeom) const override;
    std::shared_ptr<const BVH> FetchPositionTweakedTree(Geometry& geometry) override;
    Group TryFindHover(Controller& ctrl) override;
    void HighlightAnimationGroup(Controller& ctrl, const Group& ggeom, Highlight mode) override;
    bool StartAnimation(bool at_distance, const Group& ggeom, Controller& ctrl) override;
    void StartUsingTool(Controller& ctrl) override;
    void ResetAnimationFinder() override { animation_finder = nullptr; }

    ~T_Animation() override;

private:
    void ForgetModel();
    AnimationFinder& Finder(); // makes one
    void DrawBoxes(engine::Camera& camera);

    // ── Hovering ──
    void HoverAtDistance(Controller& ctrl, const AnimationFinder::Found& found);
    void HoverTouching(Controller& ctrl, const AnimationFinder::Found& found);
    bool TryPlayAfterUpdate();

    // ── Errors of formulas: the first one of each play shows once the play has ended ──
    void ReportError(const std::string& message, engine::Ref<Controller> ctrl);
    static engine::Task ShowErrorAtEnd(engine::Ref<T_Animation> tool, engine::Ref<Controller> ctrl);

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

    std::shared_ptr<AnimationFinder> animation_finder; // none: the next hover makes one
    std::unique_ptr<IAnimationParams> anim_params;     // what moves now; or none
    std::optional<std::string> anim_error;             // waits to be shown
    std::weak_ptr<GroupGeometry> without_effect;       // what was clicked last, if nothing shows it
    struct {
        int group_id = 0; // 0: none
        engine::Ref<ExecuteOp> edit;
        bool model_was_updated = false;
    } replay;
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
