// What people of a session know of each other, and how it is remembered.

#include "cloud/AvatarPreference.h"
#include "cloud/CloudIdentity.h"
#include "core/CheckFinite.h"
#include "core/MessageBox.h"
#include "core/RunState.h"
#include "core/Trimmed.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Text.h"
#include "wire/KApplyGeometry.h"

using namespace engine;

namespace {

// Read, written and cleared under this one key; with another name, figures already stored would no
// longer be found.
constexpr const char* AVATAR = "unity_avatar";

// Empty until MySettings first fills it; TakeNewUserName replaces it as a whole.
RunState<std::optional<MultiPlayer::PlayerSettings>> _my_settings;

// Each channel is 1 for a third of the wheel around its own hue, with ramps on both sides. Hue 0
// at saturation 0.5 gives red the full value and green and blue half of it.
Color FromHue(float hue, float saturation, float value)
{
    auto channel = [&](float shift) { // of the colour wheel: red at 0, green and blue a third on
        const float at = std::fmod(hue + shift, 1.0f) * 6;
        const float part = std::clamp(std::abs(at - 3) - 1, 0.0f, 1.0f);
        return value * (1 - saturation + saturation * part);
    };
    return {channel(0), channel(2.0f / 3), channel(1.0f / 3), 1};
}

} // namespace

// ── Settings ──

void MultiPlayer::PlayerSettings::SetParam(size_t index, double value)
{
    // Grows only when needed, with zeros in the gap: index 3 in an empty list makes four entries.
    if (param.size() <= index)
        param.resize(index + 1);
    param[index] = value;
}

void MultiPlayer::PlayerSettings::SetSettings(const std::string& opt_user_name, OptColor opt_color,
                                              int opt_flags,
                                              const std::optional<std::vector<double>>& opt_param)
{
    // An empty name, flags of 0 and missing parameters leave the old ones, so flags can't be
    // cleared here. The colour is different: when none is given it is worked out anew from the
    // name, which is why the name comes first.
    if (!opt_user_name.empty())
        user_name = opt_user_name;
    avatar_color = opt_color           ? *opt_color
                   : user_name.empty() ? Color()
                                       : ColorForUserName(user_name);
    if (opt_flags != 0)
        flags = opt_flags;
    if (opt_param)
        param = *opt_param;
}

uint32_t MultiPlayer::PlayerSettings::PackedColor() const
{
    return KApplyGeometry::ColRGB(avatar_color);
}

bool MultiPlayer::PlayerSettings::SameParams(const PlayerSettings& other) const
{
    // Runs to the end of the longer list, so GetParam is also asked for entries past the end of
    // the shorter one.
    for (size_t i = 0; i < std::max(param.size(), other.param.size()); ++i)
        if (GetParam(i) != other.GetParam(i))
            return false;
    return true;
}

bool MultiPlayer::PlayerSettings::SameSettings(const PlayerSettings& other) const
{
    const Color &a = avatar_color, &b = other.avatar_color;
    // Compares the squared distance, so rounding of about 0.00001 passes, while 0.0001 in one
    // channel counts as a change.
    const Vector4 change(a.r - b.r, a.g - b.g, a.b - b.b, a.a - b.a);
    return user_name == other.user_name && glm::dot(change, change) < 9.9999994e-11f &&
           flags == other.flags && SameParams(other);
}

// The same on every device: two sums, taken in turn over the letters.
Color MultiPlayer::ColorForUserName(const std::string& user_name)
{
    // The odd letters go into the first sum and the even ones into the second, as UTF-16 units;
    // overflow wraps. For "A" the first becomes 5381 * 33 ^ 65 = 177636 and the second stays 5381.
    uint32_t sums[2]{5381, 5381};
    size_t next = 0;
    for (const char16_t letter : ToUtf16(user_name)) {
        if (letter == 0)
            break;
        uint32_t& sum = sums[next++ % 2];
        sum = (sum * 33) ^ letter;
    }
    const auto hash = int32_t(sums[0] + sums[1] * 1566083941u);
    // Made a double before abs, as the lowest int has no positive counterpart. A hash of 100000
    // gives 1.23 turns, thus hue 0.23.
    const double turns = std::abs(double(hash) * 1.23e-5);
    return FromHue(float(turns - std::floor(turns)), 0.5f, 0.6901961f);
}

