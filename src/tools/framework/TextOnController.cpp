/*
 * Shows texts on a part at each controller and passes the thumb's movement as a wheel to the
 * handler that came with the text. Several usages can hold a text at once: the highest active one
 * shows, and when it goes, the next lower one returns. The first text creates the parts and
 * registers the update of each frame; when the last one goes, both are removed. The swipe
 * detection at the end shares nothing with the texts and keeps its own state for each hand.
 */
#include "tools/framework/TextOnController.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/frame/Frame.h"
#include "engine/platform/Numbers.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/Dialog.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(TextOnController)

namespace {

struct State {
    bool scroll_wheels_active = false;
};
RunState<State> wheels;

constexpr float JOYSTICK_SPEED = 2.4f; // wheel units a second with the stick pushed fully

// Beside the device, where its body leaves room; other devices: as the template stands.
void PlaceAt(const Controller& ctrl, Transform& part)
{
    const bool left = ctrl.index() == 0;
    switch (ctrl.controllerModel()) {
    case ControllerModel::OculusTouch:
    case ControllerModel::Other:
        part.SetLocalPosition({left ? -0.0439f : 0.0439f, 0.0084f, -0.02f});
        break;
    case ControllerModel::PicoNeo3: {
        // Here the left part goes towards positive x, the other way round than in the case above.
        const float side = left ? 1.0f : -1.0f;
        part.SetLocalPosition({side * 0.0312f, 0.0257f, 0.0144f});
        part.SetLocalRotation(Euler({-93.258f, side * 4.33f, -90}));
        break;
    }
    default:
        break;
    }
}

// Long texts get smaller letters. What has no room even so ends in dots. The panel grows with them.
void Fit(RectTransform& panel, Text& text)
{
    constexpr int LARGEST = 34, SMALLEST = 28;
    constexpr Vector2 AROUND{21, 13}; // canvas units, at each side: a little more than the text's
    // The panel's parent must be a RectTransform, as its area sets the limit. A canvas of 300 by
    // 100 leaves room for 258 by 74.
    const Rect canvas = panel.Parent().As<RectTransform>()->Area();
    const Vector2 room = Vector2(canvas.width, canvas.height) - 2.0f * AROUND;
    text.style.dots = true;
    text.style.size = LARGEST;
    Vector2 size = Measure(text.text, text.style, room.x);
    // A text that is too high at 34 is measured again at 32, 30 and 28. There the loop ends even
    // if it is still too high, and the minimum below holds the panel within the room.
    for (; size.y > room.y && text.style.size > SMALLEST;
         size = Measure(text.text, text.style, room.x))
        text.style.size -= 2;
    size = glm::min(glm::ceil(size), room);
    panel.SetSize(0, size.x + 2 * AROUND.x);
    panel.SetSize(1, size.y + 2 * AROUND.y);
}

bool TakePrefix(std::string& text, std::string_view prefix)
{
    if (!text.starts_with(prefix))
        return false;
    text.erase(0, prefix.size());
    return true;
}

// Tools name the sizes of words as for letters some 85 units high.
std::string WithOurSizes(const std::string& rich_text)
{
    constexpr std::string_view TAG = "<size=";
    constexpr float OURS = 0.4f;
    std::string fitted;
    size_t from = 0;
    // Each round copies up to and including the tag, then the new number; `from` stays at the
    // closing bracket, which the next copy takes along. So "<size=100>Hi" becomes "<size=40>Hi".
    // What ParseInt refuses is copied as it stands, and without a closing bracket the rest of the
    // text counts as the size.
    for (size_t at = 0; (at = rich_text.find(TAG, at)) != rich_text.npos; from = at) {
        at += TAG.size();
        const size_t end = std::min(rich_text.find('>', at), rich_text.size());
        fitted += rich_text.substr(from, at - from);
        const auto size = ParseInt(rich_text.substr(at, end - at));
        fitted +=
            size ? NumberText(ToInt(double(float(*size) * OURS))) : rich_text.substr(at, end - at);
        at = end;
    }
    return fitted + rich_text.substr(from);
}

} // namespace

bool TextOnController::scroll_wheels_active()
{
    return wheels->scroll_wheels_active;
}

