// The select tools: their pointers, the looks of boxes and rays, the pictures of their menu, and
// the buttons that they add to the toolbox.

#include "content/OverlayIds.h"
#include "content/tools/framework/ToolSigns.h"
#include "content/tools/framework/Toolbox.h"
#include "content/tools/overlays/Assets.h"
#include "content/vrui/Solids.h"
#include "engine/scene/Template.h"
#include "tools/selecting/T_LaserSelect.h"
#include "tools/selecting/T_Select.h"

using namespace engine;

namespace {

// Drawn in white, so that the picture adds no colour of its own to that of the line.
Ref<Texture> LineIcon(const char* drawing) // of a menu's line, which gives it its colour
{
    return signs::Picture(drawing, {1, 1, 1, 1});
}

// ── Signs at the tip ──

struct Sign {
    // Colours the whole tile, not just the drawing on it; see the end of AddSign.
    Color color;
    const char* drawing;
};
const Sign PICK{{0.27f, 0.3f, 0.68f, 1}, "f 7 21 7 5 10.8 8.7 13.2 3.2 16 4.4 13.6 9.8 19 9.8"};
const Sign PLUS{{0.05f, 0.5f, 0.16f, 1}, "f 4 10 20 10 20 14 4 14; f 10 4 14 4 14 20 10 20"};
// The first piece of PLUS without the second, so the two signs match in size and place. Its colour
// is that of PLUS_MINUS too, which sets both apart from the green of adding.
const Sign MINUS{{0.55f, 0.16f, 0.6f, 1}, "f 4 10 20 10 20 14 4 14"};
const Sign PLUS_MINUS{{0.55f, 0.16f, 0.6f, 1},
                      "f 4 12.5 20 12.5 20 16 4 16; f 10.2 6.5 13.8 6.5 13.8 22 10.2 22; "
                      "f 4 2 20 2 20 5.2 4 5.2"};
const Sign TURNING_ARROW{{0.1f, 0.42f, 0.8f, 1},
                         "a 12 12 6.8 -40 230; a 12 12 7.6 -40 230; f 12.6 1.2 3 3.6 10 11"};

// A needle with its point in the origin, and a tile with the sign above it: labels
// of the hand begin at its sides.
void AddSign(SceneObject& root, const Sign& sign)
{
    constexpr float SIZE = 0.03f; // metres
    // The needle runs from the origin to this end, about 22 mm away and leaning slightly to the
    // side. The middle of the tile is at height 0.038; with half its size of 0.03 taken off, its
    // lower edge is at 0.023, just above the needle's end at 0.021.
    const Vector3 end{-0.002f, 0.021f, -0.006f}, middle{-0.003f, 0.038f, -0.008f};
    auto needle = SceneObject::Create("Needle", root.transform);
    Solids solids;
    // The outline starts on the axis, widens to 1.3 mm at the full length and returns to the axis,
    // which closes the blunt end. The sharp end stays at the origin because that is the place the
    // tool acts on.
    solids.AddTurned({{0, 0}, {0.0013f, glm::length(end)}, {0, glm::length(end)}}, Matrix4x4(1),
                     12);
    needle->Add<MeshHolder>()->mesh = solids.Finish("Needle");
    needle->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Steel")};
    // The mesh already has the right length along Y, so turning Y towards the end is enough and no
    // scale is needed.
    needle->transform->SetLocalRotation(Between(Vector3(0, 1, 0), end));
    auto tile = signs::AddTile(root.transform, signs::Kind::Select, sign.drawing, SIZE);
    tile->transform->SetLocalPosition(middle);
    // Written into the material itself, so it would show on anything else that used the same one;
    // tiles of different colours need separate materials. at() throws if the tile came without
    // any.
    tile->Get<MeshRenderer>()->materials.at(0)->Set("_Color", sign.color);
}

// ── Buttons. Some show only small, inside those that undo such a step ──

const char* const UNDO =
    "l 8 9.5 15 9.5; a 15 13.5 4 -90 90; l 15 17.5 6 17.5; f 3 9.5 9.5 14 9.5 5";
// UNDO mirrored: each x becomes 24 - x, so 8 turns into 16 and 15 into 9, while the heights stay.
// The arc's angles go from -90..90 to 90..270 for the same reason. Change the two together.
const char* const REDO =
    "l 16 9.5 9 9.5; a 9 13.5 4 90 270; l 9 17.5 18 17.5; f 21 9.5 14.5 14 14.5 5";
const char* const SAVE = "f 3.5 3.5 20.5 3.5 20.5 16.5 16.5 20.5 3.5 20.5; F 7.5 14 15 14 15 20.5 "
                         "7.5 20.5; F 6.5 3.5 17.5 3.5 17.5 10.5 6.5 10.5; f 8 5.5 16 5.5 16 7 8 7";
const char* const MENU = "f 3.5 5 20.5 5 20.5 8 3.5 8; f 3.5 10.5 20.5 10.5 20.5 13.5 3.5 13.5; "
                         "f 3.5 16 20.5 16 20.5 19 3.5 19";

// The picture of the step lies before the arrow, which then shows once more at its corner.
void FillHistory(SceneObject& root, const char* drawing, const char* name, const char* words,
                 int overlay_id)
{
    // Has to come first, because it makes the child called Tile that the next line looks up.
    signs::FillCommand(root, drawing, name, words, overlay_id);
    // Moves the arrow's tile back by 5 mm to leave room in front of it for the picture of the
    // step.
    root.transform->Find("Tile")->SetLocalPosition({0, 0, 0.005f});
    // The same arrow again, smaller and in the corner. At -0.006 it lies 11 mm in front of the big
    // tile, so the step's picture can't hide it.
    auto badge = signs::AddTile(root.transform, signs::Kind::Command, drawing, 0.024f);
    // A name of its own keeps it apart from the big tile, which is found by name.
    badge->name = "Badge";
    badge->transform->SetLocalPosition({-0.02f, 0.02f, -0.006f});
    // Off at first: with no step's picture in front, the big arrow is in plain view and a second
    // one would only repeat it.
    badge->SetActive(false);
}

// ── Pictures of the menu ──
// A group is a dashed frame round things, a component a solid one with a mark at each corner.

const char* const GROUP =
    "- 3 3 21 3; - 21 3 21 21; - 21 21 3 21; - 3 21 3 3; f 7 7 14 7 14 14 7 14; "
    "d 15.5 15.5 3";
// Like GROUP, it is used twice: on command tiles through FillCommand, and in white as a menu line
// through LineIcon. A change shows in both places.
const char* const COMPONENT =
    "l 4 4 20 4 20 20 4 20 4 4; d 4 4 2.7; d 20 4 2.7; d 20 20 2.7; d 4 20 "
    "2.7; f 8.5 8.5 15.5 8.5 15.5 15.5 8.5 15.5";
const char* const ENTER_GROUP =
    "- 10 3 21 3; - 21 3 21 21; - 21 21 10 21; l 2.5 12 11 12; f 16.5 12 "
    "10 16.5 10 7.5";
const char* const ENTER_COMPONENT = "l 10 4 20 4 20 20 10 20; d 20 4 2.7; d 20 20 2.7; l 2.5 12 10 "
                                    "12; f 15.5 12 9 16.5 9 7.5";
const char* const EXIT_GROUP =
    "- 14 3 3 3; - 3 3 3 21; - 3 21 14 21; l 8 12 16 12; f 22 12 15.5 16.5 "
    "15.5 7.5";
const char* const EXIT_COMPONENT =
    "l 14 4 4 4 4 20 14 20; d 4 4 2.7; d 4 20 2.7; l 9 12 16 12; f 22 "
    "12 15.5 16.5 15.5 7.5";
const char* const EXIT_ALL =
    "l 11 3 3 3 3 21 11 21; l 12 7.5 7.5 7.5 7.5 16.5 12 16.5; l 11.5 12 17 "
    "12; f 22.5 12 16 16.5 16 7.5";
const char* const GROUP_TO_COMPONENT =
    "- 2 13 10 13; - 10 13 10 21; - 10 21 2 21; - 2 21 2 13; l 5 "
    "9 5 5 8 5; f 11.5 5 7 8.2 7 1.8; l 14 4 21 4 21 11 14 11 14 "
    "4; d 14 4 2.3; d 21 4 2.3; d 21 11 2.3; d 14 11 2.3";
const char* const EXPLODE =
    "f 9 9 15 9 15 15 9 15; l 4 4 6.5 6.5; l 20 4 17.5 6.5; l 20 20 17.5 17.5; "
    "l 4 20 6.5 17.5; l 12 2.5 12 6; l 12 18 12 21.5; l 2.5 12 6 12; l 18 12 "
    "21.5 12";
const char* const INTERSECT = "o 8.7 12 6.2; o 15.3 12 6.2; f 12 7.5 14 12 12 16.5 10 12";
// The frame of COMPONENT with slightly smaller corner marks and nothing inside, since here the
// edges themselves are meant.
const char* const BOUNDING_EDGES =
    "l 4 4 20 4 20 20 4 20 4 4; d 4 4 2.4; d 20 4 2.4; d 20 20 2.4; d "
    "4 20 2.4";
const char* const ALL_CONNECTED =
    "l 5 5 12 12 19 19; l 5 19 12 12 19 5; d 5 5 3; d 19 19 3; d 5 19 "
    "3; d 19 5 3; d 12 12 3.4";
const char* const INFO = "o 12 12 9; d 12 16.7 1.7; f 10.5 6.5 13.5 6.5 13.5 13.5 10.5 13.5";

} // namespace

