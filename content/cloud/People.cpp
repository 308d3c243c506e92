// The people of a session, one a line: who they are on the left, what one may switch on the right.

#include "cloud/SettingsCollaborators.h"
#include "content/cloud/MicrophoneSigns.h"
#include "content/tools/framework/ToolSigns.h"
#include "content/vrui/Parts.h"
#include "content/vrui/SettingsPages.h"

using namespace engine;
using namespace parts;

namespace {

constexpr float INSET = 16, SWATCH = 44, KNOB = 64, EDITING = 220;

Ref<SceneObject> AddMicrophone(Ref<RectTransform> knob, const char* name, const std::string& shape,
                               Color color)
{
    auto picture = Fill(AddRect(knob, name), 7, 7, 7, 7)->object->Add<Picture>();
    picture->texture = signs::Drawing(shape);
    picture->material = Resource<Material>("Dialogs/Drawing");
    picture->color = color;
    picture->raycast_target = false;
    return picture->object;
}

Ref<PersonLine> AddPersonLine(const ScrollList& list)
{
    // Above the microphone it says something; below it nobody knows.
    const std::string speaking = MICROPHONE + ";a 12 15 8.5 -40 40;a 12 15 8.5 140 220";
    const std::string unknown = "a 12 16 5 -70 180;l 13.5 11.5 12 9.5 12 7;d 12 3 1.6";
    constexpr Color TOUCHED{0.58f, 0.76f, 0.98f, 0}, ON{0.05f, 0.45f, 0.2f, 1},
        OFF{0.72f, 0.1f, 0.08f, 1};

    auto line = AddListLine(list, "Person");
    line->SetColors(line->resting, line->resting); // one presses what stands on it
    auto rect = line->transform.As<RectTransform>();
    auto parts = line->object->Add<PersonLine>();
    parts->line = line;
    line->words->style.rich = true;
    Fill(line->words->transform.As<RectTransform>(), INSET + SWATCH + GAP, 0,
         INSET + KNOB + EDITING + 2 * GAP, 0);

    auto place = AddRect(rect, "Swatch");
    place->SetAnchors({0, 0.5f}, {0, 0.5f});
    place->SetOffsets({INSET, -SWATCH / 2}, {INSET + SWATCH, SWATCH / 2});
    auto swatch = place->object->Add<RoundedPanel>();
    swatch->radius = SWATCH / 2;
    swatch->raycast_target = false;
    parts->swatch = swatch;

    auto knob = AddRect(rect, "Knob");
    knob->SetAnchors({1, 0.5f}, {1, 0.5f});
    knob->SetOffsets({-INSET - KNOB, -KNOB / 2}, {-INSET, KNOB / 2});
    parts->knob = knob->object->Add<GraphicWithClick>();
    parts->knob->radius = KNOB / 2;
    parts->knob->color = TOUCHED;
    AddHint(knob->object, "");
    parts->muted = AddMicrophone(knob, "Muted", MICROPHONE_OFF, OFF);
    parts->speaking = AddMicrophone(knob, "Speaking", speaking, ON);
    parts->unknown = AddMicrophone(knob, "Unknown", unknown, QUIET_TEXT);

    auto switched = AddRect(rect, "Switch");
    switched->SetInset(0, true, INSET + KNOB + GAP, EDITING);
    parts->editing = AddToggle(switched, "Editing", "Can edit");
    AddHint(parts->editing->object, "");
    return parts;
}

} // namespace

static const bool COLLABORATORS =
    AddSettingsPage(SettingsPage::Collaborators, "Collaborators", [](Ref<RectTransform> place) {
        auto page = place->object->Add<SettingsCollaborators>();
        const ScrollList list =
            AddScrollList(Fill(AddRect(place, "People"), 0, BUTTON_HEIGHT + GAP), "List");
        page->list = list.lines;
        page->collaboratorItemPrefab = AddPersonLine(list);
        auto missing = AddText(place, "Nobody",
                               "Nobody else is here.\n\nPeople show on this page while you are in "
                               "a session with them, or view the same model in the cloud.",
                               TEXT_SIZE, Align::MiddleCenter, QUIET_TEXT);
        Fill(missing->transform.As<RectTransform>(), MARGIN, BUTTON_HEIGHT, MARGIN, 0);
        page->textMissing = missing->object;

        auto [everybody, figure] =
            Columns<2>(AtBottom(AddRect(place, "Buttons"), 0, BUTTON_HEIGHT));
        page->globalKnob = AddButton(everybody, "Everybody Else", "Everybody else...");
        AddButton(figure, "My Figure", "My figure...")
            ->on_click.Bind(page, [](SettingsCollaborators& collaborators) {
                collaborators.ConfigureAvatar();
            });
    });
