#include "cloud/SettingsWarehouse.h"

#include "cloud/T_PlaceWarehouseModel.h"
#include "core/SceneLoader.h"
#include "core/Trimmed.h"
#include "engine/frame/Frame.h"
#include "engine/platform/Text.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "tools/framework/PopupDialogTool.h"
#include "tools/framework/ToolDriver.h"

using namespace engine;

ENGINE_COMPONENT(WarehouseLine)
ENGINE_COMPONENT(WarehouseEnd)
ENGINE_COMPONENT(SettingsWarehouse)

namespace {

using Found = WarehouseData::Model;

constexpr const char* NETWORK_PROBLEM = "Network problem — ";

// The desktop fetches them, which the headset's own engine can't.
bool CanPlaceModels()
{
    return ExecuteOp::CanExecuteOperations() &&
           !SceneLoader::Get<NetworkConn>()->IsStandaloneEditing();
}

// As large as its shape allows, in the middle of its place.
void ShowThumbnail(RawPicture& picture, const Ref<Texture>& texture)
{
    auto rect = picture.transform.As<RectTransform>();
    const Rect place = rect->Parent().As<RectTransform>()->Area();
    const Vector2 size(float(texture->Width()), float(texture->Height()));
    const float scale = std::min(place.width / size.x, place.height / size.y);
    rect->SetOffsets(-size * scale / 2.0f, size * scale / 2.0f);
    picture.texture = texture;
    picture.color = {1, 1, 1, 1};
}

} // namespace

// ── Two modes ──

void SettingsWarehouse::OnStart()
{
    auto on_page = [page = Ref(this)](void (SettingsWarehouse::*does)()) {
        return [page, does] {
            if (page)
                ((*page).*does)();
        };
    };
    searchInputField->on_changed.Add([page = Ref(this)](const std::string& value) {
        if (page)
            page->SearchFieldValueChanged(value);
    });
    searchInputField->onClick = on_page(&SettingsWarehouse::ShowKeyboard);
    besideKeyboard->onPointerDown = on_page(&SettingsWarehouse::ShowResults);
}

void SettingsWarehouse::PreparePanel()
{
    const bool pending = std::exchange(pending_show_result_page, false);
    if (Trimmed(searchInputField->Value()).empty())
        SearchFieldClear();
    else if (pending)
        ShowResultPage();
}

void SettingsWarehouse::SearchFieldClear()
{
    searchInputField->SetSilently("");
    _last_search_value.clear();
    SetSuggestions("");
    ShowKeyboard();
}

bool SettingsWarehouse::IsKeyboardBoxActive() const
{
    return keyboardBox->object->Active();
}

void SettingsWarehouse::ShowKeyboard()
{
    list->ClearItemsList();
    results->object->SetActive(false);
    const bool can_place = CanPlaceModels();
    keyboardBox->object->SetActive(can_place);
    labelNoEdit->SetActive(!can_place);
    besideKeyboard->object->SetActive(can_place);
    searchInputField->interactable = can_place;
    if (!can_place)
        return;
    if (searchInputField->Value() == PRIVATE_MODELS)
        searchInputField->Set("");
    searchInputField->Focus(true);
}

void SettingsWarehouse::ShowResults()
{
    keyboardBox->object->SetActive(false);
    besideKeyboard->object->SetActive(false);
    results->object->SetActive(true);
    results->SetPosition({0, 1});
    ShowResultPage();
}

// ── Suggestions ──

void SettingsWarehouse::SearchFieldValueChanged(const std::string& value)
{
    const std::string search = value == PRIVATE_MODELS ? "" : Trimmed(value);
    if (search == _last_search_value)
        return;
    _last_search_value = search;
    WarehouseData::QuerySuggestions(
        search, [page = Ref(this), search](bool error, const std::string& text) {
            SceneLoader::OneShotEvent([page, search, error, text] {
                if (!page || !page->IsKeyboardBoxActive() ||
                    Trimmed(page->searchInputField->Value()) != search)
                    return;
                if (error)
                    page->SetSuggestionsError(text);
                else
                    page->SetSuggestions(text);
            });
        });
}

