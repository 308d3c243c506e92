/*
 * Answers distance, nearest-point and ray questions for one placed face or edge. Points of the
 * definition go through the group's matrix into the model before they are measured, while the test
 * for lying inside a face brings the asked point back into the definition. Where a face distance
 * projects onto the placed plane and the foot misses the face, a walk round the loops takes over
 * or the answer is infinity. Searches start at infinity, so that value means nothing qualified.
 */
#include "geometry/AbstractGeometry.h"

#include "core/MyVector3Extension.h"
#include "geometry/SourceMaterial.h"
#include "geometry/Tolerance.h"

using engine::Vector3;

namespace {
constexpr double INFINITE = std::numeric_limits<double>::infinity();
constexpr float INFINITE_F = std::numeric_limits<float>::infinity();
} // namespace

// ── Both ──

double AbstractGeometry::ClosestVertex(const Vector3d& point, Vector3d& original_vertex) const
{
    return std::sqrt(ClosestVertex2(point, original_vertex));
}

double AbstractGeometry::ClosestEdge(const Vector3d& point, SymEdge& edge) const
{
    return std::sqrt(ClosestEdge2(point, edge));
}

void AbstractGeometry::ForEachVertex(FaceEdgeDefinition::OnVertex callback) const
{
    Definition().ForEachVertex([&](const Vector3d& vertex) { callback(GlobalPt(vertex)); });
}

std::vector<Vector3d> AbstractGeometry::EnumVertices() const
{
    std::vector<Vector3d> vertices;
    ForEachVertex([&](const Vector3d& vertex) { vertices.push_back(vertex); });
    return vertices;
}

std::vector<SymEdge> AbstractGeometry::EnumEdges() const
{
    auto edges = Definition().EnumEdges();
    for (auto& edge : edges)
        edge = {GlobalPt(edge.v1), GlobalPt(edge.v2)};
    return edges;
}

// ── Faces ──

std::shared_ptr<SourceMaterial> FaceGeometry::ShownMaterial(bool front) const
{
    const auto& own = fdef->GetSourceMaterial(front);
    return own && own->is_default_material ? group_geom->material : own;
}

AffineSpace::Plane FaceGeometry::GetLocalPlane() const
{
    if (group_geom->is_identity())
        return fdef->plane;
    auto known = std::atomic_load(&_placed_plane);
    // The kept plane counts as long as the definition's shape token is the one it was made with.
    // Threads that find it stale together may each build and store one; the pointer is exchanged
    // atomically, so a reader gets a whole old plane or a whole new one.
    if (!known || known->shape != fdef->shape) {
        known = std::make_shared<const PlacedPlane>(PlacedPlane{
            fdef->shape, fdef->plane.Transform(group_geom->matrix())->GrowRandomlyToPlane()});
        std::atomic_store(&_placed_plane, known);
    }
    return known->plane;
}

Subspace FaceGeometry::GetSubspace() const
{
    return GetLocalPlane().Shared();
}

bool FaceGeometry::PointInsideFace(const Vector3d& point) const
{
    return fdef->PointInsideFace(
        group_geom->is_identity() ? point : group_geom->inverse_original().MultiplyPoint(point));
}

double FaceGeometry::AbsoluteDistanceToFaceIfInside(const Vector3d& point) const
{
    const auto& plane = GetLocalPlane();
    const double s = plane.SignedDistanceToPoint(point);
    return PointInsideFace(point - plane.normal * s) ? std::abs(s) : INFINITE;
}

float FaceGeometry::SqrDistanceToPoint(Vector3 point) const
{
    const auto& plane = GetLocalPlane();
    const auto n = static_cast<Vector3>(plane.normal);
    const float a = glm::dot(n, point) + static_cast<float>(plane.distance);
    // The foot of the perpendicular decides. With normal (0, 0, 1), distance -2 and point (1, 1,
    // 5), a is 3 and the foot is (1, 1, 2): over the face the answer is 9, elsewhere it is the
    // squared distance to the border.
    return PointInsideFace(point - n * a) ? a * a : SqrDistanceFromBorderToPoint(point);
}

float FaceGeometry::SqrDistanceFromBorderToPoint(Vector3 point) const
{
    Vector3 on_border;
    return SqrDistanceFromBorderToPoint(point, on_border);
}

