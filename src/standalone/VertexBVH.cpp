/*
 * Indexes the corners of faces and edges by place, so that an edit can ask what meets at a point,
 * along an edge or inside a face. AddFedef enters a definition at the vertex of each of its
 * corners, and RemoveFedef takes it out; a vertex goes with its last entry. Points are looked up
 * in a hash table of grid cells. Box queries use a tree that the first of them builds from these
 * cells, and from then on AddVertex and Remove must keep both in step.
 */
#include "standalone/VertexBVH.h"

#include <cmath>
#include <limits>
#include <stdexcept>
#include <unordered_set>

#include "core/CheckFinite.h"

namespace {

// Beyond this many, a vertex finds its entries by a table.
constexpr size_t FEW = 4;

// The limits are rounded to single precision, never moved in it: whatever lies within the tolerance
// is then inside after its own rounding, however far from the origin.
BBox BoxAround(const Vector3d& point)
{
    const Vector3d margin = Vector3d::one * POINT_EPSILON;
    return {engine::Vector3(point - margin), engine::Vector3(point + margin)};
}

} // namespace

// ── One vertex ──

BVHVertex::BVHVertex(const Vector3d& point) : BVHNodeBase(BoxAround(point)), position(point) {}

// The first four entries form a plain list that may hold duplicates. The fifth builds the table
// and drops them: A, A, B, C and then D become A, B, C, D at places 0 to 3. From then on the
// failed emplace turns a duplicate away, and the table stays even when the list shrinks again.
void BVHVertex::Add(const FaceEdgeRef& fedef)
{
    if (places && !places->emplace(fedef.get(), fedefs.size()).second)
        return;
    fedefs.push_back(fedef);
    if (places || fedefs.size() <= FEW)
        return;
    places = std::make_unique<std::unordered_map<const FaceEdgeDefinition*, size_t>>();
    for (auto& one : std::exchange(fedefs, {}))
        if (places->emplace(one.get(), fedefs.size()).second)
            fedefs.push_back(one);
}

bool BVHVertex::RemoveAndNowEmpty(const FaceEdgeRef& fedef)
{
    size_t place = fedefs.size();
    if (!places) {
        // Found at index i, base() points to i + 1, so this gives i. Not found, it gives 0 - 1,
        // which wraps to the largest size_t and fails the range check below.
        place = std::find(fedefs.rbegin(), fedefs.rend(), fedef).base() - fedefs.begin() - 1;
    } else if (auto found = places->find(fedef.get()); found != places->end()) {
        place = found->second;
        places->erase(found);
        // The last entry is about to fill the gap, so its place must be corrected before the move.
        // If the removed entry is itself the last, this would put it back into the table.
        if (place + 1 < fedefs.size())
            (*places)[fedefs.back().get()] = place;
    }
    if (place >= fedefs.size())
        return false; // it wasn't here
    fedefs[place] = std::move(fedefs.back());
    fedefs.pop_back();
    return fedefs.empty();
}

void BVHVertex::CornerIsHere(const Vector3d& point)
{
    if (std::exchange(position_may_be_gone, false))
        position = point;
}

void BVHVertex::CornerWentAway(const Vector3d& point)
{
    if (point == position)
        position_may_be_gone = true;
}

// Settles what CornerWentAway left open. The old place stays if a remaining corner is exactly
// there; otherwise the first corner within the box gives the new one. If there is none, the old
// place stays too. The box isn't moved along, so the place may be off its centre.
Vector3d BVHVertex::Position() const
{
    if (!position_may_be_gone)
        return position;
    std::optional<Vector3d> other;
    bool still_here = false;
    for (auto& fedef : fedefs)
        fedef->ForEachVertex([&](const Vector3d& corner) {
            still_here = still_here || corner == position;
            if (!other && Holds(corner))
                other = corner;
        });
    if (!still_here && other)
        position = *other;
    position_may_be_gone = false;
    return position;
}

// ── Vertices ──

VertexBVH::~VertexBVH() = default;

// Small enough that few vertices share a cell, and large against the tolerance.
constexpr double CELL_SIZE = 1.0 / 512; // m

