// How the program behaves: what is chosen once and then left alone.

#include "settings/SettingsOptions.h"
#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"

using namespace engine;
using namespace parts;

static const bool OPTIONS =
    AddSettingsPage(SettingsPage::Options, "Options", [](Ref<RectTransform> place) {
        constexpr float LARGEST_SNAP = 28; // 100 mm
        constexpr float USUAL_SNAP = 10;   // 22 mm
        auto page = place->object->Add<SettingsOptions>();
        Rows rows(place);

        rows.Heading("Moving");
        auto [walk, walls] = Columns<2>(rows.Next());
        page->toolboxContinuousMovement = AddToggle(walk, "Continuous", "Continuous movement");
        page->toolboxWalkThroughWalls = AddToggle(walls, "Walls", "Walk through walls");
        page->toolboxTurnAngle = AddDropdown(rows.Next(), "Turn", "The joystick turns me by",
                                             {"90°", "45°", "30°", "15°", "Smooth turning", "Off"});
        auto [grips, location] = Columns<2>(rows.Next());
        page->toolboxScaleOrRotateToggle = AddToggle(grips, "Grips", "Grips scale or rotate");
        AddHint(page->toolboxScaleOrRotateToggle->object,
                "Two grips either scale the model or rotate it, never both at once");
        page->rememberLocationToggle = AddToggle(location, "Location", "Remember where I stood");
        AddHint(page->rememberLocationToggle->object, "In each model, for its next opening");

        rows.Heading("Controllers");
        page->ctrlModelDropdown = AddDropdown(rows.Next(), "Model", "Shown as",
                                              {"Automatic", "HTC Vive", "Oculus Touch", "VR Ink",
                                               "Knuckles", "Pico Neo 3", "Generic", "Other"});
        AddHint(page->ctrlModelDropdown->object, "The controllers that you see in your hands");
        page->ctrlTooltipsToggle = AddToggle(rows.Next(), "Tooltips", "Name the buttons");

        rows.Heading("Tools");
        auto [snap, round] = Columns<2>(rows.Next());
        page->snapSlider =
            AddSlider(snap, "Snap", "Snapping distance (", 0, LARGEST_SNAP, USUAL_SNAP);
        page->snapSlider->slider->whole = true;
        page->roundAlongAxesToggle = AddToggle(round, "Round", "Round distances");
        AddHint(page->roundAlongAxesToggle->object,
                "Lengths go in even steps, such as whole centimetres: "
                "the larger the model stands, the finer they are");
        page->openGroupsNatively = AddDropdown(rows.Next(), "Groups", "Groups are opened",
                                               {"Shared with desktop", "Local to headset"});
        auto [edits, tools] = Columns<2>(rows.Next());
        page->disableEditsToggle = AddToggle(edits, "Edits", "Disable editing");
        AddHint(page->disableEditsToggle->object,
                "So that you change nothing by accident: the tools that "
                "edit the model are off until you allow them again");
        page->enableDisableToolsButton = AddButton(tools, "Tools", "Choose tools...");
        page->enableDisableToolsButton->on_click.Bind(
            page, [](SettingsOptions& options) { options.ChooseTools(); });
    });

ENGINE_TEMPLATE("MovementAdvice", [](SceneObject& root) { root.Add<MovementAdvice>(); })
ENGINE_FOLDER("settings/options", {"MovementAdvice"})
