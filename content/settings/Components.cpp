// The list of components, each with its picture.

#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"
#include "settings/SettingsComponents.h"

using namespace engine;
using namespace parts;

static const bool COMPONENTS =
    AddSettingsPage(SettingsPage::Components, "Components", [](Ref<RectTransform> place) {
        constexpr float LINE = 104, PICTURE = 88, INSET = 10;
        auto page = place->object->Add<SettingsComponents>();
        const ScrollList list = AddScrollList(place, "Components");
        auto line = AddListLine(list, "Component", LINE);
        auto rect = line->transform.As<RectTransform>();
        AddLineKnob(line, "Knob");

        auto frame = AddRect(rect, "RawImage");
        frame->SetAnchors({0, 0.5f}, {0, 0.5f});
        frame->SetOffsets({INSET, -PICTURE / 2}, {INSET + PICTURE, PICTURE / 2});
        auto picture = frame->object->Add<RawPicture>();
        picture->color = TRACK; // until the desktop has sent it
        picture->raycast_target = false;
        auto words = line->words->transform.As<RectTransform>();
        words->SetOffsets({2 * INSET + PICTURE + GAP, 0}, words->OffsetMax());

        auto mask = AddRect(rect, "Mask");
        auto look = mask->object->Add<Picture>();
        look->color = MAIN;
        AddText(mask, "Text", "Put it into the model", TEXT_SIZE, Align::MiddleCenter, TITLE_TEXT)
            ->raycast_target = false;
        mask->object->SetActive(false);
        line->mask = mask->object;

        page->lines = list.lines;
        page->sample = line;
        page->noneText = AddListNote(list, "None", "There are no components to put into the model");
        page->placeTool = place->object->Add<T_PlaceComponent>();
        page->placeTool->copyMat = Resource<Material>("Pointers/Green");
    });

ENGINE_TEMPLATE("ComponentRecords", [](SceneObject& root) { root.Add<ComponentRecords>(); })
