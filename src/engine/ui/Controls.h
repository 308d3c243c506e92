#pragma once
// Buttons, sliders, lists and fields that answer pointer events.
//
// Controls act on Click alone; enter, exit, down and up change their look. They work from the
// pointer's pixel and the canvas's event camera, also when the pointer is far outside. A handler
// may close the dialog that its control stands in.

#include "engine/frame/Event.h"
#include "engine/gpu/Window.h"
#include "engine/ui/Pointer.h"
#include "engine/ui/Text.h"

namespace engine {

enum class ControlState { Normal = 0, Highlighted = 1, Pressed = 2, Selected = 3, Disabled = 4 };

class Control : public Component, public PointerHandler {
public:
    bool interactable = true;
    Ref<Graphic> target;
    // Factors for the target's own colour, by state.
    std::array<Color, 5> tints{{{1, 1, 1, 1},
                                {0.88f, 0.93f, 1, 1},
                                {0.7f, 0.78f, 0.9f, 1},
                                {0.88f, 0.93f, 1, 1},
                                {0.8f, 0.8f, 0.8f, 0.5f}}};
    Ref<Graphic> words;              // on the target, in another colour while it is off:
    Color words_off{1, 1, 1, 0.45f}; // a factor, too
    ControlState State() const;
    virtual void Show(ControlState state, bool at_once); // tints the target
    bool Handles(PointerEvent kind) const override;
    void On(PointerEvent kind, Pointer& pointer) override;

    void OnEnabled() override;
    void OnDisabled() override;
    void OnLateFrame() override; // notices that `interactable` has changed, and fades

protected:
    // Others let a drag that begins on them pass to the list in which they stand.
    virtual bool TakesDrags() const { return false; }
    virtual void Click(Pointer& pointer) {}
    virtual void Press(Pointer& pointer) {}
    virtual void Drag(Pointer& pointer) {}
    bool Held() const { return presses > 0; }
    // Where the pointer is, as parts of that rectangle's size; none without an event camera.
    std::optional<Vector2> Inside(const Pointer& pointer, Ref<RectTransform> rectangle) const;

private:
    int pointers_inside = 0, presses = 0; // two hands may rest on one control
    bool selected = false;
    std::optional<ControlState> shown;
};

template <class V>
class ValueControl : public Control {
public:
    V Value() const { return value; }
    void Set(V wanted) // calls the listeners before it returns, and only when the value differs
    {
        if (!SetSilently(std::move(wanted)))
            return;
        auto changed = value;
        on_changed(changed);
    }
    bool SetSilently(V wanted) // true: it differs
    {
        wanted = Allowed(std::move(wanted));
        if (wanted == value)
            return false;
        value = std::move(wanted);
        ShowValue();
        return true;
    }
    void ShowUnlessHeld(V wanted) // silently; what a hand is moving stays under the hand
    {
        if (!Held() || !TakesDrags())
            SetSilently(std::move(wanted));
    }
    // For pages that are built again and again: the value shows, and from now on only this listener
    // hears of changes, besides those that the template has bound.
    void Connect(V shown, std::function<void(V)> listener)
    {
        on_changed.RemoveAdded();
        ShowUnlessHeld(std::move(shown));
        on_changed.Add(std::move(listener));
    }
    Event<V> on_changed;

    void OnEnabled() override
    {
        Control::OnEnabled();
        ShowValue();
    }

protected:
    virtual V Allowed(V wanted) const { return wanted; }
    virtual void ShowValue() {}
    V value{};
    BOOST_DESCRIBE_CLASS(ValueControl, (Control), (on_changed), (value), ())
};

class Button : public Control {
public:
    Event<> on_click;

protected:
    void Click(Pointer& pointer) override;
};

class Toggle : public ValueControl<bool> {
public:
    Ref<Graphic> mark; // shown while it is on

protected:
    void Click(Pointer& pointer) override;
    void ShowValue() override;
};

class Slider : public ValueControl<float> {
public:
    float min = 0, max = 1;
    bool whole = false;
    Ref<RectTransform> fill, handle; // both stretch or move along their parents

protected:
    bool TakesDrags() const override { return true; }
    void Press(Pointer& pointer) override { Drag(pointer); }
    void Drag(Pointer& pointer) override;
    float Allowed(float wanted) const override;
    void ShowValue() override;
};

class Scrollbar : public ValueControl<float> { // 0 to 1
public:
    float handle_size = 0.2f;
    Ref<RectTransform> handle;
    void SetHandleSize(float size);

