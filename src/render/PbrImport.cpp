// How rough, how metallic and how bumpy the desktop's materials are. Their pictures are packed on
// the GPU: see PbrBuilder.shader.

#include <map>

#include "core/CheckFinite.h"
#include "engine/frame/Log.h"
#include "engine/gpu/CommandBuffer.h"
#include "geometry/HSMaterial.h"
#include "render/Materials.h"
#include "render/TextureOps.h"

using namespace engine;

namespace {

constexpr int MAX_SIZE = 1024;

// Values by name, and the pictures that lie one behind the other in the record's bytes.
class PbrRecord {
public:
    explicit PbrRecord(const QCommand& command)
    {
        std::span<const uint8_t> rest(command.rawdata.data(), command.rawdata.size());
        // Names and values are paired by position; a surplus of either is ignored.
        const size_t count = std::min(command.names.size(), command.v.size());
        for (size_t i = 0; i < count; i++) {
            const double value = command.v[i];
            if (!CheckFinite::IsFinite(value))
                throw BadRecord("a material with a value that isn't finite");
            values[command.names[i]] = value;
            // For a name ending in _tex the value is the picture's length in bytes: with lengths
            // 100 and 50, the first picture is bytes 0 to 99 and the second 100 to 149. A length
            // below 1 takes no bytes and leaves no entry.
            if (!command.names[i].ends_with("_tex") || value < 1)
                continue;
            // Where one doesn't fit, nobody knows where the next begins.
            const bool fits = value <= static_cast<double>(rest.size());
            const size_t length = fits ? static_cast<size_t>(value) : rest.size();
            // With 30 bytes left and a length of 50, this picture gets an empty span and the rest
            // is used up, so the pictures after it come out empty too.
            pictures[command.names[i]] = fits ? rest.first(length) : rest.first(0);
            rest = rest.subspan(length);
        }
    }

    float Value(const std::string& name, float otherwise) const
    {
        auto found = values.find(name);
        return found == values.end() ? otherwise : static_cast<float>(found->second);
    }

    Owned<Texture> Picture(const std::string& name, bool srgb) const
    {
        // An empty result means that there is no such picture or that it couldn't be loaded. The
        // import treats both alike; only the second is logged.
        auto found = pictures.find(name);
        if (found == pictures.end())
            return {};
        auto image = TextureOps::LoadImage(found->second, MAX_SIZE);
        if (!image) {
            Log::Warning("Failed to load PBR texture");
            return {};
        }
        Owned<Texture> texture(Texture::Create(*image, true, srgb));
        texture->filter = Filter::Trilinear;
        return texture;
    }

private:
    std::map<std::string, double> values;
    // These are views into the command's rawdata, so a record must not outlive its command.
    std::map<std::string, std::span<const uint8_t>> pictures;
};

// Stands in for an absent picture, since Pack asks each source for its size.
Ref<Texture> OrWhite(const Owned<Texture>& texture)
{
    return texture ? texture.Get() : Texture::White();
}

// A new texture as large as the largest of them.
Ref<Texture> Pack(Ref<Material> material, int pass, bool srgb, std::vector<Ref<Texture>> sources)
{
    // Width and height grow separately: sources of 512 x 256 and 256 x 1024 give a target of 512 x
    // 1024.
    TargetInfo info{.width = 1, .height = 1, .mipmaps = true, .srgb = srgb};
    for (const auto& source : sources) {
        info.width = std::max(info.width, source->Width());
        info.height = std::max(info.height, source->Height());
    }
    auto packed = RenderTexture::Create(info);
    packed->filter = Filter::Trilinear;
    packed->wrap_u = packed->wrap_v = Wrap::Repeat;
    Owned<CommandBuffer> commands(CommandBuffer::Create("PBR"));
    // Only the first source goes to the blit. The caller must have set the others on the material;
    // here they count for their size alone.
    commands->Blit(sources.at(0), packed, material, pass);
    Execute(*commands.Get());
    return packed;
}

} // namespace

