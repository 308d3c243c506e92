/*
 * Glides a figure from one received pose to the next and works out how it looks on the way. A new
 * pose goes through SetTargetPosition, which starts the way at what shows now; OnFrame then moves
 * along it and redraws the teleport arc. Where there is a shell renderer, each position update
 * also works out fading and reception, turns the body after the head and sets the colours.
 * source_time ties this together: zero makes the next pose apply at once, and its age tells how
 * long no pose has come. UpdateBodyPosition enters at the body step, with a look given by the
 * caller.
 */
#include "cloud/O_HeadSetAndController.h"

#include "cloud/DSoundNetwork.h"
#include "cloud/VRModelChoice.h"
#include "core/CheckFinite.h"
#include "core/SceneLoader.h"
#include "model/Model.h"
#include "vrui/Pelmora.h"

using namespace engine;

ENGINE_COMPONENT(O_HeadSetAndController)

namespace {

constexpr float PACKETS = 0.1f, RECORDING = 0.05f;            // seconds between two targets
constexpr float INVISIBLE_WITHIN = 0.12f, FADES_OVER = 0.11f; // metres from one's own eyes
constexpr float BUTTONS_FROM = 0.85f;                         // of the alpha
constexpr float GOOD_RECEPTION = 2.5f;                 // seconds without a packet; one more: bad
constexpr float LOOKS_TINY = 0.05f, LINE_HEIGHT = 500; // metres
// The decay is per second: after 0.1 s about 67 % of a lag is left. The highest twist is in
// radians, about 60 degrees.
constexpr float LAG_DECAY = 4, LAG_SHOWN = 0.75f, TWIST = 1.2f, HIGHEST_TWIST = 1.05f;
constexpr float MASKED_OUTLINE = 0.831f;

// Eases in and out: 0.25 gives about 0.16, 0.5 gives 0.5, and what lies outside 0 to 1 is held at
// the ends.
float SmoothStep(float x)
{
    x = std::clamp(x, 0.0f, 1.0f);
    return x * x * (3 - 2 * x);
}

Ref<Mesh> LineMesh() // upright, a metre high
{
    static RunState<Owned<Mesh>> kept;
    // Made at the first call, then shared by the figures that show a line.
    if (!*kept) {
        *kept = Owned(Mesh::Create("Locator line"));
        Mesh& mesh = *kept->Get();
        mesh.vertices = {{0, 0, 0}, {0, 1, 0}};
        mesh.sub_meshes = {{Topology::Lines, {0, 1}}};
        mesh.ComputeBounds();
        mesh.Changed();
    }
    return kept->Get();
}

} // namespace

// ── Where it is ──

void O_HeadSetAndController::UpdateFromCloud(Vector3 p, Quaternion q, Vector3 scale,
                                             float brighter_color)
{
    SetTargetPosition(p, q, scale, brighter_color, PACKETS);
}

void O_HeadSetAndController::SerializeOverlay(ISerialization&)
{
    throw std::logic_error("people aren't written as overlays");
}

void O_HeadSetAndController::DeserializeOverlay(IDeserialization& deser, Vector3 scale)
{
    // Recordings carry no brightness, so the figure stays dark, and their poses are expected twice
    // as often as packets.
    const Pose place = ReadPlace(deser);
    SetTargetPosition(place.position, place.rotation, scale, 0, RECORDING);
}

void O_HeadSetAndController::SetTargetPosition(Vector3 position, Quaternion rotation, Vector3 scale,
                                               float brightness, float expected_interval)
{
    // Set before UpdatePosition, which divides by it.
    estimated_unit_frame_time = expected_interval;
    source = current;
    target = {position, rotation, scale, brightness};
    // A zero is left alone: it tells UpdatePosition to take this target at once instead of gliding
    // there from an outdated place.
    if (source_time > Timed::Time::Zero)
        source_time = Timed::time();
    UpdatePosition();
}

void O_HeadSetAndController::OnFrame()
{
    UpdatePosition();
    RefreshTeleportArc();
}

void O_HeadSetAndController::OnDisabled()
{
    source_time = Timed::Time::Zero; // the next target is taken at once
}

// Shows where it is at the end of this frame, on the way from where it was when the latest target
// came to that target, which it reaches when the next one is expected.
void O_HeadSetAndController::UpdatePosition()
{
    const auto now = Timed::time();
    // Looks ahead by one frame, but by no more than one interval after a slow frame. The maximum
    // keeps the estimate from running backwards when the next frame is shorter, which would make
    // the figure step back.
    estimated_frame_end = Timed::Time::Max(
        estimated_frame_end, now + double(std::min(Frame::Delta(), estimated_unit_frame_time)));
    float fraction = 1;
    if (source_time == Timed::Time::Zero) {
        source_time = now;
        source = target; // or the next frame would start on the way from where it was
        // An infinite age brings the lag in ComputeBodyAngle to zero, so the body starts out
        // facing where the head does.
        body_bottom_angle_time = Timed::Time::NegativeInfinity;
    } else {
        // A target that came at 10.00 s with 0.1 s expected is a quarter reached at 10.025 s. When
        // the next one is late, the figure waits at the target and doesn't overshoot.
        fraction =
            std::clamp((estimated_frame_end - source_time) / estimated_unit_frame_time, 0.0f, 1.0f);
    }
    current = {glm::mix(source.position, target.position, fraction),
               Slerp(source.rotation, target.rotation, fraction),
               glm::mix(source.scale, target.scale, fraction),
               glm::mix(source.brightness, target.brightness, fraction)};
    // Comes before the body and the hands, which read the transform's new place, rotation and
    // scale.
    MoveTo({current.position, current.rotation}, current.scale);
    if (brighterColorRenderer)
        UpdateBody(current.rotation, SetBrighterColor());
    UpdateHandPoses(fraction);
}

