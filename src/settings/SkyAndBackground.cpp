// What surrounds the model outside the warehouse, and what the warehouse looks like.

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/frame/Log.h"
#include "engine/platform/Files.h"
#include "engine/platform/Text.h"
#include "engine/scene/Template.h"
#include "files/FileOpenDialog.h"
#include "link/InboundCommands.h"
#include "link/NetworkConn.h"
#include "navigation/Navigation.h"
#include "navigation/Teleporting.h"
#include "render/CustomWarehouse.h"
#include "settings/SettingsRendering.h"
#include "vrui/MessageBoxDialog.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/SettingsDialog.h"

using namespace engine;

ENGINE_COMPONENT(SurroundingsWatch)

namespace {

constexpr std::string_view FOR_THE_SKY = "skybox:";

RunState<FileOpenDialog::FolderContext> _skybox_folder_context;
RunState<std::optional<std::string>> _awaited_sky; // what the desktop was asked for

bool InWarehouseNow()
{
    return TableauChanger::currentTableau() == TableauChanger::Warehouse;
}
void RefreshSoon()
{
    SceneLoader::OneShotEvent(SettingsDialog::RefreshCurrentPage);
}

void ShowError(const std::string& display_path, const std::string& text)
{
    const std::string name = display_path.substr(display_path.find_last_of("/\\") + 1);
    MessageBoxDialog::Box box{
        .title = "Error", .title_color = MessageBoxDialog::RED, .text = "'" + name + "'\n" + text};
    if (auto dialog = PopupDialogsContainer::GetDialog<SettingsDialog>())
        box.in_front_of = dialog->object;
    MessageBoxDialog::OpenInToolbar(box);
}

void ShowNewSky()
{
    SkyboxPicker::SaveInRegistry();
    Navigation::TeleportOutOfWarehouseNow();
    SettingsDialog::RefreshPage<SettingsRendering>();
}

} // namespace

// ── Sun and sky by hand ──

void SettingsRendering::PickSunDirection()
{
    const auto ctrl = PopupDialogCanvas::most_recent_ctrl();
    if (!ctrl)
        return;
    _UnsetFollowsSketchup();
    SetupSunDirectionManual({});
    Current().option_use_time_date = false;
    UpdateOptions();
    Navigation::TeleportOutOfWarehouseNow();
    PopupDialogCanvas::Deselect();
    sunTool->Setup(*Current().option_sun_direction_manual);
    ToolBase::StartUsingTool(*sunTool, *ctrl, false);
}

void SettingsRendering::ChangeSkyOrientation()
{
    const auto ctrl = PopupDialogCanvas::most_recent_ctrl();
    const auto dialog = PopupDialogsContainer::GetDialog<SettingsDialog>();
    if (!ctrl || !dialog || !SkyboxPicker::CustomSkybox())
        return;
    Navigation::TeleportOutOfWarehouseNow();
    skyTool->Setup();
    skyTool->reenable = [hidden = dialog->object] {
        if (hidden)
            hidden->SetActive(true);
    };
    PopupDialogCanvas::Deselect();
    ToolBase::StartUsingTool(*skyTool, *ctrl, false);
    dialog->object->SetActive(false);
}

// ── Which sky ──

void SettingsRendering::SkyboxImageButton()
{
    if (const auto ctrl = PopupDialogCanvas::most_recent_ctrl())
        FileOpenDialog::OpenFileOpenDialog(
            ctrl, "Sky 360° image file", UseSkyboxFile, *_skybox_folder_context, transform,
            {{"use default sky", [] { UseDefaultSkybox(SkyboxPicker::DEFAULT_SKY); }},
             {"sunny sky", [] { UseDefaultSkybox(SkyboxPicker::SKY_WITHOUT_CLOUDS); }}});
}

void SettingsRendering::UseDefaultSkybox(int index)
{
    SceneLoader::OneShotEvent([index] {
        SkyboxPicker::SetDefaultSkybox(index);
        ShowNewSky();
    });
}

