/*
 * Runs at most one animation at a time, held in anim_params from Start() until Accept(), Cancel()
 * or the next Start(). HandleDrag() moves it on and reports its end, but doesn't clear it. An edit
 * can ask for a replay, which TryPlayAfterUpdate() starts once DeactivateAnimations() has been
 * told that the model was updated. Errors of formulas go from ReportError() to a coroutine that
 * shows them when the tool is no longer in use. The finder of groups under the hands is made on
 * demand and dropped whenever groups may have moved.
 */
#include "dyncomp/Plays.h"

#include "dyncomp/T_Animation.h"
#include "engine/platform/Numbers.h"
#include "geometry/GeomBkgndThread.h"
#include "link/ExecuteOp.h"
#include "render/VSM_Quorvane.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/MessageBoxDialog.h"

using namespace engine;

namespace {

// Behind the requests that bring the groups to where they cast them.
void RenewShadows()
{
    // Without a geometry the request is made with no thread. The shadows are looked up only when
    // it runs, as they may be gone by then.
    const auto geometry = Selection::geometry();
    GeomBkgndThread::RDoLaterInMainThread(geometry ? geometry->bkgnd_thread : nullptr, [] {
        if (auto shadows = SceneLoader::Get<VSM_Quorvane>())
            shadows->RecomputeIncremental();
    });
}

} // namespace

void Plays::ForgetModel()
{
    DeactivateAnimations(true, false);
    // Clears the group, the edit and the flag together, so that nothing asked for earlier can
    // start a play.
    replay = {};
}

// ── One play ──

bool Plays::Start(bool at_distance, const Group& anim_ggeom, Ref<Controller> ctrl)
{
    // What the last play left is cleared before the first return, so a click that starts nothing
    // doesn't keep an old error or an old group without effect. It also gives up a replay that
    // still waits.
    anim_params = nullptr;
    animation_finder = nullptr; // the groups will be elsewhere
    replay.group_id = 0;
    anim_error.reset();
    without_effect.reset();
    tool.GiveUpMenu();
    const auto geometry = anim_ggeom->geometry.lock();
    if (!geometry || !AnimationContext::GroupIsClickable(*anim_ggeom->gdef))
        return false;

    // Formulas may report after this method has returned, so the tool and the hand are held by Ref
    // and checked on each call. Without a hand the message is dropped.
    auto report = [tool = Ref(&tool), ctrl](const std::string& message) {
        if (tool && ctrl)
            tool->plays.ReportError(message, ctrl);
    };
    auto access = geometry->WaitReadAccess(); // formulas read the groups around, too
    if (auto context = AnimationContext::IsComplexAnimation(anim_ggeom, report)) {
        // A complex animation only plays by itself; a hand that touches the group starts nothing.
        if (!at_distance) {
            Log::Info("Complex Animation: at_distance == false, cancelled");
            return false;
        }
        const auto animator = Animator::FindAnimator(anim_ggeom);
        Log::Info("Complex Animation: action_number = " + NumberText(animator->action_number));
        anim_params = ComplexAnimation(animator, *context, report);
        return true;
    }
    // The place in the list is the number of the variable, so 1 is logged as Z and 2 as Y. The
    // order must follow those numbers, and at() throws for one beyond 5.
    constexpr std::array VARIABLES{"X", "Z", "Y", "RotX", "RotZ", "RotY"};
    const auto& record = anim_ggeom->gdef->animation;
    Log::Info(std::string("Simple Animation: variable = ") +
              (record ? VARIABLES.at(size_t(record->variable)) : "") +
              ", at_distance = " + (at_distance ? "True" : "False"));
    if (record)
        anim_params = SimpleAnimation(Animator::FindAnimator(anim_ggeom), at_distance);
    else if (!anim_error)
        without_effect = anim_ggeom;
    return record != nullptr;
}

bool Plays::HandleDrag(Controller& ctrl)
{
    return anim_params && anim_params->HandleDrag(ctrl);
}

void Plays::Accept()
{
    if (!anim_params)
        return;
    // The member is emptied first, so whatever Accept() calls already finds no running play. The
    // same holds for Cancel() below.
    std::exchange(anim_params, nullptr)->Accept();
    RenewShadows();
    // A tool that edits would bring everything back.
    SceneLoader::Get<ToolSelectionUI>()->ChooseViewOnlyTools();
}

void Plays::Cancel()
{
    if (anim_params)
        std::exchange(anim_params, nullptr)->Cancel();
}

bool Plays::AlwaysStopAfterTriggerRelease() const
{
    return !anim_params || anim_params->AlwaysStopAfterTriggerRelease();
}

void Plays::DeactivateAnimations(bool reset_animation_finder, bool model_was_updated)
{
    if (reset_animation_finder)
        animation_finder = nullptr;
    if (anim_params)
        tool.Cancel();
    if (Animator::DeactivateAll())
        RenewShadows();
    tool.GiveUpMenu();
    // Only ever set here, so a later call with false doesn't undo an update that was already seen.
    replay.model_was_updated |= model_was_updated;
}

// ── After an edit of the animation ──

