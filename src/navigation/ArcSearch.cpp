#include "navigation/ArcSearch.h"

#include "core/Offered.h"
#include "engine/physics/Physics.h"
#include "geometry/SourceMaterial.h"
#include "model/GeomColliders.h"
#include "navigation/IClickableComponents.h"

using namespace engine;

namespace {

constexpr float NEVER = std::numeric_limits<float>::infinity();
constexpr float SLIDE_DURATION = 1;   // seconds of falling below a wall
constexpr float SLIDE_SPEED = 1.2f;   // metres a second, away from it
constexpr float OFF_THE_WALL = 1e-3f; // metres
constexpr float IN_FRONT = 1e-5f;     // seconds by which a moving component wins

// Where start + velocity·t + a·t² is zero: the earlier time, then the later one.
std::array<double, 2> Roots(double a, double velocity, double start)
{
    constexpr double STRAIGHT = 1e-6;
    if (std::abs(a) < STRAIGHT)
        return {-NEVER, -start / velocity};
    const double discriminant = velocity * velocity - 4 * a * start;
    if (discriminant <= 0)
        return {-1, -1};
    const double root = std::copysign(std::sqrt(discriminant), a);
    return {(-velocity - root) / (2 * a), (root - velocity) / (2 * a)};
}

// The time during which a straight motion is between two limits.
struct Interval {
    double first = 0, last = NEVER;

    void Restrict(double start, double velocity, double min, double max)
    {
        if (velocity == 0) {
            if (start < min || start > max)
                last = -1;
            return;
        }
        const double a = (min - start) / velocity, b = (max - start) / velocity;
        first = std::max(first, std::min(a, b));
        last = std::min(last, std::max(a, b));
    }
};

bool IsClickable(const FaceGeometry& face)
{
    auto components = Offered<IClickableComponents>();
    return components && components->GetClickableGroup(face.group_geom);
}

// One passes through what is see-through, unless one nearly meets it head-on.
bool IsWindow(const Parabola& arc, const FaceGeometry& face, Vector3 normal, float time)
{
    constexpr float SOLID = 0.95f, HALF = 0.5f, STEEPNESS = 2.2222223f;
    const bool front = glm::dot(normal, arc.VelocityAt(time)) < 0;
    const auto& material = face.fdef->GetSourceMaterial(front);
    const float alpha = material ? Color(material->color).a : 1;
    if (alpha >= SOLID)
        return false;
    const float against = glm::dot(front ? normal : -normal, Normalized(arc.projectileVelocity));
    return (HALF - alpha) * STEEPNESS > against && !IsClickable(face);
}

void Describe(const Parabola& arc, const FaceGeometry& face, float time, GeomCastHit& hit)
{
    const Vector3 normal(face.GetLocalPlane().normal);
    const bool front = glm::dot(normal, arc.VelocityAt(time)) <= 0;
    hit.hit_time = time;
    hit.w_point = arc.At(time);
    hit.w_normal = front ? normal : -normal;
    hit.material = face.ShownMaterial(front);
}

struct MovingHit { // a clickable component where its animation has brought it
    float time = NEVER;
    std::shared_ptr<FaceGeometry> face;

