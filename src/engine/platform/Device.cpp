/*
 * Gathers facts about the machine from /etc, /proc, /sys, uname and the environment, and stores
 * pictures with a text beside each. The facts are collected at the first request and kept for the
 * whole run. A file that can't be read counts as empty text, which lets several facts fall through
 * to another source or a default. The gallery claims a name by moving a finished picture onto it
 * without replacing anything, and tries the next number when the name is taken.
 */
#include "engine/platform/Device.h"

#include <cstdlib>
#include <fstream>

#include <ifaddrs.h>
#include <net/if.h>
#include <openssl/evp.h>
#include <sys/utsname.h>
#include <unistd.h>

#include "engine/frame/Log.h"
#include "engine/gpu/Texture.h"
#include "engine/platform/ByteReader.h"
#include "engine/platform/Files.h"
#include "engine/platform/Net.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/Text.h"

namespace engine {

namespace {

std::string FirstLine(const Path& file)
{
    std::ifstream in(file);
    std::string line;
    std::getline(in, line);
    return line;
}

// The value behind `key` and a separator, in a file with one fact a line.
std::string Fact(const Path& file, const std::string& key, char separator)
{
    std::ifstream in(file);
    for (std::string line; std::getline(in, line);)
        if (line.starts_with(key)) {
            // Without a separator, min picks the last letter and the value becomes empty, where
            // substr would otherwise start at 0 and return the whole line. The line holds at least
            // the key, so size() - 1 can't wrap.
            auto value = line.substr(std::min(line.find(separator), line.size() - 1) + 1);
            std::erase(value, '"');
            return value.substr(std::min(value.find_first_not_of(' '), value.size()));
        }
    return {};
}

// The machine's own number is nobody else's business, so only a digest leaves it.
std::string DeviceId()
{
    auto machine = FirstLine("/etc/machine-id");
    if (machine.empty())
        machine = FirstLine("/var/lib/dbus/machine-id");
    if (machine.empty())
        machine = FirstLine("/proc/sys/kernel/hostname");
    // The prefix sets the digest apart from a plain hash of the same number. Changing it gives
    // each device a new id.
    auto text = "quorvane " + machine;
    uint8_t digest[EVP_MAX_MD_SIZE];
    unsigned size = 0;
    EVP_Digest(text.data(), text.size(), digest, &size, EVP_sha256(), nullptr);
    std::string id;
    // Half of the 32 bytes of SHA-256 make 32 hex digits, the high four bits first: 0xA7 becomes
    // "a7".
    for (int i = 0; i < 16; ++i)
        for (int shift : {4, 0})
            id += "0123456789abcdef"[digest[i] >> shift & 15];
    return id;
}

std::string UsersLocale()
{
    auto locale = Settings::Get("locale");
    // The setting wins, then the variables in this order. One that is set but empty leaves
    // `locale` empty, so the next is asked.
    for (auto variable : {"LC_ALL", "LC_COLLATE", "LANG"})
        if (const char* value = std::getenv(variable); locale.empty() && value)
            locale = value;
    // "de_DE.UTF-8" is cut to "de_DE" here and becomes "de-DE" below.
    locale = locale.substr(0, locale.find_first_of(".@"));
    if (locale.empty() || locale == "C" || locale == "POSIX")
        return "en-US";
    std::ranges::replace(locale, '_', '-');
    return locale;
}

void ReadBattery(DeviceFacts& facts)
{
    facts.battery_state = "Unknown";
    std::error_code none; // a machine without power supplies lacks the folder
    for (auto& supply : std::filesystem::directory_iterator("/sys/class/power_supply", none)) {
        if (FirstLine(supply.path() / "type") != "Battery")
            continue;
        // "87" becomes 0.87. Without a readable number the battery keeps its -1.
        if (auto percent = ParseNumber(FirstLine(supply.path() / "capacity")))
            facts.battery = static_cast<float>(*percent / 100);
        auto state = FirstLine(supply.path() / "status");
        std::erase(state, ' ');
        if (!state.empty())
            facts.battery_state = state;
        // The first battery found speaks for the machine.
        return;
    }
}

DeviceFacts Collect()
{
    DeviceFacts facts;
    utsname system{};
    uname(&system);
    facts.system = Fact("/etc/os-release", "PRETTY_NAME", '=');
    if (facts.system.empty())
        facts.system = std::string(system.sysname) + " " + system.release;
    facts.model = FirstLine("/sys/class/dmi/id/product_name");
    facts.name = system.nodename;
#ifdef __ANDROID__
    facts.type = "Handheld";
#else
    facts.type = "Desktop";
#endif
    facts.id = DeviceId();
    facts.processor = Fact("/proc/cpuinfo", "model name", ':');
    if (facts.processor.empty())
        facts.processor = system.machine;
    facts.orientation = "LandscapeLeft";
    facts.locale = UsersLocale();
    facts.memory = int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE);
    // A setting in megabytes overrules the system: 2048 << 20 is 2147483648 bytes, which is why it
    // is widened to 64 bits before the shift.
    if (const auto megabytes = ParseInt(Settings::Get("memory")))
        facts.memory = int64_t{*megabytes} << 20;
    ReadBattery(facts);
    facts.online = !LocalAddresses().empty();
    return facts;
}

// Letters of any language and digits. What could change the path or trouble a file system goes.
std::string FileName(std::string_view title)
{
    std::string name;
    for (char letter : title.substr(0, 100)) {
        // Bytes from 0x80 on are parts of longer UTF-8 letters and stay. Dots and slashes turn
        // into '_', so "../a" becomes "___a" and can't leave the folder. The cast matters because
        // isalnum isn't defined for negative values.
        bool plain =
            std::isalnum(static_cast<uint8_t>(letter)) || static_cast<uint8_t>(letter) >= 0x80;
        name += plain || letter == '-' || letter == ' ' ? letter : '_';
    }
    return name.empty() ? "Picture" : ToUtf8(ToUtf16(name)); // the cut may have split a letter
}

} // namespace

