#pragma once
// The freehand tool: a line that follows the hand, if wanted within a plane that was chosen where
// it began.

#include "tools/drawing/DrawingTool.h"

class T_FreeHand : public DrawingTool {
public:
    // In which plane lines lie: the person's choice, kept for the next time. Any other number is
    // none, too.
    enum PlaneMode { NO_PLANE = 0, FACE = 1, XY = 2, XZ = 3, YZ = 4 };
    static int SnapToPlane();
    static void SetSnapToPlane(int mode);

    // ── Set in the template ──
    float recordIntervalTime = 0.1f;       // seconds
    float recordIntervalDistance = 0.005f; // metres in the room
    engine::Ref<engine::Material> newCurveMat;

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    struct Stroke {
        std::vector<Vector3d> points;
        std::optional<AffineSpace::Plane> plane;
        Timed::Time last_time; // of the last point
        Vector3d hand;         // in the plane, as last seen
    };
    static void OverlayPlane(const Vector3d& middle, const Vector3d& normal);
    static std::optional<Vector3d> FindNormal(const Controller& ctrl, Pick& closest,
                                              std::string& hint);
    static std::optional<Vector3d> FindNormalNearby(const Controller& ctrl, Pick& closest,
                                                    std::string& hint);

    PerUse<Stroke> stroke{*this};
};
BOOST_DESCRIBE_STRUCT(T_FreeHand, (ToolBase),
                      (recordIntervalTime, recordIntervalDistance, newCurveMat))
