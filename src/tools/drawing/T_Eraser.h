#pragma once
// The eraser: takes away what the hand touches while the trigger is held, or the whole selection;
// also the tape measure's guide, the section plane, note strokes and text labels. Its menu, and the
// select tool's, hide things and show them again.

#include "tools/drawing/IErasableNotes.h"
#include "tools/selecting/IUpperCommands.h"
#include "tools/snapping/SnappingTool.h"
#include "wire/KSimpleCommand.h"

class T_Eraser : public SnappingTool, public IHideMenuLines {
public:
    enum class EraseKind { Unknown, Single, Selection, NoteLine }; // for the statistics, by name

    // ── Set in the template ──
    engine::Ref<O_Pointer> hidePointer; // their objects stand for undo steps
    engine::Ref<engine::SceneObject> unhideAllIcon;

    void InitializeTool() override; // offers the menu's lines
    void OnDestroyed() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    bool AlwaysStopAfterTriggerRelease() override { return true; }
    void DeactivateLocalSelection() override;
    std::string GetStatToolName() const override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;
    std::vector<PopupMenuItem> HideMenuItems(bool can_edit) override;

private:
    struct Erasing {
        EraseKind kind = EraseKind::Single;
        std::unique_ptr<IErasableNotes::Erasure> strokes; // of NoteLine
        // Of Single, while the selection shows what the hand has touched:
        std::vector<Pick> touched;          // since the last update of the model
        std::vector<Pick> selected_before;  // selected again at the end
        IdentityToken shown;                // the selection as this tool has left it
        std::optional<Vector3d> corner;     // whose edges were touched last
        std::optional<Vector3d> clicked_at; // none: an update has undone the click
        std::vector<Pick> passed;           // since the click, until the hand sweeps
        bool answered = false;              // the search is at this sweep, no longer at the last
        bool sweeps = false;                // it has left the place of the click
    };

    // ── Hovering over each kind of thing; a press takes it away, or begins: true ──
    bool HoverGuide(Controller& ctrl, const AffineSubspace& guide);
    bool HoverSectionPlane(Controller& ctrl, const Pick& plane);
    bool HoverLabel(Controller& ctrl, const Pick& free_point, IErasableNotes& notes,
                    const IErasableNotes::Label& label);
    bool HoverStroke(Controller& ctrl, const Pick& free_point, IErasableNotes& notes,
                     const Vector3d& at_stroke);
    bool HoverModel(Controller& ctrl, Pick closest, const Subspace& felt);
    void DrawEraser(const Controller& ctrl, const Vector3d& position) const;

    // ── While the hand sweeps ──
    void BeginSweep(const Vector3d& hand, const Pick& closest);
    bool Pass(const Vector3d& hand, const Pick& closest, const Geometry::ReadAccess& access);
    bool Touch(const Pick& closest, const Geometry::ReadAccess& access); // true: it is new
    bool TouchOne(const Pick& thing);
    void NoteSelectionOfOthers();

    // ── What menus do ──
    void Hide();
    void UnhideAll();
    void Cut();
    void PasteInPlace();

    PerUse<Erasing> erasing{*this};
};
BOOST_DESCRIBE_STRUCT(T_Eraser, (ToolBase), (hidePointer, unhideAllIcon))