VertexBVH::Cell VertexBVH::CellOf(const Vector3d& point)
{
    // People draw in round numbers. These lie well inside a cell, not between eight.
    constexpr double ASIDE = 0.37;
    auto number = [](double x) {
        // x = 0.001 gives floor(0.512 + 0.37) = 0, and x = 0.002 gives floor(1.024 + 0.37) = 1.
        // The clamp keeps the result within int64_t, about 5.12e14 at most, even for an infinite
        // coordinate.
        return int64_t(std::floor(std::clamp(x, -1e12, 1e12) / CELL_SIZE + ASIDE));
    };
    return {number(point.x), number(point.y), number(point.z)};
}

size_t VertexBVH::CellHash::operator()(const Cell& cell) const
{
    uint64_t hash = uint64_t(cell.x) * 0x9E3779B97F4A7C15u;
    hash = (hash ^ hash >> 32 ^ uint64_t(cell.y)) * 0xBF58476D1CE4E5B9u;
    hash = (hash ^ hash >> 32 ^ uint64_t(cell.z)) * 0x94D049BB133111EBu;
    return hash ^ hash >> 32;
}

// Gives the first vertex found whose box holds the point, not the nearest. Boxes can overlap: with
// vertices at x = 0 and x = 0.000015, a point at 0.000007 lies in both, and within one cell the
// older vertex wins.
BVHVertex* VertexBVH::TryGetVertex(const Vector3d& point) const
{
    // How far away the corner may be whose box, in single precision, holds this point.
    const double largest = std::max({std::abs(point.x), std::abs(point.y), std::abs(point.z)});
    const double reach = 2 * POINT_EPSILON + largest * std::numeric_limits<float>::epsilon();
    // The limit is about 0.0039 m, which the rounding term reaches some 32 km from the origin. Up
    // to there the loops below visit at most five cells per axis, and near the origin one or two.
    if (reach > 2 * CELL_SIZE) { // kilometres out, where boxes span many cells
        BVHVertex* found = nullptr;
        LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
            if (!node.bbox().Contains(engine::Vector3(point)))
                return false;
            if (!node.IsLeaf())
                return true;
            found = &node.As<BVHVertex>();
            return std::nullopt;
        });
        return found;
    }
    const Cell from = CellOf(point - Vector3d::one * reach),
               to = CellOf(point + Vector3d::one * reach);
    for (int64_t x = from.x; x <= to.x; x++)
        for (int64_t y = from.y; y <= to.y; y++)
            for (int64_t z = from.z; z <= to.z; z++)
                if (auto cell = cells.find({x, y, z}); cell != cells.end())
                    for (auto& vertex : cell->second)
                        if (vertex->Holds(point))
                            return vertex.get();
    return nullptr;
}

void VertexBVH::LocateSelect(BVH::SelectNode locator) const
{
    if (!has_tree) {
        std::vector<std::shared_ptr<BVHVertex>> all;
        for (auto& [cell, vertices] : cells)
            all.insert(all.end(), vertices.begin(), vertices.end());
        // The order of an unordered_map isn't defined, so the vertices enter the tree in the order
        // of their making.
        std::sort(all.begin(), all.end(), [](auto& a, auto& b) { return a->number < b->number; });
        BVH::ObjectsAdder(const_cast<VertexBVH&>(*this)).AddObjects(int(all.size()), [&](int i) {
            return all[i];
        });
        has_tree = true;
    }
    BVH::LocateSelect(locator);
}

BVHVertex& VertexBVH::operator[](const Vector3d& point) const
{
    if (auto vertex = TryGetVertex(point))
        return *vertex;
    throw std::out_of_range("no vertex at " + point.ToString());
}

BVHVertex& VertexBVH::AddVertex(const Vector3d& point)
{
    if (auto vertex = TryGetVertex(point))
        return *vertex;
    if (!CheckFinite::IsFinite(point))
        throw std::invalid_argument("a vertex that isn't finite");
    auto vertex = std::make_shared<BVHVertex>(point);
    vertex->number = ++vertices_made;
    vertex->cell_point = point;
    cells[CellOf(point)].push_back(vertex);
    if (has_tree)
        AddObject(vertex);
    return *vertex;
}

