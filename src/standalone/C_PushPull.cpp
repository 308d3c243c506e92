#include "standalone/C_PushPull.h"

#include <unordered_set>

#include "standalone/C_AddFace.h"
#include "standalone/C_Erase.h"
#include "standalone/C_Material.h"
#include "standalone/C_Pencil.h"
#include "standalone/C_SelectMisc.h"
#include "standalone/FaceFront.h"
#include "standalone/FaceSite.h"
#include "standalone/PlaneDrawing.h"

static std::vector<FaceRef> FacesAt(const ContentEdit& cedit, const SymEdge& edge)
{
    return cedit.bvh_vertex_tree().GetFedefsAroundEdge<FaceDefinition>(edge.v1, edge.v2);
}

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
    const Matrix4x4d shift = Matrix4x4d::GetTranslationMatrix(Way(*face));
    if (!ContentEdit::TryDuplicateIfNotCollapse(moved, shift))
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

// The moved face, and the walls from its old place to the new one. They look out of a body that is
// pulled, and into the gap in one that is pushed; `turned`: the other way.
static std::vector<FaceRef> NewSides(const FaceDefinition& face, const FaceRef& moved,
                                     const Vector3d& way, bool turned)
{
    std::vector<FaceRef> sides{turned ? ContentEdit::Reverse(*moved) : moved};
    for (const SymEdge& edge : face.EnumEdges())
        if (auto wall = WallOn(turned ? edge.Reverse() : edge, way))
            sides.push_back(wall);
    return sides;
}

