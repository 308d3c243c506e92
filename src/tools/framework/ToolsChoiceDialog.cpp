#include "tools/framework/ToolsChoiceDialog.h"

#include "core/MessageBox.h"
#include "core/Options.h"
#include "core/Trimmed.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"

using namespace engine;

ENGINE_COMPONENT(ToolsChoiceDialog)

namespace {

constexpr const char* DISABLED_TOOLS = "unity_tools_disabled";
constexpr float SIZE_STEP = 5; // percent
constexpr float BUTTON_DEPTH = 20;

ToolSelectionUI& Toolbox()
{
    return *SceneLoader::Get<ToolSelectionUI>();
}

auto Remember(Option<bool>& option, const char* key)
{
    return [&option, key](bool on) {
        option.Set(on);
        MessageBox::WriteRegistry(key, on ? "1" : "0");
    };
}

} // namespace

// ── What is switched off ──

void ToolsChoiceDialog::LoadDisabledTools(ToolSelectionUI& tsel_ui)
{
    const std::string stored = MessageBox::ReadRegistry(DISABLED_TOOLS, "");
    const auto fields = Split(stored, ";"); // the mode, then the names of tools
    tsel_ui.custom_disabled_tools_mode = ParseInt(fields[0]).value_or(0) > 0;
    for (size_t i = 1; i < fields.size(); i++)
        if (const std::string name = Trimmed(fields[i]); !name.empty() && name != "-")
            tsel_ui.custom_disabled_tools.insert(name);
}

void ToolsChoiceDialog::SaveDisabledTools()
{
    const ToolSelectionUI& toolbox = Toolbox();
    std::vector<std::string> names(toolbox.custom_disabled_tools.begin(),
                                   toolbox.custom_disabled_tools.end());
    std::erase(names, "Settings"); // stays within reach of the next run
    std::stable_sort(names.begin(), names.end(), [](const std::string& a, const std::string& b) {
        return CompareText(a, b) < 0;
    });
    std::string text = toolbox.custom_disabled_tools_mode ? "1" : "0";
    for (const std::string& name : names)
        text += ";" + name;
    MessageBox::WriteRegistry(DISABLED_TOOLS, text);
}

// ── The dialog ──

void ToolsChoiceDialog::OnStart()
{
    constexpr Color DARK{0.1f, 0.1f, 0.1f, 1};
    prop_enabled = {{}, {1, 1, 1, 1}, sampleButton->target->color, ""};
    prop_disabled = {{}, DARK, disabledButtonColor, " (OFF)"};
    prop_disabled.mpb.Set("_Color", DARK);

    Toolbox().BuildTemporaryMenuOptions([this](const ToolSelectionUI::Icons& options) {
        std::set<std::string> seen{"-"};
        for (auto& tool : options)
            if ((tool->submenuFrom || !tool->fully_hidden) &&
                seen.insert(tool->GetDisplayName()).second)
                AddIcon(*tool);
    });
    Destroy(sampleButton->object);

    toolboxSizeSlider->Connect(
        float(GetToolboxSize()) / SIZE_STEP,
        [](float value) {
            const int percent = ToInt(RoundEven(double(value) * SIZE_STEP));
            Options::Current().toolbox_size.Set(percent);
            MessageBox::WriteRegistryLazy("unity_toolbox_size", NumberText(double(percent)));
        },
        [](float) { return NumberText(double(GetToolboxSize())) + "%"; });
    Options& options = Options::Current();
    toolboxFixedToggle->Connect(GetToolboxFixed(),
                                Remember(options.toolbox_fixed, "unity_toolbox_fixed"));
    toolboxShowAllTools->Connect(GetShowAllToolsOption(),
                                 Remember(options.show_all_tools, "unity_show_all_tools"));
    customSubsetToggle->Connect(Toolbox().custom_disabled_tools_mode, [this](bool on) {
        Toolbox().custom_disabled_tools_mode = on;
        UpdateEnabledState();
        SaveDisabledTools();
    });
    UpdateEnabledState();
    UnSelectButton();
}

void ToolsChoiceDialog::AddIcon(GrayTool& tool)
{
    if (const auto show = tool.onActivate) // some get their look only then
        show();
    auto picture = Instantiate(tool.object, toolsPanel);
    // Only what can be seen of it. A tool goes before the icon that it stands on.
    for (auto& part : picture->Below<ToolBase>(true))
        DestroyNow(part);
    for (auto& part : picture->Below<Overlay>(true))
        DestroyNow(part);
    const Vector3 place = tool.transform->LocalPosition();
    picture->transform->SetLocalPosition({place.x, place.y, 0});
    picture->transform->SetLocalRotation({1, 0, 0, 0});
    picture->SetActive(true);

    auto button = Instantiate(sampleButton, buttonsPanel);
    button->transform->SetPosition(picture->transform->Position());
    button->transform->SetLocalPosition(button->transform->LocalPosition() +
                                        Vector3(0, 0, BUTTON_DEPTH));
    icons.push_back({tool.GetDisplayName(), picture->transform, button, tool.IsToolForEdits(true)});
    button->on_click.Add([this, name = tool.GetDisplayName()] { Click(name); });
}

void ToolsChoiceDialog::Click(const std::string& display_name)
{
    if (!Toolbox().custom_disabled_tools_mode) {
        customSubsetToggle->Set(true); // the first click only begins the choice
        return;
    }
    auto& disabled = Toolbox().custom_disabled_tools;
    if (!disabled.erase(display_name))
        disabled.insert(display_name);
    UpdateEnabledState();
    SaveDisabledTools();
}

bool ToolsChoiceDialog::IsCurrentlyEnabled(const Icon& icon) const
{
    return !Toolbox().custom_disabled_tools_mode ||
           !Toolbox().custom_disabled_tools.contains(icon.display_name);
}
void ToolsChoiceDialog::UpdateEnabledState()
{
    for (const Icon& icon : icons)
        ApplyEnabledOrDisabledMaterial(icon, IsCurrentlyEnabled(icon));
}

void ToolsChoiceDialog::ApplyEnabledOrDisabledMaterial(const Icon& icon, bool enabled)
{
    const EnableDisable& look = enabled ? prop_enabled : prop_disabled;
    for (auto& renderer : icon.tool_icon->object->Below<MeshRenderer>(true)) {
        renderer->SetBlock(look.mpb);
        std::erase_if(renderer->materials, [this](const Ref<Material>& material) {
            return material && material->shader == removeMaterialsWithShader;
        });
    }
    for (auto& image : icon.tool_icon->object->Below<Picture>(true))
        image->color = look.tool_image_color;
    icon.button->target->color = look.button_color;
    if (auto hint = icon.button->object->Get<HintInPopupDialog>())
        hint->hint = icon.display_name + look.hint_suffix;
    // The buttons show only while there is a choice.
    icon.button->tints[size_t(ControlState::Normal)].a =
        Toolbox().custom_disabled_tools_mode ? 1.0f : 0.0f;
    icon.button->Show(icon.button->State(), true);
}

void ToolsChoiceDialog::UnSelectButton()
{
    Select(customSubsetToggle->object);
    SceneLoader::OneShotEvent([toggle = customSubsetToggle] {
        if (toggle)
            Select(toggle->object);
    });
}
