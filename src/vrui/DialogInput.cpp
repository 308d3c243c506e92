/*
 * Feeds the desktop's mouse and keyboard to world-space dialogs, and keeps the list of running
 * input modules. Each frame, window inputs are handled in order: keys go to the keypad of the
 * focused field, while mouse input first moves the pointer, which finds the topmost hit, and then
 * scrolls, presses or releases there. One Pointer carries the hit, the hovered chain and the
 * pressed and dragged objects from one input to the next. MoveHover works on whatever pointer it
 * is given and so can serve others.
 */
#include "vrui/DialogInput.h"

#include "core/Offered.h"
#include "core/RunState.h"
#include "engine/gpu/Window.h"
#include "engine/ui/Controls.h"
#include "vrui/KeyboardManager.h"
#include "vrui/PopupDialog.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/UserSide.h"

using namespace engine;

ENGINE_COMPONENT(DialogInputModule)
ENGINE_COMPONENT(PopupDialogInputModule)
ENGINE_COMPONENT(PopupVRInputModule)

namespace {

// Disabling a module removes it wherever it stands, so Current() falls back to the one enabled
// before it.
RunState<std::vector<Ref<DialogInputModule>>> running; // the latest last
constexpr float WHEEL_LINE = 40;                       // units of a scroll view

Ref<SceneObject> ParentOf(Ref<SceneObject> child)
{
    auto parent = child->transform->Parent();
    return parent ? parent->object : Ref<SceneObject>();
}

// The point is in the panel's own coordinates; its edges count as inside.
bool Holds(const Transform& panel, Vector2 point)
{
    const Rect area = dynamic_cast<const RectTransform&>(panel).Area();
    return point.x >= area.x && point.y >= area.y && point.x <= area.x + area.width &&
           point.y <= area.y + area.height;
}

// On the dialog that the eye meets first.
Hit TopmostAt(Vector2 pixel, const Camera& camera)
{
    Hit best;
    // The greatest rank wins. Distance is negated so that nearer is greater: -2 beats -3. Layer,
    // order and depth only decide between hits at equal distance, such as graphics of one canvas.
    auto offer = [&](const Hit& hit) {
        auto rank = [](const Hit& one) {
            return std::tuple(-one.distance, one.sorting_layer, one.sorting_order, one.depth);
        };
        if (!best.object || rank(hit) > rank(best))
            best = hit;
    };
    for (auto& canvas : FindAll<Canvas>()) {
        const auto panel = canvas->Root()->transform;
        const auto place = PixelToLocal(pixel, camera, *panel);
        if (canvas->mode != CanvasMode::World || !place)
            continue;
        const Vector3 point = panel->PointToWorld(Vector3(*place, 0));
        Hit hit{.canvas = canvas,
                .distance = glm::distance(camera.transform->Position(), point),
                .sorting_layer = canvas->sorting_layer,
                .sorting_order = canvas->sorting_order};
        // Between its buttons, too, a dialog covers those of others.
        if (canvas->object->Get<PopupDialogCanvas>() && Holds(*panel, *place)) {
            // The canvas object itself becomes the target, so the gaps count as a hit although no
            // graphic lies there.
            hit.object = canvas->object;
            offer(hit);
        }
        for (auto& graphic : canvas->Graphics())
            if (graphic->raycast_target && graphic->Contains(pixel, camera) &&
                graphic->Accepts(pixel, camera)) {
                hit.object = graphic->object;
                hit.depth = graphic->Depth();
                offer(hit);
            }
    }
    // Set even without a hit, so the result carries the pixel but no object.
    best.pixel = pixel;
    return best;
}

} // namespace

// Keeps the part of the hovered chain that also holds the target. With panel, row and icon hovered
// and a target in another row of that panel, icon and row are left, the panel stays without any
// event, and the new row is entered before its child.
std::vector<Ref<SceneObject>> MoveHover(Pointer& pointer, Ref<SceneObject> target,
                                        Ref<SceneObject> root,
                                        const std::function<bool(Ref<SceneObject>)>& held_by_other)
{
    auto is_free = [&](Ref<SceneObject> object) {
        return object && !(held_by_other && held_by_other(object));
    };
    auto& hovered = pointer.hovered; // outermost first
    // Destroyed objects are dropped here as well, without an event.
    while (!hovered.empty()) {
        const auto innermost = hovered.back();
        if (innermost && target && target->transform->IsUnder(innermost->transform))
            break;
        hovered.pop_back();
        if (is_free(innermost))
            Send(innermost, PointerEvent::Exit, pointer);
    }
    pointer.entered = target;
    // The whole way up is collected before the first event, as handlers may change the scene.
    std::vector<Ref<SceneObject>> entering, noticed;
    const auto outside = hovered.empty() ? root : hovered.back();
    for (auto at = target; at && at != outside; at = ParentOf(at))
        entering.push_back(at);
    // Ends at an object that has been destroyed by a handler of an earlier one.
    for (auto at = entering.rbegin(); at != entering.rend() && *at; ++at) {
        // The object is checked again after the event, since its own handler may destroy it.
        if (is_free(*at) && Send(*at, PointerEvent::Enter, pointer) && *at)
            noticed.push_back(*at);
        // Recorded even when another pointer holds it, so that this chain has no gaps.
        hovered.push_back(*at);
    }
    return noticed;
}

// ── Modules ──

Ref<DialogInputModule> DialogInputModule::Current()
{
    return running->empty() ? Ref<DialogInputModule>() : running->back();
}
void DialogInputModule::OnEnabled()
{
    running->push_back(Ref(this));
}
void DialogInputModule::OnDisabled()
{
    std::erase(*running, Ref(this));
}

