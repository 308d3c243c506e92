// The icons of the drawing tools in the toolbox, each with its tool and the pointers that it shows.

#include "content/OverlayIds.h"
#include "content/tools/drawing/Pointers.h"
#include "content/tools/framework/ToolSigns.h"
#include "content/tools/framework/Toolbox.h"
#include "content/tools/overlays/Assets.h"
#include "engine/scene/Template.h"
#include "tools/drawing/T_Box.h"
#include "tools/drawing/T_Circle.h"
#include "tools/drawing/T_CopyAlongSpline.h"
#include "tools/drawing/T_Drape.h"
#include "tools/drawing/T_Eraser.h"
#include "tools/drawing/T_Extrude.h"
#include "tools/drawing/T_FreeHand.h"
#include "tools/drawing/T_Offset.h"
#include "tools/drawing/T_Pencil.h"
#include "tools/drawing/T_PencilArc.h"
#include "tools/drawing/T_PushPull.h"
#include "tools/drawing/T_Rectangle.h"

using namespace engine;
using namespace pointers;

namespace {

// Lengths in metres, along Y; the tip lies in the origin.
using Outline = std::vector<Vector2>; // (radius, height)
const Outline PENCIL_TIP{{0, 0}, {0.0028f, 0.008f}};
const Outline PENCIL_BODY{
    {0.0028f, 0.008f}, {0.0028f, 0.008f}, {0.0028f, 0.045f}, {0.0028f, 0.045f}, {0, 0.045f}};
const Outline ARROW{{0, 0.002f},       {0.0012f, 0.002f}, {0.0012f, 0.002f}, {0.0012f, 0.018f},
                    {0.0012f, 0.018f}, {0.0042f, 0.018f}, {0.0042f, 0.018f}, {0, 0.028f}};

const Vector3 TOWARDS_HAND{-15, 0, 0}; // from Y to up and back
const Vector3 ALONG_NORMAL{90, 0, 0};  // from Y to Z

void AddPencil(SceneObject& root, const char* body)
{
    AddTurned(root, "Tip", PENCIL_TIP, "Pointers/Black", TOWARDS_HAND);
    AddTurned(root, "Pencil", PENCIL_BODY, body, TOWARDS_HAND);
}

// A plate that lies on the face, with an arrow along its normal.
void AddPushPull(SceneObject& root, const char* arrow)
{
    auto plate = SceneObject::Create("Plate", root.transform);
    plate->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
    plate->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Steel")};
    plate->transform->SetLocalScale({0.018f, 0.018f, 0.002f});
    AddTurned(root, "Arrow", ARROW, arrow, ALONG_NORMAL);
}

// A worn block of rubber, above the point that it rubs out.
void AddRubber(SceneObject& root)
{
    auto add = [&](const char* material, Vector3 size, float along) {
        auto part = SceneObject::Create("Rubber", root.transform);
        part->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
        part->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
        const Quaternion tilted = Euler({0, 0, -35});
        part->transform->SetLocalRotation(tilted);
        part->transform->SetLocalPosition(tilted * Vector3(0, along, 0));
        part->transform->SetLocalScale(size);
    };
    add("Drawing/Rubber", {0.018f, 0.016f, 0.011f}, 0.002f);
    add("Pointers/Steel", {0.0185f, 0.02f, 0.0115f}, 0.02f);
}

const Wire BOW = Arc({0, -0.006f}, REACH, 0, 180);
const std::vector<Wire> ARC_SIGN{BOW};
const std::vector<Wire> BULGE_SIGN{BOW, {{0, -0.006f}, {0, 0.007f}}};

// One half circle downwards, the next upwards.
const Wire WAVE = [] {
    Wire wave = Arc({-0.0065f, 0}, 0.0065f, 180, 0);
    const Wire rest = Arc({0.0065f, 0}, 0.0065f, 180, 360);
    wave.insert(wave.end(), rest.begin() + 1, rest.end());
    return wave;
}();

// As one draws it on paper: its outline, and the three edges of the near corner.
std::vector<Wire> Cube(float angle)
{
    std::vector<Wire> wires{Turned(Polygon(6, REACH, 30), angle)};
    for (float to : {30.0f, 150.0f, 270.0f})
        wires.push_back(Turned({{0, 0}, Polygon(1, REACH, to)[0]}, angle));
    return wires;
}

// A square that is swept round a bend.
const std::vector<Wire> SWEPT_SQUARE = [] {
    constexpr float HALF = 0.0045f; // of the square's sides
    std::vector<Wire> wires{{{-REACH, -REACH},
                             {2 * HALF - REACH, -REACH},
                             {2 * HALF - REACH, 2 * HALF - REACH},
                             {-REACH, 2 * HALF - REACH},
                             {-REACH, -REACH}}};
    for (float radius : {REACH + 0.004f, REACH + 0.004f + 2 * HALF})
        wires.push_back(Arc({REACH, 2 * HALF - REACH}, radius, 180, 100));
    return wires;
}();

// A bar that falls onto a slope.
const std::vector<Wire> FALLING_BAR{{{-0.008f, 0.012f}, {0.008f, 0.012f}},
                                    {{-0.008f, 0.012f}, {-0.008f, -0.003f}},
                                    {{0.008f, 0.012f}, {0.008f, -0.009f}},
                                    {{-REACH, -0.001f}, {REACH, -0.011f}}};

// Three squares along a bow.
const std::vector<Wire> ROW_ALONG_BOW = [] {
    std::vector<Wire> wires{Arc({0, -0.014f}, 0.019f, 25, 155)};
    for (float x : {-0.0115f, 0.0f, 0.0115f}) {
        Wire square = Polygon(4, 0.0042f, 45);
        for (Vector2& corner : square)
            corner += Vector2(x, x == 0 ? 0.011f : 0.007f);
        wires.push_back(square);
    }
    return wires;
}();

// As small pictures in undo buttons.
const Wire UPPER_LID = Arc({0, -0.008f}, 0.0153f, 32, 148);
const Wire LOWER_LID = Turned(UPPER_LID, 180);
const std::vector<Wire> OPEN_EYE{UPPER_LID, LOWER_LID, Polygon(12, 0.003f)};
const std::vector<Wire> CLOSED_EYE{LOWER_LID,
                                   {{-0.009f, -0.005f}, {-0.012f, -0.01f}},
                                   {{0, -0.0073f}, {0, -0.013f}},
                                   {{0.009f, -0.005f}, {0.012f, -0.01f}}};

// Slanted bars on a base, by how they end.
const char* const PARALLEL_CAP = "f 2 5 10 5 20 19 12 19";
const char* const FLAT_CAP = "f 2 5 10 5 20.6 13.5 14.6 21";
const char* const TURNED_CAP = "f 2 5 10 5 22 10 20.4 18";

constexpr float WIDE = REACH, LOW = 0.0085f; // half of a rectangle's sides

} // namespace

