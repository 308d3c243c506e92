// The settings: tabs on the left, the chosen page beside them.

#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"

using namespace engine;
using namespace parts;

namespace {

// The height of one tab is also the step to the next, so the tabs of a group touch.
constexpr float TABS = 330, TAB = 78;
constexpr Color COLUMN{0.835f, 0.855f, 0.885f, 1};

struct Tab {
    Ref<Button> button;
    Ref<SceneObject> mark; // makes it a part of the page while that one shows
};
// The flat button reaches over the whole place. It returns with its mark, which is a child of the
// button and moves with it.
Tab AddTab(Ref<RectTransform> place, const std::string& name)
{
    constexpr float INSET = 40, BAR = 8;
    auto button = AddButton(place, name, name, ButtonLook::Flat);
    // White at alpha 0 lets the column's colour through; only the second and third states lighten
    // it, by 0.4 and 0.7.
    button->tints = {{{1, 1, 1, 0}, {1, 1, 1, 0.4f}, {1, 1, 1, 0.7f}, {1, 1, 1, 0}, {1, 1, 1, 0}}};
    auto label = button->words.As<Text>();
    label->style.align = Align::MiddleLeft;
    label->style.dots = true;
    Fill(label->transform.As<RectTransform>(), INSET, 0, GAP, 0);

    auto mark = AddRect(button->transform.As<RectTransform>(), "Mark");
    mark->SetSiblingIndex(0); // behind the words
    auto bar = AddRect(mark, "Bar");
    // Narrows the bar to the left 8 units of the mark and leaves its full height.
    bar->SetInset(0, false, 0, BAR);
    for (auto [part, color] : {std::pair(mark, PANEL), std::pair(bar, MAIN)}) {
        auto look = part->object->Add<Picture>();
        look->color = color;
        // The mark lies over the button's own area, so it must not catch the ray meant for the
        // button.
        look->raycast_target = false;
    }
    return {button, mark->object};
}

} // namespace

static const bool SETTINGS = AddDialog("Dialogs/SettingsDialog");

ENGINE_TEMPLATE("Dialogs/SettingsDialog", [](SceneObject& root) {
    auto panel = BeginDialog(root, {1500, 1100});
    auto bar = AddTitleBar(panel, "Settings");
    AddCloseButton(bar);
    auto dialog = root.Add<SettingsDialog>();
    dialog->titleText = bar.text;
    // The three lists are indexed by the enum's value, so an entry whose page wasn't added, or has
    // no tab, stays at its default.
    const auto count = size_t(SettingsPage::_Count);
    dialog->allPages.resize(count);
    dialog->allTabs.resize(count);
    dialog->tabMarks.resize(count);

    auto column = Fill(AddRect(panel, "Tabs"), 3, 3, 3, TITLE_HEIGHT);
    // Replaces only the horizontal extent: the column now runs from 3 to 333, and the height set
    // by Fill remains.
    column->SetInset(0, false, 3, TABS);
    auto shade = column->object->Add<Picture>();
    shade->color = COLUMN;
    shade->raycast_target = false;
    float from_top = GAP;
    // The map is sorted by enum value, so that decides the order of the tabs, not the order in
    // which pages were added.
    for (auto& [page, added] : SettingsPages()) {
        auto beside = Fill(AddRect(Page(panel), added.name), TABS);
        added.build(beside);
        // The component and its flags come from build, so they can't be read before it has run.
        auto dlg = beside->object->Get<PageDlg>();
        if (!dlg)
            throw std::logic_error("the settings page \"" + added.name + "\" has no PageDlg");
        dlg->pageName = added.name;
        dialog->allPages[size_t(page)] = dlg;
        // With 24 at the start, the first tab sits at 24 and the second at 102, or at 126 if it
        // begins a group. A page without a tab can add this gap too.
        if (dlg->beginsGroup)
            from_top += GAP;
        if (!dlg->pageWithoutTab) {
            const Tab tab = AddTab(AtTop(AddRect(column, "Tab"), from_top, TAB), added.name);
            dialog->allTabs[size_t(page)] = tab.button;
            dialog->tabMarks[size_t(page)] = tab.mark;
            from_top += TAB;
        }
        beside->object->SetActive(false);
    }
})
