#include "tools/overlays/OverlayList.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/frame/Log.h"
#include "model/Model.h"

using namespace engine;

void Overlay::SerializeOverlayWithId(ISerialization& ser)
{
    if (overlay_id == 0) {
        Log::Warning("skipping null overlay: " + object->name);
        return;
    }
    ser.Add(float(overlay_id));
    SerializeOverlay(ser);
}

void Overlay::SerializeOverlayAt(const Transform& transform, ISerialization& ser)
{
    auto root = Offered<IModelRoot>()->RootTransform();
    ser.Add(root->PointToLocal(transform.Position()));
    ser.Add(glm::conjugate(root->Rotation()) * transform.Rotation());
}

Overlay::Pose Overlay::ReadPlace(IDeserialization& deser)
{
    const Vector3 position = deser.NextVector3();
    const Quaternion rotation = deser.NextQuaternion();
    return {position, rotation};
}
void Overlay::MoveTo(const Pose& place, Vector3 scale)
{
    transform->SetLocalPosition(place.position);
    transform->SetLocalRotation(place.rotation);
    transform->SetLocalScale(scale);
}

OverlayList::OverlayList(const std::string& name, Ref<Transform> below)
    : parent(SceneLoader::Get<Model>()->NewGameObjStructure(name, below))
{
}

void OverlayList::Start()
{
    current = 0;
}

Ref<Overlay> OverlayList::Make(Ref<Overlay> overlay_template, int index)
{
    Ref<Overlay> made = Instantiate(overlay_template, parent->transform);
    made->InitResources();
    made->object->SetActive(index < n_actives);
    return made;
}

Ref<Overlay> OverlayList::_NextOverlay(Ref<Overlay> overlay_template)
{
    if (current < 0)
        throw std::logic_error("overlays can be drawn only between Start and Done");
    int index = current++;
    while (index < int(list.size()) && list[size_t(index)] && list[size_t(index)]->overlay_frozen)
        index = current++;
    if (index == int(list.size())) {
        list.push_back(Make(overlay_template, index));
        return list.back();
    }
    Ref<Overlay>& place = list.at(size_t(index));
    if (place && place->overlay_id == overlay_template->overlay_id &&
        typeid(*place) == typeid(*overlay_template))
        return place;
    Ref<Overlay> old = std::exchange(place, Make(overlay_template, index));
    if (old) {
        old->FreeResources();
        DestroyNow(old->object);
    }
    return place;
}

void OverlayList::Done()
{
    auto activate = [&](int from, int to, bool on) {
        for (int i = from; i < std::min(to, int(list.size())); ++i)
            if (Ref<Overlay> one = list[size_t(i)]; one && !one->overlay_frozen)
                one->object->SetActive(on);
    };
    activate(n_actives, current, true);
    activate(current, n_actives, false);
    n_actives = std::min(current, int(list.size()));
    current = -1;
}

void OverlayList::Destroy()
{
    for (auto& overlay : list)
        if (overlay)
            overlay->FreeResources();
    list.clear();
    frozen_overlays.clear();
    n_actives = 0;
    if (parent)
        DestroyNow(parent);
}

void OverlayList::FreezeMostRecentOverlay(Overlay& ov, int numeric_tag)
{
    ov.overlay_frozen = true;
    ov.object->SetActive(true);
    frozen_overlays[numeric_tag] = current - 1;
}

void OverlayList::UnfreezeOverlay(int numeric_tag)
{
    const int index = frozen_overlays.at(numeric_tag);
    frozen_overlays.erase(numeric_tag);
    Ref<Overlay> overlay = list.at(size_t(index));
    overlay->overlay_frozen = false;
    if (index >= n_actives)
        overlay->object->SetActive(false);
}

void OverlayList::CancelCurrentOverlays()
{
    current = std::min(current, 0);
}

std::vector<Ref<Overlay>> OverlayList::EnumCurrentOverlays() const
{
    std::vector<Ref<Overlay>> drawn;
    for (int i = 0; i < std::min(current, int(list.size())); ++i)
        if (Ref<Overlay> one = list[size_t(i)]; one && !one->overlay_frozen)
            drawn.push_back(one);
    return drawn;
}
std::vector<Ref<Overlay>> OverlayList::EnumActiveOverlays() const
{
    std::vector<Ref<Overlay>> active;
    for (int i = 0; i < n_actives; ++i)
        if (list[size_t(i)])
            active.push_back(list[size_t(i)]);
    return active;
}

void OverlayList::SetTransformScale(float scale)
{
    parent->transform->SetLocalScale(Vector3(scale));
}

void OverlayList::SerializeOverlays(ISerialization& ser) const
{
    for (auto& overlay : EnumActiveOverlays())
        overlay->SerializeOverlayWithId(ser);
}