// The sign is named inside a lambda that captures nothing, so it must be a constant of file scope,
// like those above.
#define SIGN(path, id, sign)                                                                       \
    ENGINE_TEMPLATE(path, [](SceneObject& root) {                                                  \
        root.Add<O_Pointer>()->overlay_id = id;                                                    \
        AddSign(root, sign);                                                                       \
    })
// The paths must match the names that the tools below ask for. The laser has entries of its own
// although it shows the same PLUS and MINUS, because each entry carries a different overlay id.
SIGN("Selecting/Pointer", OV_SELECT_TOOL, PICK)
SIGN("Selecting/Add", OV_SELECT_ADD, PLUS)
SIGN("Selecting/Remove", OV_SELECT_REMOVE, MINUS)
SIGN("Selecting/Deselect All", OV_SELECT_CLEAR, PLUS_MINUS)
SIGN("Selecting/Select Again", OV_SELECT_AGAIN, TURNING_ARROW)
SIGN("Selecting/Laser Add", OV_LASER_ADD, PLUS)
SIGN("Selecting/Laser Remove", OV_LASER_REMOVE, MINUS)

ENGINE_TEMPLATE("Selecting/Box Start", [](SceneObject& root) {
    // The type with a colour, as the select tool's field for it demands; the other pointers here
    // are plain O_Pointer.
    root.Add<O_PointerWithColor>()->overlay_id = OV_SELECT_BOX_START;
    auto arrow = SceneObject::Create("Arrow", root.transform);
    Solids solids;
    // From the origin, a shaft of radius 1.6 mm runs for 30 mm, then a head of radius 6 mm narrows
    // to its point at 45 mm. Points at sharp edges stand twice, so the surfaces that meet there
    // don't share them. The turn by 90 degrees round X lays the outline's Y along Z, so the arrow
    // points along +Z.
    solids.AddTurned({{0, 0},
                      {0.0016f, 0},
                      {0.0016f, 0},
                      {0.0016f, 0.03f},
                      {0.0016f, 0.03f},
                      {0.006f, 0.03f},
                      {0.006f, 0.03f},
                      {0, 0.045f}},
                     Placed(Vector3(0), {90, 0, 0}), 16);
    arrow->Add<MeshHolder>()->mesh = solids.Finish("Arrow");
    // A white material, so that a colour set for the pointer isn't mixed with another one.
    arrow->Add<MeshRenderer>()->materials = {Resource<Material>("Overlays/Lit")};
})

