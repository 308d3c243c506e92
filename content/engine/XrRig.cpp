// The one XR rig of the program: the head, then both hands, left first.

#include "engine/scene/Template.h"
#include "engine/xr/Xr.h"

using namespace engine;

ENGINE_TEMPLATE("XR Rig", [](SceneObject& root) {
    auto head = SceneObject::Create("Head", root.transform);
    head->tag = "MainCamera";
    root.Add<XrRig>()->camera = head->Add<Camera>();
    for (int hand : {0, 1}) {
        auto driver = SceneObject::Create(hand == 0 ? "Left Hand" : "Right Hand", root.transform);
        driver->Add<PoseDriver>()->hand = hand;
        SceneObject::Create("Controller", driver->transform); // stands where the hand is
    }
})
