#pragma once
// Where the events of dialogs come from. A dialog brings out its keyboard once a module is running.

#include <functional>

#include "engine/ui/Pointer.h"

class KeyboardManager;

class DialogInputModule : public engine::Component {
public:
    static engine::Ref<DialogInputModule> Current(); // the latest that runs; none
    void OnEnabled() override;
    void OnDisabled() override;
};
// With the headset on, dialogs raise all events themselves.
class PopupDialogInputModule : public DialogInputModule {};

// Without a headset, or beside one that has been put down: the desktop's mouse works the dialogs
// that the main camera sees, and its keyboard types where a keypad does. Escape closes the latest
// dialog, and opens the first screen when there is none.
class PopupVRInputModule : public DialogInputModule {
public:
    engine::Ref<engine::SceneObject> enableRealMouseWhenGameObjectAlive;
    void OnDisabled() override;
    void OnFrame() override;
    // Then the view doesn't follow the mouse, or its wheel.
    bool IsOverDialog() const { return bool(mouse.entered); }
    bool IsDraggingDialog() const { return dragging; } // since a press on one
    // Then the view doesn't follow the keys.
    bool IsTyping() const { return bool(Keypad()); }
    int Presses() const { return presses; } // so far

private:
    engine::Ref<KeyboardManager> Keypad() const; // whose field has the focus; none
    void MoveTo(engine::Vector2 pixel);
    void Press();
    void Release();
    void Escape();
    engine::Pointer mouse;
    bool dragging = false;
    int presses = 0;
};
BOOST_DESCRIBE_STRUCT(DialogInputModule, (engine::Component), ())
BOOST_DESCRIBE_STRUCT(PopupDialogInputModule, (DialogInputModule), ())
BOOST_DESCRIBE_STRUCT(PopupVRInputModule, (DialogInputModule), (enableRealMouseWhenGameObjectAlive))

// Moves the pointer to that object, or to none: it leaves what no longer holds it, then enters the
// rest from outside in, below `root`. Another pointer may hold some of them: they get no event.
// Returns those that took notice of being entered.
std::vector<engine::Ref<engine::SceneObject>>
MoveHover(engine::Pointer& pointer, engine::Ref<engine::SceneObject> target,
          engine::Ref<engine::SceneObject> root,
          const std::function<bool(engine::Ref<engine::SceneObject>)>& held_by_other = {});
