// The icons of the drawing tools in the toolbox, each with its tool and the pointers that it shows.

#include "content/OverlayIds.h"
#include "content/tools/framework/Toolbox.h"
#include "content/vrui/Solids.h"
#include "engine/scene/Template.h"
#include "tools/drawing/T_Pencil.h"
#include "tools/drawing/T_PushPull.h"

using namespace engine;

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

void AddTurned(SceneObject& parent, const char* name, const Outline& outline, const char* material,
               Vector3 angles)
{
    auto part = SceneObject::Create(name, parent.transform);
    Solids solids;
    solids.AddTurned(outline, Placed(Vector3(0), angles), 12);
    part->Add<MeshHolder>()->mesh = solids.Finish(name);
    part->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
}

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

} // namespace

#define POINTER(path, id, ...)                                                                     \
    ENGINE_TEMPLATE(path, [](SceneObject& root) {                                                  \
        root.Add<O_Pointer>()->overlay_id = id;                                                    \
        __VA_ARGS__;                                                                               \
    })
POINTER("Tools/Line Pointer", OV_LINE_TOOL, AddPencil(root, "Pointers/Orange"))
POINTER("Tools/Line Pointer Drawing", OV_LINE_TOOL_ACTIVE, AddPencil(root, "Pointers/Green"))
POINTER("Tools/Push Pull Pointer", OV_PUSH_PULL_TOOL, AddPushPull(root, "Pointers/Orange"))
POINTER("Tools/Push Pull Pointer On Face", OV_PUSH_PULL_ON_FACE,
        AddPushPull(root, "Pointers/Green"))

ENGINE_MATERIAL("Tools/New side faces", "UnlitTransparent", [](Material& m) {
    m.Set("_Color", Color{0.55f, 0.7f, 0.95f, 0.35f});
})
ENGINE_MATERIAL("Tools/New end face", "UnlitTransparent", [](Material& m) {
    m.Set("_Color", Color{0.35f, 0.55f, 0.95f, 0.5f});
})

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

ENGINE_FOLDER("tools/drawing", {})
