#pragma once
// The settings page that searches the warehouse of models. With the keyboard it suggests what one
// may mean; without it, it lists what was found. A press on a line begins to place that model.
// Main thread.

#include <map>

#include "cloud/WarehouseData.h"
#include "engine/gpu/Texture.h"
#include "vrui/KeyboardManager.h"
#include "vrui/ListLine.h"
#include "vrui/MaskVerticalLazyList.h"
#include "vrui/PageDlg.h"

class T_PlaceWarehouseModel;

class WarehouseLine : public engine::Component { // what a line has besides its ListLine
public:
    engine::Ref<ListLine> line;
    engine::Ref<engine::Text> author;
    engine::Ref<engine::RawPicture> thumbnail; // as large as it may get
};
class WarehouseEnd : public engine::Component { // what follows the last line
public:
    engine::Ref<engine::SceneObject> waitIcon; // while a page is on its way, else:
    engine::Ref<engine::Button> loadMoreBtn;
    engine::Ref<engine::Text> message; // below it: nothing was found, or there is no answer
};

class SettingsWarehouse : public PageDlg, public IPressedEnter {
public:
    static constexpr const char* PRIVATE_MODELS = "private models ⌂"; // what to search for them

    // ── Set in the template ──
    engine::Ref<engine::ScrollView> results;
    engine::Ref<MaskVerticalLazyList> list;         // in it
    engine::Ref<WarehouseLine> componentItemPrefab; // samples, these two
    engine::Ref<WarehouseEnd> endPrefab;
    engine::Ref<InputFieldWithClick> searchInputField;
    engine::Ref<engine::RectTransform> keyboardBox, suggestionsRect; // the latter is in the former
    engine::Ref<engine::Button> suggestionsButtonPrefab;             // a sample
    engine::Ref<engine::Text> suggestionsError;
    engine::Ref<GraphicWithClick> besideKeyboard; // a press there shows the results
    engine::Ref<engine::SceneObject> labelNoEdit; // in place of the keyboard
    engine::Ref<T_PlaceWarehouseModel> placeTool;

    void PreparePanel() override;
    void OnPressedEnter(engine::Ref<engine::InputField> field) override { ShowResults(); }
    void OnStart() override;

private:
    void SearchFieldClear();
    void SearchFieldValueChanged(const std::string& value);
    void ShowKeyboard();
    void ShowResults();
    void ShowResultPage();
    bool IsKeyboardBoxActive() const;

    void SetSuggestions(const std::string& text); // one a line
    void SetSuggestionsError(const std::string& message);
    engine::Ref<engine::Button> SuggestionButton(size_t index);

    void FillEnd(WarehouseEnd& end, const std::shared_ptr<WarehouseData::SearchResult>& result);
    void AskForNextPage(const std::shared_ptr<WarehouseData::SearchResult>& result);
    void FillLine(WarehouseLine& row, const WarehouseData::Model& model, int index);
    void AddMissingIcon(const WarehouseData::Model& model, engine::Ref<WarehouseLine> row);
    engine::Task InstallIcon(WarehouseData::Model model, engine::Ref<WarehouseLine> row);
    void PlaceWarehouseModel(engine::Ref<Controller> ctrl, engine::Ref<ListLine> line,
                             const WarehouseData::Model& model);

    bool pending_show_result_page = false; // when the page shows again
    std::string _last_search_value;        // for which suggestions were asked
    std::map<WarehouseData::Model, engine::Owned<engine::Texture>> current_icons;
    int frame_of_most_recent_icon_load = -1;
    int end_item = 0; // of the list
};
BOOST_DESCRIBE_STRUCT(WarehouseLine, (engine::Component), (line, author, thumbnail))
BOOST_DESCRIBE_STRUCT(WarehouseEnd, (engine::Component), (waitIcon, loadMoreBtn, message))
BOOST_DESCRIBE_STRUCT(SettingsWarehouse, (PageDlg),
                      (results, list, componentItemPrefab, endPrefab, searchInputField, keyboardBox,
                       suggestionsRect, suggestionsButtonPrefab, suggestionsError, besideKeyboard,
                       labelNoEdit, placeTool))
