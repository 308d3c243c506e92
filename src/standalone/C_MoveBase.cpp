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

// With the looks of the old face. Pictures stay where they are while it stays in its plane.
static FaceRef Reshaped(const FaceDefinition& before, Loop loop, std::vector<Loop> holes,
                        const AffineSpace::Plane& plane)
{
    const bool stays =
        plane.SameAs(before.plane) && Vector3d::Dot(plane.normal, before.plane.normal) > 0;
    return ContentEdit::NewFaceDefinition(std::move(loop), std::move(holes), plane, before.mat1,
                                          before.mat2, stays ? before.uv1 : nullptr,
                                          stays ? before.uv2 : nullptr);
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
    return Reshaped(fdef, moved->loop, std::move(holes), plane);
}

// ── Folding ──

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

namespace {

using Side = std::pair<int, int>; // its corners, the lower number first

struct Triangle {
    std::array<int, 3> corners;
    AffineSpace::Plane plane;
    bool is_taken = false; // by a piece

    std::array<Side, 3> Sides() const
    {
        return {std::minmax(corners[0], corners[1]), std::minmax(corners[1], corners[2]),
                std::minmax(corners[2], corners[0])};
    }
};

// A face as triangles, once its corners have moved.
class MovedTriangles {
public:
    // False: the triangulation has other corners than the face.
    bool PlaceCorners(const FaceDefinition& face, const FaceTriangulation& flat,
                      const C_MoveBase::VertexMoves& vertex_moves)
    {
        places.resize(flat.v_list.size());
        size_t corner = 0;
        face.ForEachLoop([&](const Loop& loop) {
            for (int i = 0; i < loop.Length(); i++) {
                const int here = flat.v_map.at(corner + i);
                const int next = flat.v_map.at(corner + (i + 1) % loop.Length());
                places.at(here) = vertex_moves.TargetOf(loop[i]);
                own_sides[std::minmax(here, next)] = loop.EdgeHidden(i);
            }
            corner += loop.Length();
        });
        return std::find(places.begin(), places.end(), std::nullopt) == places.end();
    }

    void AddTriangles(const std::vector<int>& triangulation) // all that still have an area
    {
        for (size_t i = 0; i + 2 < triangulation.size(); i += 3) {
            const std::array<int, 3> corners{triangulation[i], triangulation[i + 1],
                                             triangulation[i + 2]};
            const auto plane =
                PlaneThrough(*places[corners[0]], *places[corners[1]], *places[corners[2]]);
            if (!plane)
                continue;
            const Triangle triangle{corners, *plane};
            for (const Side& side : triangle.Sides())
                at_side[side].push_back(int(triangles.size()));
            triangles.push_back(triangle);
        }
    }

    using Piece = std::vector<const Triangle*>; // connected, in the plane of the first one
    std::vector<Piece> Pieces()
    {
        std::vector<Piece> pieces;
        for (Triangle& first : triangles)
            if (!first.is_taken)
                pieces.push_back(PieceFrom(first));
        return pieces;
    }

    // As one face, unless that would touch or cross itself.
    std::vector<PlaneDrawing::Face> Join(const Piece& piece) const
    {
        const Vector3d& normal = piece[0]->plane.normal;
        PlaneDrawing drawing(normal);
        std::vector<PlaneDrawing::Face> single;
        std::vector<SymEdge> bridges; // own sides that have the face on both sides
        for (const Triangle* triangle : piece) {
            std::vector<LoopVertex> loop;
            for (const Side& side : triangle->Sides()) {
                const auto own = own_sides.find(side);
                const bool is_own = own != own_sides.end();
                loop.push_back({*places[triangle->corners[loop.size()]], is_own && own->second});
                if (is_own && at_side.at(side).size() > 1)
                    bridges.push_back({*places[side.first], *places[side.second]});
            }
            single.push_back({FaceDefinitionLoop::Build(loop), {}, 0});
            drawing.Join(single.back().loop);
        }
        for (const SymEdge& bridge : bridges)
            drawing.AddBothWays(bridge);
        auto joined = drawing.Faces();
        const bool is_whole = !bridges.empty() || std::all_of(joined.begin(), joined.end(),
                                                              [&](const PlaneDrawing::Face& part) {
                                                                  return IsSimple(part, normal);
                                                              });
        return is_whole ? std::move(joined) : std::move(single);
    }

private:
    Piece PieceFrom(Triangle& first)
    {
        Piece piece;
        std::vector<Triangle*> open{&first};
        first.is_taken = true;
        while (!open.empty()) {
            piece.push_back(open.back());
            open.pop_back();
            for (const Side& side : piece.back()->Sides())
                for (int other : at_side.at(side))
                    if (!triangles[other].is_taken && Continues(triangles[other], first.plane)) {
                        triangles[other].is_taken = true;
                        open.push_back(&triangles[other]);
                    }
        }
        return piece;
    }

    bool Continues(const Triangle& triangle, const AffineSpace::Plane& plane) const
    {
        return Vector3d::Dot(triangle.plane.normal, plane.normal) > 0 &&
               std::all_of(triangle.corners.begin(), triangle.corners.end(),
                           [&](int corner) { return plane.Contains(*places[corner]); });
    }

    std::vector<std::optional<Vector3d>> places; // where each corner is now
    std::map<Side, bool> own_sides;              // of the face: whether each isn't drawn
    std::vector<Triangle> triangles;
    std::map<Side, std::vector<int>> at_side; // which triangles
};

} // namespace

std::vector<FaceRef> C_MoveBase::Fold(const FaceDefinition& face_def,
                                      const VertexMoves& vertex_moves)
{
    const auto flat = triangulator.TriangulateFace(face_def.plane.normal, LoopsOf(face_def));
    if (!flat)
        return {};
    MovedTriangles moved;
    if (!moved.PlaceCorners(face_def, *flat, vertex_moves)) {
        engine::Log::Error("C_Move: triangulation of face needs new vertices, can't move");
        return {};
    }
    moved.AddTriangles(flat->triangulation);

    std::vector<FaceRef> faces;
    for (const auto& piece : moved.Pieces())
        for (auto& part : moved.Join(piece))
            faces.push_back(Reshaped(face_def, part.loop, part.holes, piece[0]->plane));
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