    LineCastResult Describe(const Parabola& arc, GeomCastHit& hit) const
    {
        const Vector3 direction = Normalized(arc.VelocityAt(time));
        const Vector3 normal(face->GetLocalPlane().normal);
        const bool front = glm::dot(normal, direction) <= 0;
        hit.hit_time = time;
        hit.w_point = arc.At(time);
        hit.w_normal = direction;
        hit.anim_ggeom = face->group_geom->Parent();
        hit.material = face->ShownMaterial(front);
        return (front ? normal.y : -normal.y) > WALKABLE_SLOPE ? LineCastResult::HitOk
                                                               : LineCastResult::HitAnim;
    }
};

MovingHit FindMoving(Geometry& geometry, const Parabola& arc)
{
    MovingHit hit;
    if (auto components = Offered<IClickableComponents>())
        if (auto tree = components->FetchPositionTweakedTree(geometry))
            if ((hit.face = arc.IntersectInsideBVHTree(*tree, ARC_DURATION, 0)))
                hit.time = arc.IntersectWithFace(*hit.face, 0);
    return hit;
}

// From a wall or a ceiling down to a floor. The hit keeps its time.
bool SlideDown(const Geometry::BVHAccess& access, const Parabola& arc, float real_A, int ignore,
               GeomCastHit& hit)
{
    const Vector3 n = hit.w_normal;
    Parabola fall;
    fall.startPos = hit.w_point + OFF_THE_WALL * n;
    fall.A = real_A;
    fall.confirmVertex = arc.confirmVertex;
    const bool upright = SLIDE_SPEED * (n.x * n.x - n.y * n.y + n.z * n.z) > 1e-3f;
    // In a small model one falls faster, and must get as far from the wall.
    const float speed = SLIDE_SPEED * std::sqrt(2 * real_A / Physics::gravity.y);
    if (upright)
        fall.projectileVelocity = speed * Vector3(n.x, -n.y, n.z);
    const auto face = fall.IntersectInsideBVHTree(access.bvh_tree(), SLIDE_DURATION, ignore);
    if (!face)
        return false;
    GeomCastHit floor;
    Describe(fall, *face, fall.IntersectWithFace(*face, 0), floor);
    if (floor.w_normal.y <= WALKABLE_SLOPE)
        return false;
    hit.w_point = floor.w_point;
    hit.w_normal = floor.w_normal;
    hit.material = floor.material;
    return true;
}

bool IsNear(Bounds bounds, const std::optional<Bounds>& scan, Vector3 ground)
{
    constexpr float LARGER = 1.4f, BEYOND = 2.5f; // metres
    bounds.extents *= LARGER;
    bounds.Enclose({bounds.center.x, 0, bounds.center.z});
    if (scan)
        bounds.Enclose(*scan);
    bounds.extents += Vector3(BEYOND);
    return bounds.Contains(ground);
}

} // namespace

void GeomCastHit::Model2GlobalCoords(const Transform& root, Vector3& g_point,
                                     Vector3& g_normal) const
{
    g_point = root.PointToWorld(w_point);
    g_normal = Normalized(root.DirectionToWorld(w_normal));
}

// ── The curve ──

Vector3 Parabola::At(float time) const
{
    return startPos + projectileVelocity * time + Vector3(0, A * time * time, 0);
}

Vector3 Parabola::VelocityAt(float time) const
{
    return projectileVelocity + Vector3(0, 2 * A * time, 0);
}

float Parabola::IntersectWithFace(const FaceGeometry& face, int ignore) const
{
    // Number 1 stands for a component at rest that casts no shadow.
    if (face.IsHidden() || (ignore & AnimatedFaces && face.group_geom->hs_anim > 1))
        return NEVER;
    const AffineSpace::Plane& plane = face.GetLocalPlane();
    const Vector3 normal(plane.normal);
    for (const double root :
         Roots(plane.normal.y * A, Vector3d::Dot(plane.normal, Vector3d(projectileVelocity)),
               plane.SignedDistanceToPoint(Vector3d(startPos)))) {
        const float time = float(root);
        if (!(time > 0) || !std::isfinite(time))
            continue;
        const Vector3 point = At(time);
        if (!face.PointInsideFace(point) || (confirmVertex && !confirmVertex(point)))
            continue;
        if (!(ignore & TransparentFaces) || !IsWindow(*this, face, normal, time))
            return time;
    }
    return NEVER;
}

float Parabola::IntersectWithBBox(const BBox& box) const
{
    // A face may lie in a side of its box, and rounding must not part them.
    constexpr float ROUNDING = 1e-5f;
    const Vector3 margin = (glm::max(glm::abs(box.min), glm::abs(box.max)) + 1.0f) * ROUNDING;
    const Vector3 min = box.min - margin, max = box.max + margin;

    Interval over; // the box, as seen from above
    over.Restrict(startPos.x, projectileVelocity.x, min.x, max.x);
    over.Restrict(startPos.z, projectileVelocity.z, min.z, max.z);
    if (!(over.first <= over.last))
        return NEVER;
    const double height = startPos.y + (projectileVelocity.y + double(A) * over.first) * over.first;
    if (height >= min.y && height <= max.y)
        return float(over.first);
    double enters = NEVER;
    for (const float side : {min.y, max.y})
        for (const double time : Roots(A, projectileVelocity.y, double(startPos.y) - side))
            if (time >= over.first && time <= over.last)
                enters = std::min(enters, time);
    return float(enters);
}

