// The icons of the tools that move things, each with its tool and the pointers that it shows.

#include "content/OverlayIds.h"
#include "content/tools/framework/Toolbox.h"
#include "content/tools/overlays/Assets.h"
#include "content/tools/transform/Looks.h"
#include "content/vrui/Solids.h"
#include "tools/transform/T_Axes.h"
#include "tools/transform/T_FixingModel.h"
#include "tools/transform/T_Move.h"
#include "tools/transform/T_MoveFreehand.h"
#include "tools/transform/T_Rotate.h"
#include "tools/transform/T_Scale.h"
#include "tools/transform/T_Smoove.h"

using namespace engine;

namespace {

// Four arrows that lie in the face below, or stand before the hand.
void AddCross(SceneObject& root, const char* material)
{
    constexpr float LENGTH = 0.02f;
    for (const Vector3& to :
         {Vector3(1, 0, 0), Vector3(-1, 0, 0), Vector3(0, 1, 0), Vector3(0, -1, 0)})
        arrows::AddStraight(root, material, Vector3(0), to * LENGTH);
}
void AddPlus(SceneObject& root)
{
    constexpr float SIZE = 0.012f, THICKNESS = 0.003f;
    for (const Vector3& size :
         {Vector3(SIZE, THICKNESS, THICKNESS), Vector3(THICKNESS, SIZE, THICKNESS)}) {
        auto bar = SceneObject::Create("Plus", root.transform);
        bar->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
        bar->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Green")};
        bar->transform->SetLocalPosition({0.015f, 0.015f, 0});
        bar->transform->SetLocalScale(size);
    }
}

// A ball in three rings: it can be turned any way.
void AddGyroscope(SceneObject& root, const char* material)
{
    constexpr float RADIUS = 0.014f, THICKNESS = 0.0016f, BALL = 0.009f;
    auto rings = SceneObject::Create("Rings", root.transform);
    Solids solids;
    for (const Vector3& angles : {Vector3(0), Vector3(90, 0, 0), Vector3(0, 0, 90)})
        solids.AddRing(RADIUS, THICKNESS, Placed(Vector3(0), angles));
    rings->Add<MeshHolder>()->mesh = solids.Finish("Rings");
    rings->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
    auto ball = SceneObject::Create("Ball", root.transform);
    ball->Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
    ball->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Steel")};
    ball->transform->SetLocalScale(Vector3(BALL));
}

// Two arrows round the place, in the face below, or before the hand.
void AddTwoBentArrows(SceneObject& root, const char* material)
{
    constexpr float RADIUS = 0.018f;
    for (float side : {0.0f, 180.0f}) {
        auto half = SceneObject::Create("Half", root.transform);
        half->transform->SetLocalRotation(glm::quat(glm::radians(Vector3(-90, 0, side))));
        arrows::AddBent(*half, material, Vector3(0), RADIUS, 65);
    }
}
// Beyond the place, where it isn't hidden; bent round the centre, which lies ahead.
void AddBeginning(SceneObject& root, const char* material)
{
    constexpr float BEYOND = 0.035f, RADIUS = 0.06f;
    arrows::AddBent(root, material, {0, 0, RADIUS - BEYOND}, RADIUS, 40);
    arrows::AddStraight(root, material, Vector3(0), {0, 0, -BEYOND});
}
void AddNothingYet(SceneObject& root)
{
    constexpr float SIZE = 0.011f, THICKNESS = 0.003f;
    auto ring = SceneObject::Create("Ring", root.transform);
    Solids solids;
    solids.AddRing(SIZE, THICKNESS, Placed(Vector3(0), {90, 0, 0}));
    ring->Add<MeshHolder>()->mesh = solids.Finish("Ring");
    ring->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Steel")};
}

// A small cube that grows into a larger one.
void AddGrowth(SceneObject& root)
{
    constexpr float SMALL = 0.008f;
    auto cube = SceneObject::Create("Cube", root.transform);
    cube->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
    cube->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Steel")};
    cube->transform->SetLocalScale(Vector3(SMALL));
    for (const Vector3& to :
         {Vector3(1, 1, 0), Vector3(-1, 1, 0), Vector3(1, -1, 0), Vector3(-1, -1, 0)})
        arrows::AddStraight(root, "Pointers/Violet", to * SMALL, to * 0.02f);
}
void AddScaleHandle(SceneObject& root, const char* material, float size)
{
    root.transform->SetLocalScale(Vector3(0.02f)); // how near a hand must come
    auto cube = SceneObject::Create("Cube", root.transform);
    cube->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
    cube->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
    cube->transform->SetLocalScale(Vector3(size));
}

// A ball on its way out of the surface.
void AddPull(SceneObject& root)
{
    constexpr float SIZE = 0.012f;
    auto ball = SceneObject::Create("Ball", root.transform);
    ball->Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
    ball->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Orange")};
    ball->transform->SetLocalScale(Vector3(SIZE));
    arrows::AddStraight(root, "Pointers/Orange", Vector3(0), {0, 0.028f, 0});
}

// ── Axes: red, blue and upright, green, in the colours of the model's own ──

constexpr std::array AXIS_MATERIALS{"Transform/Red axis", "Transform/Blue axis",
                                    "Transform/Green axis"};
void AddAxes(SceneObject& root)
{
    constexpr float LENGTH = 0.022f;
    const Vector3 directions[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (size_t axis = 0; axis < 3; ++axis)
        arrows::AddStraight(root, AXIS_MATERIALS[axis], Vector3(0), directions[axis] * LENGTH);
}
void AddHandle(SceneObject& root, const char* material)
{
    constexpr float LENGTH = 0.03f;
    arrows::AddStraight(root, material, Vector3(0), {0, 0, LENGTH}, 0.004f,
                        {.radius = 0.008f, .length = 0.02f});
}
void AddBall(SceneObject& root)
{
    constexpr float SIZE = 0.018f;
    auto ball = SceneObject::Create("Ball", root.transform);
    ball->Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
    ball->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Steel")};
    ball->transform->SetLocalScale(Vector3(SIZE));
}

} // namespace

ENGINE_MATERIAL("Transform/Red axis", "Lit",
                [](Material& m) { m.Set("_Color", Color{0.9f, 0.1f, 0.1f, 1}); })
ENGINE_MATERIAL("Transform/Blue axis", "Lit",
                [](Material& m) { m.Set("_Color", Color{0.15f, 0.25f, 0.95f, 1}); })
ENGINE_MATERIAL("Transform/Green axis", "Lit",
                [](Material& m) { m.Set("_Color", Color{0.1f, 0.65f, 0.15f, 1}); })
ENGINE_MATERIAL("Transform/Flush", "UnlitTransparent",
                [](Material& m) { Tint(m, {1, 0.65f, 0.1f, 0.6f}); })

#define POINTER(path, id, ...)                                                                     \
    ENGINE_TEMPLATE(path, [](SceneObject& root) {                                                  \
        root.Add<O_Pointer>()->overlay_id = id;                                                    \
        __VA_ARGS__;                                                                               \
    })
POINTER("Tools/Move Pointer", OV_MOVE_TOOL, AddCross(root, "Pointers/Violet"))
POINTER("Tools/Copy Pointer", OV_COPY_TOOL, AddCross(root, "Pointers/Green"); AddPlus(root))
POINTER("Tools/Move Freehand Pointer", OV_MOVE_FREEHAND_TOOL, AddGyroscope(root, "Pointers/Violet"))
POINTER("Tools/Copy Freehand Pointer", OV_COPY_FREEHAND_TOOL, AddGyroscope(root, "Pointers/Green");
        AddPlus(root))
POINTER("Tools/Rotate Pointer", OV_ROTATE_TOOL, AddTwoBentArrows(root, "Pointers/Orange"))
POINTER("Tools/Rotate Copy Pointer", OV_ROTATE_COPY, AddTwoBentArrows(root, "Pointers/Green");
        AddPlus(root))
POINTER("Transform/Turn begins", OV_TURN_BEGINS, AddBeginning(root, "Pointers/Orange"))
POINTER("Transform/Copy begins", OV_TURN_BEGINS_COPY, AddBeginning(root, "Pointers/Green");
        AddPlus(root))
POINTER("Transform/Begins nowhere", OV_TURN_BEGINS_NOWHERE, AddNothingYet(root))
POINTER("Tools/Scale Pointer", OV_SCALE_TOOL, AddGrowth(root))
POINTER("Transform/Scale handle", OV_SCALE_HANDLE, AddScaleHandle(root, "Pointers/Steel", 0.6f))
POINTER("Transform/Scale handle in use", OV_SCALE_HANDLE_IN_USE,
        AddScaleHandle(root, "Pointers/Orange", 1.1f))
POINTER("Tools/Sculpt Pointer", OV_SCULPT_TOOL, AddPull(root))
POINTER("Tools/Axes Pointer", OV_AXES_TOOL, AddAxes(root))
POINTER("Tools/Red Axis", OV_AXES_HANDLE, AddHandle(root, AXIS_MATERIALS[0]))
POINTER("Tools/Green Axis", OV_AXES_HANDLE + 1, AddHandle(root, AXIS_MATERIALS[2]))
POINTER("Tools/Blue Axis", OV_AXES_HANDLE + 2, AddHandle(root, AXIS_MATERIALS[1]))
POINTER("Tools/Axes Origin", OV_AXES_HANDLE + 3, AddBall(root))

static const bool MOVE = AddTool("Move", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Move Pointer");
    auto tool = icon.object->Add<T_Move>();
    tool->moveMat = Resource<Material>("Transform/Moved");
    tool->copyMat = Resource<Material>("Transform/Copied");
    tool->blackMat = Resource<Material>("Transform/Outlines");
    tool->groupsMoveMeshPrefab = Resource<MeshHolder>("Transform/Moved groups");
    tool->groupsCopyMeshPrefab = Resource<MeshHolder>("Transform/Copied groups");
    tool->copyIcon = Resource<O_Pointer>("Tools/Copy Pointer");
    tool->rotScaleHintMat = tool->rotScaleThinMat = Resource<Material>("Transform/Outlines");
    tool->rotScaleThickMat = Resource<Material>("Pointers/Orange");
    tool->rotateIcon = Resource<O_Pointer>("Transform/Turn");
    tool->scaleIcon = Resource<O_Pointer>("Transform/Scale");
});

