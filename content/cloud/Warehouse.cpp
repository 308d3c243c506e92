// The page that searches for models, and the box that stands where one will be placed.

#include "cloud/SettingsWarehouse.h"
#include "cloud/T_PlaceWarehouseModel.h"
#include "content/OverlayIds.h"
#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"

using namespace engine;
using namespace parts;

ENGINE_MATERIAL("Cloud/Box", "UnlitTransparent",
                [](Material& m) { m.Set("_Color", Color{0.85f, 0.6f, 0.3f, 0.55f}); })
ENGINE_TEMPLATE("Cloud/Warehouse Box", [](SceneObject& root) {
    constexpr float SIDE = 0.3f; // metres
    root.Add<O_Pointer>()->overlay_id = OV_WAREHOUSE_BOX;
    auto box = SceneObject::Create("Box", root.transform);
    box->transform->SetLocalPosition({0, SIDE / 2, 0});
    box->transform->SetLocalScale(Vector3(SIDE));
    box->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
    box->Add<MeshRenderer>()->materials = {Resource<Material>("Cloud/Box")};
})

namespace {

constexpr float BELOW_KEYS = 160;
constexpr float FIELD_HEIGHT = 84, SUGGESTIONS = 88; // a row of them, with what is below it

void AddKeyboardBox(SettingsWarehouse& page, Ref<RectTransform> place)
{
    constexpr float WIDTH = 1090, SCALE = WIDTH / KEYBOARD.x;
    const auto box = page.keyboardBox =
        AtTop(AddRect(place, "Keyboard"), FIELD_HEIGHT + GAP, 2 * SUGGESTIONS + SCALE * KEYBOARD.y);
    page.suggestionsRect = AtTop(AddRect(box, "Suggestions"), 0, SUGGESTIONS);
    page.suggestionsError = AddText(box, "Network Problem", "", TEXT_SIZE, Align::UpperLeft);
    page.suggestionsError->style.rich = false;
    AtTop(page.suggestionsError->transform.As<RectTransform>(), 0, 2 * SUGGESTIONS);
    page.suggestionsError->object->SetActive(false);
    auto sample = AddButton(box, "Suggestion", "");
    sample->object->SetActive(false);
    auto rect = sample->transform.As<RectTransform>();
    rect->SetAnchors({0, 1}, {0, 1});
    rect->SetOffsets({0, GAP - SUGGESTIONS}, {100, 0});
    page.suggestionsButtonPrefab = sample;

    auto keys = AddRect(box, "Keys");
    keys->SetPivot({0, 0});
    keys->SetAnchors({0, 0}, {0, 0});
    keys->SetOffsets({0, 0}, KEYBOARD);
    keys->SetLocalScale(Vector3(SCALE));
    AddKeyboard(keys);
}

Ref<WarehouseLine> AddModelLine(const ScrollList& list)
{
    constexpr float LINE = 156, PICTURE_WIDTH = 184, PICTURE_HEIGHT = 136, INSET = 10;
    auto line = AddListLine(list, "Model", LINE);
    auto rect = line->transform.As<RectTransform>();
    auto parts = line->object->Add<WarehouseLine>();
    parts->line = line;

    auto frame = AddRect(rect, "Frame");
    frame->SetAnchors({0, 0.5f}, {0, 0.5f});
    frame->SetOffsets({INSET, -PICTURE_HEIGHT / 2}, {INSET + PICTURE_WIDTH, PICTURE_HEIGHT / 2});
    parts->thumbnail = InMiddle(AddRect(frame, "Thumbnail"), {PICTURE_WIDTH, PICTURE_HEIGHT})
                           ->object->Add<RawPicture>();
    parts->thumbnail->color = TRACK; // until it has come
    parts->thumbnail->raycast_target = false;

    const float left = 2 * INSET + PICTURE_WIDTH + GAP;
    Fill(line->words->transform.As<RectTransform>(), left, LINE / 2, GAP, 0);
    line->words->style.align = Align::LowerLeft;
    parts->author = AddText(rect, "Author", "", SMALL_SIZE, Align::UpperLeft, QUIET_TEXT);
    Fill(parts->author->transform.As<RectTransform>(), left, 0, GAP, LINE / 2 + 6);
    parts->author->raycast_target = parts->author->style.wrap = parts->author->style.rich = false;
    parts->author->style.dots = true;

    auto mask = AddRect(rect, "Mask");
    mask->object->Add<Picture>()->color = MAIN;
    AddText(mask, "Text", "Put it into the model", TEXT_SIZE, Align::MiddleCenter, TITLE_TEXT)
        ->raycast_target = false;
    mask->object->SetActive(false);
    line->mask = mask->object;
    return parts;
}

Ref<WarehouseEnd> AddEnd(const ScrollList& list)
{
    constexpr float LINE = 100, MESSAGE = 60, SIGN = 80;
    auto whole = AtTop(AddRect(list.content, "End"), 0, LINE + MESSAGE);
    whole->object->SetActive(false);
    auto end = whole->object->Add<WarehouseEnd>();
    end->message = AddText(whole, "Message", "", TEXT_SIZE, Align::MiddleCenter, QUIET_TEXT);
    AtBottom(end->message->transform.As<RectTransform>(), 0, MESSAGE);
    end->message->raycast_target = end->message->style.wrap = end->message->style.rich = false;
    end->message->style.dots = true;
    auto rect = AtTop(AddRect(whole, "Now"), 0, LINE);
    auto wait = InMiddle(AddRect(rect, "Wait"), {SIGN, SIGN});
    AddText(wait, "Sign", "↻", int(SIGN), Align::MiddleCenter, MAIN)->raycast_target = false;
    wait->object->Add<WaitIconRotation>();
    end->waitIcon = wait->object;
    end->loadMoreBtn = AddButton(rect, "Load More", "Load more");
    InMiddle(end->loadMoreBtn->transform.As<RectTransform>(), {360, BUTTON_HEIGHT});
    return end;
}

} // namespace

