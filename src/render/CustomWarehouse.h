#pragma once
// A model that has become the room in place of the studio. It is kept as a file of plain meshes and
// pictures in the data folder, and loaded at every start. A new one is tried out first: DumpNew,
// Reload(false), then either ConfirmNewFile and StoreUpdatedRegistry, or RemoveNewFile and
// LoadFromRegistry(true). Back to the studio: ResetStandardWarehouse and RemoveNewFile, then either
// StoreUpdatedRegistry or LoadFromRegistry(true).
//
// Main thread.

#include <filesystem>

#include "engine/gpu/Shader.h"
#include "engine/scene/Template.h"

class CustomWarehouse : public engine::DataAsset {
public:
    static constexpr int CUSTOM_WAREHOUSE_MESH_LAYER = 19;

    // ── Set in the asset ──
    engine::Ref<engine::SceneObject> customWarehousePrefab;
    engine::Ref<engine::Material> fadingPolygonMatQ, transparentPolygonMatQ;
    engine::Ref<engine::Material> shiftableMatQ, shiftableNoTexMat;
    engine::Ref<engine::Shader> customDepthShader;

    // Finds "Static Geometry" with the studio in it, and returns it.
    static engine::Ref<engine::SceneObject> Initialize();

    // Writes what is shown of the model. Throws when the model is being updated, or when the file
    // can't be written.
    static void DumpNew(bool force_identity_matrix);
    // Shows the kept file (`old`) or the new one. When it is damaged: InvalidDataException, and the
    // studio is back.
    static void Reload(bool old);
    static void ResetStandardWarehouse();
    static bool HasGotCustomWarehouse();

    static void LoadFromRegistry(bool reset_if_null); // the kept one, if there is one
    static void StoreUpdatedRegistry();               // what is shown now is to be kept
    static void ConfirmNewFile(); // the new file takes the place of the kept one
    static void RemoveOldFile();  // unless it is still to be kept
    static void RemoveNewFile();
    static std::filesystem::path GetCustomWarehouseFilename();
    static std::filesystem::path GetNewWarehouseFilename();

    static void ComputeVSMShadow();
    // So that faces in one plane don't flicker. `grey`: how light the face is.
    static void ApplyZShift(engine::Properties& block, float grey, bool for_image);
};
