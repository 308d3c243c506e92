#include "settings/SettingsScenes.h"

#include "core/MessageBox.h"
#include "core/Offered.h"
#include "core/Options.h"
#include "core/SceneLoader.h"
#include "link/ExecuteOp.h"
#include "link/NetworkConn.h"
#include "model/SceneNames.h"
#include "navigation/Navigation.h"
#include "navigation/Teleporting.h"
#include "settings/LayersAndScenes.h"
#include "vrui/PopupDialogCanvas.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(SettingsScenes)

namespace {

Model& TheModel()
{
    return *SceneLoader::Get<Model>();
}
NetworkConn& Link()
{
    return *SceneLoader::Get<NetworkConn>();
}
bool ModelKnowsScenes() // else the headset's own engine edits it
{
    return Link().CanExecute(*NewRecord<T_PickNewScenes::KAddScene>());
}
bool CanEdit()
{
    return Link().IsConnectedForEdits() && ModelKnowsScenes();
}

void Send(RecordList edit, const char* undo_name)
{
    edit.push_back(KApplyGeometry::Named(undo_name)->KeepSelected());
    ExecuteOp::ExecuteOperations(ExecuteOp::GetNativeGroupTransform(), std::move(edit));
}

Record Renaming(int scene_index, const std::string& old_name, const std::string& new_name)
{
    auto rename = NewRecord<SettingsScenes::KRenameScene>();
    rename->index = scene_index;
    rename->old_name = old_name;
    rename->new_name = new_name;
    return rename;
}

// Shows that a press does nothing.
void SwitchOff(ListLine& line)
{
    constexpr float PALE = 0.45f;
    line.words->color.a = PALE;
    line.SetColors(line.resting, line.resting);
    line.onlyTouched.clear();
}

} // namespace

void SettingsScenes::OnCreated()
{
    Offer<IFixedModelPage>(this);
    on_scenes = LayersAndScenes::ScenesChanged().Add([page = Ref(this)] {
        if (page)
            page->PreparePanelAfterMouseUp();
    });
}
void SettingsScenes::OnDestroyed()
{
    TakeBack<IFixedModelPage>(this);
    LayersAndScenes::ScenesChanged().Remove(on_scenes);
}
void SettingsScenes::ChangedFixedModel()
{
    if (pageActive)
        PreparePanel();
}

// ── The page ──

void SettingsScenes::PreparePanel()
{
    constexpr float BETWEEN_LINES = 6, BEFORE_BUTTON = 14;
    const bool locked = TheModel().fixed_model_position;
    PrepareLocked(locked);
    rotateWorldToggle->Connect(GetOptionRotateWorld(), [](bool on) {
        Options::Current().scene_rotate_world.Set(on);
        MessageBox::WriteRegistry("unity_scene_rotate_world", on ? "1" : "0");
    });

    list->ClearItemsList();
    const Ref<SettingsScenes> page = this;
    list->AddLine<ListLine>(warehouseItemsPrefab, [page, locked](ListLine& line) {
        if (locked)
            SwitchOff(line);
        else
            line.onPointerDown = [page] { page->GoToWarehouse(); };
    });
    int index = 0;
    for (const Model::Scene& scene : TheModel().all_scenes) {
        list->AddGap(BETWEEN_LINES);
        list->AddLine<ListLine>(sceneItemPrefab,
                                [page, locked, index, name = scene.name](ListLine& line) {
                                    line.words->text = name;
                                    if (locked) {
                                        SwitchOff(line);
                                        return;
                                    }
                                    line.onPointerDown = [page, index] { page->GoToScene(index); };
                                    line.onlyTouched.at(0)->Get<Knob>()->onPointerDown =
                                        [page, index, name] { page->ShowMenu(index, name); };
                                });
        ++index;
    }
    list->AddGap(BEFORE_BUTTON);
    const bool can_add = !locked && CanEdit();
    list->AddLine<Button>(addScenesPrefab, [page, can_add](Button& button) {
        button.interactable = can_add;
        if (!ModelKnowsScenes())
            button.object->Add<HintInPopupDialog>()->hint = NetworkConn::NOT_LOCALLY;
        button.on_click.Add([page] { page->AddScenes(); });
    });
    if (addScenesTool->CurrentlyUsingThisTool())
        scrollView->SetPosition({0, 0}); // where the new one stands
}

void SettingsScenes::AddScenes()
{
    const auto ctrl = PopupDialogCanvas::most_recent_ctrl();
    if (ctrl && !ExecuteOp::ReportIfWeCannotExecuteOperations())
        addScenesTool->StartTool(*ctrl);
}

void SettingsScenes::PrepareLocked(bool locked)
{
    const auto notice = cantTeleportText->transform.As<RectTransform>();
    notice->object->SetActive(locked);
    scrollViewRtr->SetOffsets(scrollViewRtr->OffsetMin(), {0, locked ? -notice->Area().height : 0});
    if (!free_look)
        free_look = {posButtonText->text, posButtonText->color};
    posButtonText->text = locked ? "Unlock model position" : free_look->text;
    posButtonText->color = locked ? cantTeleportText->color : free_look->color;
    orientationButton->interactable = !locked;
}

// ── Going there ──

