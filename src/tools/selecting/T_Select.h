#pragma once
// The select tool. A click takes a thing into the selection or out of it, a stroke does so with all
// that it passes, a drag from empty space selects with a box. Its menu and its buttons in the
// toolbox hold the commands on the selection and on the whole model.
//
// Other rooms find its calls and records here. Main thread.

#include "tools/selecting/SelectionCommands.h"
#include "tools/selecting/SelectionWalks.h"
#include "tools/snapping/SelectionQueries.h"
#include "tools/snapping/SnappingTool.h"
#include "wire/KApplyGeometry.h"

class T_Select : public SnappingTool,
                 public SelectionQueries,
                 public SelectionCommands,
                 public SelectionWalks {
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
    // `for_laser_selection`: with "deselect all".
    std::vector<PopupMenuItem> SelectionToolMenuCommands(Controller& ctrl,
                                                         bool for_laser_selection);

    // ── The desktop's file ──
    static void ExecuteSave(const std::string& filename); // with its path there

    // ── What closes the edits of other rooms, as it is or as its KeepSelected copy ──
    using Apply = std::shared_ptr<const KApplyGeometry>;
    Apply apply_place_component, apply_place_warehouse_model, apply_rename_component,
        apply_delete_component, apply_replace_component, apply_rename_scene, apply_delete_scene,
        apply_show_layer, apply_hide_layer, apply_layer, apply_add_layer, apply_rename_layer,
        apply_delete_layer, apply_layer_transfer_notes, apply_hierarchy_move,
        apply_set_grp_edges_hidden;

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
};
BOOST_DESCRIBE_STRUCT(T_Select, (ToolBase), ())
