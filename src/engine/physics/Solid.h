#pragma once
// Shapes in the world, and exact distances between them in double precision. What is cast or asked
// about is always a segment with a radius: a sphere is one without length.

#include <array>
#include <memory>
#include <optional>

#include <BulletCollision/CollisionShapes/btBvhTriangleMeshShape.h>
#include <BulletCollision/CollisionShapes/btTriangleIndexVertexArray.h>
#include <glm/glm.hpp>

#include "engine/physics/Physics.h"

namespace engine {

struct CollisionTree::Data {
    std::shared_ptr<const std::vector<Vector3>> points;
    std::shared_ptr<const std::vector<uint32_t>> triangles;
    btTriangleIndexVertexArray lists;
    std::unique_ptr<btBvhTriangleMeshShape> shape; // none without triangles
};

namespace inner {

using Point = glm::dvec3;
using Triangle = std::array<Point, 3>;

inline btVector3 ToBullet(Point p)
{
    return {static_cast<float>(p.x), static_cast<float>(p.y), static_cast<float>(p.z)};
}
inline Point FromBullet(const btVector3& p)
{
    return {p.x(), p.y(), p.z()};
}

struct Rod { // a segment with a radius
    Point a, b;
    double radius = 0;
    Rod Moved(Point way) const { return {a + way, b + way, radius}; }
};
struct Gap {             // between the axis of a rod and something
    double distance = 0; // negative: they cut each other, or the one lies in the other
    Point on_rod{0}, on_other{0};
};
struct Touch {
    double way = 0; // that was travelled
    Point point{0}, normal{0};
};

// The hull of some points as a tree whose triangles show outwards.
std::shared_ptr<const CollisionTree> BuildHull(const std::vector<Vector3>& points);

using Within = std::optional<HalfSpace>; // none: everywhere

struct Solid {
    enum class Kind { Nothing, Box, Rod, Mesh, Hull } kind = Kind::Nothing;
    // Box
    Point center{0}, half{0};
    glm::dmat3 axes{1};
    // Rod: a sphere or a capsule
    Rod rod;
    // Mesh, Hull
    std::shared_ptr<const CollisionTree> tree;
    glm::dmat4 to_world{1}, to_local{1};

    void Bounds(Point& low, Point& high) const;
    // Distances above the limit may come back as none.
    std::optional<Gap> GapTo(const Rod& rod, double limit, const Within& within = {}) const;
    bool Overlaps(const Rod& rod, const Within& within = {}) const;
    // None when they overlap at the start.
    std::optional<Touch> Hit(Point origin, Point direction, double length) const;
    std::optional<Touch> Hit(const Rod& rod, Point direction, double length,
                             const Within& within = {}) const;
    Point Closest(Point point) const;
    double Volume(Point& center_of_mass) const;

private:
    bool Contains(Point point) const;
    std::array<Triangle, 12> Faces() const; // of a box
    // Those that may lie in this box of the world.
    template <class F>
    void EachTriangle(Point low, Point high, F&& see) const;
};

} // namespace inner
} // namespace engine
