/*
 * Holds the settings pages in one map, filled by AddSettingsPage and read when the dialog's
 * template is built.
 */
#include "content/vrui/SettingsPages.h"

using namespace engine;

std::map<SettingsPage, SettingsPageContent>& SettingsPages()
{
    // Created at the first call, so static initialisers in other files can add pages in whatever
    // order they run.
    static std::map<SettingsPage, SettingsPageContent> pages;
    return pages;
}

bool AddSettingsPage(SettingsPage page, std::string name,
                     std::function<void(Ref<RectTransform> page)> build)
{
    // A page added twice keeps its first content, and the second call returns false.
    return SettingsPages().try_emplace(page, std::move(name), std::move(build)).second;
}