void TextOnController::OnCreated()
{
    Offer<TextOnController>(this);
}
void TextOnController::OnStart()
{
    // A text that was set before this call has made the panel visible already, and it must stay
    // so.
    if (!shown)
        object->SetActive(false);
}
void TextOnController::OnDestroyed()
{
    TakeBack<TextOnController>(this);
    // The flag lives outside the component and would otherwise go on answering true after it has
    // gone.
    wheels->scroll_wheels_active = false;
}

// ── The texts ──

void TextOnController::SetText(Usage usage, std::optional<std::string> rich_text,
                               ScrollWheelMoved moved, float temporary_delay)
{
    // This comes before Show, which needs the parts at the controllers.
    if (!shown)
        _Activate();
    // A higher usage takes over, and its handler starts with fresh wheel positions. A lower one is
    // only stored, and appears when those above it have gone.
    if (usage > active_usage) {
        active_usage = usage;
        wheel_position_y.clear();
    }
    wheel_usages[usage] = {true, std::move(rich_text), std::move(moved)};
    if (usage == active_usage)
        Show(wheel_usages[usage]);
    if (usage == Temporary) {
        // The end lies a little before the wait is over, so that a notice's own wait passes the
        // test in TemporaryEnd. With 2 seconds it is set to 1.9. If a second such notice comes
        // after 1 second, the end moves to 2.9: the first wait wakes at 2 and does nothing, the
        // second removes the text at 3.
        temporary_end = Timed::time() + 0.95 * temporary_delay;
        // Ref and delay are parameters, not captures, so they live in the coroutine while it
        // waits. The component may have gone by then, hence the test.
        SceneLoader::StartCustomCoroutine([](Ref<TextOnController> texts, float delay) -> Task {
            co_await Seconds(delay);
            if (texts)
                texts->TemporaryEnd();
        }(this, temporary_delay));
    } else if (active_usage == Temporary) {
        Deactivate(Temporary); // any other text takes the place of a notice
    }
}

// A usage without a text can still own the wheel: the old letters stay as they are, but the parts
// at the controllers are hidden.
void TextOnController::Show(const WheelUsage& usage)
{
    if (usage.text)
        if (auto texts = object->Below<Text>(true); !texts.empty()) {
            std::string text = *usage.text;
            const std::pair before{texts[0]->text, texts[0]->style.align};
            // TakePrefix also cuts the mark off, so this must come before the text is used below.
            texts[0]->style.align = TakePrefix(text, "<left!>")    ? Align::MiddleLeft
                                    : TakePrefix(text, "<right!>") ? Align::MiddleRight
                                                                   : Align::MiddleCenter;
            texts[0]->text = WithOurSizes(text);
            Fit(*panel, *texts[0]);
            const bool changed = before != std::pair{texts[0]->text, texts[0]->style.align};
            if (auto dialog = object->Get<Dialog>(); dialog && changed) // grips say it each frame
                dialog->ScheduleRendering();
        }
    wheels->scroll_wheels_active = bool(usage.moved);
    for (auto& ctrl : Pelmora::GetControllers()) {
        ExtraInstance& part = ctrl->GetAdditionalData(instances);
        part.with_text = usage.text.has_value();
        part.UpdateActive(*ctrl);
        ctrl->SetScrollWheel(bool(usage.moved));
    }
}

void TextOnController::TemporaryEnd()
{
    if (!wheel_usages[Temporary].active)
        return;
    // A newer notice has started a wait of its own.
    if (Timed::time() >= temporary_end)
        Deactivate(Temporary);
}

void TextOnController::Deactivate(Usage usage)
{
    if (!shown)
        return;
    wheel_usages[usage] = {};
    // Steps down past empty usages to the next active one. If a higher usage than the removed one
    // is showing, the loop ends at once and that one is shown again.
    while (active_usage >= 0 && !wheel_usages[size_t(active_usage)].active) {
        wheel_position_y.clear();
        --active_usage;
    }
    if (active_usage < 0)
        _Deactivate();
    else
        Show(wheel_usages[size_t(active_usage)]);
}

// ── The parts at the controllers ──

