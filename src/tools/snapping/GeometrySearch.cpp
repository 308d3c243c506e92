/*
 * Searches the geometry's index for the one thing a point should snap to: a vertex, an edge, a
 * face, the meeting of two of these, or the frame of a subgroup. Each kind has its own radius, and
 * they compete by score, the radius minus the distance, kept in best_answer. Run must go in its
 * order, vertex first, then edges and faces, then frames, because each step replaces the answer
 * only by beating the score so far. GeometriesAtEdge then gathers what shares an edge, for the
 * search and for picks completed later.
 */
#include "tools/snapping/GeometrySearch.h"

#include "tools/overlays/StaticGroupFrames.h"

using engine::Vector3;

namespace {

constexpr float INFINITE = std::numeric_limits<float>::infinity();
constexpr float CLEARLY_NEARER2 = 2e-10f;     // squared metres by which a later candidate must win
constexpr float CLEARLY_BETTER = 1e-5f;       // metres, between kinds of things
constexpr double OTHER_GROUPS_LATER = 1.0005; // of two in one place, the opened group's comes first

// Faces or edges next to the point: the two nearest, since where they meet is a place of its own.
// `answer` is a squared distance while the index is searched, then the radius minus the distance.
struct Best {
    std::shared_ptr<AbstractGeometry> geometry;
    std::optional<SymEdge> edge; // none: a face
    float answer = 0;

    // The line through an edge, or the geometry's own subspace for a face. An edge whose ends
    // coincide spans no line, so it falls back on the geometry too.
    Subspace GetSubspace() const
    {
        if (edge && edge->v1 != edge->v2)
            return AffineSubspace::UnionOfPoints(edge->v1, edge->v2);
        return geometry->GetSubspace();
    }
};
struct NearestTwo {
    Best first, second;

    void Pop()
    {
        // The emptied place gets no geometry and a score of 0, which ends the loops in PickCommon.
        first = std::move(second);
        second = {};
    }
    // The caller has checked that the candidate beats `second`, so the old second can be dropped
    // either way. A candidate that doesn't clearly beat `first` becomes the runner-up.
    void Insert(Best candidate)
    {
        if (candidate.answer + CLEARLY_NEARER2 < first.answer) {
            second = std::move(first);
            first = std::move(candidate);
        } else {
            second = std::move(candidate);
        }
    }
    void TurnIntoScores(float radius)
    {
        // With a radius of 0.05, a squared distance of 0.0009 becomes 0.05 - 0.03 = 0.02. A place
        // without geometry still holds the squared radius from the start of the search, so it is
        // set to 0.
        for (Best* best : {&first, &second})
            best->answer = best->geometry ? radius - std::sqrt(best->answer) : 0;
    }
};

// Whether the two can meet in something of their own. An edge that lies in the other's plane or
// line would only meet it in itself. An empty place goes with anything, so popping always comes to
// an end.
bool CanPickBoth(const Best& a, const Best& b)
{
    if (!a.geometry || !b.geometry)
        return true;
    if (a.geometry == b.geometry)
        return false;
    auto lies_in = [](const Best& edge, const Best& other) {
        if (!edge.edge)
            return false;
        const Subspace subspace = other.GetSubspace();
        return subspace->Contains(edge.edge->v1) && subspace->Contains(edge.edge->v2);
    };
    return !lies_in(a, b) && !lies_in(b, a);
}

class Search {
public:
    Search(const Geometry::BVHAccess& access, const SearchFor& wanted)
        : access(access), wanted(wanted), f_position(wanted.position)
    {
    }

