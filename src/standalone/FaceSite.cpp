#include "standalone/FaceSite.h"

#include <unordered_set>

#include "standalone/C_Pencil.h"
#include "standalone/PlaneDrawing.h"

using Loop = FaceDefinition::Loop;

namespace {

// Draws the sides of a loop, and returns it with all corners that they go through.
Loop DrawSides(ContentEdit& cedit, const Loop& loop, CSelection* csel1)
{
    std::vector<LoopVertex> vertices;
    bool same_corners = true;
    for (int i = 0; i < loop.Length(); i++) {
        C_Pencil side(loop[i], loop[(i + 1) % loop.Length()], C_Pencil::EdgesOnly, csel1);
        side.UpdateGeometry(cedit);
        same_corners = same_corners && side.corners.size() == 2;
        for (size_t k = 0; k + 1 < side.corners.size(); k++)
            vertices.push_back({side.corners[k], loop.EdgeHidden(i)});
    }
    if (!same_corners)
        return FaceDefinitionLoop::Build(vertices);
    std::vector<Vector3d> points;
    std::vector<uint32_t> normals;
    for (const LoopVertex& vertex : vertices)
        points.push_back(vertex.v);
    for (int i = 0; loop.HasCustomNormals() && i < loop.Length(); i++)
        normals.push_back(loop.PackedNormal(i));
    return Loop(points, loop.HasCustomEdgeFlags() ? loop.EdgeFlagsCopy() : std::vector<uint16_t>(),
                normals);
}

// A later side may have cut an earlier one.
bool AllAreDrawn(const ContentEdit& cedit, const FaceDefinition& face)
{
    const auto sides = face.EnumEdges();
    return std::all_of(sides.begin(), sides.end(), [&](const SymEdge& side) {
        return cedit.bvh_vertex_tree().EdgeExistsAlready(side.v1, side.v2);
    });
}

PlaneLoops LoopsOf(const PlaneDrawing::Face& part)
{
    PlaneLoops loops{part.loop.Vertices()};
    for (const Loop& hole : part.holes)
        loops.push_back(hole.Vertices());
    return loops;
}

bool PassesACornerTwice(const FaceDefinition& face)
{
    std::unordered_set<Vector3d> seen;
    bool twice = false;
    face.ForEachVertex([&](const Vector3d& corner) { twice |= !seen.insert(corner).second; });
    return twice;
}

// An outline that winds round a place twice has parts there that lie on each other. Their sides
// divide them, and each place is covered once.
void CoverEachPlaceOnce(std::vector<PlaneDrawing::Face>& parts, const Vector3d& normal)
{
    auto any_has = [&](const std::optional<Vector3d>& point, const PlaneDrawing::Face* but) {
        return point && std::any_of(parts.begin(), parts.end(), [&](const auto& part) {
                   return &part != but && LiesInside(*point, normal, LoopsOf(part));
               });
    };
    if (std::none_of(parts.begin(), parts.end(), [&](const auto& part) {
            return any_has(PointInside(normal, LoopsOf(part)), &part);
        }))
        return;
    PlaneDrawing all(normal);
    for (const auto& part : parts) {
        for (const SymEdge& side : part.loop.EnumEdges())
            all.AddBothWays(side);
        for (const Loop& hole : part.holes)
            for (const SymEdge& side : hole.EnumEdges())
                all.AddBothWays(side);
    }
    auto places = all.Faces();
    std::erase_if(places, [&](const auto& place) {
        return !any_has(PointInside(normal, LoopsOf(place)), nullptr);
    });
    parts = std::move(places);
}

} // namespace

FaceSite::FaceSite(ContentEdit& cedit, const FaceDefinition& new_fdef, CSelection* csel1)
{
    constexpr int ROUNDS = 8; // each one cuts sides; the second is rare

    const FaceRef face = ContentEdit::Duplicate(new_fdef);
    for (int round = 0; round == 0 || (round < ROUNDS && !AllAreDrawn(cedit, *face)); round++) {
        face->loop = DrawSides(cedit, face->loop, round == 0 ? csel1 : nullptr);
        for (Loop& hole : face->holes)
            hole = DrawSides(cedit, hole, round == 0 ? csel1 : nullptr);
        std::erase_if(face->holes, [](const Loop& hole) { return hole.Length() < 3; });
        if (face->loop.Length() < 3)
            return;
    }
    ContentEdit::FitPlane(*face);

    const Vector3d& normal = face->plane.normal;
    PlaneDrawing drawing(normal);
    drawing.AddLoops(*face);
    const auto inner_edges = drawing.EdgesInside(cedit.bvh_vertex_tree(), *face);
    for (const SymEdge& edge : inner_edges)
        drawing.AddBothWays(edge);
    auto divided = drawing.Faces();
    if (PassesACornerTwice(*face))
        CoverEachPlaceOnce(divided, normal);
    // Of an outline that crosses itself, only what runs round the normal is a face; sides that run
    // there and back bound nothing.
    auto is_bound = [&](const SymEdge& edge) { return drawing.IsBound(edge); };
    const std::vector<SymEdge> sides = face->EnumEdges();
    if (divided.size() == 1 && std::all_of(sides.begin(), sides.end(), is_bound) &&
        std::none_of(inner_edges.begin(), inner_edges.end(), is_bound))
        parts = {face};
    else
        for (auto& part : divided)
            parts.push_back(part.Of(*face));

    std::vector<std::pair<BBox, PlaneLoops>> places;
    for (const FaceRef& part : parts)
        places.emplace_back(part->GetBBox(), LoopsOf(*part));
    for (FaceRef& other : cedit.EnumFedefs<FaceDefinition>(face->GetBBox())) {
        if (!LiesInPlane(*other, face->plane) && !LiesInPlane(*face, other->plane))
            continue;
        const auto inside = PointInside(normal, LoopsOf(*other));
        const BBox box = other->GetBBox();
        if (inside && std::any_of(places.begin(), places.end(), [&](const auto& place) {
                return place.first.Touches(box) && LiesInside(*inside, normal, place.second);
            }))
            covered.push_back(std::move(other));
    }
}
