#include "tools/overlays/StaticGroupFrames.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "geometry/ComponentDefinition.h"
#include "model/Model.h"

using namespace engine;

ENGINE_COMPONENT(StaticGroupFrames)

void StaticGroupFrames::OnCreated()
{
    Offer<StaticGroupFrames>(this);
}
void StaticGroupFrames::OnDestroyed()
{
    TakeBack<StaticGroupFrames>(this);
}

// The desktop's estimate. Nobody estimates a local model anew after an edit, so there its groups
// are measured.
static std::optional<Bounds> BoundsOf(const Geometry::ReadAccess& access,
                                      const GroupGeometry& group)
{
    ComponentDefinition& cdef = *group.gdef->cdef;
    const auto geometry = group.geometry.lock();
    if (geometry && geometry->cgeometry && !cdef.is_image)
        return access.ComputeBounds(cdef);
    return cdef.external_cdef_bounds;
}

std::optional<NotAlignedBounds>
StaticGroupFrames::TryGetNABounds(const Geometry::ReadAccess& access, const GroupGeometry& topggeom,
                                  float expand_extra)
{
    constexpr float APART = 0.01f; // metres between a group and its frame
    const auto bounds = BoundsOf(access, topggeom);
    if (!bounds)
        return std::nullopt;
    return NotAlignedBounds(*bounds, topggeom.GetRotatedGDefMatrix(), double(expand_extra + APART));
}

void StaticGroupFrames::UpdateGroupFrames()
{
    if (auto frames = Offered<StaticGroupFrames>())
        frames->Rebuild();
}

void StaticGroupFrames::Rebuild()
{
    const auto overlays = object->GetAll<O_InstancedBoxEdges>();
    std::array<bool, 2> any{};
    for (auto& overlay : overlays)
        overlay->StartAdding();
    const Model& model = *SceneLoader::Get<Model>();
    if (model.frameAroundGroups && model.geometry) {
        auto access = model.geometry->WaitReadAccess();
        for (const auto& child : access->CurrentGroup()->children) {
            const auto box = TryGetNABounds(*access, *child, 0);
            if (!box)
                continue;
            const size_t kind = child->gdef->cdef->is_component_instance ? 1 : 0;
            overlays.at(kind)->Add(*box);
            any[kind] = true;
        }
    }
    for (size_t kind = 0; kind < any.size(); ++kind)
        overlays.at(kind)->SetEnabled(any[kind]);
}
