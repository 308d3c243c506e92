/*
 * Finds the face that a hand's ray hits, in two stages that share one tracer for each controller.
 * InternalRayTrace cuts the ray at the section plane, copies the face that the last finished job
 * left, schedules a new job, then meets the copied face with the present ray. RayTrace turns the
 * result into a pick, RayTraceAnywhere hands out the details. The job and the main thread exchange
 * only a face and its flag, under the tracer's lock. Both Th_ functions search the tree of boxes
 * and let the opened group win near ties.
 */
#include "tools/snapping/LaserFinder.h"

#include <deque>
#include <mutex>

#include "core/BkgndThread.h"
#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "core/RunState.h"
#include "tools/snapping/ISectionPlane.h"
#include "tools/snapping/Selection.h"
#include "tools/snapping/SnapFrame.h"
#include "vrui/Controller.h"

using namespace engine;

namespace {

constexpr float INFINITE = std::numeric_limits<float>::infinity();
// Distances to faces of the opened group are scaled by this, so such a face wins when it nearly
// coincides with another: at 10.004 it counts as 9.999 and beats a face at 10.
constexpr float OPENED_GROUP_FIRST = 0.9995f;

// Shared with the jobs that it schedules.
struct RayTracer {
    BkgndThread::Dispatcher dispatcher;

    std::mutex lock;                         // guards the next two
    std::shared_ptr<FaceGeometry> face_geom; // hit by the last trace that has ended, or none
    // Written together with face_geom under one hold of the lock, so the flag belongs to that very
    // face.
    bool is_active_self = false;

    // Main thread: the last hit, and the pick that was made of it.
    std::optional<LaserFinder::ResultDetails> most_recent_details;
    // Outlives the frame: RayTrace returns it again when it can't get read access to make a new
    // one.
    Picks::Pick last_pick;
};
// Growing a deque at its end leaves references to its elements valid, which matters because
// TracerOf hands out a reference to a slot.
RunState<std::deque<std::shared_ptr<RayTracer>>> ray_tracers;

std::shared_ptr<RayTracer>& TracerOf(const Controller& ctrl)
{
    auto& tracer = ctrl.GetAdditionalData(*ray_tracers);
    // The slot starts out null and is filled at the controller's first trace, or at its first one
    // after ClearCache.
    if (!tracer)
        tracer = std::make_shared<RayTracer>();
    return tracer;
}

// One ray against many boxes. What it needs of each direction is worked out once.
class BoxDistance {
public:
    explicit BoxDistance(const Ray& ray)
        : origin(ray.origin), direction(glm::normalize(ray.direction)), inverse(1.0f / direction)
    {
    }
    // Infinite where the ray misses it. Flat boxes count: rounding takes no face away.
    float operator()(const BBox& box) const
    {
        // For a flat box enter and leave are the same number in theory; the factor keeps a tiny
        // rounding difference from turning a hit into a miss.
        constexpr float ROUNDING = 1.00001f;
        // Starting at 0 makes a box around the origin 0 away. A box behind the origin ends with a
        // negative leave and is a miss.
        float enter = 0, leave = INFINITE;
        for (int i = 0; i < 3; ++i) {
            // The inverse is infinite here, and 0 times infinity would give NaN, so this axis is
            // decided by position alone.
            if (direction[i] == 0) { // runs between the two sides, or beside them for ever
                if (origin[i] < box.min[i] || origin[i] > box.max[i])
                    return INFINITE;
                continue;
            }
            // Distances to the two sides. From 0 towards -1, a box from -5 to -2 gives a = 5 and b
            // = 2, hence the min and max below.
            const float a = (box.min[i] - origin[i]) * inverse[i],
                        b = (box.max[i] - origin[i]) * inverse[i];
            // The running value must stay the first argument: if a and b are NaN, std::max and
            // std::min then return it unchanged. For a ray without direction, leave so stays
            // infinite and the test at the end rejects it.
            enter = std::max(enter, std::min(a, b));
            leave = std::min(leave, std::max(a, b));
        }
        // A ray without direction meets nothing.
        return enter <= leave * ROUNDING && std::isfinite(leave) ? enter : INFINITE;
    }

private:
    Vector3 origin, direction, inverse;
};

// Returns whether there is a hit. On false, details may still name a face, so callers have to test
// the result first; the ray is filled in either way.
bool InternalRayTrace(const Controller& ctrl, bool in_any_group,
                      LaserFinder::ResultDetails& details)
{
    details = {};
    details.ray = LaserFinder::CtrlRay(ctrl);
    const auto geometry = Selection::geometry();
    if (!geometry)
        return false;
    Ray limited_ray;
    float distance_min = 0, range = INFINITE;
    LaserFinder::IntersectRayWithSectionPlane(details.ray, limited_ray, distance_min, range);

    auto& tracer = TracerOf(ctrl);
    {
        std::lock_guard hold(tracer->lock);
        details.face_geom = tracer->face_geom;
        details.active_self = tracer->is_active_self;
    }
    // The job holds shared pointers to the tracer and the geometry, so both outlive a ClearCache
    // or a change of selection while it runs. Its answer is for a later call; this one goes on
    // with the face copied above.
    tracer->dispatcher.Schedule([tracer, geometry, limited_ray, range, in_any_group] {
        std::shared_ptr<FaceGeometry> face;
        {
            auto access = geometry->TryBVHAccess();
            if (!access)
                return; // the model is busy: the last answer stands
            face = LaserFinder::Th_RayTrace(*access, limited_ray, range, in_any_group);
        }
        // Taken only after the search, so the main thread waits for two assignments at most and
        // not for a whole trace.
        std::lock_guard hold(tracer->lock);
        // Has to come before the move in the next line, which empties face.
        tracer->is_active_self = face && face->group_geom->is_active_self();
        tracer->face_geom = std::move(face);
    });

    if (details.face_geom) {
        float distance = 0;
        auto access = geometry->TryReadAccess(); // the face's outline is asked
        if (access && details.face_geom->IntersectCast(limited_ray, distance) &&
            distance <= range) {
            // Back to a distance from the full ray's origin. With the ray shortened by 1.99999, a
            // face met at 1.00001 gives 3.
            details.arcHitTime = distance + distance_min;
            tracer->most_recent_details = details;
            return true;
        }
        // The present ray misses the face or the model can't be read: the last hit stands until a
        // new trace ends. Its older ray is copied along with it, so ray and arcHitTime still
        // match.
        if (tracer->most_recent_details) {
            details = *tracer->most_recent_details;
            return true;
        }
    }
    details.arcHitTime = INFINITE;
    // Forgotten when the last trace found no face, so a later near miss can't bring back a hit
    // from before.
    tracer->most_recent_details.reset();
    return false;
}

} // namespace

