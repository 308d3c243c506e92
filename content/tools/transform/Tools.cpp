// The icons of the tools that move things, each with its tool and the pointers that it shows.

#include "content/OverlayIds.h"
#include "content/tools/framework/Toolbox.h"
#include "content/tools/transform/Looks.h"
#include "tools/transform/T_Move.h"

using namespace engine;

namespace {

// Four arrows that lie in the face below, or stand before the hand.
void AddCross(SceneObject& root, const char* material)
{
    constexpr float LENGTH = 0.02f;
    for (const Vector3 to :
         {Vector3(1, 0, 0), Vector3(-1, 0, 0), Vector3(0, 1, 0), Vector3(0, -1, 0)})
        arrows::AddStraight(root, material, Vector3(0), to * LENGTH);
}
void AddPlus(SceneObject& root)
{
    constexpr float SIZE = 0.012f, THICKNESS = 0.003f;
    for (const Vector3 size :
         {Vector3(SIZE, THICKNESS, THICKNESS), Vector3(THICKNESS, SIZE, THICKNESS)}) {
        auto bar = SceneObject::Create("Plus", root.transform);
        bar->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
        bar->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Green")};
        bar->transform->SetLocalPosition({0.015f, 0.015f, 0});
        bar->transform->SetLocalScale(size);
    }
}

} // namespace

#define POINTER(path, id, ...)                                                                     \
    ENGINE_TEMPLATE(path, [](SceneObject& root) {                                                  \
        root.Add<O_Pointer>()->overlay_id = id;                                                    \
        __VA_ARGS__;                                                                               \
    })
POINTER("Tools/Move Pointer", OV_MOVE_TOOL, AddCross(root, "Pointers/Violet"))
POINTER("Tools/Copy Pointer", OV_COPY_TOOL, AddCross(root, "Pointers/Green"); AddPlus(root))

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

ENGINE_FOLDER("tools/transform", {})
