#include "navigation/Teleporting.h"

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/frame/Log.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "link/NetworkConn.h"
#include "navigation/IRally.h"
#include "navigation/IScan.h"
#include "navigation/Navigation.h"
#include "navigation/ScalerRotater.h"
#include "navigation/T_Teleport.h"
#include "navigation/TutorialStand.h"
#include "render/SkyboxPicker.h"
#include "render/VSM_Quorvane.h"
#include "render/ZozeRevezu.h"
#include "tools/framework/CustomizeController.h"
#include "tools/snapping/SnappingTool.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {

constexpr Color BLACK{0, 0, 0, 1}, CLEAR{0, 0, 0, 0};
constexpr float SAFELY_BLACK = 0.01f; // seconds after the fade
constexpr float SLOWER_BACK = 0.08f;  // than to black
constexpr float BETWEEN_TRANSITIONS = 0.1f;
constexpr Vector3 EYE{0, 1.6f, 0}; // above the floor, in the model

struct Transition {
    std::shared_ptr<TeleportingBase> what;
    TaskHandle task;
    Timed::Time begin;
};
struct Queue {
    Timed::Time current_teleporting_end = Timed::Time::Zero; // when the last one has played
    std::vector<Transition> playing;                         // and those that wait
    bool black = false;                                      // one of them has darkened the view
    INavigationSide::Teleports got_any = INavigationSide::Teleports::NotYet;
    std::shared_ptr<TeleportingBack> back;
};
RunState<Queue> queue;

Model& TheModel()
{
    return *SceneLoader::Get<Model>();
}

Vector3 HeadPosition()
{
    return Pelmora::GetHeadTransform()->Position();
}

bool IsNeverInTheRoom(const Model& model)
{
    return model.initial_scale != 0 || SkyboxPicker::AlwaysHideWarehouse();
}

// Components that always face the person turn to that place in the model, unless it is in the room.
void ReorientComponents(const Model& model, Vector3 eye)
{
    const bool in_the_room = !IsNeverInTheRoom(model) && model.WarehouseShouldBeVisible();
    if (model.geometry && !in_the_room && CheckFinite::IsFinite(eye))
        model.geometry->bkgnd_thread->RReorientComponentInstances(eye);
}

Vector3 HeadInModel(const Model& model)
{
    return model.transform->PointToLocal(HeadPosition());
}

// Outside, whoever stands in a model or a scan, or beside a large one. Nobody stands in a model on
// a table, however far they lean over it, so their feet count.
bool IsAroundThePerson(const Model& model)
{
    constexpr float FLAT = 0.2f; // metres by which a floor without walls may miss them
    if (TableauChanger::currentTableau() != TableauChanger::Outside)
        return false;
    if (model.HighlyOutOfBounds())
        return true;
    const Transform& root = *model.transform;
    const Vector3 feet = HeadPosition() * Vector3(1, 0, 1);
    const auto has_them = [&](const std::optional<Bounds>& box) {
        if (!box)
            return false;
        const Vector3 nearest = glm::clamp(root.PointToLocal(feet), box->Min(), box->Max());
        return glm::distance(root.PointToWorld(nearest), feet) < FLAT;
    };
    const auto scan = Offered<IScan>();
    return has_them(model.huge_sketch->TryGetLocalBounds()) || (scan && has_them(scan->Box()));
}

// The point of the world keeps its place in the model.
void Rotate(Transform& root, Quaternion rotation, Vector3 fix_point)
{
    const Vector3 held = root.PointToLocal(fix_point);
    root.SetRotation(rotation);
    root.SetPosition(root.Position() + fix_point - root.PointToWorld(held));
}

} // namespace

// ── The queue ──

INavigationSide::Teleports& TeleportingBase::got_any_teleports_since_last_clear()
{
    return queue->got_any;
}

std::shared_ptr<TeleportingBack>& TeleportingBase::location_before_most_recent_teleport()
{
    return queue->back;
}

bool TeleportingBase::IsQueueEmpty()
{
    return queue->current_teleporting_end <= Timed::time();
}

void TeleportingBase::Start()
{
    const Timed::Time now = Timed::time();
    const Timed::Time begin = Timed::Time::Max(queue->current_teleporting_end, now);
    queue->current_teleporting_end = begin;
    if (fadeout_time > 0)
        queue->current_teleporting_end = begin + (2.0 * fadeout_time + BETWEEN_TRANSITIONS);
    queue->got_any = INavigationSide::Teleports::Some;
    std::erase_if(queue->playing, [](const Transition& one) { return !one.task.Running(); });
    auto task = Play(shared_from_this(), begin.seconds - now.seconds);
    queue->playing.push_back(
        {shared_from_this(), SceneLoader::StartCustomCoroutine(std::move(task)), begin});
}