float FaceGeometry::SqrDistanceFromBorderToPoint(Vector3 point, Vector3& on_border) const
{
    float best = INFINITE_F;
    on_border = point;
    auto nearer = [&](float distance2, Vector3 where) {
        if (distance2 < best) {
            best = distance2;
            on_border = where;
        }
    };
    fdef->ForEachLoop([&](const FaceDefinition::Loop& loop) {
        if (loop.Length() == 0)
            return;
        // Starting from the last vertex makes the first step cover the closing edge.
        Vector3 previous = FGlobalPt(loop[loop.Length() - 1]);
        for (auto& vertex : loop) {
            const Vector3 current = FGlobalPt(vertex);
            const Vector3 from_vertex = point - current;
            nearer(glm::dot(from_vertex, from_vertex), current);
            const Vector3 edge = previous - current;
            const float along = glm::dot(from_vertex, edge), edge2 = glm::dot(edge, edge);
            // The foot must fall strictly between the ends, which the vertex test covers; the last
            // condition keeps an edge without length out of the division. With current (0, 0, 0),
            // previous (4, 0, 0) and point (1, 3, 0), along is 4 and edge2 16, so across is (0, 3,
            // 0) and the border point (1, 0, 0).
            if (0 < along && along < edge2 && edge2 >= std::numeric_limits<float>::min()) {
                const Vector3 across = from_vertex - edge * (along / edge2);
                nearer(glm::dot(across, across), point - across);
            }
            previous = current;
        }
    });
    return best;
}

float FaceGeometry::SqrDistanceToPointFromInsideFace(Vector3 point) const
{
    const auto& plane = GetLocalPlane();
    const auto n = static_cast<Vector3>(plane.normal);
    const float a = glm::dot(n, point) + static_cast<float>(plane.distance);
    if (PointInsideFace(point - n * a))
        return a * a;
    Vector3 on_border;
    SqrDistanceFromBorderToPoint(point, on_border);
    Vector3 way = (on_border - point) * 1.01f; // just past the border
    // Drops the part along the normal, so height over the plane doesn't count. For the plane z =
    // 0, point (3, 0, 5) and border point (1, 0, 0), way is (-2.02, 0, -5.05) and becomes (-2.02,
    // 0, 0), giving about 4.08.
    if (const float n2 = glm::dot(n, n); n2 >= std::numeric_limits<float>::min())
        way -= n * (glm::dot(n, way) / n2);
    return glm::dot(way, way);
}

double FaceGeometry::ClosestVertex2(const Vector3d& point, Vector3d& original_vertex,
                                    IgnoreVertices ignore_vertices) const
{
    double best = INFINITE;
    original_vertex = Vector3d::zero;
    size_t k = 0;
    fdef->ForEachVertex([&](const Vector3d& vertex) {
        const double distance2 = Vector3d::Distance2(point, GlobalPt(vertex));
        if (distance2 < best && !(ignore_vertices && ignore_vertices->at(k))) {
            best = distance2;
            // Distances are compared in the model, but the vertex goes out as the definition holds
            // it.
            original_vertex = vertex;
        }
        // Counts ignored vertices too, as the flags run on through the loops without a gap.
        k++;
    });
    return best;
}

double FaceGeometry::ClosestEdge2(const Vector3d& point, SymEdge& edge,
                                  IgnoreVertices ignore_vertices, bool ignore_hidden_edges) const
{
    double best = INFINITE;
    edge = {};
    size_t base = 0;
    auto ignored = [&](size_t vertex) {
        return ignore_vertices && ignore_vertices->at(base + vertex);
    };
    fdef->ForEachLoop([&](const FaceDefinition::Loop& loop) {
        const size_t length = loop.Length();
        if (length == 0)
            return;
        Vector3d start = GlobalPt(loop[length - 1]);
        // i trails j by one, beginning at the last vertex: a loop of three gives the edges 2-0,
        // 0-1 and 1-2. The hidden flag is looked up by the edge's start vertex, i.
        for (size_t j = 0, i = length - 1; j < length; i = j++) {
            const Vector3d end = GlobalPt(loop[j]);
            const double distance2 = point.DistanceToSegment2(start, end);
            if (distance2 < best && !ignored(i) && !ignored(j) &&
                !(ignore_hidden_edges && loop.EdgeHidden(i))) {
                best = distance2;
                edge = {start, end};
            }
            start = end;
        }
        base += length;
    });
    return best;
}

void FaceGeometry::ForEachEdge(FaceEdgeDefinition::OnEdge callback) const
{
    fdef->ForEachVertexAndEdge([&](const Vector3d& vertex) { return GlobalPt(vertex); },
                               [&](const Vector3d&, const Vector3d& start, const Vector3d&,
                                   const Vector3d& end) { callback({start, end}); });
}

std::vector<Vector3d> FaceGeometry::EnumVerticesBoundary() const
{
    std::vector<Vector3d> vertices;
    vertices.reserve(fdef->loop.Length());
    for (auto& vertex : fdef->loop)
        vertices.push_back(GlobalPt(vertex));
    return vertices;
}

bool FaceGeometry::TryIntersectPlaneWithLine(const Vector3d& origin, const Vector3d& direction,
                                             double& result) const
{
    const auto& plane = GetLocalPlane();
    const double k = Vector3d::Dot(direction, plane.normal);
    if (std::abs(k) < POINT_EPSILON) {
        result = 0;
        return false;
    }
    // With plane z = 0, origin (0, 0, 10) and direction (0, 0, -2), k is -2 and the result is 5
    // steps of direction.
    result = -plane.SignedDistanceToPoint(origin) / k;
    return true;
}

