#include "dyncomp/T_Animation.h"

#include "core/Offered.h"
#include "dyncomp/T_EditAnimation.h"
#include "engine/platform/Numbers.h"
#include "engine/scene/Template.h"
#include "geometry/GeomBkgndThread.h"
#include "link/ExecuteOp.h"
#include "navigation/T_Teleport.h"
#include "render/VSM_Quorvane.h"
#include "tools/framework/ToolSelectionUI.h"
#include "tools/overlays/DrawMeshCamera.h"
#include "vrui/MessageBoxDialog.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Animation)

namespace {

constexpr const char* HOW_TO_PLAY = "point & click to trigger animation; touch to drag";

// Behind the requests that bring the groups to where they cast them.
void RenewShadows()
{
    const auto geometry = Selection::geometry();
    GeomBkgndThread::RDoLaterInMainThread(geometry ? geometry->bkgnd_thread : nullptr, [] {
        if (auto shadows = SceneLoader::Get<VSM_Quorvane>())
            shadows->RecomputeIncremental();
    });
}

} // namespace

void T_Animation::InitializeTool()
{
    KApplyGeometry::SetIcon("Edit Animation", GetToolPrefab());
    KApplyGeometry::SetIcon("Set Animation speed", GetToolPrefab());
    KApplyGeometry::SetIcon("Remove Animation", GetToolPrefab());
    DrawMeshCamera::AddDrawMeshes([tool = Ref(this)](Camera& camera) {
        if (tool)
            tool->DrawBoxes(camera);
    });
    model_begins = Model::Begins().Add([tool = Ref(this)] {
        if (tool)
            tool->ForgetModel();
    });
    Offer<IAnimations>(this); // its icon may never become active
    Offer<IClickableComponents>(this);
}

T_Animation::~T_Animation()
{
    TakeBack<IAnimations>(this);
    TakeBack<IClickableComponents>(this);
    Model::Begins().Remove(model_begins);
}

void T_Animation::ForgetModel()
{
    DeactivateAnimations(true, false);
    replay = {};
    menu = {};
}

AnimationFinder& T_Animation::Finder()
{
    if (!animation_finder)
        animation_finder = std::make_shared<AnimationFinder>();
    return *animation_finder;
}

void T_Animation::DrawBoxes(Camera& camera)
{
    Animator::FlushAnimatedPositions();
    if (animation_finder)
        animation_finder->DrawAnimationBoxes(
            camera, {cubeMesh,
                     cubeMaterial,
                     {cubeMaterialHighlight, laserMoveMat, cubeMaterialEdit, cubeMaterialInvalid,
                      cubeMaterialOutliner}});
}

// ── Hovering ──

bool T_Animation::HandleHover(Controller& controller)
{
    constexpr double TOUCH = 1.4; // times the usual distance
    if (replay.group_id != 0)
        return TryPlayAfterUpdate();
    AnimationFinder& finder = Finder();
    const auto found =
        finder.TryFind(controller, float(TOUCH * Selection::Current().DistanceFaceMin()));
    finder.DrawOthers();
    if (!found.ggeom) {
        constexpr float LASER = 10; // metres in the room
        const float length = LASER / model().transform->LocalScale().y;
        OverlayEdge(Vector3d(found.position), Vector3d(found.position + found.forward * length),
                    laserMissMat);
        OverlayPointer(Vector3d(found.position), GetRot(controller));
        CustomHint(controller, HOW_TO_PLAY);
        return false;
    }
    const bool at_distance = found.distance > 0;
    if (at_distance)
        HoverAtDistance(controller, found);
    else
        HoverTouching(controller, found);
    return PressDown(controller) && StartAnimation(at_distance, found.ggeom, Ref(&controller));
}

