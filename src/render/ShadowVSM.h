#pragma once
// Shadow maps of a sun: depth and its square in a few cascades, each twice as wide as the one
// before, stacked in one tall texture that the shaders of the model and of ordinary objects sample.

#include <functional>
#include <memory>
#include <optional>

#include <boost/describe/enum.hpp>

#include "engine/gpu/Camera.h"

class ShadowVSM : public engine::Component {
public:
    enum class HighPrecisionMode { Full = 0, Half = 1, HalfOnAndroidOnly = 2 };
    BOOST_DESCRIBE_NESTED_ENUM(HighPrecisionMode, Full, Half, HalfOnAndroidOnly)
    struct ShadowParameters {
        engine::Vector3 position{0}; // of the shadow camera
        engine::Quaternion rotation{1, 0, 0, 0};
        float scale = 1;                                       // of all sizes below
        engine::Ref<engine::CommandBuffer> depthCommandBuffer; // draws what casts shadows
        std::optional<engine::Vector4> floor; // plane that takes them: normal upwards, and offset
        std::function<void(engine::Ref<engine::Camera>)> renderCamera; // none: Render()
    };
    // An update that takes a step for each cascade, and several when the model is large, while the
    // old map stays in use. The first steps may only wait for memory.
    class Increment {
    public:
        bool Step(); // false: that was the last one, and the new map is in use

    private:
        friend class ShadowVSM;
        engine::Ref<ShadowVSM> owner;
        ShadowParameters parameters;
        int next_cascade = 0;
        std::optional<int64_t> drawn = 0; // of that one: indices; none: all
    };

    // ── Set in the template ──
    engine::Ref<engine::Shader> blurShader;
    int resolutionPC = 1536; // not used here
    int resolutionAndroid = 1024;
    int numCascades = 6;
    float firstCascadeLevelSize = 8; // half the width of cascade 0
    float depthOfShadowRange = 1000; // half the depth
    HighPrecisionMode highPrecisionMode = HighPrecisionMode::HalfOnAndroidOnly;

    // When set, these get the shader values in place of everything else.
    std::vector<engine::Ref<engine::Material>> custom_materials;

    bool UpdateShadowsFull(const ShadowParameters& parameters); // false: sizes that can't be
    std::unique_ptr<Increment>
    UpdateShadowsIncrementalCascade(const ShadowParameters& parameters); // none: likewise
    void DestroyTargets();
    void DestroyInternals(); // the camera as well
    void ReleaseIfIdle();    // what only updates need, some seconds after the last one
    bool FullPrecision() const { return highPrecisionMode == HighPrecisionMode::Full; }
    engine::Ref<engine::RenderTexture> BackTarget() const { return back_target.Get(); }

    void OnDestroyed() override;

private:
    engine::Owned<engine::RenderTexture> back_target;        // what shaders sample
    engine::Owned<engine::RenderTexture> render_back_target; // what the next map goes to
    engine::Owned<engine::RenderTexture> depth, blurred;     // of one cascade
    double last_update = 0;
    engine::Owned<engine::SceneObject> shadow_camera;
    engine::Owned<engine::Material> blur_material;
    engine::Owned<engine::CommandBuffer> blits;

    bool Prepare(const ShadowParameters& parameters); // false: sizes that can't be
    void MakeCascadeTargets();
    bool HasMemory();
    void DrawCascade(const ShadowParameters& parameters, int level, bool from_start = true);
    void KeepCascade(const ShadowParameters& parameters, int level); // in the next map
    void Finish(const ShadowParameters& parameters);                 // the new map comes into use
    void Blit(engine::Ref<engine::RenderTexture> source, engine::Ref<engine::RenderTexture> target,
              const char* keyword, engine::Rect area = {0, 0, 1, 1});
    engine::Owned<engine::RenderTexture> MakeBackTarget() const;
    template <class V>
    void SetForShaders(const char* name, const V& value) const;
};

BOOST_DESCRIBE_STRUCT(ShadowVSM, (engine::Component),
                      (blurShader, resolutionPC, resolutionAndroid, numCascades,
                       firstCascadeLevelSize, depthOfShadowRange, highPrecisionMode))
