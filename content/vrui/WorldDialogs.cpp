// What world-space dialogs are made of: their materials, the keyboard below them, the menu, and the
// window with the log.

#include "engine/physics/Physics.h"
#include "vrui/ConsoleViewer.h"
#include "vrui/Dialog.h"
#include "vrui/Panels.h"

using namespace engine;

ENGINE_MATERIAL("PelmoraUI/Dialog Material", "DialogPicture", [](Material&) {})
ENGINE_MATERIAL("PelmoraUI/Dialog Material Back", "DialogPicture",
                [](Material& m) { m.Set("_Color", Color{0.3f, 0.33f, 0.37f, 1}); })

namespace {

// From the middle of the parent.
Ref<RectTransform> AddBox(std::string name, Ref<Transform> parent, Vector2 middle, Vector2 size)
{
    auto box = RectTransform::Create(std::move(name), parent)->transform.As<RectTransform>();
    box->SetOffsets(middle - size / 2.0f, middle + size / 2.0f);
    return box;
}

Ref<Text> AddText(Ref<Transform> parent, std::string words, int size, Align align, Vector2 margin)
{
    auto place = RectTransform::Create("Text", parent)->transform.As<RectTransform>();
    place->SetAnchors({0, 0}, {1, 1});
    place->SetOffsets(margin, -margin);
    auto text = place->object->Add<Text>();
    text->text = std::move(words);
    text->style.size = size;
    text->style.align = align;
    text->color = {0.13f, 0.15f, 0.18f, 1};
    text->raycast_target = false;
    return text;
}

// ── The keyboard ──

constexpr float KEY = 40; // keyboard units from one key to the next

void AddKey(Ref<Transform> keyboard, std::string name, const char* label, Vector2 place,
            float width = 1)
{
    constexpr float GAP = 4;
    auto key = AddBox(std::move(name), keyboard, {(place.x + width / 2) * KEY, place.y * KEY},
                      {width * KEY - GAP, KEY - GAP});
    auto face = key->object->Add<RoundedPanel>();
    face->radius = 7;
    key->object->Add<Button>()->target = face;
    AddText(key, label, 19, Align::MiddleCenter, {0, 0});
}

void AddRow(Ref<Transform> keyboard, int first, int last, Vector2 place)
{
    for (int code = first; code <= last; ++code, ++place.x)
        AddKey(keyboard, "S" + std::to_string(code), "", place);
}

} // namespace

ENGINE_TEMPLATE("PelmoraUI/Keyboard", [](SceneObject& root) {
    constexpr float WIDE = 15, HIGH = 5, METRES = 0.0005f; // keys; metres a unit
    root.transform->SetLocalScale(Vector3(METRES));
    auto touch = root.Add<BoxCollider>();
    touch->trigger = true;
    touch->size = {WIDE * KEY + 40, HIGH * KEY + 40, 200};
    touch->center = {0, 0, -60};
    root.Add<KeyboardClicker>();

    auto canvas = AddBox("Keys", root.transform, {0, 0}, {WIDE * KEY, HIGH * KEY});
    canvas->object->Add<Canvas>()->pixels_per_unit = 2;
    auto board = AddBox("Board", canvas, {0, 0}, {WIDE * KEY + 20, HIGH * KEY + 20});
    auto back = board->object->Add<RoundedPanel>();
    back->color = {0.16f, 0.18f, 0.22f, 0.95f};
    back->radius = 14;
    back->raycast_target = false;

    const float left = -WIDE / 2;
    AddKey(canvas, "S41", "", {left, 2});
    AddRow(canvas, 2, 13, {left + 1, 2});
    AddKey(canvas, "S14", "⌫", {left + 13, 2}, 2);
    AddKey(canvas, "S15", "⇥", {left, 1}, 1.5f);
    AddRow(canvas, 16, 27, {left + 1.5f, 1});
    AddKey(canvas, "S43", "", {left + 13.5f, 1}, 1.5f);
    AddRow(canvas, 30, 40, {left + 1.75f, 0});
    AddKey(canvas, "S28", "↵", {left + 12.75f, 0}, 2.25f);
    AddKey(canvas, "S86", "", {left + 1.25f, -1});
    AddRow(canvas, 44, 53, {left + 2.25f, -1});
    AddKey(canvas, "S1", "Esc", {left, -2}, 1.5f);
    AddKey(canvas, "S57", "", {left + 3.5f, -2}, 7);
    AddKey(canvas, "S56", "AltGr", {left + 11, -2}, 1.5f);
})

