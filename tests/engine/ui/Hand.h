/*
 * Builds a canvas with a disabled orthographic camera in front of it, and plays a pointer by
 * sending events straight to the objects on the canvas. Press asks At what lies under the pixel
 * and keeps in the pointer who answered the press and the drag. Move and Release then send to
 * those kept objects and look for nothing new, so a Press has to come before them.
 */
#pragma once
// A canvas and a pointer on it, as the dialogs use them: the camera sees one canvas unit as one
// pixel, with pixel (0, 0) at the canvas's lower left corner.

#include "engine/frame/Frame.h"
#include "engine/ui/Controls.h"

struct Hand {
    engine::Ref<engine::SceneObject> dialog;
    engine::Ref<engine::Camera> camera;
    engine::Pointer pointer;

    explicit Hand(float width = 400, float height = 300)
    {
        using namespace engine;
        dialog = RectTransform::Create("Dialog", {});
        auto rectangle = dialog->transform.As<RectTransform>();
        // The offsets are centred, so 400 by 300 gives corners at (-200, -150) and (200, 150),
        // around the axis on which the camera stands.
        rectangle->SetOffsets({-width / 2, -height / 2}, {width / 2, height / 2});
        auto eye = SceneObject::Create("Eye", dialog->transform);
        eye->transform->SetLocalPosition({0, 0, -10});
        camera = eye->Add<Camera>();
        // Disabled, so a test that wants a picture calls Render on it itself.
        camera->SetEnabled(false);
        camera->orthographic = true;
        // Half of the height above and half below: 300 units fall on 300 rows of the target, which
        // makes one unit one pixel.
        camera->half_height = height / 2;
        camera->far_plane = 100;
        TargetInfo info;
        info.width = int(width);
        info.height = int(height);
        info.srgb = true;
        camera->target = RenderTexture::Create(info);
        auto canvas = dialog->Add<Canvas>();
        canvas->event_camera = camera;
    }
    ~Hand()
    {
        // The camera hangs below the dialog, so its target has to be reached before the dialog is
        // destroyed.
        engine::DestroyNow(camera->target);
        engine::DestroyNow(dialog);
    }

    // What lies uppermost under the pixel.
    engine::Ref<engine::SceneObject> At(engine::Vector2 pixel) const
    {
        using namespace engine;
        // Keys compare from left to right: sorting order first, then a nested canvas over the
        // dialog's own, then depth. The start lies below what a canvas of sorting order 0 can
        // give.
        std::tuple<int, int, int> best{-1, 0, 0};
        Ref<SceneObject> found;
        for (auto& canvas : dialog->Below<Canvas>())
            for (auto& graphic : canvas->Graphics()) {
                std::tuple key{canvas->sorting_order, canvas->object == dialog ? 0 : 1,
                               graphic->Depth()};
                // With equal keys the one found first stays, as the comparison is strict.
                if (graphic->raycast_target && key > best && graphic->Contains(pixel, *camera) &&
                    graphic->Accepts(pixel, *camera)) {
                    best = key;
                    found = graphic->object;
                }
            }
        // Empty when nothing under the pixel takes the pointer.
        return found;
    }
    void Press(engine::Vector2 pixel)
    {
        using namespace engine;
        pointer.pixel = pointer.press_pixel = pixel;
        pointer.pressed = SendUp(At(pixel), PointerEvent::Down, pointer);
        // At is asked again, so what the Down handlers changed on the canvas already counts. The
        // drag begins with the press, before any movement.
        pointer.dragged = SendUp(At(pixel), PointerEvent::BeginDrag, pointer);
    }
    void Move(engine::Vector2 pixel)
    {
        pointer.pixel = pixel;
        engine::Send(pointer.dragged, engine::PointerEvent::Drag, pointer);
    }
    void Release()
    {
        using namespace engine;
        // Both go to the object that took the press, wherever the pointer has moved since, and
        // Click comes last.
        Send(pointer.pressed, PointerEvent::Up, pointer);
        Send(pointer.dragged, PointerEvent::EndDrag, pointer);
        Send(pointer.pressed, PointerEvent::Click, pointer);
    }
    void Click(engine::Vector2 pixel)
    {
        Press(pixel);
        Release();
    }

    // A rectangle by its corners in pixels, with a picture on it.
    engine::Ref<engine::SceneObject> Panel(std::string name, engine::Vector2 min,
                                           engine::Vector2 max,
                                           engine::Ref<engine::Transform> parent = {})
    {
        using namespace engine;
        auto panel = RectTransform::Create(name, parent ? parent : dialog->transform);
        auto rectangle = panel->transform.As<RectTransform>();
        // With both anchors in the parent's lower left corner, the offsets are plain pixels
        // counted from that corner.
        rectangle->SetAnchors({0, 0}, {0, 0});
        rectangle->SetOffsets(min, max);
        panel->Add<Picture>();
        return panel;
    }
};