static const bool WAREHOUSE =
    AddSettingsPage(SettingsPage::Warehouse, "Warehouse", [](Ref<RectTransform> place) {
        auto page = place->object->Add<SettingsWarehouse>();
        page->searchInputField = AddInputField(place, "Search", "search for models...");
        AtTop(page->searchInputField->transform.As<RectTransform>(), 0, FIELD_HEIGHT);

        const ScrollList list =
            AddScrollList(Fill(AddRect(place, "Results"), 0, 0, 0, FIELD_HEIGHT + GAP), "Models");
        page->results = list.view;
        page->list = list.lines;
        page->componentItemPrefab = AddModelLine(list);
        page->endPrefab = AddEnd(list);

        auto beside = Fill(AddRect(place, "Beside Keyboard"), 0, 0, 0, FIELD_HEIGHT + GAP);
        page->besideKeyboard = beside->object->Add<GraphicWithClick>();
        auto advice = AddText(beside, "Advice", "Enter, or a suggestion, shows the models",
                              TEXT_SIZE, Align::LowerCenter, QUIET_TEXT);
        advice->raycast_target = false;
        Fill(advice->transform.As<RectTransform>(), 0, BELOW_KEYS);
        AddKeyboardBox(*page, place);

        auto alone = AddText(place, "No Editing",
                             "Models from the warehouse are placed into the model that you edit "
                             "with your desktop computer. Connect it first.",
                             TEXT_SIZE, Align::MiddleCenter, QUIET_TEXT);
        Fill(alone->transform.As<RectTransform>(), MARGIN, 0, MARGIN, 0);
        page->labelNoEdit = alone->object;

        page->placeTool = place->object->Add<T_PlaceWarehouseModel>();
        page->placeTool->warehouseBoxPrefab = Resource<O_Pointer>("Cloud/Warehouse Box");
    });
