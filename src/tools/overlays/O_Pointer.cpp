#include "tools/overlays/O_Pointer.h"

#include "tools/overlays/SelectionAssets.h"

using namespace engine;

ENGINE_COMPONENT(O_Pointer)
ENGINE_COMPONENT(O_PointerWithColor)
ENGINE_COMPONENT(O_PointerWithMat)
ENGINE_COMPONENT(O_PointerWithScale)
ENGINE_COMPONENT(O_SnapDistance)

void O_Pointer::InitResources()
{
    original_scale = transform->LocalScale();
    for (auto& renderer : object->Below<Renderer>(true))
        renderer->receive_shadows = false;
}

void O_Pointer::SetPosition(const Vector3d& position, Quaternion rotation, EMirror mirror)
{
    original_scale.x = std::copysign(original_scale.x, mirror == EMirror::X ? -1.0f : 1.0f);
    transform->SetLocalPosition(Vector3(position));
    transform->SetLocalRotation(rotation);
    transform->SetLocalScale(original_scale / transform->Parent()->WorldScale().y);
}
void O_Pointer::SerializeOverlay(ISerialization& ser)
{
    SerializeOverlayAt(*transform, ser);
}
void O_Pointer::DeserializeOverlay(IDeserialization& deser, Vector3 scale)
{
    MoveTo(ReadPlace(deser), scale);
}

Color O_PointerWithColor::color()
{
    const Color& c = _color;
    if (c.r * c.r + c.g * c.g + c.b * c.b + c.a * c.a < 1e-10f)
        for (auto& renderer : object->Below<Renderer>(true))
            if (!renderer->materials.empty() && renderer->materials[0]) {
                _color = renderer->materials[0]->Get<Color>("_Color").value_or(Color{1, 1, 1, 1});
                break;
            }
    return _color;
}
void O_PointerWithColor::SetColor(Color color)
{
    _color = color;
    Properties block;
    block.Set("_Color", color);
    for (auto& renderer : object->Below<Renderer>(true))
        renderer->SetBlock(block);
}
void O_PointerWithColor::SerializeOverlay(ISerialization& ser)
{
    O_Pointer::SerializeOverlay(ser);
    ser.Add(color());
}
void O_PointerWithColor::DeserializeOverlay(IDeserialization& deser, Vector3 scale)
{
    const Pose place = ReadPlace(deser);
    const Color read = deser.NextColor();
    MoveTo(place, scale);
    SetColor(read);
}

void O_PointerWithMat::SetMaterial(Ref<Material> mat)
{
    for (auto& renderer : object->Below<Renderer>(true))
        renderer->materials.assign(1, mat);
}
void O_PointerWithMat::SerializeOverlay(ISerialization& ser)
{
    O_Pointer::SerializeOverlay(ser);
    auto renderers = object->Below<Renderer>(true);
    ser.AddPlainOrSilhouetteMat(renderers.empty() || renderers[0]->materials.empty()
                                    ? Ref<Material>()
                                    : renderers[0]->materials[0]);
}
void O_PointerWithMat::DeserializeOverlay(IDeserialization& deser, Vector3 scale)
{
    const Pose place = ReadPlace(deser);
    const Ref<Material> mat = deser.NextPlainOrSilhouetteMat();
    MoveTo(place, scale);
    SetMaterial(mat);
}

void O_PointerWithScale::SerializeOverlay(ISerialization& ser)
{
    SerializeOverlayAt(*transform, ser);
    ser.Add(transform->WorldScale().y);
}
void O_PointerWithScale::DeserializeOverlay(IDeserialization& deser, Vector3 scale)
{
    const Pose place = ReadPlace(deser);
    const float size = deser.NextFloat();
    MoveTo(place, scale * size);
}

void O_SnapDistance::OverlaySnapDistance(OverlayList& overlays, const Vector3d& center,
                                         double radius)
{
    auto bubble = overlays.NextOverlay(SelectionAssets::Current().snapDistancePrefab);
    bubble->transform->SetLocalPosition(Vector3(center));
    bubble->transform->SetLocalScale(Vector3(float(2 * radius)));
}

std::pair<Vector3d, double> O_SnapDistance::DynamicBubbleTracker::Drag(const Vector3d& position)
{
    constexpr double TIME_PAST = 0.5; // seconds
    places.emplace_back(position, Timed::time());
    while (places.front().second < Timed::time() - TIME_PAST)
        places.pop_front();
    const Vector3d oldest = places.front().first;
    const double radius = SelectionAssets::Current().DistanceVertexMin();
    const double distance = Vector3d::Distance(oldest, position);
    if (distance <= radius)
        return {position, radius};
    return {position + (oldest - position) * ((distance - radius) / 2 / distance),
            (distance + radius) / 2};
}
