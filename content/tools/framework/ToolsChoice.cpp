// The dialog in which people choose what their toolbox holds.

#include "content/vrui/Parts.h"
#include "tools/framework/ToolsChoiceDialog.h"

using namespace engine;
using namespace parts;

// Builds the dialog from top to bottom: title, field of tools, controls. The panel's height is the
// sum of the same three heights that place the parts, so a change to one constant moves everything
// with it.
ENGINE_TEMPLATE("Dialogs/ToolsChoiceDialog", [](SceneObject& root) {
    constexpr float WIDTH = 1240, TOOLS_HEIGHT = 860, CONTROLS_HEIGHT = 290;
    constexpr float TOOLBOX_METRE = 1180, BUTTON = 84, BEFORE = -30;
    auto panel = BeginDialog(root, {WIDTH, TITLE_HEIGHT + TOOLS_HEIGHT + CONTROLS_HEIGHT});
    AddCloseButton(AddTitleBar(panel, "Tools"));
    auto dialog = root.Add<ToolsChoiceDialog>();

    // The pictures stand before the panel; behind each lies the button that takes the click.
    auto tools = AtTop(AddRect(panel, "Tools"), TITLE_HEIGHT, TOOLS_HEIGHT, MARGIN, MARGIN);
    // Both layers come from here so that they share one origin and differ in scale alone; a
    // picture and its button then line up.
    auto layer = [&](const char* name, float scale) {
        auto made = InMiddle(AddRect(tools, name), {0, 0}, {-60, -60});
        // Read back first, because x and y were just set by InMiddle and only z may change.
        Vector3 place = made->LocalPosition();
        place.z = BEFORE;
        made->SetLocalPosition(place);
        made->SetLocalScale(Vector3(scale));
        return made;
    };
    dialog->buttonsPanel = layer("Buttons", 1);
    // Tools are built in metres and the panel in its own units: at 1180, a picture 0.06 wide
    // becomes 70.8 units and fits a button of 84.
    dialog->toolsPanel = layer("Pictures", TOOLBOX_METRE);
    auto sample = AddButton(dialog->buttonsPanel.As<RectTransform>(), "Tool", "", ButtonLook::Flat);
    InMiddle(sample->transform.As<RectTransform>(), {BUTTON, BUTTON});
    AddHint(sample->object, "");
    dialog->sampleButton = sample;
    dialog->disabledButtonColor = {0.55f, 0.57f, 0.6f, 1};
    dialog->removeMaterialsWithShader = Resource<Shader>("Silhouette");

    auto controls =
        AtBottom(AddRect(panel, "Controls"), MARGIN, CONTROLS_HEIGHT - MARGIN, MARGIN, MARGIN);
    auto [left, right] = Columns<2>(controls);
    // Next() hands out the rows in turn, so the order of the calls below is the order on the
    // panel.
    Rows sizes(left), choices(right);
    dialog->toolboxSizeSlider = AddSlider(sizes.Next(), "Size", "Size of the toolbox", 10, 40, 20);
    dialog->toolboxSizeSlider->slider->whole = true;
    dialog->toolboxFixedToggle = AddToggle(choices.Next(), "Fixed", "Stays where it opens");
    dialog->toolboxShowAllTools = AddToggle(choices.Next(), "Show All", "Shows all tools at once");
    dialog->customSubsetToggle =
        AddToggle(choices.Next(), "Subset", "Only the tools that I choose");
})
static const bool TOOLS_CHOICE = AddDialog("Dialogs/ToolsChoiceDialog");
