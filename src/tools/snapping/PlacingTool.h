#pragma once
// The base of tools that bring something new into the model, where the hand snaps. A page starts
// them, and rests meanwhile. Main thread.

#include <functional>

#include "tools/snapping/SnappingTool.h"

class PlacingTool : public SnappingTool {
public:
    std::function<void()> reenable; // at the end of each use

    void HandleCancel() override;
    bool EnableMenuButton() override { return false; }
    bool LongPressIsClick() override { return true; } // it was meant for the page

protected:
    Pick FindPlace(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl);
};
