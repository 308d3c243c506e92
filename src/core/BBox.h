#pragma once
// Single-precision boxes along the axes, the currency of the spatial index, with what grows them
// point by point. Metres, in whatever frame the caller's index uses.

#include <algorithm>
#include <limits>
#include <span>
#include <string>

#include "engine/scene/Value.h"

struct PointFamily;

struct BBox {
    engine::Vector3 min, max; // min <= max on every axis; nobody checks

    BBox() = default;
    BBox(engine::Vector3 min, engine::Vector3 max) : min(min), max(max) {}
    explicit BBox(const engine::Bounds& bounds) : min(bounds.Min()), max(bounds.Max()) {}
    explicit operator engine::Bounds() const { return engine::Bounds::FromMinMax(min, max); }

    // Limits count as inside.
    bool Contains(engine::Vector3 pt) const { return Contains(BBox(pt, pt)); }
    bool Contains(const BBox& other) const
    {
        return min.x <= other.min.x && min.y <= other.min.y && min.z <= other.min.z &&
               other.max.x <= max.x && other.max.y <= max.y && other.max.z <= max.z;
    }
    bool Touches(const BBox& other) const
    {
        return min.x <= other.max.x && min.y <= other.max.y && min.z <= other.max.z &&
               other.min.x <= max.x && other.min.y <= max.y && other.min.z <= max.z;
    }
    // Whether it holds every point of the family, within the family's tolerance.
    inline bool TouchesAll(const PointFamily& pc) const;

    static BBox Union(const BBox& b1, const BBox& b2)
    {
        return {glm::min(b1.min, b2.min), glm::max(b1.max, b2.max)};
    }
    static BBox Union(engine::Vector3 p1, engine::Vector3 p2)
    {
        return {glm::min(p1, p2), glm::max(p1, p2)};
    }
    static engine::Vector3 SizeOfUnion(const BBox& b1, const BBox& b2)
    {
        return glm::max(b1.max, b2.max) - glm::min(b1.min, b2.min);
    }

    void Inflate(engine::Vector3 inflate) { min -= inflate, max += inflate; }
    // The box shrunk by delta on every side; an axis that is too short collapses to its middle.
    BBox Shrink(float delta) const;
    // The box grown by extra on every side and stretched along a movement.
    BBox WithMovementIncluded(engine::Vector3 step, float extra) const;

    // Squared distances; 0 inside and where boxes touch.
    float SqrDistance(engine::Vector3 pt) const { return SqrLength(glm::max(min - pt, pt - max)); }
    float SqrDistance(const BBox& other) const
    {
        return SqrLength(glm::max(min - other.max, other.min - max));
    }
    engine::Vector3 Clamp(engine::Vector3 v) const { return glm::min(glm::max(v, min), max); }
    engine::Vector3 Center() const { return (min + max) / 2.0f; }

    std::string ToString() const; // "<BVH.BBox (0.00, 0.00, 0.00) (1.00, 1.00, 1.00)>"

    bool operator==(const BBox&) const = default;

private:
    static float SqrLength(engine::Vector3 gap)
    {
        gap = glm::max(gap, engine::Vector3(0));
        return glm::dot(gap, gap);
    }
};

// Grows a box from points and boxes.
class BBoxBuilder {
public:
    bool IsEmpty() const { return !any; }
    void Add(engine::Vector3 pt) { Add(BBox(pt, pt)); }
    void Add(const BBox& bbox)
    {
        box = any ? BBox::Union(box, bbox) : bbox;
        any = true;
    }
    void Add(const BBoxBuilder& other)
    {
        if (other.any)
            Add(other.box);
    }
    // All zero while it is empty.
    BBox GetBBox() const { return box; }
    BBox GetBBox(engine::Vector3 inflate) const { return {box.min - inflate, box.max + inflate}; }

private:
    bool any = false;
    BBox box;
};

// A few points, reduced to what it takes to ask whether a box holds them all within epsilon.
struct PointFamily {
    engine::Vector3 min_plus_epsilon{std::numeric_limits<float>::infinity()};
    engine::Vector3 max_minus_epsilon{-std::numeric_limits<float>::infinity()};

    PointFamily(engine::Vector3 p, float epsilon) : PointFamily(p, p, epsilon) {}
    PointFamily(engine::Vector3 p1, engine::Vector3 p2, float epsilon)
        : min_plus_epsilon(glm::min(p1, p2) + epsilon),
          max_minus_epsilon(glm::max(p1, p2) - epsilon)
    {
    }
    // Every box holds all of no points.
    PointFamily(std::span<const engine::Vector3> p_list, float epsilon)
    {
        for (engine::Vector3 p : p_list) {
            min_plus_epsilon = glm::min(min_plus_epsilon, p);
            max_minus_epsilon = glm::max(max_minus_epsilon, p);
        }
        min_plus_epsilon += epsilon;
        max_minus_epsilon -= epsilon;
    }
};

bool BBox::TouchesAll(const PointFamily& pc) const
{
    return glm::all(glm::lessThanEqual(min, pc.min_plus_epsilon)) &&
           glm::all(glm::lessThanEqual(pc.max_minus_epsilon, max));
}