POINTER("Tools/Line Pointer", OV_LINE_TOOL, AddPencil(root, "Pointers/Orange"))
POINTER("Tools/Line Pointer Drawing", OV_LINE_TOOL_ACTIVE, AddPencil(root, "Pointers/Green"))
POINTER("Tools/Push Pull Pointer", OV_PUSH_PULL_TOOL, AddPushPull(root, "Pointers/Orange"))
POINTER("Tools/Push Pull Pointer On Face", OV_PUSH_PULL_ON_FACE,
        AddPushPull(root, "Pointers/Green"))

POINTER("Tools/Rectangle Pointer", OV_RECTANGLE_TOOL,
        AddSign(root, {Rectangle(WIDE, LOW)}, "Pointers/Orange"))
POINTER("Tools/Rectangle Pointer Two Steps", OV_RECTANGLE_TWO_STEPS,
        AddSign(root, {Turned(Rectangle(WIDE, LOW), 30)}, "Pointers/Orange"))
POINTER("Tools/Circle Pointer", OV_CIRCLE_TOOL,
        AddFlat(root, {Polygon(32, REACH)}, "Pointers/Orange"))
POINTER("Tools/Polygon Pointer", OV_POLYGON_TOOL,
        AddFlat(root, {Polygon(6, REACH)}, "Pointers/Orange"))
POINTER("Tools/Arc Pointer", OV_ARC_TOOL, AddSign(root, ARC_SIGN, "Pointers/Orange"))
POINTER("Tools/Arc Pointer End", OV_ARC_END, AddSign(root, ARC_SIGN, "Pointers/Green"))
POINTER("Tools/Arc Pointer Bulge", OV_ARC_MIDDLE, AddSign(root, BULGE_SIGN, "Pointers/Green"))
POINTER("Tools/Box Pointer", OV_BOX_TOOL, AddSign(root, Cube(0), "Pointers/Orange"))
POINTER("Tools/Box Pointer Three Steps", OV_BOX_THREE_STEPS,
        AddSign(root, Cube(30), "Pointers/Orange"))
