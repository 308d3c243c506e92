#pragma once
// The line tool. Each accepted line begins the next one, until a face closes, a line runs along an
// edge that is there, or the person ends on the point where the line began.

#include "tools/drawing/DrawingTool.h"

class T_Pencil : public DrawingTool {
public:
    // ── Set in the template ──
    engine::Ref<O_Pointer> pencilActivePrefab; // at the point while drawing

    static bool& got_msg_found_faces(); // the last edge with a signal closed a face

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    struct NewLine {
        Pick start;
        Vector3d hand;          // at the start, before it snapped
        bool continues = false; // the line before
        Pick end;               // none while it is the start
        InputPointRef guide;    // at the start
        IgnoreSnapsRef ignore_snaps;
        TypedLength length;
    };
    void Begin(NewLine found);
    bool IsBackAtStart(const Controller& ctrl, const Select& closest) const;
    bool RunsAlongAnEdge() const;

    PerUse<NewLine> line{*this};
};
BOOST_DESCRIBE_STRUCT(T_Pencil, (ToolBase), (pencilActivePrefab))
