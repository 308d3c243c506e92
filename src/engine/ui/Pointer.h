#pragma once
// Pointer events: one record for each hand and canvas, filled and sent by the dialogs. The toolkit
// raises none by itself.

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
bool IsBetterHit(const Hit& a, const Hit& b); // whether pointers act on the first of the two
struct Pointer {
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
    virtual ~PointerHandler() = default;
    virtual bool Handles(PointerEvent kind) const = 0;
    virtual void On(PointerEvent kind, Pointer& pointer) = 0;
};
// To all handlers of that object, each guarded; true when there was one.
bool Send(Ref<SceneObject> to, PointerEvent kind, Pointer& pointer);
Ref<SceneObject> HandlerAbove(Ref<SceneObject> from, PointerEvent kind); // itself first; none
// Returns who took it.
Ref<SceneObject> SendUp(Ref<SceneObject> from, PointerEvent kind, Pointer& pointer);
Ref<SceneObject> Selected();
void Select(Ref<SceneObject> object); // one for the program; none clears

} // namespace engine
