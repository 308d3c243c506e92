#include "painting/ColorWheel.h"

#include "engine/frame/Frame.h"

using namespace engine;

ENGINE_COMPONENT(ColorWheel)

void ColorWheel::SetInteractable(bool on)
{
    _interactable = on;
    vrColorPicker->SetInteractable(on);
}
Color ColorWheel::GammaColor() const
{
    return vrColorPicker->GetGammaColor();
}
void ColorWheel::SetGammaColor(Color color)
{
    color.a = 1;
    vrColorPicker->SetGammaColor(color);
}

bool ColorWheel::Accepts(Vector2 pixel, const Camera& camera) const
{
    const auto place = PixelToLocal(pixel, camera, *transform);
    return place && glm::length(*place) <= radius && Graphic::Accepts(pixel, camera);
}

bool ColorWheel::Handles(PointerEvent kind) const
{
    using enum PointerEvent;
    return kind == Exit || kind == Down || kind == Drag || kind == EndDrag;
}

void ColorWheel::On(PointerEvent kind, Pointer& pointer)
{
    if (kind == PointerEvent::Exit) { // the last hand has left
        hovering.clear();
        vrColorPicker->DoHover({});
    } else if (kind == PointerEvent::Drag && _interactable) {
        vrColorPicker->DoDrag(pointer.hit.world_point);
        onColorChanging();
    } else if (kind == PointerEvent::EndDrag) {
        vrColorPicker->DoRelease();
        if (_interactable)
            onColorChanged();
    }
}

// Each hand tells its own place, once a frame, and nobody says when one of two has left.
void ColorWheel::OnHover(Pointer& pointer)
{
    const int now = Frame::Number();
    std::erase_if(hovering, [&](const Hovering& other) {
        return other.hand == &pointer || other.frame < now - 1;
    });
    hovering.push_back({&pointer, now, pointer.hit.world_point});
    std::vector<Vector3> places;
    for (const Hovering& hand : hovering)
        places.push_back(hand.place);
    vrColorPicker->DoHover(places);
}
