/*
 * Turns a hand position into a pick without waiting for the geometry search. FindClosest schedules
 * Th_Search on a Request kept per hand and mask, reads the latest stored answer under the
 * Request's lock, and lets Build make a pick from it at the present position. Without a fresh
 * answer it tries the section plane and the model's axes. A SelectVoid stands in whenever no pick
 * comes out, also when a Build function refuses. SearchClosestGeometry stands apart: it searches
 * during the call, under the caller's access.
 */
#include "tools/snapping/ClosestFinder.h"

#include <map>
#include <mutex>

#include "core/BkgndThread.h"
#include "core/Offered.h"
#include "core/Pieces.h"
#include "core/RunState.h"
#include "core/Timed.h"
#include "tools/snapping/ISectionPlane.h"
#include "tools/snapping/Selection.h"
#include "vrui/Controller.h"

using engine::Vector3;

namespace {

using Pick = Picks::Pick;

// What the search found, and its faces and edges as picks share them.
struct Answer {
    Found found;
    Geometries geometries;
};

// Shared with the jobs that it schedules. One that a newer question has replaced runs to no effect.
struct Request {
    // Compared by pointer in FindClosest. It stays fixed for the life of the Request, so a stored
    // answer belongs to the table it was searched with.
    const std::shared_ptr<const IgnoreVertexTable> iv;
    BkgndThread::Dispatcher dispatcher;

    std::mutex lock; // guards the next two
    // Minus infinity fails the age test in FindClosest, so a Request whose first search hasn't
    // ended gives no answer.
    double real_time = -std::numeric_limits<double>::infinity();
    std::shared_ptr<const Answer> answer; // none: nothing near, or the model was busy

