#pragma once
// The keyboard that floats below a world-space dialog with an input field. A touch on a key shows
// its letter in the field, lifting the thumb confirms it, and a click makes a capital of it.
// Touching beside the keys shows the capitals of all. Nothing in the program opens one yet.

#include "engine/ui/Controls.h"
#include "vrui/Controller.h"
#include "vrui/KeyLayout.h"

class KeyboardClicker : public engine::Component, public KeyLayout {
public:
    enum class EKeyState {
        Preview = 0,
        Confirm = 1,
        Special_Backspace = 2,
        Special_Tab = 3,
        Special_Enter = 4,
        Special_Esc = 5
    };

    engine::Event<EKeyState, std::string> onKeyboardTyping;
    bool enableTabKey = true, enableEnterKey = true, enableEscKey = false;
    bool reactToTriggerToo = false;     // the trigger counts as touching, too
    float controllerPriority = 200;     // at distance zero
    GetChars layout = GetCharsFromKeys; // another one must be set before the start

    void ConfirmKey(); // what is previewed by any controller

    virtual void OnEnter(Controller& controller);
    virtual void OnControllersUpdate(const Controllers& controllers);
    virtual void OnLeave(Controller& controller);

    void OnStart() override;
    void OnFrame() override;
    void OnDisabled() override;

private:
    struct KeyInfo {
        engine::Ref<engine::Button> button;
        int scan_code = SCAN_UNKNOWN;
        std::string scan_code_extra; // sent with Tab and Enter
        std::string current_text;    // what the key types and shows now
        Texts texts;
        engine::Ref<engine::Graphic> image;
        engine::Ref<engine::Text> text;
        Timed::Time blink_end;

        void SetBlink(double white_fraction);
        bool Update(bool fallback); // true while something still changes
    };
    using Key = std::shared_ptr<KeyInfo>;
    struct Local { // a controller on the keyboard
        engine::Ref<Controller> ctrl;
        int touchpad_down = 0;      // 0 thumb off, 1 touching, 2 pressing
        Key altgr_touched;          // held by this controller
        Key just_touched;           // typed by this touch
        bool shift_outside = false; // this touch began away from every key
        bool dead_key_touchpad_not_released = false;
    };

    void PrepareKeys();
    Key PrepareKey(const engine::Ref<engine::Button>& button);
    bool TouchpadTouched(const Controller& controller) const;
    bool TouchpadPressed(const Controller& controller) const;
    Key FindKey(engine::Vector3 position, float dx, float dy);
    void UpdateLocal(Local& local);
    void UpdateAltGr();
    void KeyTouch(Local& local, const Key& key, bool shift);
    void KeyShiftingPress(Local& local, const Key& key);
    void KeyCombine(Local& local, const std::string& k, bool replacement);
    void SpecialKey(EKeyState state, const std::string& key);
    void ConfirmKeyLocal(Local& local);
    void SendKey(EKeyState state, const std::string& key);

    std::vector<Key> key_infos;
    std::vector<std::shared_ptr<Local>> locals; // in order of arrival
    int is_active = 0;                  // 1: a key may still change its look; 2: a controller came
    int keys_displayed = 0;             // 0 unshifted, 1 shifted, 2 AltGr
    std::string combine_keys_displayed; // the accent whose combinations the keys show
    Key shifting_single_key;
    DeadKeys dead_keys{layout};
    std::string dead_key_last;
    int dead_key_status = 0; // 1 a dead key was typed, 2 a combined character is previewed
    std::optional<std::string> unconfirmed_key;
    uint64_t unconfirmed_by = 0; // the controller that previewed it
};
BOOST_DESCRIBE_STRUCT(KeyboardClicker, (engine::Component),
                      (onKeyboardTyping, enableTabKey, enableEnterKey, enableEscKey,
                       reactToTriggerToo, controllerPriority))
