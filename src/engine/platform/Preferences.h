#pragma once
// What the program remembers between runs, and the read-only settings it was started with.

#include <optional>
#include <string>
#include <string_view>

namespace engine {

struct Preferences { // main thread; text under keys, in memory until Save
    static std::optional<std::string>
    Get(std::string_view key); // a stored empty text is not a missing key
    static void Set(std::string key, std::string value);
    static void Remove(std::string_view key);
    static void Save();   // wholly, or it throws and the stored ones stay; the engine saves at quit
    static void Reload(); // forgets what wasn't saved: for tests, after UseFolders
};

struct Settings { // hosts, endpoints, stand-ins; any thread
    static std::string Get(std::string_view key, std::string otherwise = {});
    // Only while the program or a test starts: readers don't look twice.
    static void Put(std::string key, std::string value);
};

} // namespace engine
