#pragma once
// A point that the person has touched: the start of a line, a place where the hand has rested. The
// next point lines up with it, along the model's axes, the edges and the normals at this point, or
// a direction that a tool imposes.
//
// In the model's coordinates. Main thread.

#include "tools/snapping/Picks.h"

// Where a tool's own points must not snap to.
class IgnoreSnaps {
public:
    explicit IgnoreSnaps(std::vector<Subspace> subspaces) : subspaces(std::move(subspaces)) {}
    static std::shared_ptr<const IgnoreSnaps> AtPoint(const Vector3d& pt);
    static std::shared_ptr<const IgnoreSnaps> AlongModelAxes(const Vector3d& pt);
    static std::shared_ptr<const IgnoreSnaps> AlongModelPlanes(const Vector3d& pt);
    static std::shared_ptr<const IgnoreSnaps> InSubspace(Subspace subspace);
    static std::shared_ptr<const IgnoreSnaps> InSubspaces(std::vector<Subspace> subspaces);

    int Count() const { return int(subspaces.size()); }
    bool Snap(const Vector3d& point) const;
    bool Snap(const Vector3d& point1, const Vector3d& point2) const; // both into the same one
    bool Snap(const AffineSubspace& subspace) const;                 // the whole of it
    template <class... What>
    static bool Snap(const std::shared_ptr<const IgnoreSnaps>& list, const What&... what)
    {
        return list && list->Snap(what...);
    }

private:
    std::vector<Subspace> subspaces;
};
using IgnoreSnapsRef = std::shared_ptr<const IgnoreSnaps>; // may be none

class InputPoint {
public:
    static constexpr double EPSILON = 1e-5;        // metres
    static constexpr double ALIGN_FRACTION = 0.04; // of the distance, so far points catch as well

    enum class Extent { Point = 0, Line = 1, Plane = 2 };
    struct Direction {
        Vector3d dir;                                      // of any length
        std::shared_ptr<const FaceGeometry> orthogonal_to; // none: not a face's normal
    };
    enum EInputPointGuide { None = 0, Regular = 1, Remote = 2, Both = 3 };

    void SetPosition(const Vector3d& position) { SetPosition(position, {}, {}, {}); }
    // No subspace: the point alone.
    void SetPosition(const Vector3d& position, Subspace position_subspace, Geometries fegeoms,
                     Picks::Pick single_selection);
    void SetPosition(const Picks::Pick& single_selection, Subspace position_subspace);
    void SetPositionWithForcedLineDirection(const Vector3d& position, const Vector3d& direction);
    void SetPositionWithForcedPlaneDirection(const Vector3d& position, const Vector3d& normal);

    const Vector3d& GetPosition() const { return position; }
    const Subspace& GetPositionSubspace() const { return position_subspace; }
    const Picks::Pick& single_selection() const { return selected; }
    bool HasForcedPlaneDirection() const { return extent == Extent::Plane; }
    bool HasForcedLineDirection() const { return extent == Extent::Line; }
    bool HasForcedLineDirection(Vector3d& direction) const
    {
        direction = forced_direction;
        return HasForcedLineDirection();
    }

    // While the geometry is busy, its edges and faces give none.
    std::vector<Direction> GetLineDirections() const;
    std::vector<Direction> GetPlaneDirections() const;

    // Narrows the subspace in which a new point may lie to what lines up with this one and passes
    // close to `v`. `v_origin`: where the stroke began; without it nothing aligns remotely.
    EInputPointGuide AddAlignment(const Vector3d& v, Subspace& aasubspace,
                                  const IgnoreSnapsRef& ignore_snaps,
                                  const std::optional<Vector3d>& v_origin = {}) const;
    // Parallel or at right angles to the edge or face of this point.
    EInputPointGuide TryRemoteAlign(const Vector3d& v, const std::optional<Vector3d>& v_origin,
                                    Subspace& aasubspace) const;
    static EInputPointGuide TryRemoteAlign(const Vector3d& dir, const Vector3d& v,
                                           const Vector3d& v_origin, Subspace& aasubspace);
    void OverlayRemoteSingleSelection(const Vector3d& v_origin,
                                      const Vector3d& final_position) const;
    // The pick stands where a tool doesn't want it, and only because of this point.
    bool RemoveAlignment(const Picks::Select& closest, const IgnoreSnapsRef& ignore_snaps) const;

    // Points that mean the same become one, which knows what both knew.
    bool ContainsInputPoint(const InputPoint& other) const;
    void MergeWithNewer(const InputPoint& other);
    void MergeWithOlder(const InputPoint& other);

private:
    bool AlignWithLine(const Vector3d& v, Subspace& aasubspace,
                       const IgnoreSnapsRef& ignore_snaps) const;
    bool AlignWithPlane(const Vector3d& v, Subspace& aasubspace,
                        const IgnoreSnapsRef& ignore_snaps) const;

    Vector3d position;
    Subspace position_subspace; // what the point stands for: itself, or an edge's line
    Geometries fegeoms;
    Picks::Pick selected; // what was touched
    Vector3d forced_direction;
    Extent extent = Extent::Point;
};
using InputPointRef = std::shared_ptr<InputPoint>; // may be none