    std::optional<Found> Run()
    {
        // Either bit is enough to leave the vertices out.
        if (!Has(SnapCodes::IGN_VERTEX) && !Has(SnapCodes::IGN_VERTEX_ALONE))
            FindVertex();
        NearestTwo found;
        switch (wanted.ignore & SnapCodes::ONLY_VERTEX) {
        case 0:
            found = PickCommon(FindEdges(), FindFaces());
            break;
        case SnapCodes::IGN_EDGE:
            found = FindFaces();
            break;
        case SnapCodes::IGN_FACE:
            found = FindEdges();
            break;
        // With edges and faces both ignored `found` stays empty, and Collect leaves the vertex, if
        // any, as it is.
        default:
            break;
        }
        Collect(std::move(found));
        if (Has(SnapCodes::_ACCEPT_SUBGROUP_FRAME))
            FindGroupFrame();
        // Moves the member out, so a Search is good for one Run.
        return std::move(answer);
    }

private:
    bool Has(int bits) const { return wanted.ignore & bits; }

    // Whether it may be found at all, and which of its vertices not.
    bool Accepts(const AbstractGeometry& geometry, AbstractGeometry::IgnoreVertices& ignored) const
    {
        constexpr int MARKED = SnapCodes::ACCEPT_MARKED_GEOMETRY_ANYWHERE;
        ignored = nullptr;
        const GroupGeometry& group = *geometry.group_geom;
        switch (wanted.ignore & (MARKED | SnapCodes::ACCEPT_SUBGROUP)) {
        // Marked geometry is taken from any group, and hidden or not, since this returns before
        // the test below.
        case MARKED:
            return geometry.IsMarked();
        case SnapCodes::ACCEPT_SUBGROUP:
            if (!group.is_active_rec())
                return false;
            if (Has(SnapCodes::IGN_FACE_IN_CURRENT_GROUP) && geometry.Definition().IfFace() &&
                group.is_active_self())
                return false;
            break;
        case 0:
            if (!group.is_active_self())
                return false;
            break;
        default:
            break;
        }
        if (!geometry.IsHidden())
            return true;
        // Hidden geometry passes only in the opened group and only with an entry in the table. The
        // caller then gets a pointer into that table, which must outlive its use.
        if (!group.is_active_self() || !wanted.ignored_vertices)
            return false;
        auto entry = wanted.ignored_vertices->find(&geometry.Definition());
        if (entry == wanted.ignored_vertices->end())
            return false;
        ignored = &entry->second;
        return true;
    }

    static float PreferCurrentGroup(const AbstractGeometry& geometry, double distance2)
    {
        // Two things at a squared distance of 0.0004 compare as 0.0004 and 0.0004002. The gap is
        // more than CLEARLY_NEARER2, so the opened group's wins even when it comes second.
        return float(geometry.group_geom->is_active_self() ? distance2
                                                           : distance2 * OTHER_GROUPS_LATER);
    }

    Found At(Found::Kind kind, const std::shared_ptr<GroupGeometry>& group) const
    {
        Found found;
        found.kind = kind;
        found.group = group;
        found.in_opened_group = group->is_active_self();
        found.is_identity = group->is_identity();
        // `to_definition` is left unset for an identity group, so readers must look at
        // `is_identity` first.
        if (!found.is_identity)
            found.to_definition = group->inverse_original();
        return found;
    }

    // Runs before the other kinds and doesn't look at best_answer, which is still 0.
    void FindVertex()
    {
        const float radius = wanted.VertexRadius();
        Vector3d vertex;
        auto nearest =
            access.Locate(radius * radius, [&](const BVH::Child& node, float at_most) -> float {
                if (!node.IsLeaf())
                    return node.bbox().SqrDistance(f_position);
                const AbstractGeometry& geometry = AsGeometry(node);
                AbstractGeometry::IgnoreVertices ignored;
                if (!Accepts(geometry, ignored))
                    return INFINITE;
                Vector3d candidate;
                const float distance2 = PreferCurrentGroup(
                    geometry, geometry.ClosestVertex2(wanted.position, candidate, ignored));
                if (!(distance2 + CLEARLY_NEARER2 < at_most))
                    return INFINITE;
                // Written only for a candidate that beats `at_most`, so that after the search
                // these two belong to the geometry that Locate returns.
                vertex = candidate;
                best_distance2 = distance2;
                return distance2;
            });
        if (!nearest)
            return;
        best_answer = radius - std::sqrt(best_distance2);
        answer = At(Found::Kind::Vertex, nearest->group_geom);
        answer->vertex = vertex;
        // `vertex` is in the group's definition, as its geometry stores it. The placed copy is
        // where it appears in the model.
        answer->placed_vertex =
            answer->is_identity ? vertex : nearest->group_geom->matrix().MultiplyPoint(vertex);
        answer->geometries = GeometriesAtVertex(vertex, *nearest->group_geom);
    }