std::shared_ptr<FaceGeometry> Parabola::IntersectInsideBVHTree(const BVH& bvh, float duration,
                                                               int ignore) const
{
    return std::static_pointer_cast<FaceGeometry>(
        bvh.Locate(duration, [&](const BVH::Child& node, float) -> float {
            if (!node.IsLeaf())
                return IntersectWithBBox(node.bbox());
            const AbstractGeometry& leaf = AsGeometry(node);
            return leaf.Definition().IfFace()
                       ? IntersectWithFace(static_cast<const FaceGeometry&>(leaf), ignore)
                       : NEVER;
        }));
}

std::optional<float> Parabola::IntersectWithXZPlane(float height) const
{
    const double discriminant =
        double(projectileVelocity.y) * projectileVelocity.y - 4.0 * A * (startPos.y - height);
    const auto time = float((-projectileVelocity.y - std::sqrt(discriminant)) / (2.0 * A));
    return time > 0 && std::isfinite(time) ? std::optional(time) : std::nullopt;
}

// ── The search ──

LineCastResult Th_FindProjectileCollision(Geometry& geometry, const Geometry::BVHAccess& access,
                                          const Parabola& arc, float secondary_A,
                                          bool check_anim_ggeom, bool ground,
                                          const std::optional<Bounds>& scan, GeomCastHit& hit)
{
    hit = {};
    const int animated = check_anim_ggeom ? Parabola::AnimatedFaces : 0;
    const MovingHit moving = check_anim_ggeom ? FindMoving(geometry, arc) : MovingHit();
    const auto face = arc.IntersectInsideBVHTree(access.bvh_tree(), ARC_DURATION,
                                                 Parabola::TransparentFaces | animated);
    if (face) {
        // The window that it passed through before mustn't count now.
        Describe(arc, *face, arc.IntersectWithFace(*face, Parabola::TransparentFaces), hit);
        if (moving.face && hit.hit_time + IN_FRONT > moving.time)
            return moving.Describe(arc, hit);
        if (check_anim_ggeom)
            if (auto components = Offered<IClickableComponents>())
                hit.anim_ggeom = components->GetClickableGroup(face->group_geom);
        if (hit.w_normal.y > WALKABLE_SLOPE)
            return LineCastResult::HitOk;
        if (hit.anim_ggeom)
            return LineCastResult::HitAnim;
        return SlideDown(access, arc, secondary_A, animated, hit) ? LineCastResult::HitOk
                                                                  : LineCastResult::HitStop;
    }
    if (moving.face && moving.time < ARC_DURATION)
        return moving.Describe(arc, hit);
    const Bounds faces = access.GetBoundsOrZero();
    const float height = scan && faces.extents == Vector3(0) ? scan->Min().y : 0;
    const auto lands = ground ? arc.IntersectWithXZPlane(height) : std::nullopt;
    if (!lands)
        return LineCastResult::Miss;
    hit.hit_time = *lands;
    hit.w_point = arc.At(*lands);
    hit.w_point.y = height;
    hit.w_normal = {0, 1, 0};
    return IsNear(faces, scan, hit.w_point) ? LineCastResult::HitOk : LineCastResult::Miss;
}

bool CustomSceneHit(const Transform& root, const Parabola& arc, float time_max, GeomCastHit& hit,
                    bool& valid_hit)
{
    constexpr int STEPS = 20;
    constexpr float STEP = ARC_DURATION / STEPS, SAME = 0.01f; // seconds
    const Vector3 speed = arc.projectileVelocity;
    if (glm::dot(speed, speed) < 1e-10f && arc.A == 0)
        return false;
    for (int i = 0; i < STEPS; i++) {
        const float begin = float(i) * STEP, end = begin + STEP;
        const Vector3 from = root.PointToWorld(arc.At(begin));
        const Vector3 way = root.PointToWorld(arc.At(end)) - from;
        const float length = glm::length(way);
        if (const auto found = Physics::Raycast({from, Normalized(way)}, length,
                                                1u << GeomColliders::CUSTOMSCENE_LAYER)) {
            const float time = begin + STEP * std::clamp(found->distance / length, 0.0f, 1.0f);
            if (time >= time_max - SAME)
                return false;
            hit = {};
            hit.hit_time = time;
            hit.w_point = root.PointToLocal(found->point);
            hit.w_normal = root.DirectionToLocal(found->normal);
            valid_hit = found->normal.y > WALKABLE_SLOPE;
            return true;
        }
        if (end >= time_max - SAME)
            return false;
    }
    return false;
}
