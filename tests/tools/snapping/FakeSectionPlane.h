/*
 * Holds an optional plane and answers a tool's questions about it from fixed rules, so a test
 * needs no real cut. A pick made here copies the plane and shares one Moves record with the fake,
 * so a test reads from the fake what a tool did to the pick. The constructor offers the object as
 * an ISectionPlane and the destructor takes it back.
 */
#pragma once
// A section plane that cuts nothing away, and notes what tools do to it.

#include "core/Offered.h"
#include "tools/snapping/ISectionPlane.h"

struct FakeSectionPlane : ISectionPlane {
    struct Moves {
        Matrix4x4d placed = Matrix4x4d::identity;
        int accepted = 0, cancelled = 0;
    };
    struct Picked : SectionPlanePick {
        // A copy, so a pick already made keeps working after EraseSectionPlane has reset the
        // fake's own plane.
        const AffineSpace::Plane plane;
        const std::shared_ptr<Moves> moves;
        Vector3d position;

        Picked(const AffineSpace::Plane& plane, std::shared_ptr<Moves> moves)
            : plane(plane), moves(std::move(moves))
        {
        }
        void MoveHandleDrag(const Vector3d& delta) override
        {
            // Replaces the last placement and does not add to it: drags by 1 and then by 2 leave a
            // translation by 2, not 3.
            moves->placed = Matrix4x4d::GetTranslationMatrix(delta);
        }
        void MoveHandleDrag(const Matrix4x4d& transform) override { moves->placed = transform; }
        void MoveHandleAccept() override { ++moves->accepted; }
        void MoveHandleCancel() override { ++moves->cancelled; }
        Vector3d GetPoint() const override { return position; }
        Subspace GetSubspace() const override { return plane.Shared(); }
        void Adjust(const Vector3d& to) override { position = plane.ProjectPointInside(to); }
        std::string _GetText(const std::string& prefix) const override
        {
            return prefix + "section plane";
        }
    };
    std::optional<AffineSpace::Plane> plane;
    const std::shared_ptr<Moves> moves = std::make_shared<Moves>();

    explicit FakeSectionPlane(const AffineSpace::Plane& plane) : plane(plane)
    {
        Offer<ISectionPlane>(this);
    }
    ~FakeSectionPlane() override { TakeBack<ISectionPlane>(this); }
    std::optional<AffineSpace::Plane> TryGetSectionPlane() const override { return plane; }
    Picks::Pick FindSectionPlaneIfClose(const Vector3d& position) const override
    {
        // A distance of exactly 0.01 still counts as close.
        if (!plane || plane->AbsoluteDistanceToPoint(position) > 0.01)
            return nullptr;
        auto picked = std::make_shared<Picked>(*plane, moves);
        // Puts the point into the plane before the pick is handed out, since GetPoint returns
        // position as it is.
        picked->Adjust(position);
        return picked;
    }
    Picks::Pick SelectSectionPlane(const Vector3d& position) override
    {
        // The projected point lies in the plane, so the check for closeness passes from however
        // far away.
        return FindSectionPlaneIfClose(plane->ProjectPointInside(position));
    }
    void OverlaySectionPlane() override {}
    void EraseSectionPlane() override { plane.reset(); }
    bool SetSharedSectionPlane(const std::vector<double>&) override { return false; }
    void UpdateCutPlaneEffect(bool) override {}
    bool ConfirmPickVertex(const Vector3d&) const override { return true; }
    bool ConfirmPickEdge(const Vector3d&, const Vector3d&, double&, bool&) const override
    {
        return true;
    }
    bool ConfirmPickFace(const FaceGeometry&, Vector3d&) const override { return true; }
    Confirmed ConfirmPickSubspace(Vector3d&, const AffineSubspace&) const override
    {
        return Confirmed::Yes;
    }
};
