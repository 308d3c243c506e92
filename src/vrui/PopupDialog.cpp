#include "vrui/PopupDialog.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/ui/Canvas.h"
#include "vrui/Controller.h"
#include "vrui/IModelSight.h"
#include "vrui/MessageBoxDialog.h"
#include "vrui/Pelmora.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/Sight.h"
#include "vrui/ToolFrame.h"

using namespace engine;

ENGINE_COMPONENT(PopupDialog)

namespace {

RunState<Ref<PopupDialog>> temporary;

constexpr float BEHIND_HAND = 0.02f;                  // metres from the tip, away from the head
constexpr float BEFORE_ANCHOR = 0.04f;                // metres
constexpr float TAP_MOVES = 0.005f, TAP_LASTS = 0.2f; // metres and seconds, at most
constexpr float HAND_RESTS = 0.03f;                   // metres that it moves, at most
constexpr float LOWEST = 0.65f, HIGHEST = 1.65f;      // of the middle of a dialog

void ForgetTemporary()
{
    *temporary = nullptr;
    if (auto tools = Offered<ToolFrame>())
        tools->RestoreControllersUpdate();
}

// Near the hand, turned to the head and a little to where the hand points.
void PlaceAtHand(const Controller& ctrl, Vector3 tip, float move_closer, Vector3& position,
                 Quaternion& rotation)
{
    const Vector3 from_head = ctrl.position() - Pelmora::GetHeadTransform()->Position();
    const float distance = glm::length(from_head);
    rotation = Look(0.25f * ctrl.forward() + Normalized(from_head));
    const float closer =
        std::clamp(move_closer, 0.0f, 1.0f) * (std::min(0.14f * distance, 0.0874f) + BEHIND_HAND) -
        BEHIND_HAND;
    position = tip + rotation * Vector3(0, 0, -closer);
}

// All over the panel, in its units: so close that a pole before it stands before one of them.
std::vector<Vector3> PlacesOn(const RectTransform& panel)
{
    constexpr float APART = 0.04f; // metres, at most
    const Rect area = panel.Area();
    auto spread = [&](float from, float length) {
        const int steps = 1 + int(length * panel.WorldScale().y / APART);
        std::vector<float> places;
        for (int i = 0; i <= steps; ++i)
            places.push_back(from + length * float(i) / float(steps));
        return places;
    };
    std::vector<Vector3> places;
    for (float y : spread(area.y, area.height))
        for (float x : spread(area.x, area.width))
            places.emplace_back(x, y, 0);
    return places;
}

// Into reach of hands, and as far before the anchor as it was; less the more that is tilted.
void CorrectHeight(Vector3 normal, Vector3& position)
{
    const float up = std::clamp(position.y, LOWEST, HIGHEST) - position.y;
    if (std::abs(normal.y) >= 0.99f || up == 0)
        return;
    // To the nearest point at that height in the plane that is parallel to the anchor.
    const float slope = normal.x * normal.x + normal.z * normal.z, back = -up * normal.y / slope;
    position += slope * Vector3(back * normal.x, up, back * normal.z);
}

} // namespace

Ref<PopupDialog> PopupDialog::temporary_dialog()
{
    return *temporary ? *temporary : Ref<PopupDialog>();
}

Ref<PopupDialogCanvas> PopupDialog::Canvas() const
{
    auto canvases = object->Below<PopupDialogCanvas>(true);
    if (canvases.empty())
        throw std::logic_error("the dialog " + object->name + " has no PopupDialogCanvas");
    return canvases.front();
}

