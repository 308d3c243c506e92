#pragma once
// Adds a page to the settings dialog, at the start, as AddTool does for tools. `page` is the space
// below the dialog's title; its object gets the page's own component, a PageDlg.
//
//     static const bool SCENES = AddSettingsPage(SettingsPage::Scenes, "Scenes", [](auto page) {
//         auto scenes = page->object->template Add<SettingsScenes>();
//         parts::Rows rows(page);
//         scenes->fixed = parts::AddToggle(rows.Next(), "Fixed", "The model stays in its place");
//     });

#include <functional>
#include <map>
#include <string>

#include "engine/ui/Canvas.h"
#include "vrui/SettingsDialog.h"

struct SettingsPageContent {
    std::string name; // on its tab, and in the title
    std::function<void(engine::Ref<engine::RectTransform> page)> build;
};
std::map<SettingsPage, SettingsPageContent>& SettingsPages(); // those that were added

bool AddSettingsPage(SettingsPage page, std::string name,
                     std::function<void(engine::Ref<engine::RectTransform> page)> build);
