#pragma once
// Measures, in four ways among which the menu chooses: a laser that tells how far things are,
// lengths from laser point to laser point, lengths and angles by touch, and the guide, a point or
// line to which other tools snap. Nothing of it reaches the desktop.

#include "tools/snapping/LaserFinder.h"
#include "tools/snapping/SnappingTool.h"

class T_TapeMeasure : public SnappingTool {
public:
    class IHandler { // one of the ways, with its last measurement
    public:
        virtual ~IHandler() = default;
        virtual bool Hover(T_TapeMeasure& tm, Controller& ctrl) = 0; // true: a use begins
        virtual void Drag(T_TapeMeasure& tm, Controller& follow_ctrl,
                          engine::Ref<Controller> other_ctrl) = 0;
        virtual void Accept(T_TapeMeasure& tm) {}
        virtual bool AlwaysStopAfterTriggerRelease() { return false; }
    };
    struct HandlerDesc {
        std::unique_ptr<IHandler> (*new_instance)();
        const char *reg_name, *ui_name, *tool_menu_hint;
    };

    // ── Set in the template ──
    engine::Ref<engine::Material> laserHitMat, laserMissMat;
    engine::Ref<O_Pointer> movingGuidePoint, removingGuidePoint;
    engine::Color guideLineColor;

    // In each frame in which there is a guide.
    void AddOverlayExplicitGuidePoint() const;

    // ── For the ways with a laser ──
    std::optional<LaserFinder::ResultDetails> ProjectLaser(Controller& ctrl) const; // draws it
    // What the laser is at: a corner or an edge if it passes near one, else a face.
    struct LaserPick {
        Pick pick; // none: it hits nothing
        std::string hint;
    };
    // `attractor`: the point from which one measures. It draws the pick to what lies nearest to it,
    // or in line with it along an axis.
    LaserPick ProjectLaserOnBorders(Controller& ctrl, std::optional<Vector3d> attractor) const;
    void DrawPointer(Controller& ctrl) const;

    void InitializeTool() override;
    void OnDestroyed() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override { ReloadHandler(); }
    void HandleClickToolBoxButton() override { ReloadHandler(); }
    bool AlwaysStopAfterTriggerRelease() override
    {
        return handler->AlwaysStopAfterTriggerRelease();
    }
    Modes EditToolMode() const override { return {false, true}; }
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    void ChangeSubTool(const HandlerDesc& desc);
    void ReloadHandler();

    const HandlerDesc* current_desc = nullptr;
    std::unique_ptr<IHandler> handler;
    bool handler_dragging = false;
    uint64_t model_begins = 0;
};
BOOST_DESCRIBE_STRUCT(T_TapeMeasure, (ToolBase),
                      (laserHitMat, laserMissMat, movingGuidePoint, removingGuidePoint,
                       guideLineColor))

// The four ways, each in a file of its own.
std::unique_ptr<T_TapeMeasure::IHandler> NewLaserPointer();
std::unique_ptr<T_TapeMeasure::IHandler> NewLaserDistances();
std::unique_ptr<T_TapeMeasure::IHandler> NewTouchMeasuring();
std::unique_ptr<T_TapeMeasure::IHandler> NewGuidePlacing();
