#include "tools/transform/MovedGeometry.h"

#include <unordered_map>
#include <unordered_set>

#include "link/EditRecords.h"
#include "tools/framework/ToolBase.h"
#include "tools/snapping/Selection.h"

namespace {

constexpr double SAME_PLACE = 1e-5;  // metres
constexpr double NO_AREA2 = 1e-10;   // of a normal that isn't one any more
constexpr size_t MOST_DRAWN = 50000; // parts, of all copies; some 5 ms a frame

// Tells whether one of many points lies at a place, by looking at those in the same cell of a grid.
class NearPoints {
public:
    void Add(const Vector3d& point)
    {
        auto& cell = cells[CellOf(point)];
        if (std::find(cell.begin(), cell.end(), point) == cell.end())
            cell.push_back(point);
    }
    bool Has(const Vector3d& place) const
    {
        const Cell low = CellOf(place - Vector3d::one * SAME_PLACE),
                   high = CellOf(place + Vector3d::one * SAME_PLACE);
        for (int64_t x = low[0]; x <= high[0]; ++x)
            for (int64_t y = low[1]; y <= high[1]; ++y)
                for (int64_t z = low[2]; z <= high[2]; ++z)
                    if (HasInCell({x, y, z}, place))
                        return true;
        return false;
    }
    std::vector<Vector3d> All() const
    {
        std::vector<Vector3d> all;
        for (const auto& [key, cell] : cells)
            all.insert(all.end(), cell.begin(), cell.end());
        return all;
    }

private:
    static constexpr double CELL = 1e-3; // metres; far above SAME_PLACE, so one cell is the rule
    static constexpr double FARTHEST = 1e15; // cells; beyond, neighbours can't be told apart
    using Cell = std::array<int64_t, 3>;
    struct Hash {
        size_t operator()(const Cell& cell) const
        {
            uint64_t hash = 0;
            for (int64_t key : cell)
                hash = (hash ^ uint64_t(key)) * 0x9E3779B97F4A7C15u;
            return hash ^ hash >> 32;
        }
    };
    static Cell CellOf(const Vector3d& point)
    {
        auto key = [](double x) {
            return int64_t(std::floor(std::clamp(x / CELL, -FARTHEST, FARTHEST)));
        };
        return {key(point.x), key(point.y), key(point.z)};
    }
    bool HasInCell(const Cell& key, const Vector3d& place) const
    {
        const auto cell = cells.find(key);
        return cell != cells.end() &&
               std::any_of(cell->second.begin(), cell->second.end(), [&](const Vector3d& point) {
                   return Vector3d::Distance2(point, place) < SAME_PLACE * SAME_PLACE;
               });
    }
    std::unordered_map<Cell, std::vector<Vector3d>, Hash> cells;
};

// As it is now: its loops share their corners with the original, whose own list may be replaced.
MovedPart PartOf(const std::shared_ptr<FaceEdgeDefinition>& original)
{
    MovedPart part{.original = original, .id = original->entity_id};
    if (const FaceDefinition* face = original->IfFace())
        part.face = std::make_shared<FaceDefinition>(0, face->loop, face->holes, face->plane,
                                                     face->mat1, face->mat2);
    else if (const EdgeDefinition* edge = original->IfEdge())
        part.edge = edge->AsEdge();
    return part;
}

std::shared_ptr<GroupGeometry> MovableGroup(const Picks::Select& pick)
{
    const auto* group = pick.IfGroup();
    return group && !group->IsLocked() ? group->topggeom : nullptr;
}

} // namespace

engine::Ref<engine::Material> LineMaterial(engine::Ref<engine::Material> of_faces)
{
    constexpr float DARKER = 0.8f;
    const engine::Color color = ToolBase::GetMaterialColor(of_faces);
    return SelectionAssets::GetUnlitMaterial(
        {color.r * DARKER, color.g * DARKER, color.b * DARKER, 1});
}

