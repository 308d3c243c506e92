#pragma once
// The keypad for exact lengths, angles and factors. It shows a value in the model's length format,
// and hands what is typed to the tool that opened it.

#include "engine/frame/Task.h"
#include "engine/ui/Controls.h"
#include "model/Model.h"
#include "vrui/Controller.h"

// The operation is ' ' (set the value), '+', '-', '*' or '/'. The value is never negative; metres
// for a length, degrees for an angle.
using NumberRecognized = std::function<void(char op, double value)>;

struct IDistanceLabel { // the text that a tool draws beside what it measures
    struct ClickZone {
        engine::Vector3 center{0};
        engine::Quaternion rotation{1, 0, 0, 0};
        engine::Vector2 extents{0}; // the text's width and height, in the world
    };
    virtual ~IDistanceLabel() = default;
    virtual ClickZone GetClickZone() const = 0;
    virtual void SetHighlighted() = 0; // for this frame
    virtual void ClearText() = 0;
};

class DistanceKeypad : public engine::Component {
public:
    // ── Set in the template ──
    engine::Ref<engine::InputField> inputField;
    engine::Ref<engine::SceneObject> operationColumn; // while the field is empty
    engine::Ref<engine::SceneObject> typingColumn;    // the others hold the keys that accept
    engine::Ref<engine::SceneObject> typingColumnFeet;
    engine::Ref<engine::SceneObject> typingColumnInches;
    engine::Ref<engine::SceneObject> typingColumnNoUnit;
    engine::Ref<engine::SceneObject> quartersRow, digitPanel;
    engine::Vector3 digitPanelScaleWithQuartersRow{1};
    engine::Ref<engine::Text> titleText, placeholderText;

    // `distance`: metres, degrees, or the plain factor. An open keypad is replaced.
    static void OpenKeypad(engine::Ref<Controller> ctrl, float move_closer, double distance,
                           NumberRecognized on_set_number, char initial_op = 0,
                           bool for_angle = false, std::optional<std::string> title = {});
    static void CloseKeypad();

    // Called in each frame in which a tool shows its distance. True: the other controller is at the
    // label, and must neither teleport nor show its cross.
    static bool SetClickZone(Controller& other_ctrl, bool click, IDistanceLabel& texthint,
                             double distance, NumberRecognized on_set_number, char initial_op = 0,
                             bool for_angle = false);
    static bool ControllerWasOverClickZone(); // in the last frame

    // ── Bound in the template ──
    void ClickAdd() { ClickOp('+'); }
    void ClickSub() { ClickOp('-'); }
    void ClickMul() { ClickOp('*'); }
    void ClickDiv() { ClickOp('/'); }
    void ClickM() { AcceptNumber(1); }
    void ClickMm() { AcceptNumber(0.001); }
    void ClickFeet() { AcceptNumber(0.3048); }
    void ClickInches() { AcceptNumber(0.0254); }
    void ClickQuarterInches(int quarters); // 0 to 3; accepts by itself a moment later
    void InputFieldChanged(const std::string& text);

    void OnCreated() override;
    void OnStart() override;
    void OnFrame() override;

private:
    void SetNumericValue(double value);
    void ForceText(const std::string& text, bool selected);
    void ClickOp(char op);
    void UpdateColumns();
    void ChangeColNum(int colnum);
    void AcceptNumber(double unit);
    static engine::Task AcceptSoon(engine::Ref<DistanceKeypad> keypad);

    NumberRecognized on_set_number;
    Model::LengthFormat length_unit = Model::LengthFormat::Decimal;
    bool degrees = false;
    int current_colnum = 0; // 1 to 6
};
BOOST_DESCRIBE_STRUCT(DistanceKeypad, (engine::Component),
                      (inputField, operationColumn, typingColumn, typingColumnFeet,
                       typingColumnInches, typingColumnNoUnit, quartersRow, digitPanel,
                       digitPanelScaleWithQuartersRow, titleText, placeholderText))
