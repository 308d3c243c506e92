#pragma once
// Pointer events: one record for each hand and canvas, filled and sent by the dialogs.

#include "engine/ui/Canvas.h"

namespace engine {

struct Hit {
    Ref<SceneObject> object;
    Ref<Canvas> canvas;
    float distance = 0;
    int index = 0, depth = -1, sorting_layer = 0, sorting_order = 0;
    Vector2 pixel{0};
    Vector3 world_point{0}, world_normal{0};
};
struct Pointer { // one for each hand and canvas; the dialogs fill it
    Vector2 pixel{0}, press_pixel{0}, scroll{0};
    Hit hit, press_hit;
    Ref<SceneObject> entered, pressed, dragged;
    std::vector<Ref<SceneObject>> hovered;
};
enum class PointerEvent {
    Enter,
    Exit,
    Down,
    Up,
    Click,
    BeginDrag,
    Drag,
    EndDrag,
    Drop,
    Scroll,
    Select,
    Deselect,
    UpdateSelected
};
struct PointerHandler { // a component's interface
    virtual bool Handles(PointerEvent kind) const = 0;
    virtual void On(PointerEvent kind, Pointer& pointer) = 0;
};
bool Send(Ref<SceneObject> to, PointerEvent kind, Pointer& pointer);
Ref<SceneObject> HandlerAbove(Ref<SceneObject> from, PointerEvent kind); // itself first; none
Ref<SceneObject> SendUp(Ref<SceneObject> from, PointerEvent kind,
                        Pointer& pointer); // returns who took it
Ref<SceneObject> Selected();
void Select(Ref<SceneObject> object); // one for the program; none clears

} // namespace engine
