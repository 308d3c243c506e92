#pragma once
// Parts of dialogs: controls that hand their pointer events to plain callbacks, the hint of an
// element, a slider with its labels, and what keeps colliders, panels and parents as large as a
// rectangle.

#include <functional>
#include <string>

#include "engine/ui/Controls.h"
#include "vrui/Panels.h"

class Controller;
class PopupDialogCanvas;

class ButtonWithTransition : public engine::Button {
public:
    // As engine::ControlState; the toolkit's "selected" comes as 3.
    enum class TransitionState { Normal = 0, Highlighted = 1, Pressed = 2, Disabled = 4 };
    using StateTransition = std::function<void(TransitionState)>;
    StateTransition onStateTransition;
    void Show(engine::ControlState state, bool at_once) override;
};

// Acts on the press and gets no click. Doesn't show until it gets an opaque colour.
class GraphicWithClick : public RoundedPanel, public engine::PointerHandler {
public:
    GraphicWithClick() { color.a = 0; }
    std::function<void()> onPointerDown, onPointerEnter, onPointerExit;
    bool Handles(engine::PointerEvent kind) const override;
    void On(engine::PointerEvent kind, engine::Pointer& pointer) override;
};

// An icon that lights up under the hand, on a face in the knob's own colour.
class Knob : public GraphicWithClick {
public:
    engine::Ref<engine::Graphic> icon;
    engine::Color resting{1, 1, 1, 1}, lit{1, 1, 1, 1}; // factors for the icon's colour
    void On(engine::PointerEvent kind, engine::Pointer& pointer) override;
    void OnEnabled() override;

private:
    void Light(bool on);
};

class GraphicWithDrag : public engine::RectGraphic, public engine::PointerHandler {
public:
    std::function<void()> onPointerEnter, onPointerExit, onEndDrag;
    std::function<void(engine::Vector3 world)> onPointerDown, onDrag; // the hand's tip
    bool Handles(engine::PointerEvent kind) const override;
    void On(engine::PointerEvent kind, engine::Pointer& pointer) override;
};

class InputFieldWithClick : public engine::InputField {
public:
    engine::Ref<engine::Text> placeholder; // shows while the field is empty
    std::function<void()> onClick;         // opens a keyboard, mostly
    void On(engine::PointerEvent kind, engine::Pointer& pointer) override;
    void OnLateFrame() override;
};

class ScrollbarWithClick : public engine::Scrollbar {
public:
    std::function<void()> onPointerUp;
    void On(engine::PointerEvent kind, engine::Pointer& pointer) override;
};

// A component of the object or an ancestor: a hint is about to be shown there.
struct IHintInPopupDialogShowing {
    virtual ~IHintInPopupDialogShowing() = default;
    virtual void HintInPopupDialogShowing() = 0;
};
class HintInPopupDialog : public engine::Component {
public:
    static constexpr float SCALE = 0.00024f; // of the bubble, in the world
    std::string hint;
    engine::Ref<HintInPopupDialog> delegateTo; // shows its bubble in place of this one's
    std::string override_hint;                 // set by code; empty: the hint
    const std::string& Words() const { return override_hint.empty() ? hint : override_hint; }
    engine::Ref<engine::SceneObject> CreateHint(Controller& ctrl);
};
// The whole text, as words of a hint, if it ends in dots; empty: all of it shows.
std::string HintAtCutText(const engine::Text& text);

class SliderWithText : public engine::Component, public engine::PointerHandler {
public:
    float defaultValue = 0;
    engine::Ref<engine::Slider> slider;
    engine::Ref<engine::Picture> fillImage;
    engine::Ref<engine::Text> labelText, plusText, minusText;
    engine::Color textColor{0.196f, 0.196f, 0.196f, 1};
    engine::Color disabledColor{0.196f, 0.196f, 0.196f, 0.6f};
    engine::Ref<engine::RectTransform> defaultRtr; // marks the default value
    engine::Ref<engine::SceneObject> bulleGameObject;
    engine::Ref<engine::Text> bulleText;
    engine::Event<float> onValueChanged;
    std::function<std::string()> getShortText; // of the bubble; set by code

    float value() const { return slider->Value(); }
    void SetValue(float v) { slider->Set(v); }
    // As ValueControl::Connect. `short_text` stands in the bubble while a hand is at the slider.
    void Connect(float value, std::function<void(float)> listener,
                 std::function<std::string(float)> short_text = {});
    void UpdateSubcomponents(); // after a change of range, default value or interactability
    void UpdateShortText();
    void ResetShortText();

    void OnStart() override;
    bool Handles(engine::PointerEvent kind) const override;
    void On(engine::PointerEvent kind, engine::Pointer& pointer) override;
};

class UpdateColliderSize : public engine::Component {
public:
    engine::Ref<engine::RectTransform> fixVerticalSize; // follows this height
    float multiplyFactor = 1, addFactor = 0;
    bool tight = false;
    // A box around the rectangle, as deep as a hand before it and behind it.
    static void AddOrUpdateCollider(engine::Ref<engine::RectTransform> rectangle, bool tight);
    void OnResized() override;

private:
    engine::Ref<PopupDialogCanvas> pdc;
};
class UpdateCubeSize : public engine::Component { // a unit cube spans its rectangle
public:
    bool dontChangeY = false;
    void OnResized() override;
};
class UpdateParentSize : public engine::Component { // nothing in the program has one yet
public:
    engine::Ref<engine::RectTransform> parentRtr;
    float extraWidth = 0, extraHeight = 0;
    void OnResized() override;
};

class WaitIconRotation : public engine::Component {
public:
    static constexpr float ROTATION_SPEED = -360; // degrees a second
    void OnFrame() override;
};

// Holds the parts of a dialog for a text's size. Nothing in the program opens one yet.
class TextScaleDialog : public engine::Component {
public:
    engine::Ref<ScrollbarWithClick> scrollBar;
    engine::Ref<engine::Text> valueText;
};

BOOST_DESCRIBE_STRUCT(ButtonWithTransition, (engine::Button), ())
BOOST_DESCRIBE_STRUCT(GraphicWithClick, (RoundedPanel), ())
BOOST_DESCRIBE_STRUCT(Knob, (GraphicWithClick), (icon, resting, lit))
BOOST_DESCRIBE_STRUCT(GraphicWithDrag, (engine::RectGraphic), ())
BOOST_DESCRIBE_STRUCT(InputFieldWithClick, (engine::InputField), (placeholder))
BOOST_DESCRIBE_STRUCT(ScrollbarWithClick, (engine::Scrollbar), ())
BOOST_DESCRIBE_STRUCT(HintInPopupDialog, (engine::Component), (hint, delegateTo))
BOOST_DESCRIBE_STRUCT(SliderWithText, (engine::Component),
                      (defaultValue, slider, fillImage, labelText, plusText, minusText, textColor,
                       disabledColor, defaultRtr, bulleGameObject, bulleText, onValueChanged))
BOOST_DESCRIBE_STRUCT(UpdateColliderSize, (engine::Component),
                      (fixVerticalSize, multiplyFactor, addFactor, tight))
BOOST_DESCRIBE_STRUCT(UpdateCubeSize, (engine::Component), (dontChangeY))
BOOST_DESCRIBE_STRUCT(UpdateParentSize, (engine::Component), (parentRtr, extraWidth, extraHeight))
BOOST_DESCRIBE_STRUCT(WaitIconRotation, (engine::Component), ())
BOOST_DESCRIBE_STRUCT(TextScaleDialog, (engine::Component), (scrollBar, valueText))
