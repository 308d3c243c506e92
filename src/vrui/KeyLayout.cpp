#include "vrui/KeyLayout.h"

namespace {

struct Row {
    int first;
    std::string_view unshifted, shifted;
};
constexpr Row ROWS[] = {{2, "1234567890-=", "!@#$%^&*()_+"},
                        {16, "qwertyuiop[]", "QWERTYUIOP{}"},
                        {30, "asdfghjkl;'`", "ASDFGHJKL:\"~"},
                        {43, "\\zxcvbnm,./", "|ZXCVBNM<>?"},
                        {57, " ", ""},
                        {86, "\\", "|"}};

} // namespace

std::string KeyLayout::GetCharsFromKeys(int scancode, bool shift, bool altGr, int, bool)
{
    if (altGr)
        return {};
    for (const Row& row : ROWS) {
        const std::string_view letters = shift ? row.shifted : row.unshifted;
        const int at = scancode - row.first;
        if (at >= 0 && at < int(letters.size()))
            return std::string(1, letters[size_t(at)]);
    }
    return {};
}

bool KeyLayout::IsSpecial(int scancode)
{
    for (int special : {SCAN_ESC, SCAN_BACKSPACE, SCAN_TAB, SCAN_ENTER, SCAN_ALTGR, SCAN_CLEAR,
                        SCAN_BACKSPACE_EAT_SPACES})
        if (scancode == special)
            return true;
    return false;
}

KeyLayout::Texts KeyLayout::TextsOf(int scancode, const std::string& label, GetChars layout)
{
    if (scancode == SCAN_SPACE)
        return {" ", " ", " "};
    if (IsSpecial(scancode))
        return {label, label, scancode == SCAN_ENTER ? "" : label};
    auto texts = [&](int code) {
        return Texts{layout(code, false, false, SCAN_UNKNOWN, false),
                     layout(code, true, false, SCAN_UNKNOWN, false),
                     layout(code, false, true, SCAN_UNKNOWN, false)};
    };
    Texts own = texts(scancode);
    if (scancode == SCAN_EXTRA && own == texts(SCAN_BACKSLASH))
        own[0].clear(); // it would repeat the backslash key
    return own;
}

std::string KeyLayout::WithoutMark(const std::string& text)
{
    return IsDead(text) ? text.substr(DEAD_KEY.size()) : text;
}

void DeadKeys::Register(int scancode, const std::string& unshifted, const std::string& shifted)
{
    all_regular_scancodes[scancode] = {unshifted, shifted};
}

void DeadKeys::AddDeadKeyCombination(const std::string& key_text, int scan_code, bool with_shift,
                                     bool with_altgr)
{
    if (!KeyLayout::IsDead(key_text))
        return;
    const std::string accent = KeyLayout::WithoutMark(key_text);
    auto& results = combinations[accent];
    results.clear();
    for (auto& [next, texts] : all_regular_scancodes)
        for (bool shifted : {true, false}) {
            const std::string& base = texts[shifted];
            if (KeyLayout::IsDead(base))
                continue;
            std::string combined = layout(scan_code, with_shift, with_altgr, next, shifted);
            if (combined != accent + base)
                results[base] = std::move(combined);
        }
}

const std::string* DeadKeys::Combined(const std::string& accent, const std::string& base) const
{
    auto results = combinations.find(accent);
    if (results == combinations.end())
        return nullptr;
    auto found = results->second.find(base);
    return found == results->second.end() ? nullptr : &found->second;
}