    explicit Request(std::shared_ptr<const IgnoreVertexTable> iv) : iv(std::move(iv)) {}
};

using RequestsOfHand = std::map<int, std::shared_ptr<Request>>; // by the mask
RunState<std::deque<RequestsOfHand>> all_requests;

// Stores its result even when that is none, so an earlier answer doesn't stay in use after the
// hand has left the place or the access was refused.
void Th_Search(Request& request, Geometry& geometry, const SearchFor& wanted)
{
    std::shared_ptr<const Answer> answer;
    if (auto access = geometry.TryBVHAccess())
        if (auto found = SearchGeometry(*access, wanted)) {
            // Copied out before the next line moves from `found`.
            auto geometries = std::make_shared<const AbstractGeometryList>(found->geometries);
            answer = std::make_shared<const Answer>(Answer{*std::move(found), geometries});
        }
    // Taken after the search, so the age counts from its end and a slow search doesn't make its
    // own answer old.
    const double now = Timed::realtimeSinceStartup();
    // The search runs before the lock is taken, so FindClosest waits for no more than these two
    // assignments.
    std::lock_guard hold(request.lock);
    request.real_time = now;
    request.answer = std::move(answer);
}

// ── From an answer to a pick, where the hand is now. None: it can't be picked after all ──

Pick InItsGroup(const Found& found, const Pick& item)
{
    return found.in_opened_group ? item : Selection::TryTurnToSelection(found.group, item);
}

Vector3d ToDefinition(const Found& found, const Vector3d& point)
{
    return found.is_identity ? point : found.to_definition.MultiplyPoint(point);
}

Pick BuildVertex(const Answer& answer)
{
    const Found& found = answer.found;
    // The plane is asked about the placed vertex, while the pick stores the one in the group's
    // definition.
    if (auto plane = Offered<ISectionPlane>())
        if (!plane->ConfirmPickVertex(found.placed_vertex))
            return nullptr;
    return InItsGroup(found,
                      std::make_shared<Selection::SelectVertex>(found.vertex, answer.geometries));
}

Pick BuildEdge(const Answer& answer, const Vector3d& position, double vertex_radius)
{
    const Found& found = answer.found;
    const Vector3d &p1 = found.edge.v1, &p2 = found.edge.v2;
    const Vector3d middle = p1 + (p2 - p1) * 0.5;
    // For an edge from (0,0,0) to (2,0,0), a hand at (1.01,0,0) and a radius of 0.05, the middle
    // is 0.01 away, so the fraction becomes exactly 0.5. An edge whose ends coincide has no middle
    // to snap to.
    bool exact =
        found.snap_to_middle && Vector3d::Distance(middle, position) < vertex_radius && p1 != p2;
    double fraction = exact ? 0.5 : Selection::SelectAlongEdge::FractionNearest(p1, p2, position);
    if (auto plane = Offered<ISectionPlane>())
        if (!plane->ConfirmPickEdge(p1, p2, fraction, exact))
            return nullptr;
    return InItsGroup(found, std::make_shared<Selection::SelectAlongEdge>(
                                 ToDefinition(found, p1), ToDefinition(found, p2), fraction, exact,
                                 answer.geometries));
}

Pick BuildFace(const Answer& answer, const Vector3d& position, double vertex_radius)
{
    const Found& found = answer.found;
    // The answer may be older than the geometry it came from, so the geometry is locked here. If
    // it is gone or busy there is no pick in this call.
    const auto geometry = found.group->geometry.lock();
    if (!geometry)
        return nullptr;
    auto access = geometry->TryReadAccess(); // the face's outline is asked
    if (!access)
        return nullptr;
    Vector3d point = position;
    // The hand may have left the face since the search ended. The nearest point of the border is
    // then picked instead.
    if (!found.face->PointInsideFace(position)) {
        Vector3 on_border;
        found.face->SqrDistanceFromBorderToPoint(Vector3(position), on_border);
        point = Vector3d(on_border);
    }
    const auto section_plane = Offered<ISectionPlane>();
    if (section_plane && !section_plane->ConfirmPickFace(*found.face, point))
        return nullptr;
    auto pick = std::make_shared<Selection::SelectOnFace>();
    pick->face = found.face->fdef;
    pick->fgeom = found.face;
    pick->plane = found.definition_plane;
    // `point` must be near the centre, after any move to the border, and a section plane must
    // accept the centre itself, since the point confirmed above may be another one.
    pick->face_center = found.snap_to_middle &&
                        Vector3d::Distance(found.center, point) < vertex_radius &&
                        (!section_plane || section_plane->ConfirmPickVertex(found.center));
    // The hand may hover off the face, and a border point has been through floats. Projecting puts
    // either one on the plane.
    point = found.plane.ProjectPointInside(pick->face_center ? found.center : point);
    pick->position = found.in_opened_group ? point : ToDefinition(found, point);
    return InItsGroup(found, pick);
}

Pick BuildIntersection(const Answer& answer, const Vector3d& position)
{
    const Subspace& subspace = answer.found.subspace;
    Vector3d point = subspace->ProjectPointInside(position);
    if (auto plane = Offered<ISectionPlane>()) {
        using Confirmed = ISectionPlane::Confirmed;
        const Confirmed confirmed = plane->ConfirmPickSubspace(point, *subspace);
        // The tolerance is on the squared distance, about 1.4e-5 in length. When the plane has
        // moved the point, it must still lie on each geometry of the answer, or it is no longer
        // their intersection.
        auto lies_there = [&](const std::shared_ptr<AbstractGeometry>& one) {
            return one->SqrDistanceToPoint(Vector3(point)) < 2e-10f;
        };
        if (confirmed == Confirmed::No ||
            (confirmed == Confirmed::Moved &&
             !std::all_of(answer.geometries->begin(), answer.geometries->end(), lies_there)))
            return nullptr;
    }
    return std::make_shared<Selection::SelectSubspace>(
        point, subspace, subspace->Dimension() == 1 ? "intersection line" : "intersection",
        answer.geometries);
}

Pick Build(const Answer& answer, const Vector3d& position)
{
    // Read at the time of the call, not at the time of the search, so snapping to middles and
    // centres uses the present radius.
    const double vertex_radius = Selection::Current().DistanceVertexMin();
    switch (answer.found.kind) {
    case Found::Kind::Vertex:
        return BuildVertex(answer);
    case Found::Kind::Edge:
        return BuildEdge(answer, position, vertex_radius);
    case Found::Kind::Face:
        return BuildFace(answer, position, vertex_radius);
    case Found::Kind::Intersection:
        return BuildIntersection(answer, position);
    case Found::Kind::GroupFrame:
        // There is no item inside the group, so the group itself is turned into the selection. The
        // point on its frame is the one from the search and doesn't follow the hand.
        if (auto pick = Selection::TryTurnToSelection(answer.found.group, nullptr)) {
            pick->pickpoint = answer.found.frame_point;
            return pick;
        }
    }
    return nullptr;
}

// The first in the table wins, not the nearest.
Pick PointOnModelAxes(const Vector3d& position)
{
    struct RefPos {
        Vector3d pos;
        const char* name; // with the desktop's names of the axes
    };
    // The entry {0, 0, 1} is the one named y=1: the second and third coordinates are swapped in
    // the names.
    static constexpr RefPos REFERENTIAL_POSITIONS[] = {{{0, 0, 0}, "origin"},
                                                       {{1, 0, 0}, "point at x=1"},
                                                       {{0, 0, 1}, "point at y=1"},
                                                       {{0, 1, 0}, "point at z=1"}};
    const double radius = Selection::Current().DistanceVertexMin() - 1e-5;
    for (const RefPos& entry : REFERENTIAL_POSITIONS) {
        const Vector3d placed = Selection::GetModel()->ReferentialToPosition(entry.pos);
        if (Vector3d::Distance(placed, position) < radius)
            return std::make_shared<Selection::SelectSubspace>(placed, SinglePoint(placed).Shared(),
                                                               entry.name);
    }
    return nullptr;
}

} // namespace

