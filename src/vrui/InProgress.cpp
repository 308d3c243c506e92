#include "vrui/InProgress.h"

#include "core/SceneLoader.h"
#include "vrui/Controller.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {

constexpr float BEHIND_TIP = 0.03f;               // metres
constexpr float LONG_DELAY = 1.5f, DELAY = 0.05f; // seconds until it begins to fade
constexpr float FULL = 0.8f, FADING = 0.5f;

RunState<Ref<SceneObject>> ind2; // the hint of the first screen

void ShowHint(Ref<SceneObject> prefab)
{
    InProgress::TouchDialogIndicatorDone();
    *ind2 = Instantiate(prefab);
}

} // namespace

void InProgress::MARK(Controller& ctrl, bool longer, int kind)
{
    SceneLoader::Get<InProgress>()->_Mark(ctrl, longer, kind);
}
void InProgress::MARKALL(bool longer, int kind)
{
    for (auto& ctrl : Controllers(Pelmora::GetControllers()))
        if (ctrl)
            MARK(*ctrl, longer, kind);
}

void InProgress::TouchDialogIndicator()
{
    ShowHint(SceneLoader::Get<InProgress>()->touchDialogPrefab);
}
void InProgress::TouchDialogWithTrigger()
{
    ShowHint(SceneLoader::Get<InProgress>()->useTriggerPrefab);
}
void InProgress::TouchDialogIndicatorDone()
{
    Destroy(std::exchange(*ind2, nullptr));
}

void InProgress::_Mark(Controller& ctrl, bool longer, int kind)
{
    if (!ctrl.isReady())
        return;
    WorkInProgress& work = ctrl.GetAdditionalData(work_in_progress);
    if (!work.instance || work.instance_kind != kind) {
        Destroy(work.instance);
        work.instance = Instantiate(inProgressPrefabs.at(size_t(kind)), ctrl.transform);
        work.instance->transform->SetPosition(ctrl.position() - BEHIND_TIP * ctrl.forward());
        work.instance->transform->SetRotation(ctrl.rotation());
        work.instance_kind = kind;
        work.fadeout = work.instance->Add<FadeOut>();
    }
    work.fadeout->Start(longer ? LONG_DELAY : DELAY);
}

void FadeOut::Start(float delay)
{
    if (!started) {
        started = true;
        if (auto images = object->Below<Picture>(); !images.empty()) {
            image = images.front();
            image_color = image->color;
        }
        if (auto texts = object->Below<Text>(); !texts.empty()) {
            text = texts.front();
            text_color = text->color;
        }
    }
    start_time = Timed::time() + delay;
    Apply();
}

void FadeOut::Apply()
{
    const float late = std::max(0.0f, Timed::time() - start_time);
    const float factor = FULL - FADING * late * late;
    if (factor <= 0)
        return Destroy(object);
    if (image)
        image->color.a = factor * image_color.a;
    if (text)
        text->color.a = factor * text_color.a;
}

void FadeOut::OnFixedStep()
{
    Apply();
}

ENGINE_COMPONENT(FadeOut)
