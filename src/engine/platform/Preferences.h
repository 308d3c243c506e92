#pragma once
// What the program remembers between runs, and the read-only settings it was started with.

#include <optional>
#include <string>
#include <string_view>

namespace engine {

struct Preferences { // text under keys, in memory until Save
    static std::optional<std::string>
    Get(std::string_view key); // a stored empty text is not a missing key
    static void Set(std::string key, std::string value);
    static void Remove(std::string_view key);
    static void Save();
};
struct Settings {
    static std::string Get(std::string_view key, std::string otherwise = {});
}; // hosts, endpoints, stand-ins; read-only

} // namespace engine
