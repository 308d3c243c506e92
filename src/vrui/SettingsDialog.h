#pragma once
// The dialog with all settings: each page stands on a tab of its own. Pages come from many rooms,
// which add them by content/vrui/SettingsPages.h. Main thread.

#include "engine/scene/Object.h"

class Controller;

// In the order of the tabs.
enum class SettingsPage {
    Scenes,
    Tags,
    Components,
    EntityInfo,
    Outliner,
    Collaborators,
    Warehouse,
    Microphone,
    Rendering,
    Options,
    Edges
};

class SettingsDialog : public engine::Component {
public:
    // Near that hand, or where it stands already.
    static void Open(Controller& ctrl, SettingsPage page);
};