// ── The menu: one row, which is repeated ──

ENGINE_TEMPLATE("PelmoraUI/New Menu", [](SceneObject& root) {
    constexpr float WIDTH = 160, HEIGHT = 22;
    auto menu = AddBox("Menu", root.transform, {0, 0}, {WIDTH, HEIGHT});
    menu->object->Add<Canvas>()->pixels_per_unit = 3;
    auto dialog = menu->object->Add<Dialog>();
    dialog->backgroundColor = {0.45f, 0.49f, 0.55f, 1}; // shows as the lines between rows
    auto row = RectTransform::Create("Row", menu)->transform.As<RectTransform>();
    row->SetAnchors({0, 0}, {1, 1});
    row->SetOffsets({1, 1}, {-1, -1});
    row->object->Add<Picture>()->color = dialog->backgroundColor;
    auto face = RectTransform::Create("Face", row)->transform.As<RectTransform>();
    face->SetAnchors({0, 0}, {1, 1});
    face->SetOffsets({0, 1}, {0, -1});
    row->object->Add<Button>()->target = face->object->Add<Picture>();
    AddText(row, "", 13, Align::MiddleLeft, {8, 0});
})

// ── The log ──

namespace {

// A round sign in that colour.
Ref<Texture> LevelIcon(Color color)
{
    constexpr int SIDE = 32;
    Image image{SIDE, SIDE, Format::RGBA32, std::vector<uint8_t>(SIDE * SIDE * 4)};
    for (int y = 0; y < SIDE; ++y)
        for (int x = 0; x < SIDE; ++x) {
            const Vector2 from_middle(float(x) + 0.5f - SIDE / 2, float(y) + 0.5f - SIDE / 2);
            const float cover = std::clamp(SIDE * 0.36f - glm::length(from_middle), 0.0f, 1.0f);
            uint8_t* pixel = &image.pixels[size_t(y * SIDE + x) * 4];
            pixel[0] = uint8_t(color.r * 255);
            pixel[1] = uint8_t(color.g * 255);
            pixel[2] = uint8_t(color.b * 255);
            pixel[3] = uint8_t(cover * 255);
        }
    return Texture::Create(image);
}

} // namespace

ENGINE_TEMPLATE("PelmoraUI/Log Console", [](SceneObject& root) {
    constexpr float LINE = 26, LINES = 18, WIDTH = 1100, METRES = 0.0011f;
    auto console = AddBox("Console", root.transform, {0, 0}, {WIDTH, LINE * LINES + 16})->object;
    console->transform->SetLocalPosition({0, 1.5f, 2});
    console->transform->SetLocalScale(Vector3(METRES));
    console->Add<Canvas>()->pixels_per_unit = 1;
    auto dialog = console->Add<Dialog>();
    dialog->alreadyPositioned = true;
    dialog->backgroundColor = {0.95f, 0.96f, 0.97f, 1};

    auto line = RectTransform::Create("Item Prefab", console->transform);
    line->SetActive(false);
    auto place = line->transform.As<RectTransform>();
    place->SetAnchors({0, 0}, {1, 0});
    place->SetOffsets({0, 0}, {0, LINE});
    line->Add<Picture>()->color = {0.87f, 0.89f, 0.92f, 1};
    auto icon = AddBox("Image", place, {0, 0}, {LINE - 8, LINE - 8});
    icon->SetAnchors({0, 0.5f}, {0, 0.5f});
    icon->SetOffsets({6, 4 - LINE / 2}, {LINE - 2, LINE / 2 - 4});
    icon->object->Add<Picture>();
    auto text = AddText(place, "", 16, Align::MiddleLeft, {LINE + 6, 0});
    text->style.rich = text->style.wrap = false;

    auto viewport = RectTransform::Create("Viewport", console->transform);
    auto inside = viewport->transform.As<RectTransform>();
    inside->SetAnchors({0, 0}, {1, 1});
    inside->SetOffsets({8, 8}, {-8, -8});
    viewport->Add<Mask>();

    auto viewer = console->Add<ConsoleViewer>();
    viewer->logSprite = LevelIcon({0.35f, 0.55f, 0.8f, 1});
    viewer->warningSprite = LevelIcon({0.95f, 0.7f, 0.15f, 1});
    viewer->errorSprite = LevelIcon({0.85f, 0.2f, 0.16f, 1});
})