Ref<Button> SettingsWarehouse::SuggestionButton(size_t index)
{
    if (int(index) < suggestionsRect->ChildCount())
        return suggestionsRect->Child(int(index))->object->Get<Button>();
    auto button = Instantiate(suggestionsButtonPrefab, suggestionsRect);
    button->on_click.Add([page = Ref(this), button] {
        if (!page)
            return;
        const Text& label = *button->words.As<Text>();
        page->searchInputField->Set(label.style.rich ? PRIVATE_MODELS : label.text);
        page->ShowResults();
    });
    return button;
}

// In two rows, as far as there is room. The first one ends with the button for one's own models.
void SettingsWarehouse::SetSuggestions(const std::string& text)
{
    constexpr float AROUND = 30, APART = 40, FOR_PRIVATE = 142, PRIVATE = 102;
    std::vector<std::string_view> suggestions = Split(text, "\n");
    std::erase(suggestions, "");
    for (int i = suggestionsRect->ChildCount(); i-- > int(suggestions.size()) + 1;)
        DestroyNow(suggestionsRect->Child(i)->object);
    suggestionsError->object->SetActive(false);

    const Rect area = suggestionsRect->Area();
    auto show = [&](const Ref<Button>& button, std::string label, bool rich) {
        Text& words = *button->words.As<Text>();
        words.text = std::move(label);
        words.style.rich = rich;
        button->object->SetActive(true);
        return words.Preferred({area.width, area.height}).x;
    };
    auto place = [](const Ref<Button>& button, Vector2 at, float width) {
        auto rect = button->transform.As<RectTransform>();
        const float height = rect->Area().height;
        rect->SetOffsets({at.x, at.y - height}, {at.x + width, at.y});
    };
    float in_first = 0, in_second = 0;
    for (size_t i = 0; i < suggestions.size(); ++i) {
        const auto button = SuggestionButton(i);
        const float width = show(button, std::string(suggestions[i]), false) + AROUND;
        if (in_first + width <= area.width - FOR_PRIVATE) {
            place(button, {in_first, 0}, width);
            in_first += width + APART;
        } else if (in_second + width < area.width) {
            place(button, {in_second, -area.height}, width);
            in_second += width + APART;
        } else {
            button->object->SetActive(false);
        }
    }
    const auto own = SuggestionButton(suggestions.size());
    const float width =
        suggestions.empty() ? show(own, " private models ", true) + PRIVATE : PRIVATE;
    show(own, suggestions.empty() ? PRIVATE_MODELS : "<size=70>⌂</size>", true);
    place(own, {area.width - width, 0}, width);
}

void SettingsWarehouse::SetSuggestionsError(const std::string& message)
{
    for (auto& button : suggestionsRect->Children())
        DestroyNow(button->object);
    suggestionsError->text = NETWORK_PROBLEM + message;
    suggestionsError->object->SetActive(true);
}

// ── What was found ──

void SettingsWarehouse::AskForNextPage(const std::shared_ptr<WarehouseData::SearchResult>& result)
{
    auto came = [page = Ref(this)] {
        if (page && !page->IsKeyboardBoxActive()) // else it shows with the next search for it
            page->ShowResultPage();
    };
    auto failed = [page = Ref(this)] {
        if (page)
            page->list->RebuildItem(page->end_item);
    };
    result->QueryNextPage(came, failed);
}

void SettingsWarehouse::ShowResultPage()
{
    if (!object->Active()) {
        pending_show_result_page = true;
        return;
    }
    list->ClearItemsList();
    const std::string search = Trimmed(searchInputField->Value());
    if (search.empty())
        return;
    const auto result = WarehouseData::GetSearchResult(search, search == PRIVATE_MODELS);
    if (!result->WasAsked())
        AskForNextPage(result);

    std::map<Found, Owned<Texture>> kept;
    for (const Found& model : result->Models()) {
        if (auto icon = current_icons.extract(model))
            kept.insert(std::move(icon));
        const int index = list->ItemsCount();
        list->AddLine<WarehouseLine>(componentItemPrefab,
                                     [page = Ref(this), model, index](WarehouseLine& row) {
                                         if (page)
                                             page->FillLine(row, model, index);
                                     });
    }
    current_icons = std::move(kept);
    end_item =
        list->AddLine<WarehouseEnd>(endPrefab, [page = Ref(this), result](WarehouseEnd& end) {
            if (page)
                page->FillEnd(end, result);
        });
}

