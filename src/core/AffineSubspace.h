#pragma once
// Where a hand's point may go once axes are locked and faces or guides snapped to: all of space, a
// plane, a line or a point. Subspaces never change once they are made, so any thread may use them.

#include <memory>
#include <optional>
#include <span>
#include <stdexcept>
#include <string_view>
#include <vector>

#include "core/Matrix4x4d.h"

class AffineSubspace;
using Subspace = std::shared_ptr<const AffineSubspace>;

class Line;
namespace AffineSpace {
class Plane;
}

struct EmptyIntersection : std::exception {
    const char* what() const noexcept override { return "the subspaces don't meet"; }
};

class AffineSubspace {
public:
    static constexpr double EPSILON = 1e-5; // metres

    virtual ~AffineSubspace() = default;
    virtual int Dimension() const = 0;
    virtual std::string_view KindName() const = 0; // "plane"
    const AffineSpace::Plane* IfPlane() const;     // null for anything else
    const Line* IfLine() const;                    // likewise
    // What people see: "Z axis" for the vertical, since the desktop's Z points up.
    virtual std::string_view AxisOrPlaneName() const { return KindName(); }

    virtual Vector3d ProjectPointInside(const Vector3d& p) const = 0;
    virtual double AbsoluteDistanceToPoint(const Vector3d& p) const;
    virtual Subspace UnionPoint(const Vector3d& p) const = 0; // the smallest that holds both
    virtual Subspace Transform(const Matrix4x4d& m) const = 0;
    // Its point at that distance from the centre, on the side of `point`, which
    // should lie in it; none when there is none.
    virtual std::optional<Vector3d> AdjustAtDistance(const Vector3d& center, const Vector3d& point,
                                                     double distance) const = 0;
    virtual Subspace Orthogonal(const Vector3d& from_point) const = 0;
    virtual Subspace TranslatedToOrigin() const = 0;
    // Some plane that holds it; std::logic_error for all of space.
    virtual AffineSpace::Plane GrowRandomlyToPlane() const = 0;

    // What both have in common. Nothing: Intersect throws EmptyIntersection, which is far too slow
    // for searches; TryIntersect returns false and leaves subspace1 as it was.
    Subspace Intersect(const AffineSubspace& other) const;
    static bool TryIntersect(Subspace& subspace1, const AffineSubspace& subspace2);
    bool Contains(const AffineSubspace& smaller_subspace) const;
    bool Contains(const Vector3d& point) const { return AbsoluteDistanceToPoint(point) < EPSILON; }
    bool SameAs(const AffineSubspace& subspace) const;

    static Subspace UnionOfPoints(std::span<const Vector3d> points); // none for no points
    static Subspace UnionOfPoints(const Vector3d& p1, const Vector3d& p2);
    Subspace ProjectSubspaceInside(const AffineSubspace& org_space) const;

    // A shared copy, to keep.
    virtual Subspace Shared() const = 0;

protected:
    AffineSubspace() = default;
    AffineSubspace(const AffineSubspace&) = default;
    AffineSubspace& operator=(const AffineSubspace&) = default;

private:
    friend class WholeSpace;
    friend class AffineSpace::Plane;
    friend class Line;
    friend class SinglePoint;
    // None when they don't meet. The one of lower dimension is always asked about the other.
    virtual Subspace Meet(const AffineSubspace& other) const = 0;
};

class WholeSpace final : public AffineSubspace {
public:
    static const std::shared_ptr<const WholeSpace>& singleton();

    int Dimension() const override { return 3; }
    std::string_view KindName() const override { return "whole space"; }
    Vector3d ProjectPointInside(const Vector3d& p) const override { return p; }
    double AbsoluteDistanceToPoint(const Vector3d&) const override { return 0; }
    Subspace UnionPoint(const Vector3d& p) const override;
    Subspace Transform(const Matrix4x4d& m) const override;
    std::optional<Vector3d> AdjustAtDistance(const Vector3d& center, const Vector3d& point,
                                             double distance) const override;
    Subspace Orthogonal(const Vector3d& from_point) const override;
    Subspace TranslatedToOrigin() const override;
    AffineSpace::Plane GrowRandomlyToPlane() const override;
    Subspace Shared() const override;

private:
    Subspace Meet(const AffineSubspace& other) const override;
};