Pick NewClosestFinder::FindClosest(const Controller& ctrl, const Vector3d& position, int ignore,
                                   const std::shared_ptr<const IgnoreVertexTable>& iv)
{
    using C = SnapCodes;
    const auto model = Selection::GetModel();
    // Done before the lookup below, so switching frames on or off leads to another Request and no
    // answer of the other setting is used.
    if (ignore & C::ACCEPT_SUBGROUP && model->frameAroundGroups)
        ignore |= C::_ACCEPT_SUBGROUP_FRAME;

    std::shared_ptr<const Answer> answer;
    if (model->geometry) {
        auto& request = ctrl.GetAdditionalData(*all_requests)[ignore];
        // A job still running for the old Request keeps it alive and writes its answer there,
        // where later calls don't look.
        if (!request || request->iv != iv)
            request = std::make_shared<Request>(iv);
        const SearchFor wanted{position, Selection::Current().correction_model_scale_ctrl, ignore,
                               iv};
        // The captures hold the Request and the geometry and copy the input, so the job doesn't
        // depend on this call's locals.
        request->dispatcher.Schedule([request, geometry = model->geometry, wanted] {
            Th_Search(*request, *geometry, wanted);
        });
        const double now = Timed::realtimeSinceStartup();
        std::lock_guard hold(request->lock);
        // With a limit of 0.667, an answer stored at 10.0 still counts at 10.6 but not at 10.7.
        if (request->real_time >= now - MAX_AGE_ANSWER)
            answer = request->answer;
    }

    Pick pick;
    // An answer that Build turns down doesn't lead to the fallbacks below. They are for when there
    // is no answer at all.
    if (answer) {
        pick = Build(*answer, position);
    } else {
        if (ignore & C::ACCEPT_SECTIONPLANE)
            if (auto plane = Offered<ISectionPlane>())
                pick = plane->FindSectionPlaneIfClose(position);
        constexpr int NO_VERTICES = C::IGN_VERTEX | C::IGN_VERTEX_ALONE;
        // True when the referential is accepted and neither of the two vertex bits is set.
        if (!pick && (ignore & (NO_VERTICES | C::ACCEPT_REFERENTIAL)) == C::ACCEPT_REFERENTIAL)
            pick = PointOnModelAxes(position);
    }
    return pick ? pick : std::make_shared<Selection::SelectVoid>(position);
}

