#pragma once
// The people of one session: who they are, where they are and what their tools show; and what they
// know of me. Each session and each cloud model has one such object, which goes with it.
//
// Main thread.

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "cloud/BinaryBuilder.h"
#include "core/IdentityToken.h"
#include "core/Timed.h"
#include "engine/audio/Audio.h"
#include "engine/audio/Voice.h"
#include "engine/frame/Event.h"
#include "engine/frame/Task.h"
#include "tools/overlays/OverlayList.h"

class DSoundNetwork;
class O_HeadSetAndController;

class MultiPlayer : public engine::Component {
public:
    // ── What people know of each other ──
    enum Flags {
        FLAG_MUTE = 1,             // the microphone is off
        FLAG_KNOWN = 2,            // FLAG_MUTE means something
        FLAG_READONLY = 4,         // may not edit
        FLAG_READONLY_ALLOWED = 8, // can be kept from editing
    };
    static constexpr size_t PARAM_MODEL_ID = 0; // the body's shape
    struct PlayerSettings {
        std::string user_name;
        engine::Color avatar_color{0, 0, 0, 1};
        int flags = 0;
        std::vector<double> param;

        double GetParam(size_t index) const { return index < param.size() ? param[index] : 0; }
        void SetParam(size_t index, double value);
        // An empty name, flags 0 and what is missing leave the old ones. Without a colour it is
        // that of the name.
        void SetSettings(const std::string& opt_user_name, std::optional<engine::Color> opt_color,
                         int opt_flags, const std::optional<std::vector<double>>& opt_param);
        uint32_t PackedColor() const; // red | green << 8 | blue << 16; black counts as none
        bool SameSettings(const PlayerSettings& other) const;
        bool SameParams(const PlayerSettings& other) const; // a missing one is 0
    };
    static engine::Color ColorForUserName(const std::string& user_name); // the same everywhere

    // ── Me ──
    static PlayerSettings& MySettings(); // the next packet carries what was changed
    static const std::string& MyUserName() { return MySettings().user_name; }
    static void TakeNewUserName(); // that of CloudIdentity, which has changed
    static PlayerSettings BuildDefaultPlayerSettings();
    static bool IsSendingVoiceData(); // does my microphone count?
    void SendVoiceData(bool on);      // as the person wants it
    static bool IsEditingDisabled();
    static void DisableEditing(bool on);

    // ── The others ──
    struct OtherPlayer : PlayerSettings {
        std::unique_ptr<OverlayList> model_ghosts, model_selection_ghosts; // none: not seen
        Timed::Time timeout; // when the ghosts go, unless a packet comes
        bool bell_sound_played = false;
        bool avatar_shown = false;

        bool IsAvatarShown() const { return avatar_shown; }
        void DestroyModels(bool play_bell_again);
    };
    const std::map<int, OtherPlayer>& EnumOtherPlayers() const { return other_players; } // by id
    int num_other_connected_players = 0;
    // As IRally has it. Where my id isn't known, 0, two people may have the same.
    std::optional<double> TurnAmongPlayers(int my_id) const;
    void RemoveAllRemotePlayers();
    // Somebody came, went or changed, or I have: for pages that list people.
    static engine::Event<>& PeopleChanged();

    // ── What the session says ──
    struct Message { // both kinds of session name these things differently
        std::string cmd;
        int id = 0;
        std::string name;
        uint32_t color = 0; // 0: none
        int flags = 0, count = 0;
        std::vector<std::string> names;
        std::optional<std::vector<double>> param;
    };
    // False: it isn't about people. Without any, it is ignored.
    static bool Accept(engine::Ref<MultiPlayer> people, const Message& message);
    // Without a colour it is that of the name.
    using OptColor = std::optional<engine::Color>;
    void MsgConnected(int new_id, const std::string& player_name, OptColor opt_color, int opt_flags,
                      const std::optional<std::vector<double>>& opt_param);
    void MsgRenamePlayer(int player_id, const std::string& player_name, OptColor opt_color,
                         int opt_flags, const std::optional<std::vector<double>>& opt_param);
    void MsgDisconnected(int old_id, int remaining_count); // the count includes me
    void MsgForceMute(int mute);                           // 0 undoes only what others did
    void MsgForceReadOnly(int ro) { DisableEditing(ro & 1); }
    // Host, TCP port, UDP port and room: held until the next person joins.
    void MsgSoundServer(const std::vector<std::string>& sound_server, int flags);

    // ── Position packets ──
    struct PositionUpdate {
        RawBytes rawdata;
        bool required = false; // carries a new selection: no later packet may replace it
    };
    // Asked in each frame; none: it isn't time yet. In a session packets also carry what the tools
    // draw, and leave while nobody else is there.
    std::optional<PositionUpdate> TryGetPositionUpdate(bool in_session);
    // Another person's, with that person's id in front.
    void CloudPlayerPosition(const RawBytes& rawdata, bool unserialize_tools);

    // ── Set in the template ──
    // By slot: headset, one-piece controller, left and right controller, teleport beam, left hand,
    // right hand.
    std::vector<engine::Ref<O_HeadSetAndController>> ghostPrefabs;
    engine::Ref<engine::AudioSource> bellAudioSource;
    std::vector<engine::Ref<engine::SceneObject>> muteIndicators; // speaking, muted
    engine::Ref<DSoundNetwork> voice;
    // Tools that no icon leads to: what they draw must be known here, too.
    std::vector<engine::Ref<engine::SceneObject>> moreTools;

    void OnStart() override;
    void OnDestroyed() override;

private:
    RawBytes GetPositionUpdate(bool serialize_tools, bool& required_packet);
    void WriteMe(BinaryBuilder& out) const;
    void ReadPlayers(BinaryUnbuilder& in, size_t end, int sender, OtherPlayer& player, float k);
    void ReadTools(BinaryUnbuilder& in, int sender, OtherPlayer& player, float k);
    engine::Ref<O_HeadSetAndController> GetGhostPrefab(int object_id) const; // or none
    void RemoveRemotePlayersIfTimeout(Timed::Time now);
    void PlayBell();
    void StartVoice(const std::vector<std::string>& server);
    void SwitchMicrophone(); // on or off, as it should be, and shows it

    std::map<int, OtherPlayer> other_players;
    Timed::Time next_sending_position;
    std::optional<std::vector<std::string>> pending_sound_keys;
    IdentityToken selection_overlays_tag; // of the selection that the others know
    engine::TaskHandle init_client_coro;
};
BOOST_DESCRIBE_STRUCT(MultiPlayer, (engine::Component),
                      (ghostPrefabs, bellAudioSource, muteIndicators, voice, moreTools))
