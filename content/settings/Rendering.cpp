// How the model looks: the model at the left, its sun, fog and sky at the right, the quality below.

#include "content/tools/framework/ToolSigns.h"
#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"
#include "settings/SettingsRendering.h"

using namespace engine;
using namespace parts;

namespace {

void AddSurroundings(SettingsRendering& page, Ref<RectTransform> beside, Rows& rows)
{
    page.passthroughDropdown =
        AddDropdown(beside, "Passthrough", "", {"Passthrough: disabled", "Passthrough: active"});
    page.passthroughHint = AddHint(page.passthroughDropdown->object, "");

    auto [picture, turn] = Columns<2>(rows.Next());
    page.skyImageButton = AddButton(picture, "Sky Image", "Sky...");
    AddHint(page.skyImageButton->object, "The sky outside the warehouse, also from a picture");
    page.skyboxOrientationButton = AddButton(turn, "Turn Sky", "Turn sky...");
    AddHint(page.skyboxOrientationButton->object, "Only a picture of your own can be turned");
    page.buttonCustomWarehouse = AddButton(rows.Next(), "Background", "");
    page.buttonCustomWarehouse->words.As<Text>()->style.size = SMALL_SIZE;
    page.warehouseHint = AddHint(page.buttonCustomWarehouse->object, "");

    const Ref<SettingsRendering> me = &page;
    page.buttonPickSun->on_click.Bind(me, [](SettingsRendering& p) { p.PickSunDirection(); });
    page.skyImageButton->on_click.Bind(me, [](SettingsRendering& p) { p.SkyboxImageButton(); });
    page.skyboxOrientationButton->on_click.Bind(
        me, [](SettingsRendering& p) { p.ChangeSkyOrientation(); });

    page.sunTool = page.object->Add<T_PickSunDirection>();
    page.sunTool->forwardLineMat = Resource<Material>("Settings/Sunlight goes");
    page.sunTool->reverseLineMat = Resource<Material>("Settings/Sunlight comes");
    page.sunTool->lightOutgoing = Resource<O_Pointer>("Settings/Sun Outgoing");
    page.sunTool->lightIncoming = Resource<O_Pointer>("Settings/Sun Incoming");
    page.skyTool = page.object->Add<T_PickSkyOrientation>();
    page.skyTool->hoverLineMat = Resource<Material>("Settings/Sky rests");
    page.skyTool->dragLineMat = Resource<Material>("Settings/Sky turns");
    page.skyTool->groundLineMat = Resource<Material>("Settings/Ground");
}

} // namespace

