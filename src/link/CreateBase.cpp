#include "link/CreateBase.h"

#include "core/Offered.h"
#include "engine/gpu/Mesh.h"
#include "engine/scene/Template.h"
#include "link/IUserSide.h"
#include "model/Model.h"

using namespace engine;

ENGINE_COMPONENT(CreateBase)

void CreateBase::Start()
{
    for (Ref<MeshRenderer> bar : object->Below<MeshRenderer>(true)) {
        if (!mat)
            mat = bar->materials.at(0)->Copy();
        bar->materials = {mat};
    }
    object->SetActive(false);
}

void CreateBase::StartLoadingModel(Ref<SceneObject> go)
{
    loading = true;
    ctrl_action = false;
    object->SetActive(false);
    huge_sketch_go = go;
    if (huge_sketch_go)
        huge_sketch_go->SetActive(false);
}

void CreateBase::GotOriginalScale(Vector3 origin, Vector3 size)
{
    constexpr float LARGER = 1.4f;
    if (!huge_sketch_go)
        return;
    transform->SetLocalPosition(origin);
    transform->SetLocalScale(size * LARGER);
    start_loading = Timed::time();
    if (mat)
        mat->Set("_Color", CurrentColor());
    ActivateArrows(false);
    object->SetActive(true);
    huge_sketch_go->SetActive(true);
    huge_sketch_go = nullptr;
}

void CreateBase::DoneLoadingModel()
{
    constexpr double FADING = 1;
    loading = false;
    stop_loading = Timed::time() + FADING;
}

void CreateBase::ActivateArrows(bool active)
{
    if (arrows)
        arrows->SetActive(active);
}

Color CreateBase::CurrentColor() const
{
    const float grey = 0.8f + 0.2f * std::cos(3 * (Timed::time() - start_loading));
    return {grey, grey, grey, grey};
}

void CreateBase::OnFrame()
{
    if (auto user = Offered<IUserSide>()) {
        const auto hands = user->Hands();
        ctrl_action |= hands.empty(); // nobody could press anything
        for (const UserHand& hand : hands)
            ctrl_action = ctrl_action || hand.trigger || hand.touchpad || hand.grip || hand.menu;
    }
    Color color = CurrentColor();
    if (!loading && (ctrl_action || SceneLoader::Get<Model>()->tutorial)) {
        color.a = stop_loading - Timed::time();
        if (color.a <= 0) {
            object->SetActive(false);
            return;
        }
    } else if (!loading) {
        ActivateArrows(true);
    }
    if (mat)
        mat->Set("_Color", color);
}
