#pragma once
// The sun's shadows on the model. They are computed anew when something that casts them changes, or
// when the model has been moved, turned or scaled far enough since the last map.

#include "render/ShadowVSM.h"

class ZozeRevezu;

class VSM_Quorvane : public engine::Component {
public:
    // The point of the world around which shadows are finest.
    static constexpr engine::Vector3 ORIGIN{0, 1.5f, 0};

    void RecomputeIncremental();      // a request while an update runs leads to one more after it
    void RecomputeIncrementalIfFar(); // the same, only when MovedFar()
    bool MovedFar() const;

    // Once a frame, after the renderer's upload: add it to actionAfterFirstPreCull.
    void UpdateShadows(ZozeRevezu& renderer);

    static bool ShadowsAreEnabled();
    void EnableShadows();
    void DisableShadows();

    void OnStart() override;

private:
    enum class Recompute { No = 0, Incr = 1, IncrInvalid = 2, Full = 3 };

    engine::Ref<ShadowVSM> shadowvsm;
    Recompute recompute = Recompute::No;
    std::unique_ptr<ShadowVSM::Increment> recomputer;
    engine::Ref<ZozeRevezu> recomputer_renderer;

    // As they were when the last map was begun.
    engine::Vector3 model_center{0};                  // what was at ORIGIN, in the model
    engine::Quaternion model_orientation{1, 0, 0, 0}; // of the sun, in the model
    float model_scale = 1;                            // 1 / the model's scale

    ShadowVSM::ShadowParameters GetShadowParameters(ZozeRevezu& renderer);
    void CaptureModelCoordinates();
};
BOOST_DESCRIBE_STRUCT(VSM_Quorvane, (engine::Component), ())
