#pragma once
// The one plane that cuts the model open. What lies on its back side isn't drawn, and can't be
// picked. The tool, other tools that move things, and other people of a session place it; all of
// them do so here. Positions are in the model. Main thread.

#include "tools/snapping/ISectionPlane.h"

struct CutPlaneParameters {
    bool cutplane_enabled = false;                 // there is a plane
    Vector3d center;                               // where its marker stands
    Vector3d normal;                               // towards what stays; unit length
    engine::Quaternion rotation{1, 0, 0, 0};       // of the marker, whose Z is the normal
    std::optional<AffineSpace::Plane> fixed_plane; // none while a hand places or moves it

    CutPlaneParameters() = default;
    CutPlaneParameters(const Vector3d& center, const Vector3d& normal, engine::Quaternion rotation)
        : cutplane_enabled(true), center(center), normal(normal), rotation(rotation)
    {
    }
    bool PlaneFixed() const { return fixed_plane.has_value(); }
    void FixPlaneNow() { fixed_plane = AffineSpace::Plane::FromPointAndNormal(center, normal); }
};

class SectionPlane final : public ISectionPlane {
public:
    enum class ShadowMode { Off = 0, On = 1, Half = 2 }; // of what is cut away

    static SectionPlane& Current();
    SectionPlane();
    ~SectionPlane() override;

    struct Markers { // from the tool's template
        engine::Ref<O_Pointer> moving, fixed, selected;
    } markers;

    void Display(const CutPlaneParameters& changed); // by a hand of this headset: not fixed yet
    void FixAndSend();
    void Restore(const CutPlaneParameters& before); // fixed again; nobody else knew
    void DisplayCutPlaneCurrentlyModified(); // for the next frames others' planes have to wait
    void OverlaySectionPlanePointer(engine::Ref<O_Pointer> marker); // if there is a plane

    ShadowMode GetShadowMode();
    void SetShadowMode(int value); // also writes the preference

    // ── ISectionPlane ──
    std::optional<AffineSpace::Plane> TryGetSectionPlane() const override;
    Picks::Pick FindSectionPlaneIfClose(const Vector3d& position) const override;
    Picks::Pick SelectSectionPlane(const Vector3d& position) override;
    void OverlaySectionPlane() override;
    void EraseSectionPlane() override;
    bool SetSharedSectionPlane(const std::vector<double>& values) override;
    void UpdateCutPlaneEffect(bool update_shadows) override;
    bool ConfirmPickVertex(const Vector3d& point) const override;
    bool ConfirmPickEdge(const Vector3d& p1, const Vector3d& p2, double& fraction,
                         bool& exact_fraction) const override;
    bool ConfirmPickFace(const FaceGeometry& face, Vector3d& point) const override;
    Confirmed ConfirmPickSubspace(Vector3d& point, const AffineSubspace& in) const override;

private:
    void SendCutPlaneToOtherPlayers() const;
    bool MoveOntoCut(Vector3d& point, const AffineSubspace& in) const;

    CutPlaneParameters display_cutplane;
    std::optional<int> display_cutplane_lock; // frame of the last change by this headset
    int marker_frame = -1;                    // in which a marker was drawn last
    bool is_cutting = false;                  // as the shaders know it
    std::optional<ShadowMode> shadow_mode;    // none: not read yet
    uint64_t model_begins = 0;
};

// The plane under a hand.
class SelectSectionPlane final : public SectionPlanePick {
public:
    SelectSectionPlane(const CutPlaneParameters& plane, const Vector3d& position);

    Vector3d GetPoint() const override { return position; }
    std::string _GetText(const std::string& prefix) const override
    {
        return prefix + "section plane";
    }
    Subspace GetSubspace() const override { return param.fixed_plane->Shared(); }
    void Adjust(const Vector3d& target) override
    {
        position = param.fixed_plane->ProjectPointInside(target);
    }
    void Flash(engine::Color) override;

    void MoveHandleDrag(const Vector3d& delta) override;
    void MoveHandleDrag(const Matrix4x4d& transform) override;
    void MoveHandleAccept() override;
    void MoveHandleCancel() override;

private:
    void Moving(const CutPlaneParameters& new_param);

    Vector3d position;
    CutPlaneParameters param; // as it was picked; fixed
    bool moving = false;
};