void PopupDialog::ShowDialog(const DialogPlace& place, AutoClose auto_close,
                             const std::string& dlg_tool_name)
{
    if (place.ctrl || place.in_front_of)
        MovePanelToInitialPosition(place);
    if (!dlg_tool_name.empty())
        Canvas()->dialog_tool_name = dlg_tool_name;
    if (isModal ? auto_close == AutoClose::None : isMessage)
        ComeWhenMissed();
    if (!isModal)
        return;
    CloseExistingTemporaryDialog();
    closes_by_itself = auto_close != AutoClose::None;
    const bool inv = auto_close == AutoClose::Trigger;
    for (auto& ctrl : Controllers(Pelmora::GetControllers())) {
        if (!ctrl)
            continue;
        ctrl->SetControllerHints("", "", "", "", "");
        if (auto_close != AutoClose::None)
            StartTask(Ref<Component>(this),
                      FollowMenuOnController(ctrl, inv, _MenuPressed(*ctrl, inv)));
    }
    *temporary = Ref(this);
    if (auto tools = Offered<ToolFrame>())
        tools->SuspendControllersUpdate(ifModalThenHideOverlays);
}

void PopupDialog::MovePanelToInitialPosition(const DialogPlace& place)
{
    auto canvas = Canvas();
    canvas->transform->SetLocalPosition(Vector3(0)); // a hand may have carried it off
    canvas->transform->SetLocalRotation({1, 0, 0, 0});
    const Vector3 reference =
        place.ctrl ? canvas->GetGlobalPos(*place.ctrl) : place.in_front_of->Position();
    Vector3 position;
    Quaternion rotation;
    if (!place.in_front_of) {
        PlaceAtHand(*place.ctrl, reference, place.move_closer, position, rotation);
    } else {
        const Vector3 normal = place.in_front_of->Forward();
        const Vector3 anchor = place.in_front_of->Position();
        rotation = place.in_front_of->Rotation();
        position =
            reference -
            (glm::dot(normal, reference - anchor) + place.move_closer + BEFORE_ANCHOR) * normal;
        if (!place.wide_y_clip_range && !Pelmora::GetControllers().empty())
            CorrectHeight(normal, position);
    }
    transform->SetPosition(position);
    transform->SetRotation(rotation);

    auto panel = canvas->transform.As<RectTransform>();
    const float up =
        (0.5f - anchorFractionY) * panel->Area().height + anchorExtraY / panel->LocalScale().y;
    transform->SetPosition(transform->Position() + panel->VectorToWorld({0, up, 0}));
    BringIntoSight();
}

void PopupDialog::BringIntoSight()
{
    // A tilted panel's upper lines come less far before the wall than its middle moves.
    constexpr int STEPS = 8;
    const Vector3 head = Pelmora::GetHeadTransform()->Position();
    const auto panel = Canvas()->transform.As<RectTransform>();
    const std::vector<Vector3> places = PlacesOn(*panel);
    const Obstacles obstacles(this);
    float nearer = 0;
    for (int step = 0; step < STEPS && nearer < 1; ++step) {
        nearer = 1;
        for (const Vector3& place : places) {
            const Vector3 point = panel->PointToWorld(place);
            const float way = obstacles.WayIntoSight(point, head);
            if (way > 0)
                nearer = std::min(nearer, 1 - way / glm::distance(head, point));
        }
        transform->SetPosition(glm::mix(head, transform->Position(), nearer));
    }
}

// Whoever presses elsewhere and doesn't see it gets it: hands can do nothing else while a modal one
// is open, and later messages wait for the one that is left.
void PopupDialog::ComeWhenMissed()
{
    IGlobalControllerTracker& hands = Controller::GlobalTracker(Ref<Component>(this));
    hands.computePriority = [canvas = Canvas()](Controller& hand) {
        const bool known = IsInSight({.center = canvas->transform->Position()}, REACH) ||
                           canvas->IsInBoundsAndCloseEnough(hand);
        return known ? -std::numeric_limits<float>::infinity() : 0;
    };
    auto come = [dialog = Ref(this)](Controller&) {
        SceneLoader::OneShotEvent([dialog] { // when the press has reached what it was meant for
            if (dialog)
                dialog->MovePanelToInitialPosition(
                    {.in_front_of = MessageBoxDialog::BeforeHead()->transform});
        });
    };
    hands.onTriggerDown.Add(come);
    if (!isModal)
        return; // the other buttons have their work
    for (ControllerEvent* press : {&hands.onGripDown, &hands.onMenuClick, &hands.onTouchPressDown})
        press->Add(come);
}