void T_Animation::HoverAtDistance(Controller& ctrl, const AnimationFinder::Found& found)
{
    OverlayEdge(Vector3d(found.position), Vector3d(found.position + found.forward * found.distance),
                laserMoveMat);
    Finder().DrawGroup(ctrl, found.ggeom, DrawMode::HighlightAtDistance);
    OverlayPointer(Vector3d(found.position), GetRot(ctrl));
    CustomHint(ctrl, found.ggeom == without_effect.lock()
                         ? "what this click changes can't be shown here"
                         : HOW_TO_PLAY);
}

void T_Animation::HoverTouching(Controller& ctrl, const AnimationFinder::Found& found)
{
    const Vector3d inside(
        AnimationFinder::TryMovePointInsideGroupBoundary(found.position, found.ggeom));
    const bool follows =
        found.ggeom->gdef->animation != nullptr; // formulas only play by themselves
    Finder().DrawGroup(ctrl, found.ggeom, follows ? DrawMode::Highlight : DrawMode::Invalid);
    OverlayDrawing::OverlayPointer(inside, GetRot(ctrl),
                                   follows ? interactClosePointer
                                           : Selection::Current().cantUseToolPrefab);
    CustomHint(ctrl, follows ? "drag" : "complex animation: cannot drag");
}

// ── Playing ──

bool T_Animation::StartAnimation(bool at_distance, const Group& anim_ggeom, Ref<Controller> ctrl)
{
    anim_params = nullptr;
    animation_finder = nullptr; // the groups will be elsewhere
    replay.group_id = 0;
    anim_error.reset();
    without_effect.reset();
    menu_ray = {};
    const auto geometry = anim_ggeom->geometry.lock();
    if (!geometry || !AnimationContext::GroupIsClickable(*anim_ggeom->gdef))
        return false;

    auto report = [tool = Ref(this), ctrl](const std::string& message) {
        if (tool && ctrl)
            tool->ReportError(message, ctrl);
    };
    auto access = geometry->WaitReadAccess(); // formulas read the groups around, too
    if (auto context = AnimationContext::IsComplexAnimation(anim_ggeom, report)) {
        if (!at_distance) {
            Log::Info("Complex Animation: at_distance == false, cancelled");
            return false;
        }
        const auto animator = Animator::FindAnimator(anim_ggeom);
        Log::Info("Complex Animation: action_number = " + NumberText(animator->action_number));
        anim_params = ComplexAnimation(animator, *context, report);
        return true;
    }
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

void T_Animation::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    if (anim_params && anim_params->HandleDrag(follow_ctrl))
        return;
    HandleAccept();
    Cancel();
}

void T_Animation::HandleAccept()
{
    if (!anim_params)
        return;
    std::exchange(anim_params, nullptr)->Accept();
    RenewShadows();
    // A tool that edits would bring everything back.
    SceneLoader::Get<ToolSelectionUI>()->ChooseViewOnlyTools();
}

void T_Animation::HandleCancel()
{
    if (anim_params)
        std::exchange(anim_params, nullptr)->Cancel();
}

bool T_Animation::ContinueDragAfterAccept(Controller& follow_ctrl, Ref<Controller>)
{
    if (PressDown(follow_ctrl))
        if (auto teleport = GetToolBaseForController(follow_ctrl).As<T_Teleport>()) {
            teleport->StartTeleport(follow_ctrl);
            ToolBase::StartUsingTool(*teleport, follow_ctrl, false);
        }
    return false;
}

bool T_Animation::AlwaysStopAfterTriggerRelease()
{
    return !anim_params || anim_params->AlwaysStopAfterTriggerRelease();
}

void T_Animation::HandleClickToolBoxButton()
{
    animation_finder = nullptr;
    replay.group_id = 0;
    menu_ray = {};
}

void T_Animation::DeactivateAnimations(bool reset_animation_finder, bool model_was_updated)
{
    if (reset_animation_finder)
        animation_finder = nullptr;
    if (anim_params)
        Cancel();
    if (Animator::DeactivateAll())
        RenewShadows();
    menu_ray = {};
    replay.model_was_updated |= model_was_updated;
}

