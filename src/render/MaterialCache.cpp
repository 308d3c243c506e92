#include "render/MaterialCache.h"

using namespace engine;

MaterialCache::MaterialCache(Ref<Material> base, Paint paint) : base(base), paint(std::move(paint))
{
    if (!this->paint)
        this->paint = [](Material& copy, Color color) { copy.Set("_Color", color); };
}

Ref<Material> MaterialCache::Get(Color color)
{
    if (color.r == 0 && color.g == 0 && color.b == 0 && color.a == 0)
        return base;
    uint64_t key = 0;
    for (float channel : {color.r, color.g, color.b, color.a})
        key = key << 16 | uint64_t(std::clamp(channel, 0.0f, 1.0f) * 65535 + 0.5f);
    Owned<Material>& made = by_color[key];
    if (!made && base) {
        made = Owned(base->Copy());
        paint(*made.Get(), color);
    }
    return made.Get();
}