    AbstractGeometryList GeometriesAtVertex(const Vector3d& vertex,
                                            const GroupGeometry& group) const
    {
        // The boxes of the index are in placed coordinates, the definitions in the group's own, so
        // each test needs its own form of the vertex. The box test allows for rounding to float.
        const Vector3 placed(group.is_identity() ? vertex : group.matrix().MultiplyPoint(vertex));
        AbstractGeometryList found;
        access.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
            constexpr float ROUNDING = 1e-5f;
            if (!node.IsLeaf())
                return node.bbox().SqrDistance(placed) <= ROUNDING * ROUNDING;
            const AbstractGeometry& geometry = AsGeometry(node);
            // A vertex at the same place in another group doesn't count.
            if (geometry.group_geom.get() == &group && geometry.Definition().ContainsVertex(vertex))
                found.push_back(node.Shared<AbstractGeometry>());
            return true;
        });
        return found;
    }

    NearestTwo FindEdges()
    {
        const float radius = wanted.EdgeRadius();
        NearestTwo found;
        // Both places start at the squared radius, so the test below also keeps out whatever lies
        // beyond it.
        found.first.answer = found.second.answer = radius * radius;
        access.Locate(radius * radius, [&](const BVH::Child& node, float at_most) -> float {
            if (!node.IsLeaf())
                return node.bbox().SqrDistance(f_position);
            const AbstractGeometry& geometry = AsGeometry(node);
            AbstractGeometry::IgnoreVertices ignored;
            if (!Accepts(geometry, ignored))
                return INFINITE;
            SymEdge edge;
            const float distance2 = PreferCurrentGroup(
                geometry, geometry.ClosestEdge2(wanted.position, edge, ignored,
                                                Has(SnapCodes::IGN_EDGE_MARKED_AS_HIDDEN)));
            if (!(distance2 + CLEARLY_NEARER2 < std::min(at_most, found.second.answer)))
                return INFINITE;
            // Without this an edge between two faces would fill both places, and the real
            // runner-up would be lost. The same edge in another group is kept.
            for (const Best* held : {&found.first, &found.second}) // two faces share it
                if (held->geometry && held->edge == edge &&
                    held->geometry->group_geom == geometry.group_geom)
                    return INFINITE;
            found.Insert({node.Shared<AbstractGeometry>(), edge, distance2});
            // Returns the second best rather than this candidate's own distance, so that the bound
            // doesn't shut out a runner-up. After the first hit this is still the squared radius.
            return found.second.answer;
        });
        found.TurnIntoScores(radius);
        return found;
    }

    NearestTwo FindFaces()
    {
        const float radius = wanted.FaceRadius();
        NearestTwo found;
        found.first.answer = found.second.answer = radius * radius;
        access.Locate(radius * radius, [&](const BVH::Child& node, float at_most) -> float {
            if (!node.IsLeaf())
                return node.bbox().SqrDistance(f_position);
            const AbstractGeometry& geometry = AsGeometry(node);
            AbstractGeometry::IgnoreVertices ignored;
            // A hidden one that is here for its vertices is no face.
            if (!geometry.Definition().IfFace() || !Accepts(geometry, ignored) || ignored)
                return INFINITE;
            const float distance2 =
                PreferCurrentGroup(geometry, double(geometry.SqrDistanceToPoint(f_position)));
            if (!(distance2 + CLEARLY_NEARER2 < std::min(at_most, found.second.answer)))
                return INFINITE;
            found.Insert({node.Shared<AbstractGeometry>(), {}, distance2});
            return found.second.answer;
        });
        found.TurnIntoScores(radius);
        return found;
    }

    // The best of both, and the next best that isn't a part of it.
    static NearestTwo PickCommon(NearestTwo edges, NearestTwo faces)
    {
        auto better = [&]() -> NearestTwo& {
            // Near a tie the edge wins: with scores of 0.02 for the edge and 0.020005 for the
            // face, the edge is taken.
            return edges.first.answer > faces.first.answer - CLEARLY_BETTER ? edges : faces;
        };
        NearestTwo picked;
        NearestTwo& winner = better();
        picked.first = winner.first;
        winner.Pop();
        // The winner has left its own list, but what follows it there may still coincide with it,
        // so both lists are cleared of such things before the second is chosen.
        while (!CanPickBoth(edges.first, picked.first))
            edges.Pop();
        while (!CanPickBoth(faces.first, picked.first))
            faces.Pop();
        picked.second = better().first;
        return picked;
    }

    void Collect(NearestTwo found)
    {
        // The tie margin in PickCommon can let an empty edge list win over a face with a tiny
        // score, which leaves the first place empty and the second filled.
        if (!found.first.geometry)
            found.first = std::move(found.second);
        else if (found.second.geometry && MeetAt(found))
            return;
        const Best& best = found.first;
        // A vertex keeps its place unless this is better by CLEARLY_BETTER. With no vertex
        // best_answer is 0, so a thing at the very rim of its radius isn't taken.
        if (!best.geometry || best_answer + CLEARLY_BETTER > best.answer)
            return;
        const bool middles = !Has(SnapCodes::IGN_VERTEX) && !Has(SnapCodes::IGN_MIDPOINT);
        const std::shared_ptr<GroupGeometry>& group = best.geometry->group_geom;
        if (best.edge) {
            answer = At(Found::Kind::Edge, group);
            // These ends are in placed coordinates, unlike a found vertex.
            answer->edge = *best.edge;
            answer->snap_to_middle = middles;
            answer->geometries = GeometriesAtEdge(access, *best.edge, *group);
        } else {
            // `geometries` stays empty for a face, whose pick is built from `face` itself.
            answer = At(Found::Kind::Face, group);
            answer->face = std::static_pointer_cast<FaceGeometry>(best.geometry);
            const FaceDefinition& face = *answer->face->fdef;
            answer->definition_plane = face.plane;
            answer->plane = answer->face->GetLocalPlane();
            // The centre attracts only on semiregular polygons, and not on one with a hidden edge
            // while such edges are to be ignored.
            answer->snap_to_middle =
                middles && face.IsSemiregularPolygon() &&
                !(Has(SnapCodes::IGN_EDGE_MARKED_AS_HIDDEN) && face.AnyEdgeIsHidden());
            answer->center =
                group->is_identity() ? face.Center() : group->matrix().MultiplyPoint(face.Center());
        }
        best_answer = best.answer;
    }

    // Where the two nearest cross, if that is better than what there is.
    bool MeetAt(const NearestTwo& found)
    {
        constexpr int ALL =
            SnapCodes::IGN_VERTEX | SnapCodes::ONLY_VERTEX | SnapCodes::ACCEPT_ANYGROUP;
        // The mask must have all of ACCEPT_ANYGROUP and none of the bits that leave out vertices,
        // edges or faces.
        if ((wanted.ignore & ALL) != SnapCodes::ACCEPT_ANYGROUP)
            return false;
        Subspace meeting = found.first.GetSubspace();
        const Subspace other = found.second.GetSubspace();
        const int least = std::min(meeting->Dimension(), other->Dimension());
        // The meeting must have fewer dimensions than either part. Two planes give a line, 1 below
        // 2, and a plane and a line give a point, 0 below 1. A line within a plane gives itself, 1
        // against 1, and is refused.
        if (!AffineSubspace::TryIntersect(meeting, *other) || meeting->Dimension() >= least)
            return false;
        const float radius =
            meeting->Dimension() == 0 ? wanted.VertexRadius() : wanted.EdgeRadius();
        const float score = radius - float(meeting->AbsoluteDistanceToPoint(wanted.position));
        // At this point best_answer knows only the vertex. A meeting in reach is therefore
        // preferred to the edge or face that makes it, even if their own scores are higher.
        if (best_answer + CLEARLY_BETTER > score)
            return false;
        best_answer = score;
        // No group is set, since the two parts may come from different ones. The subspace is in
        // placed coordinates.
        answer = Found{};
        answer->kind = Found::Kind::Intersection;
        answer->subspace = meeting;
        answer->geometries = {found.first.geometry, found.second.geometry};
        return true;
    }

    void FindGroupFrame()
    {
        // `left` is the distance at which a frame would just equal the present score: with a
        // radius of 0.04 and a score of 0.03, a frame must be nearer than 0.01.
        const float radius = wanted.EdgeRadius(), left = radius - best_answer;
        // Needed before squaring, which would turn a negative rest into a valid bound.
        if (left <= 0)
            return;
        float nearest2 = left * left;
        std::shared_ptr<GroupGeometry> nearest;
        Vector3 nearest_point;
        // Looks at the direct children of the current group, not deeper.
        for (const auto& child : access.read_access.CurrentGroup()->children) {
            const auto frame = StaticGroupFrames::TryGetNABounds(access.read_access, *child, 0);
            if (!frame)
                continue;
            Vector3 point;
            const float distance2 = frame->Distance2ToFrame(f_position, point);
            if (distance2 + CLEARLY_NEARER2 < nearest2) {
                nearest2 = distance2;
                nearest = child;
                nearest_point = point;
            }
        }
        if (!nearest)
            return;
        best_answer = radius - std::sqrt(nearest2);
        answer = At(Found::Kind::GroupFrame, nearest);
        answer->frame_point = Vector3d(nearest_point);
    }

    const Geometry::BVHAccess& access;
    const SearchFor& wanted;
    const Vector3 f_position;
    std::optional<Found> answer;
    float best_answer = 0; // radius minus distance: the larger the better
    float best_distance2 = 0;
};

} // namespace