void VertexBVH::Remove(BVHVertex& vertex)
{
    // The tree comes first, while the cell still keeps the vertex alive. The erase below may free
    // it, so `vertex` must not be used after that.
    if (has_tree)
        RemoveObject(vertex);
    // Position() may have changed to another corner since, perhaps across a cell border. The point
    // given at creation still leads to the right cell.
    auto cell = cells.find(CellOf(vertex.cell_point));
    std::erase_if(cell->second, [&](auto& other) { return other.get() == &vertex; });
    if (cell->second.empty())
        cells.erase(cell);
}

std::vector<Vector3d> VertexBVH::EnumAllVertices() const
{
    std::vector<Vector3d> points;
    LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (node.IsLeaf())
            points.push_back(node.As<BVHVertex>().Position());
        return true;
    });
    return points;
}

void VertexBVH::AddFedef(const FaceEdgeRef& fedef)
{
    fedef->ForEachVertex([&](const Vector3d& point) {
        BVHVertex& vertex = AddVertex(point);
        vertex.Add(fedef);
        vertex.CornerIsHere(point);
    });
}

void VertexBVH::RemoveFedef(const FaceEdgeRef& fedef)
{
    fedef->ForEachVertex([&](const Vector3d& point) {
        BVHVertex* vertex = TryGetVertex(point);
        // A face that passes here twice asks twice. If the vertex held it only once, the first
        // pass may already have removed the vertex.
        if (!vertex)
            return;
        if (vertex->RemoveAndNowEmpty(fedef))
            Remove(*vertex);
        else
            vertex->CornerWentAway(point);
    });
}

// ── Around a vertex or an edge ──

bool VertexBVH::EdgeExistsAlready(const Vector3d& v1, const Vector3d& v2) const
{
    EdgeRef edef;
    return EdgeExistsAlready(v1, v2, edef);
}

bool VertexBVH::EdgeExistsAlready(const Vector3d& v1, const Vector3d& v2, EdgeRef& edef) const
{
    edef = nullptr;
    const BVHVertex* first = TryGetVertex(v1);
    const BVHVertex* second = first ? TryGetVertex(v2) : nullptr;
    if (!second)
        return false;
    // Asking at one end is enough, since whatever joins the two has a corner there. The first
    // entry with such an edge decides, so `edef` stays null when that entry is a face.
    for (auto& fedef : first->GetFedefs()) {
        bool joins = false;
        fedef->ForEachEdge(
            [&](const SymEdge& edge) {
                joins = joins || (first->Holds(edge.v1) && second->Holds(edge.v2)) ||
                        (first->Holds(edge.v2) && second->Holds(edge.v1));
            },
            false);
        if (!joins)
            continue;
        edef = AsKind<EdgeDefinition>(fedef);
        return true;
    }
    return false;
}

bool VertexBVH::AlmostSameEdge(const SymEdge& e1, const SymEdge& e2)
{
    return EndsWithin(e1, e2, E2);
}

bool VertexBVH::AlmostSameEdge(const SymEdge& e1, const SymEdge& e2, bool& reversed)
{
    // An edge shorter than the tolerance can match both ways round. Testing the direct way by
    // itself makes such a pair count as not reversed.
    const bool direct =
        Vector3d::Distance2(e1.v1, e2.v1) < E2 && Vector3d::Distance2(e1.v2, e2.v2) < E2;
    const bool same = direct || EndsWithin(e1, e2, E2);
    reversed = same && !direct;
    return same;
}

template <class T>
std::vector<std::shared_ptr<T>> VertexBVH::GetFedefsAroundVertex(const Vector3d& v) const
{
    std::vector<std::shared_ptr<T>> around;
    if (auto vertex = TryGetVertex(v))
        for (auto& fedef : vertex->GetFedefs())
            if (auto its_own = AsKind<T>(fedef))
                around.push_back(std::move(its_own));
    return around;
}

