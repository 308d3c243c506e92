/*
 * Cuts the edges and face sides that pass within EPSILON of the point, by exchanging each
 * definition for one with the point as a corner. As the point may lie slightly off the line, a cut
 * can bend an edge towards other corners; these are then made corners in turn, by the same method.
 */
#include "standalone/C_Vertex.h"

#include "standalone/PlaneDrawing.h"

// Other corners that an edge passes so near that it must go through them.
static std::vector<Vector3d> CornersOn(const ContentEdit& cedit, const SymEdge& edge)
{
    std::vector<Vector3d> corners;
    for (const FaceEdgeRef& fedef : cedit.EnumFedefs<FaceEdgeDefinition>(edge.v1, edge.v2))
        fedef->ForEachVertex([&](const Vector3d& corner) {
            // Corners that count as one with an end are left out: there is nothing to cut there.
            if (corner.StrictlyInsideSegment(edge.v1, edge.v2, POINT_EPSILON) &&
                !C_Base::AreOneVertex(corner, edge.v1) && !C_Base::AreOneVertex(corner, edge.v2))
                corners.push_back(corner);
        });
    return corners;
}

void C_Vertex::UpdateGeometry(ContentEdit& cedit) const
{
    // Far below the tolerance for cutting, so that rounding alone doesn't count as a bend and
    // start another search.
    constexpr double STRAIGHT = EPSILON / 1000;
    bool any_bent = false;
    auto note_bend = [&](const SymEdge& edge) {
        any_bent = any_bent || point.DistanceToLine(edge.v1, edge.v2) > STRAIGHT;
    };
    // Sides of faces that were divided anew. A stretch that borders no face any more would vanish,
    // so it is kept as an edge.
    std::vector<SymEdge> lost;
    // The result is a list of its own, so definitions can be exchanged during the loop.
    for (const FaceEdgeRef& fedef : cedit.EnumFedefs<FaceEdgeDefinition>(point)) {
        if (auto edge = fedef->IfEdge()) {
            if (!CutEdge(edge->v1, edge->v2))
                continue;
            note_bend(edge->AsEdge());
            cedit.RemoveFaceEdgeDefinition(fedef);
            cedit.AddEdgeDefinition(edge->v1, point);
            cedit.AddEdgeDefinition(point, edge->v2);
            continue;
        }
        const FaceDefinition& face = *fedef->IfFace();
        auto loop = SplitLoop(face.loop);
        std::vector<std::optional<FaceDefinition::Loop>> holes;
        bool any = loop.has_value();
        for (auto& hole : face.holes)
            any |= holes.emplace_back(SplitLoop(hole)).has_value();
        if (!any)
            continue;
        // Measured on the old face, whose sides are still uncut.
        for (const SymEdge& side : face.EnumEdges())
            if (CutEdge(side.v1, side.v2))
                note_bend(side);
        const FaceRef changed = ContentEdit::Duplicate(face);
        if (loop)
            changed->loop = *std::move(loop);
        for (size_t i = 0; i < holes.size(); i++)
            if (holes[i])
                changed->holes[i] = *std::move(holes[i]);
        cedit.RemoveFaceEdgeDefinition(fedef);
        if (!PassesTwice(*changed)) {
            cedit.AddFaceEdgeDefinition(changed);
            continue;
        }
        // It was so narrow here that two sides have met. Where they run together now, no face is.
        PlaneDrawing drawing(changed->plane.normal);
        drawing.AddLoops(*changed);
        for (auto& part : drawing.Faces())
            cedit.AddFaceEdgeDefinition(part.Of(*changed));
        const std::vector<SymEdge> sides = changed->EnumEdges();
        lost.insert(lost.end(), sides.begin(), sides.end());
    }
    for (const SymEdge& edge : lost) // once no face has uncut sides any more
        cedit.AddEdgeIfNotPresent(edge.v1, edge.v2);
    // This also ends the recursion: a straight cut brings no edge nearer to other corners.
    if (!any_bent)
        return;
    // What is bent here may now touch corners that it passed before.
    for (const Vector3d& other : cedit.bvh_vertex_tree().EnumOtherPointsOfEdgesFromVertex(point))
        for (const Vector3d& corner : CornersOn(cedit, {point, other}))
            C_Vertex(corner).UpdateGeometry(cedit);
}

bool C_Vertex::PassesTwice(const FaceDefinition& face) const
{
    // Counts corners in the outer loop and holes alike, so a hole that meets the outline is
    // noticed too.
    int times = 0;
    face.ForEachVertex([&](const Vector3d& corner) { times += AreOneVertex(corner, point); });
    return times > 1;
}

bool C_Vertex::CutEdge(const Vector3d& v1, const Vector3d& v2) const
{
    const Vector3d way = v2 - v1;
    const double length = way.magnitude();
    // Shorter than this, no place is at least EPSILON away from both ends.
    if (length < 2 * EPSILON)
        return false;
    const double along = Vector3d::Dot(point - v1, way) / length;
    if (along < EPSILON || along > length - EPSILON)
        return false;
    return Vector3d::ProjectOnPlane(point - v1, way).sqrMagnitude() <= EPSILON2 &&
           !AreOneVertex(point, v1) && !AreOneVertex(point, v2);
}

std::optional<FaceDefinition::Loop> C_Vertex::SplitLoop(const FaceDefinition::Loop& loop) const
{
    std::optional<FaceDefinition::Loop> split;
    const int length = loop.Length();
    // Side i ends at corner i, so the point goes in before it, and each earlier insertion shifts
    // the place by one. In A B C D with cuts on A-B and C-D, it goes in at 1 and then at 3 + 1,
    // which gives A P B C P D.
    for (int i = 0, inserted = 0; i < length; i++)
        if (CutEdge(loop[(i + length - 1) % length], loop[i]))
            split = ContentEdit::DupInsertNewVertex(split ? *split : loop, i + inserted++, point);
    return split;
}
