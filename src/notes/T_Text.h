#pragma once
// Puts text labels into the model: a drag leads from the spot that the text speaks of to where it
// stands. Moves them by either end, and opens the keyboard for their text and the player for their
// voice. Labels outside the opened group can only be listened to.

#include <deque>

#include "link/EditRecords.h"
#include "notes/TextNotes.h"
#include "tools/snapping/SnappingTool.h"

class T_Text : public SnappingTool {
public:
    static constexpr const char* DEFAULT_TEXT = "enter text...";

    // ── Set in the template ──
    engine::Ref<O_Pointer> textToolAddPointer, textToolEditPointer, textToolMovePointer;
    engine::Ref<engine::Material> lineNewMat;

    // ── For whoever else changes labels ──
    // False: nothing was sent, so nothing may show. It isn't for a label outside the opened group,
    // nor without a desktop.
    // `leader_goes`: it blinks as what the edit takes away.
    static bool ExecuteMove(const TextLabel& label, std::shared_ptr<KMoveText> op,
                            const char* undo_name, bool leader_goes = false);
    static void Erase(const TextLabel& label);
    // An empty text is refused, unless the label has a voice.
    static bool ChangeText(const TextLabel& label, const std::string& newtext);
    static void StartSound(Controller& ctrl, TextNoteDisplay& display, bool auto_close);

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    void HandleClickToolBoxButton() override { hovered.clear(); }
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    enum class Mode { Add, MoveTextPivot, MoveArrowEnd };
    struct Change {
        Mode mode = Mode::Add;
        Pick pointed_at; // by a new label
        TextLabel label; // that is moved
        Vector3d new_position;
        InputPointRef initial_input_point;
        IgnoreSnapsRef ignore_snaps;
    };
    bool HoverModel(Controller& ctrl);
    bool HoverLabel(Controller& ctrl, const TextNotes::Pick& found);
    void HoverSound(Controller& ctrl, TextNoteDisplay& display);
    void StartMove(Controller& ctrl, const TextNoteDisplay& display);
    void DragNew(Controller& follow_ctrl);
    void DragMoved(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl);
    bool MoveTo(const Vector3d& position); // false: the label has gone
    void AcceptNew();

    std::deque<TextLabel> hovered; // by each hand
    PerUse<Change> change{*this};
};
BOOST_DESCRIBE_STRUCT(T_Text, (ToolBase),
                      (textToolAddPointer, textToolEditPointer, textToolMovePointer, lineNewMat))