// ── The mouse ──

void PopupVRInputModule::OnDisabled()
{
    DialogInputModule::OnDisabled();
    // Without this module no more UpdateSelected events come from here, so the selection is
    // dropped too.
    Select({});
}

void PopupVRInputModule::OnFrame()
{
    // Comes before the checks below, so the selected object gets its update even while the mouse
    // is off.
    if (auto selected = Selected())
        Send(selected, PointerEvent::UpdateSelected, mouse);
    // MoveTo dereferences the main camera, so without one no input is handled.
    const auto camera = Camera::Main();
    if (!enableRealMouseWhenGameObjectAlive || !camera)
        return;
    // A copy, so that handlers run from the loop can't disturb the iteration.
    const std::vector<WindowInput> inputs(Window::Inputs().begin(), Window::Inputs().end());
    for (const WindowInput& input : inputs) {
        if (input.kind == WindowInput::KeyUp && input.key == "escape") { // goes down many times
            Escape();
            continue;
        }
        if (input.kind == WindowInput::KeyDown || input.kind == WindowInput::KeyUp ||
            input.kind == WindowInput::Typed) {
            if (auto keypad = Keypad())
                keypad->TypeOnDesk(input);
            continue;
        }
        // Turns y from counting downwards to counting upwards: at a height of 1080, 100 becomes
        // 980.
        MoveTo({input.pixel.x, float(camera->PixelHeight()) - input.pixel.y});
        if (input.kind == WindowInput::Wheel) {
            // One line of delta.y = 1 gives a scroll of -40.
            mouse.scroll = Vector2(input.delta.x, -input.delta.y) * WHEEL_LINE;
            SendUp(mouse.hit.object, PointerEvent::Scroll, mouse);
        } else if (input.button == 0 && input.kind == WindowInput::MouseDown) {
            Press();
        } else if (input.button == 0 && input.kind == WindowInput::MouseUp) {
            Release();
        }
    }
}

void PopupVRInputModule::MoveTo(Vector2 pixel)
{
    mouse.pixel = pixel;
    mouse.hit = TopmostAt(pixel, *Camera::Main());
    // During a drag the hover chain stays as it is; it catches up with the first move after the
    // release.
    if (mouse.dragged)
        Send(mouse.dragged, PointerEvent::Drag, mouse);
    else if (mouse.hit.object != mouse.entered)
        MoveHover(mouse, mouse.hit.object, {});
}

void PopupVRInputModule::Press()
{
    // Counted before any early return, so presses that only close a menu or hit nothing count too.
    ++presses;
    dragging = bool(mouse.hit.object);
    // A press that closes a menu is used up by it: nothing is pressed or dragged.
    if (PopupDialog::CloseMenuBeside(mouse.hit.object))
        return;
    if (!mouse.hit.object)
        Select({}); // the keys move the view again
    else if (auto keypads = mouse.hit.object->Above<KeyboardManager>();
             !keypads.empty() && keypads.front()->SendKeyPressFrom(mouse.hit.object))
        return;
    mouse.press_pixel = mouse.pixel;
    mouse.press_hit = mouse.hit;
    mouse.pressed = SendUp(mouse.hit.object, PointerEvent::Down, mouse);
    mouse.dragged = SendUp(mouse.hit.object, PointerEvent::BeginDrag, mouse);
}

Ref<KeyboardManager> PopupVRInputModule::Keypad() const
{
    // The selected object must be active, be an input field with the focus and lie below a
    // keyboard manager; otherwise typed keys go nowhere.
    const auto selected = Selected();
    const auto field =
        selected && selected->Active() ? selected->Get<InputField>() : Ref<InputField>();
    if (!field || !field->Focused())
        return {};
    const auto keypads = selected->Above<KeyboardManager>();
    return keypads.empty() ? Ref<KeyboardManager>() : keypads.front();
}

void PopupVRInputModule::Release()
{
    dragging = false;
    // Both are cleared before any event goes out, so a handler never finds a press that is already
    // over.
    const auto pressed = std::exchange(mouse.pressed, nullptr);
    const auto dragged = std::exchange(mouse.dragged, nullptr);
    if (pressed)
        Send(pressed, PointerEvent::Up, mouse);
    // A click needs the release to be over the object that took the press; moving off it first
    // cancels the click.
    if (pressed && HandlerAbove(mouse.hit.object, PointerEvent::Click) == pressed)
        Send(pressed, PointerEvent::Click, mouse);
    if (dragged) {
        SendUp(mouse.hit.object, PointerEvent::Drop, mouse);
        Send(dragged, PointerEvent::EndDrag, mouse);
    }
}

void PopupVRInputModule::Escape()
{
    Select({}); // the keys move the view again
    if (PopupDialog::CloseMenuBeside({}))
        return;
    // The emptiness check must come before the maximum, which is undefined for an empty range.
    const auto dialogs = FindAll<PopupDialog>();
    if (dialogs.empty()) {
        if (auto upper = Offered<IConnectionDialogs>())
            upper->OpenFirstScreen();
        return;
    }
    // The highest id counts as the latest dialog.
    const auto latest = std::ranges::max(dialogs, {}, [](const auto& one) { return one.Id(); });
    // The names form the outer loop, so a "Cancel" anywhere in the dialog beats a "Close" or "OK"
    // found earlier. Without such a button nothing happens.
    for (const char* way_out : {"Cancel", "Close", "OK"}) // a keypad's "OK" would take the number
        for (auto& button : latest->object->Below<Button>())
            if (button->object->name == way_out) {
                Send(button->object, PointerEvent::Click, mouse);
                return;
            }
}
