#pragma once
// The drape tool: projects a shape, the selection and what is under the hand, onto whatever lies in
// the direction in which the hand drags. There the edges divide the faces.

#include "tools/drawing/DrapePathFinder.h"
#include "tools/drawing/DrawingTool.h"

class T_Drape : public DrawingTool {
public:
    enum class EStampMode { Drape = 0, OrthogonalStamp = 2 }; // the second one also builds walls

    // ── Set in the template ──
    engine::Ref<engine::Material> projMat;

    static EStampMode GetStampMode();
    static void SetStampMode(EStampMode mode);

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void DeactivateLocalSelection() override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    struct Drape {
        DrapePathFinder finder;
        InputPointRef guide; // at the finder's source
    };
    bool StartMovement(const Pick& closest);
    static DrapePathFinder::Shape ShapeOf(const std::vector<Pick>& picks);

    PerUse<Drape> drape{*this};
};
BOOST_DESCRIBE_STRUCT(T_Drape, (ToolBase), (projMat))
