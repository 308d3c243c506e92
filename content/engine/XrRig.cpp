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
        auto controller = SceneObject::Create("Controller", driver->transform); // where the hand is
        // What it looks like is made by a room further up, where there is one.
        if (auto model = Resource<SceneObject>(hand == 0 ? "PelmoraUI/Controller Model Left"
                                                         : "PelmoraUI/Controller Model Right"))
            Instantiate(model, controller->transform)->name = "Model";
    }
})
