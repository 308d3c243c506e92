// The panel in which one types the nine digits of a session: the field and what happens at the
// left, the keys at the right.

#include "content/cloud/CollabCode.h"
#include "link/SplashScreen.h"
#include "vrui/PopupDialogCanvas.h"

using namespace engine;
using namespace parts;

namespace {

constexpr float KEYS = 470, LEFT = COLLAB_CODE.x - KEYS - MARGIN;

void AddDigits(Ref<RectTransform> board)
{
    constexpr int ROWS = 4, COLUMNS = 3, LETTERS = 56;
    constexpr float BETWEEN = 10;
    constexpr std::array<std::pair<const char*, const char*>, ROWS * COLUMNS> KEYS_OF_PAD{
        {{"K-7", "7"},
         {"K-8", "8"},
         {"K-9", "9"},
         {"K-4", "4"},
         {"K-5", "5"},
         {"K-6", "6"},
         {"K-1", "1"},
         {"K-2", "2"},
         {"K-3", "3"},
         {"K-clear", "C"},
         {"K-0", "0"},
         {"K-back-eat-spaces", "⌫"}}};
    for (int i = 0; i < ROWS * COLUMNS; ++i) {
        const auto& [name, label] = KEYS_OF_PAD[size_t(i)];
        auto key = AddButton(board, name, label);
        key->words.As<Text>()->style.size = LETTERS;
        const float column = float(i % COLUMNS), row = float(ROWS - 1 - i / COLUMNS);
        auto rect = key->transform.As<RectTransform>();
        rect->SetAnchors({column / COLUMNS, row / ROWS},
                         {(column + 1) / COLUMNS, (row + 1) / ROWS});
        rect->SetOffsets(Vector2(BETWEEN / 2), Vector2(-BETWEEN / 2));
    }
}

} // namespace

Ref<CollabCode> AddCollabCode(Ref<RectTransform> place)
{
    constexpr float FIELD_HEIGHT = 150, GO_TOP = FIELD_HEIGHT + GAP, GO_HEIGHT = 110,
                    GO_WIDTH = 280;
    constexpr int DIGITS = 126; // nine of them fill the field
    constexpr Color ERROR_BACK{1, 0.9f, 0.88f, 1}, ERROR_TEXT{0.55f, 0.05f, 0.03f, 1};
    auto panel = place->object->Add<CollabCode>();

    auto keys = AddRect(place, "Keys");
    keys->SetInset(0, true, 0, KEYS);
    AddDigits(keys);
    auto left = AddRect(place, "Code");
    left->SetInset(0, false, 0, LEFT);

    auto field = AddInputField(left, "Session Code", "");
    AtTop(field->transform.As<RectTransform>(), 0, FIELD_HEIGHT);
    field->label->style.size = DIGITS;
    panel->codeInputField = field;

    auto go = AddButton(left, "Go", "Go");
    auto rect = AtTop(go->transform.As<RectTransform>(), GO_TOP, GO_HEIGHT);
    rect->SetInset(0, false, 0, GO_WIDTH);
    go->on_click.Bind(panel, [](CollabCode& p) { p.GoClicked(); });
    panel->goButtonText = go->words.As<Text>();
    panel->goButtonText->style.size = 64;
    panel->goButtonText->style.bold = true;
    auto wait =
        AddText(left, "Wait", "↻", 84, Align::MiddleCenter, MAIN); // stays without the button
    AtTop(wait->transform.As<RectTransform>(), GO_TOP, GO_HEIGHT)->SetInset(0, false, 0, GO_WIDTH);
    wait->raycast_target = false;
    wait->object->Add<WaitIconRotation>();
    wait->object->SetActive(false);
    panel->waitIcon = wait->object;

    panel->connectingText = AddText(left, "Progress", "", TEXT_SIZE, Align::MiddleLeft, QUIET_TEXT);
    AtTop(panel->connectingText->transform.As<RectTransform>(), GO_TOP, GO_HEIGHT, GO_WIDTH + GAP);
    panel->connectingText->style.rich = panel->connectingText->raycast_target = false;

    auto error = AtTop(AddRect(left, "Error"), GO_TOP + GO_HEIGHT + GAP, 190);
    auto back = error->object->Add<RoundedPanel>();
    back->color = ERROR_BACK;
    back->radius = 12;
    back->raycast_target = false;
    panel->errorText = AddText(error, "Text", "", SMALL_SIZE, Align::MiddleLeft, ERROR_TEXT);
    Fill(panel->errorText->transform.As<RectTransform>(), GAP, 8, 12, 8);
    panel->errorText->style.rich = panel->errorText->raycast_target = false;
    panel->errorPanel = error->object;
    error->object->SetActive(false);
    return panel;
}

// While a desktop sends this headset into a session.
ENGINE_TEMPLATE("Cloud/Session Note", [](SceneObject& root) {
    auto canvas = BeginDialog(root, COLLAB_CODE + Vector2(2 * MARGIN, 2 * MARGIN + TITLE_HEIGHT));
    AddCloseButton(AddTitleBar(canvas, "Collaborative session"));
    auto place = Fill(AddRect(canvas, "Code Panel"), MARGIN, MARGIN, MARGIN, MARGIN + TITLE_HEIGHT);
    auto panel = AddCollabCode(place);
    for (const char* name : {"Keys", "Go"})
        for (auto& part : place->object->Below<RectTransform>(true))
            if (part->object->name == name)
                panel->onlyIdle.push_back(part->object);
    root.Add<CollabNote>();
})
ENGINE_AFTER_TEMPLATES([] {
    Resource<SplashScreen>("SplashScreen")->collabScreenNotePrefab =
        Resource<SceneObject>("Cloud/Session Note");
})
