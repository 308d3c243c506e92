// How a person's place travels: headset, controllers and beam, each relative to the model; in a
// session also what the tools draw, and the selection whenever it has changed.
//
// From the session comes the sender's number, then what was sent:
//
//     int     only in a session: bytes of the entries below; bit 31: a selection follows
//     float   the model's scale
//     entries: float kind (object + 256 × extra words), 3 floats place, 3 floats angles, the words
//     overlays, each with its number; after -0.5 those of the selection

#include <array>
#include <cmath>

#include "cloud/DSoundNetwork.h"
#include "cloud/MultiPlayer.h"
#include "cloud/O_Hand.h"
#include "cloud/O_HeadSetAndController.h"
#include "cloud/SerializeVRTools.h"
#include "core/CheckFinite.h"
#include "core/SceneLoader.h"
#include "engine/platform/Numbers.h"
#include "model/Model.h"
#include "navigation/Teleporter.h"
#include "tools/framework/ToolSelectionUI.h"
#include "tools/snapping/SnappingTool.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {

enum ObjectId {
    OID_HEADSET = 0,
    OID_CTRL_VIVE = 1, // in one piece
    OID_CTRL_OCULUS_LEFT = 2,
    OID_CTRL_OCULUS_RIGHT = 3,
    OID_TELEPORT_BEAM = 4,
    OID_HAND_LEFT = 37,
    OID_HAND_RIGHT = 38,
};
constexpr int EXTRA_WORD = 256;
constexpr int BEAM_WORDS = 6, BEAM_WORDS_WITH_FLOOR = 9;
constexpr float SELECTION_FOLLOWS = -0.5f;
constexpr uint32_t HAS_SELECTION = 0x80000000;
constexpr double POSITION_TIMEOUT = 5, BEAM_TIMEOUT = 0.4; // seconds

struct Packet {
    BinaryBuilder builder; // its memory serves every packet
};
RunState<Packet> packet;

// ── Overlays in a packet ──

uint32_t PackedColor(Color color) // alpha, red, green, blue from the highest byte down
{
    auto channel = [](float x) {
        return uint32_t(ToInt(RoundEven(double(std::clamp(x, 0.0f, 1.0f)) * 255)));
    };
    return channel(color.a) << 24 | channel(color.r) << 16 | channel(color.g) << 8 |
           channel(color.b);
}
Color UnpackedColor(uint32_t word)
{
    auto channel = [word](int shift) { return float(word >> shift & 255) / 255; };
    return {channel(16), channel(8), channel(0), channel(24)};
}
constexpr uint32_t NO_MATERIAL = 0x00FFFFFF, SILHOUETTE = 0x01000000, RGB = 0x00FFFFFF;

class MPSerialization : public ISerialization {
public:
    explicit MPSerialization(BinaryBuilder& out) : out(out) {}
    void Add(float x) override { out.AddFloat(x); }
    void Add(Vector3 v) override { out.AddVector3(v); }
    void Add(Quaternion q) override { out.AddLowPrecisionQuaternion(q); }
    void Add(Color col) override { out.AddUInt(PackedColor(col)); }
    void AddUShort(uint16_t x) override { out.AddUShort(x); }
    void AddSByte(int8_t x) override { out.AddByte(uint8_t(x)); }
    void AddPlainOrSilhouetteMat(Ref<Material> mat) override
    {
        if (!mat)
            return out.AddUInt(NO_MATERIAL);
        if (mat->shader == SelectionAssets::Current().looks.silhouetteShader) {
            const auto outline = mat->Get<Color>("g_vOutlineColor").value_or(Color());
            return out.AddUInt(SILHOUETTE | (PackedColor(outline) & RGB));
        }
        const uint32_t word = PackedColor(OverlayDrawing::GetMaterialColor(mat));
        out.AddUInt(word >> 24 > 1 ? word : 0); // nearly invisible ones are quite so
    }

private:
    BinaryBuilder& out;
};

