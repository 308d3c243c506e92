#include "render/Materials.h"

#include <unordered_set>

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "geometry/HSMaterial.h"
#include "geometry/ILoadingScreen.h"
#include "render/CustomWarehouse.h"
#include "render/IModelRoot.h"
#include "render/IPaintingSide.h"
#include "render/VSM_Quorvane.h"
#include "render/ZozeRevezu.h"

using namespace engine;

BOOST_DESCRIBE_STRUCT(Materials, (), (pbrBuilderShader))
ENGINE_COMPONENT(Materials)

namespace {

constexpr Color DEFAULT_FRONT_COLOR{1, 1, 1, 1};
constexpr Color DEFAULT_BACK_COLOR{0.6431f, 0.698f, 0.7333f, 1};

bool LoadingModel()
{
    auto screen = Offered<ILoadingScreen>();
    return screen && screen->Loading();
}

// Letters in any case, blanks and a number may follow. By hand, since a regular expression would
// overflow the stack on a name of a million characters.
bool DisplayNameMatches(std::string_view name, std::string_view lower_case)
{
    auto drop_end = [&](auto is) {
        while (!name.empty() && is(static_cast<unsigned char>(name.back())))
            name.remove_suffix(1);
    };
    drop_end([](int c) { return std::isdigit(c); });
    drop_end([](int c) { return std::isspace(c); });
    if (name.size() < lower_case.size())
        return false;
    name.remove_prefix(name.size() - lower_case.size());
    return std::equal(name.begin(), name.end(), lower_case.begin(),
                      [](unsigned char c, char lower) { return std::tolower(c) == lower; });
}

Ref<Texture> OnePixel(Color color, bool srgb)
{
    Image image{1, 1, Format::RGBA32, {}};
    for (float channel : {color.r, color.g, color.b, color.a})
        image.pixels.push_back(static_cast<uint8_t>(std::clamp(channel, 0.0f, 1.0f) * 255 + 0.5f));
    return Texture::Create(image, false, srgb);
}

} // namespace

void Materials::Start()
{
    default_material = std::make_shared<SourceMaterial>();
    default_material->display_name = "(default)";
    default_material->is_default_material = true;
    default_material->SetHSMaterial(std::make_shared<HSMaterial>(DEFAULT_FRONT_COLOR),
                                    std::make_shared<HSMaterial>(DEFAULT_BACK_COLOR));
}

void Materials::ClearMaterials()
{
    names.clear();
    reverse_names.clear();
    selected_name.clear();
    selected_extra_srcmat = nullptr;
    selected_source_uv = nullptr;
    quick_access_mats.clear();
    _maximum_tex_size = 0;
    DestroySourceMaterials(std::exchange(srcmaterials, {}));
    std::vector<std::shared_ptr<SourceMaterial>> kept;
    for (auto& [name, material] : std::exchange(out_of_table, {}))
        kept.push_back(material);
    DestroySourceMaterials(std::move(kept));
    keeps_what_leaves = false;
    if (auto painting = Offered<IPaintingSide>())
        painting->PickAnotherMaterial();
}

void Materials::SetNames(std::vector<std::string> new_names)
{
    std::vector<std::shared_ptr<SourceMaterial>> table(new_names.size());
    for (size_t i = 0; i < new_names.size(); i++)
        if (table[i] = GetSourceMaterialByName(new_names[i]); !table[i])
            if (auto left = out_of_table.extract(new_names[i]))
                table[i] = std::move(left.mapped());
    const std::unordered_set<std::shared_ptr<SourceMaterial>> kept(table.begin(), table.end());
    if (!names.empty() && table != srcmaterials) {
        CreatedNewMaterial();
        _maximum_tex_size = 0;
        std::erase_if(srcmaterials, [&](const auto& old) { return kept.contains(old); });
        if (keeps_what_leaves) {
            for (auto& material : srcmaterials)
                if (material)
                    out_of_table[material->name] = material;
        } else {
            DestroySourceMaterials(std::move(srcmaterials));
        }
    }
    srcmaterials = std::move(table);
    names = std::move(new_names);
    reverse_names.clear();
    for (size_t i = 0; i < names.size(); i++)
        reverse_names[names[i]] = static_cast<int>(i);
    std::erase_if(quick_access_mats, [&](const auto& material) {
        return !kept.contains(material) && material->external_file_name.empty();
    });
    if (LoadingModel())
        CreatedNewMaterial();
}