static const bool RENDERING =
    AddSettingsPage(SettingsPage::Rendering, "Rendering", [](Ref<RectTransform> place) {
        constexpr float QUALITY = 250, SNAIL = 34, ABOVE = 8;
        auto page = place->object->Add<SettingsRendering>();
        page->beginsGroup = true;
        auto [left, right] = Columns<2>(Fill(AddRect(place, "Look"), 0, QUALITY));

        Rows model(left);
        page->followsToggle = AddToggle(model.Next(), "Follow", "As on the desktop");
        AddHint(page->followsToggle->object,
                "Edges, fog, and what hides around an open group follow "
                "the desktop until you change one of them here");
        auto edges = model.Next();
        page->showEdgesToggle =
            AddToggle(Fill(AddRect(edges, "Show"), 0, 0, 200), "Edges", "Show edges");
        auto more = AddRect(edges, "More");
        more->SetInset(0, true, 0, 180);
        page->edgeOptionsButton = AddButton(more, "Edge Options", "Edges...");
        page->hideRestToggle = AddToggle(model.Next(), "Hide Rest", "Hide the rest of the model");
        page->alphaRestSlider = AddSlider(model.Next(), "Rest", "Opacity of the rest (", 0, 20, 20);
        page->alphaRestSlider->slider->whole = true;
        page->groupsFrameToggle = AddToggle(model.Next(), "Frames", "Frames around groups");
        AddHint(page->groupsFrameToggle->object,
                "Red ones around groups, purple ones around components. "
                "Who points at a frame points at what it holds");
        page->textLabelsToggle = AddToggle(model.Next(), "Labels", "Text labels");
        page->textScaleSlider = AddSlider(model.Next(), "Text Size", "Size of texts (", -8, 8, 0);

        Rows sun(right);
        page->useTimeDateToggle = AddToggle(sun.Next(), "By Date", "Sun by date and time");
        auto time = sun.Next();
        page->shadowTimeSlider = AddSlider(time, "Time", "Time (", 0, 86400, 43200);
        page->timeHint = AddHint(time->object, "Position of the sun outside the warehouse.");
        auto warning =
            AddText(time, "Warn", "⚠", TEXT_SIZE, Align::UpperRight, {0.8f, 0.35f, 0, 1});
        warning->raycast_target = false;
        page->timeWarning = warning->object;
        page->buttonPickSun = AddButton(time, "Pick Sun", "Point the sun by hand...");
        auto date = sun.Next();
        page->shadowDateSlider = AddSlider(date, "Date", "Date (", 0, 365, 172);
        page->dateHint = AddHint(date->object, "Position of the sun outside the warehouse.");
        page->shadowDateSlider->slider->whole = true;
        page->turnsWithModelToggle = AddToggle(sun.Next(), "Turns", "Sun turns with the model");
        page->fogSlider = AddSlider(sun.Next(), "Fog", "Fog (", 0, 1, 0);
        page->fogBrightnessSlider =
            AddSlider(sun.Next(), "Brightness", "Brightness of the fog (", 0, 1, 0.8f);
        AddSurroundings(*page, model.Next(), sun);

        auto below = AtBottom(AddRect(place, "Quality"), 0, QUALITY - GAP);
        Rows quality(below);
        constexpr float UNIT_WIDTH = 256;
        auto speed = AtTop(AddRect(below, "Speed"), 0, 40);
        AddText(speed, "Unit", "images a second", SMALL_SIZE, Align::LowerRight, QUIET_TEXT);
        page->fpsText = AddText(Fill(AddRect(speed, "Count"), 0, 0, UNIT_WIDTH), "FPS", "",
                                SMALL_SIZE, Align::LowerRight, QUIET_TEXT);
        quality.Heading("Quality");
        const char* const names[] = {"Quality (",  "Shadows (",      "Ambient light (",
                                     "Contrast (", "Dark corners (", "Against flicker"};
        for (int row = 0; row < 2; ++row) {
            auto columns = Columns<3>(quality.Next());
            for (int k = 0; k < 3; ++k)
                page->settingSliders.push_back(
                    AddSlider(columns[size_t(k)], "Slider", names[3 * row + k], 0, 100, 0));
        }
        AddHint(page->settingSliders[4]->object,
                "Dark shadows in the corners.  EXPERIMENTAL on standalone\nheadsets!  This is "
                "relatively expensive to compute.\nMonitor the speed (images per second) if you "
                "enable this.\nWe recommend PC VR for faster and better-looking results.");
        AddHint(page->settingSliders[5]->object, "Not available for now on\nstandalone VR devices");
        auto snail = AddRect(page->settingSliders[4]->transform.As<RectTransform>(), "Snail");
        snail->SetAnchors({1, 1}, {1, 1});
        // Clear of the slider's label and knob, and of the next column.
        snail->SetOffsets({-SNAIL, ABOVE - SNAIL}, {0, ABOVE});
        auto drawing = snail->object->Add<Picture>();
        drawing->texture = signs::Drawing("f 0 1 24 1 20 5 0 5;f 0 4 0 13 4 13 5 4;l 1 13 0.8 19;"
                                          "l 3.5 13 5.5 18.5;d 16 12 7.2;O 16 12 3.6");
        drawing->material = Resource<Material>("Dialogs/Drawing");
        drawing->color = {0.8f, 0.35f, 0, 1};
        drawing->raycast_target = false;
        page->snail = snail->object;
    });

ENGINE_TEMPLATE("SurroundingsWatch", [](SceneObject& root) { root.Add<SurroundingsWatch>(); })
ENGINE_FOLDER("settings/rendering", {"SharedSun", "SurroundingsWatch"})
