#pragma once
// The menu that the menu button of a controller opens: what can be done with the things under the
// hand and with its tool. Main thread.

#include <memory>
#include <vector>

#include "tools/overlays/IPick.h"
#include "vrui/PopupMenuItem.h"

class Controller;
class ToolBase;

struct ToolPopupMenu {
    using Items = std::vector<PopupMenuItem>;

    // The picks that this frame's hover has flashed at that hand.
    static void AddHoverSelection(const Controller& ctrl, std::shared_ptr<IPick> closest);
    static void ClearHoverSelections();

    // Joins two groups, with a separator between them only if neither is empty.
    static void MergeBelow(Items& lst1, const Items& lst2);
    static void MergeAbove(Items& lst1, const Items& lst2);
    static void AddCommandsForCloudNetworking(Items& all_cmds);
    static void ActionMenuClick(Controller& controller, ToolBase* tool);
};