void Materials::ImportMaterial(const QCommand& command)
{
    const int index = GetMaterialIndex(command.name);
    if (index < 0)
        throw BadRecord("no material is called \"" + command.name + "\"");
    const QMaterialDef& def = command.material_def;
    const bool textured = def.width > 0;
    if (!CheckFinite::IsFinite(def.width) || !CheckFinite::IsFinite(def.height) ||
        !CheckFinite::IsFinite(def.alpha) || (textured && def.height <= 0))
        throw BadRecord("the material \"" + command.name + "\" has no valid size or alpha");
    auto& srcmat = srcmaterials[static_cast<size_t>(index)];
    if (!srcmat) {
        srcmat = std::make_shared<SourceMaterial>();
        srcmat->name = command.name;
    }
    if (srcmat->has_texture && !textured) // whoever takes the picture away wants no video either
        if (auto free_video = std::exchange(srcmat->must_free_video, nullptr))
            free_video();
    srcmat->display_name = def.display_name;
    Color color = QCommand::ColRGB(def.color);
    color.a = std::clamp(def.alpha, 0.0f, 1.0f);
    srcmat->color = color;
    srcmat->extra = def.extra;
    if (def.extra.empty() && DisplayNameMatches(def.display_name, "special passthrough vr"))
        srcmat->SetExtraFlag(SourceMaterial::EXTRA_PASSTHROUGH, 1);
    srcmat->rough_settings = def.pbr.find('r') != std::string::npos;
    srcmat->metal_settings = def.pbr.find('m') != std::string::npos;
    srcmat->has_texture = textured;
    srcmat->width_inches = textured ? static_cast<float>(def.width) : 1;
    srcmat->height_inches = textured ? static_cast<float>(def.height) : 1;
    srcmat->width_meters = (textured ? def.width : 1) * QCommand::SCALE;
    srcmat->height_meters = (textured ? def.height : 1) * QCommand::SCALE;
    srcmat->allocate_secondary_pbr_tex =
        textured && def.pbr.find_first_of("nrm") != std::string::npos;
    if (textured) {
        srcmat->pixels_width = def.pixel_width;
        srcmat->pixels_height = def.pixel_height;
    }
    UpdateSolidColor(*srcmat);
}

std::shared_ptr<SourceMaterial>
Materials::BuildTemporaryMaterialFromTexture(const std::string& name,
                                             std::string external_file_name)
{
    auto material = std::make_shared<SourceMaterial>();
    material->name = material->display_name = name;
    material->external_file_name = std::move(external_file_name);
    material->has_texture = true;
    return material;
}

std::shared_ptr<SourceMaterial> Materials::GetMaterialFromIndex(int i) const
{
    if (i < 0 || i >= GetNonDefaultMaterialCount() || !srcmaterials[static_cast<size_t>(i)])
        return default_material;
    return srcmaterials[static_cast<size_t>(i)];
}

int Materials::GetMaterialIndex(const std::string& name) const
{
    auto found = reverse_names.find(name);
    return found == reverse_names.end() ? -1 : found->second;
}

std::shared_ptr<SourceMaterial> Materials::GetSourceMaterialByName(const std::string& name) const
{
    const int index = GetMaterialIndex(name);
    return index < 0 ? nullptr : srcmaterials[static_cast<size_t>(index)];
}

std::vector<std::shared_ptr<SourceMaterial>> Materials::GetAllModelMaterials() const
{
    std::vector<std::shared_ptr<SourceMaterial>> all{default_material};
    all.insert(all.end(), srcmaterials.begin(), srcmaterials.end());
    return all;
}

bool Materials::ShowsVideo(const SourceMaterial& srcmat)
{
    const auto front = srcmat.variants.Get()->front;
    return front && front->texture && front->texture->texture &&
           front->texture->texture != srcmat.must_free_tex;
}

