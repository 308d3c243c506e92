#include "model/DisplayOptions.h"

#include "core/Offered.h"
#include "core/Options.h"
#include "core/SceneLoader.h"
#include "geometry/Geometry.h"
#include "render/IPaintingSide.h"
#include "render/Materials.h"

using namespace engine;
using namespace std::chrono;

namespace {

double Sin(double degrees)
{
    return std::sin(glm::radians(degrees));
}
double ArcSin(double x) // also of what rounding has pushed beyond 1
{
    return std::asin(std::clamp(x, -1.0, 1.0));
}

// Where the sun stands, by the formulas of the Astronomical Almanac: good to 0.01 degrees between
// 1950 and 2050.
Vector3 TowardsSun(sys_seconds clocks, const DisplayOptions::GroundPosition& place)
{
    const auto day = floor<days>(clocks);
    const year_month_day date(day);
    const int year = int(date.year());
    const auto day_of_year = (day - sys_days(date.year() / January / 1)).count() + 1;
    const double ut = duration<double, hours::period>(clocks - day).count() - place.tzoffset;
    const int years = year - 1949;
    const double t = ut / 24 + (years * 365 + 32916.5 + years / 4 + double(day_of_year)) - 51545;

    const double anomaly = 357.528 + 0.9856003 * t;
    const double longitude =
        glm::radians(280.46 + 0.9856474 * t + 1.915 * Sin(anomaly) + 0.02 * Sin(2 * anomaly));
    const double tilt = glm::radians(23.439 - 0.0000004 * t);
    const double ascension = std::atan2(std::cos(tilt) * std::sin(longitude), std::cos(longitude));
    const double declination = ArcSin(std::sin(tilt) * std::sin(longitude));

    const double sidereal = (ut + 6.697375 + 0.0657098242 * t) * 15;
    const double hour_angle = glm::radians(sidereal + place.longitude) - ascension;
    const double latitude = glm::radians(place.latitude);
    const double elevation =
        ArcSin(std::sin(declination) * std::sin(latitude) +
               std::cos(declination) * std::cos(latitude) * std::cos(hour_angle));
    double azimuth = ArcSin(-std::cos(declination) * std::sin(hour_angle) / std::cos(elevation));
    if (std::sin(declination) < std::sin(elevation) * std::sin(latitude))
        azimuth = glm::pi<double>() - azimuth;
    azimuth += glm::radians(place.north_angle);
    return Vector3(std::cos(elevation) * std::sin(azimuth), std::sin(elevation),
                   std::cos(elevation) * std::cos(azimuth));
}

} // namespace

DisplayOptions::State& DisplayOptions::Current()
{
    static RunState<State> current;
    return *current;
}
Event<>& DisplayOptions::Reapplied()
{
    static RunState<Event<>> reapplied;
    return *reapplied;
}
Event<>& DisplayOptions::HideRestChanged()
{
    static RunState<Event<>> changed;
    return *changed;
}

// ── Everything that shows ──

void DisplayOptions::UpdateOptions(bool force_fog)
{
    auto model = SceneLoader::Get<Model>();
    State& options = Current();
    if (options.options_follows_sketchup)
        _UpdateOptionsFromSketchup(*model);
    if (options.options_follows_sketchup || force_fog)
        options.option_fog = model->linear_fog_info;
    if (model->geometry)
        model->geometry->UpdateEdgeStyle();
    model->SetShadowInfo();
    model->SetFogInfo();
    Reapplied()();
}

// In this run only: the stored choices remain the person's own.
void DisplayOptions::_UpdateOptionsFromSketchup(const Model& model)
{
    const auto& allowed = model.allowed_actions;
    const bool hide_rest = allowed[Model::AA_HIDE_REST_OF_MODEL];
    if (std::exchange(Current().option_hide_rest_of_model, hide_rest) != hide_rest)
        SceneLoader::OneShotEvent([] { HideRestChanged()(); });
    EdgeStyleSwitch(!allowed[Model::AA_HIDE_EDGES]);
    Options::Current().edge_colors.Set(allowed[Model::AA_EDGE_COLORS]);
    Options::Current().dashed_edges.Set(allowed[Model::AA_DASHED_EDGES]);
}

void DisplayOptions::EdgeStyleSwitch(bool enable)
{
    Options& options = Options::Current();
    const EEdgeStyle style = options.edge_style();
    if (style != EEdgeStyle::Off)
        options.default_on_face.Set(style == EEdgeStyle::OnFace);
    if (enable == (style != EEdgeStyle::Off))
        return;
    const EEdgeStyle on = options.default_on_face() ? EEdgeStyle::OnFace : EEdgeStyle::Standalone;
    options.edge_style.Set(enable ? on : EEdgeStyle::Off);
}

void DisplayOptions::AdjustDisplayQuality()
{
    SceneLoader::Get<Materials>()->AdjustShadersForQuality();
    if (auto painting = Offered<IPaintingSide>())
        painting->InvalidateEditor();
}

// ── Sun ──

Quaternion DisplayOptions::GetOptionSunDirectionClampedToHorizon()
{
    const State& options = Current();
    const Quaternion sun =
        options.option_use_time_date
            ? options.option_sun_direction
            : options.option_sun_direction_manual.value_or(options.option_sun_direction);
    Vector3 angles = EulerDegrees(sun);
    while (angles.x < 270)
        angles.x += 360;
    angles.x = std::clamp(angles.x, 347.7f, 552.3f); // a low sun still reaches what stands upright
    return Euler(angles);
}

void DisplayOptions::SetupSunDirectionManual(std::optional<Quaternion> sun)
{
    State& options = Current();
    if (!sun)
        sun = options.option_sun_direction_manual.value_or(options.option_sun_direction);
    options.option_sun_direction_manual = sun;
}

void DisplayOptions::SetupShadowTime(double seconds_since_1970)
{
    constexpr auto FIRST = sys_seconds(sys_days(year(1) / January / 1)).time_since_epoch().count();
    constexpr auto END =
        sys_seconds(sys_days(year(10000) / January / 1)).time_since_epoch().count();
    if (seconds_since_1970 >= double(FIRST) && seconds_since_1970 < double(END))
        Current().option_shadow_time =
            sys_seconds(seconds(int64_t(std::floor(seconds_since_1970))));
    else
        Log::Warning("The desktop's shadows have no possible date");
}

void DisplayOptions::SetupGroundPosition(const GroundPosition& place)
{
    constexpr double POLE = 90.00001;
    for (double value : {place.tzoffset, place.latitude, place.longitude, place.north_angle})
        if (!std::isfinite(value))
            return Log::Warning("The desktop's model stands at no possible place");
    Current().ground_position.reset();
    if (std::abs(place.latitude) <= POLE)
        Current().ground_position = place;
}

void DisplayOptions::ClearShadowTime()
{
    Current().option_shadow_time.reset();
    Current().ground_position.reset();
}

void DisplayOptions::UpdateSunPositionFromGroundPosition()
{
    State& options = Current();
    if (!options.option_shadow_time || !options.ground_position)
        return;
    options.option_sun_direction =
        Look(-TowardsSun(*options.option_shadow_time, *options.ground_position));
    SceneLoader::Get<Model>()->SetShadowInfo();
}
