// The popup menu and its lines.

#include "content/vrui/Parts.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/PopupMenu.h"
#include "vrui/RoundedPicture.h"

using namespace engine;
using namespace parts;

namespace {

// A line is as wide as the widest text, with a column for marks and icons before it and some air
// behind. Titles lie in the middle because the first is 60 units wider.
constexpr float FRAME = 12, MARKS = 74, AIR = 14, LINE = 66, ICON = 44;
constexpr float COLUMN_SIDE = 22, PICTURE_SPACE = 54;
// Below the lines the hand begins: there it covers none of them, and a second press chooses none.
constexpr float FOOT = 40;

constexpr std::array<Color, 5> LINE_TINTS{
    {{1, 1, 1, 0}, {0.72f, 0.84f, 1, 1}, {0.5f, 0.71f, 0.97f, 1}, {1, 1, 1, 0}, {1, 1, 1, 0}}};
constexpr std::array<Color, 5> COLUMN_TINTS{{{1, 1, 1, 1},
                                             {0.72f, 0.84f, 1, 1},
                                             {0.5f, 0.71f, 0.97f, 1},
                                             {1, 1, 1, 1},
                                             {0.95f, 0.96f, 0.97f, 1}}};

// From the canvas's lower left corner; the menu moves it to its place and widens it.
Ref<RectTransform> AddPiece(SceneObject& root, const char* name, float left, float width,
                            float height)
{
    auto rect = RectTransform::Create(name, root.transform)->transform.As<RectTransform>();
    rect->SetAnchors({0, 0}, {0, 0});
    rect->SetOffsets({left, FOOT / 2}, {left + width, FOOT / 2 + height});
    return rect;
}

Ref<RectTransform> InMarks(Ref<RectTransform> rect)
{
    rect->SetAnchors({0, 0.5f}, {0, 0.5f});
    rect->SetOffsets({(MARKS - ICON) / 2, -ICON / 2}, {(MARKS + ICON) / 2, ICON / 2});
    return rect;
}

void AddLinePiece(SceneObject& root)
{
    auto line = AddPiece(root, "Line", FRAME, MARKS + AIR, LINE);
    auto button = line->object->Add<ButtonWithTransition>();
    auto face = line->object->Add<RoundedPicture>();
    face->radius = 10;
    button->target = face;
    button->tints = LINE_TINTS;
    auto label = AddText(line, "Text", "Line", TEXT_SIZE, Align::MiddleLeft);
    Fill(label->transform.As<RectTransform>(), MARKS, 0, AIR, 0);
    label->style.wrap = false;
    for (auto [name, sign, color] :
         {std::tuple("Empty Box", "☐", QUIET_TEXT), std::tuple("Bullet", "•", MAIN)}) {
        auto mark = AddText(line, name, sign, TITLE_SIZE, Align::MiddleCenter, color);
        InMarks(mark->transform.As<RectTransform>());
        mark->style.wrap = false;
        mark->object->SetActive(false);
    }
    auto image = InMarks(AddRect(line, "Image"));
    image->object->Add<Picture>();
    image->object->SetActive(false);
    for (auto& graphic : line->object->Below<Graphic>(true))
        graphic->raycast_target = graphic == face;
}

void AddColumnPiece(SceneObject& root)
{
    auto column = AddPiece(root, "Column", 0, 60, LINE);
    auto button = column->object->Add<ButtonWithTransition>();
    auto face = Fill(AddRect(column, "Face"), 4, 4, 4, 4)->object->Add<RoundedPicture>();
    face->radius = 10;
    button->target = face;
    button->tints = COLUMN_TINTS;
    auto text = AddText(column, "Text", "1", TEXT_SIZE, Align::MiddleCenter);
    text->style.wrap = false;
    text->raycast_target = false;
    auto image = AddRect(column, "Image"); // beside it
    image->SetAnchors({1, 0.5f}, {1, 0.5f});
    image->SetOffsets({0, -ICON / 2}, {ICON, ICON / 2});
    image->object->Add<Picture>();
    image->object->SetActive(false);
}

} // namespace

ENGINE_MATERIAL("Dialogs/Menu Chosen", "CanvasBorder", [](Material& m) {
    m.Set("_BorderColor", Color{0, 0.33f, 0.05f, 1});
    m.Set("_Radius", 10.0f);
    m.Set("_Width", 4.0f);
})

ENGINE_TEMPLATE("Dialogs/Menu Pieces", [](SceneObject& root) {
    AddLinePiece(root);
    AddColumnPiece(root);
    auto separator = AddPiece(root, "Separator", FRAME, MARKS + AIR, 20);
    auto stroke = AddRect(separator, "Stroke");
    stroke->SetAnchors({0, 0.5f}, {1, 0.5f});
    stroke->SetOffsets({8, -1}, {-8, 1});
    auto look = stroke->object->Add<Picture>();
    look->color = TRACK;
    look->raycast_target = false;
})

ENGINE_TEMPLATE("Dialogs/PopupMenu", [](SceneObject& root) {
    auto panel = BeginDialog(root, {300, 200}, {.modal = true, .hides_overlays = false});
    panel->object->Get<PopupDialogCanvas>()->cursorFollowsMenuButton = true;
    auto dialog = root.Get<PopupDialog>();
    dialog->anchorFractionY = 0;
    dialog->anchorExtraY = -(FRAME + FOOT) / 2 * UNIT;
    auto rest = AddRect(panel, "Rest");
    rest->SetAnchors({0.5f, 0}, {0.5f, 0});
    rest->SetOffsets({-40, (FRAME + FOOT) / 2 - 3}, {40, (FRAME + FOOT) / 2 + 3});
    auto look = rest->object->Add<Picture>();
    look->color = TRACK;
    look->raycast_target = false;
    auto pieces = Resource<SceneObject>("Dialogs/Menu Pieces")->transform;
    auto menu = root.Add<PopupMenu>();
    menu->textPrefab = pieces->Find("Line")->object;
    menu->textColumnPrefab = pieces->Find("Column")->object;
    menu->separatorPrefab = pieces->Find("Separator")->object;
    menu->materialWithBorder = Resource<Material>("Dialogs/Menu Chosen");
    menu->textItemHeight = LINE;
    menu->separatorItemHeight = 20;
    menu->widthWithoutText = 2 * FRAME + MARKS + AIR;
    menu->heightWithoutText = 2 * FRAME + FOOT;
    menu->columnLeft = menu->columnRight = COLUMN_SIDE;
    menu->columnWidth = LINE;
    menu->columnMinSpace = 36;
    menu->columnExtraWithSprite = PICTURE_SPACE;
})