POINTER("Tools/Offset Pointer", OV_OFFSET_TOOL,
        AddFlat(root, {Rectangle(WIDE, WIDE), Rectangle(WIDE / 2, WIDE / 2)}, "Pointers/Orange"))
POINTER("Tools/Freehand Pointer", OV_FREEHAND_TOOL, AddSign(root, {WAVE}, "Pointers/Orange"))
POINTER("Tools/Extrude Pointer", OV_EXTRUDE_TOOL, AddSign(root, SWEPT_SQUARE, "Pointers/Orange"))
POINTER("Tools/Drape Pointer", OV_DRAPE_TOOL, AddSign(root, FALLING_BAR, "Pointers/Orange"))
POINTER("Tools/Copy Along Pointer", OV_COPY_ALONG_TOOL,
        AddSign(root, ROW_ALONG_BOW, "Pointers/Orange"))
POINTER("Tools/Across Tube", OV_ACROSS_TUBE, AddFlat(root, {Polygon(32, REACH)}, "Pointers/Green"))
POINTER("Tools/Eraser Pointer", OV_ERASER_TOOL, AddRubber(root))
POINTER("Tools/Hide", OV_HIDE, AddSign(root, CLOSED_EYE, "Pointers/Steel"))
ENGINE_TEMPLATE("Tools/Unhide All",
                [](SceneObject& root) { AddSign(root, OPEN_EYE, "Pointers/Steel"); })

ENGINE_MATERIAL("Drawing/Rubber", "Lit",
                [](Material& m) { m.Set("_Color", Color{0.95f, 0.45f, 0.5f, 1}); })
ENGINE_MATERIAL("Drawing/New line", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0.62f, 0.08f, 0.85f, 1}); })
ENGINE_MATERIAL("Drawing/Guide", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0.5f, 0.5f, 0.5f, 1}); })
ENGINE_MATERIAL("Drawing/Distance", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0.25f, 0.25f, 0.28f, 1}); })
ENGINE_MATERIAL("Drawing/Tangent", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0, 0.68f, 0.75f, 1}); })
ENGINE_MATERIAL("Drawing/Tangent face", "UnlitTransparent",
                [](Material& m) { Tint(m, {0, 0.68f, 0.75f, 0.35f}); })
ENGINE_MATERIAL("Drawing/Locked side", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0.85f, 0.1f, 0.55f, 1}); })
ENGINE_MATERIAL("Drawing/Path", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{1, 0.5f, 0, 1}); })
ENGINE_MATERIAL("Drawing/Along path", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0.05f, 0.55f, 0.15f, 1}); })
ENGINE_MATERIAL("Drawing/Dark edge", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0.08f, 0.1f, 0.16f, 1}); })
ENGINE_MATERIAL("Tools/New side faces", "UnlitTransparent",
                [](Material& m) { Tint(m, {0.55f, 0.7f, 0.95f, 0.35f}); })
ENGINE_MATERIAL("Tools/New end face", "UnlitTransparent",
                [](Material& m) { Tint(m, {0.35f, 0.55f, 0.95f, 0.5f}); })

static const bool LINE = AddTool("Pencil", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Line Pointer");
    icon.object->Add<T_Pencil>()->pencilActivePrefab =
        Resource<O_Pointer>("Tools/Line Pointer Drawing");
});
static const bool PUSH_PULL = AddTool("Push Pull", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Push Pull Pointer");
    auto tool = icon.object->Add<T_PushPull>();
    tool->pushPull2 = Resource<O_Pointer>("Tools/Push Pull Pointer On Face");
    tool->newBorderMat = Resource<Material>("Tools/New side faces");
    tool->newSummitMat = Resource<Material>("Tools/New end face");
});