void TextOnController::ExtraInstance::UpdateActive(const Controller& ctrl) const
{
    const bool active = with_text && ctrl.isTrackingWithSomeConfidence();
    if (go && go->ActiveSelf() != active)
        go->SetActive(active);
}

void TextOnController::_Activate()
{
    // Set before the object becomes active, because OnStart hides it while this is false.
    shown = true;
    for (auto& ctrl : Pelmora::GetControllers()) {
        auto part = Instantiate(extraControllerPart, ctrl->transform);
        PlaceAt(*ctrl, *part->transform);
        ctrl->GetAdditionalData(instances).go = part;
    }
    object->SetActive(true);
    SceneLoader::Get<ToolSelectionUI>()->SetUpdateEvent(
        UpdateEventNum::TEXTONCTRL, [texts = Ref<TextOnController>(this)](const Controllers& all) {
            texts->TrackTouchpadPosition(all);
        });
}
void TextOnController::_Deactivate()
{
    shown = false;
    for (ExtraInstance& part : instances)
        if (part.go)
            Destroy(part.go);
    instances.clear();
    object->SetActive(false);
    for (auto& ctrl : Pelmora::GetControllers())
        ctrl->SetScrollWheel(false);
    wheels->scroll_wheels_active = false;
    SceneLoader::Get<ToolSelectionUI>()->SetUpdateEvent(UpdateEventNum::TEXTONCTRL, {});
}

// ── The wheel ──

bool TextOnController::ExtraStatus::IsVerticalOnly() const
{
    // A call in frame 100 holds in frames 100 to 102 and ends with 103, so whoever wants it must
    // renew it. Zero means that it was never set.
    return vertical_only != 0 && uint64_t(Frame::Number()) - vertical_only < 3;
}
void TextOnController::SetVerticalOnly(const Controller& ctrl)
{
    ctrl.GetAdditionalData(extra_statuses).vertical_only = uint64_t(Frame::Number());
}

bool TextOnController::ScrollWheelEnabled() const
{
    // Counts usages that a higher one covers, too, whereas scroll_wheels_active tells only of the
    // one that shows.
    return std::any_of(wheel_usages.begin(), wheel_usages.end(),
                       [](const WheelUsage& usage) { return bool(usage.moved); });
}

void TextOnController::TrackTouchpadPosition(const Controllers&)
{
    // All of them: a part must hide when its hand is lost.
    for (auto& ctrl : Pelmora::GetControllers()) {
        ctrl->GetAdditionalData(instances).UpdateActive(*ctrl);
        TrackTouchpadPositionFor(*ctrl, {});
        if (!shown)
            return; // the handler has taken the text away
    }
}

void TextOnController::TrackDefaultTouchpadPositionFor(Controller& controller,
                                                       const ScrollWheelMoved& moved)
{
    if (!scroll_wheels_active())
        TrackTouchpadPositionFor(controller, moved);
}

void TextOnController::TrackTouchpadPositionFor(Controller& controller,
                                                const ScrollWheelMoved& moved_override)
{
    WheelPositionY& at = controller.GetAdditionalData(wheel_position_y);
    WheelPositionY wp = at; // a handler may set another text, which drops these
    const Vector2 thumb = controller.touchpadPosition();
    const bool vertical = controller.GetAdditionalData(extra_statuses).IsVerticalOnly();
    const float along = vertical ? thumb.y : thumb.x + thumb.y; // a diagonal wheel
    const bool touched = controller.touchpadTouched();

    bool unheard = true;
    // Taken out in each frame and put back only while the thumb rests without pressing. A new
    // touch therefore has nothing to compare with, and the wheel doesn't jump to where the thumb
    // lands.
    const std::optional<float> previous = std::exchange(wp.prev_touchpad_y, {});
    if (controller.isReady() && touched && !controller.touchpadPressed()) {
        wp.prev_touchpad_y = along;
        if (previous) {
            // A thumb that moves from 0.2 to 0.35 adds 0.15 to the sum.
            wp.scroll_y += along - *previous;
            unheard = !SendMovedEvent(controller, wp, moved_override);
        }
    }
    // Without a touch, a position off the centre is that of a stick, and its push acts as a speed:
    // pushed fully along y, it adds 0.024 in a frame of 0.01 seconds. Pushes shorter than 0.001
    // count as rest.
    if (controller.isReady() && !touched && glm::dot(thumb, thumb) >= 1e-6f) {
        wp.scroll_y += Frame::Delta() * along * JOYSTICK_SPEED;
        if (!SendMovedEvent(controller, wp, moved_override))
            wp.scroll_y = 0;
    } else if (unheard) {
        // Reached without a handler, and also in the first frame of a touch, while pressed and at
        // rest, so each touch sums up from zero.
        wp.scroll_y = 0;
    }
    // If a handler has dropped the positions, the list is too short now: the old sum is not
    // written back, and the reference `at` must not be used any more.
    if (size_t(controller.index()) < wheel_position_y.size())
        wheel_position_y[size_t(controller.index())] = wp;
}

