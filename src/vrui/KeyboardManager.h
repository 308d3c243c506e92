#pragma once
// Types with the keys that stand inside a popup dialog: buttons known by their names. "S" and a
// scan code is a key of the layout, "K-" and a text types that text ("back", "back-eat-spaces" and
// "clear" edit), "SShift" and "SAltGr" are graphics that change what the others type.
//
// The dialog's canvas offers every press here before it raises pointer events, and so does the
// mouse. Without a headset the keyboard on the desk types here as well.

#include "engine/frame/Task.h"
#include "engine/ui/Controls.h"
#include "vrui/Controller.h"
#include "vrui/KeyLayout.h"

class GraphicWithClick;
class PopupDialogCanvas;

struct IPressedEnter { // a component's interface, on the input field's object or above it
    virtual ~IPressedEnter() = default;
    virtual void OnPressedEnter(engine::Ref<engine::InputField> field) = 0;
};

class KeyboardManager : public engine::Component, public KeyLayout {
public:
    enum class ShiftMode { No = 0, Shift = 1, AltGr = 2 };
    struct KeyInfo {
        std::string key_insert;             // what the key types now
        engine::Ref<engine::Graphic> image; // blinks
        engine::Ref<engine::Text> text;     // the label; none for keys that type their name
        int scan_code = 0;                  // 0: types its name
        std::optional<Texts> alt_texts;     // none for keys that type their name
        Timed::Time blink_end;              // zero: doesn't blink
    };
    GetChars layout = GetCharsFromKeys; // another one must be set before the start

    // True when the object belongs to a key, which has then been typed.
    bool SendKeyPressFrom(engine::Ref<engine::SceneObject> target);
    void SendKeyPressInto(engine::Ref<engine::InputField> input_field, KeyInfo& info);
    void SendKeyEnter(engine::Ref<engine::InputField> input_field);
    void TypeOnDesk(const engine::WindowInput& input);

    void SetShiftMode(ShiftMode shift_mode);
    void ShiftPointerDown(engine::Ref<GraphicWithClick> shift_key, ShiftMode shift_mode);
    void ShiftPointerExit(engine::Ref<GraphicWithClick> shift_key);

    void TypeDeadKey(const std::string& key);
    std::string MapDeadKey(const std::string& key) const;
    void ConsumedDeadKey();

    void OnStart() override;

private:
    void PrepareKey(engine::Ref<engine::Button> button);
    void PrepareAdvancedKey(engine::Ref<engine::Button> button, int scancode);
    void AdvancedKeysDone();
    static engine::Task HoldShiftKey(engine::Ref<KeyboardManager> manager,
                                     engine::Ref<GraphicWithClick> shift_key);
    engine::Ref<engine::InputField> Receiver() const;
    bool HasKey(int scan_code) const;
    void ShowLabel(KeyInfo& key);
    void Blink(uint64_t button);
    engine::Task CoUpdate(uint64_t button);

    std::map<uint64_t, KeyInfo> key_infos; // by button
    engine::Ref<GraphicWithClick> currently_held_shift_key;
    bool unshift_upon_release = false;
    std::optional<std::string> dead_key; // the accent that waits for a letter
    bool use_altgr = false;
    engine::Ref<engine::Button> key_altgr;
    std::optional<DeadKeys> dead_keys;
};
BOOST_DESCRIBE_STRUCT(KeyboardManager, (engine::Component), ())
