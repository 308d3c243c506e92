// The model's scenes, below the way back to the warehouse; then how the model stands in the room.

#include "settings/SettingsScenes.h"
#include "content/navigation/HallSign.h"
#include "content/tools/framework/ToolSigns.h"
#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"

using namespace engine;
using namespace parts;

static const bool SCENES =
    AddSettingsPage(SettingsPage::Scenes, "Scenes", [](Ref<RectTransform> place) {
        constexpr float NOTICE = 64, BELOW = ROW + BETWEEN_ROWS + BUTTON_HEIGHT;
        constexpr float SIGN = 52, INSET = 14;
        constexpr Color WARNING{0.72f, 0.2f, 0, 1};
        auto page = place->object->Add<SettingsScenes>();

        auto above = Fill(AddRect(place, "Scenes"), 0, BELOW + GAP);
        page->cantTeleportText =
            AddText(above, "Locked", "The model is locked in the room: unlock it to teleport",
                    TEXT_SIZE, Align::MiddleLeft, WARNING);
        AtTop(page->cantTeleportText->transform.As<RectTransform>(), 0, NOTICE);
        page->scrollViewRtr = AddRect(above, "List");
        const ScrollList list = AddScrollList(page->scrollViewRtr, "Scroll");
        page->list = list.lines;
        page->scrollView = list.view;
        page->addScenesTool = page->object->Add<T_PickNewScenes>();
        page->addScenesTool->captureScenePointer = Resource<O_Pointer>("Settings/New Scene");

        page->warehouseItemsPrefab = AddListLine(list, "Warehouse");
        auto words = page->warehouseItemsPrefab->words;
        words->text = "Back to the warehouse";
        Fill(words->transform.As<RectTransform>(), INSET + SIGN + INSET, 0, GAP, 0);
        auto sign = AddRect(page->warehouseItemsPrefab->transform.As<RectTransform>(), "Hall");
        sign->SetAnchors({0, 0.5f}, {0, 0.5f});
        sign->SetOffsets({INSET, -SIGN / 2}, {INSET + SIGN, SIGN / 2});
        auto hall = sign->object->Add<Picture>();
        hall->texture = signs::Drawing(HALL_SIGN);
        hall->color = MAIN;
        hall->material = Resource<Material>("Dialogs/Drawing");
        hall->raycast_target = false;

        page->sceneItemPrefab = AddListLine(list, "Scene");
        AddLineKnob(page->sceneItemPrefab, "Knob");

        auto add = AddButton(list.content, "Add Scene", "Add scenes...");
        AtTop(add->transform.As<RectTransform>(), 0, ROW);
        add->object->SetActive(false);
        page->addScenesPrefab = add;

        Rows below(AtBottom(AddRect(place, "Model"), 0, BELOW));
        page->rotateWorldToggle =
            AddToggle(below.Next(), "RotateWorld", "Scenes turn the model to where I look");
        auto [position, orientation] = Columns<2>(below.Next(BUTTON_HEIGHT));
        auto lock = AddButton(position, "Position", "Lock model position...");
        lock->on_click.Bind(page, [](SettingsScenes& scenes) { scenes.PositionModelInSpace(); });
        page->posButtonText = lock->words.As<Text>();
        page->orientationButton = AddButton(orientation, "Orientation", "Reset orientation");
        page->orientationButton->on_click.Bind(
            page, [](SettingsScenes& scenes) { scenes.ResetOrientation(); });
    });