bool TextOnController::SendMovedEvent(Controller& controller, WheelPositionY& wp,
                                      const ScrollWheelMoved& moved_override)
{
    // A copy, because the handler may set or remove a text and so replace the stored function
    // while it runs.
    ScrollWheelMoved handler = moved_override;
    if (!handler && active_usage >= 0)
        handler = wheel_usages[size_t(active_usage)].moved;
    if (!handler)
        return false;
    handler(controller, wp.scroll_y,
            controller.touchpadTouched() ? 0 : controller.touchpadPosition().y);
    return true;
}

// ── Swipes ──

namespace {

struct Swipe {
    std::optional<Vector2> prev_pos;
    float x_org = 0;             // where the swipe began
    float turning_triggered = 0; // sign of the flick in progress
};
RunState<std::deque<Swipe>> swipes;

int TouchpadSwipe(const Controller& ctrl, float size)
{
    Swipe& r = ctrl.GetAdditionalData(*swipes);
    if (!ctrl.touchpadTouched()) {
        r.prev_pos.reset();
        return 0;
    }
    const Vector2 p = ctrl.touchpadPosition();
    const auto previous = std::exchange(r.prev_pos, p);
    if (!previous) {
        r.x_org = p.x;
        return 0;
    }
    const Vector2 moved = glm::abs(p - *previous);
    // Movement steeper than one in four drags the origin along, so scrolling up or down doesn't
    // end as a swipe. Moving by 0.01 across and 0.05 up lets the origin follow by up to 0.19;
    // moving by 0.1 across and 0.01 up leaves it where it is.
    if (const float upright = 4 * moved.y - moved.x; upright > 0)
        r.x_org += std::clamp(p.x - r.x_org, -upright, upright);
    if (std::abs(r.x_org - p.x) <= size)
        return 0;
    const int side = p.x > r.x_org ? 1 : -1;
    // Drops the state of both kinds for all hands, and `r` with it, so the side is worked out
    // before. A finger that stays down starts a new swipe from its next position, so one long
    // movement can give several.
    swipes->clear();
    return side;
}

int JoystickFlick(const Controller& ctrl)
{
    constexpr float BACK = 0.35f, PUSHED = 0.81f;
    Swipe& r = ctrl.GetAdditionalData(*swipes);
    if (ctrl.touchpadTouched())
        return 0;
    const float x = ctrl.touchpadPosition().x;
    if (r.turning_triggered != 0) {
        // A flick counts once until the stick comes back. At 0.9 it gives 1; at 0.5 it is still
        // held; at 0.3 it is released. Thrown straight over to -0.9, it is released in one frame
        // and gives -1 in the next.
        if (r.turning_triggered * x < BACK)
            r.turning_triggered = 0;
        return 0;
    }
    if (std::abs(x) <= PUSHED)
        return 0;
    r.turning_triggered = x > 0 ? 1.0f : -1.0f;
    return int(r.turning_triggered);
}

} // namespace

int SwipeDetection::TrackController(const Controller& ctrl, float touchpad_size_before_activation)
{
    const int swipe = TouchpadSwipe(ctrl, touchpad_size_before_activation);
    // 1 is towards positive x, -1 towards negative x, 0 is nothing. In a frame with a swipe the
    // stick isn't asked.
    return swipe != 0 ? swipe : JoystickFlick(ctrl);
}
void SwipeDetection::DeactivateOverlays()
{
    // A stick that is still pushed over counts as a new flick after this.
    swipes->clear();
}