void Plays::PlayAfterUpdate(int group_id, Ref<ExecuteOp> edit)
{
    // Also sets model_was_updated back to false: an update from before this edit must not start
    // the replay.
    replay = {.group_id = group_id, .edit = edit};
}

bool Plays::TryPlayAfterUpdate()
{
    if (!replay.model_was_updated) {
        if (!replay.edit) // it has ended, and changed nothing
            replay = {};
        return false;
    }
    auto access = ToolBase::model().geometry->TryReadAccess();
    if (!access)
        return false; // again in the next frame
    // Taken out only once access is granted, so a busy model leaves the request in place for the
    // next frame. After that there is one search, and WaitsForUpdate() is false whether or not it
    // finds the group.
    const int group_id = std::exchange(replay.group_id, 0);
    std::vector<Group> open{access->CurrentGroup()};
    while (!open.empty()) {
        // Moved out of the list, because push_back() below may move the entries while the children
        // are being read.
        const Group ggeom = std::move(open.back());
        open.pop_back();
        for (const auto& child : ggeom->children) {
            // Several groups may share the id; the first one met with an animation plays. The
            // current group itself isn't tested, only what lies below it. No hand is passed, so
            // errors of this play show nowhere.
            if (child->gdef->group_id == group_id && child->gdef->animation)
                return Start(true, child, {});
            open.push_back(child);
        }
    }
    return false;
}

// ── Errors ──

void Plays::ReportError(const std::string& message, Ref<Controller> ctrl)
{
    if (anim_error)
        return;
    // Set at once, not in the coroutine: it holds back further messages of this play, and Start()
    // reads it. One coroutine is started for each message that is kept.
    anim_error = ShortenedForBox(message);
    SceneLoader::StartCustomCoroutine(ShowErrorAtEnd(&tool, ctrl));
}

// Static and with Refs, since the tool may go away while this waits. It is checked again after
// each frame.
Task Plays::ShowErrorAtEnd(Ref<T_Animation> tool, Ref<Controller> ctrl)
{
    co_await NextFrame(); // the play is about to begin
    // A message of the same play stays until somebody has read it.
    while (tool && (tool->CurrentlyUsingThisTool() || MessageBoxDialog::IsMessageBoxVisible()))
        co_await NextFrame();
    // A new play may have cleared the message meanwhile, or the coroutine of an earlier play may
    // have shown it.
    if (!tool || !tool->plays.anim_error)
        co_return;
    MessageBoxDialog::Box box;
    box.ctrl = ctrl;
    box.title = "Animated Component Error";
    box.title_color = MessageBoxDialog::RED;
    // Emptying it lets ReportError() accept a message again, and keeps another waiting coroutine
    // from showing this one twice.
    box.text = *std::exchange(tool->plays.anim_error, std::nullopt);
    MessageBoxDialog::OpenMessageBoxDialog(box);
}

// ── Groups under the hands ──

void Plays::ResetAnimationFinder()
{
    animation_finder = nullptr;
    PositionTweaks::ForgetTree();
}

AnimationFinder& Plays::Finder()
{
    // LastFound() and DrawBoxes() don't call this: without a finder there is nothing found and
    // nothing to draw.
    if (!animation_finder)
        animation_finder = std::make_shared<AnimationFinder>();
    return *animation_finder;
}

Plays::Group Plays::LastFound(const Controller& ctrl) const
{
    return animation_finder ? animation_finder->TryGetResult(ctrl) : nullptr;
}

void Plays::DrawBoxes(Camera& camera, const AnimationFinder::Looks& looks)
{
    if (animation_finder)
        animation_finder->DrawAnimationBoxes(camera, looks);
}

void Plays::ActivateAnimationForEdit(Controller& ctrl, const Group& ggeom,
                                     std::optional<Matrix4x4> move_rot_matrix)
{
    Finder().DrawOthers();
    Finder().DrawGroup(ctrl, ggeom, AnimationFinder::DrawMode::Edit, move_rot_matrix);
}

// ── For the rooms below ──

bool Plays::GroupIsClickable(const GroupDefinition& gdef) const
{
    return AnimationContext::GroupIsClickable(gdef);
}
Plays::Group Plays::GetClickableGroup(const Group& ggeom) const
{
    return PositionTweaks::GetClickableGroup(ggeom);
}
std::shared_ptr<const BVH> Plays::FetchPositionTweakedTree(Geometry& geometry)
{
    return PositionTweaks::FetchPositionTweakedTree(geometry);
}
Plays::Group Plays::TryFindHover(Controller& ctrl)
{
    return Finder().TryFindHover(ctrl);
}
void Plays::HighlightAnimationGroup(Controller& ctrl, const Group& ggeom, Highlight mode)
{
    // Their numbers are the same.
    Finder().DrawGroup(ctrl, ggeom, AnimationFinder::DrawMode(mode));
}
bool Plays::StartAnimation(bool at_distance, const Group& ggeom, Controller& ctrl)
{
    // Unlike a replay this passes the hand, so errors of formulas are shown.
    return Start(at_distance, ggeom, Ref(&ctrl));
}
void Plays::StartUsingTool(Controller& ctrl)
{
    ToolBase::StartUsingTool(tool, ctrl, false);
}
