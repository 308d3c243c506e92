#pragma once
// How the person wants to see the open model, as far as no preference stores it: the sun, the fog,
// and whether all that follows the desktop. Stored choices stand in core/Options.h. Whoever changes
// one of either says so here, and the model, its sun and its pages follow:
//
//     Options::Current().edge_colors.Set(true);
//     DisplayOptions::UpdateOptions();
//
// Main thread.

#include <chrono>

#include "model/Model.h"

class DisplayOptions {
public:
    struct GroundPosition {                                  // where on earth the model stands
        double tzoffset = 0;                                 // hours ahead of universal time
        double latitude = 0, longitude = 0, north_angle = 0; // degrees
    };
    struct State {
        // Edges, fog and the rest of the model are as on the desktop, until the person changes one.
        bool options_follows_sketchup = true;
        bool option_hide_rest_of_model = false; // while a group is open
        bool option_use_time_date = true;       // or the sun that a hand has pointed
        engine::Quaternion option_sun_direction{1, 0, 0, 0};
        std::optional<engine::Quaternion> option_sun_direction_manual;
        std::optional<std::chrono::sys_seconds> option_shadow_time; // by the clocks of that place
        std::optional<GroundPosition> ground_position;
        std::optional<Model::FogInfo> option_fog;
    };
    static State& Current();

    // ── Everything that shows ──
    // Takes over what the desktop has if the options follow it; otherwise only its fog, and that
    // with `force_fog` alone. Then edges, sun, fog and Reapplied() follow.
    static void UpdateOptions(bool force_fog = false);
    static void AdjustDisplayQuality();       // after a change of shadows, light or contrast
    static void EdgeStyleSwitch(bool enable); // on: as they were when they went off
    static void _UnsetFollowsSketchup() { Current().options_follows_sketchup = false; }

    // ── Sun ──
    static engine::Quaternion GetOptionSunDirectionClampedToHorizon();
    // None: the one chosen before, and the first time the present one.
    static void SetupSunDirectionManual(std::optional<engine::Quaternion> sun);
    // What isn't finite, and years beyond 1 to 9999, change nothing.
    static void SetupShadowTime(double seconds_since_1970);
    static void SetupGroundPosition(const GroundPosition& place); // beyond a pole: none
    static void ClearShadowTime();                                // and the place
    // Where it stands at that time and place; nothing without one of them.
    static void UpdateSunPositionFromGroundPosition();

    // ── News for upper rooms ──
    static engine::Event<>& Reapplied();       // at the end of UpdateOptions
    static engine::Event<>& HideRestChanged(); // the desktop has changed it

private:
    static void _UpdateOptionsFromSketchup(const Model& model);
};
