#pragma once
// What the select tool's menu and its buttons in the toolbox ask of rooms above. Each room offers
// its own (core/Offered.h); while nobody does, the line or the button is missing. Main thread.

#include <vector>

#include "engine/scene/Object.h"
#include "vrui/PopupMenuItem.h"

class Controller;
class GrayTool;

class IHideMenuLines { // of the eraser: hide, paste and the like
public:
    virtual ~IHideMenuLines() = default;
    virtual std::vector<PopupMenuItem> HideMenuItems(bool can_edit) = 0;
};

class ICloudModelCmd { // of the dialog in which people choose a model: the main menu
public:
    virtual ~ICloudModelCmd() = default;
    virtual void ShowCloudModelCmd(Controller& ctrl) = 0;
};

class IPointCloudButton {
public:
    virtual ~IPointCloudButton() = default;
    virtual engine::Ref<GrayTool> Icon() const = 0; // of its tool, in the toolbox
    virtual bool IsDisplayingPointCloud() const = 0;
};
