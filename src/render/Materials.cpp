#include "render/Materials.h"

#include "core/Offered.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "geometry/HSMaterial.h"
#include "render/IModelRoot.h"
#include "render/ZozeRevezu.h"

using namespace engine;

BOOST_DESCRIBE_STRUCT(Materials, (), ())
ENGINE_COMPONENT(Materials)

namespace {

constexpr Color DEFAULT_FRONT_COLOR{1, 1, 1, 1};
constexpr Color DEFAULT_BACK_COLOR{0.6431f, 0.698f, 0.7333f, 1};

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
    DestroySourceMaterials(std::exchange(srcmaterials, {}));
}

void Materials::SetNames(std::vector<std::string> new_names)
{
    std::vector<std::shared_ptr<SourceMaterial>> table(new_names.size());
    for (size_t i = 0; i < new_names.size(); i++)
        table[i] = GetSourceMaterialByName(new_names[i]);
    std::erase_if(srcmaterials, [&](const auto& old) {
        return std::find(table.begin(), table.end(), old) != table.end();
    });
    DestroySourceMaterials(std::exchange(srcmaterials, std::move(table)));
    names = std::move(new_names);
    reverse_names.clear();
    for (size_t i = 0; i < names.size(); i++)
        reverse_names[names[i]] = static_cast<int>(i);
}

void Materials::ImportMaterial(const QCommand& command)
{
    const int index = GetMaterialIndex(command.name);
    if (index < 0)
        throw BadRecord("no material is called \"" + command.name + "\"");
    auto& srcmat = srcmaterials[static_cast<size_t>(index)];
    if (!srcmat) {
        srcmat = std::make_shared<SourceMaterial>();
        srcmat->name = command.name;
    }
    const QMaterialDef& def = command.material_def;
    srcmat->display_name = def.display_name;
    Color color = QCommand::ColRGB(def.color);
    color.a = def.alpha;
    srcmat->color = color;
    srcmat->extra = def.extra;
    srcmat->rough_settings = def.pbr.find('r') != std::string::npos;
    srcmat->metal_settings = def.pbr.find('m') != std::string::npos;
    const bool textured = def.width > 0;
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

void Materials::UpdateSolidColor(SourceMaterial& srcmat)
{
    if (srcmat.is_default_material) {
        Log::Error("UpdateSolidColor() called on default material");
        return;
    }
    // Until its picture comes, a textured material shows its colour.
    auto current = srcmat.variants.Get()->front;
    ApplyHSMaterial(srcmat, srcmat.has_texture && current ? current->texture : nullptr);
    if (srcmat.edge_color_index >= 2)
        ZozeRevezu::SetEdgeColorByIndex(srcmat.edge_color_index, srcmat.color);
}

void Materials::UpdateTextureAndPBRTexture(SourceMaterial& srcmat, Ref<Texture> tex,
                                           Ref<Texture> pbr_tex)
{
    SetMustFreeTex(srcmat, tex, pbr_tex);
    std::shared_ptr<HSTexture> texture;
    if (tex)
        texture = std::make_shared<HSTexture>(
            tex, Vector2(1 / srcmat.width_inches, 1 / srcmat.height_inches),
            srcmat.transparency_in_texture, pbr_tex);
    ApplyHSMaterial(srcmat, std::move(texture));
}

void Materials::ApplyHSMaterial(SourceMaterial& srcmat, std::shared_ptr<HSTexture> texture)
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
    ApplyMaterialReplacement(srcmat, std::move(material));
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
        if (*owned)
            replaced_textures.push_back(*owned);
        *owned = next;
        PostHandOver();
    }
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
    if (!replaced_textures.empty())
        GeomBkgndThread::RDoLaterInMainThread(geometry ? geometry->bkgnd_thread : nullptr,
                                              [textures = std::exchange(replaced_textures, {})] {
                                                  for (Ref<Texture> texture : textures)
                                                      Destroy(texture);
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
            table->SetMustFreeTex(*srcmat, {}, {});
            table->ApplyMaterialReplacement(*srcmat, nullptr);
        }
    });
    _maximum_tex_size = 0;
}