// ── Rays of hands ──

Vector3 LaserFinder::RayDirection(const Controller& ctrl)
{
    // The controller's own forward counts double. If the two directions were at right angles, the
    // result would lie about 27 degrees from it.
    return Normalized(2.0f * ctrl.forward() + ctrl.transform->Forward());
}

Ray LaserFinder::CtrlRay(const Controller& ctrl)
{
    const auto root = Selection::GetModel()->transform;
    const Vector3 origin = root->PointToLocal(ctrl.position());
    // Normalized again after the transform, whose scale may change the length, so that times along
    // the ray are lengths in the model.
    const Vector3 direction = Normalized(root->VectorToLocal(RayDirection(ctrl)));
    if (!CheckFinite::IsFinite(origin) || !CheckFinite::IsFinite(direction))
        return {Vector3(0), Vector3(0, -1, 0)};
    return {origin, direction};
}

std::optional<Vector3d> LaserFinder::CtrlRayToPlane(const Ray& ray, const AffineSpace::Plane& plane)
{
    const Vector3d origin(ray.origin), direction(ray.direction);
    // A ray parallel to the plane divides by zero; the infinity or NaN is caught below, as is a
    // plane behind the origin. At height 3, heading straight down, t is 3.
    const double t = -plane.SignedDistanceToPoint(origin) / Vector3d::Dot(plane.normal, direction);
    if (!std::isfinite(t) || t < 0)
        return std::nullopt;
    return origin + direction * t;
}