void NewClosestFinder::ClearCache()
{
    // Jobs that are still running own their Request, so they can end normally, but their answers
    // are no longer read.
    all_requests->clear();
}

void NewClosestFinder::CompleteEdgeFEGeoms(const Geometry::BVHAccess& access,
                                           Picks::SelectAlongEdge& sel)
{
    sel.fegeoms = Pieces::Make<const AbstractGeometryList>(
        GeometriesAtEdge(access, sel.AsEdge(), *access.read_access.CurrentGroup()));
}

std::shared_ptr<AbstractGeometry>
ClosestFinder::SearchClosestGeometry(const Geometry::BVHAccess& access, Vector3 position,
                                     int ignore, double snap_factor,
                                     const FaceFilterDelegate& face_filter)
{
    using C = SnapCodes;
    constexpr float INFINITE = std::numeric_limits<float>::infinity();
    constexpr float OPENED_GROUP_FIRST = 0.9995f, FACE_BEFORE_ITS_BORDER = 0.999f;
    const SearchFor radii{.snap_factor = snap_factor};
    // Edges count up to `reach`, faces only up to FaceRadius(). The handicap fits both into one
    // scale: with radii 0.05 and 0.03 it is 0.02, so a face 0.01 away competes as if it were 0.03
    // away, and one at 0.03 reaches the limit of 0.05.
    const float reach = radii.VertexRadius(), face_handicap = reach - radii.FaceRadius();
    const int accept_group = ignore & (C::ACCEPT_SUBGROUP | C::ACCEPT_ANYGROUP);
    // IGN_EDGE alone doesn't drop the edges. One of the vertex bits must be set as well.
    const bool ignore_edge = ignore & C::IGN_EDGE && ignore & (C::IGN_VERTEX | C::IGN_VERTEX_ALONE);
    const bool ignore_face = ignore & C::IGN_FACE;

    return access.Locate(reach * reach, [&](const BVH::Child& node, float at_most) -> float {
        if (!node.IsLeaf())
            return node.bbox().SqrDistance(position);
        const AbstractGeometry& geometry = AsGeometry(node);
        const GroupGeometry& group = *geometry.group_geom;
        if (geometry.IsHidden() || (accept_group == 0 && !group.is_active_self()) ||
            (accept_group == C::ACCEPT_SUBGROUP && !group.is_active_rec()))
            return INFINITE;
        float value = INFINITE;
        if (!geometry.Definition().IfFace()) {
            if (!ignore_edge)
                value = geometry.SqrDistanceToPoint(position);
        } else {
            const auto& face = static_cast<const FaceGeometry&>(geometry);
            const AffineSpace::Plane& plane = face.GetLocalPlane();
            const float off = float(plane.SignedDistanceToPoint(Vector3d(position)));
            // Neither the face nor its border can be nearer than its plane, so this spares the
            // outline tests and the filter for faces too far off.
            if (off * off >= at_most || (face_filter && !face_filter(face)))
                return INFINITE;
            if (!ignore_edge)
                value = face.SqrDistanceFromBorderToPoint(position);
            if (!ignore_face && face.PointInsideFace(position - off * Vector3(plane.normal))) {
                const float from_face = std::abs(off) + face_handicap;
                // Two faces that share a border have the same distance to it. The factor lets the
                // one under the hand win over its neighbour. With edges ignored `value` is
                // infinite here, and the distance to the face decides.
                value = std::min(from_face * from_face, FACE_BEFORE_ITS_BORDER * value);
            }
        }
        return group.is_active_self() ? value * OPENED_GROUP_FIRST : value;
    });
}
