#pragma once
// Buttons, sliders, lists and fields that answer pointer events.

#include "engine/frame/Event.h"
#include "engine/ui/Pointer.h"
#include "engine/ui/Text.h"

namespace engine {

enum class ControlState { Normal = 0, Highlighted = 1, Pressed = 2, Selected = 3, Disabled = 4 };
class Control : public Component, public PointerHandler {
public:
    bool interactable = true;
    Ref<Graphic> target;
    std::array<Color, 5> tints{};
    virtual void Show(ControlState state, bool at_once); // tints the target
    bool Handles(PointerEvent kind) const override;
    void On(PointerEvent kind, Pointer& pointer) override;
};
template <class V>
class ValueControl : public Control {
public:
    V Value() const;
    void Set(V value);
    Event<V> on_changed;
};
class Button : public Control {
public:
    Event<> on_click;
};
class Toggle : public ValueControl<bool> {
public:
    Ref<Graphic> mark;
};
class Slider : public ValueControl<float> {
public:
    float min = 0, max = 1;
    bool whole = false;
    Ref<RectTransform> fill, handle;
};
class Scrollbar : public ValueControl<float> {
public:
    float handle_size = 0.2f;
    Ref<RectTransform> handle;
}; // 0 to 1
class Dropdown : public ValueControl<int> {
public:
    std::vector<std::string> options;
    Ref<Text> caption;
    Ref<SceneObject> list;
};
class InputField : public ValueControl<std::string> {
public:
    int caret = 0, anchor = 0;
    bool many_lines = false;
    Ref<Text> label; // in UTF-16 units; unequal: a selection
    bool Focused() const;
    void Focus(bool on);
    void SelectAll();
    Event<std::string> on_end_edit;
};
class ScrollView : public Component, public PointerHandler {
public:
    Ref<RectTransform> content, viewport;
    Ref<Scrollbar> bar;
    Vector2 velocity{0};
    float sensitivity = 1;
    Vector2 Position() const;
    void SetPosition(Vector2 p);
    Event<Vector2> on_changed; // y 0: bottom, 1: top
    bool Handles(PointerEvent kind) const override;
    void On(PointerEvent kind, Pointer& pointer) override;
};
class ScreenGui { // for OnGui; window only
public:
    struct Input {
        enum Kind { KeyDown, KeyUp, MouseDown, MouseUp, MouseDrag, Wheel } kind;
        std::string key;
        int button;
        Vector2 pixel, delta;
    };
    std::span<const Input> Inputs() const; // since the last frame; pixel y runs down
    void Text(Rect place, std::string_view text);
    bool Button(Rect place, std::string_view text);
};

} // namespace engine
