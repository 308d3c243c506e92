#pragma once
// What dialogs have in common that build their content from code, and the pages of the settings.

#include "engine/frame/Task.h"
#include "vrui/PopupMenuItem.h"
#include "vrui/TextKeypad.h"

class PopulationDlg : public engine::Component {
public:
    // What menus, keypads and further dialogs of this one open before.
    virtual engine::Ref<engine::Transform> InFrontOf();

    // Hidden at once, though the objects end only with the frame.
    static void DestroyContent(engine::Transform& transform);

    // Both tasks begin in the next frame, when the click that asked for them is over. No hand: the
    // mouse has clicked.
    engine::Task ShowMenuCoroutine(std::vector<PopupMenuItem> cmds, bool position_on_first_item);
    engine::Task ShowTextKeypadCoroutine(engine::Ref<Controller> ctrl, std::string title_text,
                                         std::string initial_text,
                                         TextKeypad::TextEntered on_set_text);
};

class PageDlg : public PopulationDlg {
public:
    std::string pageName; // on its tab
    bool pageActive = false;
    bool pageWithoutTab = false; // a button on another page opens it
    bool beginsGroup = false;    // its tab stands apart from those above it

    engine::Ref<engine::Transform> InFrontOf() override { return transform; }
    virtual bool PageCompletelyHidden() const { return false; } // no tab, and never opened
    virtual void PreparePanel() = 0;                            // builds the content, or again
    virtual bool MustRefreshPageAfterModelUpdate() const { return false; }
    // Builds it again for what the desktop has changed: the line on which a hand presses stays
    // until it lets go.
    void PreparePanelAfterMouseUp();

private:
    bool waits_for_mouse_up = false;
};
BOOST_DESCRIBE_STRUCT(PopulationDlg, (engine::Component), ())
BOOST_DESCRIBE_STRUCT(PageDlg, (PopulationDlg), (pageName, pageActive, pageWithoutTab, beginsGroup))
