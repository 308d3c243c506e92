#include "tools/overlays/StaticGroupFrames.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "geometry/ComponentDefinition.h"
#include "geometry/Geometry.h"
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

std::optional<NotAlignedBounds> StaticGroupFrames::TryGetNABounds(const GroupGeometry& topggeom,
                                                                  float expand_extra)
{
    constexpr float APART = 0.01f; // metres between a group and its frame
    const auto& bounds = topggeom.gdef->cdef->external_cdef_bounds;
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
            const auto box = TryGetNABounds(*child, 0);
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
