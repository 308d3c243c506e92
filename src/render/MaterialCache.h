#pragma once
// One copy of a material for each colour that is asked for, so that all that has a colour in common
// is drawn with one material. Main thread.

#include <functional>
#include <unordered_map>

#include "engine/gpu/Shader.h"

class MaterialCache {
public:
    using Paint = std::function<void(engine::Material& copy, engine::Color color)>;

    // Without a rule, "_Color" becomes the colour.
    explicit MaterialCache(engine::Ref<engine::Material> base, Paint paint = {});
    engine::Ref<engine::Material> Get(engine::Color color); // all zero: the base material itself

private:
    engine::Ref<engine::Material> base;
    Paint paint;
    std::unordered_map<uint64_t, engine::Owned<engine::Material>> by_color; // 16 bits a channel
};
