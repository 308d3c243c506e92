// The keypads for a line of text and for exact numbers. Their keys are known by their names.

#include "content/vrui/Parts.h"
#include "vrui/DistanceKeypad.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/TextKeypad.h"

using namespace engine;
using namespace parts;

namespace {

constexpr float KEY = 84, BETWEEN = 8; // from one key to the next; of that, the gap
constexpr int LETTERS = 46;

// A key whose letters can be read at arm's length.
Ref<ButtonWithTransition> AddBigButton(Ref<RectTransform> parent, const std::string& name,
                                       const std::string& label,
                                       ButtonLook look = ButtonLook::Plain)
{
    auto key = AddButton(parent, name, label, look);
    key->words.As<Text>()->style.size = LETTERS;
    return key;
}

// A place in a grid of keys that begins at the upper left corner of `board`.
Ref<RectTransform> Cell(Ref<RectTransform> rect, float column, float row, float columns = 1)
{
    rect->SetAnchors({0, 1}, {0, 1});
    rect->SetOffsets({column * KEY, -(row + 1) * KEY + BETWEEN},
                     {(column + columns) * KEY - BETWEEN, -row * KEY});
    return rect;
}

Ref<ButtonWithTransition> AddKey(Ref<RectTransform> board, const std::string& name,
                                 const std::string& label, float column, float row,
                                 float columns = 1, ButtonLook look = ButtonLook::Plain)
{
    auto key = AddBigButton(board, name, label, look);
    Cell(key->transform.As<RectTransform>(), column, row, columns);
    return key;
}

void AddLetters(Ref<RectTransform> board, int first, int last, float column, float row)
{
    for (int code = first; code <= last; ++code, ++column)
        AddKey(board, "S" + std::to_string(code), KeyLayout::GetCharsFromKeys(code, false, false),
               column, row);
}

// Lights up while it holds.
void AddShift(Ref<RectTransform> board, float column, float row, float columns)
{
    auto face = AddButton(board, "Shift Face", "");
    Cell(face->transform.As<RectTransform>(), column, row, columns);
    face->interactable = true;
    auto light = AddRect(face->transform.As<RectTransform>(), "SShift");
    auto shift = light->object->Add<GraphicWithClick>();
    shift->color = {0.55f, 0.75f, 1, 0};
    shift->radius = 12;
    auto label = AddText(light, "Text", "⇧ Shift", LETTERS, Align::MiddleCenter);
    label->raycast_target = false;
}

Ref<RectTransform> AddBoard(Ref<RectTransform> panel, float left, float from_top, Vector2 size)
{
    auto board = AddRect(panel, "Keys");
    board->SetPivot({0, 1});
    board->SetAnchors({0, 1}, {0, 1});
    board->SetOffsets({left, -from_top - size.y}, {left + size.x, -from_top});
    return board;
}

constexpr float FIELD_TOP = TITLE_HEIGHT + 28, FIELD_HEIGHT = 88;
constexpr float KEYS_TOP = FIELD_TOP + FIELD_HEIGHT + 28;

} // namespace

void parts::AddKeyboard(Ref<RectTransform> board)
{
    AddLetters(board, 41, 41, 0, 0);
    AddLetters(board, 2, 13, 1, 0);
    AddKey(board, "S14", "⌫", 13, 0, 1.5f);
    AddLetters(board, 16, 27, 0.5f, 1);
    AddLetters(board, 43, 43, 12.5f, 1);
    AddLetters(board, 30, 40, 0.75f, 2);
    AddKey(board, "S28", "Enter", 11.75f, 2, 2.75f, ButtonLook::Main);
    AddShift(board, 0, 3, 2.25f);
    AddLetters(board, 44, 53, 2.25f, 3);
    AddKey(board, "K-back-eat-spaces", "⌫ ␣", 12.25f, 3, 2.25f);
    AddKey(board, "S57", " ", 3.75f, 4, 7);
}

ENGINE_TEMPLATE("Dialogs/TextKeypad", [](SceneObject& root) {
    auto panel = BeginDialog(root, {KEYBOARD.x + 2 * MARGIN, KEYS_TOP + KEYBOARD.y + MARGIN},
                             {.modal = true});
    auto bar = AddTitleBar(panel, "Text");
    AddCloseButton(bar);
    auto keypad = root.Add<TextKeypad>();
    keypad->titleText = bar.text;
    keypad->inputField = AddInputField(panel, "Input", "");
    AtTop(keypad->inputField->transform.As<RectTransform>(), FIELD_TOP, FIELD_HEIGHT, MARGIN,
          MARGIN);
    panel->object->Get<PopupDialogCanvas>()->initialSelection = keypad->inputField;

    AddKeyboard(AddBoard(panel, MARGIN, KEYS_TOP, KEYBOARD));
})
static const bool TEXT_KEYPAD = AddDialog("Dialogs/TextKeypad");

