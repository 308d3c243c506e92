// The materials panel and the material editor.

#include "content/tools/framework/ToolSigns.h"
#include "content/vrui/Parts.h"
#include "engine/physics/Physics.h"
#include "painting/EditMaterialDialog.h"
#include "painting/MaterialsDialog.h"
#include "vrui/RoundedPicture.h"

using namespace engine;
using namespace parts;

ENGINE_MATERIAL("Painting/On Panel", "PaintClear", [](Material&) {})

namespace {

constexpr Color WHITE{1, 1, 1, 1};

Ref<Texture> Sign(const char* drawing)
{
    return signs::Picture(drawing, WHITE);
}
Ref<Picture> AddPicture(Ref<RectTransform> rect, const char* drawing, Color color)
{
    auto picture = rect->object->Add<Picture>();
    picture->texture = Sign(drawing);
    picture->color = color;
    picture->raycast_target = false;
    return picture;
}

// ── Materials ──

constexpr float SPHERE = 100, TAB = 84;
constexpr const char *ROUND_FRAME = "o 12 12 10.6", *SQUARE_FRAME = "l 2 2 22 2 22 22 2 22 2 2",
                     *PENCIL = "f 4 4 5.5 9 16 19.5 20 15.5 9.5 5; L 6.5 9.5 10 6";

Ref<MaterialFrame> AddFrame(Ref<RectTransform> page, const char* name, const char* drawing,
                            Color color)
{
    auto frame = InMiddle(AddRect(page, name), Vector2(SPHERE));
    frame->object->SetActive(false);
    auto parts = frame->object->Add<MaterialFrame>();
    parts->ring =
        AddPicture(InMiddle(AddRect(frame, "Ring"), Vector2(SPHERE * 1.27f)), drawing, color);
    return parts;
}

// What follows a hand: a ring, the name, and a knob for more at the shoulder.
Ref<MaterialFrame> AddHandFrame(Ref<RectTransform> page, const char* drawing)
{
    constexpr float KNOB = 52, NAME_AWAY = 74;
    constexpr Vector2 SHOULDER{46, 42};
    auto frame = AddFrame(page, "Touched", drawing, WHITE);
    const auto rect = frame->transform.As<RectTransform>();
    frame->bubble = InMiddle(AddRect(rect, "Bubble"), {200, 50}, {0, -NAME_AWAY});
    frame->name = AddBubble(frame->bubble, "", {0.5f, 1});
    frame->name->style.size = TEXT_SIZE;
    frame->name->style.rich = false;
    frame->knob = AddKnob(rect, "Knob", "⋯");
    InMiddle(frame->knob->transform.As<RectTransform>(), Vector2(KNOB), SHOULDER);
    auto plus = AddButton(rect, "Plus", "+", ButtonLook::Main);
    InMiddle(plus->transform.As<RectTransform>(), Vector2(KNOB), SHOULDER);
    frame->plus = plus;
    AddHint(plus->object, "new material");
    return frame;
}

template <class Item>
void FillPage(MaterialBaseContent& content, Ref<RectTransform> page, const char* drawing,
              const char* material)
{
    auto sample = InMiddle(AddRect(page, "Material"), Vector2(SPHERE));
    sample->object->SetActive(false);
    sample->object->layer = MaterialSphere::LAYER;
    sample->object->Add<SphereCollider>()->radius = SPHERE / 2;
    auto item = sample->object->Add<Item>();
    if (material)
        item->material = Resource<Material>(material);
    content.itemSample = item;
    content.currentFrameSample = AddFrame(page, "Current", drawing, MAIN);
    content.handFrameSample = AddHandFrame(page, drawing);
    content.extraY = 72; // for names above the first row
}

Ref<Texture> Awaited() // three dots, on a tile whose picture hasn't come
{
    constexpr int SIDE = 64, DOT = 4, APART = 15;
    Image image{SIDE, SIDE};
    for (int i = 0; i < SIDE * SIDE; ++i) {
        const int x = i % SIDE - SIDE / 2, y = i / SIDE - SIDE / 2;
        const int beside = std::min({std::abs(x), std::abs(x - APART), std::abs(x + APART)});
        const uint8_t shade = beside * beside + y * y <= DOT * DOT ? 110 : 205;
        image.pixels.insert(image.pixels.end(), {shade, shade, shade, 255});
    }
    return Texture::Create(image);
}

// ── The editor ──

// The solid of colours stands out of the panel, so it looks wider than its place: it gets room,
// most of it at the outer edge.
constexpr float LEFT = 560, RIGHT = 780, APART = 40, WHEEL = 680, TO_THE_LEFT = 50;
constexpr float PICTURE = 610;

Ref<SliderWithText> AddColorSlider(Ref<RectTransform> row, const char* name, Color color)
{
    auto slider = AddSlider(row, name, name, 0, 1, 0);
    slider->defaultRtr->object->SetActive(false);
    slider->fillImage->color = color;
    return slider;
}

Ref<Texture> Checkered()
{
    constexpr int FIELDS = 32;
    Image image{FIELDS * 2, 4};
    for (int i = 0; i < FIELDS * 2 * 4; ++i) {
        const uint8_t shade = (i % (FIELDS * 2) / 2 + i / (FIELDS * 2) / 2) % 2 ? 235 : 90;
        image.pixels.insert(image.pixels.end(), {shade, shade, shade, 255});
    }
    auto board = Texture::Create(image);
    board->filter = Filter::Point;
    return board;
}

Ref<HintInPopupDialog> AddInfo(Ref<RectTransform> row, std::string hint)
{
    constexpr float SIDE = 52;
    auto rect = AddRect(row, "Info");
    rect->SetInset(0, true, 0, SIDE);
    auto sign = rect->object->Add<RoundedPanel>();
    sign->radius = SIDE / 2;
    sign->color = {0.93f, 0.6f, 0.1f, 1};
    AddText(rect, "Sign", "i", TEXT_SIZE, Align::MiddleCenter, TITLE_TEXT)->raycast_target = false;
    return AddHint(rect->object, std::move(hint));
}

} // namespace

