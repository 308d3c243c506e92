#include "standalone/C_MoveBase.h"

#include <map>

#include "engine/frame/Log.h"
#include "standalone/C_AddFace.h"
#include "standalone/C_Pencil.h"
#include "standalone/PlaneDrawing.h"

using Loop = FaceDefinition::Loop;

// ── Which vertices move ──

void C_MoveBase::VertexMoves::Add(const Vector3d& pt, const Vector3d& target)
{
    targets.insert_or_assign(&vertices.AddVertex(pt), target);
}

Vector3d C_MoveBase::VertexMoves::TargetOf(const Vector3d& v) const
{
    const BVHVertex* vertex = vertices.TryGetVertex(v);
    return vertex ? targets.at(vertex) : v;
}

std::vector<Vector3d> C_MoveBase::VertexMoves::Points() const
{
    std::vector<Vector3d> points;
    for (auto& [vertex, target] : targets)
        points.push_back(vertex->Position());
    return points;
}

// ── One face stays one ──

FaceRef C_MoveBase::TryToMoveVerticesIntoValidNewFace(const FaceDefinition& fdef,
                                                      const VertexMoves& vertex_moves)
{
    std::vector<std::vector<LoopVertex>> loops;
    fdef.ForEachLoop([&](const Loop& loop) {
        for (LoopVertex& vertex : loops.emplace_back(FaceDefinitionLoop::GetLoopVertices(loop)))
            vertex.v = vertex_moves.TargetOf(vertex.v);
    });
    const FaceRef moved =
        ContentEdit::TryCreateFaceDefinition(FaceDefinitionLoop::Build(loops[0]), {});
    if (!moved)
        return nullptr;
    const AffineSpace::Plane& plane = moved->plane;
    for (auto& loop : loops)
        for (const LoopVertex& vertex : loop)
            if (!plane.Contains(vertex.v))
                return nullptr;
    if (!CheckDisjointSimplePolygons({loops.begin(), loops.end()}, plane.normal))
        return nullptr;

    std::vector<Loop> holes;
    for (size_t i = 1; i < loops.size(); i++) {
        PlaneLoops around = LoopsOf(*moved);
        for (const Loop& hole : holes)
            around.push_back(hole.Vertices());
        Loop hole = FaceDefinitionLoop::Build(loops[i]);
        if (!LiesInside(hole[0], plane.normal, around) ||
            ContentEdit::SignedArea(plane.normal, hole) >= 0)
            return nullptr;
        holes.push_back(std::move(hole));
    }
    return ContentEdit::NewFaceDefinition(moved->loop, std::move(holes), plane, fdef.mat1,
                                          fdef.mat2);
}

// ── Folding ──

namespace {

struct Triangle {
    std::array<int, 3> corners;
    AffineSpace::Plane plane;
    int group = -1; // of those that become one face
};

} // namespace

// None: three corners stand in a line, within the tolerance.
static std::optional<AffineSpace::Plane> PlaneThrough(const Vector3d& a, const Vector3d& b,
                                                      const Vector3d& c)
{
    const Vector3d across = Vector3d::Cross(b - a, a - c); // to the front of the face
    const double longest = std::sqrt(std::max(
        {Vector3d::Distance2(a, b), Vector3d::Distance2(b, c), Vector3d::Distance2(c, a)}));
    if (across.magnitude() <= longest * POINT_EPSILON)
        return std::nullopt;
    return AffineSpace::Plane::FromPointAndNormal(a, across.normalized());
}

// Triangles that were side by side may lie on each other once they have moved.
static bool IsSimple(const PlaneDrawing::Face& face, const Vector3d& normal)
{
    std::vector<std::vector<LoopVertex>> loops{FaceDefinitionLoop::GetLoopVertices(face.loop)};
    for (const Loop& hole : face.holes)
        loops.push_back(FaceDefinitionLoop::GetLoopVertices(hole));
    return C_MoveBase::CheckDisjointSimplePolygons({loops.begin(), loops.end()}, normal);
}