class MPDeserialization : public IDeserialization {
public:
    explicit MPDeserialization(BinaryUnbuilder& in) : in(in) {}
    float NextFloat() override
    {
        const float next = in.NextFloat();
        if (!std::isfinite(next))
            throw BadRecord("an overlay with a number that is none");
        return next;
    }
    int NextInt() override { return CheckedInt(double(NextFloat())); }
    uint16_t NextUShort() override { return in.NextUShort(); }
    int8_t NextSByte() override { return int8_t(in.NextByte()); }
    Vector3 NextVector3() override
    {
        const float x = NextFloat(), y = NextFloat(), z = NextFloat();
        return {x, y, z};
    }
    Quaternion NextQuaternion() override { return in.NextLowPrecisionQuaternion(); }
    Color NextColor() override { return UnpackedColor(in.NextUInt()); }
    Ref<Material> NextPlainOrSilhouetteMat() override
    {
        const uint32_t word = in.NextUInt();
        Color color = UnpackedColor(word);
        if (word >> 24 == 1) {
            color.a = 1;
            return SelectionAssets::GetSilhouetteMaterial(color);
        }
        if (word >> 24 == 0 && (word >> 16 & 255) == 255)
            return {};
        return SelectionAssets::GetMaterial(color);
    }
    int CheckVectors(int count) const override
    {
        if (count < 0 || size_t(count) > in.Left() / sizeof(Vector3))
            throw BadRecord("an overlay with fewer values than it announces");
        return count;
    }

private:
    BinaryUnbuilder& in;
};

// ── Entries ──

void AddEntry(BinaryBuilder& out, int kind, const Transform& root, Vector3 position,
              Quaternion rotation)
{
    out.AddFloat(float(kind));
    out.AddVector3(root.PointToLocal(position));
    out.AddVector3(EulerDegrees(glm::conjugate(root.LocalRotation()) * rotation));
}

void AddBody(BinaryBuilder& out, int id, const Transform& root, const Transform& part,
             float brightness)
{
    const bool lit = brightness > 0;
    AddEntry(out, id + (lit ? EXTRA_WORD : 0), root, part.Position(), part.Rotation());
    if (lit)
        out.AddFloat(brightness);
}

void AddController(BinaryBuilder& out, const Transform& root, const Controller& hand)
{
    if (!hand.isTrackingWithSomeConfidence())
        return;
    const auto model = hand.controllerModel();
    const bool one_piece = model == ControllerModel::HTCVive || model == ControllerModel::VRInk ||
                           model == ControllerModel::Knuckles;
    const int id = one_piece           ? OID_CTRL_VIVE
                   : hand.index() == 0 ? OID_CTRL_OCULUS_LEFT
                                       : OID_CTRL_OCULUS_RIGHT;
    const float pressed = hand.triggerPressed() ? 0.6f : hand.touchpadPressed() ? 0.5f : 0;
    AddBody(out, id, root, *hand.transform, pressed + (hand.gripPressed() ? 0.3f : 0));
}

void AddBeam(BinaryBuilder& out, const Transform& root, const TeleportArc& arc)
{
    const int words = arc.floor_point ? BEAM_WORDS_WITH_FLOOR : BEAM_WORDS;
    AddEntry(out, OID_TELEPORT_BEAM + EXTRA_WORD * words, root, arc.startPos,
             Quaternion(1, 0, 0, 0));
    out.AddVector3(root.VectorToLocal(arc.projectileVelocity));
    out.AddFloat(arc.arcHitTime);
    out.AddFloat(arc.final_beam_thickness);
    out.AddFloat(root.VectorToLocal(arc.current_half_gravity).y);
    if (arc.floor_point)
        out.AddVector3(root.PointToLocal(*arc.floor_point));
}

struct Entry {
    int kind = 0;
    Vector3 position{0}, angles{0};

    int Id() const { return kind & (EXTRA_WORD - 1); }
    int Words() const { return kind / EXTRA_WORD; }
};

// False: nobody can stand there.
bool ReadEntry(BinaryUnbuilder& in, size_t end, Entry& entry)
{
    const float kind = in.NextFloat();
    entry.position = in.NextVector3();
    entry.angles = in.NextVector3();
    if (!(kind >= 0) || !CheckFinite::IsFinite(entry.position) ||
        !CheckFinite::IsFinite(entry.angles))
        return false;
    entry.kind = ToInt(double(kind));
    return in.Position() + uint64_t(entry.Words()) * sizeof(float) <= end;
}