template <class T>
std::vector<VertexBVH::Oriented<T>>
VertexBVH::GetFedefsAroundEdgeOrientation(const Vector3d& s1, const Vector3d& s2) const
{
    std::vector<Oriented<T>> around;
    std::unordered_set<const FaceEdgeDefinition*> seen;
    for (auto& fedef : GetFedefsAroundVertex<T>(s1)) {
        if (!seen.insert(fedef.get()).second)
            continue;
        bool found = false, reversed = false;
        // Once an edge is found, the short circuit skips the later comparisons, which would
        // otherwise overwrite `reversed` with their own result.
        fedef->ForEachEdge(
            [&](const SymEdge& edge) { found = found || AlmostSameEdge({s1, s2}, edge, reversed); },
            false);
        if (found)
            around.push_back({fedef, reversed});
    }
    return around;
}

template <class T>
std::vector<std::shared_ptr<T>> VertexBVH::GetFedefsAroundEdge(const Vector3d& s1,
                                                               const Vector3d& s2) const
{
    std::vector<std::shared_ptr<T>> around;
    for (auto& [fedef, reversed] : GetFedefsAroundEdgeOrientation<T>(s1, s2))
        around.push_back(fedef);
    return around;
}

#define FOR_KIND(T)                                                                                \
    template std::vector<std::shared_ptr<T>> VertexBVH::GetFedefsAroundVertex(const Vector3d&)     \
        const;                                                                                     \
    template std::vector<std::shared_ptr<T>> VertexBVH::GetFedefsAroundEdge(                       \
        const Vector3d&, const Vector3d&) const;                                                   \
    template std::vector<VertexBVH::Oriented<T>> VertexBVH::GetFedefsAroundEdgeOrientation(        \
        const Vector3d&, const Vector3d&) const;
// The templates are defined in this .cpp, so other sources can link only to the kinds instantiated
// here; another kind needs its own line.
FOR_KIND(FaceEdgeDefinition)
FOR_KIND(FaceDefinition)
FOR_KIND(EdgeDefinition)
#undef FOR_KIND

std::vector<Vector3d> VertexBVH::EnumOtherPointsOfEdgesFromVertex(const Vector3d& v) const
{
    auto vertex = TryGetVertex(v);
    return vertex ? EnumOtherPointsOfEdgesFromVertex(*vertex) : std::vector<Vector3d>();
}

std::vector<Vector3d> VertexBVH::EnumOtherPointsOfEdgesFromVertex(const BVHVertex& vertex)
{
    std::vector<Vector3d> points;
    for (auto& fedef : vertex.GetFedefs())
        fedef->ForEachEdge(
            [&](const SymEdge& edge) {
                if (vertex.Holds(edge.v1))
                    points.push_back(edge.v2);
                if (vertex.Holds(edge.v2))
                    points.push_back(edge.v1);
            },
            false);
    return points;
}

// ── Inside a face ──

int VertexBVH::MeasureInsideness(const Vector3d& v, const FaceDefinition& fdef)
{
    if (!fdef.plane.Contains(v))
        return -2;
    // The boundary is settled before PointInsideFace is asked, so a point within the tolerance of
    // an edge gives 0 on whichever side of it the point lies.
    bool on_boundary = false;
    fdef.ForEachEdge(
        [&](const SymEdge& edge) {
            on_boundary = on_boundary || v.IsBetweenPoints(edge.v1, edge.v2, POINT_EPSILON);
        },
        false);
    if (on_boundary)
        return 0;
    return fdef.PointInsideFace(v) ? 1 : -1;
}

std::vector<VertexBVH::PointInside>
VertexBVH::EnumPointsInsideFace(const FaceDefinition& fdef) const
{
    std::vector<PointInside> inside;
    const BBox box = fdef.GetBBox();
    LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (!node.bbox().Touches(box))
            return false;
        if (node.IsLeaf()) {
            auto& vertex = node.As<BVHVertex>();
            if (int where = MeasureInsideness(vertex.Position(), fdef); where >= 0)
                inside.push_back({&vertex, where == 1});
        }
        return true;
    });
    return inside;
}
