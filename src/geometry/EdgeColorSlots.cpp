#include "geometry/EdgeColorSlots.h"

#include "core/SceneLoader.h"
#include "geometry/EdgeColor.h"
#include "geometry/Geometry.h"
#include "geometry/IModelFeed.h"
#include "geometry/SourceMaterial.h"

std::optional<uint8_t> EdgeColorSlots::Given(const SourceMaterial& srcmat)
{
    if (srcmat.is_default_material)
        return 0;
    const uint8_t index = srcmat.edge_color_index;
    return index == SourceMaterial::EDGE_COLOR_INDEX_NOT_ASSIGNED ? std::nullopt
                                                                  : std::optional(index);
}

uint8_t EdgeColorSlots::Get(const std::shared_ptr<SourceMaterial>& srcmat)
{
    constexpr int FIRST = int(EdgeColor::CustomBase), LAST = int(EdgeColor::CustomLast);
    if (!srcmat)
        return 0;
    if (const auto given = Given(*srcmat))
        return *given;

    int i = latest_edge_color_index;
    for (int probes = FIRST; probes <= LAST; probes++) {
        i = i + 1 > LAST ? FIRST : i + 1;
        auto owner = edge_color_mats[i].lock();
        if (owner && !owner->material_was_freed)
            continue;
        latest_edge_color_index = i;
        edge_color_mats[i] =
            srcmat->weak_from_this(); // `srcmat` may be a share, which ends earlier
        geometry.huge_sketch->Th_SetEdgeColorByIndex(i, srcmat->color);
        return srcmat->edge_color_index = static_cast<uint8_t>(i);
    }

    // Its edges stay black for as long as this model lives.
    if (!geometry.overflow_edge_colors.exchange(true))
        SceneLoader::OneShotEvent([weak = geometry.weak_from_this()] {
            if (auto geometry = weak.lock())
                geometry->UpdateEdgeStyle(); // warns the user
        });
    return srcmat->edge_color_index = 0;
}
