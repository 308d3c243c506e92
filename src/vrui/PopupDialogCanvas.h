#pragma once
// The canvas of a dialog under two hands. A hand's tip is projected on its plane and tested against
// its graphics; the pointer events of the toolkit follow from that, for each hand by itself. It
// draws a cursor for each hand, shows hints on the controller, and the grip carries it away.
//
// Modal dialogs, and all dialogs before the first model, hear of the hands through a hover tracker;
// others get them from the tool driver, through ToolFrame::AddDialogTool.

#include <deque>
#include <functional>
#include <memory>
#include <vector>

#include "engine/frame/Task.h"
#include "engine/ui/Controls.h"
#include "vrui/TouchPadScroll.h"

class Controller;
class DialogRenderer;
class HintInPopupDialog;
class KeyboardManager;

// A component of a graphic that shows by itself where the pointer is, in place of the cursor.
struct ICustomPointerHoverHandler {
    virtual ~ICustomPointerHoverHandler() = default;
    virtual void OnHover(engine::Pointer& pointer) = 0;
};

class PopupDialogCanvas : public engine::Component {
public:
    using CreateCustomHint = std::function<engine::Ref<engine::SceneObject>(Controller&)>;
    static constexpr float ZCLOSERCURSOR = -18;   // the cursor's depth, in its own units
    static constexpr float ZDISTANCE_MIN = 0.04f; // metres before or behind the canvas

    // ── Set in the template ──
    engine::Ref<engine::Control> initialSelection;
    engine::Ref<engine::SceneObject> cursorPrefab; // with a child "Front" that shows a raw picture
    bool cursorFollowsMenuButton = false;          // on controllers that hold it near the tip
    bool noAutomaticCollider = false;
    bool gripHorizontalOnly = false; // carried dialogs stay upright
    engine::Event<> onMouseUp;       // after every release

    // ── Set by code ──
    std::string dialog_tool_name = "Dialog"; // in the usage statistics
    std::function<engine::Quaternion()> get_custom_rotation_for_hints;
    std::function<void()> onMovedOrResized;
    engine::Ref<KeyboardManager> keyboard_manager; // of a dialog with an input field

    // The hand that last did anything on a dialog: whoever clicked, for the handlers of buttons.
    static engine::Ref<Controller> most_recent_ctrl();

    // ── What a hand does ──
    void Enter(Controller& ctrl);
    void MouseMoveWithHint(Controller& ctrl);
    void MouseMove(Controller& ctrl, engine::Vector2 scroll_delta = engine::Vector2(0));
    void MouseScroll(Controller& ctrl, engine::Vector2 scroll_delta,
                     engine::Ref<engine::SceneObject> new_target);
    void Leave(Controller& ctrl);
    void MouseDown(Controller& ctrl);
    void MouseUp(Controller& ctrl);
    void GripDown(Controller& ctrl); // the hand that gripped last carries the dialog
    void GripDrag(Controller& ctrl);
    void GripDragNoCallback(Controller& ctrl);

    // ── Where a hand is ──
    engine::Vector3 GetGlobalPos(Controller& ctrl) const; // the point that is projected
    bool IsInBounds(Controller& ctrl) const;              // over one of the graphics
    bool IsInBounds(Controller& ctrl, engine::Ref<engine::SceneObject>& hovering) const;
    bool IsInBoundsAndCloseEnough(Controller& ctrl) const;
    bool IsInBoundsAndCloseEnough(Controller& ctrl, float& zdistance) const; // negative: before it
    engine::Ref<engine::SceneObject> CurrentlyPressing(Controller& ctrl) const;
    bool AnyCtrlPressed() const;
    CreateCustomHint GetCurrentHintCreator(Controller& ctrl); // none: no hint there

    // ── Services for dialogs ──
    // When no hand presses on the dialog any more: what closes or rebuilds it belongs here.
    void InvokeAfterMouseUp(std::function<void()> callback);
    void CloseDialog();
    void HideCursor(Controller& ctrl);
    void SetInitialSelection();
    void EndTyping(); // no click brings the caret back
    static void Deselect();
    // Without its tilt, as the model's root sees it.
    static engine::Quaternion GetHorizontalOrientation(engine::Vector3 look_forward);

    void OnStart() override;
    void OnDisabled() override;

private:
    friend class DialogRenderer;
    struct Track {                                        // of one hand
        std::shared_ptr<engine::Pointer> pevent;          // while the hand is over the canvas
        engine::Ref<engine::SceneObject> current_pressed; // takes the click of this press
        bool on_graphic_with_click = false;
        bool mouse_up_as_mouse_click = false;
        engine::Ref<engine::SceneObject> cursor;
        engine::Ref<engine::Graphic> cursor_front_image;
        float cursor_rescale = 1;
        engine::Ref<HintInPopupDialog> current_hint, previous_hint;
    };
    Track& TrackOf(const Controller& ctrl) const;
    engine::Task Live();
    void AttachHoverTracker();
    engine::Hit BestHit(Controller& ctrl) const;
    bool UpdateCurrentPoint(Controller& ctrl, bool allow_out_of_bounds);
    bool UpdateHoveringTarget(Track& track, engine::Ref<engine::SceneObject> new_target);
    bool HoveredByOther(const Track& track, engine::Ref<engine::SceneObject> object) const;
    void ShowCursor(Controller& ctrl, Track& track, engine::Ref<engine::SceneObject> target);
    void EndDrag(engine::Pointer& pointer, bool inside);
    void InvokeCallbackMouseUp();
    void KeepSelection();
    bool Alive() const; // false once it has been destroyed, maybe by the event it has just sent

    mutable std::deque<Track> tracks;
    std::deque<TouchPadScroll> _touchpad_scrolls;
    std::vector<std::function<void()>> callback_mouse_up;
    engine::Ref<Controller> gripping; // carries it now
    engine::Vector3 grip_origin_position{0};
    engine::Quaternion grip_origin_rotation{1, 0, 0, 0};
};
BOOST_DESCRIBE_STRUCT(PopupDialogCanvas, (engine::Component),
                      (initialSelection, cursorPrefab, cursorFollowsMenuButton, noAutomaticCollider,
                       gripHorizontalOnly, onMouseUp))
