#include "link/WaitAnimation.h"

#include "core/Offered.h"
#include "engine/gpu/Mesh.h"
#include "engine/scene/Template.h"
#include "link/IUserSide.h"

using namespace engine;

ENGINE_COMPONENT(WaitAnimation)

namespace {

Vector3 IconPosition(const UserHand& hand)
{
    constexpr int HTC_VIVE = 1, OCULUS_TOUCH = 2, KNUCKLES = 4, PICO_NEO3 = 8, OTHER = 99;
    switch (hand.model) {
    case HTC_VIVE:
        return {0, 0.01f, -0.05f};
    case OCULUS_TOUCH:
    case PICO_NEO3:
    case OTHER:
        return {0, 0.005f, 0};
    case KNUCKLES:
        return hand.hotspot + Vector3(0, 0.0362f, 0);
    default:
        return {0, 0, 0};
    }
}

} // namespace

void WaitAnimation::Start()
{
    object->SetActive(false);
}

void WaitAnimation::StartWaitAnimation(bool record_stat_event)
{
    start_wait_animation = Timed::time();
    object->SetActive(true);
    if (record_stat_event)
        wait_anim_stat_event.Rearm();
    else
        wait_anim_stat_event.TurnOff();
}

void WaitAnimation::OnFrame()
{
    for (WaitModel& model : wait_models)
        model.kill = true;
    if (start_wait_animation) {
        if (auto user = Offered<IUserSide>())
            for (const UserHand& hand : user->Hands())
                if (hand.tracked)
                    ShowAt(hand);
        if (wait_material) {
            const float fading = 2 * (Timed::time() - *start_wait_animation);
            wait_material->Set("_Color", Color{0, 0, 0, std::min(fading * fading, 0.85f)});
        }
    } else {
        object->SetActive(false);
        wait_anim_stat_event.Fire("wait animation");
    }
    for (WaitModel& model : wait_models)
        if (model.kill && model.icon) {
            Destroy(model.icon);
            model.icon = nullptr;
        }
}

void WaitAnimation::ShowAt(const UserHand& hand)
{
    constexpr float DEGREES_A_SECOND = -270;
    WaitModel& model = wait_models.at(static_cast<size_t>(hand.index));
    if (!model.icon) {
        model.icon = Instantiate(waitPrefab, hand.transform);
        model.icon->transform->SetLocalScale({2.55f, 2.55f, 1});
        auto icon = model.icon->Below<MeshRenderer>().at(0);
        if (!wait_material)
            wait_material = icon->materials.at(0)->Copy();
        icon->materials = {wait_material};
    }
    model.icon->transform->SetLocalPosition(IconPosition(hand));
    const float turned = Timed::time().MultiplyModulo(DEGREES_A_SECOND, 360);
    model.icon->transform->SetLocalRotation(Euler({90, 0, turned}));
    model.kill = false;
}
