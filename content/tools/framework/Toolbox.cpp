#include "content/tools/framework/Toolbox.h"

#include "content/OverlayIds.h"
#include "content/tools/framework/ToolSigns.h"
#include "content/vrui/Parts.h"
#include "tools/framework/ToolSelectionUI.h"

using namespace engine;
using signs::Kind;

namespace {

// The flat layout, in steps of 0.08 from the hand's place upwards, a column for each kind of work.
// The hand opens the panel at (0, -0.07). Below y = -0.1 stand commands, such as undo and settings;
// two places above "Laser Select" are taken by what belongs to it, and the quick palette lies above
// and to the right of "Bucket". The first is what every hand begins with. New ones come last: their
// number is an overlay's, which other headsets know.
struct Place {
    const char *display_name, *label;
    Kind kind;
    int column, row;
    const char* drawing;
};
constexpr float STEP = 0.08f;
const Place PLACES[] = {
    {"Teleport", "teleport", Kind::Look, 0, 0,
     "f 12 2.5 6.7 11 17.3 11; d 12 14.5 6.3; D 12 14.5 2.6"},
    {"Select", "select", Kind::Select, -1, 0,
     "f 7 21 7 5 10.8 8.7 13.2 3.2 16 4.4 13.6 9.8 19 9.8"},
    {"Eraser", "eraser", Kind::Select, -1, 1, "f 3.5 9 9 3.5 20.5 15 15 20.5; L 8 13.5 13.5 8"},
    {"Laser Select", "laser select", Kind::Select, -3, 2,
     "l 3.5 3.5 12 12; o 15.5 15.5 4.8; d 15.5 15.5 1.7"},
    {"Pencil", "line", Kind::Draw, 1, 0, "l 5.5 5.5 18.5 18.5; d 5.5 5.5 2.6; d 18.5 18.5 2.6"},
    {"Pencil Arc", "arc", Kind::Draw, 1, 1, "a 12 6.5 7.5 0 180; d 4.5 6.5 2.6; d 19.5 6.5 2.6"},
    {"Free Hand", "free hand", Kind::Draw, 1, 2,
     "l 4.5 6 4.5 14; a 8 14 3.5 0 180; l 11.5 14 11.5 9.5; a 15.25 9.5 3.75 180 360; l 19 9.5 19 "
     "18"},
    {"Rectangle", "rectangle", Kind::Draw, 2, 0, "l 4.5 6.5 19.5 6.5 19.5 17.5 4.5 17.5 4.5 6.5"},
    {"Circle", "circle", Kind::Draw, 2, 1, "o 12 12 7.8; d 12 12 1.7"},
    {"Polygon", "polygon", Kind::Draw, 2, 2, "l 20 12 16 19 8 19 4 12 8 5 16 5 20 12"},
    {"Box", "box", Kind::Draw, 2, 3,
     "l 12 3.5 4.5 7.7 4.5 16.3 12 20.5 19.5 16.3 19.5 7.7 12 3.5 12 12 4.5 16.3; l 12 12 19.5 "
     "16.3"},
    {"Push Pull", "push/pull", Kind::Change, 3, 0,
     "f 4 4 20 4 20 8 4 8; l 12 8 12 15; f 12 21 7 14.5 17 14.5"},
    {"Extrude", "extrude along a path", Kind::Change, 3, 1,
     "f 3.5 3.5 10 3.5 10 10 3.5 10; a 6.7 6.7 11.5 5 70; f 6.2 19.2 11.9 20.7 9.5 14.4"},
    {"Offset", "offset", Kind::Change, 3, 2,
     "l 4 4 20 4 20 20 4 20 4 4; l 8.7 8.7 15.3 8.7 15.3 15.3 8.7 15.3 8.7 8.7"},
    {"Drape", "drape", Kind::Change, 3, 3,
     "l 5 20 19 20; - 6 17 6 10; - 12 17 12 11; - 18 17 18 10; l 3.5 5 8 6.8 12 7.5 16 6.8 20.5 5"},
    {"Move", "move", Kind::Change, 0, 1,
     "l 12 5 12 19; l 5 12 19 12; f 12 22 8.7 17.5 15.3 17.5; f 12 2 8.7 6.5 15.3 6.5; "
     "f 2 12 6.5 8.7 6.5 15.3; f 22 12 17.5 8.7 17.5 15.3"},
    {"Rotate", "rotate", Kind::Change, 0, 2, "a 12 12 7.3 -50 230; f 11.5 3.2 4.9 3.5 9.6 9.3"},
    {"Scale", "scale", Kind::Change, 0, 3,
     "l 4.5 4.5 11 4.5 11 11 4.5 11 4.5 4.5; l 13.5 13.5 17 17; f 20.5 20.5 13.5 19 19 13.5"},
    {"Move Freehand", "move freely", Kind::Change, -1, 3,
     "a 7.5 10.5 3.5 0 180; a 14.5 10.5 3.5 180 360; f 18 19 13.8 12.3 22.2 12.3"},
    {"Copy Along Spline", "copy along a path", Kind::Change, -1, 2,
     "a 12 4 8.5 20 160; f 1.8 3.8 7 3.8 7 9 1.8 9; f 9.4 9.8 14.6 9.8 14.6 15 9.4 15; "
     "f 17 3.8 22.2 3.8 22.2 9 17 9"},
    {"Smoove", "sculpt", Kind::Change, 1, 3,
     "l 3 6 6.5 6.7 8.7 9.5 10.3 14.5 12 17 13.7 14.5 15.3 9.5 17.5 6.7 21 6"},
    {"Section Plane", "section plane", Kind::Measure, -2, 0,
     "f 2.5 5 15.5 5 21.5 12 8.5 12; l 12 12 12 16; f 12 21.5 8 15.5 16 15.5"},
    {"Tape Measure", "tape measure", Kind::Measure, -2, 1,
     "f 2.8 8.5 8.5 2.8 21.2 15.5 15.5 21.2; L 6.5 12.2 9 9.7; L 9.9 15.6 12.4 13.1; L 13.3 19 "
     "15.8 16.5"},
    {"Text", "text", Kind::Measure, -2, 2,
     "f 5 16.8 19 16.8 19 20 5 20; f 10.4 4 13.6 4 13.6 18 10.4 18"},
    {"Note", "note", Kind::Measure, -2, 3,
     "f 4.5 4 14 4 19.5 9.5 19.5 20 4.5 20; L 8 15.7 16 15.7; L 8 11.5 13 11.5"},
    {"Photo", "camera", Kind::Look, -3, 0,
     "f 3 5 21 5 21 16.5 16.3 16.5 14.7 19.5 9.3 19.5 7.7 16.5 3 16.5; D 12 10.8 4.2; d 12 10.8 "
     "2.3"},
    {"Animation", "animate", Kind::Look, -3, 1, "f 7 4 7 20 20.5 12"},
    {"Bucket", "paint", Kind::Paint, 4, 1,
     "f 3.5 15 17.5 15 17.5 20.5 3.5 20.5; l 17.5 17.7 20.7 17.7 20.7 12.2 11 12.2 11 9; "
     "f 9.2 3 12.8 3 12.8 9.5 9.2 9.5"},
    {"Axes", "axes", Kind::Select, -3, 4,
     "l 12 10 12 20.5; l 12 10 3.5 5; l 12 10 20.5 5; d 12 10 2.5"},
};

std::map<std::string, std::function<void(GrayTool&)>>& Tools()
{
    static std::map<std::string, std::function<void(GrayTool&)>> by_name;
    return by_name;
}

void AddIcon(Ref<Transform> toolbox, const Place& place, int number)
{
    const auto tool = Tools().find(place.display_name);
    if (tool == Tools().end())
        return; // a program without that room
    auto object = SceneObject::Create(place.display_name, toolbox);
    object->transform->SetLocalPosition({STEP * float(place.column), STEP * float(place.row), 0});
    auto icon = object->Add<GrayTool>();
    icon->overlay_id = OV_TOOLBOX_ICON + number;
    icon->displayName = place.display_name;
    icon->toolName = place.label;
    signs::AddTile(object->transform, place.kind, place.drawing);
    tool->second(*icon);
}

Ref<SceneObject> AddLabel(Ref<Transform> toolbox)
{
    // Its lower edge, from the icon's middle: nearer to the person than the tool in the hand.
    constexpr float ABOVE = 0.034f, BEFORE = -0.03f;
    auto label = SceneObject::Create("Label", toolbox);
    auto canvas = RectTransform::Create("Canvas", label->transform);
    canvas->transform->SetLocalPosition({0, ABOVE, BEFORE});
    canvas->transform->SetLocalScale(Vector3(0.00042f));
    canvas->Add<Canvas>();
    auto words = parts::AddBubble(
        parts::InMiddle(parts::AddRect(canvas->transform.As<RectTransform>(), "Back"), {200, 50},
                        {0, 25}),
        "tool", {0.5f, 0}); // long ones grow upwards, or the hand would hide them
    words->color = parts::TEXT;
    words->style.rich = false; // names come from the model
    words->style.size = 34;
    return label;
}

} // namespace

