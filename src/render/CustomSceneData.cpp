/*
 * Collects two bundles by name and, once both are there, loads them over several frames and hangs
 * the scene below the model's root. SetCustomSceneData stores the halves and starts Load, which
 * reads them and hands over to SwitchToNewScene. Starting, failing and clearing all go through
 * SetCustom, which destroys the scene in use and sets the ready flag.
 */
#include "render/CustomSceneData.h"

#include "core/Offered.h"
#include "engine/frame/Log.h"
#include "engine/gpu/Camera.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Bundle.h"
#include "render/IModelRoot.h"

using namespace engine;

BOOST_DESCRIBE_STRUCT(CustomSceneData, (), ())
ENGINE_COMPONENT(CustomSceneData)

std::optional<char> CustomSceneData::IsCorrectPlatform(std::string_view name)
{
    if (name == "android_s.unitybundle")
        return 's';
    if (name == "android_t.unitybundle")
        return 't';
    return std::nullopt;
}

bool CustomSceneData::custom_scene_ready()
{
    return SceneLoader::Get<CustomSceneData>()->ready;
}

void CustomSceneData::SetCustomSceneData(const std::string& name, RawBytes rawdata)
{
    const auto kind = IsCorrectPlatform(name);
    if (!kind)
        return;
    (kind == 's' ? loading_bundle_s : loading_bundle_t) = std::move(rawdata);
    // A half that comes twice replaces the earlier one; nothing starts until its partner is there.
    if (!loading_bundle_s || !loading_bundle_t)
        return;
    StopTask(loading);
    // Both slots are emptied, so that the next half waits for a new partner instead of pairing
    // with one already used.
    RawBytes scene = *std::exchange(loading_bundle_s, std::nullopt),
             shared = *std::exchange(loading_bundle_t, std::nullopt);
    Task task = Load(Ref<CustomSceneData>(this), std::move(scene), std::move(shared));
    loading = StartTask(Offered<IModelRoot>()->RootTransform(), std::move(task));
}

void CustomSceneData::ClearCustomSceneData()
{
    // A half left over from the last model must not pair with one sent for the next.
    loading_bundle_s.reset();
    loading_bundle_t.reset();
    StopTask(loading);
    SetCustom(false);
}

namespace {
struct ReadScene { // its meshes are freed at the end, however the loading ends
    std::string name;
    bool Read(const RawBytes& bytes)
    {
        return Scenes::ReadBundle({bytes.data(), bytes.size()}, name);
    }
    ~ReadScene() { ForgetBundle(name); }
};
} // namespace

Task CustomSceneData::Load(Ref<CustomSceneData> owner, RawBytes bundle_s, RawBytes bundle_t)
{
    Log::Info("Decoding custom scene bundles: bundle_s = " + std::to_string(bundle_s.size()) +
              " bytes, bundle_t = " + std::to_string(bundle_t.size()) + " bytes");
    co_await NextFrame();
    ReadScene shared, scene;
    // What is shared goes in before the scene; if that fails, the scene isn't read at all.
    bool loaded = shared.Read(bundle_t);
    co_await NextFrame();
    loaded = loaded && scene.Read(bundle_s);
    if (!loaded) {
        Log::Error("Failed to load AssetBundle!");
        co_return;
    }
    co_await NextFrame();
    // The owner may have gone during the waits. The switch runs inside this scope, before the two
    // destructors forget the bundles.
    if (owner)
        owner->SwitchToNewScene(scene.name);
}

void CustomSceneData::SwitchToNewScene(const std::string& name)
{
    Log::Info("Setting up custom scene: " + name);
    // The old scene goes before the new one is loaded. A failure below ends in SetCustom(false),
    // which also destroys a half-filled root and brings the light back.
    SetCustom(true);
    try {
        Scene& scene = Scenes::LoadAdditive(name);
        custom_scene_root =
            SceneObject::Create("CustomScene", Offered<IModelRoot>()->RootTransform());
        for (auto& root : scene.Roots())
            root->transform->SetParent(custom_scene_root->transform, Keep::Local);
        // The roots hang below the new object by now, so they aren't unloaded with the scene they
        // came in.
        Scenes::Unload(scene);
        for (auto& collider : custom_scene_root->Below<Collider>(true))
            collider->object->layer = LAYER;
        if (existing_static_lighting && custom_scene_root->Below<Light>().empty())
            existing_static_lighting->SetActive(true); // it brings no light of its own
        Log::Info("New scene now in use");
    } catch (const std::exception& failure) {
        Log::Error(std::string("Failed to load the new scene! (") + failure.what() + ")");
        SetCustom(false);
    }
}

void CustomSceneData::SetCustom(bool custom)
{
    if (custom_scene_root) {
        Log::Info("Destroying custom_scene_root");
        DestroyNow(custom_scene_root);
    }
    // Looked for again on each call until it is found, and before it is switched off.
    if (!existing_static_lighting)
        existing_static_lighting = SceneObject::Find("Static Lighting");
    if (existing_static_lighting)
        existing_static_lighting->SetActive(!custom);
    ready = custom;
}
