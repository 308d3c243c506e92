/*
 * Draws the new edges between the old positions, hides the soft ones, then takes out what touches
 * a moved vertex and adds it again with its corners at their targets. The edges index the vertex
 * list, so both must be set before UpdateGeometry.
 */
#include "standalone/C_Sculpt.h"

#include "standalone/C_Pencil.h"
#include "standalone/C_SelectMisc.h"

void C_Sculpt::AddVerticesAndTargets(std::vector<Vector3d> points)
{
    vertices_and_targets = std::move(points);
    // Even places hold where a vertex stands, odd ones its target. Unmoved vertices stay in the
    // list, as edges count them too.
    for (size_t i = 0; i + 1 < vertices_and_targets.size(); i += 2)
        if (vertices_and_targets[i] != vertices_and_targets[i + 1])
            vertex_moves.Add(vertices_and_targets[i], vertices_and_targets[i + 1]);
}

void C_Sculpt::UpdateGeometry(ContentEdit& cedit)
{
    const int vertices = int(vertices_and_targets.size() / 2);
    cedit.csel->Clear();
    for (size_t i = 0; i + 1 < edges.size(); i += 2) {
        const bool soft = edges[i + 1] < 0;
        // -4 stands for a soft edge to vertex 3. Decoded, `second` can't be negative.
        const int first = edges[i], second = soft ? ~edges[i + 1] : edges[i + 1];
        if (first < 0 || first >= vertices || second >= vertices) {
            Warn("bad edge");
            continue;
        }
        const Vector3d &from = vertices_and_targets[2 * first],
                       &to = vertices_and_targets[2 * second];
        C_Pencil::TryAddSingleEdge(cedit, from, to);
        if (soft)
            cedit.csel->Add(SymEdge{from, to});
    }
    C_SelectMisc::SetEdgeVisible(cedit, false);

    // A set, since one face may touch several moved vertices.
    OrderedSet<FaceEdgeRef> affected;
    for (const Vector3d& point : vertex_moves.Points())
        if (const BVHVertex* vertex = cedit.bvh_vertex_tree().TryGetVertex(point))
            for (const FaceEdgeRef& fedef : vertex->GetFedefs())
                affected.insert(fedef);
    for (const FaceEdgeRef& fedef : affected)
        cedit.RemoveFaceEdgeDefinition(fedef);
    for (const FaceEdgeRef& fedef : affected) {
        if (auto edge = fedef->IfEdge())
            C_Pencil::AddEdgeOnly(cedit, vertex_moves.TargetOf(edge->v1),
                                  vertex_moves.TargetOf(edge->v2));
        else
            MoveVerticesOnFaceAndAdd(cedit, *fedef->IfFace(), vertex_moves);
    }
    cedit.ClearSelection();
}