MovedBrushes::MovedBrushes(engine::Ref<engine::Material> of_faces,
                           engine::Ref<engine::Material> of_borders)
    : borders(ToolBase::ManyLines(of_borders)), thin(ToolBase::ManyLines(LineMaterial(of_faces))),
      thick(ToolBase::ManyLines(LineMaterial(of_faces), ToolBase::THICK_LINE)),
      faces(ToolBase::ManyFaces(of_faces))
{
}

void ShowSelectionAsCopied()
{
    if (ToolBase::overlay_selection_color().a != 0)
        ToolBase::overlay_selection_color() = SelectionAssets::ADD_COLOR;
}

// ── One part ──

bool MovedPart::MovesWhole() const
{
    return std::find(moves.begin(), moves.end(), false) == moves.end();
}

std::shared_ptr<const FaceDefinition> MovedPart::PlacedFace(const Matrix4x4d& matrix) const
{
    size_t vertex = 0;
    Vector3d fixed, moving; // one of each
    auto place = [&](const FaceDefinition::Loop& loop) {
        std::vector<Vector3d> corners(loop.begin(), loop.end());
        for (Vector3d& corner : corners)
            if (moves[vertex++])
                corner = moving = matrix.MultiplyPoint(corner);
            else
                fixed = corner;
        return FaceDefinition::Loop(corners);
    };
    FaceDefinition::Loop outer = place(face->loop);
    std::vector<FaceDefinition::Loop> holes;
    for (const auto& hole : face->holes)
        holes.push_back(place(hole));
    const Vector3d normal = hinge ? Vector3d::Cross(moving - fixed, matrix.MultiplyVector(*hinge))
                                  : matrix.MultiplyVector(face->plane.normal);
    if (!(normal.sqrMagnitude() >= NO_AREA2) || outer.Length() == 0)
        return nullptr;
    const auto plane = AffineSpace::Plane::FromPointAndNormal(outer[0], normal.normalized());
    return std::make_shared<FaceDefinition>(0, std::move(outer), std::move(holes), plane,
                                            face->mat1, face->mat2);
}

SymEdge MovedPart::PlacedEdge(const Matrix4x4d& matrix) const
{
    return {moves[0] ? matrix.MultiplyPoint(edge.v1) : edge.v1,
            moves[1] ? matrix.MultiplyPoint(edge.v2) : edge.v2};
}

void MovedPart::AddOutlines(O_InstancedEdgesBase& outlines, O_InstancedEdgesBase& spokes,
                            const Matrix4x4d& matrix, const Vector3d& center, bool copying) const
{
    const Vector3d hub = matrix.MultiplyPoint(center);
    if (!face) {
        const SymEdge placed = PlacedEdge(matrix);
        if (moves[0])
            spokes.Add(hub, placed.v1);
        if (moves[1])
            spokes.Add(hub, placed.v2);
        if (!copying || MovesWhole())
            outlines.Add(placed.v1, placed.v2);
        return;
    }
    size_t first = 0;
    face->ForEachLoop([&](const FaceDefinition::Loop& loop) {
        const size_t length = size_t(loop.Length());
        std::vector<Vector3d> corners(loop.begin(), loop.end());
        for (size_t i = 0; i < length; ++i)
            if (moves[first + i]) {
                corners[i] = matrix.MultiplyPoint(corners[i]);
                spokes.Add(hub, corners[i]);
            }
        for (size_t i = 0; i < length; ++i) {
            const size_t next = (i + 1) % length;
            if (!copying || (moves[first + i] && moves[first + next]))
                outlines.Add(corners[i], corners[next]);
        }
        first += length;
    });
}

// ── All of them ──

