#pragma once
// What all dialogs are made of: one look, one scale, one way to press. Lengths are canvas units, of
// which 100 are 2.4 cm. A template is built from these functions alone wherever they reach.
//
//     ENGINE_TEMPLATE("Dialogs/Sharing", [](SceneObject& root) {
//         auto panel = BeginDialog(root, {900, 520});
//         AddCloseButton(AddTitleBar(panel, "Sharing"));
//         Rows rows(Page(panel));
//         AddInputField(rows.Next(), "Name", "your name...");
//         rows.Heading("What others see");
//         AddToggle(rows.Next(), "Hands", "My hands");
//         auto [left, right] = Columns<2>(rows.Next());
//         AddButton(left, "Invite", "Invite", ButtonLook::Main);
//         AddButton(right, "Leave", "Leave");
//     })
//     static const bool SHARING = AddDialog("Dialogs/Sharing");

#include <array>
#include <string>
#include <vector>

#include "engine/gpu/Mesh.h"
#include "vrui/DialogHandles.h"
#include "vrui/DialogWidgets.h"
#include "vrui/ListLine.h"
#include "vrui/MaskVerticalLazyList.h"
#include "vrui/PopupDialog.h"

namespace parts {

using engine::Color;
using engine::Rect;
using engine::RectTransform;
using engine::Ref;
using engine::SceneObject;
using engine::Vector2;

constexpr float UNIT = 0.00024f; // metres

// ── Colours. Dark letters on a light panel; blue is what one presses next. ──
constexpr Color PANEL{0.925f, 0.935f, 0.95f, 1}, EDGE{0.58f, 0.62f, 0.68f, 1};
constexpr Color TITLE{0.34f, 0.34f, 0.34f, 1}, TITLE_TEXT{1, 1, 1, 1};
constexpr Color TEXT{0.04f, 0.05f, 0.07f, 1}, QUIET_TEXT{0.3f, 0.33f, 0.38f, 1};
constexpr Color MAIN{0.09f, 0.41f, 0.78f, 1}, FIELD{1, 1, 1, 1}, TRACK{0.78f, 0.81f, 0.85f, 1};
constexpr Color BUBBLE{0.11f, 0.13f, 0.16f, 0.94f};

// ── Sizes ──
constexpr float MARGIN = 40, GAP = 24, TITLE_HEIGHT = 84, BUTTON_HEIGHT = 80;
constexpr float ROW = 72, BETWEEN_ROWS = 14; // any control fits into a row
constexpr int TITLE_SIZE = 38, TEXT_SIZE = 34, SMALL_SIZE = 29;

// ── Rectangles ──
// Over the parent, with these distances to its edges.
Ref<RectTransform> Fill(Ref<RectTransform> rect, float left = 0, float bottom = 0, float right = 0,
                        float top = 0);
// Along the parent's upper or lower edge.
Ref<RectTransform> AtTop(Ref<RectTransform> rect, float from_top, float height, float left = 0,
                         float right = 0);
Ref<RectTransform> AtBottom(Ref<RectTransform> rect, float from_bottom, float height,
                            float left = 0, float right = 0);
// Of that size, its middle that far from the parent's.
Ref<RectTransform> InMiddle(Ref<RectTransform> rect, Vector2 size, Vector2 from_middle = {0, 0});
// The k-th of n equal columns of the parent, with gaps between them.
Ref<RectTransform> InColumn(Ref<RectTransform> rect, int k, int n, float gap = GAP);
Ref<RectTransform> AddRect(Ref<RectTransform> parent, std::string name); // fills it

// What a page holds, one below the other. Nothing stops what is too much for it: look at the page.
class Rows {
public:
    explicit Rows(Ref<RectTransform> page) : page(page) {}
    Ref<RectTransform> Next(float height = ROW);
    Ref<engine::Text> Heading(std::string text); // of the rows that follow
    float Height() const { return height; }      // of all up to now

private:
    Ref<RectTransform> page;
    float height = 0;
};

template <size_t N>
std::array<Ref<RectTransform>, N> Columns(Ref<RectTransform> rect) // equal ones, side by side
{
    std::array<Ref<RectTransform>, N> columns;
    for (size_t k = 0; k < N; ++k)
        columns[k] = InColumn(AddRect(rect, "Column"), int(k), int(N));
    return columns;
}

// ── Dialogs ──
struct DialogLook {
    bool modal = false;
    bool hides_overlays = true; // only if it is modal
};
// The root's PopupDialog, and below it the canvas with its panel, which is returned.
Ref<RectTransform> BeginDialog(SceneObject& root, Vector2 size, DialogLook look = {});
Ref<RectTransform> Page(Ref<RectTransform> panel); // below the title bar, with margins
// Lets PopupDialogsContainer open the dialog of that template. At the start, as AddTool does.
bool AddDialog(std::string template_path);
std::vector<std::string>& DialogTemplates(); // those that were added

struct TitleBar {
    Ref<RectTransform> bar;
    Ref<engine::MeshRenderer> cube;
    Ref<engine::Text> text;
};
TitleBar AddTitleBar(Ref<RectTransform> panel, std::string title); // a hand drags the dialog by it
Ref<engine::Button> AddCloseButton(const TitleBar& bar);           // closes the dialog
Ref<ResizeHandle> AddResizeHandle(Ref<RectTransform> panel, Vector2 smallest);

// ── Their content ──
Ref<engine::Text> AddText(Ref<RectTransform> parent, std::string name, std::string text,
                          int size = TEXT_SIZE, engine::Align align = engine::Align::UpperLeft,
                          Color color = TEXT);
enum class ButtonLook { Main, Plain, Flat }; // Flat: shows itself only under the hand
Ref<ButtonWithTransition> AddButton(Ref<RectTransform> parent, std::string name, std::string label,
                                    ButtonLook look = ButtonLook::Plain);
// One line, or many; with the text that shows while it is empty.
Ref<InputFieldWithClick> AddInputField(Ref<RectTransform> parent, std::string name,
                                       std::string placeholder, bool many_lines = false);
// Keys that type into the field that has the dialog's selection; Enter goes to IPressedEnter.
constexpr Vector2 KEYBOARD{1210, 412};
void AddKeyboard(Ref<RectTransform> board); // of that size
Ref<engine::Toggle> AddToggle(Ref<RectTransform> parent, std::string name, std::string label);
Ref<SliderWithText> AddSlider(Ref<RectTransform> parent, std::string name, std::string label,
                              float min, float max, float default_value);
constexpr float SCROLLBAR = 38; // with the space beside it: lines are that much narrower
struct ScrollList {
    Ref<engine::ScrollView> view;
    Ref<MaskVerticalLazyList> lines; // also the viewport
    Ref<RectTransform> content;
    Ref<ScrollbarWithClick> bar;
};
ScrollList AddScrollList(Ref<RectTransform> parent, std::string name);
// A sample for lines of that list (MaskVerticalLazyList::AddLine). It doesn't show itself. Long
// words end in dots before what stands at the line's right edge.
Ref<ListLine> AddListLine(const ScrollList& list, std::string name, float height = ROW);
// The sample of a line with quiet words that nobody presses.
Ref<engine::Text> AddListNote(const ScrollList& list, std::string name, std::string words);
// At the right edge, beside those added before; shows while a hand is at the line.
Ref<Knob> AddLineKnob(Ref<ListLine> line, std::string name, std::string sign = "⋯");
Ref<Knob> AddLineKnob(Ref<ListLine> line, std::string name, Ref<engine::Texture> sign);
// Covers the line while a tool works for it, and says what the hand shall do now.
void AddLineMask(Ref<ListLine> line, std::string words);
// The choice at the right of the label, or in its place; the list opens below it.
Ref<engine::Dropdown> AddDropdown(Ref<RectTransform> parent, std::string name, std::string label,
                                  std::vector<std::string> options);
// A square at the middle of the parent's right edge, which shows that sign: a letter, or a drawing.
Ref<Knob> AddKnob(Ref<RectTransform> parent, std::string name, std::string sign = "⋯");
Ref<Knob> AddKnob(Ref<RectTransform> parent, std::string name, Ref<engine::Texture> sign);
Ref<HintInPopupDialog> AddHint(Ref<SceneObject> element, std::string hint);

// Makes the rectangle a box that follows its size, that deep, and `behind` units behind the canvas.
Ref<engine::MeshRenderer> AddCube(Ref<RectTransform> rect, std::string_view material, float behind,
                                  float depth);
// A dark bubble that grows with its text, from its pivot.
Ref<engine::Text> AddBubble(Ref<RectTransform> rect, std::string text, Vector2 pivot);

} // namespace parts
