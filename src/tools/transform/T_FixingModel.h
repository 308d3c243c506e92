#pragma once
// Fixes the model at one place in the real room, for people who see both. A hand puts an anchor on
// the model, brings it to its place, may put a second one, and turns the model about the first. The
// height stays. The settings page of the scenes starts it; no icon of the toolbox does.
//
// While the model is fixed, whatever else moves it is undone within a quarter of a second.

#include "tools/snapping/SnappingTool.h"

class IFixedModelPage { // that page; it offers itself (core/Offered.h)
public:
    virtual ~IFixedModelPage() = default;
    virtual void ChangedFixedModel() = 0; // fixed, or free again
};

class T_FixingModel : public SnappingTool {
public:
    // ── Set in the template ──
    engine::Ref<O_Pointer> moveArrowsPointer, rotateCenterPointer, rotatePointer;
    engine::Ref<engine::Material> lineMat;

    // The hand places it in four steps. `quick`: it is fixed where it stands.
    static void PositionModelInSpace(Controller& ctrl, bool quick);
    static void ToggleLockToChosenPosition(); // frees it, or brings it back to where it was fixed
    static bool HasSavedFixedPosition();

    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    void HandleCancel() override;
    Modes EditToolMode() const override { return {false, false}; }

private:
    enum class Mode { PlaceAnchor, Translate, PrepareRotation, Rotate };
    struct Pose { // of the model's root, in the world
        engine::Vector3 position{0};
        engine::Quaternion rotation{1, 0, 0, 0};
        float scale = 1;
    };
    struct Fixing {
        Mode mode = Mode::PlaceAnchor;
        Vector3d anchor, second_anchor; // in the model
        Pose before;                    // of the step that a cancel undoes
        bool was_fixed = false;
        bool moved_far_away = false;     // the hand has left the anchor
        bool second_is_usable = false;   // far enough from the first one
        engine::Vector3 anchor_place{0}; // in the world, round which the model turns
    };
    struct Saved;
    static Saved& saved();

    static Pose CurrentPose();
    static void Place(const Pose& pose, bool more_changes_coming);
    static void FixHere();
    static void KeepInPlace(); // in the background, until the model is free
    static void StopKeeping();
    static void TellPage();
    static engine::Task KeepingInPlace();

    void StartFixingModel(Controller& ctrl);
    void Translate(const Vector3d& hand);
    void PrepareRotation(Controller& ctrl, engine::Ref<Controller> other_ctrl);
    void Rotate(const Vector3d& hand);
    void DrawLine(const Vector3d& from, const Vector3d& to) const;
    Vector3d OverlayVerticalLine(const Vector3d& from) const; // where it meets the ground

    PerUse<Fixing> fixing{*this};
};
BOOST_DESCRIBE_STRUCT(T_FixingModel, (ToolBase),
                      (moveArrowsPointer, rotateCenterPointer, rotatePointer, lineMat))
