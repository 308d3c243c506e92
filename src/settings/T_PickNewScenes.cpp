#include "settings/T_PickNewScenes.h"

#include "core/SceneLoader.h"
#include "engine/scene/Template.h"
#include "link/ExecuteOp.h"
#include "link/IUserSide.h"
#include "model/Model.h"
#include "vrui/Pelmora.h"
#include "vrui/PopupDialogCanvas.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

ENGINE_COMPONENT(T_PickNewScenes)

void T_PickNewScenes::StartTool(Controller& ctrl)
{
    more = false;
    PopupDialogCanvas::Deselect();
    StartUsingTool(*this, ctrl, false);
}

// The camera at the hand looks at what the person looks at.
void T_PickNewScenes::HandleDrag(Controller& follow_ctrl, Ref<Controller>)
{
    constexpr float ABOVE_HAND = 0.02f, LOOKED_AT = 3; // metres in the world
    if (StillPressingDown(follow_ctrl))
        ContinueLockingUsingTool(); // or the release of a long press would add another one
    const Transform &root = *model().transform, &head = *UserHead();
    const Vector3d camera = ShiftUpwards(GetPos(follow_ctrl), GetRot(follow_ctrl), ABOVE_HAND);
    const Vector3 view =
        head.Position() + head.Forward() * LOOKED_AT - root.PointToWorld(Vector3(camera));
    OverlayDrawing::OverlayPointer(camera, glm::inverse(root.Rotation()) * Look(view),
                                   captureScenePointer);
    if (more)
        CustomHint(follow_ctrl, {.hint = "add more scenes at your view position",
                                 .others = true,
                                 .touchpad_hint = "done"});
    else
        CustomHint(follow_ctrl, "add scene at your view position");
}

std::shared_ptr<T_PickNewScenes::KAddScene> T_PickNewScenes::PresentView()
{
    constexpr double LOOKED_AT = 16; // metres in the world
    constexpr double ON_THE_FLOOR = 1, SLOWLY = 0, AS_PREFERRED = 0, BESIDE_OTHERS = 1;
    const Transform &root = *model().transform, &head = *UserHead();
    const Vector3 at = head.Position();
    const Vector3d eye(root.PointToLocal(at)), view(root.VectorToLocal(head.Forward()));
    auto scene = NewRecord<KAddScene>();
    scene->eye = KApplyGeometry::Vec3a(eye);
    scene->target = KApplyGeometry::Vec3a(eye + view * LOOKED_AT);
    scene->teleport = KApplyGeometry::Vec3a(Vector3d(root.PointToLocal({at.x, 0, at.z})));
    for (double number : KApplyGeometry::Vec3a(view))
        scene->teleport.push_back(number);
    for (double number :
         {ON_THE_FLOOR, SLOWLY, double(root.WorldScale().y), AS_PREFERRED, BESIDE_OTHERS})
        scene->teleport.push_back(number);
    return scene;
}

void T_PickNewScenes::HandleAccept()
{
    ExecuteOp::ExecuteOperations(ExecuteOp::GetNativeGroupTransform(),
                                 {PresentView(), KApplyGeometry::Named("Add scene")});
    SceneLoader::StartCustomCoroutine(Flash());
}

bool T_PickNewScenes::ContinueDragAfterAccept(Controller&, Ref<Controller>)
{
    more = true;
    return true;
}

Task T_PickNewScenes::Flash()
{
    Pelmora::FadeToColor({1, 1, 1, 0.5f}, 0.05f);
    co_await Seconds(0.06);
    Pelmora::FadeToColor({0, 0, 0, 0}, 0.2f);
}
