// The buttons that stand below the tools while the toolbox is open: undo and redo, each step below
// the next newer one, save, the main menu; and what hangs below the laser.

#include "core/Offered.h"
#include "link/ExtraUnityAndroid.h"
#include "link/NetworkConn.h"
#include "tools/framework/ToolSelectionUI.h"
#include "tools/selecting/IUpperCommands.h"
#include "tools/selecting/SelectingServices.h"
#include "tools/selecting/T_Select.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

namespace {

// Of the toolbox's flat layout.
constexpr float ROW = -0.12f, UNDO_COLUMN = 0.12f, STEP_DOWN = -0.077f;
constexpr float NEXT_COLUMN = 0.095f, AFTER_NO_COLUMN = 0.05f;
constexpr Vector3 ABOVE{0, 0.08f, 0};

// What was done, as a small picture in the button; and the arrow, which it covers, small beside it.
void AddPictureOfStep(GrayTool& button, const std::string& name)
{
    constexpr float SMALLER = 0.72f; // as ToolSelectionUI does it
    Ref<Object> registered;
    if (!KApplyGeometry::TryGetUndoOpnameIcon(name, registered))
        return;
    if (auto badge = button.transform->Find("Badge"))
        badge->object->SetActive(true);
    for (auto& icon : SceneLoader::Get<ToolSelectionUI>()->grayedTools)
        if (icon->HasPointer(registered)) // a tool: its sign says more than its pointer
            if (auto sign = icon->transform->Find("Tile")) {
                auto copy = Instantiate(sign->object, button.transform);
                copy->transform->SetLocalPosition(Vector3(0));
                copy->transform->SetLocalScale(SMALLER * sign->LocalScale());
                copy->SetActive(true);
                return;
            }
    if (auto object = registered.As<SceneObject>())
        ToolSelectionUI::AddSmallerIconInsideUndoRedo(button, object);
    else if (auto component = registered.As<Component>())
        ToolSelectionUI::AddSmallerIconInsideUndoRedo(button, component->object);
}

// An icon of the toolbox that shows again in another place. It is turned each time that it is put
// onto the curved panel.
void ShowAgain(GrayTool& icon, Vector3 place)
{
    icon.transform->SetLocalPosition(place);
    icon.transform->SetLocalRotation({1, 0, 0, 0});
    icon.dont_readd_to_menu_options = true;
}

std::string SaveLabel(const std::string& file)
{
    const size_t slash = file.find_last_of("/\\");
    const size_t name = slash == file.npos ? 0 : slash + 1;
    return "save '" + file.substr(name) + "' in\n" + file.substr(0, name);
}

} // namespace

Ref<GrayTool> T_Select::NewButton(const Ref<GrayTool>& button_template, float x, float y) const
{
    auto button = Instantiate(button_template, transform->Parent());
    button->transform->SetLocalPosition({x, y, 0});
    return button;
}

void T_Select::AddSteps(const AddGrayedToolDelegate& add_tool, float x, bool undo)
{
    const Model& root = model();
    const int undoable = int(root.undo_history.size()) - root.undone_operations;
    const int count = undo ? undoable : root.undone_operations;
    Ref<GrayTool> above;
    for (int k = 0; k < count; ++k) {
        const std::string& name =
            root.undo_history.at(size_t(undo ? undoable - 1 - k : undoable + k));
        auto button =
            NewButton(undo ? undoCmdPrefab : redoCmdPrefab, x, ROW + STEP_DOWN * float(k));
        button->toolName = (undo ? "undo " : "redo ") + name +
                           (k > 0 ? " (+ " + std::to_string(k) + " above)" : "");
        button->displayName = k > 0 ? "-" : undo ? "Undo" : "Redo";
        button->executeCmd = [steps = undo ? -(k + 1) : k + 1](Controller&) {
            ExecuteUndoRedo(steps);
        };
        AddPictureOfStep(*button, name);
        add_tool(button, above);
        above = button;
    }
}

void T_Select::PrepareMenuOptions(const AddGrayedToolDelegate& add_tool)
{
    const Model& root = model();
    const NetworkConn& hub = *SceneLoader::Get<NetworkConn>();
    const int undone = root.undone_operations;
    const bool can_undo = int(root.undo_history.size()) > undone;
    AddSteps(add_tool, UNDO_COLUMN, true);
    float x = can_undo ? UNDO_COLUMN + NEXT_COLUMN : UNDO_COLUMN + AFTER_NO_COLUMN;
    AddSteps(add_tool, x, false);
    x += undone > 0 ? NEXT_COLUMN : AFTER_NO_COLUMN;

    if (auto cloud = Offered<IPointCloudButton>())
        if (auto icon = cloud->Icon()) {
            icon->fully_hidden = !cloud->IsDisplayingPointCloud();
            if (!icon->fully_hidden) {
                ShowAgain(*icon, {x, ROW, 0});
                add_tool(icon, {});
                x += NEXT_COLUMN;
            }
        }
    if (root.allowed_actions[Model::AA_SAVING] && !hub.IsStandaloneEditing() &&
        hub.IsConnectedForEdits()) {
        auto button = NewButton(saveCmdPrefab, x, ROW);
        if (!root.remote_filename.empty())
            button->toolName = SaveLabel(root.remote_filename);
        button->executeCmd = [file = root.remote_filename](Controller&) { ExecuteSave(file); };
        add_tool(button, {});
        x += NEXT_COLUMN;
    }
    const auto main_menu = SceneLoader::Get<ExtraUnityAndroid>()->cloudOpenCmdPrefab;
    if (main_menu && Offered<ICloudModelCmd>()) {
        auto button = NewButton(main_menu->Get<GrayTool>(), x, ROW);
        button->displayName = "Main Menu";
        button->executeCmd = [](Controller& ctrl) {
            if (auto dialog = Offered<ICloudModelCmd>())
                dialog->ShowCloudModelCmd(ctrl);
        };
        add_tool(button, {});
    }
    AddAboveLaser(add_tool);
}

void T_Select::AddAboveLaser(const AddGrayedToolDelegate& add_tool)
{
    if (!laser_icon)
        return;
    const Vector3 place = laser_icon->original_xyz() + ABOVE;
    Ref<GrayTool> below = laser_icon;
    if (HasSettingsPage(SettingsPage::Components)) {
        below = NewButton(tableauComponentsPrefab, place.x, place.y);
        below->executeCmd = [](Controller& ctrl) {
            SettingsDialog::Open(ctrl, SettingsPage::Components);
        };
        add_tool(below, laser_icon);
    }
    if (axes_icon) {
        ShowAgain(*axes_icon, place + ABOVE);
        add_tool(axes_icon, below);
    }
}