std::optional<std::string> AddToGallery(std::span<const uint8_t> picture, std::string title,
                                        std::string description)
{
    if (!ImageSize(picture))
        throw BadRecord("what should go into the gallery is no picture");
    auto ending = picture[0] == 0xFF ? ".jpg" : ".png";
    auto text = title + "\n" + description + "\n";
    try {
        auto folder = DocumentsFolder() / "Gallery";
        std::filesystem::create_directories(folder);
        auto name = FileName(title);
        for (int i = 1;; ++i) {
            // A second "Cat" is stored as "Cat 2", a third as "Cat 3".
            auto stem = folder / (i == 1 ? name : name + " " + std::to_string(i));
            auto file = stem, facts = stem, fresh = stem;
            file += ending;
            facts += ".txt";
            fresh += ".part";
            // A .jpg and a .png of one title would share this text file, which MoveNew below
            // wouldn't notice, as it compares only the picture's full name.
            if (std::filesystem::exists(facts))
                continue;
            SaveFile(fresh, picture);
            try {
                MoveNew(fresh, file);
            } catch (const std::filesystem::filesystem_error& error) {
                std::filesystem::remove(fresh);
                // Somebody else has the name, so the next number gets its turn. Other errors go to
                // the outer catch, which logs them and returns none.
                if (error.code() != std::errc::file_exists)
                    throw;
                continue;
            }
            SaveFile(facts, {reinterpret_cast<const uint8_t*>(text.data()), text.size()});
            return file.string();
        }
    } catch (const std::filesystem::filesystem_error& error) {
        Log::Warning(std::string("The gallery refused a picture: ") + error.what());
        return {};
    }
}

const DeviceFacts& Facts()
{
    static const DeviceFacts facts = Collect();
    return facts;
}

} // namespace engine
