/*
 * Aims an arc while the trigger is held and decides at its release what follows: a move to the
 * arc's end, the way back to the warehouse, or the drag of an animated component. HandleHover
 * begins an aim with StartTeleport, HandleDrag renews the flags and the component under the arc,
 * and HandleAccept and ContinueDragAfterAccept act on them in that order. The same aiming methods
 * are offered as IOtherHandTeleports, so a user of that interface also has to call StartTeleport
 * first, or the flags of the last aim still hold.
 */
#include "navigation/T_Teleport.h"

#include "core/Offered.h"
#include "core/Options.h"
#include "core/SceneLoader.h"
#include "model/Model.h"
#include "navigation/IClickableComponents.h"
#include "navigation/ScalerRotater.h"
#include "navigation/Teleporting.h"
#include "tools/framework/GrayTool.h"
#include "tools/framework/TextOnController.h"
#include "tools/snapping/SnappingTool.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(T_Teleport)

namespace {

using Highlight = IClickableComponents::Highlight;

Teleporter& TheTeleporter()
{
    return *SceneLoader::Get<Teleporter>();
}

// As if to throw it over one's shoulder.
bool PointsUpAndBehind(Vector3 direction)
{
    // The direction has length 1, so 0.8 means steeper than about 53 degrees above the horizon.
    constexpr float STEEP = 0.8f;
    const Vector3 ahead = Pelmora::GetHeadTransform()->Forward();
    // Only the level part of the direction is compared with the head's. Straight up gives 0 and
    // counts as behind.
    return direction.y > STEEP && glm::dot(ahead, Vector3(direction.x, 0, direction.z)) <= 0;
}

} // namespace

void T_Teleport::InitializeTool()
{
    Offer<IOtherHandTeleports>(this); // its icon may never become active
}

T_Teleport::~T_Teleport()
{
    TakeBack<IOtherHandTeleports>(this);
}

// ── Hovering ──

Ref<O_Pointer> T_Teleport::GetBlinkingTeleportRing(float alpha)
{
    if (!ring) {
        ring = Instantiate(teleportRingPrefab);
        GrayTool::Prefabify(ring->object);
        for (auto& renderer : ring->object->Below<Renderer>(true)) {
            // Each renderer gets a copy of its material, since the pulse writes the colour;
            // without it the prefab's own material would change. With several renderers, the
            // colour of the last one becomes the base for all.
            renderer->materials = {renderer->materials.at(0)->Copy()};
            base_color = renderer->materials[0]->Get<Color>("_Color").value_or(Color());
        }
    }
    constexpr float SPEED = 5, DEPTH = 0.25f; // radians a second; of its brightness
    // The level swings between 0.75 and 1.25, once in about 1.26 s. The modulo keeps the angle
    // small, so that the sine stays smooth however long the program runs.
    const float level = 1 + DEPTH * std::sin(Timed::time().MultiplyModulo(SPEED, 2 * M_PI));
    const Color color{base_color.r * level, base_color.g * level, base_color.b * level,
                      base_color.a * level * alpha};
    for (auto& renderer : ring->object->Below<Renderer>(true))
        renderer->materials[0]->Set("_Color", color);
    return ring;
}

void T_Teleport::SwipeTurn(Controller& ctrl)
{
    constexpr float SWIPE = 0.88f; // of the touchpad
    constexpr int PULSE = 400;     // microseconds
    // A grip sets the place and turn of the model itself, so a swipe must not turn it at the same
    // time.
    if (!ScalerRotater::ModelIsStraightUp() || ScalerRotater::CurrentlyGripping())
        return;
    const int direction = SwipeDetection::TrackController(ctrl, SWIPE);
    const int angle = GetJoystickTurnAngleOption();
    // An option of 1 or less turns the steps off. With an option of 30, a swipe tracked as -1
    // turns by -30.
    if (direction == 0 || angle <= 1)
        return;
    TeleportingTurnInPlace::TurnModel(float(direction * angle));
    SnappingTool::ChangedTopLevelScalePositionRotation(false);
    ctrl.HapticPulse(PULSE);
}

bool T_Teleport::HoverComponent(Controller& ctrl, IClickableComponents& components,
                                const std::shared_ptr<GroupGeometry>& ggeom)
{
    const bool can_move = ggeom->gdef->animation != nullptr; // formulas only play by themselves
    components.HighlightAnimationGroup(ctrl, ggeom,
                                       can_move ? Highlight::Normal : Highlight::Refused);
    OverlayPointer(GetPos(ctrl), GetRot(ctrl),
                   can_move ? interactClosePointer : Selection::Current().cantUseToolPrefab);
    CustomHint(ctrl, can_move ? "drag animated component" : "complex animation: cannot drag");
    if (!PressDown(ctrl))
        return false;
    // The start is put off to an event, so everything is checked again there: by then the
    // controller may be gone or another tool in use. The captured pointer keeps the group alive
    // until then.
    SceneLoader::OneShotEvent([ggeom, ctrl = Ref(&ctrl)] {
        auto components = Offered<IClickableComponents>();
        if (components && ctrl && ctrl->isReady() && !CurrentlyUsingSomeTool() &&
            components->StartAnimation(false, ggeom, *ctrl))
            components->StartUsingTool(*ctrl);
    });
    // True also for a refused component: the press is used up, and HandleHover starts no teleport
    // with it.
    return true;
}

