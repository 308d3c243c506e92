#include "standalone/C_Erase.h"

#include "standalone/PlaneDrawing.h"

void C_Erase::UpdateGeometry(ContentEdit& cedit) const
{
    for (const FaceRef& face : cedit.SelectedFaces())
        EraseFace(cedit, face);
    for (const SymEdge& edge : cedit.SelectedSymEdges())
        EraseEdgeAround(cedit, edge, TryGetEdges(cedit, edge));
    for (const GroupRef& gdef : cedit.SelectedGroups())
        cedit.RemoveGroupDefinition(gdef);
    cedit.ClearSelection();
}

void C_Erase::EraseFace(ContentEdit& cedit, const FaceRef& fdef)
{
    cedit.RemoveFaceEdgeDefinition(fdef);
    for (const SymEdge& edge : fdef->EnumEdges())
        cedit.AddEdgeIfNotPresent(edge.v1, edge.v2);
}

// 1: the face runs along the edge, -1: the other way, 0: both ways or not at all
static int DirectionAlong(const FaceDefinition& face, const SymEdge& edge)
{
    int direction = 0;
    for (const SymEdge& side : face.EnumEdges()) {
        bool reversed;
        if (VertexBVH::AlmostSameEdge(edge, side, reversed))
            direction += reversed ? -1 : 1;
    }
    return direction;
}

static bool MeetInOnePlane(const FaceDefinition& face1, const FaceDefinition& face2,
                           const SymEdge& edge)
{
    // Seen from one side of their plane they run along the edge in opposite directions.
    const double along = Vector3d::Dot(face1.plane.normal, face2.plane.normal) *
                         DirectionAlong(face1, edge) * DirectionAlong(face2, edge);
    return along < 0 && (LiesInPlane(face1, face2.plane) || LiesInPlane(face2, face1.plane));
}

void C_Erase::EraseEdgeAround(ContentEdit& cedit, const SymEdge& edge,
                              const std::vector<FaceEdgeRef>& lst)
{
    std::vector<FaceRef> faces;
    for (const FaceEdgeRef& fedef : lst) {
        cedit.RemoveFaceEdgeDefinition(fedef);
        if (auto face = AsKind<FaceDefinition>(fedef))
            faces.push_back(std::move(face));
    }
    std::vector<FaceRef> pending; // those that have found no partner yet
    for (const FaceRef& face : faces) {
        if (auto merged = TryMergeDoubleEdgeInFace(*face, edge)) {
            cedit.AddFaceEdgeDefinition(merged);
            continue;
        }
        const auto partner = std::find_if(pending.begin(), pending.end(), [&](const FaceRef& one) {
            return MeetInOnePlane(*one, *face, edge);
        });
        if (partner == pending.end()) {
            pending.push_back(face);
            continue;
        }
        if (auto merged = TryMergeFaces(**partner, *face, edge, false))
            cedit.AddFaceEdgeDefinition(merged);
        pending.erase(partner);
    }
    for (const FaceRef& face : faces)
        for (const SymEdge& side : face->EnumEdges())
            if (!VertexBVH::AlmostSameEdge(side, edge))
                cedit.AddEdgeIfNotPresent(side.v1, side.v2);
}

FaceRef C_Erase::TryMergeFaces(const FaceDefinition& fdef1, const FaceDefinition& fdef2,
                               const SymEdge& edge, bool prefer_fdef1)
{
    if (!MeetInOnePlane(fdef1, fdef2, edge))
        return nullptr;
    PlaneDrawing drawing(fdef1.plane.normal);
    drawing.AddLoops(fdef1);
    drawing.AddLoops(fdef2);
    drawing.Remove(edge);
    const auto parts = drawing.Faces();
    if (parts.size() != 1)
        return nullptr;
    if (prefer_fdef1 || std::abs(ContentEdit::SignedArea(fdef1, fdef1.loop)) >=
                            std::abs(ContentEdit::SignedArea(fdef2, fdef2.loop)))
        return parts[0].Of(fdef1);
    const bool turned = Vector3d::Dot(fdef1.plane.normal, fdef2.plane.normal) < 0;
    return parts[0].Of(turned ? *ContentEdit::Reverse(fdef2) : fdef2);
}

FaceRef C_Erase::TryMergeDoubleEdgeInFace(const FaceDefinition& fdef, const SymEdge& edge)
{
    int times = 0;
    for (const SymEdge& side : fdef.EnumEdges())
        times += VertexBVH::AlmostSameEdge(edge, side);
    if (times < 2)
        return nullptr;
    PlaneDrawing drawing(fdef.plane.normal);
    drawing.AddLoops(fdef);
    drawing.Remove(edge);
    const auto parts = drawing.Faces();
    return parts.size() == 1 ? parts[0].Of(fdef) : nullptr;
}
