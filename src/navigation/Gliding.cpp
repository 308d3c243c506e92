// Moving and turning with the stick. The model moves, the person stays; they follow its floor,
// climb its steps and slide along its walls.

#include "core/Offered.h"
#include "core/Options.h"
#include "core/SceneLoader.h"
#include "engine/frame/Frame.h"
#include "engine/physics/Physics.h"
#include "model/GeomColliders.h"
#include "model/Model.h"
#include "navigation/T_Teleport.h"
#include "navigation/Teleporting.h"
#include "tools/snapping/ISectionPlane.h"
#include "tools/snapping/SnappingTool.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {

constexpr float METRES_A_SECOND = 2.1f, DEGREES_A_SECOND = 145;
constexpr float STEP_HEIGHT = 0.5099f; // metres: the highest that one climbs
constexpr float TOUCHES = 1e-5f;       // metres

struct TrackCM { // of one hand; the tool claims the stick anew each frame
    bool updown = false, leftright = false;
};
struct GlideState {
    std::deque<TrackCM> controllers_tracking_movement;
    bool continuous_movement = false; // the transition that closes it is still due
};
RunState<GlideState> gliding;

// What the section plane leaves of the model; none: all of it.
std::optional<HalfSpace> LeftOfTheModel()
{
    auto section = Offered<ISectionPlane>();
    const auto plane = section ? section->TryGetSectionPlane() : std::nullopt;
    if (!plane)
        return std::nullopt;
    const Transform& root = *SceneLoader::Get<Model>()->transform;
    return HalfSpace{root.PointToWorld(Vector3(plane->ProjectPointInside({}))),
                     root.DirectionToWorld(Vector3(plane->normal))};
}

struct Cast {
    float distance;
    Vector3 normal;
};

// The engine's casts skip what the shape touches at its start.
std::optional<Cast> CastIncludingAtStartingPosition(Vector3 point1, Vector3 point2, float radius,
                                                    Vector3 direction, float max_distance)
{
    const struct {
        uint32_t layers;
        std::optional<HalfSpace> within;
    } sides[] = {{1u << GeomColliders::LARGESKETCHMESH_LAYER, LeftOfTheModel()},
                 {1u << GeomColliders::CUSTOMSCENE_LAYER, {}}};
    std::optional<Cast> nearest;
    for (const auto& [layers, within] : sides) {
        if (!Physics::OverlapCapsule(point1, point2, radius, layers, within).empty())
            return Cast{0, Vector3(0)};
        const auto hit =
            Physics::CapsuleCast(point1, point2, radius, direction, max_distance, layers, within);
        if (hit && (!nearest || hit->distance < nearest->distance))
            nearest = {hit->distance, hit->normal};
    }
    return nearest;
}

// A ball falls from the knee onto the floor of the next place.
void FollowFloor(Vector3 head, Vector3& step)
{
    constexpr float RADIUS = 0.1f, REACH = 1.5297f; // down to twice the height of a step
    constexpr float KNEE_IN_TABLE = 0.4f;           // how much of the step is left
    const Vector3 knee(head.x + step.x, STEP_HEIGHT + RADIUS + step.y, head.z + step.z);
    const auto floor = CastIncludingAtStartingPosition(knee, knee, RADIUS, {0, -1, 0}, REACH);
    if (!floor)
        return;
    if (floor->distance < TOUCHES)
        step *= KNEE_IN_TABLE;
    else
        step.y += STEP_HEIGHT - floor->distance;
}

// The body from the head down to where steps begin meets walls, and what is left of the step goes
// on along them.
void SlideAlongWalls(Vector3 head, Vector3& step)
{
    constexpr float RADIUS = 0.085f, DISTANCE = 0.1f; // metres
    constexpr int MAX_WALLS = 4;
    const float body = std::max(head.y - STEP_HEIGHT - RADIUS, 0.01f);
    Vector3 at = head, rest = step;
    for (int i = 0; i < MAX_WALLS; i++) {
        const float length = glm::length(rest);
        if (length < 1e-5f)
            break;
        const Vector3 ahead = rest / length, top = at + ahead * RADIUS;
        const auto wall = CastIncludingAtStartingPosition(top, top - Vector3(0, body, 0), RADIUS,
                                                          ahead, length + DISTANCE);
        if (!wall) {
            at += rest;
            break;
        }
        if (wall->distance < TOUCHES)
            break;
        const float free = std::max((wall->distance - DISTANCE) / 2, 0.0f);
        at += ahead * free;
        rest -= ahead * free;
        const float into_wall = glm::dot(wall->normal, rest);
        if (into_wall > -1e-5f)
            break;
        rest -= wall->normal * into_wall;
    }
    step = at - head;
}