// ── After an edit of the animation ──

void T_Animation::PlayAfterUpdate(int group_id, Ref<ExecuteOp> edit)
{
    replay = {.group_id = group_id, .edit = edit};
}

bool T_Animation::TryPlayAfterUpdate()
{
    if (!replay.model_was_updated) {
        if (!replay.edit) // it has ended, and changed nothing
            replay = {};
        return false;
    }
    auto access = model().geometry->TryReadAccess();
    if (!access)
        return false; // again in the next frame
    const int group_id = std::exchange(replay.group_id, 0);
    std::vector<Group> open{access->CurrentGroup()};
    while (!open.empty()) {
        const Group ggeom = std::move(open.back());
        open.pop_back();
        for (const auto& child : ggeom->children) {
            if (child->gdef->group_id == group_id && child->gdef->animation)
                return StartAnimation(true, child, Ref<Controller>());
            open.push_back(child);
        }
    }
    return false;
}

// ── Errors ──

void T_Animation::ReportError(const std::string& message, Ref<Controller> ctrl)
{
    if (anim_error)
        return;
    anim_error = ShortenedForBox(message);
    SceneLoader::StartCustomCoroutine(ShowErrorAtEnd(this, ctrl));
}

Task T_Animation::ShowErrorAtEnd(Ref<T_Animation> tool, Ref<Controller> ctrl)
{
    co_await NextFrame(); // the play is about to begin
    // A message of the same play stays until somebody has read it.
    while (tool && (tool->CurrentlyUsingThisTool() || MessageBoxDialog::IsMessageBoxVisible()))
        co_await NextFrame();
    if (!tool || !tool->anim_error)
        co_return;
    MessageBoxDialog::Box box;
    box.ctrl = ctrl;
    box.title = "Animated Component Error";
    box.title_color = MessageBoxDialog::RED;
    box.text = *std::exchange(tool->anim_error, std::nullopt);
    MessageBoxDialog::OpenMessageBoxDialog(box);
}

// ── Boxes ──

void T_Animation::HighlightAnimationGroup(Controller& ctrl, const Group& ggeom, DrawMode mode)
{
    Finder().DrawGroup(ctrl, ggeom, mode);
}

void T_Animation::ActivateAnimationForEdit(Controller& ctrl, const Group& ggeom,
                                           std::optional<Matrix4x4> move_rot_matrix)
{
    Finder().DrawOthers();
    Finder().DrawGroup(ctrl, ggeom, DrawMode::Edit, move_rot_matrix);
}

bool T_Animation::ShowAnimationGroups()
{
    Finder().DrawOthers();
    return Finder().AnyAnimationGroupFoundSoFar();
}

// ── For the rooms below ──

bool T_Animation::GroupIsClickable(const GroupDefinition& gdef) const
{
    return AnimationContext::GroupIsClickable(gdef);
}
T_Animation::Group T_Animation::GetClickableGroup(const Group& ggeom) const
{
    return PositionTweaks::GetClickableGroup(ggeom);
}
std::shared_ptr<const BVH> T_Animation::FetchPositionTweakedTree(Geometry& geometry)
{
    return PositionTweaks::FetchPositionTweakedTree(geometry);
}
T_Animation::Group T_Animation::TryFindHover(Controller& ctrl)
{
    return Finder().TryFindHover(ctrl);
}
void T_Animation::HighlightAnimationGroup(Controller& ctrl, const Group& ggeom, Highlight mode)
{
    HighlightAnimationGroup(ctrl, ggeom, DrawMode(mode)); // their numbers are the same
}
bool T_Animation::StartAnimation(bool at_distance, const Group& ggeom, Controller& ctrl)
{
    return StartAnimation(at_distance, ggeom, Ref(&ctrl));
}
void T_Animation::StartUsingTool(Controller& ctrl)
{
    ToolBase::StartUsingTool(*this, ctrl, false);
}
