#include "cloud/MultiPlayer.h"

#include <set>

#include "cloud/DSoundNetwork.h"
#include "cloud/O_HeadSetAndController.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/platform/Numbers.h"
#include "model/Model.h"
#include "tools/framework/CustomizeController.h"

using namespace engine;

ENGINE_COMPONENT(MultiPlayer)

namespace {

// Packets leave that often, and catch up if the last one lies further back.
constexpr double UPDATE_STEP = 0.1, SHORTEST_PAUSE = 0.05; // seconds
// What tools draw may be large. Voices and edits share the others' lines with it, and who pauses
// for longer than POSITION_TIMEOUT goes out of their sight.
constexpr double BYTES_A_SECOND = 2e6, LONGEST_PAUSE = 2;
constexpr double POSITION_TIMEOUT = 5, FIRST_PACKET_TIMEOUT = 60; // seconds
constexpr double BELL_PAUSE = 0.42;                               // seconds
constexpr float BELL_VOLUME = 0.5f;

struct Bell {
    Timed::Time dont_play_again_before;
};
RunState<Bell> bell;

// My microphone, for the whole run: who was muted in one session stays so in the next.
enum class Muted { No, ByMe, ByOthers };
RunState<Muted> muted;

MultiPlayer::OptColor ColorOf(const MultiPlayer::Message& in)
{
    return in.color ? MultiPlayer::OptColor(QCommand::ColRGB(in.color)) : std::nullopt;
}

void TellPages()
{
    SceneLoader::OneShotEvent([] { MultiPlayer::PeopleChanged()(); });
}

} // namespace

Event<>& MultiPlayer::PeopleChanged()
{
    static RunState<Event<>> changed;
    return *changed;
}

// ── My switches ──

void MultiPlayer::OnStart()
{
    SwitchMicrophone();
}

void MultiPlayer::OnDestroyed()
{
    RemoveAllRemotePlayers();
}

bool MultiPlayer::IsSendingVoiceData()
{
    return *muted == Muted::No;
}

void MultiPlayer::SwitchMicrophone()
{
    const bool on = IsSendingVoiceData();
    if (voice && voice->sending() != on) {
        SceneLoader::OneShotEvent([people = Ref(this), on] {
            if (people)
                Instantiate(people->muteIndicators.at(on ? 0 : 1));
        });
        voice->sending() = on;
    }
    TellPages();
}

void MultiPlayer::SendVoiceData(bool on)
{
    *muted = on ? Muted::No : Muted::ByMe;
    SwitchMicrophone();
}

void MultiPlayer::MsgForceMute(int mute)
{
    const bool on = !(mute & 1);
    if (*muted != (on ? Muted::ByOthers : Muted::No))
        return;
    *muted = on ? Muted::No : Muted::ByOthers;
    SwitchMicrophone();
}

bool MultiPlayer::IsEditingDisabled()
{
    return SceneLoader::Get<Model>()->EditingDisabled();
}

void MultiPlayer::DisableEditing(bool on)
{
    SceneLoader::Get<Model>()->DisableEditing(on);
    TellPages();
}

// ── People ──

bool MultiPlayer::Accept(Ref<MultiPlayer> people, const Message& message)
{
    using Handle = void (*)(MultiPlayer&, const Message&);
    static const std::map<std::string_view, Handle> HANDLERS{
        {"connected",
         [](MultiPlayer& people, const Message& in) {
             people.MsgConnected(in.id, in.name, ColorOf(in), in.flags, in.param);
         }},
        {"rename_player",
         [](MultiPlayer& people, const Message& in) {
             people.MsgRenamePlayer(in.id, in.name, ColorOf(in), in.flags, in.param);
         }},
        {"disconnected",
         [](MultiPlayer& people, const Message& in) { people.MsgDisconnected(in.id, in.count); }},
        {"sound_server",
         [](MultiPlayer& people, const Message& in) { people.MsgSoundServer(in.names, in.flags); }},
        {"force_mute",
         [](MultiPlayer& people, const Message& in) { people.MsgForceMute(in.flags); }},
    };
    const auto found = HANDLERS.find(message.cmd);
    if (found == HANDLERS.end())
        return false;
    if (people)
        found->second(*people, message);
    return true;
}

void MultiPlayer::MsgConnected(int new_id, const std::string& player_name, OptColor opt_color,
                               int opt_flags, const std::optional<std::vector<double>>& opt_param)
{
    num_other_connected_players++;
    auto [place, is_new] = other_players.try_emplace(new_id);
    OtherPlayer& player = place->second;
    if (is_new) {
        player.timeout = Timed::time() + FIRST_PACKET_TIMEOUT;
        player.user_name = "#" + NumberText(new_id);
        selection_overlays_tag = IdentityToken::New(); // the newcomer shall see my selection
    }
    player.SetSettings(player_name, opt_color, opt_flags, opt_param);
    TellPages();
    if (auto server = std::exchange(pending_sound_keys, std::nullopt))
        StartVoice(*server);
}