void SettingsRendering::UseSkyboxFile(const std::string& path)
{
    auto get_file = NewRecord<KGetFile>();
    get_file->name = std::string(FOR_THE_SKY) + path;
    get_file->filename = path;
    auto hub = SceneLoader::Get<NetworkConn>();
    const bool is_local = hub->IsStandaloneEditing();
    if (is_local || hub->ExecuteOperations({get_file}, true))
        *_awaited_sky = get_file->name;
    if (!is_local)
        return;
    QCommand own_file; // of the headset, as a desktop answers
    own_file.name = get_file->name;
    Guarded([&] { own_file.rawdata = RawBytes(ReadFile(path)); });
    GetSkyboxFile(own_file);
}

void SettingsRendering::GetSkyboxFile(const QCommand& cmd)
{
    if (cmd.name != *_awaited_sky)
        return;
    _awaited_sky->reset();
    const std::string display_path = cmd.name.substr(FOR_THE_SKY.size());
    if (cmd.rawdata.empty())
        return ShowError(display_path, "This file could not be opened.");
    const Path unproven = DataFolder() / "skybox.new";
    Path kept = DataFolder() / "skybox.jpg", other = DataFolder() / "skybox.png";
    if (FoldCase(display_path).ends_with("png"))
        std::swap(kept, other);
    std::error_code nobody_minds;
    try {
        SaveFile(unproven, cmd.rawdata);
        if (!SkyboxPicker::SetCustomSkybox(unproven)) {
            std::filesystem::remove(unproven, nobody_minds);
            return ShowError(display_path,
                             "This file could not be opened.  Check the file.  Note that its size "
                             "must be between 10 x 10 and 16384 x 16384 pixels.");
        }
        SkyboxPicker::MoveCustomSkyboxFile(kept);
    } catch (const std::filesystem::filesystem_error& failure) {
        Log::Error(std::string("The picture of the sky can't be kept: ") + failure.what());
        return ShowError(display_path, "This file could not be opened.");
    }
    ShowNewSky();
    std::filesystem::remove(other, nobody_minds); // nothing refers to it any more
}

void SurroundingsWatch::OnCreated()
{
    on_surroundings = TableauChanger::Changed().Add(RefreshSoon);
    InboundCommands::Fill("get_file",
                          [](const Inbound& in) { SettingsRendering::GetSkyboxFile(in.record); });
}
void SurroundingsWatch::OnDestroyed()
{
    TableauChanger::Changed().Remove(on_surroundings);
    InboundCommands::Fill("get_file", {});
}

// ── The model as its own background ──

namespace {

// The model is taken as it stands outside, before it returns to its place in the warehouse.
class TeleportingSetCustomWarehouse : public TeleportingBackToWarehouse {
public:
    SettingsRendering::CWMode target_mode = SettingsRendering::CWMode::Set;
    Ref<SceneObject> in_front_of;

protected:
    void ChangeLocation(Model& model) override
    {
        SettingsRendering::ClickCustomWarehouseNow(target_mode, in_front_of);
        TeleportingBackToWarehouse::ChangeLocation(model);
    }
};

void Ask(const std::string& text, const Ref<SceneObject>& in_front_of, std::function<void()> yes,
         std::function<void()> no)
{
    SceneLoader::OneShotEvent([=] {
        NetworkConn::ShowMessageBox({.title = "Custom warehouse",
                                     .text = text,
                                     .click_yes_no =
                                         [=](int, bool agreed) {
                                             (agreed ? yes : no)();
                                             RefreshSoon();
                                         },
                                     .in_front_of = in_front_of});
    });
}
void KeepOldWarehouse()
{
    CustomWarehouse::RemoveNewFile();
    CustomWarehouse::LoadFromRegistry(true);
}

} // namespace

