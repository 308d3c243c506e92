/*
 * Walks along the references of loaded objects, notes each overlay template it meets under its
 * number, and later draws recorded frames with those templates. RegisterPrefabs fills a registry
 * that all instances share, and RegisterDone ends one round of walking. SetRemotePosition looks
 * the templates up for the stream of its own instance. A frame is a row of floats: time, scale,
 * then one record after the other, with nothing between them to find the next one by.
 */
#include "cloud/SerializeVRTools.h"

#include <cstring>
#include <map>
#include <set>

#include "core/RunState.h"
#include "engine/platform/ByteReader.h"
#include "engine/platform/Numbers.h"
#include "tools/overlays/FloatStream.h"
#include "tools/overlays/O_Geometry.h"

using namespace engine;

namespace {

struct Registry {
    std::set<uint64_t> seen; // ids of what was walked
    std::map<int, Ref<Overlay>> prefabs_overlays;
};
RunState<Registry> registry;

void RegisterPrefabOverlay(Ref<Overlay> overlay, const std::string& path)
{
    const int id = overlay->overlay_id;
    if (id == 0)
        Log::Error("null overlay_id: " + path);
    // A number not met before gets an empty entry here, so `known` is null the first time. Of two
    // different overlays with one number, the later takes the place of the earlier.
    auto& known = registry->prefabs_overlays[id];
    // A template that a later folder reaches again is the same one.
    if (known && known != overlay)
        Log::Error("duplicate overlay_id " + NumberText(id) + ": " + path + " and " +
                   known->object->name);
    known = overlay;
}

void Walk(Ref<Object> what, const std::string& path);

void WalkFields(Object& owner, const std::string& path)
{
    ForEachReference(owner, [&path](Ref<Object> field) {
        if (field)
            Walk(field, path + " > " + field->name);
    });
}

void WalkObject(SceneObject& object, const std::string& path)
{
    // The id is noted before going deeper, so objects that refer to each other in a circle don't
    // walk forever.
    if (!registry->seen.insert(object.Id()).second)
        return;
    for (auto& component : object.GetAll<Component>()) {
        if (TypeOf(*component).native)
            continue;
        const std::string of_component = path + "/" + TypeOf(*component).name;
        if (auto overlay = component.As<Overlay>())
            RegisterPrefabOverlay(overlay, of_component);
        WalkFields(*component, of_component);
    }
    const auto children = object.transform->Children();
    for (size_t i = children.size(); i-- > 0;)
        WalkObject(*children[i]->object, path + "/" + children[i]->object->name);
}

void Walk(Ref<Object> what, const std::string& path)
{
    // A reference to a component leads to its whole object: its other components and its children
    // are walked too.
    if (auto object = what.As<SceneObject>())
        WalkObject(*object, path);
    else if (auto component = what.As<Component>())
        WalkObject(*component->object, path);
    else if (auto asset = what.As<DataAsset>(); asset && registry->seen.insert(asset.Id()).second)
        WalkFields(*asset, path);
}

} // namespace

void SerializeVRTools::RegisterPrefabs(Ref<Object> made, const std::string& path)
{
    Walk(made, path);
}

void SerializeVRTools::RegisterDone()
{
    // Only the ids go. The templates stay for TryGetPrefabOverlay.
    registry->seen.clear();
}

Ref<Overlay> SerializeVRTools::TryGetPrefabOverlay(int overlay_id)
{
    const auto found = registry->prefabs_overlays.find(overlay_id);
    return found == registry->prefabs_overlays.end() ? nullptr : found->second;
}

// ── Recordings ──

SerializeVRTools::SerializeVRTools(Ref<Transform> parent) : model_ghosts("Ghosts", parent) {}

float SerializeVRTools::SetRemotePosition(std::span<const uint8_t> frame)
{
    // Bytes beyond the last whole float are left out: 10 bytes give 2 values.
    std::vector<float> values(frame.size() / sizeof(float));
    std::memcpy(values.data(), frame.data(), values.size() * sizeof(float));
    Deserialization in(values);
    in.NextFloat(); // its time
    const float scale = in.NextFloat();
    // Put this way round, the test refuses NaN as well, and does so before any ghost is touched.
    if (!(scale > 0))
        throw BadRecord("a recorded frame without a scale");
    model_ghosts.Start();
    while (in.HasMoreData()) {
        const float value = in.NextFloat();
        const int id = ToInt(value);
        if (id < 0) {
            model_ghosts.UnfreezeOverlay(id);
            continue;
        }
        auto overlay_template = TryGetPrefabOverlay(id);
        // How many values a record has is up to the overlay's DeserializeOverlay, so without a
        // template the start of the next record can't be found.
        if (!overlay_template) {
            Log::Error("Overlay not found: " + NumberText(value));
            return 1;
        }
        auto overlay = model_ghosts.NextOverlay(overlay_template);
        overlay->DeserializeOverlay(in, overlay_template->transform->LocalScale() / scale);
        // The number comes after the overlay's own values, so it can be read only once
        // DeserializeOverlay has taken those.
        if (overlay.As<O_Geometry>()) // stays until it is let go by this number
            model_ghosts.FreezeMostRecentOverlay(*overlay, in.NextInt());
    }
    model_ghosts.Done();
    return scale;
}
