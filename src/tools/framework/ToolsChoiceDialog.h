#pragma once
// Where people shape their toolbox: its size, whether it follows the hand, and which tools are in
// it. Shows a picture of each tool; a click switches it off or on again. Changes count from the
// next opening of the toolbox on. Main thread.

#include "tools/framework/ToolSelectionUI.h"
#include "vrui/DialogWidgets.h"

class ToolsChoiceDialog : public engine::Component {
public:
    // ── Set in the template ──
    engine::Ref<engine::Transform> toolsPanel, buttonsPanel; // pictures, and what is clicked
    engine::Ref<engine::Button> sampleButton;                // goes when the others are made
    engine::Color disabledButtonColor;
    engine::Ref<engine::Shader> removeMaterialsWithShader; // from the pictures
    engine::Ref<SliderWithText> toolboxSizeSlider;         // in steps of 5 %
    engine::Ref<engine::Toggle> toolboxFixedToggle, toolboxShowAllTools, customSubsetToggle;

    static void LoadDisabledTools(ToolSelectionUI& tsel_ui); // only adds to what is there
    void OnStart() override;

private:
    struct Icon {
        std::string display_name;
        engine::Ref<engine::Transform> tool_icon;
        engine::Ref<engine::Button> button;
        bool is_tool_for_edits = false;
    };
    struct EnableDisable {
        engine::Properties mpb;
        engine::Color tool_image_color, button_color;
        std::string hint_suffix;
    };
    void AddIcon(GrayTool& tool);
    void Click(const std::string& display_name);
    bool IsCurrentlyEnabled(const Icon& icon) const;
    void UpdateEnabledState();
    void ApplyEnabledOrDisabledMaterial(const Icon& icon, bool enabled);
    void SaveDisabledTools();
    void UnSelectButton();

    std::vector<Icon> icons;
    EnableDisable prop_enabled, prop_disabled;
};
BOOST_DESCRIBE_STRUCT(ToolsChoiceDialog, (engine::Component),
                      (toolsPanel, buttonsPanel, sampleButton, disabledButtonColor,
                       removeMaterialsWithShader, toolboxSizeSlider, toolboxFixedToggle,
                       toolboxShowAllTools, customSubsetToggle))