bool AddTool(std::string display_name, std::function<void(GrayTool& icon)> build)
{
    return Tools().emplace(std::move(display_name), std::move(build)).second;
}

ENGINE_TEMPLATE("Tools/Empty Hand", [](SceneObject& root) {
    root.Add<O_Pointer>()->overlay_id = OV_EMPTY_HAND;
    auto ball = SceneObject::Create("Ball", root.transform);
    ball->Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
    ball->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Faint")};
    ball->transform->SetLocalScale(Vector3(0.008f));
})

ENGINE_MATERIAL("Tools/Bar", "ToolIcon",
                [](Material& m) { m.Set("_Color", Color{0.55f, 0.6f, 0.68f, 1}); })
ENGINE_MATERIAL("Tools/Ghost", "ToolGhost", [](Material&) {})
ENGINE_TEMPLATE("Tools/Connecting Line", [](SceneObject& root) {
    root.Add<MeshHolder>()->mesh = signs::Rod();
    root.Add<MeshRenderer>()->materials = {Resource<Material>("Tools/Bar")};
})

// Stands in place of an icon that can't be chosen now.
ENGINE_TEMPLATE("Tools/Disabled", [](SceneObject& root) {
    auto canvas = RectTransform::Create("Canvas", root.transform);
    canvas->transform->SetLocalScale(Vector3(signs::ICON_SIZE / 100));
    canvas->Add<Canvas>();
    auto rect = canvas->transform.As<RectTransform>();
    auto back =
        parts::InMiddle(parts::AddRect(rect, "Back"), {100, 100})->object->Add<RoundedPanel>();
    back->radius = 24;
    back->color = {0.62f, 0.65f, 0.7f, 0.75f};
    auto drawing = parts::InMiddle(parts::AddRect(rect, "Drawing"), {100, 100});
    auto sign = drawing->object->Add<Picture>(); // of the icon
    sign->material = Resource<Material>("Dialogs/Drawing");
    sign->color = {0.95f, 0.95f, 0.97f, 0.8f};
})

ENGINE_TEMPLATE("ToolSelectionUI", [](SceneObject& root) {
    int number = 0;
    for (const Place& place : PLACES)
        AddIcon(root.transform, place, number++);
    auto toolbox = root.Add<ToolSelectionUI>();
    toolbox->textHint = AddLabel(root.transform);
    toolbox->customShader = Resource<Shader>("ToolIcon");
    toolbox->grayToolConnectingLine = Resource<SceneObject>("Tools/Connecting Line");
    toolbox->popupMenuPrefab = Resource<PopupMenu>("Dialogs/PopupMenu");
    toolbox->disabledMarkerPrefab = Resource<SceneObject>("Tools/Disabled");
    toolbox->toolGhostMaterial = Resource<Material>("Tools/Ghost");
})