namespace AffineSpace {

// All p with normal · p + distance = 0.
class Plane final : public AffineSubspace {
public:
    Vector3d normal{0, 1, 0}; // unit length
    double distance = 0;

    Plane() = default; // horizontal, through the origin
    Plane(const Vector3d& normal, double distance) : normal(normal), distance(distance) {}
    static Plane FromPointAndNormal(const Vector3d& from_point, const Vector3d& normal);
    static Plane horizontal() { return {}; }

    double SignedDistanceToPoint(const Vector3d& p) const
    {
        return Vector3d::Dot(normal, p) + distance;
    }
    Plane Reverse() const { return {-normal, -distance}; }
    // The part of a closed outline on the side where the signed distance isn't negative.
    std::vector<Vector3d> BoundaryInHalfSpace(std::span<const Vector3d> boundary) const;

    int Dimension() const override { return 2; }
    std::string_view KindName() const override { return "plane"; }
    std::string_view AxisOrPlaneName() const override;
    Vector3d ProjectPointInside(const Vector3d& p) const override;
    double AbsoluteDistanceToPoint(const Vector3d& p) const override;
    Subspace UnionPoint(const Vector3d& p) const override;
    Subspace Transform(const Matrix4x4d& m) const override;
    std::optional<Vector3d> AdjustAtDistance(const Vector3d& center, const Vector3d& point,
                                             double distance) const override;
    Subspace Orthogonal(const Vector3d& from_point) const override;
    Subspace TranslatedToOrigin() const override;
    Plane GrowRandomlyToPlane() const override { return *this; }
    Subspace Shared() const override;

private:
    Subspace Meet(const AffineSubspace& other) const override;
};

} // namespace AffineSpace

class Line final : public AffineSubspace {
public:
    Vector3d from_point;
    Vector3d axis{0, 1, 0}; // unit length

    Line(const Vector3d& from_point, const Vector3d& axis) : from_point(from_point), axis(axis) {}

    // How far along this line the other one comes nearest; not finite for parallel lines.
    double PointAlongLineClosestTo(const Line& line2) const;

    int Dimension() const override { return 1; }
    std::string_view KindName() const override { return "line"; }
    std::string_view AxisOrPlaneName() const override;
    Vector3d ProjectPointInside(const Vector3d& p) const override;
    Subspace UnionPoint(const Vector3d& p) const override;
    Subspace Transform(const Matrix4x4d& m) const override;
    std::optional<Vector3d> AdjustAtDistance(const Vector3d& center, const Vector3d& point,
                                             double distance) const override;
    Subspace Orthogonal(const Vector3d& from_point) const override;
    Subspace TranslatedToOrigin() const override;
    AffineSpace::Plane GrowRandomlyToPlane() const override;
    Subspace Shared() const override;

private:
    Subspace Meet(const AffineSubspace& other) const override;
};

class SinglePoint final : public AffineSubspace {
public:
    Vector3d position;

    explicit SinglePoint(const Vector3d& position) : position(position) {}

    int Dimension() const override { return 0; }
    std::string_view KindName() const override { return "point"; }
    Vector3d ProjectPointInside(const Vector3d&) const override { return position; }
    Subspace UnionPoint(const Vector3d& p) const override;
    Subspace Transform(const Matrix4x4d& m) const override;
    std::optional<Vector3d> AdjustAtDistance(const Vector3d& center, const Vector3d& point,
                                             double distance) const override;
    Subspace Orthogonal(const Vector3d& from_point) const override;
    Subspace TranslatedToOrigin() const override;
    AffineSpace::Plane GrowRandomlyToPlane() const override;
    Subspace Shared() const override;

private:
    Subspace Meet(const AffineSubspace& other) const override;
};
