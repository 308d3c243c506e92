#pragma once
// A material of the model as the desktop defines it. The material table owns and changes it, on the
// main thread; definitions and placed groups refer to it, and the geometry thread reads it while it
// builds them. Each material is one shared object: a change of its colour changes no geometry.

#include <atomic>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "core/Published.h"
#include "engine/scene/Object.h"

namespace engine {
class Texture;
}
class HSMaterial;

// Renderer materials that were replaced since the last hand-over to the geometry thread.
struct MaterialUpdates {
    std::mutex lock; // guards all of it; the renderer's work is done outside
    bool updated_in_place = false;
    std::vector<std::shared_ptr<HSMaterial>> old_materials;
    bool must_walk = false; // some have a successor, so their faces are rebuilt, not just removed
};

class SourceMaterial : public std::enable_shared_from_this<SourceMaterial> {
public:
    // A colour that one thread sets while others read it. They may see it half changed for a
    // moment.
    class SharedColor {
    public:
        SharedColor(engine::Color c) : r(c.r), g(c.g), b(c.b), a(c.a) {}
        SharedColor& operator=(engine::Color c)
        {
            r = c.r, g = c.g, b = c.b, a = c.a;
            return *this;
        }
        operator engine::Color() const { return {r, g, b, a}; }
        std::atomic<float> r, g, b, a;
    };

    std::string name; // the key in the material table
    std::string display_name;
    SharedColor color = engine::Color{1, 1, 1, 1};
    bool is_default_material = false; // stands for the material of the placed group
    std::atomic<bool> has_texture = false;
    std::atomic<bool> transparency_in_texture = false; // the loaded picture has clear pixels
    bool for_image = false;                            // of an image entity
    // How large the texture repeats; 1 inch without one.
    std::atomic<float> width_inches = 1, height_inches = 1;
    std::atomic<double> width_meters = 0.0254, height_meters = 0.0254;
    int pixels_width = 0, pixels_height = 0; // as announced; 0: unknown
    std::string external_file_name;          // only of materials from a library or a file

    static constexpr int EXTRA_NOWALK = 0;      // nobody teleports onto such faces
    static constexpr int EXTRA_PASSTHROUGH = 1; // they show the real room
    std::vector<double> extra;                  // a flag is set when its value is above 0

    bool allocate_secondary_pbr_tex = false;
    bool rough_settings = false, metal_settings = false; // the desktop sends a value
    bool tex_alpha_is_known_uniformly_1 = false;
    engine::Vector2 uniform_rough_metal{1, 0}; // roughness, metalness

    engine::Ref<engine::Texture> must_free_tex, must_free_tex2; // owned: colour and PBR
    std::function<void()> must_free_video; // stops and deletes this one's video

    // How often the geometry thread has used it.
    std::atomic<uint64_t> usage_count = 0;
    // The slot of edges in this colour, given by the geometry thread. 0: none is free.
    static constexpr uint8_t EDGE_COLOR_INDEX_NOT_ASSIGNED = 1;
    std::atomic<uint8_t> edge_color_index = EDGE_COLOR_INDEX_NOT_ASSIGNED;
    std::atomic<bool> material_was_freed = false; // left the table; its edge slot is free again

    // The renderer's materials for this one, replaced as a whole.
    struct Variants {
        std::shared_ptr<HSMaterial> front, back;
        std::shared_ptr<HSMaterial> front_alt, back_alt; // outside the opened group
    };
    Published<Variants> variants;

    SourceMaterial() = default;
    SourceMaterial(const SourceMaterial&) = delete;

    // Any thread. Plain grey until the table has set one.
    std::shared_ptr<HSMaterial> GetHSMaterial(bool alt, bool back);
    // Main thread. Keeps an old renderer material that can take over the new values; notes the
    // others in `updates`, whose lock the caller holds. Without a back, the front serves for both
    // sides.
    void SetHSMaterial(std::shared_ptr<HSMaterial> front, std::shared_ptr<HSMaterial> back = {},
                       MaterialUpdates* updates = nullptr);

    double GetExtraFlag(int index) const
    {
        return index >= 0 && index < static_cast<int>(extra.size()) ? extra[index] : 0;
    }
    void SetExtraFlag(int index, double value)
    {
        if (index >= static_cast<int>(extra.size()))
            extra.resize(index + 1);
        extra.at(index) = value;
    }
    bool NoWalk() const { return GetExtraFlag(EXTRA_NOWALK) > 0; }
    bool SpecialPassthrough() const { return GetExtraFlag(EXTRA_PASSTHROUGH) > 0; }
    bool IsFullyOpaque() const
    {
        return color.a > 0.99f && !(has_texture && transparency_in_texture);
    }
    engine::Vector2 GetUniformRoughMetal() const;
};
