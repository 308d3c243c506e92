#include "standalone/C_Base.h"

#include "engine/frame/Log.h"
#include "standalone/PlaneDrawing.h"

Vector3d C_Base::Place(const ContentEdit& cedit, const Vector3d& point)
{
    const BVHVertex* vertex = cedit.bvh_vertex_tree().TryGetVertex(point);
    return vertex ? vertex->Position() : point;
}

bool C_Base::AreOneVertex(const Vector3d& a, const Vector3d& b)
{
    return a == b || BVHVertex(a).Holds(b);
}

void C_Base::Warn(const std::string& problem) const
{
    engine::Log::Warning(std::string(name) + ": " + problem);
}

FaceRef C_Base::TryGetFace(const ContentEdit& cedit, int face_id) const
{
    const FaceEdgeRef fedef = cedit.TryGetOriginalFedefById(face_id);
    FaceRef face = fedef ? AsKind<FaceDefinition>(fedef) : nullptr;
    if (!face)
        Warn("bad face_id " + std::to_string(face_id));
    return face;
}

FaceRef C_Base::TryGetCurrentFace(const ContentEdit& cedit, int face_id) const
{
    FaceRef face = TryGetFace(cedit, face_id);
    if (!face || !cedit.FaceEdgeDefinitionIsRemoved(face))
        return face;
    const Vector3d& normal = face->plane.normal;
    if (auto inside = PointInside(normal, LoopsOf(*face)))
        for (FaceRef& other : cedit.EnumFedefs<FaceDefinition>(*inside))
            if (Vector3d::Dot(other->plane.normal, normal) > 0 &&
                VertexBVH::PointStrictlyInsideFace(*inside, *other))
                return std::move(other);
    return nullptr;
}

FaceEdgeRef C_Base::TryGetFaceOrEdge(const ContentEdit& cedit, int entity_id) const
{
    FaceEdgeRef fedef = cedit.TryGetOriginalFedefById(entity_id);
    if (!fedef)
        Warn("bad face or edge id " + std::to_string(entity_id));
    return fedef;
}

GroupRef C_Base::TryGetGroup(const ContentEdit& cedit, int group_id) const
{
    GroupRef gdef = cedit.TryGetOriginalGdefById(group_id);
    if (!gdef)
        Warn("bad group_id " + std::to_string(group_id));
    return gdef;
}

std::vector<FaceEdgeRef> C_Base::TryGetEdges(const ContentEdit& cedit, const SymEdge& edge) const
{
    auto around = cedit.bvh_vertex_tree().GetFedefsAroundEdge<FaceEdgeDefinition>(edge.v1, edge.v2);
    if (around.empty())
        Warn("bad edge");
    return around;
}

EdgeRef C_Base::TryGetStandaloneEdge(const ContentEdit& cedit, const SymEdge& edge) const
{
    auto around = cedit.bvh_vertex_tree().GetFedefsAroundEdge<EdgeDefinition>(edge.v1, edge.v2);
    if (around.empty())
        Warn("bad standalone edge");
    return around.empty() ? nullptr : around.front();
}
