#pragma once
// Looks a value up where it was set last: the draw's blocks, the material, temporary targets (which
// the painter asks), the global values, the shader's own defaults.

#include "engine/gpu/Painter.h"

namespace engine {

class Painter::Values {
public:
    void Add(const Properties* properties)
    {
        if (properties && !properties->Empty())
            places[count++] = properties;
    }
    const ShaderValue* Find(int prop) const
    {
        for (int i = 0; i < count; i++)
            if (const ShaderValue* found = places[i]->Find(prop))
                return found;
        return nullptr;
    }
    uint64_t Variant(const std::vector<int>& keywords) const
    {
        uint64_t variant = 0;
        for (int i = 0; i < count; i++)
            for (auto [id, on] : GpuAccess::Keywords(*places[i]))
                if (on)
                    for (size_t k = 0; k < keywords.size(); k++)
                        if (keywords[k] == id)
                            variant |= uint64_t{1} << k;
        return variant;
    }

private:
    std::array<const Properties*, 6> places{};
    int count = 0;
};

} // namespace engine
