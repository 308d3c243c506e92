// How edges look: their style above, what shows through faces below it, and selected groups.

#include "settings/SettingsEdgeRendering.h"
#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"

using namespace engine;
using namespace parts;

namespace {

// One of several, of which one is on: a round box with a point.
Ref<Toggle> AddChoice(Ref<RectTransform> place, const char* name, const char* label)
{
    auto toggle = AddToggle(place, name, label);
    for (auto& panel : toggle->object->Below<RoundedPanel>(true))
        panel->radius = panel->transform.As<RectTransform>()->Area().height / 2;
    toggle->mark.As<Text>()->text = "●";
    return toggle;
}

Ref<Toggle> AddWarningToggle(Ref<RectTransform> place, const char* name, const char* label,
                             const char* hint)
{
    auto toggle = AddToggle(place, name, label);
    AddHint(toggle->object, hint);
    auto sign = AddText(toggle->transform.As<RectTransform>(), "Warn", "⚠", TEXT_SIZE,
                        Align::MiddleRight, {0.8f, 0.35f, 0, 1});
    sign->raycast_target = false;
    return toggle;
}

} // namespace

static const bool EDGES =
    AddSettingsPage(SettingsPage::Edges, "Edges", [](Ref<RectTransform> place) {
        auto page = place->object->Add<SettingsEdgeRendering>();
        page->pageWithoutTab = true;
        Rows rows(place);
        auto back = AddRect(rows.Next(), "Back");
        back->SetInset(0, false, 0, 260);
        page->backButton = AddButton(back, "Rendering", "‹ Rendering");

        rows.Heading("Draw edges");
        auto [off, thin, on_face, width] = Columns<4>(rows.Next());
        page->edgeStyleOffToggle = AddChoice(off, "Off", "Off");
        page->edgeStyleStandaloneToggle = AddChoice(thin, "Thin", "Thin");
        page->edgeStyleOnFaceToggle = AddChoice(on_face, "On Face", "On face");
        page->edgeWidthSlider = AddSlider(width, "Width", "(width: 1.60)", 1, 50, 26);

        auto [profiles, colors] = Columns<2>(rows.Next());
        page->profilesToggle = AddToggle(profiles, "Profiles", "Thick profiles");
        page->coloredEdgesToggle = AddWarningToggle(colors, "Colors", "Colors by material",
                                                    "Edges have the color of their material");
        auto [dashes, none] = Columns<2>(rows.Next());
        page->dashedEdgesToggle = AddWarningToggle(dashes, "Dashes", "Hidden edges dashed",
                                                   "Hidden edges show as dashed lines");

        rows.Heading("Behind faces");
        page->backfacesEdgesToggle =
            AddToggle(rows.Next(), "Behind Faces", "Edges show through faces in front of them");
        auto behind = rows.Next(2 * ROW + BETWEEN_ROWS);
        page->transparencyOpts = behind->object;
        Rows options(behind);
        auto [alpha, distance] = Columns<2>(options.Next());
        page->transpAlphaSlider = AddSlider(alpha, "Visibility", "visibility: 50%", 1, 10, 5);
        page->transpMaxDistSlider = AddSlider(distance, "Distance", "max dist.:  ∞ ", -2, 11, 11);
        auto [only, empty] = Columns<2>(options.Next());
        page->transpProfilesOnlyToggle =
            AddWarningToggle(only, "Profiles Only", "Only profiles", "Of the edges behind faces");

        auto hide = AddRect(AtBottom(AddRect(place, "Groups"), 0, BUTTON_HEIGHT), "Hide");
        hide->SetInset(0, false, 0, 560);
        page->hideLocalEdgesButton = AddButton(hide, "Hide Edges", "Hide edges in selection");
        page->hideLocalEdgesButtonText = {"Hide edges in selection", "Show edges in selection"};
        AddHint(page->hideLocalEdgesButton->object,
                "Of the selected groups and components,\nfor everybody who opens this model");
    });