bool ShowBeam(BinaryUnbuilder& in, const Entry& entry, O_HeadSetAndController& ghost, Color color,
              float k)
{
    ghost.UpdateFromCloud(Vector3(0), Quaternion(1, 0, 0, 0), Vector3(1));
    if (entry.Words() < BEAM_WORDS || !ghost.teleportArc)
        return true;
    const Vector3 velocity = in.NextVector3();
    const float hit_time = in.NextFloat(), thickness = in.NextFloat(), gravity = in.NextFloat();
    std::optional<Vector3> floor;
    if (entry.Words() >= BEAM_WORDS_WITH_FLOOR)
        floor = in.NextVector3();
    if (!CheckFinite::IsFinite(velocity) || !CheckFinite::IsFinite(hit_time) ||
        !CheckFinite::IsFinite(thickness) || !CheckFinite::IsFinite(gravity) ||
        (floor && !CheckFinite::IsFinite(*floor)))
        return false;
    const Transform& root = *SceneLoader::Get<Model>()->transform;
    TeleportArc& arc = *ghost.teleportArc;
    arc.time_out = Timed::time() + BEAM_TIMEOUT;
    arc.movement = root.WorldToLocal();
    arc.startPos = root.PointToWorld(entry.position);
    arc.projectileVelocity = root.VectorToWorld(velocity);
    arc.arcHitTime = hit_time;
    arc.initial_beam_thickness = k * root.LocalScale().y;
    arc.final_beam_thickness = thickness * arc.initial_beam_thickness;
    arc.current_half_gravity = root.VectorToWorld({0, gravity, 0});
    arc.floor_point = floor ? std::optional(root.PointToWorld(*floor)) : std::nullopt;
    constexpr float DARKER = 0.35f;
    arc.SetColor({color.r * DARKER, color.g * DARKER, color.b * DARKER, color.a * DARKER});
    return true;
}

} // namespace

// ── Mine ──

void MultiPlayer::WriteMe(BinaryBuilder& out) const
{
    const Transform& root = *SceneLoader::Get<Model>()->transform;
    out.AddFloat(root.LocalScale().y);
    AddBody(out, OID_HEADSET, root, *Pelmora::GetHeadTransform(),
            DSoundNetwork::GetEmittedSoundAmplitude());
    for (auto& hand : Pelmora::GetControllers())
        if (hand)
            AddController(out, root, *hand);
    if (auto arc = SceneLoader::Get<Teleporter>()->TryCurrentArcIfActive())
        AddBeam(out, root, *arc);
}

RawBytes MultiPlayer::GetPositionUpdate(bool serialize_tools, bool& required_packet)
{
    BinaryBuilder& out = packet->builder;
    out.Clear();
    required_packet = false;
    if (!serialize_tools) {
        WriteMe(out);
        return out.GetBuffer();
    }
    out.AddInt(0); // its length, once it is known
    WriteMe(out);
    uint32_t header = uint32_t(out.Position() - sizeof(int32_t));
    if (num_other_connected_players > 0) {
        MPSerialization tools(out);
        ToolBase::SerializeOverlays(tools);
        SceneLoader::Get<ToolSelectionUI>()->SerializeOverlays(tools);
        const auto selection = SnappingTool::selection_overlays_tag();
        if (selection_overlays_tag != selection) {
            selection_overlays_tag = selection;
            out.AddFloat(SELECTION_FOLLOWS);
            SnappingTool::SerializeSelectionOverlays(tools);
            required_packet = true;
            header |= HAS_SELECTION;
        }
    }
    out.OverwriteInt(0, int32_t(header));
    return out.GetBuffer();
}

// ── Others' ──

Ref<O_HeadSetAndController> MultiPlayer::GetGhostPrefab(int object_id) const
{
    constexpr size_t LEFT_HAND_SLOT = 5, RIGHT_HAND_SLOT = 6, NONE = ~size_t(0);
    const size_t slot = object_id == OID_HAND_LEFT      ? LEFT_HAND_SLOT
                        : object_id == OID_HAND_RIGHT   ? RIGHT_HAND_SLOT
                        : object_id > OID_TELEPORT_BEAM ? NONE
                                                        : size_t(object_id);
    return slot < ghostPrefabs.size() ? ghostPrefabs[slot] : nullptr;
}

