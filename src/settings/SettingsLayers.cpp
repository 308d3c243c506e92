#include "settings/SettingsLayers.h"

#include <algorithm>
#include <map>
#include <set>

#include "core/Options.h"
#include "core/SceneLoader.h"
#include "engine/platform/Text.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "settings/LayersAndScenes.h"
#include "tools/framework/PopupDialogTool.h"
#include "tools/framework/ToolDriver.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/SettingsDialog.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(LayerLine)
ENGINE_COMPONENT(SettingsLayers)
ENGINE_COMPONENT(LayersWatch)

namespace {

using Layer = SettingsLayers::Layer;

constexpr const char* DEFAULT_LAYER = "Layer0";
constexpr float HIDDEN = 0.57f; // opacity
constexpr Color FIXED{0.6f, 0.62f, 0.66f, 1};

Model& TheModel()
{
    return *SceneLoader::Get<Model>();
}
NetworkConn& Link()
{
    return *SceneLoader::Get<NetworkConn>();
}
bool ModelKnowsTags() // else the headset's own engine edits it
{
    return Link().CanExecute(*NewRecord<SettingsLayers::KAddLayer>());
}
bool CanEdit()
{
    return Link().IsConnectedForEdits() && ModelKnowsTags();
}
std::string& NotesLayer()
{
    return Options::Current().current_notes_layer_name;
}

void Send(RecordList edit)
{
    ExecuteOp::ExecuteOperations(ExecuteOp::GetNativeGroupTransform(), std::move(edit));
}

Record ChangeFolder(const Model::Layer& folder, const char* op)
{
    auto change = NewRecord<SettingsLayers::KChangeLFolder>();
    change->id = folder.entity_id;
    change->op = op;
    return change;
}

void DeleteLayer(const std::string& name, bool remove_geometry)
{
    auto remove = NewRecord<SettingsLayers::KDeleteLayer>();
    remove->name = name;
    remove->remove_geometry = remove_geometry ? 1 : 0;
    Send({remove, KApplyGeometry::Named("Delete tag")});
}

void TransferNotes(const std::string& old_layer, const std::string& new_layer)
{
    auto transfer = NewRecord<SettingsLayers::KLayerTransferNotes>();
    transfer->old_layer = old_layer;
    transfer->new_layer = new_layer;
    Send({transfer, KApplyGeometry::Named("Change tag of notes")});
}

void ChooseForNotes(const Layer& layer, bool is_first)
{
    NotesLayer() = layer->name;
    if (!layer->Visible())
        SettingsLayers::ChangeLayerVisibility(is_first, layer, true, true);
    SceneLoader::OneShotEvent([] { SettingsDialog::RefreshPage<SettingsLayers>(); });
}

void ExpandOrCollapse(const Layer& folder)
{
    SceneLoader::OneShotEvent([folder] {
        folder->expanded = !folder->expanded;
        SettingsLayers::UpdatedLayerList();
    });
}

} // namespace

// ── The tags ──

std::string SettingsLayers::DisplayName(const std::string& name)
{
    return name == DEFAULT_LAYER ? "Untagged" : name;
}

std::vector<SettingsLayers::Line> SettingsLayers::LinesOf(const std::vector<Layer>& all_layers)
{
    if (all_layers.empty())
        return {};
    std::map<Layer, std::vector<Layer>> content; // of each folder; of none: the top level
    std::set<Layer> placed;
    for (size_t i = 1; i < all_layers.size(); ++i) {
        Layer item = all_layers[i];
        content[item->folder].push_back(item);
        for (item = item->folder; item && placed.insert(item).second; item = item->folder)
            content[item->folder].push_back(item);
    }

    std::vector<Line> lines{{all_layers[0]}};
    auto add = [&](auto& add, const Layer& folder, int level) -> void {
        std::vector<Layer>& items = content[folder];
        std::stable_sort(items.begin(), items.end(), [](const Layer& a, const Layer& b) {
            return a->is_folder != b->is_folder ? a->is_folder : CompareText(a->name, b->name) < 0;
        });
        for (const Layer& item : items) {
            lines.push_back({item, level});
            if (item->is_folder) {
                if (item->expanded)
                    add(add, item, level + 1);
                ++lines.back().folders_end;
            }
        }
    };
    add(add, nullptr, 0);
    return lines;
}

void SettingsLayers::UpdatedLayerList()
{
    const auto& layers = TheModel().all_layers;
    const auto chosen = std::find_if(layers.begin(), layers.end(), [](const Layer& layer) {
        return layer->name == NotesLayer();
    });
    if (chosen == layers.end() || !(*chosen)->Visible())
        NotesLayer() = layers.empty() ? "" : layers[0]->name;
    if (auto page = SettingsDialog::GetPage<SettingsLayers>())
        page->PreparePanelAfterMouseUp();
}

