#pragma once
// Finds the template of each overlay by its number, so that what the tools of other people draw, or
// drew when something was recorded, can be drawn here. Main thread.

#include <functional>
#include <string>

#include "tools/overlays/OverlayList.h"
#include "wire/RawBytes.h"

class SerializeVRTools {
public:
    // ── The registry, filled at the start ──
    // Registers all overlays that an object or asset refers to, at any depth. `path` is for
    // messages.
    static void RegisterPrefabs(engine::Ref<engine::Object> made, const std::string& path);
    static void RegisterDone(); // of one folder; what it reached may be reached again
    static engine::Ref<Overlay> TryGetPrefabOverlay(int overlay_id); // or none

    // ── One stream of recorded overlays, drawn below `parent` ──
    explicit SerializeVRTools(engine::Ref<engine::Transform> parent);
    float SetRemotePosition(std::span<const uint8_t> frame); // returns the model's scale in it

private:
    OverlayList model_ghosts;
};
