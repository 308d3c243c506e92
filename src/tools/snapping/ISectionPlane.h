#pragma once
// The section plane, for snapping, which leaves out what it cuts away, and for tools that pick and
// move it. The room of its tool implements and offers this (core/Offered.h); without it nothing is
// cut away. Main thread.

#include "tools/snapping/Picks.h"

// The plane as a hand has picked it. Tools that move things move it, too.
class SectionPlanePick : public Picks::Select {
public:
    // In each frame of the drag: moved by so much, or turned, since the press.
    virtual void MoveHandleDrag(const Vector3d& delta) = 0;
    virtual void MoveHandleDrag(const Matrix4x4d& transform) = 0;
    virtual void MoveHandleAccept() = 0;
    virtual void MoveHandleCancel() = 0; // it goes back
};

class ISectionPlane {
public:
    virtual ~ISectionPlane() = default;
    virtual std::optional<AffineSpace::Plane> TryGetSectionPlane() const = 0;
    virtual Picks::Pick FindSectionPlaneIfClose(const Vector3d& position) const = 0; // or none
    virtual Picks::Pick
    SelectSectionPlane(const Vector3d& position) = 0; // both: a SectionPlanePick
    virtual void OverlaySectionPlane() = 0; // its marker, unless a tool drew it in this frame
    virtual void EraseSectionPlane() = 0;
    // As others have moved it. True: ask again in the next frame.
    virtual bool SetSharedSectionPlane(const std::vector<double>& values) = 0;
    virtual void UpdateCutPlaneEffect(bool flag) = 0;

    // Whether the point may be picked. A point that is cut away may move onto the plane instead.
    virtual bool ConfirmPickVertex(const Vector3d& point) const = 0;
    virtual bool ConfirmPickEdge(const Vector3d& p1, const Vector3d& p2, double& fraction,
                                 bool& exact_fraction) const = 0;
    virtual bool ConfirmPickFace(const FaceGeometry& face, Vector3d& point) const = 0;
    enum class Confirmed { No, Yes, Moved };
    virtual Confirmed ConfirmPickSubspace(Vector3d& point, const AffineSubspace& in) const = 0;
};
