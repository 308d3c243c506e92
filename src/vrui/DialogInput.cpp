#include "vrui/DialogInput.h"

#include "core/RunState.h"
#include "engine/gpu/Window.h"

using namespace engine;

ENGINE_COMPONENT(DialogInputModule)
ENGINE_COMPONENT(PopupDialogInputModule)
ENGINE_COMPONENT(PopupVRInputModule)

namespace {

RunState<std::vector<Ref<DialogInputModule>>> running; // the latest last
constexpr float WHEEL_LINE = 40;                       // units of a scroll view

Ref<SceneObject> ParentOf(Ref<SceneObject> child)
{
    auto parent = child->transform->Parent();
    return parent ? parent->object : Ref<SceneObject>();
}

Hit TopmostAt(Vector2 pixel, const Camera& camera)
{
    Hit best;
    for (auto& canvas : FindAll<Canvas>()) {
        if (canvas->mode != CanvasMode::World)
            continue;
        for (auto& graphic : canvas->Graphics()) {
            if (!graphic->raycast_target || !graphic->Contains(pixel, camera) ||
                !graphic->Accepts(pixel, camera))
                continue;
            const std::tuple key(canvas->sorting_layer, canvas->sorting_order, graphic->Depth());
            if (best.object &&
                key <= std::tuple(best.sorting_layer, best.sorting_order, best.depth))
                continue;
            best.object = graphic->object;
            best.canvas = canvas;
            std::tie(best.sorting_layer, best.sorting_order, best.depth) = key;
        }
    }
    best.pixel = pixel;
    return best;
}

} // namespace

std::vector<Ref<SceneObject>> MoveHover(Pointer& pointer, Ref<SceneObject> target,
                                        Ref<SceneObject> root,
                                        const std::function<bool(Ref<SceneObject>)>& held_by_other)
{
    auto is_free = [&](Ref<SceneObject> object) {
        return object && !(held_by_other && held_by_other(object));
    };
    auto& hovered = pointer.hovered; // outermost first
    while (!hovered.empty()) {
        const auto innermost = hovered.back();
        if (innermost && target && target->transform->IsUnder(innermost->transform))
            break;
        hovered.pop_back();
        if (is_free(innermost))
            Send(innermost, PointerEvent::Exit, pointer);
    }
    pointer.entered = target;
    std::vector<Ref<SceneObject>> entering, noticed;
    const auto outside = hovered.empty() ? root : hovered.back();
    for (auto at = target; at && at != outside; at = ParentOf(at))
        entering.push_back(at);
    for (auto at = entering.rbegin(); at != entering.rend() && *at; ++at) {
        if (is_free(*at) && Send(*at, PointerEvent::Enter, pointer) && *at)
            noticed.push_back(*at);
        hovered.push_back(*at);
    }
    return noticed;
}

// --- Modules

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

// --- The mouse

void PopupVRInputModule::OnDisabled()
{
    DialogInputModule::OnDisabled();
    Select({});
}

void PopupVRInputModule::OnFrame()
{
    if (auto selected = Selected())
        Send(selected, PointerEvent::UpdateSelected, mouse);
    const auto camera = Camera::Main();
    if (!enableRealMouseWhenGameObjectAlive || !camera)
        return;
    const std::vector<WindowInput> inputs(Window::Inputs().begin(), Window::Inputs().end());
    for (const WindowInput& input : inputs) {
        if (input.kind == WindowInput::KeyDown || input.kind == WindowInput::KeyUp)
            continue;
        MoveTo({input.pixel.x, float(camera->PixelHeight()) - input.pixel.y});
        if (input.kind == WindowInput::Wheel) {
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
    if (mouse.dragged)
        Send(mouse.dragged, PointerEvent::Drag, mouse);
    else if (mouse.hit.object != mouse.entered)
        MoveHover(mouse, mouse.hit.object, {});
}

void PopupVRInputModule::Press()
{
    dragging = bool(mouse.hit.object);
    mouse.press_pixel = mouse.pixel;
    mouse.press_hit = mouse.hit;
    mouse.pressed = SendUp(mouse.hit.object, PointerEvent::Down, mouse);
    mouse.dragged = SendUp(mouse.hit.object, PointerEvent::BeginDrag, mouse);
}

void PopupVRInputModule::Release()
{
    dragging = false;
    const auto pressed = std::exchange(mouse.pressed, nullptr);
    const auto dragged = std::exchange(mouse.dragged, nullptr);
    if (pressed)
        Send(pressed, PointerEvent::Up, mouse);
    if (pressed && HandlerAbove(mouse.hit.object, PointerEvent::Click) == pressed)
        Send(pressed, PointerEvent::Click, mouse);
    if (dragged) {
        SendUp(mouse.hit.object, PointerEvent::Drop, mouse);
        Send(dragged, PointerEvent::EndDrag, mouse);
    }
}