static const bool MATERIALS = AddDialog("Dialogs/MaterialsDialog");
static const bool EDITOR = AddDialog("Dialogs/EditMaterialDialog");

// The halves of the docking icon fit into each other.
static constexpr const char *LEFT_HALF = "f 2 3 12 3 12 21 2 21; d 12 12 4.5",
                            *RIGHT_HALF = "f 12 3 22 3 22 21 12 21; D 12 12 4.5";
static constexpr float DOCK_FROM_TOP = 190, DOCK_ICON = 110, TAB_FROM_TOP = 260, TAB_HEIGHT = 140;

static Ref<RectTransform> AddDock(Ref<RectTransform> panel, bool at_right_edge, const char* name)
{
    auto dock = AddRect(panel, name);
    const float x = at_right_edge ? 1 : 0;
    dock->SetAnchors({x, 1}, {x, 1});
    dock->SetOffsets({-DOCK_ICON / 2, -DOCK_FROM_TOP - DOCK_ICON / 2},
                     {DOCK_ICON / 2, -DOCK_FROM_TOP + DOCK_ICON / 2});
    dock->SetLocalPosition(dock->LocalPosition() + Vector3(0, 0, -8));
    return dock;
}

ENGINE_TEMPLATE("Dialogs/MaterialsDialog", [](SceneObject& root) {
    auto panel = BeginDialog(root, {960, 960});
    AddCloseButton(AddTitleBar(panel, "Materials"));
    AddResizeHandle(panel, {520, 520});
    auto dialog = root.Add<MaterialsDialog>();
    auto page = Page(panel);

    constexpr float HEAD = 76;
    auto head = AtTop(AddRect(page, "Head"), 0, HEAD);
    dialog->buttonHome = AddButton(head, "Home", "⌂");
    dialog->buttonHome->transform.As<RectTransform>()->SetInset(0, false, 0, HEAD);
    dialog->choosePageDropdown =
        AddDropdown(Fill(AddRect(head, "Pages"), HEAD + GAP), "Page", "", {"this model"});
    auto pages = Fill(AddRect(page, "Pages"), 0, 0, TAB, HEAD + GAP);
    auto home = AddRect(pages, "Model"), library = AddRect(pages, "Library");
    dialog->mainHomePanel = home->object;
    dialog->mainSkmPanel = library->object;
    dialog->spheresContent =
        AddScrollList(home, "Spheres").content->object->Add<MaterialSphereContent>();
    FillPage<MaterialSphere>(*dialog->spheresContent, home, ROUND_FRAME, "Painting/On Panel");
    dialog->skmSquaresContent =
        AddScrollList(library, "Tiles").content->object->Add<MaterialSkmContent>();
    FillPage<MaterialSkmSquare>(*dialog->skmSquaresContent, library, SQUARE_FRAME, nullptr);
    dialog->skmSquaresContent->loadingPicture = Awaited();
    dialog->duplicateIcon = Sign("l 4 8 4 20 16 20; f 8 4 20 4 20 16 8 16");
    dialog->changeColorIcon = Sign(PENCIL);
    dialog->quickPaletteIcon = Sign("d 6 7 3.4; d 12 7 3.4; d 18 7 3.4; d 6 15 3.4; d 12 15 3.4");

    auto tab = AddRect(panel, "Edit Tab");
    tab->SetAnchors({1, 1}, {1, 1});
    tab->SetOffsets({-TAB - 6, -TAB_FROM_TOP - TAB_HEIGHT}, {0, -TAB_FROM_TOP});
    auto face = AddRect(tab, "Face")->object->Add<RoundedPanel>();
    face->color = MAIN;
    face->radius = 16;
    face->raycast_target = false;
    AddPicture(InMiddle(AddRect(tab, "Pencil"), Vector2(60)), PENCIL, WHITE);
    dialog->tabEditButton = tab->object->Add<GraphicWithDrag>();
    AddHint(tab->object, "edit the material in the bucket\n(pull it out to place the editor)");
    dialog->tabEditAttachPt = AddDock(panel, true, "Dock");
    auto icon = AddDock(panel, true, "Docking Icon");
    AddPicture(icon, LEFT_HALF, {0.1f, 0.6f, 0.2f, 1});
    dialog->attachIconGameObj = icon->object;
    dialog->tabEditAutoDetachPt = InMiddle(AddRect(panel, "Torn Off"), {10, 10}, {700, 0});
})

