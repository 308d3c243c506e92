#include "model/GeomColliders.h"

#include "core/Offered.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "render/CustomSceneData.h"
#include "render/IModelRoot.h"
#include "render/ZozeRevezu.h"

using namespace engine;

static_assert(CustomSceneData::LAYER == GeomColliders::CUSTOMSCENE_LAYER);

namespace {

std::shared_ptr<Geometry> CurrentGeometry()
{
    auto root = Offered<IModelRoot>();
    return root ? root->CurrentGeometry() : nullptr;
}

// False, and the next preparation is under way: something wasn't ready.
bool Apply(const Geometry& geometry)
{
    if (Offered<IModelRoot>()->Renderer()->ApplyMeshColliderData())
        return true;
    geometry.bkgnd_thread->RUpdateColliders();
    return false;
}

} // namespace

void GeomColliders::LazilyUpdateAllVisibleMeshes()
{
    if (const auto geometry = CurrentGeometry())
        Apply(*geometry);
}

std::function<bool()> GeomColliders::MakeCollidersUpdateCheck()
{
    const auto geometry = CurrentGeometry();
    if (!geometry)
        return [] { return true; };
    return [started = geometry->bkgnd_thread->RUpdateColliders(), asked = std::weak_ptr(geometry)] {
        const auto geometry = CurrentGeometry();
        if (!geometry || geometry != asked.lock())
            return true; // that model is gone
        return started() && Apply(*geometry);
    };
}