std::optional<Found> SearchGeometry(const Geometry::BVHAccess& access, const SearchFor& wanted)
{
    // The Search keeps references to both arguments, which is fine as it ends within this call.
    return Search(access, wanted).Run();
}

AbstractGeometryList GeometriesAtEdge(const Geometry::BVHAccess& access, const SymEdge& edge,
                                      const GroupGeometry& in_group)
{
    // `edge` comes in placed coordinates. The boxes are tested with it as it is, the definitions
    // with its ends taken back into the group's own space.
    SymEdge local = edge;
    if (!in_group.is_identity())
        local = {in_group.inverse_original().MultiplyPoint(edge.v1),
                 in_group.inverse_original().MultiplyPoint(edge.v2)};
    const PointFamily ends(Vector3(edge.v1), Vector3(edge.v2), 1e-5f);
    AbstractGeometryList found;
    access.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (!node.IsLeaf())
            return node.bbox().TouchesAll(ends);
        const AbstractGeometry& geometry = AsGeometry(node);
        // Those ends may have been through the inverse matrix and carry its rounding, hence the
        // approximate comparison.
        if (geometry.group_geom.get() == &in_group &&
            geometry.Definition().ContainsApproxEdge(local))
            found.push_back(node.Shared<AbstractGeometry>());
        return true;
    });
    return found;
}