#define SEE_THROUGH(path, ...)                                                                     \
    ENGINE_MATERIAL(path, "UnlitTransparent", [](Material& m) {                                    \
        Tint(m, __VA_ARGS__);                                                                      \
        m.Set("_Cull", 2.0f);                                                                      \
    })
SEE_THROUGH("Selecting/Whole Box", {0.15f, 0.25f, 1, 0.16f})
SEE_THROUGH("Selecting/Touching Box", {0.1f, 0.85f, 0.2f, 0.16f})

#define RAY(path, ...)                                                                             \
    ENGINE_MATERIAL(path, "OverlayLine", [](Material& m) { m.Set("_Color", Color __VA_ARGS__); })
RAY("Selecting/Adding Ray", {0.05f, 0.65f, 0.15f, 1})
RAY("Selecting/Removing Ray", {0.75f, 0.2f, 0.8f, 1})
RAY("Selecting/Idle Ray", {0.95f, 0.5f, 0.05f, 1})

#define COMMAND(path, id, drawing, name, words)                                                    \
    ENGINE_TEMPLATE(path,                                                                          \
                    [](SceneObject& root) { signs::FillCommand(root, drawing, name, words, id); })
ENGINE_TEMPLATE("Selecting/Undo",
                [](SceneObject& root) { FillHistory(root, UNDO, "Undo", "undo", OV_UNDO); })
ENGINE_TEMPLATE("Selecting/Redo",
                [](SceneObject& root) { FillHistory(root, REDO, "Redo", "redo", OV_REDO); })