void SettingsScenes::GoToWarehouse()
{
    auto back = std::make_shared<TeleportingBackToWarehouse>();
    for (const auto* layers : {&TheModel().all_layers, &TheModel().all_layer_folders})
        for (const auto& layer : *layers)
            if (layer->self_visible != layer->default_visible) {
                layer->self_visible = layer->default_visible;
                back->change_visible_layers = true;
            }
    back->Start();
    PopupDialogCanvas::Deselect();
}

void SettingsScenes::GoToScene(int scene_index)
{
    const auto& scenes = TheModel().all_scenes;
    if (size_t(scene_index) >= scenes.size())
        return;
    list->ScrollToBringItemIntoView(scene_index + 1); // the warehouse is the first line
    const Model::Scene scene = scenes[size_t(scene_index)];
    if (!CanEdit()) {
        Navigation::TeleportCommand(scene);
        return;
    }
    Navigation::DelayedUpdateOfTeleportCommand(scene);
    auto change = NewRecord<KChangeToScene>();
    change->index = scene_index;
    Link().ExecuteOperations({change}, true);
}

// ── A scene's menu ──

bool SettingsScenes::IsSceneAuto(const std::string& name)
{
    return IsAutomaticScene(name);
}
std::string SettingsScenes::_AddSuffixAuto(const std::string& name)
{
    return IsSceneAuto(name) ? name : name + std::string(SUFFIX_AUTO);
}
std::string SettingsScenes::_RemoveSuffixAuto(const std::string& name)
{
    return IsSceneAuto(name) ? name.substr(0, name.size() - SUFFIX_AUTO.size()) : name;
}

void SettingsScenes::ShowMenu(int scene_index, const std::string& old_name)
{
    using Item = PopupMenuItem;
    const bool can_edit = CanEdit();
    auto rename = [page = Ref(this), scene_index, old_name] {
        if (page)
            page->RenameScene(scene_index, old_name);
    };
    auto swap = [scene_index, old_name] { SwapSceneAuto(scene_index, old_name); };
    auto remove = [scene_index, old_name] { DeleteScene(scene_index, old_name); };
    StartTask(Ref<Component>(this),
              ShowMenuCoroutine(
                  {Item("rename...", Item::ActionIf(can_edit, rename)),
                   Item("go here when opening model", Item::CheckedIf(IsSceneAuto(old_name)),
                        Item::ActionIf(can_edit, swap)),
                   Item::separator(), Item("delete (no undo!)", Item::ActionIf(can_edit, remove))},
                  false));
}

void SettingsScenes::RenameScene(int scene_index, const std::string& old_name)
{
    auto entered = [scene_index, old_name](const std::string& text) {
        const std::string new_name = IsSceneAuto(old_name) ? _AddSuffixAuto(text) : text;
        RenameSceneNow({Renaming(scene_index, old_name, new_name)});
    };
    StartTask(Ref<Component>(this),
              ShowTextKeypadCoroutine(PopupDialogCanvas::most_recent_ctrl(), "Rename Scene",
                                      _RemoveSuffixAuto(old_name), entered));
}

// One scene at most is automatic, so the others lose the mark in the same undo step.
void SettingsScenes::SwapSceneAuto(int scene_index, const std::string& old_name)
{
    RecordList renames;
    const bool was_auto = IsSceneAuto(old_name);
    int index = 0;
    for (const Model::Scene& scene : TheModel().all_scenes) {
        if (!was_auto && index != scene_index && IsSceneAuto(scene.name))
            renames.push_back(Renaming(index, scene.name, _RemoveSuffixAuto(scene.name)));
        ++index;
    }
    renames.push_back(Renaming(scene_index, old_name,
                               was_auto ? _RemoveSuffixAuto(old_name) : _AddSuffixAuto(old_name)));
    RenameSceneNow(std::move(renames));
}

void SettingsScenes::RenameSceneNow(RecordList renames)
{
    Send(std::move(renames), "Rename scene");
}

void SettingsScenes::DeleteScene(int scene_index, const std::string& old_name)
{
    auto remove = NewRecord<KDeleteScene>();
    remove->index = scene_index;
    remove->old_name = old_name;
    Send({remove}, "Delete scene");
}

// ── The model's place in the room ──

void SettingsScenes::PositionModelInSpace()
{
    if (TheModel().fixed_model_position)
        T_FixingModel::ToggleLockToChosenPosition();
    else
        ShowPosMenu();
}

void SettingsScenes::ShowPosMenu()
{
    auto position = [](bool quick) {
        return [quick] {
            if (auto ctrl = PopupDialogCanvas::most_recent_ctrl())
                T_FixingModel::PositionModelInSpace(*ctrl, quick);
        };
    };
    StartTask(
        Ref<Component>(this),
        ShowMenuCoroutine(
            {PopupMenuItem("lock current position", position(true),
                           "Lock the model position.\nUseful notably in passthrough view"),
             PopupMenuItem("fine-tune position...", position(false),
                           "Enter position fine-tuning mode and lock\nthe result.  NOTE: use the "
                           "teleporter\nfirst if you want exact 1:1 scale"),
             PopupMenuItem("go back to previously locked position",
                           PopupMenuItem::ActionIf(T_FixingModel::HasSavedFixedPosition(),
                                                   T_FixingModel::ToggleLockToChosenPosition),
                           "go back to the most recently\nlocked position, and lock it again")},
            false));
}

void SettingsScenes::ResetOrientation()
{
    std::make_shared<TeleportingTurnInPlace>(transform->Position())->Start();
}
