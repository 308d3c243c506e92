#include "navigation/PlayAreaSize.h"

#include "core/ObjectHelpers.h"
#include "core/SceneLoader.h"
#include "core/Timed.h"
#include "engine/ui/Canvas.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(PlayAreaSize)

void PlayAreaSize::OnStart()
{
    StartTask(this, Wait(this));
}

void PlayAreaSize::ShowWarning(const std::string& message)
{
    for (auto& canvas : object->Below<Canvas>(true)) {
        canvas->object->SetActive(true);
        for (auto& text : canvas->object->Below<Text>(true))
            text->text = message;
    }
}

Task PlayAreaSize::Wait(Ref<PlayAreaSize> self)
{
    constexpr double ASK_EACH = 0.11, WARN_AFTER = 3.5, WARN_EACH = 3; // seconds
    constexpr float SMALLEST = 0.1f, LARGEST = 100;                    // metres
    const auto floor = FindPossiblyInactive("Fixed Geometry/PlayAreaFloor");
    Timed::Time warn_at = Timed::time() + WARN_AFTER;
    Vector2 half;
    while (!Pelmora::TryGetPlayAreaSize(half) || !(half.x > 0) || !(half.y > 0)) {
        if (Timed::time() >= warn_at) {
            if (const auto message = Pelmora::GetStartupErrorMessage())
                self->ShowWarning(*message);
            warn_at = warn_at + WARN_EACH;
        }
        co_await Seconds(ASK_EACH);
    }
    const Vector2 size = glm::clamp(half, SMALLEST, LARGEST);
    self->final_scale = {size.x, floor->transform->LocalScale().y, size.y};
    floor->transform->SetLocalScale(self->final_scale);
    floor->SetActive(true);
    Destroy(self->object);
}