void MultiPlayer::MsgRenamePlayer(int player_id, const std::string& player_name, OptColor opt_color,
                                  int opt_flags,
                                  const std::optional<std::vector<double>>& opt_param)
{
    if (auto player = other_players.find(player_id); player != other_players.end())
        player->second.SetSettings(player_name, opt_color, opt_flags, opt_param);
    TellPages();
}

void MultiPlayer::MsgDisconnected(int old_id, int remaining_count)
{
    num_other_connected_players = std::max(remaining_count, 1) - 1;
    if (auto player = other_players.find(old_id); player != other_players.end()) {
        player->second.DestroyModels(false);
        other_players.erase(player);
    }
    TellPages();
}

// Programs hear of who comes and goes at different moments. So each id has a place of its own, and
// only lower ones can have taken it.
std::optional<double> MultiPlayer::TurnAmongPlayers(int my_id) const
{
    constexpr int PLACES = 8;                             // a power of two
    constexpr double FROM_ONE_TO_THE_NEXT = 3.0 / PLACES; // across
    if (other_players.empty())
        return std::nullopt;
    int64_t me = my_id;
    if (my_id == 0) // all know the same sum of ids, less their own
        for (const auto& [id, player] : other_players)
            me -= id;

    std::set<int64_t> free;
    int round = 0; // the first eight people, the next ones between them
    auto take_place = [&](int64_t id) {
        if (free.empty()) {
            for (int place = 0; place < PLACES; ++place)
                free.insert(place);
            ++round;
        }
        auto place = free.lower_bound(id & (PLACES - 1));
        if (place == free.end())
            place = free.begin();
        const double turn = double(*place) * FROM_ONE_TO_THE_NEXT + (1 - 1.0 / round) / PLACES;
        free.erase(place);
        return std::fmod(turn, 1);
    };
    for (const auto& [id, player] : other_players)
        if (id < me)
            take_place(id);
    return take_place(me);
}

void MultiPlayer::OtherPlayer::DestroyModels(bool play_bell_again)
{
    if (play_bell_again)
        bell_sound_played = false;
    model_ghosts.reset();
    model_selection_ghosts.reset();
    avatar_shown = false;
}

void MultiPlayer::RemoveRemotePlayersIfTimeout(Timed::Time now)
{
    for (auto& [id, player] : other_players)
        if (player.timeout < now) {
            player.DestroyModels(true);
            player.timeout = Timed::Time::PositiveInfinity;
        }
}

void MultiPlayer::RemoveAllRemotePlayers()
{
    other_players.clear();
}

void MultiPlayer::PlayBell()
{
    const auto now = Timed::time();
    if (now < bell->dont_play_again_before)
        return;
    bell->dont_play_again_before = now + BELL_PAUSE;
    if (bellAudioSource)
        bellAudioSource->PlayOnce(bellAudioSource->clip, BELL_VOLUME);
}

// ── Voice ──

void MultiPlayer::MsgSoundServer(const std::vector<std::string>& sound_server, int flags)
{
    pending_sound_keys = sound_server;
    if (flags & 1)
        MsgForceMute(1);
}

void MultiPlayer::StartVoice(const std::vector<std::string>& server)
{
    constexpr int HIGHEST_PORT = 65535;
    auto port = [&](size_t index) {
        const int number = index < server.size() ? ParseInt(server[index]).value_or(0) : 0;
        return uint16_t(number > 0 && number <= HIGHEST_PORT ? number : 0);
    };
    const uint16_t tcp = port(1), udp = port(2);
    if (server.size() < 4 || tcp == 0 || udp == 0)
        return Log::Warning("a voice server without its address");
    if (!voice)
        return;
    voice->object->SetActive(true);
    StopTask(init_client_coro);
    init_client_coro =
        StartTask(voice, [](Ref<DSoundNetwork> network, ClientConnectionDetails details) -> Task {
            constexpr double PAUSE = 0.5;
            co_await Seconds(PAUSE);
            co_await NextFrame();
            while (!Microphone::Allowed())
                co_await Seconds(PAUSE);
            network->InitializeAsClient(details);
        }(voice, {server[0], tcp, udp, server[3]}));
}

// ── Pacing ──

std::optional<MultiPlayer::PositionUpdate> MultiPlayer::TryGetPositionUpdate(bool in_session)
{
    const auto now = Timed::time();
    RemoveRemotePlayersIfTimeout(now);
    if (const auto& name = MyUserName(); !name.empty())
        if (auto colors = Offered<CustomizeController>())
            colors->SetControllersColor(ColorForUserName(name), name);
    if (next_sending_position > now || (num_other_connected_players == 0 && !in_session))
        return std::nullopt;
    next_sending_position =
        Timed::Time::Min(next_sending_position + UPDATE_STEP, now + SHORTEST_PAUSE);
    PositionUpdate update;
    update.rawdata = GetPositionUpdate(in_session, update.required);
    const double sending = double(update.rawdata.size()) / BYTES_A_SECOND;
    next_sending_position =
        Timed::Time::Max(next_sending_position, now + std::min(sending, LONGEST_PAUSE));
    return update;
}
