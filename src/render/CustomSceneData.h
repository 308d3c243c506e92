#pragma once
// Surroundings that the desktop sends for its model: a scene and what it shares with others, as two
// bundles. They take the place of the room's light and go with the model.
//
// Main thread.

#include <optional>
#include <string_view>

#include "core/SceneLoader.h"
#include "engine/scene/Template.h"
#include "wire/RawBytes.h"

class CustomSceneData : public engine::DataAsset {
public:
    static constexpr int LAYER = 18; // of its objects with colliders

    void SetCustomSceneData(const std::string& name, RawBytes rawdata); // "custom_scene_data"
    void ClearCustomSceneData();                                        // a new model begins

    // 's' for the scene, 't' for what it shares; none: it's meant for other devices.
    static std::optional<char> IsCorrectPlatform(std::string_view name);
    static bool custom_scene_ready(); // one is in use

private:
    std::optional<RawBytes> loading_bundle_s, loading_bundle_t; // wait for each other
    engine::TaskHandle loading;
    engine::Ref<engine::SceneObject> custom_scene_root;
    engine::Ref<engine::SceneObject> existing_static_lighting; // found once
    bool ready = false;

    static engine::Task Load(engine::Ref<CustomSceneData> owner, RawBytes bundle_s,
                             RawBytes bundle_t);
    void SwitchToNewScene(const std::string& name);
    void SetCustom(bool custom); // without one, the room's light is back
};
