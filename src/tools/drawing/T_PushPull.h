#pragma once
// Moves a face of the opened group along its normal. The desktop makes the edit; while the hand
// drags, overlays show what it will make.

#include "tools/snapping/SnappingTool.h"

class T_PushPull : public SnappingTool {
public:
    enum class ERemoveOrgFace { Auto = 0, Yes = 1, No = 2 };

    // ── Set in the template ──
    engine::Ref<O_Pointer> pushPull2; // on a face that can be moved
    engine::Ref<engine::Material> newBorderMat, newSummitMat;

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    struct Push {
        // A copy of the face at its place then: the model may change or go while the hand drags.
        std::shared_ptr<const FaceDefinition> face;
        int entity_id = 0;
        bool has_neighbours = false; // each outer edge bounds another face, too
        Vector3d from;               // where the hand took it
        double distance = 0;         // along the normal
        TypedLength length;          // never negative
        const AffineSpace::Plane& Plane() const { return face->plane; }
        Vector3d Shift() const { return face->plane.normal * distance; }
    };

    // The opened group's placement does: what is a normal here is one in the group, too.
    bool KeepsNormal(const Vector3d& normal);
    static std::optional<Push> Take(const Selection::SelectOnFace& closest);
    double FindDistance(const Vector3d& point, const AffineSubspace& point_lies_in) const;
    bool RemoveOriginalFace() const;
    void DrawNewFaces() const;

    PerUse<Push> push{*this};
    ERemoveOrgFace remove_org_face = ERemoveOrgFace::Auto;
    Matrix4x4d last_native_inverse = Matrix4x4d::identity; // as long as the geometry is busy
};
BOOST_DESCRIBE_STRUCT(T_PushPull, (ToolBase), (pushPull2, newBorderMat, newSummitMat))