void SettingsWarehouse::FillEnd(WarehouseEnd& end,
                                const std::shared_ptr<WarehouseData::SearchResult>& result)
{
    const bool waits = result->IsWaiting();
    end.waitIcon->SetActive(waits);
    end.loadMoreBtn->object->SetActive(!waits);
    end.message->text = result->Failure()                    ? NETWORK_PROBLEM + *result->Failure()
                        : !waits && result->Models().empty() ? "No models found"
                                                             : "";
    end.loadMoreBtn->on_click.Add([page = Ref(this), result] {
        if (!page)
            return;
        page->AskForNextPage(result);
        page->list->RebuildItem(page->end_item);
    });
}

void SettingsWarehouse::FillLine(WarehouseLine& row, const Found& model, int index)
{
    ListLine& line = *row.line;
    line.words->text = model->name;
    row.author->text = model->author.empty() ? "" : "by " + model->author;
    if (model->model_size > 0)
        line.object->Add<HintInPopupDialog>()->hint =
            T_PlaceWarehouseModel::GetModelSizeHint(model->model_size);
    line.SetColors({1, 1, 1, index % 2 == 0 ? 0.4f : 0.6f}, {1, 1, 1, 1});
    line.onPointerDown = [page = Ref(this), line = Ref(&line), model, index] {
        if (!page)
            return;
        page->list->ScrollToBringItemIntoView(index);
        auto begin = [page, line, model, ctrl = PopupDialogCanvas::most_recent_ctrl()] {
            if (page && ctrl)
                page->PlaceWarehouseModel(ctrl, line, model);
        };
        SceneLoader::OneShotEvent(begin); // when the dialog has seen the press
    };
    if (const auto icon = current_icons.find(model); icon != current_icons.end())
        ShowThumbnail(*row.thumbnail, icon->second.Get());
    else
        AddMissingIcon(model, Ref(&row));
}

void SettingsWarehouse::AddMissingIcon(const Found& model, Ref<WarehouseLine> row)
{
    if (!model->thumbnail_data.empty()) {
        StartTask(Ref<Component>(this), InstallIcon(model, row));
        return;
    }
    // In place of an older line's for the same model. The model may outlive the page.
    model->thumbnail_ready_callback = [page = Ref(this), row, weak = std::weak_ptr(model)] {
        if (const Found model = weak.lock(); model && page && page->Running() && row)
            page->AddMissingIcon(model, row);
    };
}

Task SettingsWarehouse::InstallIcon(Found model, Ref<WarehouseLine> row)
{
    constexpr int LARGEST_SIDE = 256; // pixels
    do {                              // one picture in each frame
        co_await NextFrame();
    } while (frame_of_most_recent_icon_load == Frame::Number());
    if (!row)
        co_return;
    frame_of_most_recent_icon_load = Frame::Number();
    auto icon = current_icons.find(model);
    if (icon == current_icons.end()) {
        const auto picture = DecodeImage(model->thumbnail_data, LARGEST_SIDE);
        if (!picture)
            co_return;
        icon = current_icons.emplace(model, Texture::Create(*picture)).first;
    }
    ShowThumbnail(*row->thumbnail, icon->second.Get());
}

void SettingsWarehouse::PlaceWarehouseModel(Ref<Controller> ctrl, Ref<ListLine> line,
                                            const Found& model)
{
    if (ExecuteOp::ReportIfWeCannotExecuteOperations())
        return;
    if (!CanPlaceModels()) // any more: it was found when a desktop was connected
        return ShowKeyboard();
    ToolDriver::CancelFollowTool();
    PopupDialogTool::StopAllTrackers(); // so that the tool gets the hand
    placeTool->mdl = model;
    auto cover = [line](bool on) {
        if (line)
            line->mask->SetActive(on);
    };
    cover(true);
    placeTool->reenable = [cover] { cover(false); };
    ToolBase::StartUsingTool(*placeTool, *ctrl, false);
}
