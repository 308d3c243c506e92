// What is selected: how much of it there is, then what the desktop says about a component.

#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"
#include "settings/SettingsEntityInfo.h"

using namespace engine;
using namespace parts;

static const bool ENTITY_INFO =
    AddSettingsPage(SettingsPage::EntityInfo, "Entity info", [](Ref<RectTransform> place) {
        constexpr float INSET = 20;
        auto page = place->object->Add<SettingsEntityInfo>();
        page->titleText = AddText(place, "What", "", TITLE_SIZE, Align::MiddleLeft, MAIN);
        page->titleText->style.bold = true;
        AtTop(page->titleText->transform.As<RectTransform>(), 0, ROW);
        auto between = Fill(AddRect(place, "Info"), 0, BUTTON_HEIGHT + GAP, 0, ROW + GAP);
        const ScrollList list = AddScrollList(between, "Scroll");
        page->view = list.view;
        page->list = list.lines;

        page->entityInfoText = AddText(list.content, "Text", "");
        page->boxTitle = AddListLine(list, "Box");
        page->boxTitle->SetColors(TITLE, TITLE);
        page->boxTitle->words->color = TITLE_TEXT;
        auto row = AddRect(list.content, "Row");
        page->boxRow = row->object->Add<AttributeRow>();
        auto [key, value] = Columns<2>(row);
        page->boxRow->key = AddText(key, "Key", "", TEXT_SIZE, Align::MiddleLeft);
        auto frame = Fill(AddRect(value, "Frame"), 0, 4, 0, 4);
        frame->object->Add<RoundedPanel>()->color = FIELD;
        page->boxRow->frame = frame->object;
        page->boxRow->value = AddText(frame, "Value", "", TEXT_SIZE, Align::MiddleLeft);
        Fill(page->boxRow->value->transform.As<RectTransform>(), INSET, 0, INSET, 0);
        for (auto& words : {page->boxRow->key, page->boxRow->value}) {
            words->style.rich = words->style.wrap = false;
            words->style.dots = true;
        }
        AtTop(row, 0, ROW);
        row->object->SetActive(false);
        page->entityInfoText->object->SetActive(false);

        auto button = AtBottom(AddRect(place, "Button"), 0, BUTTON_HEIGHT);
        page->viewCDefButton = AddButton(button, "Definition", "Show in the list of components");
        AddHint(page->viewCDefButton->object,
                "shows this component's definition\non the page of components");
    });