Ref<Material> Materials::PbrBuilder()
{
    // Made at first use and then shared by both passes, so the import sets all the properties of a
    // pass before it calls Pack.
    if (!pbr_builder_mat)
        pbr_builder_mat = Owned(Material::Create(pbrBuilderShader));
    return pbr_builder_mat.Get();
}

void Materials::ImportPBRMaterial(const QCommand& command)
{
    const auto srcmat = GetSourceMaterialByName(command.name);
    if (!srcmat)
        throw BadRecord("surface values for \"" + command.name + "\", which isn't a material");
    // Read before anything in srcmat changes: a BadRecord thrown here leaves the material as it
    // was.
    const PbrRecord record(command);
    const bool is_video = ShowsVideo(*srcmat); // then nothing is worked into its pictures
    const auto shown =
        srcmat->has_texture || is_video ? srcmat->variants.Get()->front->texture : nullptr;

    Ref<Texture> colour = shown ? shown->texture : nullptr;
    // Packing changes alpha, so a picture whose alpha means transparency is left alone.
    if (colour && !is_video && !srcmat->transparency_in_texture) {
        const auto occlusion = record.Picture("ao_tex", true);
        const float strength = occlusion ? record.Value("ao", 1) : 0;
        // Without occlusion the pass still runs if alpha might differ from 1, and afterwards alpha
        // counts as uniformly 1. If that is known already, the picture stays as it is.
        if (strength > 0 || !srcmat->tex_alpha_is_known_uniformly_1) {
            auto builder = PbrBuilder();
            builder->Set("_OcclusionMap", OrWhite(occlusion));
            builder->Set("_OcclusionStrength", strength);
            colour = Pack(builder, 0, true, {colour, OrWhite(occlusion)});
            srcmat->tex_alpha_is_known_uniformly_1 = strength <= 0;
        }
    }

    // The default, which depends on the colour's alpha, holds only if neither setting is given.
    // With just one, the other gets a fixed value: roughness 0.4 alone gives (0.4, 0), metalness
    // 0.4 alone gives (1, 0.4).
    Vector2 rough_metal = HSMaterial::DefaultUniformRoughMetal(Color(srcmat->color).a);
    if (srcmat->rough_settings || srcmat->metal_settings)
        rough_metal = {srcmat->rough_settings ? record.Value("rough", 1) : 1,
                       srcmat->metal_settings ? record.Value("metal", 1) : 0};
    srcmat->uniform_rough_metal = rough_metal;
    if (is_video)
        return ShowVideo(*srcmat, colour);

    Ref<Texture> packed;
    if (shown && shown->has_pbr_texture) {
        const auto normals = record.Picture("normal_tex", false),
                   roughness = record.Picture("rough_tex", false),
                   metalness = record.Picture("metal_tex", true);
        const float scale = normals ? record.Value("normal_scale", 1) : 0;
        // A style above 0 flips the second scale only: a normal_scale of 0.5 becomes (0.5, -0.5).
        const float turned = normals && record.Value("normal_style", 0) > 0 ? -1.0f : 1.0f;
        auto builder = PbrBuilder();
        builder->Set("_BumpMap", OrWhite(normals));
        builder->Set("_RoughnessMap", OrWhite(roughness));
        builder->Set("_MetallicMap", OrWhite(metalness));
        builder->Set("_BumpScales", Vector4(scale, turned * scale, 0, 0));
        builder->Set("_Roughness", rough_metal.x);
        builder->Set("_Metallic", rough_metal.y);
        packed =
            Pack(builder, 1, false, {OrWhite(normals), OrWhite(roughness), OrWhite(metalness)});
    }
    // packed is still null here if the front texture has no use for PBR values, and colour if
    // there is no texture.
    UpdateTextureAndPBRTexture(*srcmat, colour, packed);
}
