#include "tools/selecting/SelectionWalks.h"

#include <deque>
#include <unordered_set>

#include "tools/selecting/SelectionGrowth.h"
#include "tools/snapping/Selection.h"

using namespace engine;

namespace {

using Face = SelectionWalks::Face;

// Shows every face or edge of the group whose box holds that one. The callback may return false to
// end the walk.
template <class Enter, class F>
void ForEachLeaf(const Geometry::BVHAccess& access, const GroupGeometry& group, Enter enter, F see)
{
    access.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (!node.IsLeaf())
            return enter(node.bbox());
        const AbstractGeometry& geometry = AsGeometry(node);
        if (geometry.group_geom.get() != &group)
            return false;
        if constexpr (std::is_void_v<std::invoke_result_t<F&, const AbstractGeometry&>>)
            see(geometry);
        else if (!see(geometry))
            return std::nullopt;
        return false;
    });
}

// Where the edges that begin at `corner` go on, apart from the one to `from`. None when there is
// no other edge, or more than one.
std::optional<Vector3d> TheOnlyWayOn(const Geometry::BVHAccess& access, const GroupGeometry& group,
                                     const Vector3d& from, const Vector3d& corner,
                                     bool ignore_hidden_edges)
{
    constexpr double SAME_POINT2 = 1e-10;
    std::optional<Vector3d> next;
    bool branches = false;
    const Vector3 place(corner);
    ForEachLeaf(
        access, group, [&](const BBox& box) { return box.Contains(place); },
        [&](const AbstractGeometry& geometry) {
            geometry.Definition().ForEachEdge(
                [&](const SymEdge& edge) {
                    const Vector3d* end = nullptr;
                    if (edge.v1 == corner && edge.v2 != from)
                        end = &edge.v2;
                    else if (edge.v2 == corner && edge.v1 != from)
                        end = &edge.v1;
                    if (!end || *end == corner)
                        return; // elsewhere, or without length: it leads nowhere
                    if (!next)
                        next = *end; // its faces show the same edge again
                    else if (Vector3d::Distance2(*next, *end) > SAME_POINT2)
                        branches = true;
                },
                ignore_hidden_edges);
            return !branches;
        });
    return branches ? std::nullopt : next;
}

} // namespace

// ── With the access ──

void SelectionWalks::SelectAdjacentEdges(const FaceDefinition& face, EdgeSet& new_edges)
{
    face.ForEachEdge([&](const SymEdge& edge) { new_edges.insert(edge); }, false);
}

void SelectionWalks::SelectAdjacentFaces(const Geometry::BVHAccess& access, const SymEdge& edge,
                                         FaceSet& new_faces, std::vector<Face>& pending_faces)
{
    const BBox look_for = edge.GetBBox();
    ForEachLeaf(
        access, *access.read_access.CurrentGroup(),
        [&](const BBox& box) { return box.Contains(look_for); },
        [&](const AbstractGeometry& geometry) {
            if (!geometry.Definition().IfFace() || !geometry.Definition().ContainsEdge(edge))
                return;
            const Face& face = static_cast<const FaceGeometry&>(geometry).fdef;
            if (new_faces.insert(face))
                pending_faces.push_back(face);
        });
}

void SelectionWalks::SelectLineExtension(const Geometry::BVHAccess& access,
                                         const SymEdge& edge_start, EdgeSet& new_edges,
                                         bool ignore_hidden_edges, FunctionRef<bool()> goes_on)
{
    const auto group = access.read_access.CurrentGroup();
    SymEdge edge = edge_start;
    while (auto next = TheOnlyWayOn(access, *group, edge.v1, edge.v2, ignore_hidden_edges)) {
        edge = {edge.v2, *next};
        if (!new_edges.insert(edge) || !goes_on())
            return; // once round, or nobody waits any more
    }
}

FaceEdgeList SelectionWalks::FindAllEdgesAndFaces(const Geometry::BVHAccess& access,
                                                  std::vector<Vector3d> pending,
                                                  FunctionRef<bool()> goes_on)
{
    constexpr float TOLERANCE = 1e-4f;
    const auto group = access.read_access.CurrentGroup();
    FaceEdgeList found;
    std::unordered_set<const FaceEdgeDefinition*> found_before; // each is met at all its corners
    std::unordered_set<Vector3d> seen(pending.begin(), pending.end());
    while (!pending.empty() && goes_on()) {
        const Vector3d vertex = pending.back();
        pending.pop_back();
        const PointFamily around(Vector3(vertex), TOLERANCE);
        ForEachLeaf(
            access, *group, [&](const BBox& box) { return box.TouchesAll(around); },
            [&](const AbstractGeometry& geometry) {
                const FaceEdgeDefinition& definition = geometry.Definition();
                if (found_before.contains(&definition) || !definition.ContainsVertex(vertex))
                    return;
                found_before.insert(&definition);
                found.push_back(geometry.GetFaceEdgeDefinition());
                definition.ForEachVertex([&](const Vector3d& other) {
                    if (seen.insert(other).second)
                        pending.push_back(other);
                });
            });
    }
    return found;
}

// ── On the selection ──