void MultiPlayer::CloudPlayerPosition(const RawBytes& rawdata, bool unserialize_tools)
{
    BinaryUnbuilder in({rawdata.begin(), rawdata.end()});
    try {
        const int sender = in.NextInt();
        const auto found = other_players.find(sender);
        if (found == other_players.end())
            return Log::Warning("Player " + NumberText(sender) + " is not connected");
        OtherPlayer& player = found->second;
        player.timeout = Timed::time() + POSITION_TIMEOUT;
        size_t end = rawdata.size();
        if (unserialize_tools) {
            const uint64_t length = in.NextUInt() & ~HAS_SELECTION;
            if (in.Position() + length > rawdata.size())
                return Log::Warning("CloudPlayerPosition: invalid header");
            end = in.Position() + size_t(length);
        }
        const float k = 1 / in.NextFloat();
        if (!(k > 0) || !CheckFinite::IsFinite(k))
            throw BadRecord("no scale");
        ReadPlayers(in, end, sender, player, k);
        if (unserialize_tools)
            ReadTools(in, sender, player, k);
        else
            player.model_ghosts->Done();
    } catch (const BadRecord&) {
        Log::Warning("CloudPlayerPosition: invalid data");
    }
}

void MultiPlayer::ReadPlayers(BinaryUnbuilder& in, size_t end, int sender, OtherPlayer& player,
                              float k)
{
    if (!player.model_ghosts) {
        player.model_ghosts = std::make_unique<OverlayList>("Player " + NumberText(sender));
        if (!std::exchange(player.bell_sound_played, true))
            PlayBell();
    }
    player.model_ghosts->Start();
    constexpr int MOST_OF_A_KIND = 2; // nobody has more heads or hands
    std::array<int, EXTRA_WORD> of_kind{};
    while (in.Position() < end) {
        Entry entry;
        if (!ReadEntry(in, end, entry))
            throw BadRecord("an entry that nobody can stand at");
        const size_t next = in.Position() + size_t(entry.Words()) * sizeof(float);
        player.avatar_shown = true;
        const auto ghost_template = GetGhostPrefab(entry.Id());
        if (ghost_template && ++of_kind[size_t(entry.Id())] <= MOST_OF_A_KIND) {
            auto ghost = player.model_ghosts->NextOverlay(ghost_template);
            ghost->source_client_id = sender;
            const Vector3 scale = ghost_template->transform->LocalScale() * k;
            ghost->SetPlayerColor(player.avatar_color);
            if (entry.Id() == OID_TELEPORT_BEAM) {
                if (!ShowBeam(in, entry, *ghost, player.avatar_color, k))
                    throw BadRecord("a beam that goes nowhere");
            } else if (auto hand = ghost.As<O_Hand>()) {
                hand->UpdateHandFromCloud(entry.position, Euler(entry.angles), scale, in,
                                          entry.Words());
            } else {
                const float brightness = entry.Words() > 0 ? in.NextFloat() : 0;
                if (!CheckFinite::IsFinite(brightness))
                    throw BadRecord("a brightness that is none");
                ghost->UpdateFromCloud(entry.position, Euler(entry.angles), scale, brightness);
                ghost->SetUserName(player.user_name, player.flags,
                                   ToInt(player.GetParam(PARAM_MODEL_ID)));
            }
        }
        in.SetPosition(next);
    }
}

void MultiPlayer::ReadTools(BinaryUnbuilder& in, int sender, OtherPlayer& player, float k)
{
    OverlayList* list = player.model_ghosts.get();
    MPDeserialization values(in);
    while (in.HasMoreData()) {
        const float value = values.NextFloat();
        if (value == SELECTION_FOLLOWS) {
            list->Done();
            if (!player.model_selection_ghosts)
                player.model_selection_ghosts =
                    std::make_unique<OverlayList>("Player Selection " + NumberText(sender));
            list = player.model_selection_ghosts.get();
            list->Start();
            continue;
        }
        auto overlay_template = SerializeVRTools::TryGetPrefabOverlay(ToInt(double(value)));
        if (!overlay_template) {
            Log::Error("Overlay not found: " + NumberText(value));
            break;
        }
        list->NextOverlay(overlay_template)
            ->DeserializeOverlay(values, overlay_template->transform->LocalScale() * k);
    }
    list->Done();
}
