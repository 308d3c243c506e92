#pragma once
// Where the events of dialogs come from beside the hands. A dialog brings out its keyboard once one
// of these is running.

#include "engine/ui/Pointer.h"

class DialogInputModule : public engine::Component {
public:
    static engine::Ref<DialogInputModule> Current(); // the latest that runs; none
    void OnEnabled() override;
    void OnDisabled() override;
};
// With the headset on: dialogs raise all events themselves.
class PopupDialogInputModule : public DialogInputModule {};

// Beside a headset that is put down: the desktop's mouse works on flat dialogs.
class PopupVRInputModule : public DialogInputModule {
public:
    engine::Ref<engine::SceneObject> enableRealMouseWhenGameObjectAlive;
    void OnFrame() override;
};
BOOST_DESCRIBE_STRUCT(DialogInputModule, (engine::Component), ())
BOOST_DESCRIBE_STRUCT(PopupDialogInputModule, (DialogInputModule), ())
BOOST_DESCRIBE_STRUCT(PopupVRInputModule, (DialogInputModule), (enableRealMouseWhenGameObjectAlive))
