// What a model is drawn with that has become the room.

#include "engine/scene/Template.h"
#include "render/CustomSceneData.h"
#include "render/CustomWarehouse.h"
#include "render/ShadowVSM.h"

using namespace engine;

ENGINE_MATERIAL("Warehouse/Fading", "WarehouseClear", [](Material&) {})
ENGINE_MATERIAL("Warehouse/Transparent", "WarehouseClear", [](Material&) {})
ENGINE_MATERIAL("Warehouse/Shiftable", "WarehouseSolid", [](Material&) {})
ENGINE_MATERIAL("Warehouse/Without texture", "WarehouseSolid", [](Material&) {})

ENGINE_TEMPLATE("Warehouse/Custom", [](SceneObject& root) {
    auto shadows = SceneObject::Create("ShadowVSM", root.transform)->Add<ShadowVSM>();
    shadows->blurShader = Resource<Shader>("ShadowBlur");
    shadows->numCascades = 4; // a room is smaller than a model may be
})

ENGINE_ASSET("CustomWarehouse", [](CustomWarehouse& warehouse) {
    warehouse.customWarehousePrefab = Resource<SceneObject>("Warehouse/Custom");
    warehouse.fadingPolygonMatQ = Resource<Material>("Warehouse/Fading");
    warehouse.transparentPolygonMatQ = Resource<Material>("Warehouse/Transparent");
    warehouse.shiftableMatQ = Resource<Material>("Warehouse/Shiftable");
    warehouse.shiftableNoTexMat = Resource<Material>("Warehouse/Without texture");
    warehouse.customDepthShader = Resource<Shader>("WarehouseDepth");
})
ENGINE_ASSET("CustomSceneData", [](CustomSceneData&) {})