struct Motion {
    Vector3 velocity{0}; // metres a second
    float turn = 0;      // degrees a second
    bool Moves() const { return glm::dot(velocity, velocity) >= 1e-10f; }
};

void AddHand(const Controller& ctrl, Motion& motion)
{
    constexpr float TOUCHPAD_REST = 0.75f, STICK_REST = 0.42f, CLEARLY = 1.25f;
    const TrackCM claimed =
        std::exchange(ctrl.GetAdditionalData(gliding->controllers_tracking_movement), {});
    if (ctrl.touchpadPressed())
        return;
    const Vector2 stick = ctrl.touchpadPosition();
    const float x = std::abs(stick.x), y = std::abs(stick.y);
    const float rest = ctrl.touchpadTouched() ? TOUCHPAD_REST : STICK_REST;
    if (claimed.updown && y > rest && y > CLEARLY * x) {
        const Vector3 ahead = ctrl.forward() + Pelmora::GetHeadTransform()->Forward();
        motion.velocity += Normalized({ahead.x, 0, ahead.z}) * (stick.y * METRES_A_SECOND);
    }
    if (claimed.leftright && x > rest && x > CLEARLY * y)
        motion.turn += stick.x >= 0 ? DEGREES_A_SECOND : -DEGREES_A_SECOND;
}

void Move(Model& model, const Motion& motion)
{
    Vector3 step = motion.velocity * Frame::Delta();
    if (TableauChanger::currentTableau() == TableauChanger::Outside) {
        const Vector3 head = Pelmora::GetHeadTransform()->Position();
        GeomColliders::LazilyUpdateAllVisibleMeshes();
        FollowFloor(head, step);
        if (!GetWalkThroughWallsOption())
            SlideAlongWalls(head, step);
    }
    model.transform->SetPosition(model.transform->Position() - step);
    if (TableauChanger::currentTableau() == TableauChanger::Warehouse)
        model.KeepInTheRoom();
    if (motion.turn != 0 && !motion.Moves())
        TeleportingTurnInPlace::TurnModel(motion.turn * Frame::Delta());
    SnappingTool::ChangedTopLevelScalePositionRotation(true);
}

// Nothing of it is left where models stand in the room. Farther on, a wall would hide it.
bool HasLeftTheMiddle(const Model& model)
{
    constexpr float AROUND = 3; // metres, from which on a grip leaves the room, too
    const Bounds bounds = model.GetWorldBoundsIncludingY0();
    const Vector3 min = bounds.Min(), max = bounds.Max();
    return std::max(min.x, min.z) > AROUND || std::min(max.x, max.z) < -AROUND;
}

} // namespace

bool T_Teleport::HandleCustomJoystick(Controller& ctrl, bool side_effects, float&)
{
    constexpr int SMOOTHLY = 1;
    const bool glides = GetContinuousMovementOption();
    const bool turns = GetJoystickTurnAngleOption() == SMOOTHLY;
    if (side_effects)
        ctrl.GetAdditionalData(gliding->controllers_tracking_movement) = {glides, turns};
    return glides || turns;
}

void T_Teleport::DoJoystickTrackingForContinuousMovement(const Controllers& controllers)
{
    Model& model = *SceneLoader::Get<Model>();
    if (!model.geometry)
        return;
    Motion motion;
    for (auto& ctrl : controllers)
        AddHand(*ctrl, motion);
    if ((motion.turn != 0 || motion.Moves()) && !model.fixed_model_position) {
        Move(model, motion);
        gliding->continuous_movement = true;
    } else if (std::exchange(gliding->continuous_movement, false)) {
        auto done = std::make_shared<TeleportingContinuousMovementDone>();
        done->fadeout_time = 0;
        done->Start();
        if (HasLeftTheMiddle(model))
            model.WarehouseDisappearsIfHighlyOutOfBounds();
    }
}
