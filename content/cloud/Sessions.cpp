// What a session needs beside its people's figures: a bell, signs for the microphone, a voice.

#include <cmath>

#include "cloud/CloudNetworking.h"
#include "cloud/DSoundNetwork.h"
#include "cloud/MultiPlayer.h"
#include "cloud/O_HeadSetAndController.h"
#include "content/vrui/Parts.h"
#include "link/NetworkConn.h"
#include "vrui/MuteIndicator.h"

using namespace engine;

namespace {

// Two notes of a small bell.
Ref<Clip> Bell()
{
    constexpr int RATE = 48000;
    constexpr float LENGTH = 0.9f, SECOND_AT = 0.13f, PI = 3.14159265f;
    std::vector<float> samples(size_t(RATE * LENGTH));
    auto strike = [&](float at, float pitch) {
        for (size_t i = size_t(at * RATE); i < samples.size(); ++i) {
            const float t = float(i) / RATE - at;
            float tone = 0;
            for (const auto& [overtone, loudness, decay] :
                 {std::array{1.0f, 0.5f, 5.0f}, {2.76f, 0.22f, 9.0f}, {5.4f, 0.1f, 16.0f}})
                tone += loudness * std::exp(-decay * t) * std::sin(2 * PI * pitch * overtone * t);
            samples[i] += 0.6f * tone * std::min(t * 400, 1.0f);
        }
    };
    strike(0, 880);
    strike(SECOND_AT, 1318.5f);
    return Clip::Create(std::move(samples), RATE);
}

void BuildMuteSign(SceneObject& root, const char* text, Color color)
{
    root.Add<MuteIndicator>();
    auto panel = RectTransform::Create("Canvas", root.transform)->transform.As<RectTransform>();
    panel->SetLocalScale(Vector3(1.5f * parts::UNIT));
    panel->object->Add<Canvas>();
    auto words = parts::AddBubble(parts::InMiddle(parts::AddRect(panel, "Panel"), {400, 60}), text,
                                  {0.5f, 0.5f});
    words->color = color;
}

} // namespace

ENGINE_TEMPLATE("Cloud/Speaking", [](SceneObject& root) {
    BuildMuteSign(root, "Your microphone is on", {0.6f, 1, 0.65f, 1});
})
ENGINE_TEMPLATE("Cloud/Muted", [](SceneObject& root) {
    BuildMuteSign(root, "You are muted", {1, 0.55f, 0.5f, 1});
})

ENGINE_TEMPLATE("Cloud/MultiPlayer", [](SceneObject& root) {
    auto people = root.Add<MultiPlayer>();
    for (const char* ghost : {"Headset", "Controller", "Controller Left", "Controller Right",
                              "Teleport Beam", "Hand Left", "Hand Right"})
        people->ghostPrefabs.push_back(
            Resource<O_HeadSetAndController>(std::string("Avatars/") + ghost));
    people->muteIndicators = {Resource<SceneObject>("Cloud/Speaking"),
                              Resource<SceneObject>("Cloud/Muted")};
    people->moreTools = {Resource<SceneObject>("Transform/Fixing the model")};
    people->bellAudioSource = SceneObject::Create("Bell", root.transform)->Add<AudioSource>();
    people->bellAudioSource->clip = Bell();
    auto voice = SceneObject::Create("Voice", root.transform);
    voice->Add<Voice>();
    people->voice = voice->Add<DSoundNetwork>();
    voice->SetActive(false); // until the session has a server for it
})

ENGINE_TEMPLATE("Cloud/Viewed Model", [](SceneObject& root) {
    root.Add<CloudNetworking>();
    Instantiate(Resource<SceneObject>("Cloud/MultiPlayer"), root.transform);
})

ENGINE_AFTER_TEMPLATES([] {
    auto hub = Resource<NetworkConn>("NetworkConn");
    hub->multiPlayerPrefab = Resource<SceneObject>("Cloud/MultiPlayer");
    hub->cloudNetworkingPrefab = Resource<SceneObject>("Cloud/Viewed Model");
    hub->o_geometry = Resource<SceneObject>("Overlays/Geometry");
})