static const bool FREEHAND = AddTool("Move Freehand", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Move Freehand Pointer");
    auto tool = icon.object->Add<T_MoveFreehand>();
    tool->copyIcon = Resource<O_Pointer>("Tools/Copy Freehand Pointer");
    tool->moveMat = Resource<Material>("Transform/Moved");
    tool->copyMat = Resource<Material>("Transform/Copied");
    tool->blackMat = tool->rotScaleThinMat = Resource<Material>("Transform/Outlines");
    tool->outlineSnappingMat = Resource<Material>("Transform/Flush");
    tool->groupsMoveMeshPrefab = Resource<MeshHolder>("Transform/Moved groups");
    tool->groupsCopyMeshPrefab = Resource<MeshHolder>("Transform/Copied groups");
    tool->rotateIcon = tool->rotateAnimIcon = Resource<O_Pointer>("Transform/Turn");
});
ENGINE_MATERIAL("Transform/Typed angle", "Lit",
                [](Material& m) { m.Set("_Color", Color{0.95f, 0.2f, 0.65f, 1}); })
static const bool ROTATE = AddTool("Rotate", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Rotate Pointer");
    auto tool = icon.object->Add<T_Rotate>();
    tool->moveMat = Resource<Material>("Transform/Moved");
    tool->copyMat = Resource<Material>("Transform/Copied");
    tool->blackMat = Resource<Material>("Transform/Outlines");
    tool->newEdgeMat = Resource<Material>("Transform/Typed angle");
    tool->groupsMoveMeshPrefab = Resource<MeshHolder>("Transform/Moved groups");
    tool->groupsCopyMeshPrefab = Resource<MeshHolder>("Transform/Copied groups");
    tool->copyIcon = Resource<O_Pointer>("Tools/Rotate Copy Pointer");
    tool->rotate2Prefab = Resource<O_Pointer>("Transform/Turn begins");
    tool->rotate2CopyPrefab = Resource<O_Pointer>("Transform/Copy begins");
    tool->rotate2DisabledPrefab = Resource<O_Pointer>("Transform/Begins nowhere");
});

