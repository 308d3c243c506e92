#pragma once
// Draws one stroke after the hand, from its press on. Main thread.

#include "notes/NoteLines.h"
#include "tools/framework/INoteRecorder.h"
#include "wire/KApplyGeometry.h"

class NoteRecorder final : public INoteRecorder {
public:
    // The record that closes its edit; metres in the room from point to point.
    NoteRecorder(std::shared_ptr<const KApplyGeometry> apply_draw_note, float interval_distance)
        : apply_draw_note(std::move(apply_draw_note)), interval_distance(interval_distance)
    {
    }
    void StartRecording(engine::Vector3 start_pt, engine::Color color, PositionGetter pos_getter,
                        bool draw_straight_lines) override;
    void Drag(Controller& follow_ctrl) override;
    void Accept() override;
    void Cancel() override {}

private:
    std::shared_ptr<const KApplyGeometry> apply_draw_note;
    float interval_distance;
    std::vector<engine::Vector3> recorded_points; // the last one still follows the hand
    engine::Color drawing_color;
    PositionGetter pos_getter;
    bool draw_straight_lines = false;
};
