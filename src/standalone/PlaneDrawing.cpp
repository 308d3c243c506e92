#include "standalone/PlaneDrawing.h"

#include "standalone/ContentEdit.h"

// ── Gathering ──

int PlaneDrawing::TryGetCorner(const Vector3d& point) const
{
    if (auto known = places.find(point); known != places.end())
        return known->second;
    const BVHVertex* vertex = vertices.TryGetVertex(point);
    return vertex ? numbers.at(vertex) : -1;
}

int PlaneDrawing::Corner(const Vector3d& point)
{
    int corner = TryGetCorner(point);
    if (corner < 0) {
        corner = int(corners.size());
        corners.push_back(point);
        numbers[&vertices.AddVertex(point)] = corner;
    }
    places.emplace(point, corner);
    return corner;
}

static uint64_t KeyOf(int from, int to)
{
    return uint64_t(uint32_t(from)) << 32 | uint32_t(to);
}

PlaneDrawing::Edge* PlaneDrawing::TryGetEdge(int from, int to)
{
    auto found = edge_places.find(KeyOf(from, to));
    return found != edge_places.end() && edges[found->second].is_in ? &edges[found->second]
                                                                    : nullptr;
}

void PlaneDrawing::Add(int from, int to, bool not_drawn)
{
    if (from == to)
        return;
    edge_places[KeyOf(from, to)] = int(edges.size());
    edges.push_back({from, to, not_drawn});
}

void PlaneDrawing::AddLoops(const FaceDefinition& face, bool cut_out)
{
    const bool backwards = (Vector3d::Dot(face.plane.normal, normal) < 0) != cut_out;
    face.ForEachLoop([&](const Loop& loop) { AddLoop(loop, backwards, cut_out); });
}

void PlaneDrawing::AddLoop(const Loop& loop, bool backwards, bool cancel_shared)
{
    const int length = loop.Length();
    std::vector<int> numbers_of_loop;
    for (const Vector3d& point : loop)
        numbers_of_loop.push_back(Corner(point));
    for (int i = 0; i < length; i++) {
        const int at = backwards ? length - 1 - i : i;
        int from = numbers_of_loop[at], to = numbers_of_loop[(at + 1) % length];
        if (backwards)
            std::swap(from, to);
        if (Edge* shared = cancel_shared ? TryGetEdge(to, from) : nullptr)
            shared->is_in = false;
        else
            Add(from, to, loop.EdgeHidden(at));
    }
}

void PlaneDrawing::AddBothWays(const SymEdge& edge)
{
    const int from = Corner(edge.v1), to = Corner(edge.v2);
    if (TryGetEdge(from, to) || TryGetEdge(to, from))
        return;
    Add(from, to, false);
    Add(to, from, false);
}

void PlaneDrawing::Remove(const SymEdge& edge)
{
    const int v1 = TryGetCorner(edge.v1), v2 = TryGetCorner(edge.v2);
    for (Edge& each : edges)
        if ((each.from == v1 && each.to == v2) || (each.from == v2 && each.to == v1))
            each.is_in = false;
}

bool PlaneDrawing::HasCorner(const Vector3d& point) const
{
    return TryGetCorner(point) >= 0;
}

bool PlaneDrawing::HasEdge(const SymEdge& edge)
{
    const int v1 = TryGetCorner(edge.v1), v2 = TryGetCorner(edge.v2);
    return TryGetEdge(v1, v2) || TryGetEdge(v2, v1);
}

std::vector<SymEdge> PlaneDrawing::EdgesInside(const VertexBVH& tree, const FaceDefinition& face)
{
    const PlaneLoops loops = LoopsOf(face);
    auto lies_inside = [&](const Vector3d& point) {
        return face.plane.Contains(point) && LiesInside(point, face.plane.normal, loops);
    };
    std::vector<SymEdge> inside;
    const BBox box = face.GetBBox();
    tree.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (!node.bbox().Touches(box))
            return false;
        if (!node.IsLeaf())
            return true;
        const auto& vertex = node.As<BVHVertex>();
        const Vector3d position = vertex.Position();
        if (!HasCorner(position) && !lies_inside(position))
            return true;
        for (const Vector3d& other : VertexBVH::EnumOtherPointsOfEdgesFromVertex(vertex))
            if (face.plane.Contains(other) && !HasEdge({position, other}) &&
                lies_inside((position + other) / 2))
                inside.push_back({position, other});
        return true;
    });
    return inside;
}

// ── Its faces ──

std::vector<PlaneDrawing::Face> PlaneDrawing::Faces()
{
    std::erase_if(edges, [](const Edge& edge) { return !edge.is_in; });
    edge_places.clear();
    std::vector<DirectedEdge> directed;
    for (Edge& edge : edges) {
        edge_places[KeyOf(edge.from, edge.to)] = int(directed.size());
        directed.push_back({edge.from, edge.to});
    }
    std::vector<Face> faces;
    for (const FaceRegion& region : FaceRegions(normal, corners, directed)) {
        Face face{LoopOf(region.outline), {}, region.area};
        for (auto& hole : region.holes)
            face.holes.push_back(LoopOf(hole));
        faces.push_back(std::move(face));
    }
    return faces;
}

PlaneDrawing::Loop PlaneDrawing::LoopOf(const std::vector<int>& walk)
{
    std::vector<LoopVertex> vertices_of_loop;
    for (int i : walk) {
        edges[i].bounds = true;
        vertices_of_loop.push_back({corners[edges[i].from], edges[i].not_drawn});
    }
    return FaceDefinitionLoop::Build(vertices_of_loop);
}

bool PlaneDrawing::IsBound(const SymEdge& edge)
{
    const int v1 = TryGetCorner(edge.v1), v2 = TryGetCorner(edge.v2);
    const Edge *there = TryGetEdge(v1, v2), *back = TryGetEdge(v2, v1);
    return (there && there->bounds) || (back && back->bounds);
}

FaceRef PlaneDrawing::Face::Of(const FaceDefinition& whole) const
{
    auto part = ContentEdit::NewFaceDefinition(loop, holes, whole.plane, whole.mat1, whole.mat2,
                                               whole.uv1, whole.uv2);
    part->hs_face_zshift = whole.hs_face_zshift;
    return part;
}

bool LiesInPlane(const FaceDefinition& face, const AffineSpace::Plane& plane)
{
    return std::all_of(face.loop.begin(), face.loop.end(),
                       [&](const Vector3d& corner) { return plane.Contains(corner); });
}

PlaneLoops LoopsOf(const FaceDefinition& face)
{
    PlaneLoops loops;
    face.ForEachLoop([&](const FaceDefinition::Loop& loop) { loops.push_back(loop.Vertices()); });
    return loops;
}