void SettingsRendering::ClickCustomWarehouse(CWMode target_mode, Ref<SceneObject> button)
{
    if (target_mode != CWMode::Reset && InWarehouseNow())
        return NetworkConn::ShowMessageBox({.title = "Custom warehouse",
                                            .text = "You must first exit the warehouse and put "
                                                    "your model in the position you want.",
                                            .in_front_of = button});
    auto there = std::make_shared<TeleportingSetCustomWarehouse>();
    there->target_mode = target_mode;
    there->in_front_of = button;
    there->Start();
}

void SettingsRendering::ClickCustomWarehouseNow(CWMode target_mode, Ref<SceneObject> in_front_of)
{
    if (target_mode == CWMode::Reset) {
        CustomWarehouse::ResetStandardWarehouse();
        CustomWarehouse::RemoveNewFile();
        auto remove = [] {
            CustomWarehouse::RemoveOldFile();
            CustomWarehouse::StoreUpdatedRegistry();
        };
        return Ask("Remove the custom warehouse?", in_front_of, remove,
                   [] { CustomWarehouse::LoadFromRegistry(true); });
    }
    try {
        CustomWarehouse::DumpNew(false);
        CustomWarehouse::Reload(false);
    } catch (const std::exception& failure) {
        Log::Error(std::string("The model can't become the background: ") + failure.what());
        return KeepOldWarehouse();
    }
    auto keep = [] {
        CustomWarehouse::ConfirmNewFile();
        CustomWarehouse::StoreUpdatedRegistry();
    };
    Ask(target_mode == CWMode::Change
            ? "Change the custom warehouse to this?"
            : "This is how the warehouse will look like in Quorvane now.  It will remain this way "
              "until you click 'reset default warehouse'.  Proceed?",
        in_front_of, keep, KeepOldWarehouse);
}

// ── The page ──

void SettingsRendering::PrepareSurroundings()
{
    skyboxOrientationButton->interactable = SkyboxPicker::CustomSkybox();
    const bool can_see_through = SkyboxPicker::CanEnablePassthrough();
    passthroughDropdown->Connect(
        can_see_through && SkyboxPicker::DefaultSkyboxMode() == SkyboxPicker::PASSTHROUGH,
        [](int entry) {
            UseDefaultSkybox(entry == 1 ? SkyboxPicker::PASSTHROUGH : SkyboxPicker::DEFAULT_SKY);
        });
    passthroughDropdown->interactable = can_see_through;
    passthroughHint->override_hint =
        can_see_through
            ? "Passthrough uses the image gathered from the\ncameras on the headset to show your "
              "surroundings.\n\nIt should automatically work with your current headset.\nNote that "
              "it would not work if connected to a PC with SteamVR."
            : "Passthrough cannot be enabled in the current\nconfiguration. It requires either a "
              "Quest headset\nor a Pico Neo in standalone mode.";

    struct Offer {
        CWMode mode;
        const char *words, *hint;
    };
    const Offer offer =
        !CustomWarehouse::HasGotCustomWarehouse()
            ? Offer{CWMode::Set, "Set model as custom background",
                    "Replace the default warehouse background with\nthe currently loaded model, at "
                    "its current position.\nNote that edges are never shown on custom warehouse "
                    "models"}
        : InWarehouseNow()
            ? Offer{CWMode::Reset, "Reset default warehouse",
                    "Remove the custom background model and\nuse the default warehouse again"}
            : Offer{CWMode::Change, "Change custom background model",
                    "Change the custom background model to the\ncurrently loaded model at its "
                    "current position.\nNote that edges are never shown on custom warehouse "
                    "models"};
    buttonCustomWarehouse->words.As<Text>()->text = offer.words;
    warehouseHint->override_hint = offer.hint;
    buttonCustomWarehouse->on_click.RemoveAdded();
    buttonCustomWarehouse->on_click.Add([mode = offer.mode, button = buttonCustomWarehouse] {
        ClickCustomWarehouse(mode, button->object);
    });
}
