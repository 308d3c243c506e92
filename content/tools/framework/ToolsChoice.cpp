// The dialog in which people choose what their toolbox holds.

#include "content/vrui/Parts.h"
#include "tools/framework/ToolsChoiceDialog.h"
#include "vrui/PopupDialogsContainer.h"

using namespace engine;
using namespace parts;

ENGINE_TEMPLATE("Dialogs/ToolsChoiceDialog", [](SceneObject& root) {
    constexpr float WIDTH = 1240, TOOLS_HEIGHT = 860, CONTROLS_HEIGHT = 250;
    constexpr float TOOLBOX_METRE = 1180, BUTTON = 84, BEFORE = -30;
    auto panel = BeginDialog(root, {WIDTH, TITLE_HEIGHT + TOOLS_HEIGHT + CONTROLS_HEIGHT});
    AddCloseButton(AddTitleBar(panel, "Tools"));
    auto dialog = root.Add<ToolsChoiceDialog>();

    // The pictures stand before the panel; behind each lies the button that takes the click.
    auto tools = AtTop(AddRect(panel, "Tools"), TITLE_HEIGHT, TOOLS_HEIGHT, MARGIN, MARGIN);
    auto layer = [&](const char* name, float scale) {
        auto made = InMiddle(AddRect(tools, name), {0, 0}, {-60, -60});
        Vector3 place = made->LocalPosition();
        place.z = BEFORE;
        made->SetLocalPosition(place);
        made->SetLocalScale(Vector3(scale));
        return made;
    };
    dialog->buttonsPanel = layer("Buttons", 1);
    dialog->toolsPanel = layer("Pictures", TOOLBOX_METRE);
    auto sample = AddButton(dialog->buttonsPanel.As<RectTransform>(), "Tool", "", ButtonLook::Flat);
    InMiddle(sample->transform.As<RectTransform>(), {BUTTON, BUTTON});
    AddHint(sample->object, "");
    dialog->sampleButton = sample;
    dialog->disabledButtonColor = {0.55f, 0.57f, 0.6f, 1};
    dialog->removeMaterialsWithShader = Resource<Shader>("Silhouette");

    auto controls =
        AtBottom(AddRect(panel, "Controls"), MARGIN, CONTROLS_HEIGHT - MARGIN, MARGIN, MARGIN);
    auto left = InColumn(AddRect(controls, "Left"), 0, 2),
         right = InColumn(AddRect(controls, "Right"), 1, 2);
    dialog->toolboxSizeSlider = AddSlider(left, "Size", "Size of the toolbox", 10, 40, 20);
    dialog->toolboxSizeSlider->slider->whole = true;
    AtBottom(dialog->toolboxSizeSlider->transform.As<RectTransform>(), 60, 100);
    auto toggle = [&](const char* name, const char* label, int row) {
        auto made = AddToggle(right, name, label);
        AtTop(made->transform.As<RectTransform>(), 66 * float(row), 52);
        return made;
    };
    dialog->toolboxFixedToggle = toggle("Fixed", "Stays where it opens", 0);
    dialog->toolboxShowAllTools = toggle("Show All", "Shows all tools at once", 1);
    dialog->customSubsetToggle = toggle("Subset", "Only the tools that I choose", 2);
})

ENGINE_AFTER_TEMPLATES([] {
    Resource<PopupDialogsContainer>("PopupDialogsContainer")
        ->dialogPrefabs.push_back(Resource<PopupDialog>("Dialogs/ToolsChoiceDialog"));
})
