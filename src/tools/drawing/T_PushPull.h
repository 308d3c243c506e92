#pragma once
// Moves a face of the opened group along its normal. The desktop makes the edit; while the hand
// drags, overlays show what it will make.

#include "tools/snapping/SnappingTool.h"
#include "wire/KApplyGeometry.h"

class T_PushPull : public SnappingTool {
public:
    struct KPushPull : KBase {
        std::string cmd = "edit_push_pull";
        int id = 0;
        double distance = 0; // along the normal, in the opened group's own inches
        int copy = 0;        // 1: the face at the old place stays
    };
    enum class ERemoveOrgFace { Auto = 0, Yes = 1, No = 2 };

    // --- set in the template ---
    engine::Ref<O_Pointer> pushPull2; // on a face that can be moved
    engine::Ref<engine::Material> newBorderMat, newSummitMat;

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleCancel() override { Forget(); }
    void HandleAccept() override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

    void OnNumbersRecognized(char op, double value);

private:
    // What the press found. The model may change or go while the hand drags.
    struct SourceFace {
        std::shared_ptr<const FaceDefinition> shape; // a copy, at its place then
        int entity_id = 0;
        AffineSpace::Plane plane;
    };

    bool RemoveOriginalFace() const;
    bool KeepsNormal(const Vector3d& normal); // the opened group's placement does
    bool StartPushPull(const Selection::SelectOnFace& closest);
    NumberRecognized NumberListener();
    Vector3d Shift() const { return source.plane.normal * move_distance; }
    void DrawOverlayFaces();
    void Forget(); // faces hold on to the model

    SourceFace source;
    std::shared_ptr<const FaceDefinition> target_face; // where it will be
    double move_distance = 0;                          // along the normal
    double fixed_distance = 0;                         // typed, never negative; 0: none
    double current_distance = 0;                       // as shown
    ERemoveOrgFace remove_org_face = ERemoveOrgFace::Auto;
    bool found_adjacent_faces = false; // each outer edge bounds another face, too
    Vector3d source_point;
    IgnoreSnapsRef ignore_snaps;
    Matrix4x4d last_native_transform = Matrix4x4d::identity; // as long as the geometry is busy
    std::shared_ptr<KApplyGeometry> apply_push_pull;
};
BOOST_DESCRIBE_STRUCT(T_PushPull, (ToolBase), (pushPull2, newBorderMat, newSummitMat))
BOOST_DESCRIBE_STRUCT(T_PushPull::KPushPull, (KBase), (cmd, id, distance, copy))
