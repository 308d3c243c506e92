#include "model/Model.h"

#include "engine/scene/Template.h"
#include "render/ZozeRevezu.h"

using namespace engine;

ENGINE_TEMPLATE("Model", [](SceneObject& root) {
    root.Add<Model>()->largeSketchPrefab = Resource<ZozeRevezu>("Model/Renderer");
})

ENGINE_FOLDER("model", {"Model"})
