#include "model/Model.h"

#include "engine/scene/Template.h"

using namespace engine;

ENGINE_TEMPLATE("Model", [](SceneObject& root) { root.Add<Model>(); })

ENGINE_FOLDER("model", {"Model"})
