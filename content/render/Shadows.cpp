// The sun's shadows on the model: one for all models of the run.

#include "engine/scene/Template.h"
#include "render/VSM_Quorvane.h"

using namespace engine;

ENGINE_TEMPLATE("Model_Shadows", [](SceneObject& root) {
    root.Add<VSM_Quorvane>();
    Ref<ShadowVSM> maps = SceneObject::Create("ShadowVSM", root.transform)->Add<ShadowVSM>();
    maps->blurShader = Resource<Shader>("ShadowBlur");
})

ENGINE_FOLDER("render", {"Materials", "VideoMaterials", "CustomWarehouse", "CustomSceneData",
                         "Model_Shadows"})