ENGINE_MATERIAL("Transform/Scale box", "UnlitTransparent",
                [](Material& m) { Tint(m, {0.35f, 0.55f, 0.95f, 0.1f}); })
ENGINE_MATERIAL("Transform/Scaling box", "UnlitTransparent",
                [](Material& m) { Tint(m, {0.35f, 0.55f, 0.95f, 0.14f}); })
static const bool SCALE = AddTool("Scale", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Scale Pointer");
    auto tool = icon.object->Add<T_Scale>();
    tool->scaleBoxPrefab = Resource<O_Pointer>("Transform/Scale handle");
    tool->scaleBoxSelectedPrefab = Resource<O_Pointer>("Transform/Scale handle in use");
    tool->scaleBoxMat = Resource<Material>("Transform/Scale box");
    tool->scaleBox1Mat = Resource<Material>("Transform/Scaling box");
    tool->scaleLineMat = Resource<Material>("Pointers/Orange");
    tool->lineToSnappedMat = tool->tempEdgeMat = Resource<Material>("Transform/Outlines");
    tool->groupsMoveMeshPrefab = Resource<MeshHolder>("Transform/Moved groups");
});

ENGINE_MATERIAL("Transform/Sculpt dots", "SculptPoints", [](Material&) {})
ENGINE_MATERIAL("Transform/Sculpted", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0.85f, 0.3f, 0.05f, 1}); })
static const bool SCULPT = AddTool("Smoove", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Sculpt Pointer");
    auto tool = icon.object->Add<T_Smoove>();
    tool->smoovePercentMat = Resource<Material>("Transform/Sculpt dots");
    tool->blackMat = Resource<Material>("Transform/Outlines");
    tool->moveMat = Resource<Material>("Transform/Sculpted");
});