std::vector<FaceRef> C_MoveBase::Fold(const FaceDefinition& face_def,
                                      const VertexMoves& vertex_moves)
{
    const auto flat = triangulator.TriangulateFace(face_def.plane.normal, LoopsOf(face_def));
    if (!flat)
        return {};

    // Where the triangulation's vertices go, and the face's own sides: whether each isn't drawn.
    std::vector<std::optional<Vector3d>> places(flat->v_list.size());
    std::map<std::pair<int, int>, bool> own_sides;
    size_t corner = 0;
    face_def.ForEachLoop([&](const Loop& loop) {
        for (int i = 0; i < loop.Length(); i++) {
            const int here = flat->v_map.at(corner + i);
            const int next = flat->v_map.at(corner + (i + 1) % loop.Length());
            places.at(here) = vertex_moves.TargetOf(loop[i]);
            own_sides[std::minmax(here, next)] = loop.EdgeHidden(i);
        }
        corner += loop.Length();
    });
    if (std::find(places.begin(), places.end(), std::nullopt) != places.end()) {
        engine::Log::Error("C_Move: triangulation of face needs new vertices, can't move");
        return {};
    }

    std::vector<Triangle> triangles;
    std::map<std::pair<int, int>, std::vector<int>> at_side;
    for (size_t i = 0; i + 2 < flat->triangulation.size(); i += 3) {
        const std::array<int, 3> corners{flat->triangulation[i], flat->triangulation[i + 1],
                                         flat->triangulation[i + 2]};
        const auto plane =
            PlaneThrough(*places[corners[0]], *places[corners[1]], *places[corners[2]]);
        if (!plane)
            continue;
        for (int k = 0; k < 3; k++)
            at_side[std::minmax(corners[k], corners[(k + 1) % 3])].push_back(int(triangles.size()));
        triangles.push_back({corners, *plane});
    }

    std::vector<FaceRef> faces;
    for (int first = 0; first < int(triangles.size()); first++) {
        if (triangles[first].group >= 0)
            continue;
        const AffineSpace::Plane& plane = triangles[first].plane;
        PlaneDrawing drawing(plane.normal);
        std::vector<SymEdge> bridges; // own sides that have the face on both sides
        std::vector<PlaneDrawing::Face> single;
        std::vector<int> open{first};
        triangles[first].group = first;
        while (!open.empty()) {
            const std::array<int, 3> corners = triangles[open.back()].corners;
            open.pop_back();
            std::vector<LoopVertex> loop;
            for (int k = 0; k < 3; k++) {
                const std::pair<int, int> side = std::minmax(corners[k], corners[(k + 1) % 3]);
                const auto own = own_sides.find(side);
                loop.push_back({*places[corners[k]], own != own_sides.end() && own->second});
                if (own != own_sides.end() && at_side.at(side).size() > 1)
                    bridges.push_back({*places[side.first], *places[side.second]});
                for (int other : at_side.at(side))
                    if (triangles[other].group < 0 &&
                        Vector3d::Dot(triangles[other].plane.normal, plane.normal) > 0 &&
                        std::all_of(triangles[other].corners.begin(),
                                    triangles[other].corners.end(),
                                    [&](int corner) { return plane.Contains(*places[corner]); })) {
                        triangles[other].group = first;
                        open.push_back(other);
                    }
            }
            single.push_back({FaceDefinitionLoop::Build(loop), {}, 0});
            drawing.Join(single.back().loop);
        }
        for (const SymEdge& bridge : bridges)
            drawing.AddBothWays(bridge);
        auto joined = drawing.Faces();
        if (bridges.empty() && !std::all_of(joined.begin(), joined.end(), [&](const auto& part) {
                return IsSimple(part, plane.normal);
            }))
            joined = std::move(single);
        const bool in_old_plane = plane.SameAs(face_def.plane);
        for (auto& part : joined)
            faces.push_back(ContentEdit::NewFaceDefinition(
                part.loop, part.holes, plane, face_def.mat1, face_def.mat2,
                in_old_plane ? face_def.uv1 : nullptr, in_old_plane ? face_def.uv2 : nullptr));
    }
    return faces;
}

void C_MoveBase::MoveVerticesOnFaceAndAdd(ContentEdit& cedit, const FaceDefinition& face_def,
                                          const VertexMoves& vertex_moves)
{
    if (auto face = TryToMoveVerticesIntoValidNewFace(face_def, vertex_moves)) {
        C_AddFace::InsertNewFace(cedit, face, nullptr);
        return;
    }
    const std::vector<FaceRef> faces = Fold(face_def, vertex_moves);
    for (const FaceRef& face : faces)
        C_AddFace::InsertNewFace(cedit, face, nullptr);
    if (faces.empty())
        for (const SymEdge& edge : face_def.EnumEdges())
            C_Pencil::AddEdgeOnly(cedit, vertex_moves.TargetOf(edge.v1),
                                  vertex_moves.TargetOf(edge.v2));
}
