/*
 * Lays out rectangles and turns the graphics of a canvas into one shape for the renderer. A
 * RectTransform derives its size and local position from anchors and offsets whenever its
 * transform is settled, and passes size changes down to its children. Graphics append vertices and
 * indices to a Painting, joined into runs of equal material and texture. The outermost canvas asks
 * its painter for the finished mesh and places it in the world or before the main camera. Reads of
 * a rectangle call LocalPosition first, so that the layout is current.
 */
#include "engine/ui/Canvas.h"

#include "engine/frame/Steps.h"
#include "engine/scene/Life.h"
#include "engine/ui/CanvasPainter.h"

namespace engine {

ENGINE_COMPONENT(RectTransform)
ENGINE_COMPONENT(Canvas)
ENGINE_COMPONENT(Graphic)
ENGINE_COMPONENT(RectGraphic)
ENGINE_COMPONENT(Picture)
ENGINE_COMPONENT(RawPicture)
ENGINE_COMPONENT(Mask)
ENGINE_COMPONENT(Outline)

// Rectangles

Ref<SceneObject> RectTransform::Create(std::string name, Ref<Transform> parent)
{
    return inner::Life::Create(std::move(name), inner::ClassOf<RectTransform>(),
                               parent ? &*parent : nullptr);
}

// The offsets are what counts. The local position follows from them, until someone sets it: then
// they follow.
bool RectTransform::Arrange()
{
    // Reads the parent's size, which works because Settle arranges ancestors first. Without a
    // parent rectangle the frame is a point at the origin, and the size is just the difference of
    // the offsets.
    auto above = dynamic_cast<const RectTransform*>(ParentOrNull());
    Vector2 frame_size = above ? above->size : Vector2(0);
    // The parent's origin is at its pivot, so its lower left corner is at minus pivot times size.
    // Parent size 200, pivot 0.5, anchors 0 and 1, offsets 10 and -10: the frame starts at -100,
    // the rectangle runs from -90 to 90, its size is 180 and its position with pivot 0.5 is 0.
    Vector2 frame_min = above ? -above->pivot * above->size : Vector2(0);
    Vector2 min = frame_min + anchor_min * frame_size + offset_min;
    Vector2 max = frame_min + anchor_max * frame_size + offset_max;
    const bool resized = std::exchange(size, max - min) != size; // counts as a move
    Vector2 at = min + pivot * size;
    Vector2 found(place.position);
    // A position other than the last one arranged was set from outside. Both offsets shift by the
    // same amount, so the rectangle lands there at the same size.
    if (found != arranged) {
        offset_min += found - at;
        offset_max += found - at;
        at = found;
    }
    arranged = at;
    if (found == at)
        return resized;
    // Only x and y follow from the layout; z belongs to whoever set it.
    place.position.x = at.x;
    place.position.y = at.y;
    return true;
}

void RectTransform::Changed()
{
    // Without this Settle could return early, since new anchors or offsets alone don't count as a
    // change.
    Touch();
    LocalPosition(); // arranges
    TellResized();
}

// Whatever comes later is a new size, also for those who never asked for the first one.
void RectTransform::OnCreated()
{
    LocalPosition();
    told_size = size;
}

// Also tells the rectangles below, whose sizes may hang on this one.
void RectTransform::TellResized()
{
    LocalPosition();
    // With the same size nothing below can have been resized on its account, so the walk ends
    // here. told_size is stored before the handlers run, so a nested call at the same size ends
    // here too.
    if (told_size == size)
        return;
    bool first = !told_size;
    told_size = size;
    if (first)
        return;
    // A handler may destroy this object or change its children, so the reference and ChildCount
    // are checked again on every round.
    Ref<RectTransform> self(this);
    CallEach(*object, inner::RESIZED, [](Component& component) { component.OnResized(); });
    for (int i = 0; self && i < ChildCount(); ++i)
        if (auto child = Child(i).As<RectTransform>())
            child->TellResized();
}

Vector2 RectTransform::OffsetMin() const
{
    LocalPosition();
    return offset_min;
}
Vector2 RectTransform::OffsetMax() const
{
    LocalPosition();
    return offset_max;
}

void RectTransform::SetPivot(Vector2 p) // the rectangle stays, its local position changes
{
    // Arranges with the old pivot first, so that a position set but not yet taken into the offsets
    // is read with the pivot it was set under.
    LocalPosition();
    pivot = p;
    Vector3 before = place.position;
    Touch();
    // Arrange would take the unchanged position for a new one.
    auto above = dynamic_cast<const RectTransform*>(ParentOrNull());
    // Lower left corner in the parent's space, worked out as in Arrange. The position then moves
    // by the change of pivot times size: from 0.5 to 0 at size 100 it moves by -50.
    Vector2 min = offset_min;
    if (above)
        min += (anchor_min - above->pivot) * above->size;
    arranged = min + pivot * size;
    SetLocalPosition({arranged.x, arranged.y, before.z});
}
void RectTransform::SetAnchors(Vector2 min, Vector2 max)
{
    LocalPosition();
    anchor_min = min;
    anchor_max = max;
    Changed();
}
void RectTransform::SetOffsets(Vector2 min, Vector2 max)
{
    // Takes a position still waiting into the old offsets. Left for later, it would shift the new
    // ones.
    LocalPosition();
    offset_min = min;
    offset_max = max;
    Changed();
}
void RectTransform::SetSize(int axis, float wanted)
{
    LocalPosition();
    // Splits the growth so that the pivot point stays put: from 100 to 140 with pivot 0.25, the
    // lower side moves by -10 and the upper by +30. Using the difference makes it work for
    // stretched anchors too.
    float grown = wanted - size[axis]; // round the pivot
    offset_min[axis] -= pivot[axis] * grown;
    offset_max[axis] += (1 - pivot[axis]) * grown;
    Changed();
}
void RectTransform::SetInset(int axis, bool from_far_side, float inset, float wanted)
{
    LocalPosition();
    float side = from_far_side ? 1.0f : 0.0f;
    // Both anchors on one side make the size independent of the parent. In a parent 200 wide,
    // inset 10 and width 50 from the far side give offsets -60 and -10, so the rectangle covers
    // 140 to 190.
    anchor_min[axis] = anchor_max[axis] = side;
    offset_min[axis] = from_far_side ? -inset - wanted : inset;
    offset_max[axis] = offset_min[axis] + wanted;
    Changed();
}
Rect RectTransform::Area() const
{
    LocalPosition();
    // In the rectangle's own space, where the pivot is the origin.
    return {-pivot.x * size.x, -pivot.y * size.y, size.x, size.y};
}
std::array<Vector3, 4> RectTransform::Corners() const
{
    Rect a = Area();
    return {Vector3(a.x, a.y, 0), Vector3(a.x, a.y + a.height, 0),
            Vector3(a.x + a.width, a.y + a.height, 0), Vector3(a.x + a.width, a.y, 0)};
}

std::optional<Vector2> PixelToLocal(Vector2 pixel, const Camera& camera, const Transform& rectangle)
{
    // Undoes projection and view to reach the world, then goes into the rectangle's space, where
    // the rectangle lies in the plane z = 0.
    Matrix4x4 to_local =
        rectangle.WorldToLocal() * glm::inverse(camera.Projection() * camera.WorldToCamera());
    // From pixels to clip space, -1 to 1. The lower limit of 1 avoids dividing by zero for a view
    // without pixels.
    float x = pixel.x / float(std::max(camera.PixelWidth(), 1)) * 2 - 1;
    float y = pixel.y / float(std::max(camera.PixelHeight(), 1)) * 2 - 1;
    Vector4 near = to_local * Vector4(x, y, -1, 1), far = to_local * Vector4(x, y, 1, 1);
    Vector3 from = Vector3(near) / near.w, to = Vector3(far) / far.w;
    // Where the line from near to far plane crosses z = 0: from -2 to 6 that is t = 0.25. A
    // parallel line gives NaN or infinity, which the negated test rejects along with crossings
    // outside the view's depth.
    float t = from.z / (from.z - to.z);
    if (!(t >= 0 && t <= 1))
        return std::nullopt;
    return Vector2(glm::mix(from, to, t));
}

static bool Holds(const Rect& area, Vector2 p)
{
    return p.x >= area.x && p.y >= area.y && p.x <= area.x + area.width &&
           p.y <= area.y + area.height;
}

// Canvases

Canvas::Canvas() : painter(std::make_unique<CanvasPainter>(*this)) {}
// Defined here, where CanvasPainter is a complete type, as unique_ptr needs to delete it.
Canvas::~Canvas() = default;

Ref<Canvas> Canvas::Root() const
{
    return object->Above<Canvas>().back();
}

const std::vector<Ref<Graphic>>& Canvas::Graphics() const
{
    // The root's painter settles, while the list returned is this canvas's own. It is a reference
    // to that list, not a copy.
    Root()->painter->Settle();
    return painter->graphics;
}

Renderer::Shape Canvas::ShapeFor(const Camera* camera) const
{
    // A nested canvas yields no shape of its own; only the root does.
    if (Root().Id() != Id())
        return {};
    Matrix4x4 place = transform->LocalToWorld();
    auto rectangle = transform.As<RectTransform>();
    if (mode != CanvasMode::World && rectangle) { // fills the view of the main camera
        if (!camera || camera->object->tag != "MainCamera")
            return {};
        if (mode == CanvasMode::Screen && !camera->target.Id() && !Display::eyes.empty())
            return {}; // made for the window; eyes would have it right before them
        // Size of a pixel in canvas units: 1920 pixels at 2 pixels per unit make a canvas 960
        // wide.
        float unit = 1 / std::max(pixels_per_unit, 1e-6f);
        Vector2 size(float(camera->PixelWidth()) * unit, float(camera->PixelHeight()) * unit);
        // Set only when it differs, because SetSize touches the transform and may tell everything
        // below about a new size.
        for (int axis = 0; axis < 2; ++axis)
            if (rectangle->Area().width != size.x || rectangle->Area().height != size.y)
                rectangle->SetSize(axis, size[axis]);
        // Screen mode sits just behind the near plane, so that it isn't clipped and little can
        // come before it.
        float distance = mode == CanvasMode::Screen ? camera->near_plane * 1.01f : 1;
        // Height of the view at that distance; 60 degrees at distance 1 give about 1.155. Divided
        // by the canvas height it becomes the scale that makes the canvas fill the view.
        float height = camera->orthographic
                           ? 2 * camera->half_height
                           : 2 * distance * std::tan(glm::radians(camera->field_of_view) / 2);
        // From the middle of the rectangle to its pivot, which is the origin of the mesh. Moving
        // by this puts the middle, not the pivot, on the camera's axis.
        Vector2 middle = (rectangle->Pivot() - 0.5f) * size;
        float scale = height / size.y;
        place = camera->transform->LocalToWorld() *
                glm::translate(Matrix4x4(1), {middle.x * scale, middle.y * scale, distance}) *
                glm::scale(Matrix4x4(1), Vector3(scale));
    }
    // Comes after the sizing above, so that the painter works with the rectangle's new size.
    painter->Update();
    Shape shape;
    shape.mesh = painter->mesh.Get();
    if (!shape.mesh)
        return {};
    shape.place = place;
    // Layers go before orders as long as orders stay within -32768 to 32767: layer 2 with order 5
    // gives 131077.
    shape.sorting = sorting_layer * 65536 + sorting_order;
    bool first = true;
    // A turned box is enclosed again by taking all eight corners into the world. The first one
    // starts the bounds, otherwise the world's origin would be included.
    for (int corner = 0; corner < 8; ++corner) {
        Vector3 side((corner & 1) ? 1 : -1, (corner & 2) ? 1 : -1, (corner & 4) ? 1 : -1);
        const Bounds& local = shape.mesh->bounds;
        Vector3 point(place * Vector4(local.center + side * local.extents, 1));
        if (first)
            shape.bounds = Bounds::FromMinMax(point, point);
        shape.bounds.Enclose(point);
        first = false;
    }
    return shape;
}

// Graphics

void Graphic::OnEnabled()
{
    // Rises with each enabling, so a graphic that is switched off and on again gets a later number
    // than those that stayed on.
    static uint64_t last_registered = 0;
    registered = ++last_registered;
}
int Graphic::Depth() const
{
    auto canvases = object->Above<Canvas>();
    // -1 stands for not drawn: no canvas above, or not running. Otherwise the root's painter
    // settles first, so that depth is current.
    if (canvases.empty() || !Running())
        return -1;
    canvases.back()->painter->Settle();
    return depth;
}
Color Graphic::Shown() const
{
    return {color.r * tint.r, color.g * tint.g, color.b * tint.b, color.a * tint.a};
}
bool Graphic::Culled() const
{
    return culled;
}
void Graphic::Redraw()
{
    dirty = true;
}

bool Graphic::Contains(Vector2 pixel, const Camera& camera) const
{
    auto rectangle = transform.As<RectTransform>();
    if (!rectangle)
        return false;
    auto local = PixelToLocal(pixel, camera, *rectangle);
    return local && Holds(rectangle->Area(), *local);
}
bool Graphic::Accepts(Vector2 pixel, const Camera& camera) const
{
    // Every enabled mask with a rectangle has to hold the pixel, so nested masks narrow the area.
    // Disabled ones, and those without a rectangle, don't count.
    for (auto& mask : object->Above<Mask>()) {
        auto rectangle = mask->transform.As<RectTransform>();
        if (!mask->Enabled() || !rectangle)
            continue;
        auto local = PixelToLocal(pixel, camera, *rectangle);
        if (!local || !Holds(rectangle->Area(), *local))
            return false;
    }
    return true;
}

void Graphic::Paint(Painting& into)
{
    CanvasShape shape = Build();
    if (!shape.mesh)
        return;
    const Mesh& mesh = *shape.mesh;
    const Color shown = Shown();
    PaintRun& run = into.Run(shape.material ? shape.material : material, shape.texture);
    // The mesh counts its vertices from 0, but the run may already hold those of other graphics,
    // so indices are shifted by this much.
    uint32_t first = uint32_t(run.vertices.size());
    for (size_t i = 0; i < mesh.vertices.size(); ++i) {
        PaintVertex vertex;
        vertex.position = mesh.vertices[i];
        vertex.color = shown;
        if (i < mesh.normals.size())
            vertex.normal = mesh.normals[i];
        if (i < mesh.uv.size())
            vertex.uv = mesh.uv[i];
        if (i < mesh.colors.size()) {
            auto& c = mesh.colors[i];
            // Vertex colours are bytes, so 255 leaves the shown colour as it is and 0 removes the
            // channel.
            vertex.color = {shown.r * float(c[0]) / 255, shown.g * float(c[1]) / 255,
                            shown.b * float(c[2]) / 255, shown.a * float(c[3]) / 255};
        }
        run.vertices.push_back(vertex);
    }
    for (const SubMesh& part : mesh.sub_meshes) // triangles and quads; lines can't be clipped
        for (size_t i = 0; i < part.indices.size(); i += part.topology == Topology::Quads ? 4 : 3) {
            // Checked access: an index list that ends inside a triangle or quad throws instead of
            // reading past its end.
            auto corner = [&](size_t c) { return first + part.indices.at(i + c); };
            if (part.topology != Topology::Triangles && part.topology != Topology::Quads)
                break;
            // A quad becomes the triangles 0 1 2 and 0 2 3, which keeps its winding.
            run.indices.insert(run.indices.end(), {corner(0), corner(1), corner(2)});
            if (part.topology == Topology::Quads)
                run.indices.insert(run.indices.end(), {corner(0), corner(2), corner(3)});
        }
}

bool Picture::LooksDifferent()
{
    // Stores what it compares, so a change is reported once; a second call right after it returns
    // false.
    bool same = painted == texture && painted_area.x == area.x && painted_area.y == area.y &&
                painted_area.width == area.width && painted_area.height == area.height;
    painted = texture;
    painted_area = area;
    return !same;
}
void Picture::Paint(Painting& into)
{
    if (Shown().a <= 0)
        return;
    // Without a rectangle the quad has no size and covers nothing.
    Rect place = transform.As<RectTransform>() ? transform.As<RectTransform>()->Area() : Rect{};
    into.AddQuad(into.Run(material, texture), place, area, Shown());
}

// What they paint

PaintRun& Painting::Run(Ref<Material> material, Ref<Texture> texture)
{
    // Only the last run is looked at, because joining an earlier one would change what is painted
    // over what: materials A, B, A make three runs. The reference returned holds until another
    // call adds a run, which may move them all.
    if (runs.empty() || runs.back().material != material || runs.back().texture != texture)
        runs.push_back({material, texture, {}, {}});
    return runs.back();
}

void Painting::AddQuad(PaintRun& run, Rect place, Rect area, Color color, float slant)
{
    uint32_t first = uint32_t(run.vertices.size());
    for (int corner = 0; corner < 4; ++corner) { // lower left, upper left, upper right, lower right
        float x = corner >= 2 ? 1.0f : 0.0f, y = corner == 1 || corner == 2 ? 1.0f : 0.0f;
        PaintVertex vertex;
        // Slant pushes a corner sideways in proportion to its height above y = 0: with 0.2, a
        // corner at y = 10 moves by 2 and one at y = 0 stays.
        vertex.position = {place.x + x * place.width + (place.y + y * place.height) * slant,
                           place.y + y * place.height, 0};
        vertex.color = color;
        vertex.uv = {area.x + x * area.width, area.y + y * area.height, 0, 0};
        run.vertices.push_back(vertex);
    }
    run.indices.insert(run.indices.end(),
                       {first, first + 1, first + 2, first, first + 2, first + 3});
}

static Ref<Material> Kept(Ref<Material>& kept, const char* shader)
{
    // Created on first use, and again if the kept reference no longer holds a material.
    if (!kept)
        kept = Material::Create(Resource<Shader>(shader));
    return kept;
}
Ref<Material> CanvasMaterials::Pictures()
{
    // Sharing one material lets Painting::Run join neighbours that also have the same texture.
    static Ref<Material> kept;
    return Kept(kept, "Canvas");
}
Ref<Material> CanvasMaterials::Letters()
{
    static Ref<Material> kept;
    return Kept(kept, "CanvasText");
}

} // namespace engine
