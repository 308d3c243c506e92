#pragma once
// An icon that turns at each controller while edits wait for the desktop.

#include <array>
#include <optional>

#include "core/SceneLoader.h"
#include "core/Timed.h"
#include "engine/gpu/Shader.h"
#include "link/StatEvent.h"

struct UserHand;

class WaitAnimation : public engine::Component, public IResourceWithStart {
public:
    engine::Ref<engine::SceneObject> waitPrefab;

    void StartWaitAnimation(bool record_stat_event);
    void HideWaitAnimation() { start_wait_animation.reset(); }
    bool IsShown() const { return start_wait_animation.has_value(); }

    void Start() override;
    void OnFrame() override;

private:
    void ShowAt(const UserHand& hand);

    std::optional<Timed::Time> start_wait_animation; // none: hidden
    StatEvent wait_anim_stat_event;
    engine::Ref<engine::Material> wait_material; // shared by all icons
    struct WaitModel {
        engine::Ref<engine::SceneObject> icon;
        bool kill = false;
    };
    std::array<WaitModel, 2> wait_models; // by hand
};
BOOST_DESCRIBE_STRUCT(WaitAnimation, (engine::Component), (waitPrefab))
