#include "engine/frame/Frame.h"
#include "engine/ui/Controls.h"

namespace engine {

ENGINE_COMPONENT(ScrollView)

namespace {
constexpr float SLOWING = 0.135f; // what is left of the speed after a second
}

bool ScrollView::Handles(PointerEvent kind) const
{
    return kind == PointerEvent::Scroll || kind == PointerEvent::BeginDrag ||
           kind == PointerEvent::Drag || kind == PointerEvent::EndDrag;
}

Vector2 ScrollView::Room() const
{
    if (!content || !viewport)
        return Vector2(0);
    Rect inner = content->Area(), outer = viewport->Area();
    return glm::max(Vector2(inner.width - outer.width, inner.height - outer.height), Vector2(0));
}

// How far the content's lower left corner lies beyond the viewport's, as a part of the room.
Vector2 ScrollView::Position() const
{
    if (!content || !viewport)
        return {0, 1};
    Vector2 room = Room();
    Vector3 corner = viewport->PointToLocal(content->PointToWorld(content->Corners()[0]));
    Rect outer = viewport->Area();
    return {room.x > 0 ? std::clamp((outer.x - corner.x) / room.x, 0.0f, 1.0f) : 0,
            room.y > 0 ? std::clamp((outer.y - corner.y) / room.y, 0.0f, 1.0f) : 1};
}

void ScrollView::SetPosition(Vector2 p)
{
    if (!content || !viewport)
        return;
    Vector2 room = Room();
    Rect outer = viewport->Area(), inner = content->Area();
    p = glm::clamp(p, Vector2(0), Vector2(1));
    Vector3 corner = viewport->PointToLocal(content->PointToWorld(content->Corners()[0]));
    Vector2 wanted(outer.x - p.x * room.x, outer.y - p.y * room.y);
    if (room.y == 0) // what fits hangs from the top
        wanted.y = outer.y + outer.height - inner.height;
    Vector2 shift = wanted - Vector2(corner);
    if (shift != Vector2(0))
        content->SetLocalPosition(content->LocalPosition() + Vector3(shift, 0));
}

void ScrollView::MoveBy(Vector2 units)
{
    Vector2 room = Room(), position = Position();
    if (room.x > 0)
        position.x -= units.x / room.x;
    if (room.y > 0)
        position.y -= units.y / room.y;
    SetPosition(position);
}

std::optional<Vector2> ScrollView::PointerPlace(const Pointer& pointer) const
{
    for (auto& canvas : object->Above<Canvas>())
        if (canvas->event_camera && viewport)
            return PixelToLocal(pointer.pixel, *canvas->event_camera, *viewport);
    return std::nullopt;
}

void ScrollView::On(PointerEvent kind, Pointer& pointer)
{
    switch (kind) {
    case PointerEvent::Scroll:
        velocity = Vector2(0);
        MoveBy({-pointer.scroll.x * sensitivity, -pointer.scroll.y * sensitivity});
        break;
    case PointerEvent::BeginDrag:
        drag_from = PointerPlace(pointer);
        velocity = Vector2(0);
        dragging = true;
        last = content ? Vector2(content->LocalPosition()) : Vector2(0);
        break;
    case PointerEvent::Drag:
        if (auto at = PointerPlace(pointer); at && drag_from) {
            MoveBy(*at - *drag_from);
            drag_from = at;
        }
        break;
    case PointerEvent::EndDrag:
        dragging = false;
        drag_from.reset();
        break;
    default:
        break;
    }
}

void ScrollView::OnEnabled()
{
    if (bar && !bar_listener)
        bar_listener = bar->on_changed.Add([self = Ref(this)](float value) {
            if (self)
                self->SetPosition({self->Position().x, value});
        });
}

void ScrollView::OnLateFrame()
{
    if (!content || !viewport)
        return;
    float seconds = Frame::Delta();
    if (dragging && seconds > 0) {
        Vector2 now(content->LocalPosition());
        velocity = glm::mix(velocity, (now - last) / seconds, std::min(seconds * 10, 1.0f));
        last = now;
    } else if (velocity != Vector2(0)) {
        MoveBy(velocity * seconds);
        velocity *= std::pow(SLOWING, seconds);
        if (glm::length(velocity) < 1)
            velocity = Vector2(0);
    } else if (!dragging) {
        SetPosition(Position()); // the content may have shrunk
    }
    Vector2 position = Position();
    if (bar) {
        Rect inner = content->Area(), outer = viewport->Area();
        bar->object->SetActive(Room().y > 0); // or one would try to move it
        bar->SetHandleSize(inner.height > 0 ? outer.height / inner.height : 1);
        if (bar->Value() != position.y) {
            bar->on_changed.Remove(bar_listener);
            bar->Set(position.y);
            bar_listener = 0;
            OnEnabled();
        }
    }
    if (position != told) {
        told = position;
        on_changed(position);
    }
}

} // namespace engine
