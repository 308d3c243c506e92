// Where the sun stands, where the fog begins, and whether the model still fits into the room.

#include "core/NotAlignedBounds.h"
#include "core/Offered.h"
#include "core/Options.h"
#include "engine/gpu/Camera.h"
#include "engine/platform/Numbers.h"
#include "geometry/Geometry.h"
#include "model/DisplayOptions.h"
#include "model/IModelWatcher.h"
#include "model/INavigationSide.h"
#include "model/Model.h"
#include "render/SkyboxPicker.h"
#include "render/TableauChanger.h"
#include "render/VSM_Quorvane.h"
#include "render/ZozeRevezu.h"

using namespace engine;

namespace {

constexpr float INCH = 0.0254f;
constexpr float MAX_XZ_IN_WAREHOUSE = 3, MAX_Y_IN_WAREHOUSE = 3, MIN_Y_IN_WAREHOUSE = -1.5f;
constexpr float ON_THE_FLOOR = -0.003f;

} // namespace

// ── Sun ──

// Sun, time and fog each stand for themselves: what can't be read leaves the others, and what was
// set.
void Model::SetShadowAndFogInfoFromNetwork(const QCommand& command, bool force_fog)
{
    const std::vector<double>& v = command.v;
    if (v.size() > 2) {
        const Vector3 direction(Vector3d(v[0], v[2], v[1]) * INCH);
        if (std::isfinite(glm::length(direction)) && Normalized(direction) != Vector3(0))
            DisplayOptions::Current().option_sun_direction = Look(-direction);
        else
            Log::Warning("The desktop's sun has no direction");
    }
    const bool has_time = v.size() > 4 && v[3] == 0 && !(v[4] <= 0);
    if (has_time)
        DisplayOptions::SetupShadowTime(v[4]);
    if (has_time && v.size() > 8)
        DisplayOptions::SetupGroundPosition({v[5], v[6], v[7], v[8]});
    const bool has_fog = SetFogFromNetwork(command.transform);
    if (has_fog || has_time)
        DisplayOptions::UpdateOptions(force_fog && has_fog);
    else
        SetShadowInfo();
}

bool Model::SetFogFromNetwork(const std::vector<double>& fog)
{
    if (fog.empty())
        return false;
    if (fog[0] != 3) {
        linear_fog_info.reset();
        return true;
    }
    if (fog.size() < 4 || !std::isfinite(fog[1]) || !std::isfinite(fog[2]) ||
        !std::isfinite(fog[3])) {
        Log::Warning("The desktop's fog has no colour or no distances");
        return false;
    }
    linear_fog_info = FogInfo{QCommand::ColRGB(fog[1]), float(fog[2] * INCH), float(fog[3] * INCH)};
    return true;
}

void Model::SetShadowInfo()
{
    if (!sun_light_transform)
        return;
    Quaternion sun = Euler({35, 285, 0});
    switch (TableauChanger::currentTableau()) {
    case TableauChanger::Outside:
        sun = DisplayOptions::GetOptionSunDirectionClampedToHorizon();
        if (GetOptionSunTurnsWithModel())
            sun = transform->Rotation() * sun;
        break;
    case TableauChanger::Warehouse:
        sun = current_fixed_sun_rotation;
        break;
    default:
        break;
    }
    sun_light_transform->SetRotation(sun);
    SetLocalLightDirectionProperty(glm::conjugate(transform->Rotation()) * sun);
    SceneLoader::Get<VSM_Quorvane>()->RecomputeIncrementalIfFar();
}

void Model::SetLocalLightDirectionProperty(Quaternion rotation)
{
    if (geometry && huge_sketch)
        huge_sketch->SetLightDirection(rotation * Vector3(0, 0, 1));
}

void Model::SetCurrentFixedSunDirection(std::optional<Quaternion> sun_direction)
{
    current_fixed_sun_rotation = sun_direction.value_or(initial_fixed_sun_rotation);
    if (TableauChanger::currentTableau() == TableauChanger::Warehouse)
        SetShadowInfo();
}

// ── Fog ──

void Model::SetFogInfo()
{
    const auto& fog = DisplayOptions::Current().option_fog;
    Surroundings& around = TheSurroundings();
    if (!fog) {
        around.fog = Surroundings::FogMode::Off;
        SkyboxPicker::SetUniformColor({});
        return;
    }
    ChangedModelScale();
    around.fog_color = fog->color;
    around.fog = fog->density == 0 ? Surroundings::FogMode::Linear
                                   : Surroundings::FogMode::ExponentialSquared;
    SkyboxPicker::SetUniformColor(fog->color);
}

void Model::ChangedModelScale()
{
    const auto& fog = DisplayOptions::Current().option_fog;
    if (!fog)
        return;
    // A fog as small as a small model would hide the room around it, and mostly the model, too.
    const float scale = std::max(transform->LocalScale().y, 1.0f);
    Surroundings& around = TheSurroundings();
    around.fog_start = fog->start_distance * scale;
    around.fog_end = fog->stop_distance * scale;
    around.fog_density = std::pow(fog->density, 6.0f) / scale;
}

