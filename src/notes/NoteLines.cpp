/*
 * Keeps the strokes by key and gives each drawn one a place in a ribbon mesh and its segments in a
 * search tree. Lists from outside go through Add, a single new stroke through AddNewNoteLine, and
 * both end in Draw. Hide takes a stroke out of mesh and tree again and marks it erased, but leaves
 * it in the map. Mesh, tree and map have to change together, or a hand would find strokes that
 * aren't seen.
 */
#include "notes/NoteLines.h"

#include <random>

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/platform/ByteReader.h"
#include "engine/scene/Template.h"
#include "geometry/Geometry.h"
#include "link/InboundCommands.h"
#include "model/Model.h"
#include "standalone/C_Notes.h"

using namespace engine;

ENGINE_COMPONENT(NoteLines)

namespace {

// A ribbon that holds more takes no further strokes. So a new stroke costs the upload of one small
// mesh, and a thousand strokes drawn one by one are still few draws.
constexpr size_t FULL = 32768; // vertices

// The bytes hold the points of all strokes one after another, in the order of the list. n counts
// floats, not points.
std::vector<QNoteLine> WithPoints(std::vector<QNoteLine> lines, const RawBytes& rawdata)
{
    ByteReader in(rawdata);
    for (QNoteLine& line : lines) {
        const size_t floats = in.CheckCount(line.n, sizeof(float));
        line.pts.resize(floats / 3);
        for (Vector3& point : line.pts) {
            // Read into variables first, since C++ doesn't fix the order in which the arguments of
            // a call are evaluated.
            const float x = in.Read<float>(), y = in.Read<float>(), z = in.Read<float>();
            point = QCommand::Vec3Float(x, y, z);
        }
        // Skips floats that make no full point, so that the next stroke starts at its own bytes: n
        // = 7 gives two points and one float to skip.
        in.ReadBytes(floats % 3 * sizeof(float));
    }
    return lines;
}

// One point that isn't finite bars the whole stroke from the mesh and the tree; it is still kept
// in the map.
bool CanBeDrawn(const QNoteLine& line)
{
    return line.pts.size() >= 2 && std::all_of(line.pts.begin(), line.pts.end(), [](Vector3 point) {
               return CheckFinite::IsFinite(point);
           });
}

std::unordered_set<std::string> HiddenTags()
{
    std::unordered_set<std::string> hidden;
    for (const auto& tag : SceneLoader::Get<Model>()->all_layers)
        if (!tag->Visible())
            hidden.insert(tag->name);
    return hidden;
}

} // namespace

void NoteLines::OnCreated()
{
    Offer<INoteDisplay>(this);
    Offer<IShownStrokes>(this);
    model_begins = Model::Begins().Add([this] { ClearNoteLines(); });
    InboundCommands::Fill("notes", [this](const Inbound& in) {
        SetNoteLines(in.record.notes, in.record.rawdata);
        const auto geometry = SceneLoader::Get<Model>()->geometry;
        // Hands on the strokes as stored, not those of the record, since by now they have their
        // points and tags.
        if (geometry && geometry->cgeometry)
            geometry->cgeometry->LoadedNotes(NotErased());
    });
    InboundCommands::Fill("notes_delta",
                          [this](const Inbound& in) { SetNoteLinesDelta(in.record); });
}
void NoteLines::OnDestroyed()
{
    // The handlers hold this, so empty ones take their place before the component goes.
    for (const char* command : {"notes", "notes_delta"})
        InboundCommands::Fill(command, {});
    Model::Begins().Remove(model_begins);
    TakeBack<IShownStrokes>(this);
    TakeBack<INoteDisplay>(this);
}

// ── The strokes ──

void NoteLines::ClearNoteLines()
{
    src_note_lines.clear();
    // Without this, the next stroke of a colour would go into a ribbon whose object is destroyed
    // below.
    open_ribbons.clear();
    bvh_tree = std::make_unique<BVH>();
    if (renderers_parent)
        DestroyNow(renderers_parent);
}

