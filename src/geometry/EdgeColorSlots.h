#pragma once
// The renderer draws edges in at most 240 colours of their own. Each material that colours edges
// holds one slot, until it is gone. Geometry thread, unless it says otherwise.

#include <array>
#include <cstdint>
#include <memory>
#include <optional>

class Geometry;
class SourceMaterial;

class EdgeColorSlots {
public:
    explicit EdgeColorSlots(Geometry& geometry) : geometry(geometry) {}
    // Any thread. None: Get will give it one.
    static std::optional<uint8_t> Given(const SourceMaterial& srcmat);
    // 0 when all slots are taken, and for the default material and none.
    uint8_t Get(const std::shared_ptr<SourceMaterial>& srcmat);

private:
    Geometry& geometry;
    std::array<std::weak_ptr<SourceMaterial>, 256> edge_color_mats;
    int latest_edge_color_index = 255;
};
