/*
 * Hands out texture slots to the materials of a mesh and packs its material pairs into words for
 * the GPU. Installing must come before PairTable, because packing looks up each texture's slot and
 * falls back to the plain color when there is none. A slot stays taken until ReleaseTexture has
 * brought its usage count down to 0.
 */
#include "render/BigMesh.h"

#include <cmath>

using namespace engine;

namespace {

// What isn't finite counts as 0.
uint32_t PackUnit(float x)
{
    return std::isfinite(x) ? uint32_t(std::nearbyint(std::clamp(x, 0.0f, 1.0f) * 255)) : 0;
}

} // namespace

int MeshInfo::TextureSlot(const HSTexture* texture) const
{
    for (const InstalledTexture& installed : textures_installed)
        if (installed.texture.get() == texture)
            return installed.slot;
    return -1;
}

// Doesn't touch texture_usage_count: the caller must count each side that uses the slot.
void MeshInfo::InstallTexture(const std::shared_ptr<HSTexture>& texture)
{
    if (!texture || TextureSlot(texture.get()) >= 0)
        return;
    bool is_double = texture->has_pbr_texture;
    int slot = is_double ? textures_installed_bits.GetDoubleFreeBit()
                         : textures_installed_bits.GetSingleFreeBit();
    textures_installed_bits.AddUsage(slot, is_double);
    textures_installed.push_back({texture, slot});
}

void MeshInfo::ReleaseTexture(const HSTexture* texture)
{
    int slot = texture ? TextureSlot(texture) : -1;
    // The count must include this side: from 0 the 16-bit value would wrap to 65535 and the slot
    // would stay taken.
    if (slot < 0 || --texture_usage_count[slot] > 0)
        return;
    textures_installed_bits.RemoveUsage(slot, texture->has_pbr_texture);
    // Comes last, since it may drop the last reference to the texture, whose has_pbr_texture is
    // read above.
    std::erase_if(textures_installed, [&](const auto& t) { return t.slot == slot; });
}

std::vector<MaterialPairEntry> MeshInfo::PairTable() const
{
    std::vector<MaterialPairEntry> table;
    for (const auto& pair : material_pairs) {
        // An entry's position is its pair's index, so pairs must fill the array without holes.
        // Free ones keep an entry.
        if (!pair)
            break;
        const HSMaterial *first = pair->hsmat1.get(), *second = pair->hsmat2.get();
        MaterialPairEntry entry{PackColorOrTexId(*this, first), PackColorOrTexId(*this, second),
                                PackUniformRoughMetal(first), PackUniformRoughMetal(second)};
        if (!(pair->face_flags & NoReceivesShadows))
            entry.rough_metal1 |= PairWord::RECEIVES_SHADOWS;
        if (pair->face_flags & AltStemColor)
            entry.rough_metal1 |= PairWord::ALT_STEM_COLOR;
        table.push_back(entry);
    }
    if (table.empty())
        table.emplace_back();
    return table;
}

uint32_t PackColorOrTexId(const MeshInfo& mesh, const HSMaterial* material)
{
    if (!material)
        return PairWord::NO_MATERIAL;
    Color color = material->color;
    int slot = material->texture ? mesh.TextureSlot(material->texture.get()) : -1;
    // Alpha 0.5 in slot 3 gives 128 << 8 | 3, before the flags.
    if (slot >= 0)
        return PairWord::TEXTURE | PackUnit(color.a) << 8 | uint32_t(slot) |
               (material->texture->has_pbr_texture ? PairWord::TEXTURE_HAS_PBR : 0) |
               (material->UsesTexcoordQ() ? PairWord::TEXTURE_USES_Q : 0);
    // Color is made linear first, then multiplied by alpha.
    auto channel = [&](float c) { return PackUnit(color.a * ToLinear(c)); };
    return channel(color.r) | channel(color.g) << 8 | channel(color.b) << 16 |
           PackUnit(color.a) << 24;
}

uint32_t PackUniformRoughMetal(const HSMaterial* material)
{
    // Like x = 1, y = 0: 0xFF00.
    if (!material)
        return PackUnit(1) << 8;
    return PackUnit(material->uniform_rough_metal.y) | PackUnit(material->uniform_rough_metal.x)
                                                           << 8;
}
