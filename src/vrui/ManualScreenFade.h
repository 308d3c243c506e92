#pragma once
// A coloured quad over the whole view.

#include <optional>
#include <vector>

#include "core/Timed.h"
#include "engine/gpu/Camera.h"

class ManualScreenFade {
public:
    ManualScreenFade();
    ~ManualScreenFade();
    void FadeToColor(const std::vector<engine::Ref<engine::Camera>>& cameras, engine::Color color,
                     float time);

private:
    void FadingPreCull(engine::Camera& camera);
    engine::Ref<engine::Transform>
        screen_fade_transform; // inactive: only the command buffer draws it
    engine::Owned<engine::Material> screen_fade_material;
    engine::Owned<engine::CommandBuffer> screen_fade_cmdbuf;
    engine::Color shown{0, 0, 0, 0}, screen_fade_src_color{0, 0, 0, 0},
        screen_fade_target_color{0, 0, 0, 0};
    Timed::Time screen_fade_start_time;
    float screen_fade_delay = 0;
    std::vector<engine::Ref<engine::Camera>> screen_fade_cameras; // empty: no fade
    std::optional<uint64_t> listening;
    int last_frame_count = -1;
};
