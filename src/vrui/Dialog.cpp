/*
 * Draws a dialog's canvases into textures on request and redraws them when a texture is lost. A
 * request moves the schedule from Waiting to PendingRender and leaves a handler that draws after
 * the controllers' update, so several requests in one frame cost one drawing. Each drawing also
 * starts the watch over its textures anew.
 */
#include "vrui/Dialog.h"

#include "core/RunState.h"
#include "engine/frame/Log.h"
#include "vrui/DialogPicture.h"
#include "vrui/KeyboardVRInput.h"

using namespace engine;

ENGINE_COMPONENT(Dialog)

namespace {

// A canvas must not show in the scene beside its own picture.
struct LayersHidden {
    uint64_t listening = Camera::before_cull.Add([](Camera& camera) {
        constexpr uint32_t DIALOGS = 1u << Dialog::UI_layer | 1u << Dialog::RENDER_layer;
        if (const uint32_t rest = camera.culling_mask & ~DIALOGS)
            camera.culling_mask = rest; // a camera that sees nothing else is a dialog's own
    });
    ~LayersHidden() { Camera::before_cull.Remove(listening); }
};
RunState<LayersHidden> layers_hidden;

std::vector<Ref<Material>> DefaultMaterials()
{
    return {Resource<Material>("PelmoraUI/Dialog Material"),
            Resource<Material>("PelmoraUI/Dialog Material Back")};
}

} // namespace

// The canvases that are drawn: those within another one belong to its picture.
std::vector<Ref<Canvas>> Dialog::Canvases() const
{
    auto canvases = object->Below<Canvas>();
    std::erase_if(canvases, [](const Ref<Canvas>& canvas) { return canvas->Root() != canvas; });
    return canvases;
}

void Dialog::OnStart()
{
    // The schedule stays at Starting here, and OnDisabled leaves that alone, so OnEnabled won't
    // draw a dialog that hasn't been set up.
    if (!alreadyPositioned) {
        object->SetActive(false);
        return;
    }
    *layers_hidden;
    for (auto& canvas : object->Below<Canvas>(true))
        canvas->object->layer = UI_layer;
    for (auto& field : object->Below<InputField>(true))
        if (!field->object->Get<KeyboardVRInput>())
            field->object->Add<KeyboardVRInput>();
    StartAutomaticKeyboard();
    if (!renderTexture)
        ListenToHands();
    _scheduled = Schedule::Waiting;
    UpdateRenderingOnce();
}

void Dialog::OnEnabled()
{
    if (_scheduled != Schedule::Disabled)
        return;
    // Requests made while disabled were dropped, so the picture may be out of date.
    _scheduled = Schedule::Waiting;
    ScheduleRendering();
}

void Dialog::OnDisabled()
{
    if (_scheduled != Schedule::Starting)
        _scheduled = Schedule::Disabled;
}

void Dialog::OnDestroyed()
{
    StopAutomaticKeyboard();
}

void Dialog::ScheduleRendering()
{
    if (_scheduled != Schedule::Waiting)
        return;
    _scheduled = Schedule::PendingRender;
    Controller::AfterControllersUpdate([dialog = Ref(this)](const Controllers&) {
        // Disabling the dialog in the meantime changes the state, and the handler then does
        // nothing.
        if (dialog && dialog->_scheduled == Schedule::PendingRender)
            dialog->_RenderNow();
    });
}

void Dialog::_RenderNow()
{
    // Set before drawing, so a request made meanwhile isn't lost but gets the next frame.
    _scheduled = Schedule::Waiting;
    UpdateRenderingOnce();
}

void Dialog::UpdateRenderingOnce()
{
    // The watch is started again below; without this, each drawing would add one more.
    StopTask(coro_check);
    auto shown = materials.empty() ? DefaultMaterials() : materials;
    if (!shown[0])
        shown[0] = DefaultMaterials()[0];
    for (auto& canvas : Canvases()) {
        // Only for the length of the drawing, since the dialog's own cameras look at this layer.
        // It is set back outside the guarded part, so that a failed drawing doesn't leave the
        // canvas there.
        canvas->object->layer = RENDER_layer;
        Guarded([&] {
            auto renderer = canvas->object->Get<DialogRenderer>();
            if (!renderer)
                renderer = canvas->object->Add<DialogRenderer>();
            renderer->pixels_per_unit = canvas->pixels_per_unit;
            if (!renderer->Fits())
                renderer->PrepareForRendering(shown, renderTexture);
            renderer->DrawOnce(backgroundColor);
        });
        canvas->object->layer = UI_layer;
    }
    if (Running())
        coro_check = StartTask(this, WatchTextures(this));
}

// The device may take the memory of a texture away, as when the headset sleeps.
Task Dialog::WatchTextures(Ref<Dialog> dialog)
{
    while (true) {
        co_await Seconds(1);
        for (auto& renderer : dialog->object->Below<DialogRenderer>())
            if (renderer->RenderTextureMustBeRecomputed()) {
                Log::Info("lost RenderTexture, recomputing");
                dialog->ScheduleRendering();
                // One lost texture is enough: the redraw goes through all canvases and starts a
                // new watch.
                co_return;
            }
    }
}