void NoteLines::SetNoteLines(std::vector<QNoteLine> lines, const RawBytes& rawdata)
{
    ClearNoteLines();
    Add(WithPoints(std::move(lines), rawdata));
}
void NoteLines::SetNoteLines(const std::vector<QNoteLine>& lines)
{
    ClearNoteLines();
    Add(lines);
}

void NoteLines::SetNoteLinesDelta(const QCommand& record)
{
    // Read before anything is removed, so bytes that don't fit leave the strokes as they were.
    std::vector<QNoteLine> added = WithPoints(record.notes, record.rawdata);
    for (int key : record.id_list) {
        // Comes before the erase, which alone would leave the stroke's picture and its segments
        // behind.
        HideNoteLine(key);
        src_note_lines.erase(key);
    }
    Add(std::move(added));
}

// Stores the strokes, then draws them together. Tags "A", "", "B" are stored as "A", "A", "B",
// because a stroke without one takes over the tag and the visibility of the one before. Hidden
// tags are looked up once, and only if some stroke names a tag.
void NoteLines::Add(std::vector<QNoteLine> lines)
{
    std::optional<std::unordered_set<std::string>> hidden_tags;
    std::string tag; // that of the stroke before counts for one without
    bool visible = true;
    std::vector<Stroke*> added;
    for (QNoteLine& line : lines) {
        if (!line.newlayer.empty()) {
            if (!hidden_tags)
                hidden_tags = HiddenTags();
            tag = line.newlayer;
            visible = !hidden_tags->contains(tag);
        }
        line.newlayer = tag;
        const int key = line.key;
        // Must come before the assignment below, which overwrites the ribbon and segments that
        // Hide needs.
        HideNoteLine(key); // it comes anew
        Stroke& stroke = src_note_lines[key];
        stroke = {.line = std::move(line), .on_hidden_tag = !visible};
        // Draw uses these pointers after further strokes have been inserted, so the map has to
        // keep its elements in place.
        added.push_back(&stroke);
    }
    Draw(added);
}

const QNoteLine& NoteLines::AddNewNoteLine(uint32_t color, std::vector<Vector3> points,
                                           const std::string& layer, float scale_adjustment)
{
    static std::mt19937 random{std::random_device()()};
    std::uniform_int_distribution<int> any_key(0, std::numeric_limits<int>::max() - 1);
    int key;
    // Erased strokes are still in the map, so their keys aren't given out again while they are
    // there.
    do
        key = any_key(random);
    while (src_note_lines.contains(key));
    Stroke& stroke = src_note_lines[key];
    stroke.line = {key, color, layer, scale_adjustment, 0, std::move(points)};
    Draw({&stroke});
    return stroke.line;
}

const QNoteLine* NoteLines::FetchQNoteLine(int key) const
{
    const auto found = src_note_lines.find(key);
    return found == src_note_lines.end() ? nullptr : &found->second.line;
}

void NoteLines::HideNoteLine(int key)
{
    if (auto found = src_note_lines.find(key); found != src_note_lines.end())
        Hide(found->second);
}

std::vector<QNoteLine> NoteLines::NotErased() const
{
    std::vector<QNoteLine> strokes;
    for (const auto& [key, stroke] : src_note_lines)
        if (!stroke.erased)
            strokes.push_back(stroke.line);
    return strokes;
}
std::vector<QNoteLine> NoteLines::Strokes()
{
    return C_Notes::InLayers(NotErased());
}

// ── The picture, and the index ──

std::shared_ptr<NoteLines::Ribbon> NoteLines::RibbonFor(uint32_t color, size_t vertices)
{
    // A reference to the map's slot, so that the new ribbon below replaces a full one there. The
    // full one lives on through the strokes that share it. A stroke that exceeds the limit by
    // itself still gets a ribbon, which then takes no others.
    std::shared_ptr<Ribbon>& open = open_ribbons[color];
    if (open && open->lines.VertexCount() + vertices <= FULL)
        return open;
    Owned<Mesh> mesh(Mesh::Create("Strokes"));
    const Ref<Mesh> drawn = mesh.Get();
    const Ref<SceneObject> object =
        CreateRendererLine(drawn, QCommand::ColRGB(color), renderers_parent->transform);
    return open = std::make_shared<Ribbon>(std::move(mesh), BrokenLineRenderer(drawn), object);
}

