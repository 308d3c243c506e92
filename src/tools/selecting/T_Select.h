#pragma once
// The select tool. A click takes a thing into the selection or out of it, a stroke does so with all
// that it passes, a drag from empty space selects with a box. Its menu and its buttons in the
// toolbox hold the commands on the selection and on the whole model.
//
// Other rooms find its calls and records here. Main thread.

#include "tools/framework/PerUse.h"
#include "tools/selecting/BoxSelection.h"
#include "tools/selecting/ItemClicks.h"
#include "tools/selecting/SelectionCommands.h"
#include "tools/snapping/SnappingTool.h"
#include "wire/KSimpleCommand.h"

class T_Select : public SnappingTool {
public:
    // ── Opened groups ──
    // Opens this child of the opened group; without one it closes so many levels, the innermost
    // first (KOpenCloseGroup::ALL_LEVELS: all). `make_unique_if_needed`: the person knows that
    // other copies are locked. `report_error`: a box says why a group can't be opened.
    static void ActionOpenCloseGroup(std::shared_ptr<GroupGeometry> to_open, int close_group,
                                     bool make_unique_if_needed, bool report_error);

    // ── Menus ──
    // One line that makes the selected edges soft and smooth, or takes that back. Without selected
    // edges there is none, unless it is forced: then it says what it is for.
    static std::vector<PopupMenuItem> GetSelectedEdgeOptions(bool force_menu_visible);
    // The line, or a grey one that says why, where nobody can do this edit.
    static PopupMenuItem ForEdit(const Record& edit, PopupMenuItem line);
    // `for_laser_selection`: with "deselect all".
    std::vector<PopupMenuItem> SelectionToolMenuCommands(Controller& ctrl,
                                                         bool for_laser_selection);
    // What every editing tool's menu begins with: opening and closing groups. `under_hand` becomes
    // the selection, unless it belongs to it.
    std::vector<PopupMenuItem>
    PrepareCommonMenuOptionsForAnyEditTool(const std::vector<Pick>& under_hand);

    // ── The desktop's file ──
    static void ExecuteSave(const std::string& filename); // with its path there

    // ── Set in the template ──
    // At the hand: a press adds, removes, deselects all, brings the last selection back.
    engine::Ref<O_Pointer> selectPointerPlus, selectPointerMinus, selectPointerPlusMinus,
        selectPointerRedo;
    engine::Ref<engine::Material> selectBox1, selectBox2; // filling the whole box, the touching one
    engine::Ref<O_PointerWithColor> selectBoxPointer;     // where a box began: an arrow along Z
    engine::Ref<GrayTool> undoCmdPrefab, redoCmdPrefab, saveCmdPrefab, tableauComponentsPrefab;
    // Only shown small, inside buttons that undo such a step.
    engine::Ref<GrayTool> explodeCmdPrefab, makeGroupCmdPrefab, makeComponentCmdPrefab,
        intersectCmdPrefab;
    engine::Ref<engine::Texture> enterGroupSprite, enterComponentSprite, exitGroupSprite,
        exitComponentSprite, exitAllGroupsSprite, groupToComponentSprite, makeGroupSprite,
        makeComponentSprite, explodeSprite, intersectSprite, selectBoundingEdgesSprite,
        selectAllConnectedSprite, entityInfoSprite;

    // ── The tool ──
    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    bool AlwaysStopAfterTriggerRelease() override;
    void HandleAccept() override;
    void HandleCancel() override;
    void MoveScrollWheel(Controller& ctrl, bool up) override;
    void HandleClickToolBoxButton() override;
    void DeactivateLocalSelection() override;
    Modes EditToolMode() const override { return {.needs_connection = false}; }
    std::string GetStatToolName() const override { return box ? "T_SelectBox" : "T_Select"; }
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override
    {
        return SelectionToolMenuCommands(ctrl, false);
    }
    void PrepareMenuOptions(const AddGrayedToolDelegate& add_tool) override;

private:
    // What a press would do to the thing under the hand.
    enum class Press { Add, Remove, Box, Redo };
    struct Hover {
        Press press;
        std::string hint;
        std::vector<Pick> flashes;
    };
    std::optional<Hover> WhatAPressDoes(const Pick& closest, bool pressed) const;
    Hover InEmptySpace() const;
    engine::Ref<O_Pointer> PointerFor(Press press) const;
    bool DoSelect(Controller& ctrl, const Pick& closest, Press press);
    void ForgetClicks();

    struct Stroke { // selects, or deselects, all that the hand passes
        bool adds = false;
        std::optional<Vector3d> last_corner;
    };
    bool ContinueSelection(const Pick& sel, bool pressed); // `pressed`: waits for the model
    void DragStroke(Controller& follow_ctrl);

    void ChangeBoxMode(EBoxSelectMode new_mode);
    std::vector<PopupMenuItem> BoxModeLines();
    using Faces = SelectionCommands::Faces;
    using Edges = SelectionCommands::Edges;
    void AddGroupLines(std::vector<PopupMenuItem>& lines, const Faces& faces, const Edges& edges);
    void AddSelectLines(std::vector<PopupMenuItem>& lines, const Faces& faces, const Edges& edges,
                        bool for_laser_selection);

    // ── Commands on the selection ──
    static void ExecuteUndoRedo(int steps);
    void ExecuteExplode();
    void ExecuteExplodeCurve();
    void ExecuteMakeGroup(KSimpleCommand::New cmd, const char* undo_name);
    void ExecuteLock(bool locked_now);
    void ExecuteIntersect();
    void ExecuteReverse();
    void ExecuteOrient();
    void ExecuteSelectAdjacents(bool recursive);
    void ExecuteSelectSurface();
    void ExecuteSmooth(const std::vector<Pick>& edges, bool clear);

    // ── Buttons in the toolbox, in its flat layout ──
    engine::Ref<GrayTool> NewButton(const engine::Ref<GrayTool>& button_template, float x,
                                    float y) const;
    void AddSteps(const AddGrayedToolDelegate& add_tool, float x, bool undo);
    void AddAboveLaser(const AddGrayedToolDelegate& add_tool);

    PerUse<Stroke> stroke{*this};
    PerUse<BoxSelection> box{*this};
    bool trigger_released_in_place = false; // the use ends by a click
    EBoxSelectMode box_mode = EBoxSelectMode::WholeBox;

    std::deque<std::string> last_hints; // of each hand

    // Between two uses: what makes the next press a double or triple click.
    ItemClicks clicks;
    engine::Ref<Controller> detect_close_group; // whose last click was in empty space

    engine::Ref<GrayTool> laser_icon, axes_icon; // other buttons hang below the first one
};
BOOST_DESCRIBE_STRUCT(T_Select, (ToolBase),
                      (selectPointerPlus, selectPointerMinus, selectPointerPlusMinus,
                       selectPointerRedo, selectBox1, selectBox2, selectBoxPointer, undoCmdPrefab,
                       redoCmdPrefab, saveCmdPrefab, tableauComponentsPrefab, explodeCmdPrefab,
                       makeGroupCmdPrefab, makeComponentCmdPrefab, intersectCmdPrefab,
                       enterGroupSprite, enterComponentSprite, exitGroupSprite, exitComponentSprite,
                       exitAllGroupsSprite, groupToComponentSprite, makeGroupSprite,
                       makeComponentSprite, explodeSprite, intersectSprite,
                       selectBoundingEdgesSprite, selectAllConnectedSprite, entityInfoSprite))
