/*
 * Flattens the objects below the outermost canvas into nodes and graphics, and merges the
 * triangles of those graphics into one mesh with a sub-mesh and a material for each batch. Update
 * sets the order: Settle rebuilds the lists when the tree's version has moved, SizeToTexts lets
 * containers follow their texts, Place works out positions and mask clips, Repaint refreshes what
 * an item keeps from last time, and Merge runs only if one of these found a difference. Nodes,
 * items and clips refer to each other by index, so an index means nothing once its list is
 * rebuilt.
 */
#include "engine/ui/CanvasPainter.h"

#include <algorithm>

#include "engine/gpu/ColorBytes.h"
#include "engine/scene/Life.h"
#include "engine/ui/Text.h"

namespace engine {
namespace {

const Prop MAIN_TEXTURE{"_MainTex"};

Matrix4x4 LocalPlace(const Transform& transform)
{
    // Scaling the columns of the rotation applies the scale first, then the turn, then the move.
    // Unrotated, with scale 2 and position (10, 0, 0), the point (3, 0, 0) lands at (16, 0, 0).
    Matrix4x4 place = glm::mat4_cast(transform.LocalRotation());
    Vector3 scale = transform.LocalScale();
    place[0] *= scale.x;
    place[1] *= scale.y;
    place[2] *= scale.z;
    place[3] = Vector4(transform.LocalPosition(), 1);
    return place;
}

bool operator==(const Rect& a, const Rect& b)
{
    return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
}
bool operator==(const Color& a, const Color& b)
{
    return a.r == b.r && a.g == b.g && a.b == b.b && a.a == b.a;
}

} // namespace

// Goes depth first and adds an object before its children, so a parent's index is smaller than
// theirs; Place relies on that. An inactive object drops out with everything below it.
void CanvasPainter::Visit(Transform& transform, int parent, Canvas* owner, std::vector<Item>& old)
{
    SceneObject& object = *transform.object;
    if (!object.Active())
        return;
    int index = int(nodes.size());
    Node node;
    node.transform = &transform;
    node.rectangle = dynamic_cast<RectTransform*>(&transform);
    node.parent = parent;
    std::vector<Graphic*> own;
    Outline* outline = nullptr;
    for (auto component : object.GetAll<Component>()) {
        if (!component->Enabled())
            continue;
        // A canvas takes over the graphics on its own object as well as those below. They get
        // their owner only after this loop, so the order of the components doesn't matter.
        if (auto nested = component.As<Canvas>()) {
            owner = &*nested;
            if (owner != &canvas)
                owner->painter->graphics.clear();
        } else if (auto graphic = component.As<Graphic>()) {
            own.push_back(&*graphic);
        } else if (component.As<Mask>()) {
            node.mask = true;
        } else if (auto found = component.As<Outline>()) {
            outline = &*found;
        }
    }
    nodes.push_back(node);
    for (Graphic* graphic : own) {
        // Mostly the next one: whatever changed, changed elsewhere.
        auto is_same = [&](const Item& item) { return item.graphic == graphic; };
        // Tries the same position in the old list first, and searches the whole list only when
        // that misses.
        auto kept = old.begin() + ptrdiff_t(std::min(items.size(), old.size()));
        if (kept == old.end() || !is_same(*kept))
            kept = std::find_if(old.begin(), old.end(), is_same);
        Item item;
        // A kept item brings its painting and the values last seen along, which lets Repaint skip
        // it. A graphic without an old item has nothing to reuse and must paint.
        if (kept != old.end())
            item = std::move(*kept);
        else
            graphic->dirty = true;

        item.graphic = graphic;
        item.owner = owner;
        item.node = index;
        item.outline = outline;
        items.push_back(std::move(item));
    }
    for (int i = 0; i < transform.ChildCount(); ++i)
        Visit(*transform.Child(i), index, owner, old);
}

bool CanvasPainter::Changed() const
{
    return structure != inner::Life::Structure(*canvas.transform);
}

void CanvasPainter::Settle()
{
    uint64_t now = inner::Life::Structure(*canvas.transform);
    // Stores the new version before the visit; a further call with an unchanged tree ends here and
    // costs almost nothing.
    if (std::exchange(structure, now) == now)
        return;
    std::vector<Item> old = std::move(items);
    items.clear();
    nodes.clear();
    graphics.clear();
    if (canvas.Running())
        Visit(*canvas.transform, -1, &canvas, old);
    // The layer counts before the order: layer 0 with order 30000 still lies behind layer 1 with
    // order 0. Being stable, the sort keeps tree order among equals, so children cover their
    // parents.
    std::stable_sort(items.begin(), items.end(), [](const Item& a, const Item& b) {
        return std::pair(a.owner->sorting_layer, a.owner->sorting_order) <
               std::pair(b.owner->sorting_layer, b.owner->sorting_order);
    });
    for (Item& item : items) {
        auto& list = item.owner->painter->graphics;
        // The depth is the place in painting order within the owning canvas, so it has to be taken
        // before these lists are sorted by registration below.
        item.graphic->depth = int(list.size());
        list.push_back(item.graphic);
    }
    std::vector<Canvas*> owners;
    // Drops only repeats that are neighbours. An owner can turn up twice when a nested canvas with
    // equal sorting stands among its graphics; sorting its list again changes nothing.
    for (Item& item : items)
        if (owners.empty() || owners.back() != item.owner)
            owners.push_back(item.owner);
    for (Canvas* owner : owners)
        std::stable_sort(
            owner->painter->graphics.begin(), owner->painter->graphics.end(),
            [](Ref<Graphic> a, Ref<Graphic> b) { return a->registered < b->registered; });
    auto is_same = [](const Item& a, const Item& b) {
        return a.graphic == b.graphic && a.owner == b.owner;
    };
    // Moving an item out of the old list leaves its plain pointers to graphic and owner in place,
    // so the old list can still be compared here.
    if (std::ranges::equal(items, old, is_same))
        return;      // something else in the scene changed
    batches.clear(); // what is left of the old list must go, even if nothing new is painted
    clips.clear();
}

// Texts that changed may change the size of what holds them, and that the size of others.
bool CanvasPainter::SizeToTexts()
{
    bool changed = false;
    // Counts by index because Settle, at the end of a round, may replace the whole list.
    for (size_t i = 0; i < items.size(); ++i) {
        auto text = dynamic_cast<Text*>(items[i].graphic);
        if (!text || !text->TakeNewText())
            continue;
        for (auto& sized : text->object->Above<SelfSizing>()) {
            sized->SizeAlong(0);
            sized->SizeAlong(1);
            changed = true;
        }
        // SizeAlong may alter the tree, and the items must match it again before the next one is
        // read.
        if (Changed())
            Settle();
    }
    return changed;
}

// Where everything stands in the canvas. The canvas's own place in the world plays no part, so a
// dialog that a hand carries isn't painted anew.
bool CanvasPainter::Place()
{
    std::vector<Clip> old_clips = std::move(clips);
    clips.clear();
    for (size_t i = 0; i < nodes.size(); ++i) {
        Node& node = nodes[i];
        if (node.rectangle)
            node.rectangle->TellResized();
        // A resize handler may have removed objects that later nodes still point to, so the walk
        // stops. Update sees the same change, settles and places again.
        if (Changed())
            return true;
        // The first clip holds for the object itself, the inner one for its children; they differ
        // only on a mask. A node without a parent keeps the identity as its place, which leaves
        // the canvas's own transform out.
        node.clip = node.inner_clip = -1;
        if (node.parent >= 0) {
            const Node& parent = nodes[size_t(node.parent)];
            node.place = parent.place * LocalPlace(*node.transform);
            node.clip = node.inner_clip = parent.inner_clip;
        }
        // Masks form a chain through the index of the outer one: a mask inside clip 0 becomes clip
        // 1 with outer 0. The corners are kept in canvas units, without depth.
        if (node.mask && node.rectangle) {
            Clip clip;
            clip.outer = node.clip;
            auto corners = node.rectangle->Corners();
            for (size_t c = 0; c < 4; ++c)
                clip.corners[c] = Vector2(node.place * Vector4(corners[c], 1));
            node.inner_clip = int(clips.size());
            clips.push_back(clip);
        }
    }
    // Items compare only the index of their clip, so a mask that moved over graphics at rest has
    // to be noticed here.
    return clips != old_clips;
}

bool CanvasPainter::Repaint(Item& item)
{
    Graphic& graphic = *item.graphic;
    const Node& node = nodes[size_t(item.node)];
    Rect area = node.rectangle ? node.rectangle->Area() : Rect{};
    bool changed = graphic.dirty | !(item.area == area) | !(item.color == graphic.Shown()) |
                   !(item.material == graphic.material);
    // Asked even when a change is already known, so an override that remembers what it saw last
    // stays up to date.
    changed |= graphic.LooksDifferent();
    if (changed) {
        item.area = area;
        item.color = graphic.Shown();
        item.material = graphic.material;
        item.painting.Clear();
        // Cleared before Paint, so that a mark set during painting lasts until the next Update.
        graphic.dirty = false;
        graphic.Paint(item.painting);
    }
    // The outline, the place and the clip matter only when merging. The painting is in the
    // graphic's own units and stays valid, so these report a change without painting again.
    if (item.outline && (!(item.outline_color == item.outline->color) ||
                         item.outline_distance != item.outline->distance)) {
        item.outline_color = item.outline->color;
        item.outline_distance = item.outline->distance;
        changed = true;
    }
    // A mask on the graphic's own object clips what is below it, and the graphic itself too.
    int clip = node.mask ? node.inner_clip : node.clip;
    if (item.place != node.place || item.clip != clip) {
        item.place = node.place;
        item.clip = clip;
        changed = true;
    }
    return changed;
}

void CanvasPainter::Update()
{
    Settle();
    // No batches means that nothing was merged yet or that Settle threw the old result away. Merge
    // leaves at least one batch behind, even for an empty canvas.
    bool changed = batches.empty();
    if (SizeToTexts())
        changed = true;
    // Handlers of a new size may add or remove objects; a dialog that never comes to rest is drawn
    // as it stands.
    for (int round = 0; round < 4; ++round) {
        Settle();
        changed |= Place();
        if (!Changed())
            break;
    }
    // Goes through the whole list even after a change is known, since Repaint also brings the
    // stored values up to date.
    for (Item& item : items)
        changed |= Repaint(item);
    if (changed)
        Merge();
}

// Cuts a convex polygon by one side of the mask after the other, each side working on what the
// last one left. Returns false when fewer than three corners remain; the polygon is then of no
// use.
bool CanvasPainter::ClipTo(const Clip& clip, std::vector<PaintVertex>& polygon) const
{
    for (size_t side = 0; side < 4 && !polygon.empty(); ++side) {
        Vector2 a = clip.corners[side], along = clip.corners[(side + 1) % 4] - a;
        Vector2 b = clip.corners[(side + 2) % 4] - a;
        // The corner opposite the side tells which half is inside. With corners (0, 0), (0, 2),
        // (4, 2), (4, 0) the first side gives 0 * 2 - 2 * 4 = -8, so the turn is -1 and the point
        // (1, 1) yields +2: inside.
        float turn =
            along.x * b.y - along.y * b.x < 0 ? -1.0f : 1.0f; // a mirrored mask turns round
        auto inside = [&](const PaintVertex& v) {
            Vector2 p = Vector2(v.position) - a;
            return turn * (along.x * p.y - along.y * p.x);
        };
        std::vector<PaintVertex> kept;
        for (size_t i = 0; i < polygon.size(); ++i) {
            const PaintVertex& from = polygon[i];
            const PaintVertex& to = polygon[(i + 1) % polygon.size()];
            float d0 = inside(from), d1 = inside(to);
            if (d0 >= 0)
                kept.push_back(from);
            if ((d0 >= 0) == (d1 >= 0))
                continue;
            // One distance is negative and the other isn't, so the divisor can't be zero.
            // Distances of 3 and -1 cut at 0.75 of the way; colour and uv are mixed alike, so the
            // picture doesn't shift at the cut.
            float t = d0 / (d0 - d1);
            PaintVertex cut;
            cut.position = glm::mix(from.position, to.position, t);
            cut.normal = glm::mix(from.normal, to.normal, t);
            cut.uv = glm::mix(from.uv, to.uv, t);
            cut.color = {
                glm::mix(from.color.r, to.color.r, t), glm::mix(from.color.g, to.color.g, t),
                glm::mix(from.color.b, to.color.b, t), glm::mix(from.color.a, to.color.a, t)};
            kept.push_back(cut);
        }
        polygon = std::move(kept);
    }
    return polygon.size() >= 3;
}

void CanvasPainter::Append(Item& item, const PaintRun& run, Vector2 shift, const Color* color)
{
    Mesh& into = *mesh.Get();
    Ref<Material> material = run.material ? run.material : CanvasMaterials::Pictures();
    // Only the last batch may be extended, or painting order would be lost: textures A, A, B, A
    // make three batches. Batches and sub-meshes grow together, so their indices agree.
    if (batches.empty() || batches.back().material != material ||
        batches.back().texture != run.texture) {
        batches.push_back({material, run.texture});
        into.sub_meshes.emplace_back();
    }
    auto& indices = into.sub_meshes.back().indices;
    auto add = [&](const PaintVertex& v) {
        into.vertices.push_back(v.position);
        into.normals.push_back(v.normal);
        into.colors.push_back(ColorBytes(v.color));
        into.uv.push_back(v.uv);
        return uint32_t(into.vertices.size() - 1);
    };
    std::vector<PaintVertex> placed = run.vertices;
    glm::mat3 turn(item.place);
    for (PaintVertex& v : placed) {
        v.position = Vector3(item.place * Vector4(v.position + Vector3(shift, 0), 1));
        v.normal = turn * v.normal;
        // An outline replaces the colour but multiplies the alpha: 0.5 over a vertex of 0.5 gives
        // 0.25.
        if (color)
            v.color = {color->r, color->g, color->b, color->a * v.color.a};
    }
    // Checks the corners against two edges of each mask in the chain. In a mask 4 wide and 2 high,
    // the point (1, 1) gives 4 of at most 16 across and 2 of at most 4 up. Without a mask the
    // answer is true.
    auto inside = [&] {
        for (int c = item.clip; c >= 0; c = clips[size_t(c)].outer) {
            const Clip& clip = clips[size_t(c)];
            Vector2 a = clip.corners[0], x = clip.corners[3] - a, y = clip.corners[1] - a;
            for (const PaintVertex& v : placed) {
                Vector2 p = Vector2(v.position) - a;
                float across = glm::dot(p, x), up = glm::dot(p, y);
                if (across < 0 || up < 0 || across > glm::dot(x, x) || up > glm::dot(y, y))
                    return false;
            }
        }
        return true;
    };
    if (inside()) {
        uint32_t first = uint32_t(into.vertices.size());
        for (const PaintVertex& v : placed)
            add(v);
        for (uint32_t index : run.indices)
            indices.push_back(first + index);
        // Merge starts with true, and one run that adds triangles is enough to make it false.
        item.graphic->culled &= run.indices.empty();
        return;
    }
    for (size_t i = 0; i + 2 < run.indices.size(); i += 3) {
        std::vector<PaintVertex> polygon;
        for (size_t corner = 0; corner < 3; ++corner)
            polygon.push_back(placed.at(run.indices[i + corner]));
        bool left = true;
        for (int c = item.clip; c >= 0 && left; c = clips[size_t(c)].outer)
            left = ClipTo(clips[size_t(c)], polygon);
        if (!left)
            continue;
        uint32_t first = add(polygon[0]);
        for (size_t corner = 1; corner < polygon.size(); ++corner)
            add(polygon[corner]);
        // The cut polygon is convex, so a fan from its first corner fills it: five corners give
        // 0-1-2, 0-2-3 and 0-3-4.
        for (uint32_t corner = 1; corner + 1 < polygon.size(); ++corner)
            indices.insert(indices.end(), {first, first + corner, first + corner + 1});
        item.graphic->culled = false;
    }
}

void CanvasPainter::Merge()
{
    if (!mesh)
        mesh = Owned(Mesh::Create(canvas.object->name));
    Mesh& into = *mesh.Get();
    into.vertices.clear();
    into.normals.clear();
    into.colors.clear();
    into.uv.clear();
    into.sub_meshes.clear();
    batches.clear();
    for (Item& item : items) {
        item.graphic->culled = true;
        for (const PaintRun& run : item.painting.runs) {
            // The four shifted copies go in first and so lie behind the run itself. A distance of
            // (1, 1) shifts them to the four diagonals, in the graphic's own units.
            if (item.outline) {
                Vector2 d = item.outline_distance;
                for (Vector2 shift :
                     {Vector2(d.x, d.y), Vector2(d.x, -d.y), Vector2(-d.x, d.y), -d})
                    Append(item, run, shift, &item.outline_color);
            }
            Append(item, run, Vector2(0), nullptr);
        }
        // With no runs there was nothing that a mask could have cut away, so the graphic doesn't
        // count as culled.
        if (item.painting.runs.empty())
            item.graphic->culled = false;
    }
    canvas.materials.clear();
    // Slot i has to hold the material and the texture of sub-mesh i.
    for (size_t i = 0; i < batches.size(); ++i) {
        canvas.materials.push_back(batches[i].material);
        Properties block; // an empty one takes away what the slot had before
        if (batches[i].texture)
            block.Set(MAIN_TEXTURE, batches[i].texture);
        canvas.SetBlock(block, int(i));
    }
    into.ComputeBounds();
    into.Changed();
    if (batches.empty())
        batches.push_back({}); // painted, though nothing shows
}

} // namespace engine