// Skips strokes that are hidden, drawn already or can't be drawn, so it may be given any of them.
void NoteLines::Draw(const std::vector<Stroke*>& strokes)
{
    if (!renderers_parent)
        renderers_parent = SceneLoader::Get<Model>()->NewGameObjStructure("Notes");
    // Each ribbon's mesh is made once at the end, however many strokes went into it.
    std::unordered_set<std::shared_ptr<Ribbon>> changed;
    std::vector<std::shared_ptr<NodeLinePoint>> segments;
    for (Stroke* stroke : strokes) {
        const auto& points = stroke->line.pts;
        if (stroke->on_hidden_tag || stroke->ribbon || !CanBeDrawn(stroke->line))
            continue; // a record may name a stroke twice
        stroke->ribbon = RibbonFor(stroke->line.color, 2 * points.size());
        stroke->first_vertex = stroke->ribbon->lines.AddBrokenLine(points, stroke->line.scale);
        ++stroke->ribbon->shown;
        changed.insert(stroke->ribbon);
        // A stroke of n points has n - 1 segments; the one with index k joins points k and k + 1,
        // which is what the eraser cuts by.
        for (size_t i = 1; i < points.size(); ++i)
            stroke->segments.push_back(std::make_shared<NodeLinePoint>(
                points[i - 1], points[i], stroke->line.key, int(i) - 1));
        segments.insert(segments.end(), stroke->segments.begin(), stroke->segments.end());
    }
    for (const auto& ribbon : changed)
        ribbon->lines.MakeMesh();
    BVH::ObjectsAdder(*bvh_tree).AddObjects(int(segments.size()),
                                            [&](int i) { return segments[size_t(i)]; });
}

// The stroke's points must be the same as when it was drawn, since their number and first_vertex
// tell which part of the mesh to hide.
void NoteLines::Hide(Stroke& stroke)
{
    // Set for strokes that aren't drawn, too, so that NotErased leaves them out.
    stroke.erased = true;
    for (const auto& segment : stroke.segments)
        bvh_tree->RemoveObject(*segment);
    stroke.segments.clear();
    // Moved out, so that a second call finds no ribbon and doesn't count the stroke down twice.
    const std::shared_ptr<Ribbon> ribbon = std::move(stroke.ribbon);
    if (!ribbon)
        return;
    if (--ribbon->shown > 0) {
        ribbon->lines.HideBrokenLine(stroke.line.pts.size(), stroke.first_vertex);
        return;
    }
    Destroy(ribbon->object); // nothing is left of it
    // Only the ribbon just emptied is forgotten; another that is open for the same colour goes on
    // taking strokes.
    if (open_ribbons[stroke.line.color] == ribbon)
        open_ribbons.erase(stroke.line.color);
}

// ── Under a hand ──

std::optional<Vector3d> NoteLines::HoverOverNodeLine(const Vector3d& position,
                                                     double distance_max) const
{
    const Vector3 hand(position);
    // Distances are compared squared, which saves the roots: a reach of 0.05 becomes a limit of
    // 0.0025.
    const auto found =
        bvh_tree->Locate(float(distance_max * distance_max),
                         [&](const BVH::Child& node, float) { return SqrDistance(node, hand); });
    if (!found)
        return std::nullopt;
    return Vector3d(static_cast<const NodeLinePoint&>(*found).GetClosestPoint(hand));
}

void NoteLines::HoverOverSegments(const Vector3d& position, double distance_max,
                                  const SelectSegment& select) const
{
    const Vector3 hand(position);
    const float limit = float(distance_max * distance_max);
    bvh_tree->LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        // If a node's box is out of reach, so is all that lies in it.
        if (SqrDistance(node, hand) >= limit)
            return false;
        // Called while the tree is being walked, so select mustn't add or hide strokes. The eraser
        // only notes the segments here and edits them in Accept.
        if (node.IsLeaf())
            select(node.Shared<NodeLinePoint>());
        return true;
    });
}