static const bool RECTANGLE = AddTool("Rectangle", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Rectangle Pointer");
    auto tool = icon.object->Add<T_Rectangle>();
    tool->newLockedEdgeMat = Resource<Material>("Drawing/Locked side");
    tool->rectangleTwoSteps = Resource<O_Pointer>("Tools/Rectangle Pointer Two Steps");
});
struct Shape {
    const char *hint, *undo_step, *pointer;
    bool smoothed;
    int sides;
};
static std::function<void(GrayTool&)> Circle(const Shape& shape)
{
    return [shape](GrayTool& icon) {
        icon.toolPrefab = Resource<O_Pointer>(shape.pointer);
        auto tool = icon.object->Add<T_Circle>();
        tool->newEdgeMat = Resource<Material>("Pointers/Orange");
        tool->hintName = shape.hint;
        tool->operationName = shape.undo_step;
        tool->smoothed = shape.smoothed;
        tool->nsides = shape.sides;
    };
}
static const bool CIRCLE =
    AddTool("Circle", Circle({"circle", "Circle", "Tools/Circle Pointer", true, 24}));
static const bool POLYGON =
    AddTool("Polygon", Circle({"polygon", "Polygon", "Tools/Polygon Pointer", false, 6}));
static const bool ARC = AddTool("Pencil Arc", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Arc Pointer");
    auto tool = icon.object->Add<T_PencilArc>();
    tool->newArcMat = Resource<Material>("Drawing/New line");
    tool->newArcTangentMat = Resource<Material>("Drawing/Tangent");
    tool->tangentEdgeMat = Resource<Material>("Drawing/Tangent");
    tool->tangentFaceMat = Resource<Material>("Drawing/Tangent face");
    tool->middleLineMat = Resource<Material>("Drawing/Guide");
    tool->pencilArcStart = icon.toolPrefab;
    tool->pencilArcEnd = Resource<O_Pointer>("Tools/Arc Pointer End");
    tool->pencilArcMiddle = Resource<O_Pointer>("Tools/Arc Pointer Bulge");
});
static const bool BOX = AddTool("Box", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Box Pointer");
    auto tool = icon.object->Add<T_Box>();
    tool->newEdgeMat = Resource<Material>("Drawing/New line");
    tool->boxThreeSteps = Resource<O_Pointer>("Tools/Box Pointer Three Steps");
});
static const bool OFFSET = AddTool("Offset", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Offset Pointer");
    auto tool = icon.object->Add<T_Offset>();
    tool->newSegmentMat = Resource<Material>("Drawing/New line");
    tool->lineToEdgeMat = Resource<Material>("Drawing/Distance");
    tool->lineToLineMat = Resource<Material>("Drawing/Guide");
});
static const bool FREE_HAND = AddTool("Free Hand", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Freehand Pointer");
    auto tool = icon.object->Add<T_FreeHand>();
    tool->newCurveMat = Resource<Material>("Drawing/New line");
    tool->recordIntervalTime = 0.02f; // a quick hand draws a circle in a second
});
static const bool EXTRUDE = AddTool("Extrude", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Extrude Pointer");
    auto tool = icon.object->Add<T_Extrude>();
    tool->copyMat = Resource<Material>("Tools/New side faces");
    tool->blackMat = Resource<Material>("Drawing/Dark edge");
    tool->extrudePathMat = Resource<Material>("Drawing/Path");
    for (const char* bar : {PARALLEL_CAP, FLAT_CAP, TURNED_CAP})
        tool->endCapSprites.push_back(signs::Picture(bar, {1, 1, 1, 1}));
});
static const bool DRAPE = AddTool("Drape", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Drape Pointer");
    icon.object->Add<T_Drape>()->projMat = Resource<Material>("Drawing/New line");
});
static const bool COPY_ALONG = AddTool("Copy Along Spline", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Copy Along Pointer");
    auto tool = icon.object->Add<T_CopyAlongSpline>();
    tool->greenEdgesMat = Resource<Material>("Drawing/Along path");
    tool->futureRadiusMat = Resource<Material>("Drawing/Distance");
    tool->greenMat = Resource<Material>("Drawing/Along path");
    tool->circlePointer = Resource<O_Pointer>("Tools/Across Tube");
});
static const bool ERASER = AddTool("Eraser", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Eraser Pointer");
    auto tool = icon.object->Add<T_Eraser>();
    tool->hidePointer = Resource<O_Pointer>("Tools/Hide");
    tool->unhideAllIcon = Resource<SceneObject>("Tools/Unhide All");
});

ENGINE_FOLDER("tools/drawing", {})
