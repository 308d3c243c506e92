#pragma once
// The pen. Draws coloured strokes in the air, or by a laser on the plane of a face. The stick, or a
// thumb on the pad, chooses the colour; one of the colours rubs out. In a model that is seen from
// the cloud, the room of the cloud records what it draws.

#include <deque>

#include "render/MaterialCache.h"
#include "tools/framework/INoteRecorder.h"
#include "tools/snapping/LaserFinder.h"
#include "tools/snapping/SnappingTool.h"

class NoteEraser;

class T_Note : public SnappingTool {
public:
    // ── Set in the template ──
    std::vector<engine::Color> allColors; // the first at the bottom of the pad; all 0: the eraser
    engine::Ref<engine::Material> baseMat;
    engine::Ref<O_Pointer> eraseNotePointer, straightLinePointer;
    float recordIntervalDistance = 5e-4f; // metres in the room

    static bool GetLaserMode();
    static void SetLaserMode(bool on);                        // also writes the preference
    static bool ExecuteNoteOperation(const RecordList& edit); // false: not sent

    void InitializeTool() override;
    bool HandleHover(Controller& ctrl) override;
    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    void HandleCancel() override;
    bool AlwaysStopAfterTriggerRelease() override { return true; }
    Modes EditToolMode() const override { return {false, false}; }
    bool WorksWithConnection() const override;
    void HandleClickToolBoxButton() override;
    ETouchpadHighlight TouchpadHighlight(Controller& ctrl) override;
    std::vector<PopupMenuItem> ToolMenuCommands(Controller& ctrl) override;

private:
    class ColorChoice { // of one hand
    public:
        engine::Color color{1, 0, 0, 1};
        void Track(Controller& ctrl, const std::vector<engine::Color>& palette); // each frame
        void Keep();
        void TakeBack();

    private:
        bool TouchIsChoosing(const Controller& ctrl);
        engine::Color saved_color;
        bool change_color = false;
        std::optional<Timed::Time> chooses_from; // of a thumb on the pad
        bool touchpad_was_touched = false;
    };
    struct Start { // where a stroke may begin
        Vector3d point;
        std::optional<AffineSpace::Plane> plane; // on which the laser draws
    };
    struct Stroke {
        std::unique_ptr<INoteRecorder> recorder;
        bool tracking_stylus = false;
    };
    std::optional<Start> HoverWithLaser(Controller& ctrl, engine::Color color);
    Start HoverInTheAir(Controller& ctrl, engine::Color color);
    void DrawPointer(const Vector3d& position, engine::Quaternion rotation, engine::Color color);
    void StartNote(Controller& ctrl, const Start& start, bool stylus);
    static PositionGetter LaserOnPlane(Controller& ctrl, const Start& start, engine::Color color);

    std::deque<ColorChoice> color_choices;
    std::optional<MaterialCache> mcache; // of pointers
    bool draw_straight_line = false;
    PerUse<Stroke> stroke{*this};
};
BOOST_DESCRIBE_STRUCT(T_Note, (ToolBase),
                      (allColors, baseMat, eraseNotePointer, straightLinePointer,
                       recordIntervalDistance))
