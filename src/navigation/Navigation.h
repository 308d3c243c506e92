#pragma once
// What moves the person through the model on behalf of others: scenes of the desktop, settings, the
// end of a grip. Each works through transitions (Teleporting.h). Main thread.

#include <memory>
#include <optional>
#include <vector>

#include "model/Model.h"

struct Navigation {
    // "teleport", or a scene: a place with its layers and its sun, each of which may be missing.
    // `v_location`, in inches with Z up: 0 to 2 the place, 3 to 5 the view, 6 above 0: the place is
    // on the floor, 7 above 0: quickly, 8 the scale (0: life size), 9 above 0: turns to the view,
    // 10 below 0: stays here, odd: beside the others of a session.
    static void TeleportCommand(const std::vector<double>& v_location,
                                const std::optional<std::vector<int>>& hidden_layers = {},
                                std::shared_ptr<const QCommand> shadow_info = {});
    static void TeleportCommand(const Model::Scene& scene);
    // For a scene that the desktop was asked to show: its layers and sun come with the desktop's
    // "teleport", or without it after a second.
    static void DelayedUpdateOfTeleportCommand(const Model::Scene& scene);
    static void ForgetDelayedScene(); // it belonged to another model

    static void TeleportOutOfWarehouseNow(); // if the room shows
    // After the model has moved or shall turn about a point of the world: switches between the room
    // and outside if need be. True: with a transition.
    static bool
    WarehouseAppearsOrDisappears(std::optional<engine::Quaternion> target_model_rotation,
                                 std::optional<engine::Vector3> fix_point, bool appears,
                                 bool allow_in_ground);
    // People of a session who are called to one place come to stand around it.
    static void OffsetTeleportPositionToAvoidOverlaps(engine::Vector3& center, float scale);
};
