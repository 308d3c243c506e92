#pragma once
// What the engine's other folders do in the frame. Each registers its functions in a source file:
//
//     static const bool HOOKED = AddHook(Hook::Physics, [] { StepWorld(); });
//
// and asks here for the components that override a callback which that folder calls.

#include <functional>

#include "engine/scene/SceneObject.h"

namespace engine {

enum class Hook {
    Begin,    // step 1, before everything else: events of the window, last frame's draws go
    Physics,  // step 2, after OnFixedStep, once for each fixed step
    Poses,    // step 5, before Frame::before_render
    Cameras,  // step 7: draws all enabled cameras
    End,      // step 8, after the tasks: sound
    Threads,  // after on_quit and after every object has gone: what still runs ends
    Shutdown, // then contexts and devices close
};
// Guarded at each call. Lower numbers run first, equal ones in order of registration.
bool AddHook(Hook at, std::function<void()> run, int order = 0);
void RunHooks(Hook at);
void DisplayWaited(); // the window, when this frame has waited for the display: Run needn't

// Running components of this object that override the callback; each call is guarded.
//     CallEach(*camera.object, inner::PRE_CULL, [&](Component& c) { c.OnPreCull(camera); });
void CallEach(SceneObject& object, inner::Call call, const std::function<void(Component&)>& run);
// All running components that override OnGui.
void CallGui(const std::function<void(Component&)>& run);

} // namespace engine
