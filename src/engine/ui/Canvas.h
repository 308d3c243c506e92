#pragma once
// Rectangles, canvases and the graphics on them.
//
// A canvas is painted anew when something on it has changed, just before a camera draws it. Sizes,
// depths and hits are up to date whenever they are read.

#include <memory>

#include "engine/gpu/Camera.h"
#include "engine/scene/Template.h"

namespace engine {

enum class CanvasMode { World, Camera, Screen };
class Canvas;
class Graphic;

class RectTransform : public Transform { // in place of the plain transform below a canvas
public:
    RectTransform() { arranges = true; }
    static Ref<SceneObject> Create(std::string name, Ref<Transform> parent);
    Vector2 Pivot() const { return pivot; }
    Vector2 AnchorMin() const { return anchor_min; }
    Vector2 AnchorMax() const { return anchor_max; }
    Vector2 OffsetMin() const; // from the anchors to the lower left corner
    Vector2 OffsetMax() const; // and to the upper right one
    void SetPivot(Vector2 p);
    void SetAnchors(Vector2 min, Vector2 max);
    void SetOffsets(Vector2 min, Vector2 max);
    void SetSize(int axis, float size); // keeps the anchors; axis 0 is x
    // from an edge of the parent
    void SetInset(int axis, bool from_far_side, float inset, float size);
    Rect Area() const; // local units, the pivot at (0, 0)
    // local: lower left, upper left, upper right, lower right
    std::array<Vector3, 4> Corners() const;

    void OnCreated() override;

protected:
    bool Arrange() override;

private:
    BOOST_DESCRIBE_CLASS(RectTransform, (Transform), (), (),
                         (pivot, anchor_min, anchor_max, offset_min, offset_max, arranged))
    friend class CanvasPainter;
    void Changed();
    void TellResized();
    Vector2 pivot{0.5f}, anchor_min{0.5f}, anchor_max{0.5f}, offset_min{-50}, offset_max{50};
    Vector2 arranged{0}; // where Arrange put it last, in x and y
    Vector2 size{100};
    std::optional<Vector2> told_size; // the size of the last OnResized
};

class CanvasPainter;
class Canvas : public Renderer {
public:
    Canvas();
    ~Canvas() override;
    CanvasMode mode = CanvasMode::World;
    Ref<Camera> event_camera; // the pixel grid of its hit tests
    int sorting_layer = 0, sorting_order = 0;
    float pixels_per_unit = 1;
    // Of this canvas, not of nested ones, in order of registration.
    const std::vector<Ref<Graphic>>& Graphics() const;
    Ref<Canvas> Root() const; // the outermost canvas above it, which paints it; or itself

    Shape ShapeFor(const Camera* camera) const override;

private:
    friend class Graphic;
    friend class CanvasPainter;
    std::unique_ptr<CanvasPainter> painter;
};

struct CanvasShape {
    Ref<Mesh> mesh;
    Ref<Material> material;
    Ref<Texture> texture;
};
struct Painting; // triangles in the graphic's own units, see Painting.h

class Graphic : public Component {
public:
    Color color{1, 1, 1, 1};
    Ref<Material> material; // none: the default one
    bool raycast_target = true;
    Color tint{1, 1, 1, 1}; // what a control lays over the colour to show its state
    Color Shown() const;    // both together
    int Depth() const;      // -1: not drawn yet
    bool Culled() const;    // nothing of it shows inside the masks above
    // The rectangle as that camera sees it.
    bool Contains(Vector2 pixel, const Camera& camera) const;
    // Own shape, then the masks above.
    virtual bool Accepts(Vector2 pixel, const Camera& camera) const;
    virtual CanvasShape Build() { return {}; } // a shape of its own; its lists are copied
    void Redraw();                             // call Build again

    void OnEnabled() override;

protected:
    friend class CanvasPainter;
    // What changes the picture beside colour and size; a different answer paints it anew.
    virtual bool LooksDifferent() { return false; }
    virtual void Paint(Painting& into);

private:
    uint64_t registered = 0; // its place in Graphics()
    int depth = -1;
    bool culled = false, dirty = true;
};
class RectGraphic : public Graphic { // draws nothing, takes pointers
};
class Picture : public Graphic {
public:
    Ref<Texture> texture;
    Rect area{0, 0, 1, 1};

protected:
    bool LooksDifferent() override;
    void Paint(Painting& into) override;

private:
    Ref<Texture> painted;
    Rect painted_area;
};
class RawPicture : public Picture { // a class of its own, so that "the first picture" of a row can
}; // be found
class Mask : public Component { // clips what is below it, meshes and hits too
};
class Outline : public Component {
public:
    Color color;
    Vector2 distance{1};
};
struct SelfSizing { // a component's interface: asked for x, then y, when a text below changed
    virtual ~SelfSizing() = default;
    virtual void SizeAlong(int axis) = 0;
};

// Where the line through that pixel meets the plane of a rectangle, in its local units; none when
// it doesn't, or behind the camera.
std::optional<Vector2> PixelToLocal(Vector2 pixel, const Camera& camera,
                                    const Transform& rectangle);

BOOST_DESCRIBE_STRUCT(Canvas, (Renderer),
                      (mode, event_camera, sorting_layer, sorting_order, pixels_per_unit))
BOOST_DESCRIBE_STRUCT(Graphic, (Component), (color, material, raycast_target))
BOOST_DESCRIBE_STRUCT(RectGraphic, (Graphic), ())
BOOST_DESCRIBE_STRUCT(Picture, (Graphic), (texture, area))
BOOST_DESCRIBE_STRUCT(RawPicture, (Picture), ())
BOOST_DESCRIBE_STRUCT(Mask, (Component), ())
BOOST_DESCRIBE_STRUCT(Outline, (Component), (color, distance))

} // namespace engine