void LaserFinder::IntersectRayWithSectionPlane(const Ray& full_ray, Ray& limited_ray,
                                               float& distance_min, float& distance_range)
{
    // Lets a face that lies in the section plane itself still be hit, from either side.
    constexpr float MARGIN = 1e-5f;
    limited_ray = full_ray;
    distance_min = 0;
    distance_range = INFINITE;
    const auto section_plane = Offered<ISectionPlane>();
    const auto plane = section_plane ? section_plane->TryGetSectionPlane() : std::nullopt;
    if (!plane)
        return;
    const double height = plane->SignedDistanceToPoint(Vector3d(full_ray.origin));
    // The side that the normal points to is kept. From there the ray ends at the plane: height 2
    // and a slope of -0.5 give t = 4 and a range of 4.00001. From the other side it begins there,
    // at 3.99999, with no end.
    const bool on_kept_side = height > 0;
    const double t = -height / Vector3d::Dot(plane->normal, Vector3d(full_ray.direction));
    if (std::isfinite(t) && t >= 0) {
        if (on_kept_side) {
            distance_range = float(t) + MARGIN;
        } else {
            distance_min = float(t) - MARGIN;
            limited_ray.origin = full_ray.origin + distance_min * full_ray.direction;
        }
    } else if (!on_kept_side) {
        // A negative range makes Th_RayTrace return at once and fails the test of distance against
        // range in InternalRayTrace.
        distance_range = -1; // all that it could hit is cut away
    }
}

Vector3d LaserFinder::ResultDetails::GetHitPoint() const
{
    const Vector3d hit(ray.origin + arcHitTime * ray.direction);
    // Projecting removes the float rounding of the ray, so the point lies on the face's plane in
    // double precision. Needs a face_geom, so call it only on a hit.
    return face_geom->GetLocalPlane().ProjectPointInside(hit);
}

LaserFinder::Hit LaserFinder::RayTrace(const Controller& ctrl)
{
    SnapFrame::Now().uses_laser = true;
    ResultDetails details;
    const bool found = InternalRayTrace(ctrl, false, details);
    Hit hit{details.ray, details.arcHitTime, nullptr};
    if (!found)
        return hit;
    Picks::Pick& last_pick = TracerOf(ctrl)->last_pick;
    const auto geometry = Selection::geometry();
    if (auto access = geometry->TryReadAccess()) {
        last_pick = Selection::TurnToSelection(details.face_geom);
        // The face lies in a group inside the opened one, so that group is asked for a pick, with
        // the face's pick passed along.
        if (!details.active_self)
            last_pick = Selection::TryTurnToSelection(details.face_geom->group_geom, last_pick);
    }
    hit.closest = last_pick;
    return hit;
}

std::optional<LaserFinder::ResultDetails> LaserFinder::RayTraceAnywhere(const Controller& ctrl)
{
    ResultDetails details;
    if (!InternalRayTrace(ctrl, true, details) || !details.face_geom ||
        !std::isfinite(details.arcHitTime))
        return std::nullopt;
    return details;
}

void LaserFinder::ClearCache()
{
    // Jobs under way keep their own tracer alive and write into it, but the next call makes a new
    // tracer and doesn't see that answer.
    ray_tracers->clear();
}

// ── Through the index ──

std::shared_ptr<FaceGeometry> LaserFinder::Th_RayTrace(const Geometry::BVHAccess& access,
                                                       const Ray& ray, float range,
                                                       bool in_any_group,
                                                       const IgnoredFaces& ignore_fgeoms)
{
    // Written this way round to refuse NaN as well as the -1 of a ray that is cut away.
    if (!(range > 0))
        return nullptr;
    // INFINITE stands for a miss in the callback, so the limit is kept finite and below it.
    range = std::min(range, std::numeric_limits<float>::max());
    const BoxDistance to_box(ray);
    auto nearest = access.Locate(range, [&](const BVH::Child& node, float nearest_yet) -> float {
        const float box_distance = to_box(node.bbox());
        // Skips the exact test for a leaf that can't win. The box distance is scaled because the
        // face may be in the opened group: with 9.998 found so far, a box at 10 counts as 9.995
        // and is still tested.
        if (!node.IsLeaf() || !(box_distance * OPENED_GROUP_FIRST < nearest_yet))
            return box_distance;
        const AbstractGeometry& geometry = AsGeometry(node);
        if (!geometry.Definition().IfFace() || geometry.IsHidden() ||
            (!in_any_group && !geometry.group_geom->is_active_rec()))
            return INFINITE;
        const auto& face = static_cast<const FaceGeometry&>(geometry);
        float distance = INFINITE;
        if (ignore_fgeoms.contains(&face) || !face.IntersectCast(ray, distance))
            return INFINITE;
        // A score for ranking, not the true distance. Only the face is returned, and
        // InternalRayTrace measures it anew.
        return geometry.group_geom->is_active_self() ? distance * OPENED_GROUP_FIRST : distance;
    });
    return std::static_pointer_cast<FaceGeometry>(nearest);
}