namespace {

// Keys one below the other, or side by side, that call the keypad.
class KeyRow {
public:
    KeyRow(Ref<DistanceKeypad> keypad, Ref<RectTransform> place, int count, bool lies,
           ButtonLook look)
        : keypad(keypad), place(place), count(count), lies(lies), look(look)
    {
    }
    template <class F>
    KeyRow& Key(const char* label, F click) // captures nothing
    {
        auto button = AddBigButton(place, label, label, look);
        auto rect = button->transform.template As<RectTransform>();
        if (lies) {
            InColumn(rect, made, count, BETWEEN);
        } else {
            const float share = 1 / float(count), top = 1 - float(made) * share;
            rect->SetAnchors({0, top - share}, {1, top});
            rect->SetOffsets({0, BETWEEN}, {0, 0});
        }
        button->on_click.Bind(keypad, click);
        ++made;
        return *this;
    }
    Ref<SceneObject> Done() const { return place->object; }

private:
    Ref<DistanceKeypad> keypad;
    Ref<RectTransform> place;
    int count, made = 0;
    bool lies;
    ButtonLook look;
};

} // namespace

ENGINE_TEMPLATE("Dialogs/DistanceKeypad", [](SceneObject& root) {
    constexpr float DIGITS = 4 * KEY - BETWEEN, COLUMN = 190, QUARTERS = 68, SHRUNK = 0.79f;
    auto panel = BeginDialog(root, {2 * MARGIN + DIGITS + GAP + COLUMN, KEYS_TOP + DIGITS + MARGIN},
                             {.modal = true});
    auto bar = AddTitleBar(panel, "Distance Keypad");
    AddCloseButton(bar);
    auto keypad = root.Add<DistanceKeypad>();
    keypad->titleText = bar.text;
    auto field = AddInputField(panel, "Input", "distance...");
    AtTop(field->transform.As<RectTransform>(), FIELD_TOP, FIELD_HEIGHT, MARGIN, MARGIN);
    field->on_changed.Bind(keypad,
                           [](DistanceKeypad& k, std::string text) { k.InputFieldChanged(text); });
    keypad->inputField = field;
    keypad->placeholderText = field->placeholder;
    panel->object->Get<PopupDialogCanvas>()->initialSelection = field;

    auto digits = AddBoard(panel, MARGIN, KEYS_TOP, Vector2(DIGITS));
    for (int digit = 1; digit <= 9; ++digit)
        AddKey(digits, "K-" + std::to_string(digit), std::to_string(digit), float((digit - 1) % 3),
               float(2 - (digit - 1) / 3));
    AddKey(digits, "K-back", "⌫", 3, 0);
    AddKey(digits, "K-clear", "C", 3, 1);
    AddKey(digits, "K-'", "'", 3, 2);
    AddKey(digits, "K-0", "0", 0, 3, 2);
    AddKey(digits, "K-.", ".", 2, 3);
    AddKey(digits, "K- ", "␣", 3, 3);
    keypad->digitPanel = digits->object;
    keypad->digitPanelScaleWithQuartersRow = {1, SHRUNK, 1};

    auto quarters = AddBoard(panel, MARGIN, KEYS_TOP + DIGITS - QUARTERS, {DIGITS, QUARTERS});
    quarters->object->name = "Quarters";
    keypad->quartersRow = KeyRow(keypad, quarters, 4, true, ButtonLook::Main)
                              .Key("0\"", [](DistanceKeypad& k) { k.ClickQuarterInches(0); })
                              .Key("¼\"", [](DistanceKeypad& k) { k.ClickQuarterInches(1); })
                              .Key("½\"", [](DistanceKeypad& k) { k.ClickQuarterInches(2); })
                              .Key("¾\"", [](DistanceKeypad& k) { k.ClickQuarterInches(3); })
                              .Done();

    auto side = AddBoard(panel, MARGIN + DIGITS + GAP, KEYS_TOP, {COLUMN, DIGITS + BETWEEN});
    side->object->name = "Column";
    auto column = [&](const char* name, int count, ButtonLook look = ButtonLook::Main) {
        return KeyRow(keypad, AddRect(side, name), count, false, look);
    };
    auto metres = [](DistanceKeypad& k) { k.ClickM(); };
    auto inches = [](DistanceKeypad& k) { k.ClickInches(); };
    keypad->operationColumn = column("Operations", 4, ButtonLook::Plain)
                                  .Key("+", [](DistanceKeypad& k) { k.ClickAdd(); })
                                  .Key("−", [](DistanceKeypad& k) { k.ClickSub(); })
                                  .Key("×", [](DistanceKeypad& k) { k.ClickMul(); })
                                  .Key("÷", [](DistanceKeypad& k) { k.ClickDiv(); })
                                  .Done();
    keypad->typingColumn = column("Metres", 2)
                               .Key("m", metres)
                               .Key("mm", [](DistanceKeypad& k) { k.ClickMm(); })
                               .Done();
    keypad->typingColumnFeet = column("Feet", 2)
                                   .Key("feet", [](DistanceKeypad& k) { k.ClickFeet(); })
                                   .Key("inches", inches)
                                   .Done();
    keypad->typingColumnInches = column("Inches", 1).Key("inches", inches).Done();
    keypad->typingColumnNoUnit = column("No Unit", 1).Key("OK", metres).Done();
})
static const bool DISTANCE_KEYPAD = AddDialog("Dialogs/DistanceKeypad");
