#pragma once
// A dialog that stands in the air: where it opens, whether the tools rest meanwhile, and how a menu
// closes by itself. Its canvas (PopupDialogCanvas.h) takes the hands' pointers.

#include <string>

#include "engine/frame/Task.h"
#include "engine/scene/Template.h"

class Controller;
class PopupDialogCanvas;

// Where a dialog opens: at a hand, before an object, or both: level with the hand and parallel to
// the object. Without either it stands where its template put it.
struct DialogPlace {
    engine::Ref<Controller> ctrl;
    float move_closer = 0; // towards the head, 0 to 1; before an anchor: metres
    engine::Ref<engine::Transform> in_front_of;
    bool wide_y_clip_range = false; // may stand near the floor or above the head
};

class PopupDialog : public engine::Component {
public:
    static constexpr float REACH = 1.5f; // metres from the head; farther away nobody finds it

    // ── Set in the template ──
    bool isModal = false;                // the tools rest while it is open
    bool ifModalThenHideOverlays = true; // and what they have drawn is hidden
    bool isMessage = false;              // nobody may have read it yet: a new model leaves it open
    float anchorFractionY =
        0.5f;               // the height that lands on the place: 0.5 the middle, 1 the top edge
    float anchorExtraY = 0; // upwards from there, in the root's units

    enum class AutoClose { None = 0, Menu = 1, Trigger = 2 };
    // Modal dialogs only close by themselves.
    void ShowDialog(const DialogPlace& place, AutoClose auto_close = AutoClose::None,
                    const std::string& dlg_tool_name = {});
    void MovePanelToInitialPosition(const DialogPlace& place);
    // Before walls and other dialogs, in the same place of the picture. Showing it does so; again
    // for who makes it larger then.
    void BringIntoSight();
    // At the end of the frame: a button may call it on the dialog in which it stands.
    void DoCloseDialog();
    // For a press of the mouse: an open menu goes unless that object is part of it. True: it went.
    static bool CloseMenuBeside(engine::Ref<engine::SceneObject> pressed);

    static engine::Ref<PopupDialog> temporary_dialog(); // the open modal dialog, or none
    static bool CloseExistingTemporaryDialog();         // true: there was one

    // With `inv`, trigger and menu button change places.
    static bool _MenuPressed(Controller& ctrl, bool inv);
    static bool _TriggerPressed(Controller& ctrl, bool inv);

    engine::Ref<PopupDialogCanvas> Canvas() const;
    void OnDestroyed() override;

private:
    bool closes_by_itself = false;
    void ComeWhenMissed();
    engine::Task FollowMenuOnController(engine::Ref<Controller> follow_ctrl, bool inv,
                                        bool menu_initially_pressed);
};
BOOST_DESCRIBE_STRUCT(PopupDialog, (engine::Component),
                      (isModal, ifModalThenHideOverlays, isMessage, anchorFractionY, anchorExtraY))