void C_PushPull::Copy(ContentEdit& cedit, const FaceRef& face, const FaceRef& moved) const
{
    std::unordered_set<FaceRef> parts;
    FaceRef seen;
    for (const FaceRef& side : NewSides(*face, moved, Way(*face), distance < 0))
        for (const FaceRef& part : C_AddFace::InsertNewFace(cedit, side, nullptr))
            parts.insert(seen = part);
    if (!seen)
        return;
    // A neighbour may hide the last one. What meets a wall alone can be seen from outside.
    if (std::abs(face->plane.normal.y) < LEVEL)
        for (const SymEdge& edge : face->EnumEdges()) {
            const auto around = FacesAt(cedit, edge);
            for (const FaceRef& part : around)
                if (around.size() == 2 && parts.contains(part))
                    seen = part;
        }
    TurnOutwards(cedit, seen); // with it the face that stays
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

// Returns the parts that aren't added, since a face has their place that looks the other way. Where
// one looks the same way, nothing happens.
static std::vector<FaceRef> AddUnlessOpposite(ContentEdit& cedit, const FaceRef& new_fdef)
{
    const Vector3d& normal = new_fdef->plane.normal;
    const FaceSite site(cedit, *new_fdef);
    std::vector<FaceRef> opposite;
    for (const FaceRef& part : site.parts) {
        const auto inside = PointInside(normal, LoopsOf(*part));
        const auto covered =
            std::find_if(site.covered.begin(), site.covered.end(), [&](const FaceRef& face) {
                return inside && LiesInside(*inside, normal, LoopsOf(*face));
            });
        if (covered == site.covered.end())
            C_Pencil::AddFaceDefinitionRemovingAdjacentEdges(cedit, part);
        else if (Vector3d::Dot((*covered)->plane.normal, normal) < 0)
            opposite.push_back(part);
    }
    return opposite;
}

// Whether a face at the gap in a body is the wall of a neighbour, too. A door that is pushed
// through a wall opens the room that it meets head on; a room beside the gap keeps its wall.
static bool BoundsANeighbour(const ContentEdit& cedit, const FaceRef& face, const Vector3d& way)
{
    const Space space = SpaceBefore(cedit.bvh_vertex_tree(), face);
    const bool is_ahead = std::abs(Vector3d::Dot(face->plane.normal, way)) > way.magnitude() / 2;
    return space == Space::Body || (space == Space::Room && !is_ahead);
}

// Whether a face at the gap is a floor, which looks down, in a ground that goes on beside it.
static bool LiesInGround(const ContentEdit& cedit, const FaceRef& face)
{
    auto is_beside_ground = [&](const SymEdge& edge) {
        return std::ranges::any_of(FacesAt(cedit, edge), LooksUp);
    };
    return !LooksUp(face) && IsGround(cedit.bvh_vertex_tree(), face) &&
           std::ranges::any_of(face->EnumEdges(), is_beside_ground);
}

// Takes away what looks away from these parts of new sides, since nothing is between the two. Only
// the ground stays below a body that grows; and where one shrinks, what bounds something else, too,
// turns to the gap.
void C_PushPull::Cancel(ContentEdit& cedit, const std::vector<FaceRef>& parts,
                        const Vector3d& way) const
{
    std::vector<FaceRef> faces;
    for (const FaceRef& part : parts)
        std::ranges::move(FaceSite(cedit, *part).covered, std::back_inserter(faces));
    // Without a floor, the body has a hole in the ground below it, which gets larger with it.
    auto is_free = [&](const SymEdge& edge) { return FacesAt(cedit, edge).size() == 1; };
    const bool keeps_ground =
        distance > 0 && std::ranges::none_of(faces, [&](const FaceRef& face) {
            return LooksUp(face) && std::ranges::any_of(face->EnumEdges(), is_free);
        });
    for (const FaceRef& face : faces) {
        if (keeps_ground && LooksUp(face) && IsGround(cedit.bvh_vertex_tree(), face))
            continue;
        const bool turns =
            distance < 0 && (BoundsANeighbour(cedit, face, way) || LiesInGround(cedit, face));
        cedit.RemoveFaceEdgeDefinition(face);
        if (turns)
            cedit.AddFaceEdgeDefinition(ContentEdit::Reverse(*face));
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

// What is hidden where a wall ends is hidden at its new end, too, and so are the sides along which
// it grows: a smooth cylinder stays smooth.
static void NoteHidden(const ContentEdit& cedit, const SymEdge& edge, const Vector3d& way,
                       CSelection& hidden)
{
    const auto is_hidden = [&](const SymEdge& side) {
        const auto around = FacesAt(cedit, side);
        return !around.empty() && std::ranges::all_of(around, [&](const FaceRef& face) {
            return face->ContainsHiddenEdge(side);
        });
    };
    if (is_hidden(edge))
        hidden.Add(SymEdge{edge.v1 + way, edge.v2 + way});
    for (const Vector3d& corner : {edge.v1, edge.v2})
        for (const Vector3d& other :
             cedit.bvh_vertex_tree().EnumOtherPointsOfEdgesFromVertex(corner))
            if (corner.StrictlyInsideSegment(other, corner + way, POINT_EPSILON) &&
                is_hidden({corner, other}))
                hidden.Add(SymEdge{corner, corner + way});
}

void C_PushPull::Move(ContentEdit& cedit, const FaceRef& face, const FaceRef& moved) const
{
    const Vector3d way = Way(*face);
    FacelessEdges faceless(cedit);
    cedit.RemoveFaceEdgeDefinition(face);
    std::vector<SymEdge> extended;
    const auto hidden = std::make_shared<CSelection>();
    for (const SymEdge& edge : face->EnumEdges())
        if (HasWallToExtend(cedit, edge, way)) {
            extended.push_back(edge);
            NoteHidden(cedit, edge, way, *hidden);
        }

    std::vector<FaceRef> opposite;
    for (const FaceRef& side : NewSides(*face, moved, way, false))
        for (FaceRef& part : AddUnlessOpposite(cedit, side))
            opposite.push_back(std::move(part));
    Cancel(cedit, opposite, way); // now that the new sides have closed what they close

    for (const SymEdge& edge : extended) {
        auto around = FacesAt(cedit, edge);
        if (around.size() != 2)
            continue;
        if (C_Material::IsPainted(*around[1])) // the new part isn't
            std::swap(around[0], around[1]);
        if (auto wall = C_Erase::TryMergeFaces(*around[0], *around[1], edge, true)) {
            cedit.RemoveFaceEdgeDefinition(around[0]);
            cedit.RemoveFaceEdgeDefinition(around[1]);
            cedit.AddFaceEdgeDefinition(wall);
        }
    }
    faceless.Remove();
    const auto selected = std::exchange(cedit.csel, hidden);
    C_SelectMisc::SetEdgeVisible(cedit, false);
    cedit.csel = selected;
}
