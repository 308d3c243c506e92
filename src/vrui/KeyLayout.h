#pragma once
// What keys type, by PC scan code (set 1). Shared by the keyboard that floats below a dialog and by
// the keys inside popup dialogs.

#include <array>
#include <map>
#include <string>
#include <string_view>

struct KeyLayout {
    static constexpr int SCAN_UNKNOWN = -1, SCAN_ESC = 1, SCAN_BACKSPACE = 14, SCAN_TAB = 15,
                         SCAN_ENTER = 28, SCAN_BACKSLASH = 43, SCAN_ALTGR = 56, SCAN_SPACE = 57,
                         SCAN_EXTRA = 86, // the extra key of international keyboards
        SCAN_CLEAR = 10001, SCAN_BACKSPACE_EAT_SPACES = 10014; // no keyboard has these two
    // Before the text of a key that puts an accent on the next one.
    static constexpr std::string_view DEAD_KEY = "[DEAD_KEY]";
    static constexpr double TOTAL_KEY_TIME = 0.3; // seconds that a key blinks

    // Empty: the key types nothing. The next key matters after a dead key only.
    static std::string GetCharsFromKeys(int scancode, bool shift, bool altGr,
                                        int next_scancode = SCAN_UNKNOWN, bool next_shift = false);
    using GetChars = std::string (*)(int, bool, bool, int, bool);

    using Texts = std::array<std::string, 3>; // unshifted, shifted, AltGr
    static bool IsSpecial(int scancode);      // types no text of the layout
    static Texts TextsOf(int scancode, const std::string& label, GetChars layout);
    static bool IsDead(const std::string& text) { return text.starts_with(DEAD_KEY); }
    static std::string WithoutMark(const std::string& text);
};

// Which letters an accent makes of others.
class DeadKeys {
public:
    explicit DeadKeys(KeyLayout::GetChars layout) : layout(layout) {}
    void Register(int scancode, const std::string& unshifted, const std::string& shifted);
    // After all keys are registered: for a dead key, its combinations with them.
    void AddDeadKeyCombination(const std::string& key_text, int scan_code, bool with_shift,
                               bool with_altgr);
    bool Knows(const std::string& accent) const { return combinations.contains(accent); }
    const std::string* Combined(const std::string& accent, const std::string& base) const;

private:
    KeyLayout::GetChars layout;
    std::map<int, std::array<std::string, 2>> all_regular_scancodes;        // unshifted, shifted
    std::map<std::string, std::map<std::string, std::string>> combinations; // accent, base, result
};