void TeleportingBase::ClearAllTeleports()
{
    T_Teleport::HandActionStopWalking();
    Navigation::ForgetDelayedScene();
    SceneLoader::Get<QuorvaneTutorial::LessonManager1>()->StopTutorial();
    for (const Transition& one : queue->playing)
        StopTask(one.task);
    queue->playing.clear();
    if (std::exchange(queue->black, false))
        Pelmora::FadeToColor(CLEAR, 0.12f + SLOWER_BACK);
    queue->current_teleporting_end = Timed::Time::Zero;
    queue->got_any = INavigationSide::Teleports::NotYet;
    // A tilt that no longer comes had switched the grips off.
    SceneLoader::Get<ScalerRotater>()->object->SetActive(true);
}

Task TeleportingBase::Play(std::shared_ptr<TeleportingBase> self, double wait)
{
    if (wait > 0)
        co_await Seconds(wait);
    if (!self->Confirm())
        co_return;
    bool rally_afterwards = false;
    if (auto others = Offered<IRally>(); others && others->AutoRally())
        if (auto rally = self->RallyAuto()) {
            if (rally->position)
                others->RallyToMe(*rally->position, rally->scale);
            else
                rally_afterwards = true;
        }
    const float fade = self->fadeout_time;
    if (fade > 0) {
        queue->black = true;
        Pelmora::FadeToColor(BLACK, fade);
        co_await Seconds(fade + SAFELY_BLACK);
    }
    Guarded([&] { self->Change(); }); // whatever fails, the view comes back
    if (rally_afterwards)
        if (auto others = Offered<IRally>())
            others->RallyToMe();
    if (fade > 0) {
        queue->black = false;
        Pelmora::FadeToColor(CLEAR, fade + SLOWER_BACK);
    }
}

void TeleportingBase::Change()
{
    Model& model = TheModel();
    const TelepBack remember = EnableTeleportingBack();
    if (TableauChanger::currentTableau() != TableauChanger::Outside ||
        remember == TelepBack::TurnOff)
        queue->back = nullptr;
    else if (remember == TelepBack::TurnOn)
        queue->back = std::make_shared<TeleportingBack>(model);

    ChangeLocation(model);

    TableauChanger::UpdateTableau(IsNeverInTheRoom(model) ? TableauChanger::Outside
                                                          : NewTableau(model));
    model.SetShadowInfo();
    SnappingTool::ChangedTopLevelScalePositionRotation(false);
    SceneLoader::Get<VSM_Quorvane>()->RecomputeIncremental();
    if (auto colors = Offered<CustomizeController>())
        colors->ResetTouchpadHighlights();
}

TableauChanger::Tableau TeleportingBase::NewTableau(const Model& model) const
{
    return model.WarehouseShouldBeVisible() ? TableauChanger::Warehouse : TableauChanger::Outside;
}

// ── To a place ──

void TeleportingRegular::Start()
{
    constexpr int MOST = 2;
    auto& playing = queue->playing;
    const auto waits = [now = Timed::time()](const Transition& one) {
        return one.begin > now && dynamic_cast<const TeleportingRegular*>(one.what.get());
    };
    if (std::ranges::count_if(playing, waits) >= MOST) {
        const auto last = std::find_if(playing.rbegin(), playing.rend(), waits);
        const Transition skipped = *last;
        StopTask(skipped.task);
        if (last == playing.rbegin()) // else what waits behind it keeps its time
            queue->current_teleporting_end = skipped.begin;
        playing.erase(std::next(last).base());
        const auto& there = dynamic_cast<const TeleportingRegular&>(*skipped.what);
        change_visible_layers |= there.change_visible_layers;
        if (!change_shadow_info)
            change_shadow_info = there.change_shadow_info;
    }
    TeleportingRegularOrStep::Start();
}

void TeleportingRegular::ChangeLocation(Model& model)
{
    SetModelPositionForTeleportingTo(model, destination_position, destination_scale,
                                     look_angle_degrees,
                                     destination_position_is_global_model_position);
    if (change_visible_layers)
        SceneLoader::Get<NetworkConn>()->ChangeVisibleLayers();
    if (change_shadow_info)
        model.SetShadowAndFogInfoFromNetwork(*change_shadow_info, true);
}

std::optional<TeleportingBase::Rally> TeleportingRegular::RallyAuto() const
{
    if (disable_rally_to_me_auto_now)
        return Rally();
    return Rally{destination_position, destination_scale != 0 ? destination_scale : 1};
}

