#pragma once
// Keeps the list of what stands on a canvas and merges it into one mesh. The outermost canvas does
// this for those nested in it, too; their painters only keep their own list of graphics.

#include "engine/ui/Painting.h"

namespace engine {

class CanvasPainter {
public:
    explicit CanvasPainter(Canvas& canvas) : canvas(canvas) {}

    void Settle(); // lists and depths, after objects came, went or moved in the tree
    void Update(); // then sizes, texts and the picture
    std::vector<Ref<Graphic>> graphics;
    Owned<Mesh> mesh;

private:
    struct Clip { // a mask's corners in the canvas, clockwise
        int outer = -1;
        std::array<Vector2, 4> corners;
        bool operator==(const Clip&) const = default;
    };
    struct Node { // every active object below the canvas, parents first
        Transform* transform = nullptr;
        RectTransform* rectangle = nullptr;
        int parent = -1;
        bool mask = false;
        Matrix4x4 place{1}; // in the canvas
        int clip = -1, inner_clip = -1;
    };
    struct Item { // every graphic, in painting order
        Graphic* graphic = nullptr;
        Canvas* owner = nullptr;
        int node = 0;
        Painting painting;
        Outline* outline = nullptr;
        Color outline_color;
        Vector2 outline_distance{0};
        Color color;
        Ref<Material> material;
        Rect area;
        Matrix4x4 place{0};
        int clip = -1;
    };

    bool Changed() const; // since Settle
    void Visit(Transform& transform, int parent, Canvas* owner, std::vector<Item>& old);
    bool SizeToTexts();
    bool Place();
    bool Repaint(Item& item);
    void Merge();
    void Append(Item& item, const PaintRun& run, Vector2 shift, const Color* color);
    bool ClipTo(const Clip& clip, std::vector<PaintVertex>& polygon) const;

    Canvas& canvas;
    uint64_t structure = 0; // the version of the tree below when the lists were made
    std::vector<Node> nodes;
    std::vector<Item> items;
    std::vector<Clip> clips;
    struct Batch {
        Ref<Material> material;
        Ref<Texture> texture;
    };
    std::vector<Batch> batches;
};

} // namespace engine