double FaceGeometry::IntersectPlaneCast(const Vector3d& origin, const Vector3d& direction) const
{
    double result;
    return TryIntersectPlaneWithLine(origin, direction, result) && result > 0 ? result : INFINITE;
}

bool FaceGeometry::IntersectCast(const engine::Ray& ray, float& distance) const
{
    distance =
        static_cast<float>(IntersectPlaneCast(Vector3d(ray.origin), Vector3d(ray.direction)));
    // The check for infinity comes first, so no point is built from an endless distance. On a miss
    // beside the face, distance still holds that of the plane.
    return std::isfinite(distance) && PointInsideFace(ray.origin + ray.direction * distance);
}

// Walks round the outline and notes where the segment's line enters and leaves the face: the last
// crossing before the segment's start and the first one after it decide. Crossings at the very
// start count as lying ahead for entries and behind for exits.
bool FaceGeometry::TryFindSegmentPartInsideFace(const Vector3d& seg1, const Vector3d& seg2,
                                                double& enter_x, double& leave_x) const
{
    enter_x = leave_x = 0;
    const Vector3d d = seg2 - seg1;
    if (d.sqrMagnitude() < POINT_EPSILON2)
        return false;
    // Dividing by the squared length makes the dot product with along 0 at seg1 and 1 at seg2.
    const Vector3d along = d / d.sqrMagnitude();
    const Vector3d across = Vector3d::Cross(GetLocalPlane().normal, along);

    double last_enter_behind = -INFINITE, first_enter_ahead = INFINITE;
    double last_leave_behind = -INFINITE, first_leave_ahead = INFINITE;
    ForEachEdge([&](const SymEdge& edge) {
        const Vector3d a = edge.v1 - seg1, b = edge.v2 - seg1;
        const double sa = Vector3d::Dot(across, a), sb = Vector3d::Dot(across, b);
        // Zero counts as the positive side, so an outline that passes through the line at a vertex
        // is counted for one of the two edges there, not for both.
        if ((sa < 0) == (sb < 0))
            return;
        const double xa = Vector3d::Dot(along, a);
        const double x = xa + sa * (Vector3d::Dot(along, b) - xa) / (sa - sb);
        // Going from the negative side to the positive is an entry, the other way an exit. This
        // relies on the loops running in a fixed sense round the normal.
        if (sa < 0) {
            if (x < -POINT_EPSILON)
                last_enter_behind = std::max(last_enter_behind, x);
            else
                first_enter_ahead = std::min(first_enter_ahead, x);
        } else {
            if (x < POINT_EPSILON)
                last_leave_behind = std::max(last_leave_behind, x);
            else
                first_leave_ahead = std::min(first_leave_ahead, x);
        }
    });

    if (first_leave_ahead == INFINITE)
        return false;
    const double leave = std::min(first_leave_ahead, 1.0);
    // With no crossing behind, both are minus infinity, which also means outside. A face between
    // 0.25 and 0.75 of the segment gives just these two; if it reaches from -0.5 to 0.75, the
    // entry behind wins and enter_x stays 0.
    if (last_enter_behind <= last_leave_behind) { // the segment starts outside
        if (first_enter_ahead >= leave - POINT_EPSILON)
            return false;
        enter_x = first_enter_ahead;
    }
    leave_x = leave;
    return true;
}

// ── Edges ──

Subspace EdgeGeometry::GetSubspace() const
{
    const SymEdge edge = AsEdge();
    // An edge without length has no direction to normalize, so it can't give a line.
    if (edge.v1 == edge.v2)
        return WholeSpace::singleton();
    return std::make_shared<Line>(edge.v1, (edge.v2 - edge.v1).normalized());
}

float EdgeGeometry::SqrDistanceToPoint(Vector3 point) const
{
    return MyVector3Extension::SqrDistanceFromPointToSegment(point, FGlobalPt(edef->v1),
                                                             FGlobalPt(edef->v2));
}

double EdgeGeometry::ClosestVertex2(const Vector3d& point, Vector3d& original_vertex,
                                    IgnoreVertices ignore_vertices) const
{
    auto distance2 = [&](size_t i, const Vector3d& vertex) {
        return ignore_vertices && ignore_vertices->at(i)
                   ? INFINITE
                   : Vector3d::Distance2(point, GlobalPt(vertex));
    };
    const double d1 = distance2(0, edef->v1), d2 = distance2(1, edef->v2);
    // On a tie, also when both are ignored and infinite, v1 is given.
    original_vertex = d2 < d1 ? edef->v2 : edef->v1;
    return std::min(d1, d2);
}

double EdgeGeometry::ClosestEdge2(const Vector3d& point, SymEdge& edge,
                                  IgnoreVertices ignore_vertices, bool) const
{
    edge = AsEdge();
    // One ignored end is enough to rule out the edge; `edge` is filled in even then.
    if (ignore_vertices && (ignore_vertices->at(0) || ignore_vertices->at(1)))
        return INFINITE;
    return point.DistanceToSegment2(edge.v1, edge.v2);
}