bool T_Teleport::HandleHover(Controller& ctrl)
{
    bool pressed_component = false;
    auto components = Offered<IClickableComponents>();
    const auto component = components ? components->TryFindHover(ctrl) : nullptr;
    const bool allowed = model().TeleportingAllowed();
    if (component) {
        pressed_component = HoverComponent(ctrl, *components, component);
    } else {
        if (allowed)
            SwipeTurn(ctrl);
        if (CanTeleport())
            OverlayPointer(GetPos(ctrl), GetRot(ctrl), GetBlinkingTeleportRing(1));
        // CanTeleport asks for permission and for a floor, so the second text appears when
        // teleporting is allowed but FindsFloor fails.
        CustomHint(ctrl,
                   {.hint = CanTeleport()                  ? "teleport"
                            : allowed                      ? "model is tilted, can't teleport"
                            : model().fixed_model_position ? "model locked in space, can't teleport"
                                                           : "teleport disabled",
                    .others = true});
    }
    if (!PressDown(ctrl)) {
        float sensitivity = 1;
        HandleCustomJoystick(ctrl, true, sensitivity);
        return false;
    }
    // The press needs permission but no floor, so even from a tilted model one can aim up and
    // behind to go back.
    if (pressed_component || !allowed)
        return false;
    StartTeleport(ctrl);
    return true;
}

// ── Aiming ──

bool T_Teleport::CanTeleport() const
{
    return model().TeleportingAllowed() && TheTeleporter().FindsFloor();
}

// Clears what the last aim left, so that a release before the first HandleTeleport leads nowhere.
void T_Teleport::StartTeleport(Controller&)
{
    back_to_warehouse = beam_enabled = false;
    pointing_to_anim_ggeom = nullptr;
}

bool T_Teleport::HandleTeleport(Controller& follow_ctrl)
{
    Teleporter::TeleportAnim no_components;
    return HandleTeleport(follow_ctrl, no_components);
}

bool T_Teleport::HandleTeleport(Controller& follow_ctrl, Teleporter::TeleportAnim& anim)
{
    if (!model().TeleportingAllowed())
        return false;
    Teleporter& teleporter = TheTeleporter();
    // Judged anew in each call, so the hand can swing behind and come back within one aim.
    back_to_warehouse =
        PointsUpAndBehind(Normalized(teleporter.BeamOriginAndDirection(follow_ctrl).direction));
    if (back_to_warehouse) {
        teleporter.CancelArc();
        beam_enabled = false;
        return true;
    }
    // TeleportDown begins an arc: at the first call of an aim, and again when the hand returns
    // from behind, as CancelArc ended the arc before.
    if (!beam_enabled)
        teleporter.TeleportDown();
    beam_enabled = true;
    teleporter.TeleportDrag(follow_ctrl, anim);
    return true;
}

void T_Teleport::AcceptTeleport()
{
    // The way back needs no destination. An arc moves the person only if TeleportUp returns one;
    // otherwise the release does nothing.
    if (back_to_warehouse)
        std::make_shared<TeleportingBackToWarehouse>()->Start();
    else if (beam_enabled)
        if (const auto destination = TheTeleporter().TeleportUp())
            StartTeleportingTo(*destination);
}

void T_Teleport::CancelTeleport()
{
    TheTeleporter().CancelArc();
}

void T_Teleport::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    OtherHandStays();
    Teleporter::TeleportAnim anim{.check_anim_ggeom = true};
    // False means that teleporting was forbidden during the drag, which ends the whole drag and
    // not just the arc.
    if (!HandleTeleport(follow_ctrl, anim)) {
        Cancel();
        return;
    }
    CustomHint(follow_ctrl, "");
    pointing_to_anim_ggeom = anim.anim_ggeom;
    if (pointing_to_anim_ggeom)
        Offered<IClickableComponents>()->HighlightAnimationGroup(
            follow_ctrl, pointing_to_anim_ggeom,
            IsClickable(*pointing_to_anim_ggeom) ? Highlight::Normal : Highlight::Refused);
}

// CancelTeleport ends the arc but leaves pointing_to_anim_ggeom set, because
// ContinueDragAfterAccept still needs it to start the component.
void T_Teleport::HandleAccept()
{
    if (pointing_to_anim_ggeom)
        CancelTeleport(); // the release belongs to the component
    else
        AcceptTeleport();
}

bool T_Teleport::ContinueDragAfterAccept(Controller& follow_ctrl, Ref<Controller>)
{
    // Taken out and cleared in one step, so the component can't be started a second time by a
    // later release.
    const auto ggeom = std::exchange(pointing_to_anim_ggeom, nullptr);
    auto components = Offered<IClickableComponents>();
    if (ggeom && components && components->StartAnimation(true, ggeom, follow_ctrl))
        components->StartUsingTool(follow_ctrl);
    return false;
}

void T_Teleport::HandleCancel()
{
    pointing_to_anim_ggeom = nullptr;
    CancelTeleport();
}

void T_Teleport::DeactivateLocalSelection()
{
    pointing_to_anim_ggeom = nullptr;
}

// ── The toolbox, and other users ──

void T_Teleport::HandleClickToolBoxButton()
{
    if (auto components = Offered<IClickableComponents>())
        components->ResetAnimationFinder();
}

void T_Teleport::SerializeExtraOverlays(ISerialization& ser)
{
    if (auto reticle = TheTeleporter().GetCurrentOverlay())
        reticle->SerializeOverlayWithId(ser);
}

void T_Teleport::PrepareMenuOptions(const AddGrayedToolDelegate& add_tool)
{
    auto settings = Instantiate(configurationPrefab, transform->Parent());
    settings->executeCmd = [](Controller& ctrl) { ShowSettingsDialog(ctrl); };
    // Measured from the parent that both share, not from this tool's own icon.
    settings->transform->SetLocalPosition({-0.25f, -0.13f, 0});
    add_tool(settings, {});
}
