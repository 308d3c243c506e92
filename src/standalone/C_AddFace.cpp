#include "standalone/C_AddFace.h"

#include "standalone/C_Material.h"
#include "standalone/C_Pencil.h"
#include "standalone/FaceFront.h"
#include "standalone/FaceSite.h"
#include "standalone/PlaneDrawing.h"

void C_AddFace::UpdateGeometry(ContentEdit& cedit)
{
    cedit.ClearSelection();
    if (v_list.empty())
        return;
    if (auto face = ContentEdit::TryCreateFaceDefinition(FaceDefinition::Loop(v_list), {})) {
        if (LiesInPlane(*face, face->plane)) {
            for (const FaceRef& part : InsertNewFace(cedit, face, nullptr))
                if (!cedit.FaceEdgeDefinitionIsRemoved(part)) // turned with the part before it
                    TurnOutwards(cedit, part);
        } else {
            InsertFolded(cedit, *face);
        }
        return;
    }
    Vector3d before = v_list.back();
    for (const Vector3d& corner : v_list)
        C_Pencil::AddEdgeOnly(cedit, std::exchange(before, corner), corner);
}

// As if it had been flat, and its corners had moved to where they are.
void C_AddFace::InsertFolded(ContentEdit& cedit, FaceDefinition& face)
{
    std::vector<Vector3d> flat;
    VertexMoves moves;
    for (const Vector3d& corner : face.loop) {
        flat.push_back(face.plane.ProjectPointInside(corner));
        moves.Add(flat.back(), corner);
    }
    face.loop = FaceDefinition::Loop(flat);
    MoveVerticesOnFaceAndAdd(cedit, face, moves);
}

std::vector<FaceRef> C_AddFace::InsertNewFace(ContentEdit& cedit, const FaceRef& new_fdef,
                                              CSelection* csel1)
{
    const FaceSite site(cedit, *new_fdef, csel1);
    // The same edges divide the new face and what is there, so as many faces fill all of its place.
    if (site.parts.size() == site.covered.size() &&
        (site.parts.size() == 1 || !C_Material::IsPainted(*new_fdef))) {
        if (csel1)
            for (const FaceRef& face : site.covered)
                csel1->Add(face);
        return {};
    }
    for (const FaceRef& face : site.covered)
        cedit.RemoveFaceEdgeDefinition(face);
    for (const FaceRef& part : site.parts) {
        C_Pencil::AddFaceDefinitionRemovingAdjacentEdges(cedit, part);
        if (csel1)
            csel1->Add(part);
    }
    for (const FaceRef& face : site.covered)
        for (const SymEdge& edge : face->EnumEdges())
            cedit.AddEdgeIfNotPresent(edge.v1, edge.v2);
    return site.parts;
}
