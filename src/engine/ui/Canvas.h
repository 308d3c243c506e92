#pragma once
// Rectangles, canvases and the graphics on them.

#include "engine/gpu/Camera.h"

namespace engine {

enum class CanvasMode { World, Camera, Screen };
class Graphic;
class RectTransform : public Transform { // in place of the plain transform below a canvas
public:
    static Ref<SceneObject> Create(std::string name, Ref<Transform> parent);
    Vector2 Pivot() const;
    Vector2 AnchorMin() const;
    Vector2 AnchorMax() const;
    Vector2 OffsetMin() const;
    Vector2 OffsetMax() const; // from the anchors to the lower left and upper right corner
    void SetPivot(Vector2 p);
    void SetAnchors(Vector2 min, Vector2 max);
    void SetOffsets(Vector2 min, Vector2 max);
    void SetSize(int axis, float size); // keeps the anchors; axis 0 is x
    void SetInset(int axis, bool from_far_side, float inset,
                  float size); // from an edge of the parent
    Rect Area() const;         // local units, the pivot at (0, 0)
    std::array<Vector3, 4>
    Corners() const; // local: lower left, upper left, upper right, lower right
};
class Canvas : public Component {
public:
    CanvasMode mode = CanvasMode::World;
    Ref<Camera> event_camera; // the pixel grid of its hit tests
    int sorting_layer = 0, sorting_order = 0;
    float pixels_per_unit = 1;
    const std::vector<Ref<Graphic>>&
    Graphics() const; // of this canvas, not of nested ones, in order of registration
};
struct CanvasShape {
    Ref<Mesh> mesh;
    Ref<Material> material;
    Ref<Texture> texture;
};
class Graphic : public Component {
public:
    Color color{1, 1, 1, 1};
    Ref<Material> material;
    bool raycast_target = true; // no material: the default one
    int Depth() const;
    bool Culled() const; // -1: not drawn yet
    bool Contains(Vector2 pixel,
                  const Camera& camera) const; // the rectangle as that camera sees it
    virtual bool Accepts(Vector2 pixel,
                         const Camera& camera) const; // own shape, then the masks above
    virtual CanvasShape Build();
    void Redraw(); // Redraw: call Build again
};
class RectGraphic : public Graphic {}; // draws nothing, takes pointers
class Picture : public Graphic {
public:
    Ref<Texture> texture;
    Rect area{0, 0, 1, 1};
};
class RawPicture : public Picture {
}; // a class of its own, so that "the first picture" of a row can be found
class Mask : public Component {}; // clips what is below it, meshes and hits too
class Outline : public Component {
public:
    Color color;
    Vector2 distance{1};
};
struct SelfSizing {
    virtual void SizeAlong(int axis) = 0;
}; // a component's interface: asked for x, then y, when a text below changed

} // namespace engine
