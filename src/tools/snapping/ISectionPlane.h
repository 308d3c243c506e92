#pragma once
// The section plane, as far as snapping asks for it. The room of its tool implements and offers
// this (core/Offered.h); without it nothing is cut away. Main thread.

#include "tools/snapping/Picks.h"

class ISectionPlane {
public:
    virtual ~ISectionPlane() = default;
    virtual std::optional<AffineSpace::Plane> TryGetSectionPlane() const = 0;
    virtual Picks::Pick FindSectionPlaneIfClose(const Vector3d& position) const = 0; // or none
    virtual void UpdateCutPlaneEffect(bool flag) = 0;

    // Whether the point may be picked. A point that is cut away may move onto the plane instead.
    virtual bool ConfirmPickVertex(const Vector3d& point) const = 0;
    virtual bool ConfirmPickEdge(const Vector3d& p1, const Vector3d& p2, double& fraction,
                                 bool& exact_fraction) const = 0;
    virtual bool ConfirmPickFace(const FaceGeometry& face, Vector3d& point) const = 0;
    enum class Confirmed { No, Yes, Moved };
    virtual Confirmed ConfirmPickSubspace(Vector3d& point, const AffineSubspace& in) const = 0;
};
