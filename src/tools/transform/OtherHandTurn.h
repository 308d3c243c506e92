#pragma once
// What the free hand does to geometry that the other one drags: it turns it about the upright or a
// level axis, or scales it, always around the dragged point. In "auto" its movement tells which of
// the three is meant.
//
// Points are in the model. Main thread.

#include <optional>

#include "tools/snapping/SnappingTool.h"

class OtherHandTurn {
public:
    enum class RotMode { None, Horizontal, Vertical, Scale, Auto, Teleport };
    enum class RotStep { PressedDownNoMove, PressedDownMoving, ReleasedMoving, Stopped };
    struct Look { // set in the tool's template
        engine::Ref<engine::Material> hint, thin, thick;
        engine::Ref<O_Pointer> rotate, scale;
    };

    // Preference "unity_move_rot_mode"; any other text stands for Auto.
    static RotMode GetAvailableRotMode();
    static void SetAvailableRotMode(RotMode mode);

    bool IsActive() const { return current != RotMode::None; }
    bool IsStopped() const { return IsActive() && step == RotStep::Stopped; }
    bool FollowsWithoutPress() const { return IsActive() && step == RotStep::ReleasedMoving; }
    void End() { current = RotMode::None; }

    struct Frame {
        Vector3d source, dragged; // where the geometry was taken, and where that point is now
        Vector3d other_point;     // what the other hand is at
        bool over_label = false;  // its trigger goes to the distance label
    };
    // In each frame of the drag; a turn or scaling about the origin.
    Matrix4x4d Follow(Controller& other, const Frame& frame, const Look& look);

private:
    void Press(RotMode mode, const Vector3d& arm, bool can_start);
    void Move(RotMode mode, Controller& other, const Frame& frame, const Look& look);
    RotMode Recognize() const;
    std::optional<Vector3d> Axis() const; // none: scaling, or no axis can be told
    Matrix4x4d Scale(const Frame& frame, const Look& look) const;
    Matrix4x4d Turn(const Vector3d& axis, const Frame& frame, const Look& look) const;
    static void DrawIcons(RotMode mode, const std::optional<Vector3d>& axis, Controller& other,
                          const Frame& frame, const Look& look);

    RotMode current = RotMode::None;
    RotStep step = RotStep::PressedDownNoMove;
    Vector3d start, now; // from the dragged point to the hand
};
