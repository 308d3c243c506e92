#include "geometry/SourceMaterial.h"

#include "geometry/HSMaterial.h"

namespace {

// The pale look of what lies outside the opened group.
std::shared_ptr<HSMaterial> MakeAlternate(const std::shared_ptr<HSMaterial>& material)
{
    if (!material)
        return nullptr;
    auto paler = [](float from, float to) { return from + (to - from) * 0.8f; };
    const engine::Color c = material->color;
    return std::make_shared<HSMaterial>(
        engine::Color{paler(c.r, 0.3f), paler(c.g, 0.5f), paler(c.b, 0.4f), c.a},
        HSMaterial::PseudoOpacity);
}

void Replace(std::shared_ptr<HSMaterial>& slot, std::shared_ptr<HSMaterial> next,
             MaterialUpdates* updates)
{
    if (slot == next)
        return;
    if (slot && next && slot->TryUpdateWith(*next)) {
        if (updates)
            updates->updated_in_place = true;
        return;
    }
    if (slot && updates) {
        updates->old_materials.push_back(slot);
        updates->must_walk |= next != nullptr;
    }
    slot = std::move(next);
}

} // namespace

std::shared_ptr<HSMaterial> SourceMaterial::GetHSMaterial(bool alt, bool back)
{
    auto current = variants.Get();
    if (!current->front) {
        SetHSMaterial(std::make_shared<HSMaterial>(engine::Color{0.5f, 0.5f, 0.5f, 1}));
        current = variants.Get();
    }
    if (alt)
        return back ? current->back_alt : current->front_alt;
    return back ? current->back : current->front;
}

void SourceMaterial::SetHSMaterial(std::shared_ptr<HSMaterial> front,
                                   std::shared_ptr<HSMaterial> back, MaterialUpdates* updates)
{
    Variants next = *variants.Get();
    const auto front_alt = MakeAlternate(front);
    Replace(next.front_alt, front_alt, updates);
    Replace(next.back_alt, back ? MakeAlternate(back) : next.front_alt, updates);
    Replace(next.back, back ? back : front, updates);
    Replace(next.front, std::move(front), updates);
    variants.Set(std::move(next));
}

engine::Vector2 SourceMaterial::GetUniformRoughMetal() const
{
    return rough_settings || metal_settings ? uniform_rough_metal
                                            : HSMaterial::DefaultUniformRoughMetal(color.a);
}
