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
#include "engine/gpu/Texture.h"
#include "engine/scene/Template.h"
#include "geometry/SourceMaterial.h"
#include "wire/QCommand.h"

class Geometry;
class HSTexture;

class Materials : public engine::DataAsset, public IResourceWithStart {
public:
    // Front (1, 1, 1), back bluish grey; takes the material of the placed group.
    std::shared_ptr<SourceMaterial> default_material;

    void Start() override;
    void ClearMaterials(); // a new model begins

    // "materials": those whose name stays keep their object.
    void SetNames(std::vector<std::string> new_names);
    // "material"; BadRecord for a name that isn't in the list.
    void ImportMaterial(const QCommand& command);
    // "texture": a picture file, or plain rows. What can't be read leaves the material as it was.
    void ImportTexture(const QCommand& command);
    // The longest side that a picture may have, so that all of the model's fit into memory.
    int GetMaximumTextureSize(const SourceMaterial* srcmat);
    // Takes both pictures over. `pbr_tex`: normals, roughness, metalness; maybe none.
    void UpdateTextureAndPBRTexture(SourceMaterial& srcmat, engine::Ref<engine::Texture> tex,
                                    engine::Ref<engine::Texture> pbr_tex);

    std::shared_ptr<SourceMaterial> GetMaterialFromIndex(int i) const; // the default one for none
    std::shared_ptr<SourceMaterial>
    GetSourceMaterialByName(const std::string& name) const;                    // or none
    int GetMaterialIndex(const std::string& name) const;                       // or -1
    std::vector<std::shared_ptr<SourceMaterial>> GetAllModelMaterials() const; // default one first
    int GetNonDefaultMaterialCount() const { return static_cast<int>(srcmaterials.size()); }

    // After a change of its colour, alpha or extra flags.
    void UpdateSolidColor(SourceMaterial& srcmat);

private:
    void ApplyHSMaterial(SourceMaterial& srcmat, std::shared_ptr<HSTexture> texture);
    void ApplyMaterialReplacement(SourceMaterial& srcmat, std::shared_ptr<HSMaterial> new_material);
    void SetMustFreeTex(SourceMaterial& srcmat, engine::Ref<engine::Texture> tex,
                        engine::Ref<engine::Texture> pbr_tex);
    void PostHandOver();
    void HandOver();
    void DestroySourceMaterials(std::vector<std::shared_ptr<SourceMaterial>> gone);

    std::vector<std::string> names;
    std::unordered_map<std::string, int> reverse_names;        // the last index of a repeated name
    std::vector<std::shared_ptr<SourceMaterial>> srcmaterials; // empty until their record comes
    std::shared_ptr<MaterialUpdates> matupdates = std::make_shared<MaterialUpdates>();
    bool matupdates_pending_event = false;
    std::vector<engine::Ref<engine::Texture>> replaced_textures; // since the last hand-over
    int _maximum_tex_size = 0;                                   // 0: not computed yet
};
