// Stands in for the model's root until it is built: an object of that name and class.

#include "engine/frame/Log.h"
#include "engine/scene/Template.h"
#include "model/Model.h"

ENGINE_COMPONENT(Model)

void Model::OnCreated()
{
    engine::Log::Info("The model root isn't built yet: no model can be shown");
}
