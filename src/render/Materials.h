#pragma once
// The model's materials, as the desktop names and numbers them. The geometry thread gets the table
// at the start of an update; later changes of colour show at once, without building faces anew.
//
// Main thread.

#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/SceneLoader.h"
#include "engine/gpu/Shader.h"
#include "engine/scene/Template.h"
#include "geometry/SourceMaterial.h"
#include "wire/QCommand.h"

class Geometry;
class HSTexture;

class Materials : public engine::DataAsset, public IResourceWithStart {
public:
    class SourceUV; // SourceUV.h: how the texture of a picked face lies

    engine::Ref<engine::Shader> pbrBuilderShader;

    // Front (1, 1, 1), back bluish grey; takes the material of the placed group.
    std::shared_ptr<SourceMaterial> default_material;

    void Start() override;
    void ClearMaterials(); // a new model begins
    // Of a model that is edited here: steps that can be undone, and faces that they bring back,
    // hold materials that have left the table. Such a material stays whole, and comes back by its
    // name.
    bool keeps_what_leaves = false;

    // ── Records of the desktop; BadRecord for a name that isn't in the list ──
    // "materials": those whose name stays keep their object.
    void SetNames(std::vector<std::string> new_names);
    void ImportMaterial(const QCommand& command); // "material"
    // "texture": a picture file, or plain rows. What can't be read leaves the material as it was.
    void ImportTexture(const QCommand& command);
    void ImportPBRMaterial(const QCommand& command);        // "pbrmat"
    void TryReplaceMaterialByName(const std::string& name); // "select_mat"

    // ── The table ──
    std::shared_ptr<SourceMaterial> GetDefaultMaterial() const { return default_material; }
    std::shared_ptr<SourceMaterial> GetMaterialFromIndex(int i) const; // the default one for none
    std::shared_ptr<SourceMaterial>
    GetSourceMaterialByName(const std::string& name) const;                    // or none
    int GetMaterialIndex(const std::string& name) const;                       // or -1
    std::vector<std::shared_ptr<SourceMaterial>> GetAllModelMaterials() const; // default one first
    // Some may be none: their record hasn't come yet.
    const std::vector<std::shared_ptr<SourceMaterial>>& GetNonDefaultModelMaterials() const
    {
        return srcmaterials;
    }
    int GetNonDefaultMaterialCount() const { return static_cast<int>(srcmaterials.size()); }
    // Outside the table: of the library, or made from a picture file.
    static std::shared_ptr<SourceMaterial>
    BuildTemporaryMaterialFromTexture(const std::string& name, std::string external_file_name);

    // ── How they look ──
    // After a change of its colour, alpha or extra flags. `quick_only`: while the user drags them.
    void UpdateSolidColor(SourceMaterial& srcmat, bool quick_only = false);
    // Takes both pictures over. `pbr_tex`: normals, roughness, metalness; maybe none.
    void UpdateTextureAndPBRTexture(SourceMaterial& srcmat, engine::Ref<engine::Texture> tex,
                                    engine::Ref<engine::Texture> pbr_tex);
    // The picture stays its player's, until ShowPlainAgain.
    void ShowVideo(SourceMaterial& srcmat, engine::Ref<engine::Texture> picture);
    void ShowPlainAgain(SourceMaterial& srcmat);
    // Once no face is drawn with the old look of what has been changed so far.
    void DestroyBehindFaces(engine::Ref<engine::Object> thing);
    // The longest side that a picture may have, so that all of the model's fit into memory.
    int GetMaximumTextureSize(const SourceMaterial* srcmat);
    static std::vector<uint8_t> GetTextureAsPng(engine::Ref<engine::Texture> texture,
                                                bool transparency);
    void AdjustShadersForQuality(); // after a change of the display's quality

    // ── The one in the paint bucket ──
    std::shared_ptr<SourceMaterial> GetSelectedMaterial() const;
    int GetSelectedMaterialIndex() const; // -1: not of this model, or the default one
    const std::shared_ptr<SourceUV>& GetSelectedMaterialSourceUV() const
    {
        return selected_source_uv;
    }
    void SetSelectedMaterial(std::shared_ptr<SourceMaterial> material,
                             std::shared_ptr<SourceUV> source_uv);
    // All 0: it is the default one, has a texture or lets light through.
    engine::Color GetSelectedMaterialOpaqueColor() const;

    // ── The quick palette: those used last, the latest first ──
    static constexpr size_t N_QUICK_ACCESS = 11;
    static constexpr int N_QUICK_ACCESS_WIDTH = 3; // in a row
    const std::vector<std::shared_ptr<SourceMaterial>>& GetQuickAccessMaterials();
    void AddQuickAccessMaterial(std::shared_ptr<SourceMaterial> srcmat);

    // Tells the bucket and the list of materials, once for all changes of a round.
    void CreatedNewMaterial();

private:
    // Its picture belongs to a player. Plain materials may show one, too.
    static bool ShowsVideo(const SourceMaterial& srcmat);
    void ShowTexture(SourceMaterial& srcmat, engine::Ref<engine::Texture> tex,
                     engine::Ref<engine::Texture> pbr_tex);
    std::shared_ptr<HSTexture> MakePlaceholder(SourceMaterial& srcmat);
    void ApplyHSMaterial(SourceMaterial& srcmat, std::shared_ptr<HSTexture> texture,
                         bool update_material_dialog);
    void ApplyMaterialReplacement(SourceMaterial& srcmat, std::shared_ptr<HSMaterial> new_material);
    void SetMustFreeTex(SourceMaterial& srcmat, engine::Ref<engine::Texture> tex,
                        engine::Ref<engine::Texture> pbr_tex);
    void PostHandOver();
    void HandOver();
    void DestroySourceMaterials(std::vector<std::shared_ptr<SourceMaterial>> gone);
    void KeepFirstQuickAccessMaterials();
    engine::Ref<engine::Material> PbrBuilder();

    std::vector<std::string> names;
    std::unordered_map<std::string, int> reverse_names;        // the last index of a repeated name
    std::vector<std::shared_ptr<SourceMaterial>> srcmaterials; // empty until their record comes
    std::unordered_map<std::string, std::shared_ptr<SourceMaterial>> out_of_table; // but kept
    std::shared_ptr<MaterialUpdates> matupdates = std::make_shared<MaterialUpdates>();
    bool matupdates_pending_event = false, created_new_material = false;
    std::vector<engine::Ref<engine::Object>>
        left_behind;           // to be destroyed behind the next hand-over
    int _maximum_tex_size = 0; // 0: not computed yet
    engine::Owned<engine::Material> pbr_builder_mat;

    std::string selected_name;                             // empty: none of the model's
    std::shared_ptr<SourceMaterial> selected_extra_srcmat; // instead: one from outside the table
    std::shared_ptr<SourceUV> selected_source_uv;
    std::vector<std::shared_ptr<SourceMaterial>> quick_access_mats;
};
