#pragma once
// What snapping notes while the tools of one frame ask it. The tool driver begins and ends the
// frame (ISnapping). Main thread.

#include "tools/snapping/Picks.h"
#include "vrui/Controller.h"

struct SnapFrame {
    // ── Hovers ──
    engine::Ref<Controller> hand;    // whose tool is asked now
    Picks::Pick found;               // by its last search
    int offered_points = 0;          // calls of CustomHintAndInputPoint
    int offered_before = 0;          // the hand was asked
    engine::Ref<Controller> resting; // a hand whose tool offered none
    Picks::Pick found_by_resting;
    bool uses_laser = false;

    // ── A drag ──
    std::optional<Vector3d> other_hand; // where it would snap

    bool may_meet_section_plane = false; // some search accepts it

    static SnapFrame& Now();
    void EndHover()
    {
        if (hand && offered_points == offered_before) {
            resting = hand;
            found_by_resting = found;
        }
        hand = nullptr;
        found = nullptr;
    }
};