MovedGeometry MovedGeometry::Touching(const std::vector<Picks::Pick>& picks)
{
    MovedGeometry moved;
    NearPoints near;
    std::unordered_set<const GroupGeometry*> known;
    for (const auto& pick : picks)
        if (!pick->IsSubgroup(false))
            for (const Vector3d& point : pick->EnumVertices())
                near.Add(point);
        else if (auto group = MovableGroup(*pick); group && known.insert(group.get()).second)
            moved.groups.push_back(std::move(group));
    const auto geometry = Selection::geometry();
    const std::vector<Vector3d> points = near.All();
    if (points.empty() || !geometry)
        return moved;
    auto access = geometry->WaitBVHAccess();
    for (const auto& definition : access->AllCurrentFacesAndEdgesNear(points)) {
        std::vector<bool> moves;
        definition->ForEachVertex([&](const Vector3d& point) { moves.push_back(near.Has(point)); });
        if (std::find(moves.begin(), moves.end(), true) == moves.end())
            continue;
        moved.parts.push_back(PartOf(definition));
        moved.parts.back().moves = std::move(moves);
    }
    moved.Measure();
    return moved;
}

MovedGeometry MovedGeometry::Only(const std::vector<Picks::Pick>& picks)
{
    MovedGeometry moved;
    const auto geometry = Selection::geometry();
    if (!geometry)
        return moved;
    std::unordered_set<const GroupGeometry*> known;
    auto access = geometry->WaitReadAccess();
    for (const auto& pick : picks) {
        if (auto* on_face = pick->IfFace()) {
            if (!on_face->face)
                continue;
            MovedPart part = PartOf(on_face->face);
            on_face->face->ForEachVertex([&](const Vector3d&) { part.moves.push_back(true); });
            moved.parts.push_back(std::move(part));
        } else if (auto* edge = pick->IfEdge()) {
            moved.parts.push_back({.edge = edge->AsEdge(), .moves = {true, true}});
        } else {
            if (pick->IsSubgroup(false))
                if (auto group = MovableGroup(*pick); group && known.insert(group.get()).second)
                    moved.groups.push_back(std::move(group));
            continue;
        }
        if (const auto placed = pick->GetAbstractGeometries(false))
            for (const auto& one : *placed)
                if (one)
                    moved.beside.push_back(one->GetFaceEdgeDefinition());
    }
    moved.Measure();
    return moved;
}

void MovedGeometry::Measure()
{
    BoundsBuilder builder;
    for (const MovedPart& part : parts) {
        size_t vertex = 0;
        auto add = [&](const Vector3d& point) {
            if (part.moves[vertex++])
                builder.Add(engine::Vector3(point));
        };
        if (part.face) {
            part.face->ForEachVertex(add);
        } else {
            add(part.edge.v1);
            add(part.edge.v2);
        }
    }
    bounds = builder.GetBounds();
}
bool MovedGeometry::ShowsAsBox(size_t copy) const
{
    return copy > 1 && copy * parts.size() > MOST_DRAWN;
}
void MovedGeometry::AddBox(O_InstancedEdgesBase& edges, const Matrix4x4d& matrix) const
{
    ToolBase::OverlayBoxEdges(edges, NotAlignedBounds(bounds, matrix));
}

RecordList MovedGeometry::PickRecords(const NativeTransform& nat, bool copying) const
{
    RecordList records;
    auto pick_edge = [&](const Vector3d& v1, const Vector3d& v2) {
        auto record = NewRecord<KPickNewEdge>();
        record->v1 = nat.Point3a(v1);
        record->v2 = nat.Point3a(v2);
        records.push_back(std::move(record));
    };
    auto pick_moving_edges = [&](const MovedPart& part) {
        size_t first = 0;
        part.face->ForEachLoop([&](const FaceDefinition::Loop& loop) {
            const size_t length = size_t(loop.Length());
            for (size_t i = 0, before = length - 1; i < length; before = i++)
                if (part.moves[first + before] && part.moves[first + i])
                    pick_edge(loop[before], loop[i]);
            first += length;
        });
    };
    auto pick_vertices = [&](const MovedPart& part) {
        auto record = NewRecord<KPickVertices>();
        record->id = part.id;
        size_t vertex = 0;
        auto add = [&](const Vector3d& point) {
            if (!part.moves[vertex++])
                return;
            const std::vector<double> numbers = nat.Point3a(point);
            record->v_list.insert(record->v_list.end(), numbers.begin(), numbers.end());
        };
        if (part.face) {
            part.face->ForEachVertex(add);
        } else {
            add(part.edge.v1);
            add(part.edge.v2);
        }
        records.push_back(std::move(record));
    };
    for (const MovedPart& part : parts) {
        if (!part.MovesWhole()) {
            if (!copying)
                pick_vertices(part);
            else if (part.face)
                pick_moving_edges(part);
        } else if (part.face) {
            auto record = NewRecord<KPickFace>();
            record->id = part.id;
            records.push_back(std::move(record));
        } else {
            pick_edge(part.edge.v1, part.edge.v2);
        }
    }
    for (const auto& group : groups) {
        auto record = NewRecord<KPickGroup>();
        record->id = group->gdef->group_id;
        records.push_back(std::move(record));
    }
    return records;
}

