#pragma once
// The one dialog with all settings: a column of tabs, and beside it the page that was chosen last.
// A page is a PageDlg that some upper room brings (content/vrui/SettingsPages.h); where none does,
// its tab is missing. Pages show the state anew when they are told to, never by a timer.
//
//     SettingsDialog::Open(ctrl, SettingsPage::Tags); // from any room
//     SettingsDialog::RefreshPage<SettingsLayers>();  // its data has changed
//
// Main thread.

#include "vrui/PageDlg.h"
#include "vrui/PopupDialogsContainer.h"

enum class SettingsPage { // in the order of their tabs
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
    Edges,
    _Count
};

class SettingsDialog : public engine::Component {
public:
    // ── Set in the template ──
    engine::Ref<engine::Text> titleText;
    // By SettingsPage; none where the program lacks the page's room.
    std::vector<engine::Ref<PageDlg>> allPages;
    std::vector<engine::Ref<engine::Button>> allTabs;
    std::vector<engine::Ref<engine::SceneObject>> tabMarks; // of the page that shows

    // Opens it near the hand, in place of one that is open.
    static void Open(Controller& ctrl, SettingsPage page);
    static void Open(Controller& ctrl);   // with the page that was seen last
    void ActivatePage(SettingsPage page); // one that isn't there: nothing changes

    // Each does nothing while the dialog is closed.
    template <class T>
    static engine::Ref<T> GetPage() // or none
    {
        if (auto dialog = PopupDialogsContainer::GetDialog<SettingsDialog>())
            for (auto& page : dialog->allPages)
                if (auto found = page ? page.As<T>() : engine::Ref<T>())
                    return found;
        return {};
    }
    template <class T>
    static void RefreshPage() // if it shows
    {
        if (auto page = GetPage<T>(); page && page->pageActive)
            page->PreparePanel();
    }
    static void RefreshCurrentPage();
    static void RefreshCurrentPageAfterModelUpdate(); // if it shows something of the model

    void OnCreated() override;
    void OnStart() override;
    void OnDestroyed() override;

private:
    bool activated = false;
    uint64_t on_editing = 0;
};
BOOST_DESCRIBE_STRUCT(SettingsDialog, (engine::Component), (titleText, allPages, allTabs, tabMarks))
