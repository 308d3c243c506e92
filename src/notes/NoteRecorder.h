#pragma once
// Draws one stroke after the hand, from its press on. Main thread.

#include "notes/NoteLines.h"
#include "tools/framework/INoteRecorder.h"

class NoteRecorder final : public INoteRecorder {
public:
    // Metres in the room from point to point.
    explicit NoteRecorder(float interval_distance) : interval_distance(interval_distance) {}
    void StartRecording(engine::Vector3 start_pt, engine::Color color, PositionGetter pos_getter,
                        bool draw_straight_lines) override;
    void Drag(Controller& follow_ctrl) override;
    void Accept() override;
    void Cancel() override {}

private:
    float interval_distance;
    std::vector<engine::Vector3> recorded_points; // the last one still follows the hand
    engine::Color drawing_color;
    PositionGetter pos_getter;
    bool draw_straight_lines = false;
};
