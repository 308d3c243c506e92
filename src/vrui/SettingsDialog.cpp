/*
 * Shows one settings page at a time and remembers which, so that the dialog can open with it
 * again. Tabs, Open and OnStart all go through ActivatePage, which updates the remembered page,
 * the marks and the title together. The static refreshes look up the open dialog and pass the
 * request on to that page.
 */
#include "vrui/SettingsDialog.h"

#include "core/SceneLoader.h"
#include "engine/frame/Log.h"
#include "model/Model.h"

using namespace engine;

ENGINE_COMPONENT(SettingsDialog)

static RunState<size_t> last_visited_page; // also after the dialog has been closed

void SettingsDialog::Open(Controller& ctrl, SettingsPage page)
{
    PopupDialogsContainer::OpenDialog<SettingsDialog>({.ctrl = &ctrl})->ActivatePage(page);
}
void SettingsDialog::Open(Controller& ctrl)
{
    PopupDialogsContainer::OpenDialog<SettingsDialog>({.ctrl = &ctrl});
}

void SettingsDialog::OnCreated()
{
    // The id is kept because OnDestroyed needs it to remove the listener.
    on_editing = Model::EditingSwitched().Add(RefreshCurrentPage);
}
void SettingsDialog::OnDestroyed()
{
    Model::EditingSwitched().Remove(on_editing);
}

void SettingsDialog::OnStart()
{
    for (size_t i = 0; i < allTabs.size(); ++i)
        if (allTabs[i])
            allTabs[i]->on_click.Add([dialog = Ref(this), i] {
                if (dialog)
                    dialog->ActivatePage(SettingsPage(i));
            });
    // Skipped if Open has already activated a page. Otherwise the search starts at the last page
    // and wraps around: with 11 entries, the last being 9, and none at 9 or 10, it tries 9, 10, 0.
    for (size_t k = 0; k < allPages.size() && !activated; ++k) {
        const size_t i = (*last_visited_page + k) % allPages.size();
        if (allPages[i])
            ActivatePage(SettingsPage(i));
    }
}

void SettingsDialog::ActivatePage(SettingsPage wanted)
{
    const auto chosen = size_t(wanted);
    if (!allPages.at(chosen)) {
        engine::Log::Warning("The settings have no page " + std::to_string(chosen));
        return;
    }
    activated = true;
    *last_visited_page = chosen;
    for (size_t i = 0; i < allPages.size(); ++i) {
        const Ref<PageDlg> page = allPages[i];
        if (!page)
            continue;
        page->pageActive = i == chosen;
        if (tabMarks.at(i))
            tabMarks[i]->SetActive(i == chosen);
        // By the time the event runs, the person may have returned to this page or the dialog may
        // be gone, hence both tests inside.
        if (i != chosen) // the click may have come from this page, so it goes a moment later
            SceneLoader::OneShotEvent([page] {
                if (page && !page->pageActive)
                    page->object->SetActive(false);
            });
    }
    const Ref<PageDlg> page = allPages[chosen];
    titleText->text = page->pageName;
    page->object->SetActive(true);
    page->PreparePanel();
}

namespace {
Ref<PageDlg> LastVisited()
{
    // None while the dialog is closed, or if the remembered page isn't there.
    auto dialog = PopupDialogsContainer::GetDialog<SettingsDialog>();
    return dialog ? dialog->allPages.at(*last_visited_page) : Ref<PageDlg>();
}
} // namespace
void SettingsDialog::RefreshCurrentPage()
{
    if (auto page = LastVisited())
        page->PreparePanelAfterMouseUp();
}
void SettingsDialog::RefreshCurrentPageAfterModelUpdate()
{
    if (auto page = LastVisited(); page && page->MustRefreshPageAfterModelUpdate())
        page->PreparePanelAfterMouseUp();
}