// The arc stays where it was thrown in the model, however the model moves.
void O_HeadSetAndController::RefreshTeleportArc()
{
    if (!teleportArc)
        return;
    if (teleportArc->time_out < Timed::time())
        return teleportArc->Hide();
    const Transform& root = *SceneLoader::Get<Model>()->transform;
    // movement holds the model's world-to-local matrix from the last drawing, so the product is
    // what the model has moved since. It is renewed right after, or the next frame would apply the
    // same move again.
    const Matrix4x4 moved = root.LocalToWorld() * teleportArc->movement;
    teleportArc->movement = root.WorldToLocal();
    // With w = 1 a point takes the model's shift too; with w = 0 a direction only turns and
    // scales.
    auto point = [&moved](Vector3 p) { return Vector3(moved * Vector4(p, 1)); };
    auto direction = [&moved](Vector3 v) { return Vector3(moved * Vector4(v, 0)); };
    teleportArc->startPos = point(teleportArc->startPos);
    if (teleportArc->floor_point)
        teleportArc->floor_point = point(*teleportArc->floor_point);
    teleportArc->projectileVelocity = direction(teleportArc->projectileVelocity);
    teleportArc->current_half_gravity = direction(teleportArc->current_half_gravity);
    // The length of the moved y axis: if the model grew to double size, this is 2 and the beam
    // gets twice as thick.
    const float scale = glm::length(Vector3(moved[1]));
    teleportArc->initial_beam_thickness *= scale;
    teleportArc->final_beam_thickness *= scale;
    teleportArc->DrawArc();
}

// ── How it looks ──

void O_HeadSetAndController::SetPlayerModel(int new_model_id)
{
    if (new_model_id == model_id)
        return;
    model_id = new_model_id;
    body_renderer = nullptr; // picked again at the next drawing
}

void O_HeadSetAndController::SetUserName(const std::string& username, int flags, int new_model_id)
{
    if (headSetUserName)
        headSetUserName->SetUserName(username, flags);
    // A negative id keeps the present shape.
    if (new_model_id >= 0)
        SetPlayerModel(new_model_id);
}

O_HeadSetAndController::Look O_HeadSetAndController::SetBrighterColor()
{
    Look look;
    if (fadeOutCollider) {
        const Vector3 eyes = Pelmora::GetHeadTransform()->Position();
        const float away = glm::distance(eyes, fadeOutCollider->ClosestPoint(eyes));
        // At scale 1 the figure is gone at 0.12 m, half there at 0.175 m and full from 0.23 m. A
        // larger figure fades over a longer stretch, but from the same 0.12 m.
        look.extra_alpha =
            SmoothStep((away - INVISIBLE_WITHIN) / (FADES_OVER * transform->WorldScale().y));
    }
    // Only a figure with buttons has its shell and outline switched off near the eyes; others rely
    // on the alpha alone.
    if (!fadeOutButtons.empty()) {
        const bool shown = look.extra_alpha > BUTTONS_FROM;
        for (auto& button : fadeOutButtons)
            button->SetEnabled(shown);
        brighterColorRenderer->SetEnabled(shown);
        if (brighterColorRendererOutlineOnly)
            brighterColorRendererOutlineOnly->SetEnabled(shown);
    }
    if (source_client_id != 0) {
        if (DSoundNetwork::IsBadConnection(source_client_id))
            look.bad_reception = 1;
        else if (source_time > Timed::Time::Zero)
            look.bad_reception = SmoothStep(Timed::time() - source_time - GOOD_RECEPTION);
    }
    return look;
}

void O_HeadSetAndController::UpdateBodyPosition(Quaternion rotation, float extra_alpha,
                                                bool bad_reception)
{
    UpdateBody(rotation, {extra_alpha, bad_reception ? 1.0f : 0.0f});
}