    void OnLateFrame() override;

protected:
    bool TakesDrags() const override { return true; }
    void Press(Pointer& pointer) override;
    void Drag(Pointer& pointer) override;
    float Allowed(float wanted) const override;
    void ShowValue() override;

private:
    float shown_size = -1;
    Vector2 grip{0}; // where the handle was taken, from its middle, in parts of the way
};

class Dropdown : public ValueControl<int> {
public:
    std::vector<std::string> options;
    Ref<Text> caption;
    Ref<SceneObject> list; // inactive; holds one line with a Toggle and a Text, which is repeated
    void Open();
    void Close();

    void OnDisabled() override;

protected:
    void Click(Pointer& pointer) override;
    int Allowed(int wanted) const override;
    void ShowValue() override;

private:
    Ref<SceneObject> open_list, blocker;
};

class InputField : public ValueControl<std::string> {
public:
    int caret = 0, anchor = 0; // in UTF-16 units; unequal: a selection
    bool many_lines = false;
    Ref<Text> label;
    bool Focused() const { return focused; }
    void Focus(bool on);
    void SelectAll();
    Event<std::string> on_end_edit;

    bool Handles(PointerEvent kind) const override;
    void On(PointerEvent kind, Pointer& pointer) override;
    void OnDisabled() override;
    void OnLateFrame() override; // moves caret and selection

protected:
    bool TakesDrags() const override { return true; }
    void Press(Pointer& pointer) override;
    void Drag(Pointer& pointer) override;
    std::string Allowed(std::string wanted) const override;
    void ShowValue() override;

private:
    int UnitAt(const Pointer& pointer) const;
    bool focused = false;
    Ref<SceneObject> marks; // holds the caret and the parts of the selection
    std::vector<Ref<Picture>> parts;
    std::string shown;
    int shown_caret = -1, shown_anchor = -1;
    bool shown_focus = false;
};

class ScrollView : public Component, public PointerHandler {
public:
    Ref<RectTransform> content, viewport;
    Ref<Scrollbar> bar;
    Vector2 velocity{0}; // units a second
    float sensitivity = 1;
    Vector2 Position() const; // y 0: bottom, 1: top
    void SetPosition(Vector2 p);
    Event<Vector2> on_changed;
    bool Handles(PointerEvent kind) const override;
    void On(PointerEvent kind, Pointer& pointer) override;

    void OnEnabled() override;
    void OnLateFrame() override;

private:
    Vector2 Room() const; // how far the content reaches beyond the viewport
    void MoveBy(Vector2 units);
    std::optional<Vector2> PointerPlace(const Pointer& pointer) const;
    std::optional<Vector2> drag_from;
    Vector2 drag_start{0}, told{-1}, last{0};
    bool dragging = false;
    uint64_t bar_listener = 0;
};

class ScreenGui { // for OnGui: flat controls over the window's picture, after every frame's cameras
public:           // pixel y runs down
    using Input = WindowInput;
    std::span<const Input> Inputs() const; // since the last frame
    void Text(Rect place, std::string_view text);
    bool Button(Rect place, std::string_view text); // true in the frame in which it was clicked
};

BOOST_DESCRIBE_STRUCT(Control, (Component), (interactable, target, tints, words, words_off))
BOOST_DESCRIBE_STRUCT(Button, (Control), (on_click))
BOOST_DESCRIBE_STRUCT(Toggle, (ValueControl<bool>), (mark))
BOOST_DESCRIBE_STRUCT(Slider, (ValueControl<float>), (min, max, whole, fill, handle))
BOOST_DESCRIBE_STRUCT(Scrollbar, (ValueControl<float>), (handle_size, handle))
BOOST_DESCRIBE_STRUCT(Dropdown, (ValueControl<int>), (options, caption, list))
BOOST_DESCRIBE_STRUCT(InputField, (ValueControl<std::string>), (many_lines, label, on_end_edit))
BOOST_DESCRIBE_STRUCT(ScrollView, (Component), (content, viewport, bar, sensitivity, on_changed))

} // namespace engine
