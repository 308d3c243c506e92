// The settings: tabs on the left, the chosen page beside them.

#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"

using namespace engine;
using namespace parts;

static const bool SETTINGS = AddDialog("Dialogs/SettingsDialog");

ENGINE_TEMPLATE("Dialogs/SettingsDialog", [](SceneObject& root) {
    constexpr float WIDTH = 1400, HEIGHT = 1120, TABS = 300;
    auto panel = BeginDialog(root, {WIDTH, HEIGHT});
    auto bar = AddTitleBar(panel, "Settings");
    AddCloseButton(bar);
    auto dialog = root.Add<SettingsDialog>();
    dialog->titleText = bar.text;
    const auto count = size_t(SettingsPage::_Count);
    dialog->allPages.resize(count);
    dialog->allTabs.resize(count);
    dialog->tabMarks.resize(count);

    auto tabs = Page(panel);
    tabs->SetInset(0, false, MARGIN, TABS);
    Rows rows(tabs);
    for (auto& [page, added] : SettingsPages()) {
        const auto i = size_t(page);
        auto button = AddButton(rows.Next(), added.name, added.name);
        auto mark = AddRect(button->transform.As<RectTransform>(), "Mark");
        mark->SetAnchors({0, 0}, {0, 1});
        mark->SetOffsets({6, 12}, {14, -12});
        auto look = mark->object->Add<Picture>();
        look->color = MAIN;
        look->raycast_target = false;
        dialog->allTabs[i] = button;
        dialog->tabMarks[i] = mark->object;

        auto beside = Fill(AddRect(Page(panel), added.name), TABS + MARGIN);
        added.build(beside);
        dialog->allPages[i] = beside->object->Get<PageDlg>();
        if (!dialog->allPages[i])
            throw std::logic_error("the settings page \"" + added.name + "\" has no PageDlg");
        dialog->allPages[i]->pageName = added.name;
        beside->object->SetActive(false);
    }
})
