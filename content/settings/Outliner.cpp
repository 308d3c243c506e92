// The tree of the model's groups.

#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"
#include "settings/SettingsOutliner.h"

using namespace engine;
using namespace parts;

static const bool OUTLINER =
    AddSettingsPage(SettingsPage::Outliner, "Outliner", [](Ref<RectTransform> place) {
        constexpr float INSET = 8, SIGN = 52, BAR = 10;
        auto page = place->object->Add<SettingsOutliner>();
        const ScrollList list = AddScrollList(place, "Groups");
        page->ll = list.lines;
        page->scrollRect = list.view;
        page->highlightCurrentColor = {1, 0.88f, 0.45f, 1};
        page->hoverColor = {1, 1, 1, 1};
        page->grabbedColor = {0.55f, 0.8f, 0.62f, 1};

        auto rect = AtTop(AddRect(list.content, "Line"), 0, ROW);
        auto line = rect->object->Add<OutlinerLine>();
        line->background =
            Fill(AddRect(rect, "Background"), 0, 2, 0, 2)->object->Add<RoundedPanel>();
        line->background->raycast_target = false;
        line->branch = AddText(rect, "Branch", "", TEXT_SIZE, Align::MiddleCenter, QUIET_TEXT);
        line->branch->transform.As<RectTransform>()->SetInset(0, false, INSET, SIGN);
        line->words = AddText(rect, "Text", "", TEXT_SIZE, Align::MiddleLeft);
        Fill(line->words->transform.As<RectTransform>(), INSET + SIGN + INSET, 0, SIGN + GAP, 0);
        for (auto& text : {line->branch, line->words})
            text->raycast_target = text->style.wrap = false;
        line->words->style.dots = true;
        line->menu = AddKnob(rect, "Knob");
        line->menu->object->SetActive(false);
        rect->object->SetActive(false);
        page->genericItemGraphic = line;

        auto target = AtTop(AddRect(list.content, "Target"), 0, BAR);
        target->object->Add<RoundedPanel>()->color = MAIN;
        target->object->Get<RoundedPanel>()->raycast_target = false;
        target->object->SetActive(false);
        page->floatingTargetRtr = target;
    });
