#pragma once
// Boxes that are turned or skewed, since groups are placed by any matrix; and a builder for boxes
// along the axes. Single precision.

#include <array>
#include <functional>

#include "core/Matrix4x4d.h"

// All center + a dx + b dy + c dz with a, b and c in [-1, 1].
struct NotAlignedBounds {
    engine::Vector3 center, dx, dy, dz;

    struct Range {
        float min, max;
    };

    NotAlignedBounds() = default;
    NotAlignedBounds(engine::Vector3 center, engine::Vector3 dx, engine::Vector3 dy,
                     engine::Vector3 dz)
        : center(center), dx(dx), dy(dy), dz(dz)
    {
    }
    NotAlignedBounds(const engine::Bounds& bounds, const engine::Matrix4x4& matrix);
    // Every face moves out by `expand` metres.
    NotAlignedBounds(const engine::Bounds& bounds, const Matrix4x4d& matrix, double expand = 0);
    NotAlignedBounds(const NotAlignedBounds& nabounds, engine::Vector3 translation);
    NotAlignedBounds(const NotAlignedBounds& nabounds, const engine::Matrix4x4& transform_matrix);

    engine::Bounds AlignedBounds() const;   // the smallest that holds it
    engine::Vector3 GetAxis(int num) const; // dx, dy, dz; std::invalid_argument for other numbers
    // Unit directions of the three half-axes, at right angles to each other, for flat and empty
    // boxes too.
    std::array<engine::Vector3, 3> ComputeOrthonormalBasis() const;
    // The squared distance to the nearest of the twelve edges.
    float Distance2ToFrame(engine::Vector3 point, engine::Vector3& closest_point) const;

    // Limits count as inside.
    bool Contains(engine::Vector3 point) const;
    bool Contains(const engine::Bounds& bounds) const;
    bool Contains(const NotAlignedBounds& other) const;
    // Answers like Contains, for many points.
    using ContainsPointChecker = std::function<bool(engine::Vector3)>;
    ContainsPointChecker GetContainsPointChecker() const;

    // May say yes for skewed boxes that nearly touch.
    bool Intersects(const engine::Bounds& bounds) const;
    bool Intersects(const NotAlignedBounds& other) const;

    Range ProjectedRange(engine::Vector3 axis) const;
    static Range ProjectedRangeOfAABox(const engine::Bounds& bounds, engine::Vector3 axis);
    static bool RangesSeparated(Range range1, Range range2); // false when they touch
    bool SeparatedAlongAxis(const engine::Bounds& bounds, engine::Vector3 axis) const;
    bool SeparatedAlongAxis(const NotAlignedBounds& other, engine::Vector3 axis) const;

private:
    struct Slab; // the space between two opposite faces
    std::array<Slab, 3> Slabs() const;
    std::array<engine::Vector3, 3> Directions() const;
};

// Grows a box from points and boxes.
class BoundsBuilder {
public:
    void Add(engine::Vector3 point);
    void Add(const engine::Bounds& bounds); // one without size is ignored
    void Add(const BoundsBuilder& builder);
    void Add(const NotAlignedBounds& nabounds);
    bool NonEmpty() const { return _has_value; }
    engine::Bounds GetBounds() const
    {
        return _bounds;
    } // no size, at the origin, while it is empty
    // So that the height y lies inside.
    engine::Bounds GetBoundsIncludingY(float y) const;

private:
    bool _has_value = false;
    engine::Bounds _bounds;
};
