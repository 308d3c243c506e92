// The animation tool and the one that edits animations, with what they show.

#include "content/OverlayIds.h"
#include "content/tools/framework/Toolbox.h"
#include "content/tools/transform/Looks.h"
#include "content/vrui/Solids.h"
#include "dyncomp/T_Animation.h"
#include "dyncomp/T_EditAnimation.h"

using namespace engine;

// ── Boxes and lasers, see-through: what lies inside stays readable ──

#define LOOK(path, shader, r, g, b, a)                                                             \
    ENGINE_MATERIAL(path, shader, [](Material& m) { m.Set("_Color", Color{r, g, b, a}); })
LOOK("Animation/Others", "UnlitTransparent", 0.25f, 0.8f, 1, 0.28f)
LOOK("Animation/Touched", "AnimationBox", 0.3f, 0.92f, 1, 0.48f)
LOOK("Animation/Edited", "AnimationBox", 1, 0.6f, 0.05f, 0.3f)
LOOK("Animation/Refused", "AnimationBox", 0.95f, 0.05f, 0.05f, 0.35f)
LOOK("Animation/Outliner", "AnimationBox", 0.65f, 0.25f, 0.95f, 0.3f)
LOOK("Animation/Laser", "AnimationBox", 0.15f, 0.95f, 0.35f, 0.28f)
LOOK("Animation/Laser miss", "UnlitTransparent", 0.35f, 0.45f, 0.4f, 0.6f)
LOOK("Animation/Copy", "UnlitTransparent", 1, 0.6f, 0.05f, 0.3f)
ENGINE_MATERIAL("Animation/Outline", "OverlayLine",
                [](Material& m) { m.Set("_Color", Color{0.85f, 0.4f, 0, 1}); })

// ── At the hand ──

namespace {
void AddTriangle(SceneObject& root) // as on the tool's tile
{
    constexpr float SIZE = 0.011f, THICKNESS = 0.004f;
    const std::vector<Vector3> corners{
        {-0.7f * SIZE, -SIZE, 0}, {-0.7f * SIZE, SIZE, 0}, {SIZE, 0, 0}};
    auto ring = [&](float size, float z) {
        std::vector<Vector3> ring;
        for (const Vector3& corner : corners)
            ring.push_back(corner * size + Vector3(0, 0, z));
        return ring;
    };
    constexpr float FRONT = -THICKNESS / 2, BACK = THICKNESS / 2;
    Solids solids;
    solids.AddSkin({ring(0, FRONT), ring(1, FRONT), ring(1, FRONT), ring(1, BACK), ring(1, BACK),
                    ring(0, BACK)});
    auto triangle = SceneObject::Create("Triangle", root.transform);
    triangle->Add<MeshHolder>()->mesh = solids.Finish("Triangle");
    triangle->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Green")};
}
} // namespace

#define POINTER(path, id, ...)                                                                     \
    ENGINE_TEMPLATE(path, [](SceneObject& root) {                                                  \
        root.Add<O_Pointer>()->overlay_id = id;                                                    \
        __VA_ARGS__;                                                                               \
    })
POINTER("Animation/Pointer", OV_ANIMATION_TOOL, AddTriangle(root))
POINTER("Animation/Move", OV_ANIMATION_MOVES, {
    for (const Vector3& to :
         {Vector3(1, 0, 0), Vector3(-1, 0, 0), Vector3(0, 1, 0), Vector3(0, -1, 0)})
        arrows::AddStraight(root, "Pointers/Orange", Vector3(0), to * 0.02f);
})
POINTER("Animation/Rotate", OV_ANIMATION_TURNS,
        arrows::AddBent(root, "Pointers/Orange", {0, 0, 0.04f}, 0.04f, 40))

// ── The tools ──

ENGINE_TEMPLATE("Animation/Copy of the group", [](SceneObject& root) {
    root.Add<MeshHolder>();
    root.Add<MeshRenderer>()->materials = {Resource<Material>("Animation/Copy"),
                                           Resource<Material>("Animation/Outline")};
})
ENGINE_TEMPLATE("Animation/Edit", [](SceneObject& root) {
    auto tool = root.Add<T_EditAnimation>();
    tool->movePointer = Resource<O_Pointer>("Animation/Move");
    tool->rotatePointer = Resource<O_Pointer>("Animation/Rotate");
    tool->groupAnimMat = Resource<Material>("Animation/Outline");
    tool->groupAnimMeshPrefab = Resource<MeshHolder>("Animation/Copy of the group");
})

static const bool ANIMATION = AddTool("Animation", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Animation/Pointer");
    auto tool = icon.object->Add<T_Animation>();
    tool->cubeMesh = Resource<Mesh>("Cube");
    tool->cubeMaterial = Resource<Material>("Animation/Others");
    tool->cubeMaterialHighlight = Resource<Material>("Animation/Touched");
    tool->cubeMaterialEdit = Resource<Material>("Animation/Edited");
    tool->cubeMaterialInvalid = Resource<Material>("Animation/Refused");
    tool->cubeMaterialOutliner = Resource<Material>("Animation/Outliner");
    tool->laserMoveMat = Resource<Material>("Animation/Laser");
    tool->laserMissMat = Resource<Material>("Animation/Laser miss");
    tool->interactClosePointer = Resource<O_Pointer>("Navigation/Open Hand");
    tool->editAnimationTool = Resource<T_EditAnimation>("Animation/Edit");
});

ENGINE_FOLDER("dyncomp", {})
