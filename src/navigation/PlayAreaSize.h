#pragma once
// Gives the marker on the floor the size of the room in which the person can walk, as soon as the
// headset knows it. Until then it shows what the headset complains about. Main thread.

#include "engine/frame/Task.h"
#include "engine/scene/SceneObject.h"
#include "engine/ui/Text.h"

class PlayAreaSize : public engine::Component {
public:
    engine::Vector3 finalScale() const { return final_scale; } // of the marker
    void OnStart() override;

private:
    static engine::Task Wait(engine::Ref<PlayAreaSize> self);
    void ShowWarning(const std::string& message);
    engine::Vector3 final_scale{0};
};
BOOST_DESCRIBE_STRUCT(PlayAreaSize, (engine::Component), ())
