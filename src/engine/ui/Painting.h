#pragma once
// What a graphic paints: triangles in its own units, in runs that share a material and a texture.

#include "engine/ui/Canvas.h"

namespace engine {

struct PaintVertex {
    Vector3 position{0}, normal{0, 0, -1};
    Color color;
    Vector4 uv{0};
};
struct PaintRun {
    Ref<Material> material; // none: the canvas's own for pictures
    Ref<Texture> texture;
    std::vector<PaintVertex> vertices;
    std::vector<uint32_t> indices;
};
struct Painting {
    std::vector<PaintRun> runs;

    PaintRun& Run(Ref<Material> material, Ref<Texture> texture); // the last one if it fits
    void AddQuad(PaintRun& run, Rect place, Rect area, Color color, float slant = 0);
    void Clear() { runs.clear(); }
};

struct CanvasMaterials { // shared by all canvases
    static Ref<Material> Pictures();
    static Ref<Material> Letters();
};

} // namespace engine
