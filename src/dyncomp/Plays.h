#pragma once
// The plays of the animation tool, each of which is one use of it. A click with the laser lets a
// group move by itself, a hand that touches one drags it along. What has moved stays there until
// the person takes a tool that edits, the model is updated, or the menu resets it; the model itself
// never changes.
//
// Lower rooms reach them by IAnimations and IClickableComponents. Main thread, except for what
// IClickableComponents offers to any.

#include "dyncomp/AnimationFinder.h"
#include "dyncomp/RunningAnimations.h"
#include "engine/frame/Task.h"
#include "navigation/IClickableComponents.h"
#include "tools/framework/IUpperTools.h"

class ExecuteOp;
class T_Animation;

class Plays : public IAnimations, public IClickableComponents {
public:
    using Group = std::shared_ptr<GroupGeometry>;

    explicit Plays(T_Animation& tool) : tool(tool) {}

    // ── IAnimations: all goes back to its place in the model ──
    void DeactivateAnimations(bool reset_animation_finder, bool model_was_updated) override;

    // ── IClickableComponents ──
    bool GroupIsClickable(const GroupDefinition& gdef) const override;
    Group GetClickableGroup(const Group& ggeom) const override;
    std::shared_ptr<const BVH> FetchPositionTweakedTree(Geometry& geometry) override;
    Group TryFindHover(Controller& ctrl) override;
    void HighlightAnimationGroup(Controller& ctrl, const Group& ggeom, Highlight mode) override;
    // `at_distance`: it plays by itself.
    bool StartAnimation(bool at_distance, const Group& ggeom, Controller& ctrl) override;
    void StartUsingTool(Controller& ctrl) override;
    void ResetAnimationFinder() override;

    // ── The one that runs ──
    bool AnimationIsRunning() const { return anim_params != nullptr; }
    bool HandleDrag(Controller& ctrl); // each frame; false: it has ended
    void Accept();                     // all stays where it is
    void Cancel();                     // all goes back to where this play began
    bool AlwaysStopAfterTriggerRelease() const;
    // What was clicked last, if nothing shows it.
    bool WasWithoutEffect(const Group& ggeom) const { return ggeom == without_effect.lock(); }

    // ── After an edit of the animation ──
    // Plays that group as soon as the desktop has sent the model that this edit changes.
    void PlayAfterUpdate(int group_id, engine::Ref<ExecuteOp> edit);
    bool WaitsForUpdate() const { return replay.group_id != 0; }
    bool TryPlayAfterUpdate(); // each frame; true: it has begun
    void GiveUpReplay() { replay.group_id = 0; }

    // ── Groups under the hands, where they are now ──
    AnimationFinder& Finder();                     // makes one
    Group LastFound(const Controller& ctrl) const; // what a menu speaks of; or none
    void ActivateAnimationForEdit(Controller& ctrl, const Group& ggeom,
                                  std::optional<engine::Matrix4x4> move_rot_matrix = {});
    void DrawBoxes(engine::Camera& camera, const AnimationFinder::Looks& looks);

    void ForgetModel();

private:
    // False: there is nothing to play. Without a hand, errors of formulas show nowhere.
    bool Start(bool at_distance, const Group& anim_ggeom, engine::Ref<Controller> ctrl);

    // ── Errors of formulas: the first one of each play shows once the play has ended ──
    void ReportError(const std::string& message, engine::Ref<Controller> ctrl);
    static engine::Task ShowErrorAtEnd(engine::Ref<T_Animation> tool, engine::Ref<Controller> ctrl);

    T_Animation& tool;
    std::shared_ptr<AnimationFinder> animation_finder; // none: the next hover makes one
    std::unique_ptr<IAnimationParams> anim_params;     // what moves now; or none
    std::optional<std::string> anim_error;             // waits to be shown
    std::weak_ptr<GroupGeometry> without_effect;
    struct {
        int group_id = 0; // 0: none
        engine::Ref<ExecuteOp> edit;
        bool model_was_updated = false;
    } replay;
};