// ── The room ──

void Model::MovedOrScaled(bool scale, bool position)
{
    ChangedModelScale();
    ChangeHoleInGround();
    SkyboxPicker::FixCustomSkyboxOrientation();
    if (auto watcher = Offered<IModelWatcher>())
        watcher->ChangedTopLevelScalePositionRotation(scale, position);
}

Bounds Model::GetWorldBoundsIncludingY0() const
{
    BoundsBuilder builder;
    if (geometry && huge_sketch)
        if (auto local = huge_sketch->TryGetLocalBounds())
            builder.Add(NotAlignedBounds(*local, huge_sketch->transform->LocalToWorld()));
    if (!builder.NonEmpty())
        return {};
    Bounds bounds = builder.GetBounds();
    Vector3 min = bounds.Min(), max = bounds.Max();
    return Bounds::FromMinMax({min.x, std::min(min.y, 0.0f), min.z},
                              {max.x, std::max(max.y, 0.0f), max.z});
}

bool Model::WarehouseShouldBeVisible(std::optional<float> y_min) const
{
    if (transform->LocalScale().y / toplevel_scale > 3)
        return false;
    if (transform->Up().y > 0.9f)
        return transform->Position().y > y_min.value_or(ON_THE_FLOOR);
    return GetWorldBoundsIncludingY0().Min().y > ON_THE_FLOOR;
}

bool Model::HighlyOutOfBounds() const
{
    const Bounds bounds = GetWorldBoundsIncludingY0();
    const Vector3 min = bounds.Min(), max = bounds.Max();
    return max.z > MAX_XZ_IN_WAREHOUSE || min.z < -MAX_XZ_IN_WAREHOUSE ||
           max.y > MAX_Y_IN_WAREHOUSE || min.y < MIN_Y_IN_WAREHOUSE ||
           min.x < -MAX_XZ_IN_WAREHOUSE || max.x > MAX_XZ_IN_WAREHOUSE;
}

void Model::WarehouseDisappearsIfHighlyOutOfBounds()
{
    constexpr float FADEOUT_TIME = 0.5f;
    if (TableauChanger::currentTableau() != TableauChanger::Warehouse || !HighlyOutOfBounds())
        return;
    if (auto navigation = Offered<INavigationSide>())
        navigation->TeleportOutOfWarehouse(FADEOUT_TIME);
}

void Model::KeepInTheRoom()
{
    constexpr float REACH = MAX_XZ_IN_WAREHOUSE - 0.1f;
    constexpr float FULL_SIZE = 0.8f; // or nearly: two grips seldom leave it exact
    if (transform->LocalScale().y > FULL_SIZE)
        return;
    const Bounds bounds = GetWorldBoundsIncludingY0();
    const Vector3 gap = glm::max(REACH - 2.0f * bounds.extents, 0.0f);
    const Vector3 off = glm::clamp(Vector3(0), bounds.Min() - gap, bounds.Max() + gap);
    transform->SetPosition(transform->Position() - off);
}

void Model::ChangeHoleInGround()
{
    Vector4 hole(0);
    const Bounds bounds = GetWorldBoundsIncludingY0();
    const Vector3 min = bounds.Min(), size = bounds.Max() - min;
    if (TableauChanger::currentTableau() == TableauChanger::Warehouse && size.x >= 0.001f &&
        size.z >= 0.001f && min.y <= ON_THE_FLOOR) {
        const float wider = std::pow(std::abs(min.y), 0.35f);
        const float x = 1 / (size.x + 2 * wider), z = 1 / (size.z + 2 * wider);
        hole = {-(min.x - wider) * x, -(min.z - wider) * z, x, z};
    }
    GlobalProperties().Set("CustomHoleInFloor", hole);
}

bool Model::ChangeLayerVisibilityForScene(const std::optional<std::vector<int>>& hidden_layers)
{
    if (!hidden_layers || all_layers.empty())
        return false;
    std::vector<bool> hidden(all_layers.size());
    for (int layer : *hidden_layers) {
        if (layer < 0)
            break;
        if (static_cast<size_t>(layer) < hidden.size())
            hidden[static_cast<size_t>(layer)] = true;
    }
    bool changed = false;
    auto hide = [&](Layer& what, bool hide_it) {
        changed |= hide_it == what.self_visible;
        what.self_visible = !hide_it;
    };
    for (size_t i = 0; i < all_layers.size(); i++)
        hide(*all_layers[i], hidden[i]);
    for (auto& folder : all_layer_folders)
        hide(*folder, std::find(hidden_layers->begin(), hidden_layers->end(), -folder->entity_id) !=
                          hidden_layers->end());
    return changed;
}
