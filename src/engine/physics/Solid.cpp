/*
 * Holds the geometry of single colliders: it builds triangle trees and hulls, and answers how far
 * a shape is, what a ray or a moving rod hits, and how much it holds. A rod is a segment with a
 * radius, and a point is a rod whose ends are equal. GapTo measures from the rod's axis; Overlaps
 * compares that with the radius, and the cast of a rod repeats such measurements in Advance.
 * Bullet's trees only propose triangles, in single precision and from slightly widened boxes,
 * while the deciding sums are done in double. A distance of -1 means that the shapes cross.
 */
#include "engine/physics/Solid.h"

#include <cmath>
#include <stdexcept>

#include <LinearMath/btConvexHullComputer.h>

namespace engine {

// ── The tree ──

CollisionTree::CollisionTree() : data(std::make_unique<Data>()) {}
CollisionTree::~CollisionTree() = default;

std::shared_ptr<const CollisionTree>
CollisionTree::Build(std::shared_ptr<const std::vector<Vector3>> points,
                     std::shared_ptr<const std::vector<uint32_t>> triangles)
{
    // make_shared can't reach the private constructor.
    std::shared_ptr<CollisionTree> tree(new CollisionTree);
    auto& data = *tree->data;
    data.points = std::move(points);
    data.triangles = std::move(triangles);
    // Such a tree keeps its lists but has no shape, which the methods of Solid check for.
    if (data.triangles->size() < 3)
        return tree;

    Vector3 low(INFINITY), high(-INFINITY);
    for (auto index : *data.triangles) {
        // An index beyond the points throws here, before Bullet gets to read the raw memory.
        auto point = data.points->at(index);
        if (!std::isfinite(point.x + point.y + point.z))
            throw std::invalid_argument("a collision tree can't hold points that aren't finite");
        low = glm::min(low, point);
        high = glm::max(high, point);
    }
    // Bullet reads straight from the two vectors through these pointers. Data shares ownership of
    // both, so they live as long as the tree.
    btIndexedMesh lists;
    // Leftover indices are dropped: 7 of them make 2 triangles.
    lists.m_numTriangles = static_cast<int>(data.triangles->size() / 3);
    lists.m_triangleIndexBase = reinterpret_cast<const unsigned char*>(data.triangles->data());
    lists.m_triangleIndexStride = 3 * sizeof(uint32_t);
    lists.m_numVertices = static_cast<int>(data.points->size());
    lists.m_vertexBase = reinterpret_cast<const unsigned char*>(data.points->data());
    lists.m_vertexStride = sizeof(Vector3);
    lists.m_vertexType = PHY_FLOAT;
    data.lists.addIndexedMesh(lists, PHY_INTEGER);
    btVector3 lowest = inner::ToBullet(low), highest = inner::ToBullet(high);
    // Spares Bullet a pass over all points, and Bounds reads these exact limits back later. The
    // edge added below goes only to the search tree.
    data.lists.setPremadeAabb(lowest, highest);
    // The compact form has 21 bits for the number of a triangle.
    bool compact = lists.m_numTriangles < 1 << 21;
    btVector3 edge(0.001f, 0.001f, 0.001f); // the compact form divides by the size
    data.shape = std::make_unique<btBvhTriangleMeshShape>(&data.lists, compact, lowest - edge,
                                                          highest + edge);
    data.shape->setMargin(0.001f);
    return tree;
}

namespace inner {

std::shared_ptr<const CollisionTree> BuildHull(const std::vector<Vector3>& points)
{
    btConvexHullComputer hull;
    // Without points there is no first element to point at; the hull then stays empty, and so does
    // the tree.
    if (!points.empty())
        hull.compute(&points[0].x, sizeof(Vector3), static_cast<int>(points.size()), 0, 0);
    std::vector<Vector3> corners;
    for (int i = 0; i < hull.vertices.size(); ++i)
        corners.emplace_back(hull.vertices[i].x(), hull.vertices[i].y(), hull.vertices[i].z());

    std::vector<uint32_t> triangles;
    for (int i = 0; i < hull.faces.size(); ++i) {
        // Cuts each face into a fan around its first corner: a face with corners 0 to 4 gives 0 1
        // 2, 0 2 3 and 0 3 4.
        auto first = &hull.edges[hull.faces[i]];
        auto one = first->getNextEdgeOfFace();
        for (auto next = one->getNextEdgeOfFace(); next != first;
             next = next->getNextEdgeOfFace()) {
            triangles.push_back(first->getSourceVertex());
            triangles.push_back(one->getSourceVertex());
            triangles.push_back(next->getSourceVertex());
            one = next;
        }
    }
    // Outwards is where the middle isn't.
    Vector3 middle(0);
    // The average of the corners can't lie outside a convex hull, so it serves to tell the two
    // sides of a face apart.
    for (auto corner : corners)
        middle += corner / static_cast<float>(corners.size());
    for (size_t i = 0; i + 2 < triangles.size(); i += 3) {
        auto a = corners[triangles[i]], b = corners[triangles[i + 1]],
             c = corners[triangles[i + 2]];
        // A normal that points towards the middle is turned round by swapping two corners.
        // Contains relies on all faces looking outwards.
        if (glm::dot(glm::cross(b - a, c - a), a - middle) < 0)
            std::swap(triangles[i], triangles[i + 1]);
    }
    return CollisionTree::Build(std::make_shared<std::vector<Vector3>>(std::move(corners)),
                                std::make_shared<std::vector<uint32_t>>(std::move(triangles)));
}

// ── Distances ──

namespace {

constexpr double TOUCHING = 1e-6; // metres: what only rests against something doesn't overlap it
// Casts of infinite length are cut to this, so that their end points stay finite.
constexpr double LONGEST = 1e6;   // of casts
constexpr double ANYWHERE = 1e7;  // a limit that leaves nothing out

bool Finite(Point p)
{
    return std::isfinite(p.x + p.y + p.z);
}

// For a = 0, b = 4 and p = 6 on one axis the share is 24 / 16 = 1.5, which is cut to 1 and gives
// b. A segment without length gives a.
Point ClosestOnSegment(Point a, Point b, Point p)
{
    Point way = b - a;
    double square = glm::dot(way, way);
    return square > 0 ? a + way * std::clamp(glm::dot(p - a, way) / square, 0.0, 1.0) : a;
}

Gap Between(Point on_rod, Point on_other)
{
    return {glm::distance(on_rod, on_other), on_rod, on_other};
}

// Finds the closest place on the first line, then goes to the second segment and back. These
// projections put right what cutting the first share to its segment has spoilt.
Gap SegmentToSegment(Point a, Point b, Point c, Point d)
{
    Point u = b - a, v = d - c, w = a - c;
    double uu = glm::dot(u, u), uv = glm::dot(u, v), vv = glm::dot(v, v);
    double uw = glm::dot(u, w), vw = glm::dot(v, w);
    // This is zero for parallel segments and for those without length. It is compared with the
    // lengths themselves, so that the scale of the scene doesn't matter.
    double area = uu * vv - uv * uv;
    // Where the lines are closest; any place will do when they are parallel.
    double s = area > 1e-12 * uu * vv ? std::clamp((uv * vw - vv * uw) / area, 0.0, 1.0) : 0;
    Point on_second = ClosestOnSegment(c, d, a + u * s);
    Point on_first = ClosestOnSegment(a, b, on_second);
    on_second = ClosestOnSegment(c, d, on_first);
    return Between(on_first, on_second);
}

// The place of the point's foot in the triangle, if it lies there.
bool FootInside(const Triangle& t, Point normal, Point p)
{
    // The point may float above the plane, as its height adds nothing to these products. The
    // normal must follow the winding of the corners; a point right on an edge counts as inside.
    for (int i = 0; i < 3; ++i)
        if (glm::dot(glm::cross(t[(i + 1) % 3] - t[i], p - t[i]), normal) < 0)
            return false;
    return true;
}

// The closest place is either the foot of one of the rod's ends on the face or lies on an edge, so
// both are tried. A triangle without area has only its edges. The rod's radius is left to the
// caller.
Gap ToTriangle(const Rod& rod, const Triangle& t)
{
    Point normal = glm::cross(t[1] - t[0], t[2] - t[0]);
    double length = glm::length(normal);
    Gap best{INFINITY};
    auto consider = [&](const Gap& gap) {
        if (gap.distance < best.distance)
            best = gap;
    };
    bool point = rod.a == rod.b;
    if (length > 0) {
        normal /= length;
        double at_a = glm::dot(rod.a - t[0], normal), at_b = glm::dot(rod.b - t[0], normal);
        if (!point && (at_a < 0) != (at_b < 0)) {
            // With heights of 2 and -1 the crossing lies 2 / 3 of the way from a to b. The signs
            // differ here, so the divisor can't be zero.
            Point through = rod.a + (rod.b - rod.a) * (at_a / (at_a - at_b));
            if (FootInside(t, normal, through))
                return {-1, through, through};
        }
        if (FootInside(t, normal, rod.a))
            consider({std::abs(at_a), rod.a, rod.a - normal * at_a});
        if (!point && FootInside(t, normal, rod.b))
            consider({std::abs(at_b), rod.b, rod.b - normal * at_b});
    }
    for (int i = 0; i < 3; ++i)
        consider(point ? Between(rod.a, ClosestOnSegment(t[i], t[(i + 1) % 3], rod.a))
                       : SegmentToSegment(rod.a, rod.b, t[i], t[(i + 1) % 3]));
    return best;
}

// Moves the rod on until it touches something convex. Each time it may go as far as the plane
// between the two closest points, so a few rounds suffice.
template <class F>
std::optional<Touch> Advance(const Rod& rod, Point direction, double length, F&& gap_at)
{
    Touch touch;
    for (int round = 0; round < 100; ++round) {
        // Every round measures from the rod's new place. No gap at all means that there is nothing
        // to touch.
        auto gap = gap_at(rod.Moved(direction * touch.way));
        if (!gap)
            return {};
        double left = gap->distance - rod.radius;
        // When the two are too close to give a direction, the normal of the round before stays.
        if (gap->distance > 1e-9)
            touch.normal = (gap->on_rod - gap->on_other) / gap->distance;
        touch.point = gap->on_other;
        double approach = -glm::dot(direction, touch.normal);
        if (left <= 1e-7) {
            if (round == 0 && approach <= 0)
                return {}; // it rests there and moves away or along
            return touch;
        }
        // The rod moves along the separating plane or away from it, and something convex lies
        // wholly behind that plane.
        if (approach <= 0)
            return {};
        // With 2 left and a way that meets the plane at an approach of 0.5, the rod may go 4
        // further before it reaches the plane.
        touch.way += left / approach;
        if (touch.way > length)
            return {};
    }
    // Grazing casts may use up all rounds. The rod has then not passed the surface, and this place
    // stands for the touch.
    return touch;
}

// Solves for the distance and two weights in the triangle by determinants. The result may be
// negative, for a triangle behind the origin, and the normal isn't of unit length and follows the
// winding; callers deal with both.
std::optional<double> RayToTriangle(Point origin, Point direction, const Triangle& t, Point& normal)
{
    Point u = t[1] - t[0], v = t[2] - t[0], p = glm::cross(direction, v);
    double area = glm::dot(u, p);
    // The ray runs parallel to the triangle, or the triangle has no area.
    if (area == 0)
        return {};
    Point w = origin - t[0], q = glm::cross(w, u);
    double x = glm::dot(w, p) / area, y = glm::dot(direction, q) / area;
    // A hair wider than it is, so that nothing slips through between two neighbours.
    constexpr double HAIR = 1e-9;
    if (x < -HAIR || y < -HAIR || x + y > 1 + HAIR)
        return {};
    normal = glm::cross(u, v);
    return glm::dot(v, q) / area;
}

// Hands Bullet's triangles on to a callable, in the tree's own space. It only refers to the
// callable, which must therefore outlive the search.
template <class F>
struct Visitor : btTriangleCallback {
    explicit Visitor(F& see) : see(see) {}
    void processTriangle(btVector3* corners, int, int) override
    {
        see(Triangle{FromBullet(corners[0]), FromBullet(corners[1]), FromBullet(corners[2])});
    }
    F& see;
};

// Replaces a box by the one around it after the matrix. Each half extent is spread by the absolute
// columns: turned by 90 degrees about z, half extents of (2, 1, 0) become (1, 2, 0).
void BoundsOf(const glm::dmat4& matrix, Point& low, Point& high)
{
    Point center = (low + high) / 2.0, half = (high - low) / 2.0;
    Point moved = Point(matrix * glm::dvec4(center, 1)), reach(0);
    for (int i = 0; i < 3; ++i)
        reach += glm::abs(Point(matrix[i])) * half[i];
    low = moved - reach;
    high = moved + reach;
}

Triangle Placed(const glm::dmat4& matrix, const Triangle& t)
{
    return {Point(matrix * glm::dvec4(t[0], 1)), Point(matrix * glm::dvec4(t[1], 1)),
            Point(matrix * glm::dvec4(t[2], 1))};
}

// What the border leaves of it, as none, one or two triangles.
template <class F>
void EachWithin(const Triangle& t, const Within& within, F&& see)
{
    if (!within)
        return see(t);
    std::array<double, 3> inside;
    for (int i = 0; i < 3; ++i)
        inside[i] = glm::dot(t[i] - Point(within->point), Point(within->normal));
    // A plane leaves at most four corners of a triangle: three when one or all are inside, four
    // when two are.
    std::array<Point, 4> left;
    int count = 0;
    for (int i = 0; i < 3; ++i) {
        const int next = (i + 1) % 3;
        if (inside[i] >= 0)
            left[count++] = t[i];
        // Between the values 1 and -3 the border lies 1 / 4 of the way.
        if ((inside[i] >= 0) != (inside[next] >= 0))
            left[count++] = t[i] + (t[next] - t[i]) * (inside[i] / (inside[i] - inside[next]));
    }
    // A fan again. With no corners left it doesn't run, and four corners give two triangles.
    for (int i = 2; i < count; ++i)
        see(Triangle{left[0], left[i - 1], left[i]});
}

} // namespace

// ── Shapes ──

template <class F>
void Solid::EachTriangle(Point low, Point high, F&& see) const
{
    auto& shape = tree->Get().shape;
    if (!shape)
        return;
    // The search happens in the tree's space, so the box is converted first. It may propose
    // triangles that lie outside the box asked for; callers have to measure each one.
    BoundsOf(to_local, low, high);
    // The allowance grows with the coordinates, as rounding does: near 1000 it is about 0.002.
    Point hair = Point(1e-5) + (glm::abs(low) + glm::abs(high)) * 1e-6; // single precision below
    auto placed = [&](const Triangle& local) { see(Placed(to_world, local)); };
    Visitor<decltype(placed)> visitor(placed);
    shape->processAllTriangles(&visitor, ToBullet(low - hair), ToBullet(high + hair));
}

void Solid::Bounds(Point& low, Point& high) const
{
    switch (kind) {
    case Kind::Nothing:
        low = high = center;
        return;
    case Kind::Box: {
        Point reach(0);
        for (int i = 0; i < 3; ++i)
            reach += glm::abs(axes[i]) * half[i];
        low = center - reach;
        high = center + reach;
        return;
    }
    case Kind::Rod:
        low = glm::min(rod.a, rod.b) - rod.radius;
        high = glm::max(rod.a, rod.b) + rod.radius;
        return;
    case Kind::Mesh:
    case Kind::Hull:
        btVector3 lowest, highest;
        // Without triangles the bounds shrink to the origin of the solid. Otherwise this is the
        // box around the turned box of the tree, which may be larger than the mesh.
        if (tree->Get().shape) {
            tree->Get().lists.getPremadeAabb(&lowest, &highest);
            low = FromBullet(lowest);
            high = FromBullet(highest);
            BoundsOf(to_world, low, high);
        } else
            low = high = Point(to_world[3]);
    }
}

bool Solid::Contains(Point point) const
{
    if (kind == Kind::Box) {
        // The axes are orthonormal, so the transpose undoes them.
        Point local = glm::transpose(axes) * (point - center);
        return glm::all(glm::lessThanEqual(glm::abs(local), half));
    }
    // A mesh is a bare surface and holds nothing. Rods also get false here; GapTo finds out by
    // itself whether something is within their radius.
    if (kind != Kind::Hull || !tree->Get().shape)
        return false;
    Point local = Point(to_local * glm::dvec4(point, 1));
    const auto& points = *tree->Get().points;
    const auto& triangles = *tree->Get().triangles;
    for (size_t i = 0; i + 2 < triangles.size(); i += 3) {
        Point a = points[triangles[i]], b = points[triangles[i + 1]], c = points[triangles[i + 2]];
        // A point in front of a single face is outside, and one exactly on a face counts as
        // inside.
        if (glm::dot(glm::cross(b - a, c - a), local - a) > 0)
            return false;
    }
    return true;
}

// Three axes with two sides each and two triangles a side. Both sides of an axis are wound alike,
// so half of the normals point inwards, which doesn't matter for distances.
std::array<Triangle, 12> Solid::Faces() const
{
    std::array<Triangle, 12> faces;
    int count = 0;
    for (int axis = 0; axis < 3; ++axis)
        for (double side : {-1.0, 1.0}) {
            Point middle = center + axes[axis] * (half[axis] * side);
            Point u = axes[(axis + 1) % 3] * half[(axis + 1) % 3];
            Point v = axes[(axis + 2) % 3] * half[(axis + 2) % 3];
            faces[count++] = {middle - u - v, middle + u - v, middle + u + v};
            faces[count++] = {middle - u - v, middle + u + v, middle - u + v};
        }
    return faces;
}

std::optional<Gap> Solid::GapTo(const Rod& other, double limit, const Within& within) const
{
    std::optional<Gap> best;
    auto consider = [&](const Gap& gap) {
        if (!best || gap.distance < best->distance)
            best = gap;
    };
    switch (kind) {
    case Kind::Nothing:
        return {};
    case Kind::Rod: {
        auto gap = SegmentToSegment(other.a, other.b, rod.a, rod.b);
        // This also keeps the division below away from zero.
        if (gap.distance <= rod.radius)
            return Gap{-1, gap.on_rod, gap.on_rod};
        // With axes 3 apart and a radius of 1, the point moves a third of the way towards the
        // other rod, and 2 remain.
        gap.on_other += (gap.on_rod - gap.on_other) * (rod.radius / gap.distance);
        gap.distance -= rod.radius;
        return gap;
    }
    case Kind::Box:
        if (other.a == other.b) {
            // For a mere point the nearest place is found directly, by limiting it to the box in
            // the box's own axes.
            Point local = glm::transpose(axes) * (other.a - center);
            Point inside = glm::clamp(local, -half, half);
            if (local == inside)
                return Gap{-1, other.a, other.a};
            return Between(other.a, center + axes * inside);
        }
        // One end is enough to test: if only the other end is inside, the rod crosses a face, and
        // ToTriangle reports that.
        if (Contains(other.a))
            return Gap{-1, other.a, other.a};
        for (const auto& face : Faces())
            consider(ToTriangle(other, face));
        return best;
    case Kind::Hull:
        if (Contains(other.a))
            return Gap{-1, other.a, other.a};
        [[fallthrough]];
    case Kind::Mesh:
        // Triangles beyond the limit may be left out, so a result larger than the limit isn't sure
        // to be the nearest.
        EachTriangle(glm::min(other.a, other.b) - limit, glm::max(other.a, other.b) + limit,
                     [&](const Triangle& t) {
                         EachWithin(t, within, [&](const Triangle& left) {
                             consider(ToTriangle(other, left));
                         });
                     });
        return best;
    }
    return {};
}

bool Solid::Overlaps(const Rod& other, const Within& within) const
{
    // Anything farther away than the radius can't overlap, so the search needn't look beyond it.
    auto gap = GapTo(other, other.radius, within);
    return gap && gap->distance < other.radius - TOUCHING;
}

std::optional<Touch> Solid::Hit(Point origin, Point direction, double length) const
{
    length = std::min(length, LONGEST);
    std::optional<Touch> best;
    switch (kind) {
    case Kind::Nothing:
        return {};
    case Kind::Box: {
        Point from = glm::transpose(axes) * (origin - center);
        Point way = glm::transpose(axes) * direction;
        // The ray is inside the box while it is between all three pairs of faces, which means from
        // the last entry to the first exit.
        double enter = -INFINITY, leave = INFINITY;
        int side = 0;
        for (int i = 0; i < 3; ++i) {
            if (way[i] == 0) {
                // Parallel to these faces, it either stays between them throughout or never gets
                // there, and a division by zero is avoided.
                if (std::abs(from[i]) > half[i])
                    return {};
                continue;
            }
            // From -5 towards a half extent of 1 at speed 1, the middle is at 5 and the reach is
            // 1: in at 4, out at 6.
            double middle = -from[i] / way[i], reach = std::abs(half[i] / way[i]);
            if (middle - reach > enter) {
                enter = middle - reach;
                side = i;
            }
            leave = std::min(leave, middle + reach);
        }
        // A negative entry means that the ray starts inside or has the box behind it.
        if (enter < 0 || enter > leave || enter > length)
            return {};
        return Touch{enter, origin + direction * enter, axes[side] * (way[side] > 0 ? -1.0 : 1.0)};
    }
    case Kind::Rod:
        return Hit(Rod{origin, origin, 0}, direction, length);
    case Kind::Hull:
        if (Contains(origin))
            return {};
        [[fallthrough]];
    case Kind::Mesh: {
        auto& shape = tree->Get().shape;
        if (!shape)
            return {};
        auto see = [&](const Triangle& local) {
            Point normal;
            auto way = RayToTriangle(origin, direction, Placed(to_world, local), normal);
            if (!way || *way < 0 || *way > length || (best && *way >= best->way))
                return;
            // Both sides of a triangle can be hit, and the normal is turned to face the ray.
            // StayOnThisSide in Bodies.cpp depends on that.
            if (glm::dot(normal, direction) > 0)
                normal = -normal;
            best = Touch{*way, origin + direction * *way, glm::normalize(normal)};
        };
        Visitor<decltype(see)> visitor(see);
        // Only as far as the shape reaches: the tree's search works in single precision.
        Point low, high;
        Bounds(low, high);
        // From 100 m away, a shape whose bounds have a half diagonal of 5 needs only 105.01 m of
        // the ray.
        length = std::min(length, glm::distance(origin, (low + high) / 2.0) +
                                      glm::distance(low, high) / 2 + 0.01);
        auto local = [&](Point p) { return ToBullet(Point(to_local * glm::dvec4(p, 1))); };
        btVector3 hair(1e-4f, 1e-4f, 1e-4f);
        shape->performConvexcast(&visitor, local(origin), local(origin + direction * length), -hair,
                                 hair);
        return best;
    }
    }
    return {};
}

std::optional<Touch> Solid::Hit(const Rod& other, Point direction, double length,
                                const Within& within) const
{
    length = std::min(length, LONGEST);
    if (kind == Kind::Nothing || Overlaps(other, within))
        return {};
    if (kind != Kind::Mesh)
        return Advance(other, direction, length,
                       [&](const Rod& moved) { return GapTo(moved, ANYWHERE); });

    auto& shape = tree->Get().shape;
    if (!shape)
        return {};
    std::optional<Touch> best;
    // A mesh isn't convex but each triangle is, so the rod advances to them one by one. The best
    // touch so far limits the later ones.
    auto see = [&](const Triangle& local) {
        EachWithin(Placed(to_world, local), within, [&](const Triangle& left) {
            auto touch =
                Advance(other, direction, best ? best->way : length,
                        [&](const Rod& moved) { return std::optional(ToTriangle(moved, left)); });
            if (touch && (!best || touch->way < best->way))
                best = touch;
        });
    };
    Visitor<decltype(see)> visitor(see);
    Point low, high;
    Bounds(low, high);
    // Added to the distance from one end, the rod's own length and radius cover the cast for all
    // of its parts.
    double reach = glm::distance(other.a, other.b) + other.radius;
    double farthest = glm::distance(other.a, (low + high) / 2.0) + glm::distance(low, high) / 2;
    length = std::min(length, farthest + reach + 0.01);
    // The rod's box in the tree's own space, about the rod's middle.
    Point middle = (other.a + other.b) / 2.0;
    Point around_low = glm::min(other.a, other.b) - other.radius - middle;
    Point around_high = glm::max(other.a, other.b) + other.radius - middle;
    auto turned = to_local;
    // The box is given relative to the rod's middle, so it must be turned and scaled but not
    // shifted.
    turned[3] = glm::dvec4(0, 0, 0, 1);
    BoundsOf(turned, around_low, around_high);
    Point hair = Point(1e-4) + (around_high - around_low) * 1e-4;
    auto local = [&](Point p) { return ToBullet(Point(to_local * glm::dvec4(p, 1))); };
    shape->performConvexcast(&visitor, local(middle), local(middle + direction * length),
                             ToBullet(around_low - hair), ToBullet(around_high + hair));
    return best;
}

Point Solid::Closest(Point point) const
{
    Point low, high;
    Bounds(low, high);
    // The nearest triangle is somewhere within the box's far corner; look at the near ones first.
    double limit = glm::distance(point, glm::clamp(point, low, high)) +
                   std::max(glm::distance(low, high) / 64, 1e-4);
    // No place of the shape is farther away than this, so a search with a larger limit has seen
    // everything.
    double most = glm::length(glm::max(glm::abs(point - low), glm::abs(point - high)));
    Rod place{point, point, 0};
    for (;; limit *= 2) {
        auto gap = GapTo(place, limit);
        // A gap beyond the limit is trusted only when the limit covers the whole shape; until then
        // a nearer triangle may have been left out.
        if (gap && (gap->distance <= limit || limit > most))
            return gap->distance < 0 ? point : gap->on_other;
        // With a point that isn't finite the limit would never exceed the farthest distance, and
        // the loop wouldn't end.
        if (limit > most || !Finite(point))
            return point; // there is nothing
    }
}

double Solid::Volume(Point& center_of_mass) const
{
    center_of_mass = center;
    switch (kind) {
    case Kind::Nothing:
        return 0;
    case Kind::Box:
        return 8 * half.x * half.y * half.z;
    case Kind::Rod:
        center_of_mass = (rod.a + rod.b) / 2.0;
        // A cylinder and the two half spheres together: a radius of 0.5 and 1 between the ends
        // give pi * 0.25 * (1 + 2 / 3), about 1.31.
        return M_PI * rod.radius * rod.radius * (glm::distance(rod.a, rod.b) + rod.radius * 4 / 3);
    default:
        break;
    }
    Point low, high;
    Bounds(low, high);
    Point middle = (low + high) / 2.0, weighted(0);
    double volume = 0;
    EachTriangle(low, high, [&](const Triangle& t) {
        // Measured from the middle of the bounds, so that a shape far from the origin doesn't lose
        // its digits.
        Point a = t[0] - middle, b = t[1] - middle, c = t[2] - middle;
        // The signed volume of the tetrahedron between the triangle and the middle. Faces that
        // look the other way subtract, so in a closed mesh the space outside cancels out.
        double part = glm::dot(a, glm::cross(b, c)) / 6;
        volume += part;
        weighted += (a + b + c) * (part / 4);
    });
    center_of_mass = middle;
    // Something flat has no volume to divide by and keeps the middle of its bounds. If all faces
    // look inwards, both sums are negative and the quotient is still right.
    if (std::abs(volume) > 1e-12)
        center_of_mass += weighted / volume;
    return std::abs(volume);
}

} // namespace inner
} // namespace engine