ENGINE_TEMPLATE("Dialogs/EditMaterialDialog", [](SceneObject& root) {
    auto panel = BeginDialog(root, {2 * MARGIN + LEFT + APART + RIGHT, 1220});
    AddCloseButton(AddTitleBar(panel, "Edit material"));
    auto dialog = root.Add<EditMaterialDialog>();
    auto page = Page(panel);

    auto name_row = AtTop(AddRect(page, "Name Row"), 0, ROW);
    dialog->materialNameField = AddInputField(name_row, "Name", "name...");
    auto below = Fill(AddRect(page, "Below"), 0, 0, 0, ROW + GAP);
    dialog->aboutDefault =
        AddText(below, "About Default", "The default material can't be edited.", TEXT_SIZE)->object;
    auto keys = InMiddle(AddRect(below, "Keys"), {KEYBOARD.x, KEYBOARD.y + BUTTON_HEIGHT + GAP});
    auto board = AtTop(AddRect(keys, "Board"), 0, KEYBOARD.y);
    AddKeyboard(board);
    dialog->cancelName = AddButton(
        AtBottom(AddRect(keys, "Cancel Row"), 0, BUTTON_HEIGHT, 440, 440), "Cancel", "Cancel");
    dialog->panelKeyboard = keys->object;
    keys->object->SetActive(false);

    auto all = AddRect(below, "Values");
    dialog->nonNameGameObj = all->object;
    auto left = Fill(AddRect(all, "Left"), 0, 0, RIGHT + APART);
    Rows rows(left);
    auto [load, remove] = Columns<2>(rows.Next(BUTTON_HEIGHT));
    dialog->loadTexture = AddButton(load, "Load", "Texture...");
    dialog->removeTexture = AddButton(remove, "Remove", "No texture");
    dialog->sliderA = AddColorSlider(rows.Next(), "Opacity", WHITE);
    dialog->sliderA->fillImage->texture = Checkered();
    auto flags = rows.Heading("In the model");
    dialog->metalExtraInfo =
        AddInfo(flags->transform->Parent().As<RectTransform>(), "These settings can't be stored.");
    dialog->noTeleportToggle = AddToggle(rows.Next(), "No Walk", "nobody can walk here");
    dialog->specialPassthroughToggle = AddToggle(rows.Next(), "Passthrough", "shows the real room");
    auto finish = rows.Heading("Finish");
    dialog->metalRoughInfo = AddInfo(finish->transform->Parent().As<RectTransform>(),
                                     "The finish only shows with high\nrendering quality.");
    dialog->customMetalRoughToggle = AddToggle(rows.Next(), "Finish", "of its own");
    dialog->metalSlider = AddSlider(rows.Next(), "Metal", "Metal", 0, 1, 0);
    dialog->roughSlider = AddSlider(rows.Next(), "Rough", "Rough", 0, 1, 1);

    auto right = Fill(AddRect(all, "Right"), LEFT + APART);
    auto box = InMiddle(AddRect(right, "Picture"), {1, 1}, {0, 120});
    box->SetLocalScale(Vector3(PICTURE));
    dialog->textureRawImage = box->object->Add<RawPicture>();
    dialog->textureRawImage->raycast_target = false;
    constexpr float OFF_WHEEL = 0.06f / UNIT;
    dialog->browserPlace = InMiddle(AddRect(page, "Browser Place"), {10, 10});
    dialog->browserPlace->SetLocalPosition({0, 0, -OFF_WHEEL});
    auto colors = AddRect(right, "Colours");
    dialog->panelRGB = colors->object;
    auto place = AtTop(AddRect(colors, "Wheel"), 0, WHEEL, 0, 2 * TO_THE_LEFT);
    dialog->colorWheel = Instantiate(Resource<SceneObject>(IColorWheel::TEMPLATE), place);
    Rows rgb(Fill(AddRect(colors, "RGB"), 0, 0, 0, WHEEL + GAP));
    dialog->sliderR = AddColorSlider(rgb.Next(), "R", {0.85f, 0.1f, 0.1f, 1});
    dialog->sliderG = AddColorSlider(rgb.Next(), "G", {0.05f, 0.6f, 0.15f, 1});
    dialog->sliderB = AddColorSlider(rgb.Next(), "B", {0.1f, 0.25f, 0.9f, 1});

    auto icon = AddDock(panel, false, "Docking Icon");
    AddPicture(icon, RIGHT_HALF, {0.1f, 0.6f, 0.2f, 1});
    dialog->attachIconGameObj = icon->object;
})
