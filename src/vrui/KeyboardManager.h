#pragma once
// Turns the keys drawn in a dialog into typing. The canvas of a dialog with an input field adds it
// to itself.

#include "engine/scene/Template.h"

class KeyboardManager : public engine::Component {
public:
    // True: a key was there, and the press is used up.
    bool SendKeyPressFrom(engine::Ref<engine::SceneObject> pressed);
};
BOOST_DESCRIBE_STRUCT(KeyboardManager, (engine::Component), ())