bool PopupDialog::CloseExistingTemporaryDialog()
{
    if (temporary->Id() == 0)
        return false;
    const auto open = *temporary;
    ForgetTemporary();
    if (open)
        Destroy(open->object);
    return true;
}

void PopupDialog::DoCloseDialog()
{
    Destroy(object);
}

void PopupDialog::OnDestroyed()
{
    if (temporary->Id() == Id())
        ForgetTemporary();
}

// ── Menus that close by themselves ──

bool PopupDialog::CloseMenuBeside(Ref<SceneObject> pressed)
{
    const auto menu = temporary_dialog();
    if (!menu || !menu->closes_by_itself ||
        (pressed && pressed->transform->IsUnder(menu->transform)))
        return false;
    menu->DoCloseDialog();
    return true;
}

bool PopupDialog::_MenuPressed(Controller& ctrl, bool inv)
{
    return inv ? ctrl.triggerPressed() : ctrl.menuPressed();
}
bool PopupDialog::_TriggerPressed(Controller& ctrl, bool inv)
{
    return _MenuPressed(ctrl, !inv);
}

Task PopupDialog::FollowMenuOnController(Ref<Controller> follow_ctrl, bool inv,
                                         bool menu_initially_pressed)
{
    const auto canvas = Canvas();
    // The button that opened the menu may still be held. It clicks where it is released, unless it
    // was only tapped: the menu opens under the hand, and a tap chooses nothing.
    const Timed::Time opened = Timed::time();
    const Vector3 opened_at = follow_ctrl->position();
    bool trigger_held = _TriggerPressed(*follow_ctrl, inv); // since before: it drags something
    while (menu_initially_pressed && follow_ctrl && follow_ctrl->isReady()) {
        const bool inside = canvas->IsInBounds(*follow_ctrl);
        const float moved = glm::distance(follow_ctrl->position(), opened_at);
        if (_MenuPressed(*follow_ctrl, inv)) {
            if (inside && (moved > TAP_MOVES || Timed::time() - opened > TAP_LASTS))
                break;
        } else {
            // Before a wall it stands away from the hand that opened it.
            auto tools = Offered<ToolFrame>();
            if (!inside && moved > HAND_RESTS &&
                !(tools && tools->CtrlIsOver(*follow_ctrl, *canvas))) {
                DoCloseDialog();
                co_return;
            }
            menu_initially_pressed = false;
            break;
        }
        co_await NextFrame();
    }

    bool trigger_outside = false; // went down beside the menu
    bool was_ready = true;
    while (follow_ctrl) {
        const bool ready = follow_ctrl->isReady();
        if (ready && !was_ready) {
            menu_initially_pressed &= _MenuPressed(*follow_ctrl, inv);
            trigger_outside = _TriggerPressed(*follow_ctrl, inv);
        }
        was_ready = ready;
        trigger_held = trigger_held && _TriggerPressed(*follow_ctrl, inv);
        if (ready && _MenuPressed(*follow_ctrl, inv) != menu_initially_pressed) {
            canvas->MouseDown(*follow_ctrl);
            co_await NextFrame();
            if (follow_ctrl)
                canvas->MouseUp(*follow_ctrl);
            DoCloseDialog();
            co_return;
        }
        if (ready && !trigger_held && _TriggerPressed(*follow_ctrl, inv) != trigger_outside) {
            if (canvas->IsInBounds(*follow_ctrl)) {
                trigger_outside = false;
            } else if (trigger_outside) {
                DoCloseDialog();
                co_return;
            } else {
                trigger_outside = true;
            }
        }
        if (ready && follow_ctrl->touchpadPressed()) {
            DoCloseDialog();
            follow_ctrl->RepressButton(Controller::EControllerButton::Touchpad);
            co_return;
        }
        co_await NextFrame();
    }
}
