#pragma once
// Scales what is selected, or the one thing that was clicked with the tool, by the handles of a box
// that stands round it. The point opposite to the dragged handle stays, unless the other hand
// chooses another one. A press beside the box scales evenly about its centre.

#include "tools/snapping/SnappingTool.h"
#include "tools/transform/MovedGeometry.h"
#include "tools/transform/MovedGroups.h"
#include "tools/transform/ScaleBox.h"

class T_Scale : public SnappingTool {
public:
    // ── Set in the template ──
    // A handle; its scale along Y is how near a hand must come (metres in the world). The second
    // one: the dragged handle, and the one that stays.
    engine::Ref<O_Pointer> scaleBoxPrefab, scaleBoxSelectedPrefab;
    engine::Ref<engine::Material> scaleBoxMat, scaleBox1Mat; // the box at rest, and while it scales
    engine::Ref<engine::Material> scaleLineMat;              // between those two handles
    engine::Ref<engine::Material> lineToSnappedMat;          // from the hand to the handle
    engine::Ref<engine::Material> tempEdgeMat;               // edges that are scaled
    engine::Ref<engine::MeshHolder> groupsMoveMeshPrefab;

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    void HandleCancel() override { ForgetItems(); }
    void HandleClickToolBoxButton() override { ForgetItems(); }
    void SwitchToToolOnController(Controller& ctrl) override { about_center = false; }
    void DeactivateLocalSelection() override;
    bool AlwaysStopAfterTriggerRelease() override;
    bool DragClickBothControllers() override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    using Handle = ScaleBox::Handle;
    struct Items {
        std::vector<Pick> picks;
        std::optional<ScaleBox> box;
        IdentityToken selection; // none: clicked with the tool
    };
    struct Scaling {
        ScaleBox box;
        RecordList picks; // as the desktop knew them at the press
        bool keep_selected = false;
        MovedGeometry moved;
        MovedGroups groups;

        std::optional<Handle> dragged; // none: evenly about the centre
        Handle fixed{0, 0, 0};
        std::optional<Handle> new_fixed; // the other hand is at it
        Vector3d beginning;              // from the centre to the hand, when it scales evenly
        bool shows = false;              // in place of the originals

        TypedLength length;      // from the dragged handle to the one that stays
        bool over_label = false; // the other hand is
        ScaleBox::Scaling now;
    };
    void ForgetItems();
    bool MeasureItems(); // false: there are none, or they can't be read in this frame
    bool HoverHandle(Controller& ctrl, const Handle& handle);
    bool HoverItem(Controller& ctrl);
    Scaling Take() const;
    void ShowWhatScales();

    void DragHandle(Controller& ctrl, engine::Ref<Controller> other_ctrl);
    void OfferNewFixed(Controller& other, const ScaleBox& scaled);
    void DragEvenly(Controller& ctrl);
    void DrawScaled();
    void DrawBox(const ScaleBox& box, bool scales) const;
    void DrawHandlePair(const ScaleBox& box, const Handle& dragged, const Handle& fixed) const;
    std::optional<Handle> FindHandle(Controller& ctrl, const ScaleBox& box, bool other_hand);
    void DrawMovedParts(const Scaling& scaling) const;
    void ScaleByTypedFactor();
    void ChangeAboutCenter();
    void Send(const Scaling& scaling) const;

    PerUse<Scaling> scaling{*this};
    std::optional<Items> items;
    TypedLength half_diagonal; // of their box; typed in the menu
    bool about_center = false;
    std::deque<std::optional<Handle>> touched; // by each hand
};
BOOST_DESCRIBE_STRUCT(T_Scale, (ToolBase),
                      (scaleBoxPrefab, scaleBoxSelectedPrefab, scaleBoxMat, scaleBox1Mat,
                       scaleLineMat, lineToSnappedMat, tempEdgeMat, groupsMoveMeshPrefab))
