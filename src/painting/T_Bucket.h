#pragma once
// The paint bucket. Its tip takes the material of the face that it touches; its laser paints what
// it points at, and whatever it meets until the trigger is released. The material in it is the one
// that the table of materials calls selected.
//
// It also holds the records that close all edits of materials, and brings the quick palette and the
// button of the materials panel into the toolbox (QuickPalette.cpp).

#include "painting/PaintStroke.h"
#include "painting/T_EditUV.h"
#include "render/SourceUV.h"
#include "tools/snapping/LaserFinder.h"
#include "tools/snapping/SnappingTool.h"

class T_Bucket : public SnappingTool {
public:
    using Mat = engine::Ref<engine::Material>;

    // ── Set in the template. "Noop": it has the bucket's material already ──
    Mat copyMat, copyMatNoop;                           // over a face that the tip touches
    Mat changeMat, changeMatNoop, changeMatDigSubgroup; // over what the laser would paint
    Mat applyMat, noopApplyMat, cantApplyMat;           // the laser itself
    Mat takeSphereMat, betweenSpheresMat;               // the laser on the materials panel
    Mat paintingFaceMat, paintingGroupMat;              // what a stroke has met; their alpha counts
    engine::Ref<O_Pointer> paintBucketWithArrow;        // at a face that the tip touches
    engine::Ref<T_EditUV> editUVTool;                   // moves textures; made when first used
    engine::Ref<engine::SceneObject> paintBucketEmptyPrefab; // stands for the undo step
    // Of the quick palette:
    Mat tiledCheckerboard, selectedOutlineMaterial, currentOutlineMaterial;
    Mat defaultMatForPointer, genericMatForPointerOpaque, genericMatForPointerTransparent;
    engine::Ref<GrayTool> tableauMaterialsPrefab; // opens the materials panel

    // ── What the driver calls ──
    void InitializeTool() override;
    void OnDestroyed() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    bool AlwaysStopAfterTriggerRelease() override { return true; }
    void HandleAccept() override;
    void HandleClickToolBoxButton() override { LaserFinder::ClearCache(); }
    void PrepareMenuOptions(const AddGrayedToolDelegate& add_tool) override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

    // ── For the rest of the room ──
    // The material of an image is never taken. `source_uv`: how its texture lay where it was taken.
    static void ActionTakeMaterial(const std::shared_ptr<SourceMaterial>& material,
                                   std::shared_ptr<Materials::SourceUV> source_uv = {});
    static void ForgetPicture();               // until the next update
    static void UpdateMaterialInPaintBucket(); // shows the selected one in the bucket
    // The face that was picked, also inside a group; or none.
    static std::shared_ptr<Selection::SelectOnFace> FaceIn(const Pick& pick);
    static bool GetWholeGroupsOption();
    static void SetWholeGroupsOption(bool on); // off: faces inside groups
    static bool GetContiguousOption();
    static void SetContiguousOption(bool on);

private:
    // One side of a face, in its place.
    struct FaceSide {
        std::shared_ptr<FaceDefinition> face; // none: the hand is at no face
        std::shared_ptr<GroupGeometry> group;
        bool in_opened_group = false, on_front = true;

        std::shared_ptr<SourceMaterial> OwnMaterial() const;
        std::shared_ptr<SourceMaterial> VisibleMaterial() const; // maybe that of its group
        std::shared_ptr<Materials::SourceUV> SourceUV() const;   // none: its texture stays behind
        std::vector<std::shared_ptr<GroupGeometry>> Places() const;
    };
    struct Aim {         // of the laser, in one frame
        engine::Ray ray; // in the model
        float length = 0;
        Mat line, highlight;
        std::string hint;
        Pick target; // none: there is nothing to paint
        bool on_front = true, inside_groups = false;
    };

    // A press waits for the geometry thread, a frame doesn't.
    static Geometry::ReadHandle Access(const Controller& ctrl);
    static engine::Vector3 FrontNormal(const Pick& pick); // in the model; zero: it is no face
    static FaceSide SideOf(const Controller& ctrl, const Pick& pick);
    void HoverTouching(Controller& ctrl, const Pick& closest);
    bool HoverFromAfar(Controller& ctrl);

    // ── The laser (BucketLaser.cpp) ──
    static Pick PresetTarget(); // what the selection says: one face or group, or its edges
    static bool OnFront(const Controller& ctrl, const Pick& pick); // as the hand points at it
    Aim AimLaser(Controller& ctrl, const Pick& preset, bool in_stroke) const;
    void AimAt(Aim& aim, const Pick& hit, bool is_preset, bool in_stroke) const;
    bool AimIsLocked(Aim& aim, const Selection::SelectGroup& group) const;
    void Miss(Aim& aim) const;
    bool AimAtPanel(Aim& aim, Controller& ctrl) const; // false: it isn't there
    void DrawAim(Controller& ctrl, const Aim& aim) const;
    static void DrawHighlight(const Aim& aim);

    // ── What shows the material (QuickPalette.cpp) ──
    // The values go to whatever is drawn with it.
    Mat GetMaterialForPointer(const SourceMaterial& material, engine::Properties& values) const;
    engine::Ref<GrayTool> GetMatPrefab() const;
    engine::Ref<GrayTool> AddSphere(const std::shared_ptr<SourceMaterial>& material,
                                    engine::Vector3 place);
    void ShowOnSphere(GrayTool& icon, const SourceMaterial& material, bool touched) const;

    // ── Strokes ──
    struct Stroke {
        PaintStroke met;
        bool on_selection = false; // it began there, so the selection stays
    };
    void EnterEditUVMode(Controller& ctrl, engine::Ray ray, const FaceSide& side);
    void MixColors(); // the stroke shows what is in the bucket
    Stroke BeginStroke(const Aim& aim) const;
    void DrawStroke(const PaintStroke& met) const;
    void SendStroke(const Stroke& painted, const RecordList& edges = {});

    PerUse<Stroke> stroke{*this};
    std::deque<FaceSide> pointed_at; // by hand: for the menu
    engine::Owned<engine::Material> face_color_mat, group_color_mat;
    engine::Ref<T_EditUV> edit_uv;
    uint64_t on_new_model = 0;
};
BOOST_DESCRIBE_STRUCT(T_Bucket, (ToolBase),
                      (copyMat, copyMatNoop, changeMat, changeMatNoop, changeMatDigSubgroup,
                       applyMat, noopApplyMat, cantApplyMat, takeSphereMat, betweenSpheresMat,
                       paintingFaceMat, paintingGroupMat, paintBucketWithArrow,
                       paintBucketEmptyPrefab, editUVTool, tiledCheckerboard,
                       selectedOutlineMaterial, currentOutlineMaterial, defaultMatForPointer,
                       genericMatForPointerOpaque, genericMatForPointerTransparent,
                       tableauMaterialsPrefab))