COMMAND("Selecting/Save", OV_SAVE, SAVE, "Save", "save")
COMMAND("Selecting/Components", OV_COMPONENTS, COMPONENT, "Components", "components")
COMMAND("Selecting/Main Menu", OV_MAIN_MENU, MENU, "Main Menu", "main menu")
COMMAND("Selecting/Explode", OV_EXPLODE, EXPLODE, "-", "explode")
COMMAND("Selecting/Make Group", OV_MAKE_GROUP, GROUP, "-", "make group")
COMMAND("Selecting/Make Component", OV_MAKE_COMPONENT, COMPONENT, "-", "make component")
COMMAND("Selecting/Intersect", OV_INTERSECT, INTERSECT, "-", "intersect")

static const bool SELECT = AddTool("Select", [](GrayTool& icon) {
    // Both helpers add the same folder and differ in the type they fetch: pointers are drawn at
    // the hand, buttons are tools in their own right. A button's name given to the wrong helper
    // would ask for a component that its template doesn't add here.
    auto pointer = [](const char* name) {
        return Resource<O_Pointer>("Selecting/" + std::string(name));
    };
    auto button = [](const char* name) {
        return Resource<GrayTool>("Selecting/" + std::string(name));
    };
    // The sign shown for the tool in general; the four pointers below replace it for particular
    // actions.
    icon.toolPrefab = pointer("Pointer");
    // The tool sits on the icon's own object, and its fields are filled right here, before the
    // builder returns.
    auto tool = icon.object->Add<T_Select>();
    tool->selectPointerPlus = pointer("Add");
    tool->selectPointerMinus = pointer("Remove");
    tool->selectPointerPlusMinus = pointer("Deselect All");
    tool->selectPointerRedo = pointer("Select Again");
    // Box 1 is blue and takes what lies wholly inside, box 2 is green and takes what it touches.
    // Swapping them would show the user the wrong rule.
    tool->selectBox1 = Resource<Material>("Selecting/Whole Box");
    tool->selectBox2 = Resource<Material>("Selecting/Touching Box");
    tool->selectBoxPointer = Resource<O_PointerWithColor>("Selecting/Box Start");
    // These two come from FillHistory and have the hidden badge; the buttons after them are built
    // by FillCommand alone.
    tool->undoCmdPrefab = button("Undo");
    tool->redoCmdPrefab = button("Redo");
    tool->saveCmdPrefab = button("Save");
    tool->tableauComponentsPrefab = button("Components");
    tool->explodeCmdPrefab = button("Explode");
    tool->makeGroupCmdPrefab = button("Make Group");
    tool->makeComponentCmdPrefab = button("Make Component");
    tool->intersectCmdPrefab = button("Intersect");
    // Lines of the menu take bare pictures and not tiles, so they are drawn from the constants and
    // not fetched by path.
    tool->enterGroupSprite = LineIcon(ENTER_GROUP);
    tool->enterComponentSprite = LineIcon(ENTER_COMPONENT);
    tool->exitGroupSprite = LineIcon(EXIT_GROUP);
    tool->exitComponentSprite = LineIcon(EXIT_COMPONENT);
    tool->exitAllGroupsSprite = LineIcon(EXIT_ALL);
    tool->groupToComponentSprite = LineIcon(GROUP_TO_COMPONENT);
    // From here to the intersection, the drawings are those of the command buttons above, so a
    // command looks alike in the menu and in the toolbox.
    tool->makeGroupSprite = LineIcon(GROUP);
    tool->makeComponentSprite = LineIcon(COMPONENT);
    tool->explodeSprite = LineIcon(EXPLODE);
    tool->intersectSprite = LineIcon(INTERSECT);
    tool->selectBoundingEdgesSprite = LineIcon(BOUNDING_EDGES);
    tool->selectAllConnectedSprite = LineIcon(ALL_CONNECTED);
    tool->entityInfoSprite = LineIcon(INFO);
});

static const bool LASER_SELECT = AddTool("Laser Select", [](GrayTool& icon) {
    // The adding sign serves twice, as the tool's general pointer and as the one for adding below.
    icon.toolPrefab = Resource<O_Pointer>("Selecting/Laser Add");
    auto tool = icon.object->Add<T_LaserSelect>();
    tool->plusPointer = Resource<O_Pointer>("Selecting/Laser Add");
    tool->minusPointer = Resource<O_Pointer>("Selecting/Laser Remove");
    // Green adds and violet removes, close to the colours of the signs at the tip, so ray and sign
    // agree. Orange is kept for a ray that can't do anything.
    tool->plusMat = Resource<Material>("Selecting/Adding Ray");
    tool->minusMat = Resource<Material>("Selecting/Removing Ray");
    tool->cantApplyMat = Resource<Material>("Selecting/Idle Ray");
});

ENGINE_FOLDER("tools/selecting", {})
