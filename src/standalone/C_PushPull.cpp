#include "standalone/C_PushPull.h"

#include "standalone/C_AddFace.h"
#include "standalone/C_Erase.h"
#include "standalone/C_Pencil.h"
#include "standalone/FaceSite.h"
#include "standalone/PlaneDrawing.h"

FaceRef C_PushPull::TryGetFace(const ContentEdit& cedit) const
{
    return TryGetCurrentFace(cedit, face_id);
}

void C_PushPull::UpdateGeometry(ContentEdit& cedit) const
{
    const FaceRef face = TryGetFace(cedit);
    if (!face)
        return;
    FaceRef moved = face;
    const Matrix4x4d way = Matrix4x4d::GetTranslationMatrix(face->plane.normal * distance);
    if (!ContentEdit::TryDuplicateIfNotCollapse(moved, way))
        return;
    copy ? Copy(cedit, face, moved) : Move(cedit, face, moved);
}

// The wall behind one edge, looking to the side of edge × way. None: it has no area. However small
// it is otherwise, there must be no gap.
static FaceRef WallOn(const SymEdge& edge, const Vector3d& way)
{
    const Vector3d along = edge.v2 - edge.v1;
    if (along.magnitude() < POINT_EPSILON || way.magnitude() < POINT_EPSILON)
        return nullptr;
    const Vector3d normal = Vector3d::Cross(way, along).normalized();
    return ContentEdit::NewFaceDefinition(
        FaceDefinition::Loop(std::vector{edge.v1, edge.v2, edge.v2 + way, edge.v1 + way}), {},
        AffineSpace::Plane::FromPointAndNormal(edge.v1, normal));
}

static bool HangsOnOthers(const ContentEdit& cedit, const FaceDefinition& face)
{
    const std::vector<SymEdge> edges = face.EnumEdges();
    return std::ranges::any_of(edges, [&](const SymEdge& edge) {
        return cedit.bvh_vertex_tree()
                   .GetFedefsAroundEdge<FaceDefinition>(edge.v1, edge.v2)
                   .size() > 1;
    });
}

void C_PushPull::Copy(ContentEdit& cedit, const FaceRef& face, const FaceRef& moved) const
{
    // By itself it becomes the floor of a body, which looks outwards as others do.
    const bool is_floor = distance > 0 && !HangsOnOthers(cedit, *face);
    if (is_floor) {
        cedit.RemoveFaceEdgeDefinition(face);
        cedit.AddFaceEdgeDefinition(ContentEdit::Reverse(*face));
    }
    C_AddFace::InsertNewFace(cedit, is_floor ? moved : ContentEdit::Reverse(*moved), nullptr);
    for (const SymEdge& edge : face->EnumEdges())
        if (auto wall = WallOn(is_floor ? edge : edge.Reverse(), face->plane.normal * distance))
            C_AddFace::InsertNewFace(cedit, wall, nullptr);
}

// ── Without copy ──

namespace {

// Takes away the edges that are left of faces alone. Those that were free-standing before stay.
class FacelessEdges {
public:
    explicit FacelessEdges(ContentEdit& cedit) : cedit(cedit)
    {
        for (const EdgeRef& edge : cedit.EnumAddedFedefs<EdgeDefinition>())
            before.insert(edge);
    }
    void Remove()
    {
        std::vector<SymEdge> cut = {};
        for (const EdgeRef& edge : cedit.EnumRemovedOriginalFedefs<EdgeDefinition>())
            cut.push_back(edge->AsEdge());
        for (const EdgeRef& edge : before)
            if (cedit.FaceEdgeDefinitionIsRemoved(edge))
                cut.push_back(edge->AsEdge());
        for (const EdgeRef& edge : cedit.EnumAddedFedefs<EdgeDefinition>())
            if (!before.contains(edge) &&
                std::none_of(cut.begin(), cut.end(), [&](const SymEdge& whole) {
                    return IsPieceOf(edge->AsEdge(), whole);
                }))
                cedit.RemoveFaceEdgeDefinition(edge);
    }

private:
    ContentEdit& cedit;
    OrderedSet<EdgeRef> before;
};

} // namespace

static void AddOrCancel(ContentEdit& cedit, const FaceRef& new_fdef)
{
    const Vector3d& normal = new_fdef->plane.normal;
    const FaceSite site(cedit, *new_fdef);
    for (const FaceRef& part : site.parts) {
        const auto inside = PointInside(normal, LoopsOf(*part));
        const auto covered =
            std::find_if(site.covered.begin(), site.covered.end(), [&](const FaceRef& face) {
                return inside && LiesInside(*inside, normal, LoopsOf(*face));
            });
        if (covered == site.covered.end())
            C_Pencil::AddFaceDefinitionRemovingAdjacentEdges(cedit, part);
        else if (Vector3d::Dot((*covered)->plane.normal, normal) < 0)
            cedit.RemoveFaceEdgeDefinition(*covered);
    }
}

// The only face at an edge, if a wall on it would lie in its plane.
static bool HasWallToExtend(const ContentEdit& cedit, const SymEdge& edge, const Vector3d& way)
{
    const auto around =
        cedit.bvh_vertex_tree().GetFedefsAroundEdge<FaceEdgeDefinition>(edge.v1, edge.v2);
    if (around.size() != 1 || !around[0]->IfFace())
        return false;
    const AffineSpace::Plane& plane = around[0]->IfFace()->plane;
    return plane.Contains(edge.v1 + way) && plane.Contains(edge.v2 + way);
}

void C_PushPull::Move(ContentEdit& cedit, const FaceRef& face, const FaceRef& moved) const
{
    const Vector3d way = face->plane.normal * distance;
    FacelessEdges faceless(cedit);
    cedit.RemoveFaceEdgeDefinition(face);
    std::vector<SymEdge> edges = face->EnumEdges(), extended;
    for (const SymEdge& edge : edges)
        if (HasWallToExtend(cedit, edge, way))
            extended.push_back(edge);

    AddOrCancel(cedit, moved);
    for (const SymEdge& edge : edges)
        if (auto wall = WallOn(edge, way))
            AddOrCancel(cedit, wall);

    for (const SymEdge& edge : extended) {
        const auto around =
            cedit.bvh_vertex_tree().GetFedefsAroundEdge<FaceDefinition>(edge.v1, edge.v2);
        if (around.size() != 2)
            continue;
        if (auto wall = C_Erase::TryMergeFaces(*around[0], *around[1], edge, false)) {
            cedit.RemoveFaceEdgeDefinition(around[0]);
            cedit.RemoveFaceEdgeDefinition(around[1]);
            cedit.AddFaceEdgeDefinition(wall);
        }
    }
    faceless.Remove();
}