namespace {

PickedItems FindConnected(const Geometry::BVHAccess& access, const std::vector<Picks::Pick>& starts,
                          FunctionRef<bool()> goes_on)
{
    PickedItems items;
    std::vector<Vector3d> vertices;
    for (const Picks::Pick& start : starts) {
        auto on_face = start->IfFace();
        auto edge = start->IfEdge();
        if (!on_face)
            vertices.push_back(edge ? edge->p1 : start->GetPoint());
        else if (on_face->face)
            vertices.push_back(on_face->face->loop[0]);
    }
    for (const auto& definition : SelectionWalks::FindAllEdgesAndFaces(access, vertices, goes_on)) {
        if (definition->IfFace())
            items.faces.insert(std::static_pointer_cast<FaceDefinition>(definition));
        definition->ForEachEdge([&](const SymEdge& edge) { items.edges.insert(edge); }, false);
    }
    return items;
}

PickedItems FindNextTo(const Geometry::BVHAccess& access, const std::vector<Picks::Pick>& starts,
                       FunctionRef<bool()> goes_on)
{
    PickedItems items;
    std::vector<Face> start_faces;
    std::vector<SymEdge> start_edges;
    for (const Picks::Pick& start : starts) {
        if (auto on_face = start->IfFace()) {
            if (on_face->face)
                start_faces.push_back(on_face->face);
        } else if (auto edge = start->IfEdge()) {
            start_edges.push_back(edge->AsEdge());
            start_edges.push_back(edge->AsEdge().Reverse());
        } else if (start->IfCorner()) {
            for (const auto& from_here : start->FindEdges(access.read_access))
                start_edges.push_back(from_here->AsEdge());
        }
    }
    for (const Face& face : start_faces)
        items.faces.insert(face);
    for (const SymEdge& edge : start_edges)
        items.edges.insert(edge);
    for (const Face& face : start_faces)
        SelectionWalks::SelectAdjacentEdges(*face, items.edges);
    std::vector<Face> beyond; // found through an edge: its other sides stay out
    for (const SymEdge& edge : start_edges)
        if (goes_on())
            SelectionWalks::SelectAdjacentFaces(access, edge, items.faces, beyond);
    for (const SymEdge& edge : start_edges)
        if (goes_on())
            SelectionWalks::SelectLineExtension(access, edge, items.edges, false, goes_on);
    return items;
}

} // namespace

void SelectionWalks::SelectAdjacents(const std::vector<Picks::Pick>& starts, bool recursive)
{
    SelectionGrowth::Begin([starts, find = recursive ? FindConnected : FindNextTo](
                               const Geometry::BVHAccess& access, FunctionRef<bool()> goes_on) {
        return find(access, starts, goes_on);
    });
}

void SelectionWalks::PickWholeSurface(const std::vector<Face>& initial_faces,
                                      const std::shared_ptr<GroupGeometry>& opt_look_in_group,
                                      bool consistent_orientation,
                                      FunctionRef<void(const Face&)> add_face)
{
    if (const auto geometry = Selection::geometry())
        PickWholeSurface(*geometry->WaitBVHAccess(), initial_faces, opt_look_in_group,
                         consistent_orientation, add_face);
}

void SelectionWalks::PickWholeSurface(const Geometry::BVHAccess& access,
                                      const std::vector<Face>& initial_faces,
                                      const std::shared_ptr<GroupGeometry>& opt_look_in_group,
                                      bool consistent_orientation,
                                      FunctionRef<void(const Face&)> add_face,
                                      FunctionRef<bool()> goes_on)
{
    constexpr float SMALLER = 1e-6f; // the placed edge was rounded
    std::unordered_set<const FaceDefinition*> seen;
    std::deque<Face> queue;
    for (const Face& face : initial_faces)
        if (seen.insert(face.get()).second)
            queue.push_back(face);

    const auto group = opt_look_in_group ? opt_look_in_group : access.read_access.CurrentGroup();
    const bool placed = opt_look_in_group && !group->is_identity();
    auto place = [&](const SymEdge& edge) {
        return placed ? SymEdge{group->matrix().MultiplyPoint(edge.v1),
                                group->matrix().MultiplyPoint(edge.v2)}
                      : edge;
    };
    for (; !queue.empty() && goes_on(); queue.pop_front()) {
        const Face face = queue.front();
        for (const SymEdge& edge : face->EnumHiddenEdges()) {
            const BBox look_for = place(edge).GetBBox().Shrink(SMALLER);
            int others = 0;
            Face next;
            bool same_side = false;
            ForEachLeaf(
                access, *group, [&](const BBox& box) { return box.Contains(look_for); },
                [&](const AbstractGeometry& leaf) {
                    const FaceDefinition* other = leaf.Definition().IfFace();
                    const int runs = other && other != face.get()
                                         ? other->ContainsHiddenEdgeOrientation(edge)
                                         : 0;
                    if (runs == 0)
                        return;
                    ++others;
                    if (!seen.contains(other)) {
                        next = static_cast<const FaceGeometry&>(leaf).fdef;
                        same_side = runs == -1;
                    }
                });
            if (others != 1 || !next || (consistent_orientation && !same_side))
                continue;
            seen.insert(next.get());
            queue.push_back(next);
            add_face(next);
        }
    }
}

std::vector<SelectionWalks::Face>
SelectionWalks::SwapFacesOrientation(const Geometry::BVHAccess& access, const Face& start)
{
    struct FaceOrient {
        Face face;
        bool reversed = false; // it counts as turned round already
    };
    std::vector<Face> to_reverse;
    FaceSet seen{start};
    std::deque<FaceOrient> pending{{start, false}};
    std::vector<Face> neighbours;
    for (; !pending.empty(); pending.pop_front()) {
        const FaceOrient from = pending.front();
        for (const SymEdge& edge : from.face->EnumEdges()) {
            SelectAdjacentFaces(access, edge, seen, neighbours);
            for (; !neighbours.empty(); neighbours.pop_back()) {
                const Face& face = neighbours.back();
                // Two faces agree when they run along their common side in opposite directions.
                const bool runs_alike = face->ContainsEdgeOrientation(edge) == 1;
                const FaceOrient next{face, from.reversed != runs_alike};
                if (next.reversed)
                    to_reverse.push_back(face);
                pending.push_back(next);
            }
        }
    }
    return to_reverse;
}
