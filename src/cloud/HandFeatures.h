#pragma once
// Which gestures of bare hands people have switched on. Stored as letters, in the order in which
// they were switched on. Main thread.

#include <string>
#include <vector>

#include "vrui/PopupMenuItem.h"

struct HandFeatures {
    enum EHandTrackingFeature { Teleport, RotateTwoHands, Interact, CloudDialog, ClickDialog };

    static std::string GetHandTrackingFeatures(); // their letters; others may stand between them
    static bool GetHandTrackingFeature(int htf);
    static void SetHandTrackingFeature(int htf, bool value);
    static std::string Summary();                  // for people
    static std::vector<PopupMenuItem> MenuItems(); // a switch for each
};
