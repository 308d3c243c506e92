// The material in the paint bucket, and those that were used last.

#include <algorithm>

#include "core/Offered.h"
#include "geometry/FaceDefinition.h"
#include "render/IPaintingSide.h"
#include "render/SourceUV.h"
#include "render/TextureProjection.h"

using namespace engine;

// ── The selected one ──

std::shared_ptr<SourceMaterial> Materials::GetSelectedMaterial() const
{
    return selected_extra_srcmat ? selected_extra_srcmat
                                 : GetMaterialFromIndex(GetSelectedMaterialIndex());
}

int Materials::GetSelectedMaterialIndex() const
{
    return selected_extra_srcmat ? -1 : GetMaterialIndex(selected_name);
}

void Materials::SetSelectedMaterial(std::shared_ptr<SourceMaterial> material,
                                    std::shared_ptr<SourceUV> source_uv)
{
    const bool from_file = !material->external_file_name.empty();
    selected_name = from_file ? "" : material->name;
    selected_extra_srcmat = from_file ? std::move(material) : nullptr;
    selected_source_uv = std::move(source_uv);
    SceneLoader::OneShotEvent([] {
        if (auto painting = Offered<IPaintingSide>()) {
            painting->UpdateCurrentMaterial();
            painting->PickAnotherMaterial();
        }
    });
}

Color Materials::GetSelectedMaterialOpaqueColor() const
{
    const auto material = GetSelectedMaterial();
    Color color = material->color;
    if (material->is_default_material || material->has_texture || color.a < 0.99f)
        return {0, 0, 0, 0};
    color.a = 1;
    return color;
}

void Materials::TryReplaceMaterialByName(const std::string& name)
{
    const auto in_model = GetSourceMaterialByName(name);
    const auto from_library = selected_extra_srcmat;
    if (!in_model || !from_library)
        return;
    auto source_uv = std::exchange(selected_source_uv, nullptr);
    selected_extra_srcmat = nullptr;
    selected_name = name;

    std::erase(quick_access_mats, in_model);
    auto place = std::find(quick_access_mats.begin(), quick_access_mats.end(), from_library);
    if (place != quick_access_mats.end())
        *place = in_model;
    else
        quick_access_mats.insert(quick_access_mats.begin(), in_model);
    KeepFirstQuickAccessMaterials();

    if (auto painting = Offered<IPaintingSide>()) {
        painting->ActionTakeMaterial(in_model, std::move(source_uv));
        painting->SkmMaterialStillSelected(in_model, from_library);
    }
}

// ── Those used last ──

void Materials::KeepFirstQuickAccessMaterials()
{
    if (quick_access_mats.size() > N_QUICK_ACCESS)
        quick_access_mats.resize(N_QUICK_ACCESS);
}

const std::vector<std::shared_ptr<SourceMaterial>>& Materials::GetQuickAccessMaterials()
{
    if (quick_access_mats.empty()) {
        // The counters go on meanwhile, so each is read once.
        std::vector<std::pair<uint64_t, std::shared_ptr<SourceMaterial>>> used;
        for (const auto& material : srcmaterials)
            if (material)
                used.emplace_back(material->usage_count, material);
        std::stable_sort(used.begin(), used.end(),
                         [](const auto& a, const auto& b) { return a.first > b.first; });
        for (auto& [count, material] : used)
            quick_access_mats.push_back(std::move(material));
        KeepFirstQuickAccessMaterials();
    }
    std::erase_if(quick_access_mats, [](const auto& material) { return material->for_image; });
    return quick_access_mats;
}

void Materials::AddQuickAccessMaterial(std::shared_ptr<SourceMaterial> srcmat)
{
    if (!srcmat->external_file_name.empty())
        return;
    std::erase(quick_access_mats, srcmat);
    quick_access_mats.insert(quick_access_mats.begin(), std::move(srcmat));
    KeepFirstQuickAccessMaterials();
}

// ── How its texture lies ──

Materials::SourceUV::SourceUV(std::shared_ptr<FaceDefinition> fdef, bool on_front,
                              std::shared_ptr<GroupGeometry> ggeom)
    : fdef(std::move(fdef)), on_front(on_front), ggeom(std::move(ggeom))
{
}

bool Materials::SourceUV::Active()
{
    if (!srcmat) {
        bool needs_default_position = false;
        tex_uv = MakeUVQMatrixTex(*fdef, on_front, *ggeom, needs_default_position);
        srcmat = fdef->GetSourceMaterial(on_front);
        const Vector3d origin = fdef->plane.normal * -fdef->plane.distance;
        points = {origin, origin + Vector3d(fdef->ortho_x), origin + Vector3d(fdef->ortho_y)};
    }
    return tex_uv && srcmat->width_inches > 1e-5f && srcmat->height_inches > 1e-5f;
}

Vector2 Materials::SourceUV::InRepeats(Vector4 of_model) const
{
    const Vector4 uv = tex_uv.value() * of_model;
    return {uv.x / srcmat->width_inches, uv.y / srcmat->height_inches};
}
Vector2 Materials::SourceUV::GetUV(Vector3 point) const
{
    return InRepeats(Vector4(point, 1));
}
Vector2 Materials::SourceUV::ChangeAlong(Vector3 way) const
{
    return InRepeats(Vector4(way, 0));
}