// ── Mine ──

MultiPlayer::PlayerSettings& MultiPlayer::MySettings()
{
    // The stored figure wins over the default. The flags are worked out anew at each call, so a
    // caller sees the present mute and view-only state, and flags it sets itself last only until
    // the next call.
    auto& mine = *_my_settings;
    if (!mine)
        mine = AvatarPreference::TryLoadFromRegistry();
    if (!mine)
        mine = BuildDefaultPlayerSettings();
    mine->flags = FLAG_KNOWN | (IsSendingVoiceData() ? 0 : FLAG_MUTE) | FLAG_READONLY_ALLOWED |
                  (IsEditingDisabled() ? FLAG_READONLY : 0);
    return *mine;
}

void MultiPlayer::TakeNewUserName()
{
    // Supplies the new name, and the whole figure if none is stored; that one isn't written to the
    // store.
    PlayerSettings mine = BuildDefaultPlayerSettings();
    if (auto figure = AvatarPreference::TryLoadFromRegistry()) { // keeps its colour and shape
        figure->user_name = mine.user_name;
        AvatarPreference::Store(*figure);
        mine = std::move(*figure);
    }
    *_my_settings = std::move(mine);
}

MultiPlayer::PlayerSettings MultiPlayer::BuildDefaultPlayerSettings()
{
    std::string name = CloudIdentity::UserName();
    if (name.empty()) {
        const std::string id = CloudIdentity::ShortId();
        name = id.empty() ? "Headset" : "Headset #" + id;
    }
    PlayerSettings settings;
    // No colour is passed, so it follows from the name just chosen.
    settings.SetSettings(name, {}, 0, std::vector<double>());
    return settings;
}

// ── Remembered ──

std::optional<MultiPlayer::PlayerSettings> AvatarPreference::Read(std::string_view stored)
{
    // The first colon ends the numbers, so a name may hold colons itself. "0.5 0.25 1 2:Ann" gives
    // the colour (0.5, 0.25, 1), one parameter 2 and the name Ann.
    const size_t colon = stored.find(':');
    if (colon == stored.npos || Trimmed(stored.substr(colon + 1)).empty())
        return std::nullopt;
    std::vector<double> numbers;
    for (const std::string_view part : Split(stored.substr(0, colon), " ")) {
        const auto number = ParseNumber(part);
        // One bad number rejects the whole text, so no half-read figure comes out.
        if (!number || !CheckFinite::IsFinite(*number))
            return std::nullopt;
        numbers.push_back(*number);
    }
    if (numbers.size() < 3)
        return std::nullopt;
    MultiPlayer::PlayerSettings settings;
    settings.SetSettings(std::string(stored.substr(colon + 1)),
                         Color{float(numbers[0]), float(numbers[1]), float(numbers[2]), 1}, 0,
                         std::vector<double>(numbers.begin() + 3, numbers.end()));
    return settings;
}

std::optional<MultiPlayer::PlayerSettings> AvatarPreference::TryLoadFromRegistry()
{
    return Read(MessageBox::ReadRegistry(AVATAR, ""));
}

void AvatarPreference::Store(const MultiPlayer::PlayerSettings& settings)
{
    constexpr int DECIMALS = 4;
    std::string text;
    for (const float channel :
         {settings.avatar_color.r, settings.avatar_color.g, settings.avatar_color.b})
        text += NumberText(double(channel), DECIMALS) + " ";
    for (const double one : settings.param)
        text += NumberText(one, DECIMALS) + " ";
    // Replaces the space after the last number, as Read expects; the three channels ensure there
    // is one.
    text.back() = ':';
    MessageBox::WriteRegistryLazy(AVATAR, text + settings.user_name);
}

void AvatarPreference::Forget()
{
    // Clears only the stored text; settings already held in _my_settings stay in use.
    MessageBox::WriteRegistryLazy(AVATAR, "");
}
