#include "content/vrui/Parts.h"

#include "vrui/Panels.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/RoundedPicture.h"

using namespace engine;

namespace parts {
namespace {

constexpr float ROUND = 12;
// Factors for the colours of what is pressed: normal, touched, pressed, selected, off.
constexpr std::array<Color, 5> PLAIN_TINTS{{{1, 1, 1, 1},
                                            {0.83f, 0.91f, 1, 1},
                                            {0.58f, 0.76f, 0.98f, 1},
                                            {1, 1, 1, 1},
                                            {0.95f, 0.96f, 0.97f, 1}}};
constexpr std::array<Color, 5> MAIN_TINTS{{{1, 1, 1, 1},
                                           {1.5f, 1.3f, 1.2f, 1},
                                           {0.6f, 0.7f, 0.72f, 1},
                                           {1, 1, 1, 1},
                                           {9, 2.1f, 1.15f, 1}}}; // as light as a plain one
constexpr std::array<Color, 5> FLAT_TINTS{
    {{1, 1, 1, 0}, {1, 1, 1, 0.16f}, {1, 1, 1, 0.36f}, {1, 1, 1, 0}, {1, 1, 1, 0}}};

template <class T>
Ref<T> Shape(Ref<RectTransform> rect, Color color, float radius, bool takes_hits)
{
    auto shape = rect->object->Add<T>();
    shape->color = color;
    shape->radius = radius;
    shape->raycast_target = takes_hits;
    return shape;
}

// Shows its colours now, also when a list builds it in the middle of a frame.
template <class T>
Ref<T> Finished(Ref<T> control)
{
    control->Show(control->State(), true);
    return control;
}

} // namespace

// ── Rectangles ──

Ref<RectTransform> AddRect(Ref<RectTransform> parent, std::string name)
{
    return Fill(RectTransform::Create(std::move(name), parent)->transform.As<RectTransform>());
}
Ref<RectTransform> Fill(Ref<RectTransform> rect, float left, float bottom, float right, float top)
{
    rect->SetAnchors({0, 0}, {1, 1});
    rect->SetOffsets({left, bottom}, {-right, -top});
    return rect;
}
Ref<RectTransform> AtTop(Ref<RectTransform> rect, float from_top, float height, float left,
                         float right)
{
    rect->SetAnchors({0, 1}, {1, 1});
    rect->SetOffsets({left, -from_top - height}, {-right, -from_top});
    return rect;
}
Ref<RectTransform> AtBottom(Ref<RectTransform> rect, float from_bottom, float height, float left,
                            float right)
{
    rect->SetAnchors({0, 0}, {1, 0});
    rect->SetOffsets({left, from_bottom}, {-right, from_bottom + height});
    return rect;
}
Ref<RectTransform> InMiddle(Ref<RectTransform> rect, Vector2 size, Vector2 from_middle)
{
    rect->SetAnchors(Vector2(0.5f), Vector2(0.5f));
    rect->SetOffsets(from_middle - size / 2.0f, from_middle + size / 2.0f);
    return rect;
}
Ref<RectTransform> Rows::Next(float row_height)
{
    if (height > 0)
        height += BETWEEN_ROWS;
    auto row = AtTop(AddRect(page, "Row"), height, row_height);
    height += row_height;
    return row;
}
Ref<Text> Rows::Heading(std::string text)
{
    constexpr float ABOVE = 22, LINE = 40;
    auto heading = AddText(Next(height > 0 ? ABOVE + LINE : LINE), "Heading", std::move(text),
                           SMALL_SIZE, Align::LowerLeft, QUIET_TEXT);
    heading->style.bold = true;
    heading->raycast_target = false;
    return heading;
}

Ref<RectTransform> InColumn(Ref<RectTransform> rect, int k, int n, float gap)
{
    const float share = 1 / float(n), lost = gap * float(n - 1) / float(n);
    rect->SetAnchors({float(k) * share, 0}, {float(k + 1) * share, 1});
    // Each column gives up the same part of the gaps.
    const float shift = float(k) * (gap - lost);
    rect->SetOffsets({shift, 0}, {shift - lost, 0});
    return rect;
}

// ── Dialogs ──

Ref<MeshRenderer> AddCube(Ref<RectTransform> cube, std::string_view material, float behind,
                          float depth)
{
    cube->SetLocalPosition(cube->LocalPosition() + Vector3(0, 0, behind + depth / 2));
    const Rect area = cube->Area();
    cube->SetLocalScale({area.width, area.height, depth});
    cube->object->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
    cube->object->Add<UpdateCubeSize>();
    auto renderer = cube->object->Add<MeshRenderer>();
    renderer->materials = {Resource<Material>(material)};
    return renderer;
}

static void AddEdges(Ref<RectTransform> panel)
{
    constexpr float THIN = 3;
    auto edges = AddRect(panel, "Edges");
    for (auto& side :
         {AtTop(AddRect(edges, "Top"), 0, THIN), AtBottom(AddRect(edges, "Bottom"), 0, THIN)})
        side->object->Add<Picture>();
    for (float x : {0.0f, 1.0f}) {
        auto side = AddRect(edges, x == 0 ? "Left" : "Right");
        side->SetAnchors({x, 0}, {x, 1});
        side->SetOffsets({-x * THIN, 0}, {(1 - x) * THIN, 0});
        side->object->Add<Picture>();
    }
    for (auto& line : edges->object->Below<Picture>(true)) {
        line->color = EDGE;
        line->raycast_target = false;
    }
}

Ref<RectTransform> BeginDialog(SceneObject& root, Vector2 size, DialogLook look)
{
    auto dialog = root.Add<PopupDialog>();
    dialog->isModal = look.modal;
    dialog->ifModalThenHideOverlays = look.hides_overlays;
    auto panel = InMiddle(
        RectTransform::Create("Canvas", root.transform)->transform.As<RectTransform>(), size);
    panel->SetLocalScale(Vector3(UNIT));
    panel->object->Add<Canvas>();
    panel->object->Add<PopupDialogCanvas>()->cursorPrefab = Resource<SceneObject>("Dialogs/Cursor");
    panel->object->Add<UpdateColliderSize>();
    AddCube(Fill(AddRect(panel, "Panel"), 1, 1, 1, 1), "Dialogs/Panel", 3, 9);
    AddEdges(panel);
    return panel;
}

Ref<RectTransform> Page(Ref<RectTransform> panel)
{
    return Fill(AddRect(panel, "Page"), MARGIN, MARGIN, MARGIN, TITLE_HEIGHT + GAP);
}

std::vector<std::string>& DialogTemplates()
{
    static std::vector<std::string> paths;
    return paths;
}
bool AddDialog(std::string template_path)
{
    DialogTemplates().push_back(std::move(template_path));
    return true;
}

TitleBar AddTitleBar(Ref<RectTransform> panel, std::string title)
{
    TitleBar made;
    made.bar = AtTop(AddRect(panel, "Title Bar"), 0, TITLE_HEIGHT);
    made.cube = AddCube(AddRect(made.bar, "Cube"), "Dialogs/Title", 1.5f, 12);
    auto handle = AddRect(made.bar, "Handle");
    handle->object->Add<RectGraphic>();
    auto drag = handle->object->Add<PopupDialogTitle>();
    drag->highlightedMaterial = Resource<Material>("Dialogs/Title Touched");
    drag->dragMaterial = Resource<Material>("Dialogs/Title Dragged");
    made.text =
        AddText(handle, "Title", std::move(title), TITLE_SIZE, Align::MiddleLeft, TITLE_TEXT);
    Fill(made.text->transform.As<RectTransform>(), MARGIN, 0, MARGIN, 0);
    made.text->style.wrap = false;
    made.text->style.rich = false;
    made.text->style.dots = true;
    return made;
}

Ref<Button> AddCloseButton(const TitleBar& bar)
{
    constexpr float SIDE = 60, INSET = (TITLE_HEIGHT - SIDE) / 2;
    auto button = AddButton(bar.bar, "Close", "✕", ButtonLook::Flat);
    auto rect = button->transform.As<RectTransform>();
    rect->SetInset(0, true, INSET + 4, SIDE);
    rect->SetInset(1, true, INSET, SIDE);
    button->object->Below<Text>(true).front()->color = TITLE_TEXT;
    Fill(bar.text->transform.As<RectTransform>(), MARGIN, 0, SIDE + 2 * INSET + 8, 0);
    button->on_click.Bind(bar.bar->object->Above<PopupDialogCanvas>().front(),
                          [](PopupDialogCanvas& canvas) { canvas.CloseDialog(); });
    return button;
}

Ref<ResizeHandle> AddResizeHandle(Ref<RectTransform> panel, Vector2 smallest)
{
    constexpr float SIDE = 52;
    auto corner = AddRect(panel, "Resize Handle");
    corner->SetInset(0, true, 0, SIDE);
    corner->SetInset(1, false, 0, SIDE);
    corner->object->Add<RectGraphic>();
    for (int line = 0; line < 3; ++line) { // short strokes across the corner
        auto stroke = AddRect(corner, "Stroke");
        const float length = 14 + 15 * float(line), away = length / 2 + 5;
        InMiddle(stroke, {length * 1.2f, 3}, {SIDE / 2 - away, away - SIDE / 2});
        stroke->SetLocalRotation(Euler({0, 0, 45}));
        auto look = stroke->object->Add<Picture>();
        look->color = EDGE;
        look->raycast_target = false;
    }
    auto handle = corner->object->Add<ResizeHandle>();
    handle->minimumX = smallest.x;
    handle->minimumY = smallest.y;
    return handle;
}

// ── Content ──

Ref<Text> AddText(Ref<RectTransform> parent, std::string name, std::string text, int size,
                  Align align, Color color)
{
    auto made = AddRect(parent, std::move(name))->object->Add<Text>();
    made->text = std::move(text);
    made->style.size = size;
    made->style.align = align;
    made->color = color;
    return made;
}

Ref<ButtonWithTransition> AddButton(Ref<RectTransform> parent, std::string name, std::string label,
                                    ButtonLook look)
{
    auto rect = AddRect(parent, std::move(name));
    auto button = rect->object->Add<ButtonWithTransition>();
    if (look == ButtonLook::Plain) {
        Shape<RoundedPanel>(rect, EDGE, ROUND, true);
        auto face = Fill(AddRect(rect, "Face"), 2, 2, 2, 2);
        button->target = Shape<RoundedPanel>(face, FIELD, ROUND - 2, false);
        button->tints = PLAIN_TINTS;
    } else {
        button->target =
            Shape<RoundedPanel>(rect, look == ButtonLook::Main ? MAIN : TITLE_TEXT, ROUND, true);
        button->tints = look == ButtonLook::Main ? MAIN_TINTS : FLAT_TINTS;
    }
    auto text = AddText(rect, "Text", std::move(label), TEXT_SIZE, Align::MiddleCenter,
                        look == ButtonLook::Main ? TITLE_TEXT : TEXT);
    text->style.wrap = false;
    text->raycast_target = false;
    button->words = text;
    if (look == ButtonLook::Main)
        button->words_off = {TEXT.r, TEXT.g, TEXT.b, 0.45f}; // on a light face
    return Finished(button);
}

Ref<InputFieldWithClick> AddInputField(Ref<RectTransform> parent, std::string name,
                                       std::string placeholder, bool many_lines)
{
    auto rect = AddRect(parent, std::move(name));
    Shape<RoundedPanel>(rect, EDGE, ROUND, true);
    auto face = Fill(AddRect(rect, "Face"), 2, 2, 2, 2);
    auto field = rect->object->Add<InputFieldWithClick>();
    field->target = Shape<RoundedPanel>(face, FIELD, ROUND - 2, false);
    field->tints = PLAIN_TINTS;
    field->many_lines = many_lines;
    const Align align = many_lines ? Align::UpperLeft : Align::MiddleLeft;
    auto view = Fill(AddRect(rect, "View"), 20, 10, 20, 10);
    view->object->Add<Mask>();
    auto waiting =
        AddText(view, "Placeholder", std::move(placeholder), TEXT_SIZE, align, QUIET_TEXT);
    waiting->style.italic = true;
    waiting->raycast_target = false;
    field->placeholder = waiting;
    field->label = AddText(view, "Text", "", TEXT_SIZE, align);
    field->label->style.rich = false;
    field->label->style.wrap = many_lines;
    field->label->raycast_target = false;
    return Finished(field);
}

Ref<Toggle> AddToggle(Ref<RectTransform> parent, std::string name, std::string label)
{
    constexpr float BOX = 40;
    auto rect = AddRect(parent, std::move(name));
    rect->object->Add<RectGraphic>();
    auto box = AddRect(rect, "Box");
    box->SetAnchors({0, 0.5f}, {0, 0.5f});
    box->SetOffsets({0, -BOX / 2}, {BOX, BOX / 2});
    Shape<RoundedPanel>(box, EDGE, 9, false);
    auto face = Fill(AddRect(box, "Face"), 2, 2, 2, 2);
    auto toggle = rect->object->Add<Toggle>();
    toggle->target = Shape<RoundedPanel>(face, FIELD, 7, false);
    toggle->tints = PLAIN_TINTS;
    toggle->mark = AddText(box, "Mark", "✓", TEXT_SIZE, Align::MiddleCenter, MAIN);
    toggle->mark->raycast_target = false;
    auto text = AddText(rect, "Text", std::move(label), TEXT_SIZE, Align::MiddleLeft);
    Fill(text->transform.As<RectTransform>(), BOX + 18, 0, 0, 0);
    text->raycast_target = false;
    toggle->words = text;
    return Finished(toggle);
}

// The label above the track; the bubble with the value stands over the knob.
Ref<SliderWithText> AddSlider(Ref<RectTransform> parent, std::string name, std::string label,
                              float min, float max, float default_value)
{
    constexpr float TRACK_HEIGHT = 12, KNOB = 40;
    auto rect = AddRect(parent, std::move(name));
    rect->object->Add<RectGraphic>();
    auto whole = rect->object->Add<SliderWithText>();
    whole->defaultValue = default_value;
    whole->textColor = TEXT;
    whole->disabledColor = {TEXT.r, TEXT.g, TEXT.b, 0.45f};

    whole->labelText = AddText(rect, "Label", std::move(label), SMALL_SIZE, Align::LowerLeft);
    Fill(whole->labelText->transform.As<RectTransform>(), 0, KNOB, 0, 0);
    whole->labelText->raycast_target = false;

    auto bar = AtBottom(AddRect(rect, "Slider"), 0, KNOB);
    bar->object->Add<RectGraphic>();
    auto slider = bar->object->Add<Slider>();
    auto track = AddRect(bar, "Track");
    track->SetAnchors({0, 0.5f}, {1, 0.5f});
    track->SetOffsets({0, -TRACK_HEIGHT / 2}, {0, TRACK_HEIGHT / 2});
    Shape<RoundedPanel>(track, TRACK, TRACK_HEIGHT / 2, false);
    slider->fill = AddRect(track, "Fill");
    whole->fillImage = Shape<RoundedPicture>(slider->fill, MAIN, TRACK_HEIGHT / 2, false);
    // The knob stays within the bar, so that the hand can take it by its middle at both ends.
    auto way = Fill(AddRect(bar, "Way"), KNOB / 2, 0, KNOB / 2, 0);
    whole->defaultRtr = AddRect(way, "Default");
    whole->defaultRtr->SetOffsets({-1.5f, 2}, {1.5f, -2});
    auto mark = whole->defaultRtr->object->Add<Picture>();
    mark->color = EDGE;
    mark->raycast_target = false;
    slider->handle = AddRect(way, "Knob");
    slider->handle->SetAnchors({0, 0.5f}, {0, 0.5f});
    slider->handle->SetOffsets({-KNOB / 2, -KNOB / 2}, {KNOB / 2, KNOB / 2});
    Shape<RoundedPanel>(slider->handle, EDGE, KNOB / 2, false);
    auto knob = Fill(AddRect(slider->handle, "Face"), 3, 3, 3, 3);
    slider->target = Shape<RoundedPanel>(knob, FIELD, KNOB / 2 - 3, false);
    slider->tints = PLAIN_TINTS;
    slider->min = min;
    slider->max = max;
    slider->Set(default_value);
    whole->slider = slider;

    auto bubble = AddRect(slider->handle, "Bubble");
    bubble->SetAnchors({0.5f, 1}, {0.5f, 1});
    bubble->SetPivot({0.5f, 0});
    bubble->SetOffsets({-50, 8}, {50, 52});
    whole->bulleText = AddBubble(bubble, "0", {0.5f, 0});
    whole->bulleGameObject = bubble->object;
    bubble->object->SetActive(false);
    return whole;
}

ScrollList AddScrollList(Ref<RectTransform> parent, std::string name)
{
    constexpr float BAR = SCROLLBAR - 12;
    auto rect = AddRect(parent, std::move(name));
    ScrollList made;
    made.view = rect->object->Add<ScrollView>();
    auto viewport = Fill(AddRect(rect, "Viewport"), 0, 0, SCROLLBAR, 0);
    viewport->object->Add<RectGraphic>(); // so that the thumb scrolls between the lines, too
    made.lines = viewport->object->Add<MaskVerticalLazyList>();
    made.lines->extraBlankSpace = 0; // what fits needs no scrollbar
    made.content = AtTop(AddRect(viewport, "Content"), 0, 100);
    made.content->SetPivot({0.5f, 1});

    auto lane = AddRect(rect, "Scrollbar");
    lane->SetAnchors({1, 0}, {1, 1});
    lane->SetOffsets({-BAR, 0}, {0, 0});
    Shape<RoundedPanel>(lane, TRACK, BAR / 2, true);
    made.bar = lane->object->Add<ScrollbarWithClick>();
    auto way = Fill(AddRect(lane, "Way"), 4, 4, 4, 4);
    made.bar->handle = AddRect(way, "Handle");
    made.bar->target =
        Shape<RoundedPanel>(made.bar->handle, {0.5f, 0.55f, 0.62f, 1}, BAR / 2 - 4, false);
    made.bar->tints = PLAIN_TINTS;

    made.view->content = made.content;
    made.view->viewport = viewport;
    made.view->bar = made.bar;
    return made;
}

Ref<Dropdown> AddDropdown(Ref<RectTransform> parent, std::string name, std::string label,
                          std::vector<std::string> options)
{
    constexpr float FRAME = 6, LINE = 62, ARROW = 56, INSET = 20;
    auto rect = AddRect(parent, std::move(name));
    auto right = AddRect(rect, "Choice");
    if (!label.empty()) {
        InColumn(right, 1, 2);
        auto left = InColumn(AddRect(rect, "Column"), 0, 2);
        auto text = AddText(left, "Label", std::move(label), TEXT_SIZE, Align::MiddleLeft);
        text->raycast_target = false;
    }

    Shape<RoundedPanel>(right, EDGE, ROUND, true);
    auto face = Fill(AddRect(right, "Face"), 2, 2, 2, 2);
    auto choice = right->object->Add<Dropdown>();
    choice->target = Shape<RoundedPanel>(face, FIELD, ROUND - 2, false);
    choice->tints = PLAIN_TINTS;
    choice->caption = AddText(right, "Chosen", "", TEXT_SIZE, Align::MiddleLeft);
    choice->words = choice->caption;
    Fill(choice->caption->transform.As<RectTransform>(), INSET, 0, ARROW, 0);
    auto arrow = AddText(right, "Arrow", "▾", TEXT_SIZE, Align::MiddleCenter, QUIET_TEXT);
    arrow->transform.As<RectTransform>()->SetInset(0, true, 0, ARROW);
    for (auto& letters : {choice->caption, arrow}) {
        letters->raycast_target = false;
        letters->style.wrap = letters->style.rich = false;
    }
    choice->caption->style.dots = true;

    // Hangs below the choice and grows downwards with its lines, which are copies of this one.
    auto list = AddRect(right, "List");
    list->SetPivot({0.5f, 1});
    list->SetAnchors({0, 0}, {1, 0});
    list->SetOffsets({0, -LINE - 4}, {0, -4});
    Shape<RoundedPanel>(Fill(AddRect(list, "Frame"), -FRAME, -FRAME, -FRAME, -FRAME), EDGE, ROUND,
                        true);
    Shape<RoundedPanel>(Fill(AddRect(list, "Paper"), 0, 0, 0, 0), FIELD, ROUND - 4, false);
    auto line = AtTop(AddRect(list, "Line"), 0, LINE);
    auto toggle = line->object->Add<Toggle>();
    toggle->target = Shape<RoundedPanel>(line, FIELD, ROUND - 4, true);
    toggle->tints = PLAIN_TINTS;
    auto option = AddText(line, "Option", "", TEXT_SIZE, Align::MiddleLeft);
    Fill(option->transform.As<RectTransform>(), INSET, 0, ARROW, 0);
    option->raycast_target = option->style.wrap = option->style.rich = false;
    toggle->mark = AddText(line, "Mark", "✓", TEXT_SIZE, Align::MiddleCenter, MAIN);
    toggle->mark->transform.As<RectTransform>()->SetInset(0, true, 0, ARROW);
    toggle->mark->raycast_target = false;
    list->object->SetActive(false);
    choice->list = list->object;
    choice->options = std::move(options);
    return Finished(choice);
}

static Ref<Knob> AddKnobWith(Ref<RectTransform> parent, std::string name,
                             const std::function<Ref<Graphic>(Ref<RectTransform> knob)>& add_icon)
{
    constexpr float SIDE = 56;
    auto rect = AddRect(parent, std::move(name));
    rect->SetAnchors({1, 0.5f}, {1, 0.5f});
    rect->SetOffsets({-SIDE, -SIDE / 2}, {0, SIDE / 2});
    auto knob = Shape<Knob>(rect, MAIN, SIDE / 2, true);
    knob->icon = add_icon(rect);
    knob->icon->raycast_target = false;
    knob->resting = QUIET_TEXT;
    return knob;
}
Ref<Knob> AddKnob(Ref<RectTransform> parent, std::string name, std::string sign)
{
    return AddKnobWith(parent, std::move(name), [&](Ref<RectTransform> knob) {
        return AddText(knob, "Icon", std::move(sign), TITLE_SIZE, Align::MiddleCenter, TITLE_TEXT);
    });
}
Ref<Knob> AddKnob(Ref<RectTransform> parent, std::string name, Ref<Texture> sign)
{
    return AddKnobWith(parent, std::move(name), [&](Ref<RectTransform> knob) {
        auto icon = Fill(AddRect(knob, "Icon"), 8, 8, 8, 8)->object->Add<Picture>();
        icon->texture = sign;
        icon->material = Resource<Material>("Dialogs/Drawing");
        return icon;
    });
}

Ref<ListLine> AddListLine(const ScrollList& list, std::string name, float height)
{
    auto rect = AtTop(AddRect(list.content, std::move(name)), 0, height);
    auto line = Shape<ListLine>(rect, TITLE_TEXT, ROUND, true);
    line->words = AddText(rect, "Text", "", TEXT_SIZE, Align::MiddleLeft);
    Fill(line->words->transform.As<RectTransform>(), GAP, 0, GAP, 0);
    line->words->raycast_target = line->words->style.wrap = line->words->style.rich = false;
    line->words->style.dots = true;
    line->SetColors({1, 1, 1, 0.45f}, {1, 1, 1, 1});
    rect->object->SetActive(false);
    return line;
}

Ref<Text> AddListNote(const ScrollList& list, std::string name, std::string words)
{
    auto note = AddText(list.content, std::move(name), std::move(words), TEXT_SIZE,
                        Align::MiddleCenter, QUIET_TEXT);
    AtTop(note->transform.As<RectTransform>(), 0, ROW);
    note->object->SetActive(false);
    return note;
}

// Moves the knob to the left of the others, and the end of the words before it.
static Ref<Knob> PlaceInLine(const Ref<ListLine>& line, const Ref<Knob>& knob)
{
    constexpr float INSET = 8, APART = 12;
    auto rect = knob->transform.As<RectTransform>();
    const float side = rect->Area().width;
    const auto knobs = float(line->object->Below<Knob>(true).size());
    const float right = INSET + (knobs - 1) * (side + APART);
    rect->SetOffsets({-right - side, -side / 2}, {-right, side / 2});
    auto words = line->words->transform.As<RectTransform>();
    words->SetOffsets(words->OffsetMin(), {-right - side - APART, words->OffsetMax().y});
    line->onlyTouched.push_back(rect->object);
    rect->object->SetActive(false);
    return knob;
}
Ref<Knob> AddLineKnob(Ref<ListLine> line, std::string name, std::string sign)
{
    return PlaceInLine(
        line, AddKnob(line->transform.As<RectTransform>(), std::move(name), std::move(sign)));
}
Ref<Knob> AddLineKnob(Ref<ListLine> line, std::string name, Ref<Texture> sign)
{
    return PlaceInLine(line, AddKnob(line->transform.As<RectTransform>(), std::move(name), sign));
}

void AddLineMask(Ref<ListLine> line, std::string words)
{
    auto mask = AddRect(line->transform.As<RectTransform>(), "Mask");
    Shape<RoundedPanel>(mask, MAIN, ROUND, true);
    AddText(mask, "Text", std::move(words), TEXT_SIZE, Align::MiddleCenter, TITLE_TEXT)
        ->raycast_target = false;
    mask->object->SetActive(false);
    line->mask = mask->object;
}

Ref<HintInPopupDialog> AddHint(Ref<SceneObject> element, std::string hint)
{
    auto made = element->Add<HintInPopupDialog>();
    made->hint = std::move(hint);
    return made;
}

Ref<Text> AddBubble(Ref<RectTransform> rect, std::string text, Vector2 pivot)
{
    rect->SetPivot(pivot);
    Shape<RoundedPanel>(rect, BUBBLE, ROUND, false);
    auto fit = rect->object->Add<FitToText>();
    fit->margin = {18, 10};
    fit->longest_line = 640;
    auto words =
        AddText(rect, "Text", std::move(text), SMALL_SIZE, Align::MiddleCenter, TITLE_TEXT);
    words->raycast_target = false;
    const float inset = fit->margin.x - 1; // lines break where they were measured to
    Fill(words->transform.As<RectTransform>(), inset, 0, inset);
    return words;
}

} // namespace parts
