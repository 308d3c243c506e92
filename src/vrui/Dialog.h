#pragma once
// A dialog that stands in the world as a picture. Its canvases are drawn only on request, each by a
// camera of its own into a texture, which a quad in front of them shows; no other camera sees them.
// Whoever changes a text calls ScheduleRendering.
//
// The texts at the hands, the log console and the name tags of other people are such dialogs. All
// others are popup dialogs (PopupDialog.h).

#include <functional>
#include <memory>
#include <variant>

#include "engine/frame/Task.h"
#include "engine/ui/Controls.h"
#include "vrui/Controller.h"
#include "vrui/KeyboardClicker.h"

class Dialog : public engine::Component {
public:
    static constexpr int UI_layer = 29;     // of every canvas of a dialog
    static constexpr int RENDER_layer = 30; // while the dialog's own cameras draw them

    // ── Set in the template ──
    bool alreadyPositioned = false; // otherwise it hides until DisplayDialog
    bool automaticKeyboard = true;  // opens one below a dialog with an input field
    bool scrollWholeDialog = false; // by scrolling where no widget takes it
    bool touchpadTouchAct = true;   // a touch acts like the trigger; otherwise a press does
    float unitsPerMeter = 400;
    // Front, then maybe back; none: the default ones. They show the picture as "_MainTex".
    std::vector<engine::Ref<engine::Material>> materials;
    engine::Color backgroundColor{1, 1, 1, 1};
    // Given: the dialog draws into it, whoever gave it shows it, and hands don't touch the dialog.
    engine::Ref<engine::RenderTexture> renderTexture;

    void DisplayDialog();
    void ScheduleRendering(); // one redraw for all requests of a frame, in time for its picture

    // ── Widgets by name ──
    using Value = std::variant<std::monostate, bool, int, float, std::string>;
    // The new listener takes the place of all others, and doesn't hear this value.
    template <class T>
    void Set(const std::string& widget_name, T value, std::function<void(T)> onChange = {});
    template <class T>
    std::optional<T> Get(const std::string& widget_name) const; // none: the widget has no value
    void SetClick(const std::string& widget_name, std::function<void()> onClick);
    void SetChoices(const std::string& widget_name, const std::vector<std::string>& choices);

    // ── Popups: one at a time; asking again for the same one closes it ──
    // Nothing in the program opens one yet.
    using DialogBuilderDelegate = std::function<engine::Ref<Dialog>()>;
    engine::Ref<Dialog> MakePopup(Controller& controller,
                                  engine::Ref<engine::Object> requester = {});
    // `key` says who asks: the id of an object, or any other number that nothing else has.
    static engine::Ref<Dialog> MakePopup(uint64_t key, const DialogBuilderDelegate& builder,
                                         Controller& controller);
    static engine::Ref<Dialog> MakePopup(const std::string& name_in_scene, Controller& controller,
                                         engine::Ref<engine::Object> requester = {});

    void KeyboardTyping(KeyboardClicker::EKeyState state, const std::string& key);

    void OnStart() override;
    void OnEnabled() override;
    void OnFrame() override; // closes the popup
    void OnDisabled() override;
    void OnDestroyed() override;

    class DialogRenderer; // draws one canvas

private:
    enum class Schedule { Starting, Waiting, Disabled, PendingRender };
    struct WidgetDescr { // what a widget of that kind can't do is none
        std::function<Value()> getter;
        std::function<void(const Value&)> setter;
        std::function<void()> detach;
        std::function<void(std::function<void(const Value&)>)> attach;
        std::function<void(const std::vector<std::string>&)> setter_extra;
    };
    WidgetDescr FindWidget(const std::string& widget_name) const;
    void SetWidget(const std::string& widget_name, const Value& value,
                   std::function<void(const Value&)> on_change);

    void _RenderNow();
    void UpdateRenderingOnce();
    std::vector<engine::Ref<engine::Canvas>> Canvases() const;
    static engine::Task WatchTextures(engine::Ref<Dialog> dialog);

    void ListenToHands();
    float GetPriority(Controller& controller) const;
    std::optional<engine::Hit> HitAt(engine::Vector3 point) const;
    engine::Ref<DialogRenderer> OwnRenderer() const;
    void ListenToTouchpad(IControllerTracker& tracker);
    bool UpdateCurrentPoint(engine::Vector3 point, bool allow_out_of_bounds);
    void UpdateHoveringTarget(engine::Ref<engine::SceneObject> new_target);
    void UpdateCursor(Controller& controller);
    void MouseDown(Controller& controller);
    void MouseMove(Controller& controller);
    void MouseUp(Controller& controller);
    void OnTouchScroll(Controller& controller, engine::Vector2 delta);

    void DoShowPopup(Controller& controller);
    static engine::Task SelectSoon(engine::Ref<Dialog> dialog);
    engine::Ref<engine::SceneObject> SelectInitialWidget();
    void StartAutomaticKeyboard();
    void StopAutomaticKeyboard();

    Schedule _scheduled = Schedule::Starting;
    engine::TaskHandle coro_check;
    std::shared_ptr<engine::Pointer> pevent; // of the hand that touches the dialog; else none
    engine::Ref<engine::SceneObject> current_pressed;
    engine::Ref<KeyboardClicker> auto_keyboard;
};
BOOST_DESCRIBE_STRUCT(Dialog, (engine::Component),
                      (alreadyPositioned, automaticKeyboard, scrollWholeDialog, touchpadTouchAct,
                       unitsPerMeter, materials, backgroundColor, renderTexture))

template <class T>
void Dialog::Set(const std::string& widget_name, T value, std::function<void(T)> onChange)
{
    std::function<void(const Value&)> listener;
    if (onChange)
        listener = [onChange](const Value& now) { onChange(std::get<T>(now)); };
    SetWidget(widget_name, Value(std::move(value)), std::move(listener));
}

template <class T>
std::optional<T> Dialog::Get(const std::string& widget_name) const
{
    const Value value = FindWidget(widget_name).getter();
    if (std::holds_alternative<std::monostate>(value))
        return std::nullopt;
    return std::get<T>(value);
}