void Materials::UpdateSolidColor(SourceMaterial& srcmat, bool quick_only)
{
    if (srcmat.is_default_material) {
        Log::Error("UpdateSolidColor() called on default material");
        return;
    }
    std::shared_ptr<HSTexture> texture;
    if (srcmat.has_texture || ShowsVideo(srcmat)) {
        if (auto current = srcmat.variants.Get()->front)
            texture = current->texture;
        const bool fits = texture && texture->texture &&
                          (texture->has_pbr_texture == srcmat.allocate_secondary_pbr_tex ||
                           srcmat.must_free_video);
        if (fits) // the record may have changed how large it repeats
            texture->texsize = {1 / srcmat.width_inches, 1 / srcmat.height_inches};
        else
            texture = MakePlaceholder(srcmat);
    } else {
        SetMustFreeTex(srcmat, {}, {});
    }
    ApplyHSMaterial(srcmat, std::move(texture), !quick_only);
    const uint8_t edge_slot = srcmat.edge_color_index;
    if (edge_slot >= 2)
        ZozeRevezu::SetEdgeColorByIndex(edge_slot, srcmat.color);
}

// Until its picture comes, a textured material shows its colour: as a picture, so that no face has
// to be built anew for the real one.
std::shared_ptr<HSTexture> Materials::MakePlaceholder(SourceMaterial& srcmat)
{
    constexpr Color PBR_DEFAULT_COLOR{0.5f, 0.5f, 1, 0};
    Color color = srcmat.color;
    color.a = 1;
    Ref<Texture> tex = OnePixel(color, true), pbr_tex;
    if (srcmat.allocate_secondary_pbr_tex)
        pbr_tex = OnePixel(PBR_DEFAULT_COLOR, false);
    SetMustFreeTex(srcmat, tex, pbr_tex);
    srcmat.transparency_in_texture = false;
    srcmat.tex_alpha_is_known_uniformly_1 = true;
    return std::make_shared<HSTexture>(tex, Vector2(1, 1), false, pbr_tex);
}

void Materials::UpdateTextureAndPBRTexture(SourceMaterial& srcmat, Ref<Texture> tex,
                                           Ref<Texture> pbr_tex)
{
    SetMustFreeTex(srcmat, tex, pbr_tex);
    ShowTexture(srcmat, tex, pbr_tex);
}

void Materials::ShowVideo(SourceMaterial& srcmat, Ref<Texture> picture)
{
    srcmat.transparency_in_texture = false;
    SetMustFreeTex(srcmat, {}, {});
    ShowTexture(srcmat, picture, {});
}

void Materials::ShowPlainAgain(SourceMaterial& srcmat)
{
    ApplyHSMaterial(srcmat, srcmat.has_texture ? MakePlaceholder(srcmat) : nullptr, true);
}

void Materials::ShowTexture(SourceMaterial& srcmat, Ref<Texture> tex, Ref<Texture> pbr_tex)
{
    std::shared_ptr<HSTexture> texture;
    if (tex)
        texture = std::make_shared<HSTexture>(
            tex, Vector2(1 / srcmat.width_inches, 1 / srcmat.height_inches),
            srcmat.transparency_in_texture, pbr_tex);
    ApplyHSMaterial(srcmat, std::move(texture), true);
}

void Materials::ApplyHSMaterial(SourceMaterial& srcmat, std::shared_ptr<HSTexture> texture,
                                bool update_material_dialog)
{
    const auto current = srcmat.variants.Get()->front;
    if (texture && current && current->texture && current->texture != texture &&
        current->texture->TryUpdateWith(*texture)) {
        texture = current->texture;
        std::lock_guard hold(matupdates->lock);
        matupdates->updated_in_place = true;
    }
    const unsigned flags = srcmat.SpecialPassthrough() ? unsigned{HSMaterial::Passthrough} : 0;
    auto material = std::make_shared<HSMaterial>(srcmat.color, flags, std::move(texture),
                                                 srcmat.GetUniformRoughMetal());
    material->for_image = srcmat.for_image;
    if (current && (current->IsTransparent() || material->IsTransparent()) && !LoadingModel())
        SceneLoader::Get<VSM_Quorvane>()->RecomputeIncremental();
    ApplyMaterialReplacement(srcmat, std::move(material));
    if (update_material_dialog)
        CreatedNewMaterial();
    else if (auto painting = Offered<IPaintingSide>())
        painting->UpdateCurrentMaterial();
}

