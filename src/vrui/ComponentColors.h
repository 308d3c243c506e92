#pragma once
// The colours of one controller model's parts. The model's material reads them as "_Components" and
// carries the shader tag "ControllerComponents" = "1".

#include <vector>

#include "engine/gpu/Camera.h"

class ComponentColors {
public:
    static constexpr int SLOTS = 16;
    void SetComponentColor(int slot, engine::Color linear); // the alpha isn't kept
    void ApplyTo(engine::Ref<engine::Transform> controller);

private:
    std::vector<engine::Vector4> cols_gamma_corrected; // empty until a colour is set
    bool modified = false;
    engine::Ref<engine::Renderer> rend;
};
