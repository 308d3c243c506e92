// What rooms that aren't built yet will put in place.

#include "engine/frame/Log.h"
#include "render/ModelFeed.h"

// Mesh colliders will be made here from the buffers of faces, from
// AddRemoveFaces::colliders_changed_from on.
void ModelFeed::Th_PrepareMeshCollidersData()
{
    static std::once_flag said;
    std::call_once(said, [] { engine::Log::Warning("The model has no colliders yet"); });
}