void TeleportingRegular::SetModelPositionForTeleportingTo(
    Model& model, Vector3 destination_position, float destination_scale,
    std::optional<float> look_angle_degrees, bool destination_position_is_global_model_position)
{
    Transform& root = *model.transform;
    root.SetLocalScale(Vector3(destination_scale != 0 ? destination_scale : 1));
    if (look_angle_degrees)
        root.SetLocalRotation(Euler({0, *look_angle_degrees, 0}));
    if (destination_position_is_global_model_position) {
        root.SetPosition(destination_position);
        ReorientComponents(model, HeadInModel(model));
    } else {
        root.SetPosition(root.Position() + ComputeCameraPositionDelta(destination_position));
        ReorientComponents(model, destination_position + EYE);
    }
    if (model.tutorial)
        QuorvaneTutorial::TutorialStand::HideTutorialStand();
}

Vector3 TeleportingRegular::ComputeCameraPositionDelta(Vector3 destination_position)
{
    const Vector3 at = TheModel().transform->PointToWorld(destination_position);
    const Vector3 head = HeadPosition();
    return {head.x - at.x, -at.y, head.z - at.z};
}

void TeleportingStep::ChangeLocation(Model& model)
{
    model.transform->SetPosition(model.transform->Position() + model_offset);
}

TeleportingBack::TeleportingBack(const Model& model)
    : saved_position(model.transform->LocalPosition()), saved_scale(model.transform->LocalScale()),
      saved_rotation(model.transform->LocalRotation()),
      saved_tableau(TableauChanger::currentTableau())
{
}

void TeleportingBack::ChangeLocation(Model& model)
{
    model.transform->SetLocalPosition(saved_position);
    model.transform->SetLocalRotation(saved_rotation);
    model.transform->SetLocalScale(saved_scale);
    ReorientComponents(model, HeadInModel(model));
}

// ── Into the room and out of it ──

void TeleportingWarehouseAppearsOrDisappears::Start()
{
    if (Turns()) // until then no grip may move the model
        SceneLoader::Get<ScalerRotater>()->object->SetActive(false);
    TeleportingBase::Start();
}

void TeleportingWarehouseAppearsOrDisappears::ChangeLocation(Model& model)
{
    if (!Turns())
        return;
    Rotate(*model.transform, *target_model_rotation, *fix_point);
    SceneLoader::Get<ScalerRotater>()->object->SetActive(true);
}

void TeleportingBackToWarehouse::ChangeLocation(Model& model)
{
    Transform& root = *model.transform;
    root.SetLocalScale(Vector3(1));
    root.SetPosition(Vector3(0));
    root.SetRotation(Quaternion(1, 0, 0, 0));
    const Bounds bounds = model.GetWorldBoundsIncludingY0();
    model.SetOriginalScale(Vector3d(bounds.Min()), Vector3d(bounds.Max()));
    if (change_visible_layers)
        SceneLoader::Get<NetworkConn>()->ChangeVisibleLayers();
    if (model.saved_initial_cloud_shadow_info)
        model.SetShadowAndFogInfoFromNetwork(*model.saved_initial_cloud_shadow_info, true);
}

// ── Turns ──

TeleportingTurnInPlace::TeleportingTurnInPlace(const Controller& ctrl, float angle)
{
    if (TableauChanger::currentTableau() == TableauChanger::Warehouse) {
        angle_degrees = angle;
        global_position = Vector3(0);
        fadeout_time = 0;
    } else {
        angle_degrees = -angle;
        global_position = ctrl.position();
    }
}

TeleportingTurnInPlace::TeleportingTurnInPlace(Vector3 fix_point) : global_position(fix_point) {}

void TeleportingTurnInPlace::ChangeLocation(Model& model)
{
    if (angle_degrees)
        return TurnModel(model, global_position, *angle_degrees);
    Transform& root = *model.transform;
    // Upright about a point near the hand, as a hand has tipped it, so that its ground comes back.
    Rotate(root, Between(root.Up(), {0, 1, 0}) * root.Rotation(), global_position);
    const Vector3 about =
        IsAroundThePerson(model) ? HeadPosition() : model.GetWorldBoundsIncludingY0().center;
    Rotate(root, Quaternion(1, 0, 0, 0), about);
}

void TeleportingTurnInPlace::TurnModel(Model& model, Vector3 global_fixpoint, float angle_degrees)
{
    Transform& root = *model.transform;
    Rotate(root, Euler({0, angle_degrees, 0}) * root.Rotation(), global_fixpoint);
}

void TeleportingTurnInPlace::TurnModel(float turn_delta)
{
    if (TableauChanger::currentTableau() == TableauChanger::Warehouse) {
        TurnModel(TheModel(), Vector3(0), turn_delta);
        TheModel().KeepInTheRoom();
    } else {
        TurnModel(TheModel(), HeadPosition(), -turn_delta);
    }
    TheModel().SetShadowInfo(); // or the sun would turn along
}