void LayersWatch::OnCreated()
{
    on_layers = LayersAndScenes::LayersChanged().Add([] { SettingsLayers::UpdatedLayerList(); });
    on_new_model = Model::Begins().Add([watch = Ref(this)] {
        if (watch)
            StartTask(watch, CheckOnceLoaded());
    });
}
void LayersWatch::OnDestroyed()
{
    LayersAndScenes::LayersChanged().Remove(on_layers);
    Model::Begins().Remove(on_new_model);
}

// Its tags may still come, and the one that was chosen among them; or none come at all.
Task LayersWatch::CheckOnceLoaded()
{
    auto is_loaded = [] { return Link().model_is_updating == false; };
    co_await Until(is_loaded);
    SettingsLayers::UpdatedLayerList();
}

// ── The page ──

void SettingsLayers::PreparePanel()
{
    constexpr float BETWEEN_LINES = 6, AFTER_FOLDER = 12, BEFORE_BUTTON = 14, INDENT = 54;
    const bool can_edit = CanEdit(), own_layers = TheModel().cloud_layers;
    list->ClearItemsList();
    const Ref<SettingsLayers> page = this;
    bool is_first = true;
    for (const auto& [item, level, folders_end] : LinesOf(TheModel().all_layers)) {
        const bool switchable = can_edit && !is_first;
        auto fill = [page, item, is_first, switchable, own_layers](LayerLine& line) {
            if (item->is_folder) {
                page->FillLine(line, item, switchable);
                page->FillFolder(line, item);
            } else {
                page->FillLine(line, item, switchable || own_layers);
                page->FillLayer(line, item, is_first);
            }
        };
        list->AddLine<LayerLine>(item->is_folder ? folderItemPrefab : layerItemPrefab, fill,
                                 INDENT * float(level));
        list->AddGap(BETWEEN_LINES + AFTER_FOLDER * float(folders_end));
        is_first = false;
    }
    list->AddGap(BEFORE_BUTTON);
    if (Link().IsViewingCloudModel() && !own_layers)
        list->AddLine<Text>(helpText, [](Text&) {});
    else
        list->AddLine<Button>(addLayerPrefab, [can_edit](Button& button) {
            button.interactable = can_edit;
            if (!ModelKnowsTags())
                button.object->Add<HintInPopupDialog>()->hint = NetworkConn::NOT_LOCALLY;
            button.on_click.Add([] { AddLayer(nullptr); });
        });
}

void SettingsLayers::FillLine(LayerLine& line, const Layer& item, bool switchable)
{
    Toggle& toggle = *line.visible;
    const bool is_first = item == TheModel().all_layers.at(0);
    toggle.Connect(item->self_visible, [item, is_first](bool visible) {
        ChangeLayerVisibility(is_first, item, visible, false);
    });
    toggle.interactable = switchable;
    if (!switchable) {
        toggle.mark->color = FIXED;
        if (auto hint = toggle.object->Get<HintInPopupDialog>())
            Destroy(hint);
    }
    if (!item->Visible())
        line.line->words->color.a = toggle.mark->color.a = HIDDEN;
}

void SettingsLayers::FillLayer(LayerLine& line, const Layer& layer, bool is_first)
{
    constexpr Color NOT_CHOSEN{1, 1, 1, 0}, MIGHT_BE{1, 1, 1, 0.5f};
    line.line->words->text = DisplayName(layer->name);
    line.menu->onPointerDown = [page = Ref(this), layer] { page->ShowMenu(layer); };
    line.notes->object->SetActive(!TheModel().cloud_layers);
    if (layer->name != NotesLayer()) {
        line.notes->resting = NOT_CHOSEN;
        line.notes->lit = MIGHT_BE;
    }
    line.notes->onPointerDown = [layer, is_first] { ChooseForNotes(layer, is_first); };
    if (!CanEdit())
        std::erase(line.line->onlyTouched, line.group->object);
    line.group->onPointerDown = [page = Ref(this), whole = line.line, layer] {
        StartTask(page, ApplyLayer(page, PopupDialogCanvas::most_recent_ctrl(), whole, layer));
    };
}

void SettingsLayers::FillFolder(LayerLine& line, const Layer& folder)
{
    line.line->words->text = folder->name;
    line.menu->onPointerDown = [page = Ref(this), folder] { page->ShowFolderMenu(folder); };
    if (folder->expanded)
        line.expand->icon->transform->SetLocalRotation(Euler({0, 0, -90}));
    line.expand->onPointerDown = [folder] { ExpandOrCollapse(folder); };
}

// ── Changes ──