void MovedGeometry::HideParts(int mask) const
{
    FaceEdgeList originals;
    IgnoreVertexTable moving;
    for (const MovedPart& part : parts)
        if (part.original) {
            originals.push_back(part.original);
            if (mask & AbstractGeometry::HIDDEN && !part.MovesWhole())
                moving[part.original.get()] = part.moves;
        }
    if (!moving.empty())
        ToolBase::HideTemporarilyIgnoreVertices(std::move(moving));
    if (!(mask & AbstractGeometry::HIDDEN))
        originals.insert(originals.end(), beside.begin(), beside.end());
    if (!originals.empty())
        ToolBase::HideTemporarily(originals, mask);
}

MovedGeometry::WholeFaces::WholeFaces(const std::vector<MovedPart>& parts)
{
    struct Taken {
        std::vector<Vector3d>& points;
        void Add(engine::Vector3 a, engine::Vector3 b, engine::Vector3 c)
        {
            points.insert(points.end(), {Vector3d(a), Vector3d(b), Vector3d(c)});
        }
    } taken{triangles};
    for (const MovedPart& part : parts) {
        if (!part.face || !part.MovesWhole())
            continue;
        OverlayDrawing::OverlayFace(taken, *part.face);
        part.face->ForEachEdge(
            [&](const SymEdge& edge) { borders.insert(borders.end(), {edge.v1, edge.v2}); }, false);
    }
}

void MovedGeometry::DrawWholeFaces(O_InstancedFaces& faces, O_InstancedEdgesBase& borders,
                                   const Matrix4x4d& place) const
{
    if (!whole_faces)
        whole_faces = std::make_shared<const WholeFaces>(parts);
    const Vector3d shift = place.MultiplyPoint({});
    auto placed = [&](const Vector3d& point) {
        return engine::Vector3(place.MultiplyVector(point) + shift);
    };
    const auto& corners = whole_faces->triangles;
    for (size_t i = 0; i < corners.size(); i += 3)
        faces.Add(placed(corners[i]), placed(corners[i + 1]), placed(corners[i + 2]));
    const auto& ends = whole_faces->borders;
    for (size_t i = 0; i < ends.size(); i += 2)
        borders.Add(placed(ends[i]), placed(ends[i + 1]));
}

void MovedGeometry::Draw(const MovedBrushes& brushes, const Matrix4x4d& place,
                         const Vector3d& center, bool copying) const
{
    DrawWholeFaces(*brushes.faces, *brushes.borders, place);
    for (const MovedPart& part : parts)
        if (!part.face || !part.MovesWhole())
            part.AddOutlines(*brushes.thick, *brushes.thin, place, center, copying);
}

void MovedGeometry::OverlayLeaving(engine::Ref<engine::Material> material) const
{
    if (parts.empty())
        return;
    auto edges = ToolBase::ManyLines(LineMaterial(material), ToolBase::THIN_LINE, true);
    for (const MovedPart& part : parts)
        if (part.face)
            ToolBase::OverlayGeneralPolygonBorder(*edges, *part.face);
        else
            edges->Add(part.edge.v1, part.edge.v2);
}
