#include "standalone/C_Move.h"

#include "standalone/C_Copy.h"

void C_Move::UpdateGeometry(ContentEdit& cedit)
{
    VertexBVH moving;
    for (const FaceRef& face : cedit.SelectedFaces())
        face->ForEachVertex([&](const Vector3d& corner) { moving.AddVertex(corner); });
    for (const SymEdge& edge : cedit.SelectedSymEdges()) {
        moving.AddVertex(edge.v1);
        moving.AddVertex(edge.v2);
    }
    for (const Vector3d& vertex : cedit.csel->Vertices())
        moving.AddVertex(vertex);
    const std::vector<GroupRef> groups = cedit.SelectedGroups().Collect();

    OrderedSet<FaceEdgeRef> affected;
    for (const Vector3d& point : moving.EnumAllVertices())
        if (const BVHVertex* vertex = cedit.bvh_vertex_tree().TryGetVertex(point))
            for (const FaceEdgeRef& fedef : vertex->GetFedefs())
                affected.insert(fedef);
    for (const FaceEdgeRef& fedef : affected) // all, before anything comes back
        cedit.RemoveFaceEdgeDefinition(fedef);

    const auto csel1 = std::make_shared<CSelection>();
    auto moves = [&](const Vector3d& corner) { return moving.Contains(corner); };
    auto target = [&](const Vector3d& corner) {
        return moves(corner) ? transform.MultiplyPoint(corner) : corner;
    };
    for (const FaceEdgeRef& fedef : affected) {
        if (auto edge = AsKind<EdgeDefinition>(fedef)) {
            const bool whole = moves(edge->v1) && moves(edge->v2);
            C_Copy::DrawLike(cedit, *edge, target(edge->v1), target(edge->v2),
                             whole ? csel1.get() : nullptr);
            continue;
        }
        const FaceRef face = AsKind<FaceDefinition>(fedef);
        const std::vector<Vector3d> corners = face->EnumVertices();
        if (std::all_of(corners.begin(), corners.end(), moves)) {
            C_Copy::DuplicateFace(cedit, transform, face, csel1.get());
            continue;
        }
        VertexMoves vertex_moves;
        for (const Vector3d& corner : corners)
            if (moves(corner))
                vertex_moves.Add(corner, transform.MultiplyPoint(corner));
        MoveVerticesOnFaceAndAdd(cedit, *face, vertex_moves);
        for (const SymEdge& side : face->EnumEdges())
            if (moves(side.v1) && moves(side.v2))
                csel1->Add(SymEdge{target(side.v1), target(side.v2)});
    }
    for (const GroupRef& group : groups) {
        cedit.RemoveGroupDefinition(group);
        const GroupRef moved = ContentEdit::Replacement(*group, transform);
        cedit.AddGroupDefinition(moved);
        csel1->Add(moved);
    }
    cedit.ClearSelection(csel1);
}
