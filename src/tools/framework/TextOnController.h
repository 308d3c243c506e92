#pragma once
// One short text at both controllers: what a tool says, a typed number, the scale, a notice such as
// "saved". Of four usages the highest that is set shows. A text may come with a wheel: the thumb on
// the touchpad, or the stick, then turns it, and its handler hears of the movement.
//
// Stands on the object of the dialog that draws the text. Main thread.

#include <array>
#include <deque>
#include <functional>
#include <optional>

#include "core/Timed.h"
#include "engine/ui/Canvas.h"
#include "vrui/ControllerTracker.h"

class TextOnController : public engine::Component {
public:
    enum Usage { Tool, ToolOverride, Scale, Temporary, _Count };
    // Takes what it uses from `scroll_y` and leaves the rest. `from_joystick`: how far up the stick
    // is pushed; 0 for a thumb on the pad, and for a stick that is pushed straight aside.
    using ScrollWheelMoved =
        std::function<void(Controller& controller, float& scroll_y, float from_joystick)>;

    // ── Set in the template ──
    engine::Ref<engine::SceneObject> extraControllerPart; // shows the text
    engine::Ref<engine::RectTransform> panel;             // behind the text, and as large as it

    // No text: hides what lower usages say. `temporary_delay`: seconds, for Temporary only. A text
    // may begin with "<left!>" or "<right!>"; otherwise it is centred.
    void SetText(Usage usage, std::optional<std::string> rich_text, ScrollWheelMoved moved = {},
                 float temporary_delay = 0);
    void Deactivate(Usage usage);

    static bool scroll_wheels_active();                         // the shown text has a wheel
    bool ScrollWheelEnabled() const;                            // some usage has one
    void TrackTouchpadPosition(const Controllers& controllers); // each frame while a text shows
    void TrackTouchpadPositionFor(Controller& controller, const ScrollWheelMoved& moved_override);
    // For a tool that scrolls without a text: only while no text has a wheel.
    void TrackDefaultTouchpadPositionFor(Controller& controller, const ScrollWheelMoved& moved);
    // In this frame and the next two that wheel reads only the vertical axis.
    void SetVerticalOnly(const Controller& ctrl);

    void OnCreated() override; // offers itself (core/Offered.h)
    void OnStart() override;
    void OnDestroyed() override;

private:
    struct WheelUsage {
        bool active = false;
        std::optional<std::string> text;
        ScrollWheelMoved moved;
    };
    struct ExtraInstance {
        engine::Ref<engine::SceneObject> go;
        bool with_text = false;
        void UpdateActive(const Controller& ctrl) const;
    };
    struct WheelPositionY {
        std::optional<float> prev_touchpad_y;
        float scroll_y = 0; // not yet taken by the handler
    };
    struct ExtraStatus {
        uint64_t vertical_only = 0; // frame of the last mark
        bool IsVerticalOnly() const;
    };
    void _Activate();
    void _Deactivate();
    void Show(const WheelUsage& usage);
    void TemporaryEnd();
    bool SendMovedEvent(Controller& controller, WheelPositionY& wp,
                        const ScrollWheelMoved& moved_override);

    bool shown = false;
    std::deque<ExtraInstance> instances;
    std::array<WheelUsage, _Count> wheel_usages;
    int active_usage = -1;
    Timed::Time temporary_end;
    std::deque<WheelPositionY> wheel_position_y;
    std::deque<ExtraStatus> extra_statuses;
};
BOOST_DESCRIBE_STRUCT(TextOnController, (engine::Component), (extraControllerPart, panel))

// Sideways swipes of the thumb on a touchpad, and flicks of a stick.
struct SwipeDetection {
    // -1, 0 or +1. Ask each frame. `touchpad_size_before_activation`: how far the thumb must go.
    static int TrackController(const Controller& ctrl, float touchpad_size_before_activation);
    static void DeactivateOverlays(); // forgets what the thumbs did
};
