#include "navigation/Navigation.h"

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "core/Options.h"
#include "link/NetworkConn.h"
#include "navigation/IRally.h"
#include "navigation/ScalerRotater.h"
#include "navigation/Teleporting.h"
#include "tools/snapping/SnappingTool.h"
#include "vrui/Pelmora.h"

using namespace engine;

namespace {

constexpr float SLOW_FADE = 0.5f;       // of a scene that may take its time
constexpr double ANSWER_WITHIN = 1;     // seconds
constexpr float OVERLAP_RADIUS = 0.42f; // metres

// Shown as soon as the desktop answers, or after a while without its answer.
RunState<std::shared_ptr<const Model::Scene>> delayed_scene;

// The places in the numbers of "teleport".
struct TeleportNumbers {
    explicit TeleportNumbers(const std::vector<double>& v)
        : has_view(v.size() >= 6), on_the_floor(At(v, 6) > 0), quick(has_view && At(v, 7) > 0),
          scale(float(At(v, 8))), turns(At(v, 9) > 0), stays(v.size() < 3 || At(v, 10) < 0),
          beside_others(std::fmod(std::trunc(At(v, 10)), 2) == 1)
    {
        if (v.size() < 3)
            return;
        const auto points = QCommand::Vec3dList(v);
        destination = Vector3(points.at(0));
        if (has_view)
            view = Vector3(points.at(1));
        // Even scaled up it must be a place, or the model would never be seen again.
        stays |= !CheckFinite::IsFinite(destination * ScalerRotater::MAX_SCALE) ||
                 !CheckFinite::IsFinite(view) || !std::isfinite(scale);
        if (scale < 0)
            scale = 0;
        else if (scale != 0)
            scale = std::clamp(scale, ScalerRotater::MIN_SCALE, ScalerRotater::MAX_SCALE);
    }

    Vector3 destination{0}, view{0};
    bool has_view, on_the_floor, quick;
    float scale; // 0: life size
    bool turns, stays, beside_others;

private:
    static double At(const std::vector<double>& v, size_t i) { return i < v.size() ? v[i] : 0; }
};

float Yaw(Vector3 direction)
{
    return EulerDegrees(Look(direction)).y;
}

Task ApplyWithoutAnswer(std::shared_ptr<const Model::Scene> scene)
{
    co_await Seconds(ANSWER_WITHIN);
    if (*delayed_scene == scene)
        Navigation::TeleportCommand(std::vector<double>());
}

} // namespace

void Navigation::TeleportCommand(const Model::Scene& scene)
{
    TeleportCommand(scene.v_location, scene.hidden_layers, scene.shadow_info);
}

void Navigation::TeleportCommand(const std::vector<double>& v_location,
                                 const std::optional<std::vector<int>>& own_hidden_layers,
                                 std::shared_ptr<const QCommand> shadow_info)
{
    auto hidden_layers = own_hidden_layers;
    if (auto scene = std::exchange(*delayed_scene, nullptr)) {
        if (!hidden_layers)
            hidden_layers = scene->hidden_layers;
        if (!shadow_info)
            shadow_info = scene->shadow_info;
    }
    const Ref<Model> model = SceneLoader::Get<Model>();
    const bool changed = model->ChangeLayerVisibilityForScene(hidden_layers);
    const TeleportNumbers numbers(v_location);
    if (numbers.stays) {
        if (changed)
            SceneLoader::OneShotEvent([hub = SceneLoader::Get<NetworkConn>()] {
                if (hub)
                    hub->ChangeVisibleLayers();
            });
        if (shadow_info)
            SceneLoader::OneShotEvent([model, shadow_info] {
                if (model)
                    model->SetShadowAndFogInfoFromNetwork(*shadow_info, true);
            });
        return;
    }

    auto there = std::make_shared<TeleportingRegular>();
    there->change_visible_layers = changed;
    there->change_shadow_info = shadow_info;
    there->destination_scale = numbers.scale;
    there->destination_position = numbers.destination;
    if (numbers.beside_others || numbers.scale == 0)
        OffsetTeleportPositionToAvoidOverlaps(there->destination_position, numbers.scale);
    if (numbers.has_view) {
        const Ref<Transform> head = Pelmora::GetHeadTransform();
        if (numbers.turns || GetOptionRotateWorld())
            there->look_angle_degrees = Yaw(head->Forward()) - Yaw(numbers.view);
        if (!numbers.on_the_floor)
            there->destination_position.y -= head->Position().y;
    }
    if (!numbers.quick)
        there->fadeout_time = SLOW_FADE;
    there->Start();
}

void Navigation::DelayedUpdateOfTeleportCommand(const Model::Scene& scene)
{
    *delayed_scene = std::make_shared<const Model::Scene>(scene);
    StartTask(SceneLoader::Get<Model>(), ApplyWithoutAnswer(*delayed_scene));
}

void Navigation::ForgetDelayedScene()
{
    *delayed_scene = nullptr;
}

// ── The room ──

void Navigation::TeleportOutOfWarehouseNow()
{
    if (TeleportingBase::IsQueueEmpty() &&
        TableauChanger::currentTableau() == TableauChanger::Warehouse)
        std::make_shared<TeleportingOutOfWarehouse>()->Start();
}

bool Navigation::WarehouseAppearsOrDisappears(std::optional<Quaternion> target_model_rotation,
                                              std::optional<Vector3> fix_point, bool appears,
                                              bool allow_in_ground)
{
    constexpr float DEEPEST = -1.5f; // metres below the floor of the room
    if (!target_model_rotation) {
        const Ref<Model> model = SceneLoader::Get<Model>();
        const auto now = TableauChanger::currentTableau();
        const std::optional<float> y_min = allow_in_ground ? std::optional(DEEPEST) : std::nullopt;
        if ((now == TableauChanger::Outside && (!appears || !model->WarehouseShouldBeVisible())) ||
            (now == TableauChanger::Warehouse && model->WarehouseShouldBeVisible(y_min))) {
            SnappingTool::ChangedTopLevelScalePositionRotation(false);
            return false;
        }
    }
    auto change = std::make_shared<TeleportingWarehouseAppearsOrDisappears>();
    change->target_model_rotation = target_model_rotation;
    change->fix_point = fix_point;
    change->Start();
    return true;
}

// ── Others ──

void Navigation::OffsetTeleportPositionToAvoidOverlaps(Vector3& center, float scale)
{
    auto others = Offered<IRally>();
    if (!others || !SceneLoader::Get<NetworkConn>()->IsConnectedMultiplayer())
        return;
    const auto turn = others->TurnAmongPlayers();
    if (!turn)
        return;
    const double angle = *turn * 2 * M_PI;
    const float radius = OVERLAP_RADIUS / (scale > 0 ? scale : 1); // in the model
    center.x += radius * float(std::sin(angle));
    center.z += radius * float(std::cos(angle));
}