static const bool AXES = AddTool("Axes", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Axes Pointer");
    auto tool = icon.object->Add<T_Axes>();
    for (const char* material : AXIS_MATERIALS)
        tool->axesMaterials.push_back(Resource<Material>(material));
    for (const char* pointer :
         {"Tools/Red Axis", "Tools/Green Axis", "Tools/Blue Axis", "Tools/Axes Origin"})
        tool->axesPointers.push_back(Resource<O_Pointer>(pointer));
});

// ── Fixing the model in the room: no icon starts it ──

POINTER("Transform/Fixing moves", OV_FIXING_MOVES, {
    for (const Vector3& to :
         {Vector3(1, 0, 0), Vector3(-1, 0, 0), Vector3(0, 0, 1), Vector3(0, 0, -1)})
        arrows::AddStraight(root, "Pointers/Orange", Vector3(0), to * 0.05f, 0.005f,
                            {.radius = 0.009f, .length = 0.02f});
})
POINTER("Transform/Fixing turns here", OV_FIXING_TURNS_HERE, {
    auto ring = SceneObject::Create("Ring", root.transform);
    Solids solids;
    solids.AddRing(0.04f, 0.005f, Matrix4x4(1));
    ring->Add<MeshHolder>()->mesh = solids.Finish("Ring");
    ring->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Orange")};
})
POINTER("Transform/Fixing turns", OV_FIXING_TURNS,
        arrows::AddBent(root, "Pointers/Orange", {0, 0, 0.08f}, 0.08f, 40))
ENGINE_TEMPLATE("Transform/Fixing the model", [](SceneObject& root) {
    auto tool = root.Add<T_FixingModel>();
    tool->moveArrowsPointer = Resource<O_Pointer>("Transform/Fixing moves");
    tool->rotateCenterPointer = Resource<O_Pointer>("Transform/Fixing turns here");
    tool->rotatePointer = Resource<O_Pointer>("Transform/Fixing turns");
    tool->lineMat = Resource<Material>("Pointers/Orange");
})

ENGINE_FOLDER("tools/transform", {})
