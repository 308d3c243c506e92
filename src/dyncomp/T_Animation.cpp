/*
 * Connects the tool's events with its plays: hovering finds and shows the group in reach of a
 * hand, a press starts its animation, and dragging carries it on until the play reports its end.
 * Initialization registers callbacks for drawing and for a new model and offers the plays to other
 * code; the destructor takes the offers back. Pointing from afar and touching are told apart by
 * the distance found, which also decides how the animation will run.
 */
#include "dyncomp/T_Animation.h"

#include "core/Offered.h"
#include "dyncomp/T_EditAnimation.h"
#include "engine/scene/Template.h"
#include "navigation/T_Teleport.h"
#include "tools/overlays/DrawMeshCamera.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_Animation)

static constexpr const char* HOW_TO_PLAY = "point & click to trigger animation; touch to drag";

void T_Animation::InitializeTool()
{
    KApplyGeometry::SetIcon("Edit Animation", GetToolPrefab());
    KApplyGeometry::SetIcon("Set Animation speed", GetToolPrefab());
    KApplyGeometry::SetIcon("Remove Animation", GetToolPrefab());
    // The callback tests its Ref at each call, as it may be called when the tool is gone.
    DrawMeshCamera::AddDrawMeshes([tool = Ref(this)](Camera& camera) {
        if (tool)
            tool->DrawBoxes(camera);
    });
    model_begins = Model::Begins().Add([tool = Ref(this)] {
        if (tool)
            tool->ForgetModel();
    });
    // The pointers lead into this tool, so the destructor must take both back.
    Offer<IAnimations>(&plays); // its icon may never become active
    Offer<IClickableComponents>(&plays);
}

T_Animation::~T_Animation()
{
    TakeBack<IAnimations>(&plays);
    TakeBack<IClickableComponents>(&plays);
    Model::Begins().Remove(model_begins);
}

void T_Animation::ForgetModel()
{
    plays.ForgetModel();
    // It may hold a group of the old model, which would otherwise stay alive and could be offered
    // again.
    menu = {};
}

void T_Animation::DrawBoxes(Camera& camera)
{
    Animator::FlushAnimatedPositions();
    // The materials are passed by position, so their order is part of the call.
    plays.DrawBoxes(camera, {cubeMesh,
                             cubeMaterial,
                             {cubeMaterialHighlight, laserMoveMat, cubeMaterialEdit,
                              cubeMaterialInvalid, cubeMaterialOutliner}});
}

// ── Hovering ──

bool T_Animation::HandleHover(Controller& controller)
{
    constexpr double TOUCH = 1.4; // times the usual distance
    // While a play waits for an update there is no search and no hint; its answer alone decides
    // whether the use begins.
    if (plays.WaitsForUpdate())
        return plays.TryPlayAfterUpdate();
    AnimationFinder& finder = plays.Finder();
    const auto found =
        finder.TryFind(controller, float(TOUCH * Selection::Current().DistanceFaceMin()));
    finder.DrawOthers();
    if (!found.ggeom) {
        constexpr float LASER = 10; // metres in the room
        // Overlays are drawn in the model's coordinates: at a scale of 0.1, a line of 100 units
        // looks 10 metres long.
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
    // Hovering goes on without a press, or when StartAnimation returns false.
    return PressDown(controller) && plays.StartAnimation(at_distance, found.ggeom, controller);
}

void T_Animation::HoverAtDistance(Controller& ctrl, const AnimationFinder::Found& found)
{
    OverlayEdge(Vector3d(found.position), Vector3d(found.position + found.forward * found.distance),
                laserMoveMat);
    plays.Finder().DrawGroup(ctrl, found.ggeom, DrawMode::HighlightAtDistance);
    OverlayPointer(Vector3d(found.position), GetRot(ctrl));
    // If an earlier click on this group had no effect to show, the hint says so instead of
    // inviting another.
    CustomHint(ctrl, plays.WasWithoutEffect(found.ggeom)
                         ? "what this click changes can't be shown here"
                         : HOW_TO_PLAY);
}

void T_Animation::HoverTouching(Controller& ctrl, const AnimationFinder::Found& found)
{
    // Just the drawn pointer uses this point; the found position stays as it was.
    const Vector3d inside(
        AnimationFinder::TryMovePointInsideGroupBoundary(found.position, found.ggeom));
    const bool follows =
        found.ggeom->gdef->animation != nullptr; // formulas only play by themselves
    plays.Finder().DrawGroup(ctrl, found.ggeom, follows ? DrawMode::Highlight : DrawMode::Invalid);
    OverlayDrawing::OverlayPointer(inside, GetRot(ctrl),
                                   follows ? interactClosePointer
                                           : Selection::Current().cantUseToolPrefab);
    CustomHint(ctrl, follows ? "drag" : "complex animation: cannot drag");
}

// ── A play is one use ──

void T_Animation::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    // True means that the play is still running. At its end the moved groups are accepted first,
    // and Cancel is called after that.
    if (plays.HandleDrag(follow_ctrl))
        return;
    HandleAccept();
    Cancel();
}

// A press right after a play goes to the teleport tool, if this controller has it, so that one can
// move on at once. The result is false in either case: this tool doesn't continue.
bool T_Animation::ContinueDragAfterAccept(Controller& follow_ctrl, Ref<Controller>)
{
    if (PressDown(follow_ctrl))
        if (auto teleport = GetToolBaseForController(follow_ctrl).As<T_Teleport>()) {
            teleport->StartTeleport(follow_ctrl);
            ToolBase::StartUsingTool(*teleport, follow_ctrl, false);
        }
    return false;
}

void T_Animation::HandleClickToolBoxButton()
{
    // Pressing the tool's button starts afresh: what the finder has found, a play still waiting
    // and a pending search for the menu are all dropped.
    plays.ResetAnimationFinder();
    plays.GiveUpReplay();
    GiveUpMenu();
}