void O_HeadSetAndController::UpdateBody(Quaternion rotation, Look look)
{
    // Without a body only the shell takes colours, so the other three values go unused.
    if (!bodyAttach)
        return ApplyColors(look, 1, 0, 0);
    const float twist = ComputeBodyAngle(rotation);
    const float scale = bodyAttach->WorldScale().y;
    const float away =
        glm::distance(bodyAttach->Position(), Pelmora::GetHeadTransform()->Position());
    // The body thins out as the figure grows: alpha 1 up to scale 1, a half at 2, none from 3 on.
    // Adding 1 to the distance avoids a division by zero; at scale 1 the line appears beyond 19 m.
    ApplyColors(look, std::clamp(1.5f - 0.5f * scale, 0.0f, 1.0f),
                ShowLocatorLine(scale / (away + 1)), twist);
}

float O_HeadSetAndController::ShowLocatorLine(float apparent_size)
{
    if (!vlineRenderer)
        return 0;
    const bool shown = apparent_size < LOOKS_TINY && !hide_vline;
    vlineRenderer->SetEnabled(shown);
    if (!shown)
        return 0;
    if (auto holder = vlineRenderer->object->Get<MeshHolder>(); !holder->mesh)
        holder->mesh = LineMesh();
    vlineRenderer->transform->SetLocalScale(Vector3(LINE_HEIGHT / transform->WorldScale().y));
    return 1 - apparent_size / LOOKS_TINY;
}

// The body stays upright and follows the head, a little late.
float O_HeadSetAndController::ComputeBodyAngle(Quaternion rotation)
{
    constexpr float HALF_TURN = 182; // degrees, with some play
    const auto now = Timed::time();
    const float yaw = EulerDegrees(rotation).y;
    // Brings both angles onto the same turn. When yaw passes from 179 to -179, the body's 179
    // becomes -181, and the lag is 2 degrees instead of 358.
    if (std::abs(yaw - body_bottom_angle) > HALF_TURN)
        body_bottom_angle += yaw > body_bottom_angle ? 360.0f : -360.0f;
    // The lag shrinks with the time gone by, so a second call at the same moment changes nothing.
    // A sudden turn of 90 degrees leaves a lag of about 60 after 0.1 s: the body shows 45 behind,
    // and the twist is at its limit.
    const float lag =
        (yaw - body_bottom_angle) * std::exp(-LAG_DECAY * (now - body_bottom_angle_time));
    body_bottom_angle = yaw - lag;
    body_bottom_angle_time = now;
    // Undoing the head's rotation first takes out its tilt, so only the turn about the vertical is
    // left.
    bodyAttach->SetLocalRotation(glm::conjugate(rotation) * Euler({0, yaw - LAG_SHOWN * lag, 0}));
    return std::clamp(glm::radians(lag * TWIST), -HIGHEST_TWIST, HIGHEST_TWIST);
}

void O_HeadSetAndController::ApplyColors(Look look, float body_alpha, float line_alpha, float twist)
{
    static const Prop COLOR = "_Color", OUTLINE = "g_vOutlineColor",
                      MASKED = "g_vMaskedOutlineColor", BAD = "_BadReception", ALPHA = "_Alpha",
                      TWISTED = "_Twist";
    Vector4 reception(0);
    // Strength, inverse scale and height, as the shader takes them; all zero while reception is
    // good.
    if (look.bad_reception > 0)
        reception = {look.bad_reception, 1 / transform->WorldScale().y, transform->Position().y, 0};

    const Color& mine = player_color;
    Properties shell;
    shell.Set(COLOR, Color{mine.r, mine.g, mine.b, look.extra_alpha});
    shell.Set(OUTLINE, mine);
    shell.Set(MASKED, Color{mine.r * MASKED_OUTLINE, mine.g * MASKED_OUTLINE,
                            mine.b * MASKED_OUTLINE, mine.a * MASKED_OUTLINE});
    shell.Set(BAD, reception);
    // Comes before the return below, so that a figure without a body still gets its colours.
    for (auto& renderer : {brighterColorRenderer, brighterColorRendererOutlineOnly})
        if (renderer)
            renderer->SetBlock(shell);
    if (!bodyAttach)
        return;

    // Empty at first and after a change of model. If the shape has no renderer it stays empty, and
    // the next drawing picks again.
    if (!body_renderer) {
        auto shape = VRModelChoice::PickModelChoice(*bodyAttach, model_id);
        twist_factor = shape->twistFactor;
        body_renderer = shape->object->Get<Renderer>();
        if (!body_renderer)
            return Log::Error("ApplyToBodyRenderer => null");
    }
    // Speaking lights it up.
    const float white = std::min(std::sqrt(std::max(current.brightness, 0.0f)), 1.0f);
    // Moves a channel towards white: brightness 0.25 gives a white of 0.5, which turns 0.4 into
    // 0.7.
    auto lit = [white](float channel) { return channel + (1 - channel) * white; };
    Properties body;
    body.Set(COLOR, Color{lit(mine.r), lit(mine.g), lit(mine.b), body_alpha * look.extra_alpha});
    body.Set(BAD, reception);
    body.Set(TWISTED, twist_factor * twist);
    body_renderer->SetBlock(body);

    Properties line;
    line.Set(ALPHA, line_alpha);
    if (vlineRenderer)
        vlineRenderer->SetBlock(line);
}
