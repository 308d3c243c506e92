#include "engine/platform/Preferences.h"

#include <map>
#include <mutex>
#include <set>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include "engine/frame/Log.h"
#include "engine/platform/Files.h"
#include "engine/platform/Json.h"
#include "engine/scene/Object.h"

namespace engine {

namespace {

using Table = std::map<std::string, std::string, std::less<>>;

struct Stored {
    Table values;
    std::set<std::string, std::less<>> changed; // keys whose values the disk hasn't seen
    bool loaded = false;
};

Stored& TheStored()
{
    inner::RequireMainThread("Preferences");
    static Stored stored;
    return stored;
}

Path PreferencesFile()
{
    return DataFolder() / "preferences.json";
}

// Several programs may share one data folder. While one has its turn, the others wait for theirs.
class Turn {
public:
    Turn() : folder(open(DataFolder().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC))
    {
        // Where the file system knows no locks, all go on at once: most people start one program.
        while (folder >= 0 && flock(folder, LOCK_EX) != 0 && errno == EINTR) {
        }
    }
    ~Turn()
    {
        if (folder >= 0)
            close(folder);
    }
    Turn(const Turn&) = delete;

private:
    int folder;
};

// Beside the new file, under the first free name.
Path SetAside(const Path& damaged)
{
    for (int i = 1;; ++i) {
        Path aside = damaged;
        aside.replace_filename("preferences-damaged-" + std::to_string(i) + ".json");
        if (std::filesystem::exists(aside))
            continue;
        MoveNew(damaged, aside);
        return aside;
    }
}

// What a process that was killed while it saved has left behind. In one's turn: nobody saves then.
void RemoveHalfFiles(const Path& file)
{
    for (const auto& entry : ListFiles(file.parent_path()))
        if (entry.name.starts_with(file.filename().string() + ".new-")) {
            std::error_code ignored; // it does no harm
            std::filesystem::remove(file.parent_path() / entry.name, ignored);
        }
}

std::optional<Table> ReadStored() // none: there are none, or damaged ones, which are set aside
{
    auto file = PreferencesFile();
    if (!std::filesystem::exists(file))
        return {};
    std::string reason;
    try {
        Table values;
        auto bytes = ReadFile(file);
        auto json = ParseJson({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
        for (const auto& [key, value] : json.Object())
            values[key] = value.Text();
        return values;
    } catch (const std::exception& error) {
        reason = error.what();
    }
    Path old = file;
    Guarded([&] { old = SetAside(file); });
    Log::Warning("The preferences were damaged (" + reason +
                 ") and start afresh. The old ones are in " + old.string());
    return {};
}

Stored& Loaded()
{
    auto& stored = TheStored();
    if (!stored.loaded) {
        const Turn turn;
        RemoveHalfFiles(PreferencesFile());
        stored.values = ReadStored().value_or(Table());
        stored.loaded = true;
    }
    return stored;
}

struct SettingsTable {
    std::mutex lock; // guards the values
    Table values;
};

SettingsTable& TheSettings()
{
    static SettingsTable settings;
    return settings;
}

} // namespace

std::optional<std::string> Preferences::Get(std::string_view key)
{
    const auto& values = Loaded().values;
    auto found = values.find(key);
    if (found == values.end())
        return {};
    return found->second;
}

void Preferences::Set(std::string key, std::string value)
{
    auto& stored = Loaded();
    auto [place, added] = stored.values.try_emplace(std::move(key));
    if (added || place->second != value) {
        place->second = std::move(value);
        stored.changed.insert(place->first);
    }
}

void Preferences::Remove(std::string_view key)
{
    auto& stored = Loaded();
    if (auto found = stored.values.find(key); found != stored.values.end()) {
        stored.changed.insert(found->first);
        stored.values.erase(found);
    }
}

void Preferences::Save()
{
    auto& stored = TheStored();
    if (stored.changed.empty())
        return;
    const Turn turn;
    // What this program didn't change stays as another one has saved it.
    Table all = ReadStored().value_or(stored.values);
    for (const auto& key : stored.changed) {
        if (auto own = stored.values.find(key); own != stored.values.end())
            all[key] = own->second;
        else
            all.erase(key);
    }
    JsonWriter out;
    out.Begin('{');
    for (const auto& [key, value] : all) {
        out.Key(key);
        out.Text(value);
    }
    out.End('}');
    auto text = out.Take();
    SaveFile(PreferencesFile(), {reinterpret_cast<const uint8_t*>(text.data()), text.size()});
    stored.changed.clear();
}

void Preferences::Reload()
{
    TheStored() = {};
}

std::string Settings::Get(std::string_view key, std::string otherwise)
{
    auto& settings = TheSettings();
    std::lock_guard guard(settings.lock);
    auto found = settings.values.find(key);
    return found == settings.values.end() ? otherwise : found->second;
}

void Settings::Put(std::string key, std::string value)
{
    auto& settings = TheSettings();
    std::lock_guard guard(settings.lock);
    settings.values[std::move(key)] = std::move(value);
}

} // namespace engine
