/*
 * Turns pointer events on a dialog's title bar and corner into moving and resizing. The bar passes
 * presses and drags to the canvas above it as grips of the most recent controller, and picks the
 * material of its cube from two flags, hover and drag. The corner works out a size from the
 * pointer's pixel and stores each size it sets under the dialog's name, where a later handle with
 * the same key finds it on start.
 */
#include "vrui/DialogHandles.h"

#include "core/RunState.h"
#include "vrui/Controller.h"
#include "vrui/DialogRenderer.h"
#include "vrui/PopupDialog.h"
#include "vrui/PopupDialogCanvas.h"

using namespace engine;

ENGINE_COMPONENT(PopupDialogTitle)
ENGINE_COMPONENT(ResizeHandle)

// ── The title bar ──

bool PopupDialogTitle::Handles(PointerEvent kind) const
{
    return kind == PointerEvent::Enter || kind == PointerEvent::Exit ||
           kind == PointerEvent::Down || kind == PointerEvent::Up || kind == PointerEvent::Drag;
}

Ref<Controller> PopupDialogTitle::TryGetCtrl() const
{
    auto ctrl = PopupDialogCanvas::most_recent_ctrl();
    return ctrl && ctrl->isReady() ? ctrl : Ref<Controller>();
}

void PopupDialogTitle::On(PointerEvent kind, Pointer&)
{
    auto ctrl = TryGetCtrl();
    auto canvases = object->Above<PopupDialogCanvas>();
    switch (kind) {
    case PointerEvent::Enter:
    case PointerEvent::Exit:
        has_enter = kind == PointerEvent::Enter;
        break;
    case PointerEvent::Down:
        // Set even when no ready controller or canvas is found, so the bar still shows the press.
        has_drag = true;
        if (ctrl && !canvases.empty())
            canvases.front()->GripDown(*ctrl);
        break;
    case PointerEvent::Up:
        has_drag = false;
        break;
    case PointerEvent::Drag:
        if (has_drag && ctrl && !canvases.empty())
            canvases.front()->GripDrag(*ctrl);
        // A drag changes neither flag, so the material needs no update.
        return;
    default:
        return;
    }
    UpdateMaterial();
}

Ref<MeshRenderer> PopupDialogTitle::GetCubeTitleRenderer()
{
    if (!cubeTitleRenderer) {
        // Looked up once, before the first change of material, because the default must be the one
        // the cube had originally. When nothing usable is found, nothing is cached and the next
        // call searches again.
        auto renderers = transform->Parent()->object->Below<MeshRenderer>(true);
        if (renderers.empty() || renderers.front()->materials.empty())
            return {};
        cubeTitleRenderer = renderers.front();
        defaultMaterial = cubeTitleRenderer->materials.front();
    }
    return cubeTitleRenderer;
}

void PopupDialogTitle::UpdateMaterial()
{
    auto cube = GetCubeTitleRenderer();
    if (!cube)
        return;
    // Dragging wins over hovering.
    auto shown = defaultMaterial;
    if (has_drag)
        shown = dragMaterial;
    else if (has_enter && highlightedMaterial)
        shown = highlightedMaterial;
    cube->materials.assign(1, shown);
}

// ── The corner ──

namespace {
RunState<std::map<std::string, Vector2>> saved_sizes; // by the name of the dialog
}

Ref<RectTransform> ResizeHandle::Panel() const
{
    return transform->Parent().As<RectTransform>();
}

void ResizeHandle::OnStart()
{
    auto dialogs = object->Above<PopupDialog>();
    // Must be set before SetSize, which stores under this key.
    save_size_key = dialogs.empty() ? Panel()->object->name : dialogs.front()->object->name;
    auto saved = saved_sizes->find(save_size_key);
    if (saved != saved_sizes->end())
        SetSize(saved->second);
}

void ResizeHandle::SetSize(Vector2 size)
{
    // Clamps each axis by itself: with minimums of 200, 150 x 300 becomes 200 x 300.
    size = glm::max(size, Vector2(minimumX, minimumY));
    auto panel = Panel();
    panel->SetSize(1, size.y);
    panel->SetSize(0, size.x);
    (*saved_sizes)[save_size_key] = size;
}

bool ResizeHandle::Handles(PointerEvent kind) const
{
    // Taking the press is what brings the drags here.
    return kind == PointerEvent::Down || kind == PointerEvent::BeginDrag ||
           kind == PointerEvent::Drag;
}

// The panel grows round its middle, which moves the pointer's own coordinate, too. So the hand is
// measured from the middle, and the corner follows it.
void ResizeHandle::On(PointerEvent kind, Pointer& pointer)
{
    const auto renderers = object->Above<DialogRenderer>();
    const float density = renderers.empty() ? 1 : renderers.front()->pixels_per_unit;
    const Rect area = Panel()->Area();
    const Vector2 size(area.width, area.height);
    // With density 2, a 400 x 300 panel has its lower right corner at pixel (800, 0), which gives
    // (400, -300), hence a wanted size of 400 x 300.
    const Vector2 reach = 2.0f * pointer.pixel / density - size; // a panel of that size ends there
    const Vector2 wanted(reach.x, -reach.y);
    // The offset keeps the panel from jumping when it is taken beside its exact corner: a grab 5
    // units inside the right edge yields 390 for a width of 400, so 10 is added to each later
    // drag.
    if (kind == PointerEvent::BeginDrag)
        drag_offset = size - wanted;
    else if (kind == PointerEvent::Drag)
        SetSize(wanted + drag_offset);
}