void Materials::CreatedNewMaterial()
{
    if (std::exchange(created_new_material, true))
        return;
    SceneLoader::OneShotEvent([table = Ref<Materials>(this)] {
        if (!table)
            return;
        table->created_new_material = false;
        if (auto painting = Offered<IPaintingSide>()) {
            painting->UpdateMaterialInPaintBucket();
            painting->UpdateAllMaterials();
        }
    });
}

void Materials::AdjustShadersForQuality()
{
    SceneLoader::Get<VSM_Quorvane>()->RecomputeIncremental();
    auto root = Offered<IModelRoot>();
    if (const auto geometry = root ? root->CurrentGeometry() : nullptr)
        geometry->UpdateEdgeStyle();
    CustomWarehouse::ComputeVSMShadow();
}

void Materials::ApplyMaterialReplacement(SourceMaterial& srcmat,
                                         std::shared_ptr<HSMaterial> new_material)
{
    std::lock_guard hold(matupdates->lock);
    srcmat.SetHSMaterial(std::move(new_material), {}, matupdates.get());
    if (matupdates->updated_in_place || !matupdates->old_materials.empty())
        PostHandOver();
}

void Materials::SetMustFreeTex(SourceMaterial& srcmat, Ref<Texture> tex, Ref<Texture> pbr_tex)
{
    for (auto [owned, next] :
         {std::pair{&srcmat.must_free_tex, tex}, {&srcmat.must_free_tex2, pbr_tex}}) {
        if (*owned == next)
            continue;
        DestroyBehindFaces(*owned);
        *owned = next;
    }
}

void Materials::DestroyBehindFaces(Ref<Object> thing)
{
    if (!thing)
        return;
    left_behind.push_back(thing);
    PostHandOver();
}

void Materials::PostHandOver()
{
    if (std::exchange(matupdates_pending_event, true))
        return;
    SceneLoader::OneShotEvent([table = Ref<Materials>(this)] {
        if (table)
            table->HandOver();
    });
}

// Many changes of one round leave together.
void Materials::HandOver()
{
    matupdates_pending_event = false;
    auto root = Offered<IModelRoot>();
    const auto geometry = root ? root->CurrentGeometry() : nullptr;
    bool in_place, replaced;
    {
        std::lock_guard hold(matupdates->lock);
        in_place = std::exchange(matupdates->updated_in_place, false);
        replaced = !matupdates->old_materials.empty();
        if (!geometry) {
            matupdates->old_materials.clear();
            matupdates->must_walk = false;
        }
    }
    if (geometry && in_place && root->Renderer())
        root->Renderer()->MaterialsHaveBeenUpdated();
    if (geometry && replaced)
        geometry->bkgnd_thread->RApplyMaterialReplacements(matupdates);
    // Behind that request no face is drawn with them any more.
    if (!left_behind.empty())
        GeomBkgndThread::RDoLaterInMainThread(geometry ? geometry->bkgnd_thread : nullptr,
                                              [things = std::exchange(left_behind, {})] {
                                                  for (Ref<Object> thing : things)
                                                      Destroy(thing);
                                              });
}

void Materials::DestroySourceMaterials(std::vector<std::shared_ptr<SourceMaterial>> gone)
{
    std::erase(gone, nullptr);
    if (gone.empty())
        return;
    for (auto& srcmat : gone)
        srcmat->material_was_freed = true;
    SceneLoader::OneShotEvent([table = Ref<Materials>(this), gone = std::move(gone)] {
        if (!table)
            return;
        for (auto& srcmat : gone) {
            if (auto free_video = std::exchange(srcmat->must_free_video, nullptr))
                free_video();
            table->SetMustFreeTex(*srcmat, {}, {});
            table->ApplyMaterialReplacement(*srcmat, nullptr);
        }
    });
}
