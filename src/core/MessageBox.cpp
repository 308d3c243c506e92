/*
 * Keeps text values under keys in the preferences and decides when they reach the disk. An
 * immediate write sets the value and posts one save; a lazy write waits in the store's map while a
 * chain of posted actions counts it down, then becomes an immediate write. Pausing or quitting
 * flushes the map and saves at once. The counter of saves and the identity token of each waiting
 * entry let posted actions notice that they are out of date.
 */
#include "core/MessageBox.h"

#include "core/IdentityToken.h"
#include "core/OrderedMap.h"
#include "core/RunState.h"
#include "core/SceneLoader.h"
#include "engine/frame/Frame.h"
#include "engine/platform/Device.h"
#include "engine/platform/Preferences.h"

using namespace engine;

namespace {

constexpr int LAZY_ROUNDS = 20;

// A lazy write that the preferences haven't seen yet.
struct Delayed {
    int rounds_left;
    std::string value;
    IdentityToken check; // the posted action that counts this one down
};

struct Store {
    uint64_t latest_save_marker = 0;
    OrderedMap<std::string, Delayed> write_delay;
    bool quitting = false; // no posted action runs any more

    Store()
    {
        pause_token = Frame::on_pause.Add([this](bool paused) {
            if (paused)
                SaveAll();
        });
        quit_token = Frame::on_quit.Add([this] {
            quitting = true;
            SaveAll();
        });
    }
    ~Store()
    {
        Frame::on_pause.Remove(pause_token);
        Frame::on_quit.Remove(quit_token);
    }

    void SaveAll()
    {
        for (const auto& [key, delayed] : write_delay)
            Preferences::Set(key, delayed.value);
        write_delay.clear();
        ++latest_save_marker; // a posted save has nothing left to do
        Preferences::Save();
    }

private:
    Event<bool>::Token pause_token;
    Event<>::Token quit_token;
};
RunState<Store> store;

// One link in the chain that counts an entry down: it runs, lowers the count and posts itself
// again. Starting at 20, the calls see 20, 19 and so on, and the one that sees 0 writes.
void CheckDelayed(const std::string& key, IdentityToken check)
{
    auto found = store->write_delay.find(key);
    // An entry that was erased and made again under the same key has a new token, so the old chain
    // ends here and doesn't speed up the new countdown.
    if (found == store->write_delay.end() || found->second.check != check)
        return;
    if (found->second.rounds_left < 1) {
        // Copied because WriteRegistry erases the entry that holds it.
        const std::string value = found->second.value;
        MessageBox::WriteRegistry(key, value);
        return;
    }
    --found->second.rounds_left;
    SceneLoader::OneShotEvent([key, check] { CheckDelayed(key, check); });
}

} // namespace

std::optional<std::string> MessageBox::ReadRegistry(std::string_view key_name)
{
    return Preferences::Get(key_name);
}

std::string MessageBox::ReadRegistry(std::string_view key_name, std::string_view default_value)
{
    auto value = Preferences::Get(key_name);
    return value ? *value : std::string(default_value);
}

void MessageBox::WriteRegistry(const std::string& key_name, const std::string& value)
{
    Preferences::Set(key_name, value);
    // Otherwise the older waiting value would later overwrite this one.
    store->write_delay.erase(key_name);
    // Three writes that take markers 5, 6 and 7 post three actions, but just the last finds its
    // marker still current and saves.
    const uint64_t marker = ++store->latest_save_marker;
    SceneLoader::OneShotEvent([marker] {
        if (marker == store->latest_save_marker)
            Preferences::Save();
    });
}

void MessageBox::WriteRegistryLazy(const std::string& key_name, const std::string& value)
{
    if (store->quitting) {
        WriteRegistry(key_name, value);
        return;
    }
    auto [entry, made] = store->write_delay.emplace(key_name, Delayed{});
    entry->second.rounds_left = LAZY_ROUNDS;
    entry->second.value = value;
    // The chain already running for this entry goes on with the refreshed count; a second one
    // would halve the wait.
    if (!made)
        return;
    const auto check = entry->second.check = IdentityToken::New();
    SceneLoader::OneShotEvent([key_name, check] { CheckDelayed(key_name, check); });
}

std::optional<std::string> MessageBox::SaveImageToGallery(std::span<const uint8_t> picture,
                                                          const std::string& title,
                                                          const std::string& description)
{
    return AddToGallery(picture, title, description);
}