LaserFinder::SheafTraceResult LaserFinder::Th_SheafTrace(const Geometry::BVHAccess& access,
                                                         const Sheaf& sheaf,
                                                         const IgnoredFaces& ignore_fgeoms)
{
    SheafTraceResult result;
    // Moves the far origin onto the first one. With origins at x = 0 and 3, a box from 3 to 4
    // grows to 0 to 4, and the ray at 0 meets it.
    const Vector3 sweep(sheaf.origin1 - sheaf.origin2);
    const Ray ray{Vector3(sheaf.origin1), Vector3(sheaf.direction)};
    const BoxDistance to_box(ray);
    // The answer is gathered in result, because the handicap below compares differently from the
    // search. Distances to boxes are lengths and t counts in multiples of the direction, so the
    // two agree only for a direction of length one.
    access.Locate(std::numeric_limits<float>::max(), [&](const BVH::Child& node, float) -> float {
        if (!node.IsLeaf()) {
            // Swept the other way, the box is met by one ray where the sheaf meets it.
            return to_box(node.bbox().WithMovementIncluded(sweep, 1e-5f));
        }
        AbstractGeometry& geometry = AsGeometry(node);
        if (!geometry.Definition().IfFace() || geometry.IsHidden())
            return INFINITE;
        const auto& face = static_cast<const FaceGeometry&>(geometry);
        if (ignore_fgeoms.contains(&face))
            return INFINITE;
        struct End {
            double t, fraction;
            Vector3d point;
        } a{0, 0, {}}, b{0, 1, {}};
        // Where the sheaf's two outer rays meet the face's plane. The segment between these points
        // is all that the sheaf touches of the plane.
        if (!face.TryIntersectPlaneWithLine(sheaf.origin1, sheaf.direction, a.t) ||
            !face.TryIntersectPlaneWithLine(sheaf.origin2, sheaf.direction, b.t))
            return INFINITE;
        a.point = sheaf.origin1 + sheaf.direction * a.t;
        b.point = sheaf.origin2 + sheaf.direction * b.t;
        // The nearer end goes first. Each end carries its fraction along, so frac1 can be larger
        // than frac2.
        if (b.t < a.t)
            std::swap(a, b);
        if (b.t <= 0)
            return INFINITE;
        auto between = [](const End& from, const End& to, double part) -> End {
            return {from.t + part * (to.t - from.t),
                    from.fraction + part * (to.fraction - from.fraction),
                    from.point + (to.point - from.point) * part};
        };
        // Cuts off what lies behind the origins. With t from -1 to 3 the part is 1/4, which gives
        // t = 0. Here b.t is positive and a.t negative, so the divisor isn't zero.
        if (a.t < 0)
            a = between(a, b, -a.t / (b.t - a.t));
        double enter = 0, leave = 0;
        if (!face.TryFindSegmentPartInsideFace(a.point, b.point, enter, leave))
            return INFINITE;
        const End first = between(a, b, enter), last = between(a, b, leave);
        // A face of the opened group may lie up to 0.05 percent farther and still win: at 10.004
        // it beats one at 10, since 10 becomes 10.005.
        const double handicap = face.group_geom->is_active_self() ? 1.0005 : 1;
        if (first.t < result.distance1 * handicap)
            result = {node.Shared<FaceGeometry>(),
                      first.point,
                      last.point,
                      first.fraction,
                      last.fraction,
                      first.t};
        return float(first.t);
    });
    return result;
}
