#include "tools/snapping/PlacingTool.h"

void PlacingTool::HandleCancel()
{
    if (auto done = std::exchange(reenable, {}))
        done();
}

SnappingTool::Pick PlacingTool::FindPlace(Controller& follow_ctrl,
                                          engine::Ref<Controller> other_ctrl)
{
    Pick pick =
        FindClosest(follow_ctrl, SnapCodes::ACCEPT_REFERENTIAL | SnapCodes::ACCEPT_ANYGROUP);
    AddOtherInputPointsLockable(other_ctrl, pick, {});
    AutoAdjust(pick, {.follow_ctrl = &follow_ctrl});
    pick->FlashSnatchIcon(true);
    return pick;
}