void SettingsLayers::ChangeLayerVisibility(bool is_first, const Layer& item, bool visible,
                                           bool recursive)
{
    const bool with_folders = visible && recursive;
    if (TheModel().cloud_layers) {
        item->self_visible = visible;
        for (auto folder = item->folder; with_folders && folder; folder = folder->folder)
            folder->self_visible = true;
        Link().ChangeVisibleLayers();
        return;
    }
    if (is_first || !CanEdit())
        return;
    const char* op = visible ? "show" : "hide";
    RecordList edit;
    if (item->is_folder) {
        edit.push_back(ChangeFolder(*item, op));
    } else {
        auto change = NewRecord<KChangeLayer>();
        change->name = item->name;
        change->op = op;
        edit.push_back(change);
    }
    for (auto folder = item->folder; with_folders && folder; folder = folder->folder)
        edit.push_back(ChangeFolder(*folder, "show"));
    edit.push_back(KApplyGeometry::Named(visible ? "Show tag" : "Hide tag"));
    Send(std::move(edit));
}

void SettingsLayers::AddLayer(const Layer& folder)
{
    auto add = NewRecord<KAddLayer>();
    add->folder_id = folder ? folder->entity_id : 0;
    Send({add, KApplyGeometry::Named("Add tag")});
}

void SettingsLayers::RenameLayer(const std::string& name)
{
    auto entered = [name](const std::string& new_name) {
        auto rename = NewRecord<KRenameLayer>();
        rename->name = name;
        rename->new_name = new_name;
        Send({rename, KApplyGeometry::Named("Rename tag")->KeepSelected()});
    };
    StartTask(Ref<Component>(this), ShowTextKeypadCoroutine(PopupDialogCanvas::most_recent_ctrl(),
                                                            "Rename Tag", name, entered));
}

void SettingsLayers::ShowMenu(const Layer& layer)
{
    using Item = PopupMenuItem;
    const bool can_edit = CanEdit();
    const std::string name = layer->name, chosen = NotesLayer();
    const bool can_change = can_edit && name != DEFAULT_LAYER;
    std::string target = "—";
    std::string from_here, to_here; // hints
    bool can_move = false;
    if (!ModelKnowsTags()) {
        from_here = to_here = NetworkConn::NOT_LOCALLY;
    } else if (!can_edit) {
        from_here = to_here = "Cannot tag notes inside cloud models";
    } else if (chosen.empty()) {
        from_here = to_here = "Invalid current tag";
    } else if (name == chosen) {
        from_here = to_here =
            "First select the target tag by\nmoving the icon 'Draw notes with this tag'";
    } else {
        can_move = true;
        target = chosen;
        from_here = "Notes with this tag are changed to\nget the currently selected tag";
        to_here = "Notes with the currently selected tag\nare changed to get this tag";
    }
    auto move = [can_move](const std::string& from, const std::string& to, std::string hint) {
        return Item("move notes from '" + DisplayName(from) + "' to '" + DisplayName(to) + "'",
                    Item::ActionIf(can_move, [from, to] { TransferNotes(from, to); }),
                    std::move(hint));
    };
    auto rename = [page = Ref(this), name] {
        if (page)
            page->RenameLayer(name);
    };
    StartTask(Ref<Component>(this),
              ShowMenuCoroutine(
                  {Item("rename...", Item::ActionIf(can_change, rename)),
                   Item("delete tag, move content to Untagged",
                        Item::ActionIf(can_change, [name] { DeleteLayer(name, false); })),
                   Item("delete tag, delete content",
                        Item::ActionIf(can_change, [name] { DeleteLayer(name, true); })),
                   Item::separator(), move(name, target, from_here), move(target, name, to_here)},
                  false));
}

void SettingsLayers::ShowFolderMenu(const Layer& folder)
{
    StartTask(Ref<Component>(this),
              ShowMenuCoroutine(
                  {PopupMenuItem("cannot edit folders for now", PopupMenuItem::Action(),
                                 "Not implemented: making new folders or\nreorganizing tags inside "
                                 "folders"),
                   PopupMenuItem("add new tag inside folder", [folder] { AddLayer(folder); })},
                  false));
}

// The mask stays when edits end meanwhile, until the page is built anew.
Task SettingsLayers::ApplyLayer(Ref<SettingsLayers> page, Ref<Controller> ctrl, Ref<ListLine> line,
                                Layer layer)
{
    co_await NextFrame();
    const Ref<SceneObject> mask = line ? line->mask : Ref<SceneObject>();
    if (mask)
        mask->SetActive(true);
    while (ctrl && ctrl->triggerPressed())
        co_await NextFrame();
    if (!ctrl || ExecuteOp::ReportIfWeCannotExecuteOperations())
        co_return;
    ToolDriver::CancelFollowTool();
    PopupDialogTool::StopAllTrackers();
    page->applyTool->StartTool(layer, [mask] {
        if (mask)
            mask->SetActive(false);
    });
    ToolBase::StartUsingTool(*page->applyTool, *ctrl, true);
}
