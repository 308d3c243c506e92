#pragma once
// What section plane and tape measure add to the menu and the picture of every tool. Main thread.

#include "tools/framework/IUpperTools.h"

class MeasuringLines final : public IMeasuringLines {
public:
    static void Offer(); // when the program starts

    void AddSectionPlaneCommands(std::vector<PopupMenuItem>& items) override;
    void AddGuidePointCommands(std::vector<PopupMenuItem>& items) override;
    void OverlayGuide() override;
};
