#pragma once
// The base of every tool. A tool is a component on its icon in the toolbox. While nobody uses one,
// each hand is offered to the tool that it holds (HandleHover); who answers true is in use until
// its trigger says otherwise, and hears HandleDrag each frame, then HandleAccept or HandleCancel.
// One tool is in use at a time, followed by one hand.
//
// To write one, read drawing/T_Pencil.cpp first. What all of them rely on:
// - What a use finds lies in a PerUse, which the driver lets go.
// - Hints and overlays (OverlayDrawing) last one frame: show them anew in each.
// - Both hands may hold one tool. What a hover remembers belongs to a hand (GetAdditionalData).
// - A tool without a drag makes its edit in HandleHover, on the press, and answers false. What
//   shall blink with that edit is drawn under TemporaryHiddenOverlays, or the hover's highlights
//   blink, too: see painting/T_Bucket.cpp.
// - HandleCancel, MoveScrollWheel, ToolMenuCommands, DeactivateLocalSelection and GetStatToolName
//   also come without a use: ask `if (line)` first.
//
// Positions are in the model unless said otherwise. Main thread.

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/Timed.h"
#include "geometry/Geometry.h"
#include "tools/framework/PerUse.h"
#include "tools/framework/TypedLength.h"
#include "tools/overlays/IPick.h"
#include "tools/overlays/OverlayDrawing.h"
#include "tools/overlays/SelectionAssets.h"
#include "vrui/Controller.h"
#include "vrui/PopupMenuItem.h"

class ExecuteOp;
class GrayTool;
class Model;

enum class ETouchpadHighlight {
    Plain,
    Cancel,
    Typing,
    TypingAB,
    MenuIcon,
    MenuIconLeftRight,
    AlmostHiddenController,
    ScrollWheel,
    CancelAndScrollWheel
};

// Of geometry that a tool has hidden to move it: which of its vertices move along, and so are
// nothing to snap to. Always a new table, never a changed one.
using IgnoreVertexTable = std::unordered_map<const FaceEdgeDefinition*, std::vector<bool>>;

class ToolBase : public engine::Component, public OverlayDrawing {
public:
    using AddGrayedToolDelegate =
        std::function<void(engine::Ref<GrayTool> grayed_tool, engine::Ref<GrayTool> parent_tool)>;
    struct Modes {
        bool needs_connection = true; // that accepts edits
        bool is_editing = true;
    };

    // ── What a tool fills in ──
    virtual void InitializeTool() {} // once, when the program starts
    // True: start with this hand now. Never asked of tools that only pages and dialogs start.
    virtual bool HandleHover(Controller& controller);
    virtual void HandleCancel() {}
    virtual void HandleAccept() {}
    virtual bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                         engine::Ref<Controller> other_ctrl)
    {
        return false; // true: a new use begins at once
    }
    virtual void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) {}
    virtual bool AlwaysStopAfterTriggerRelease() { return false; } // no click-move-click
    virtual bool LongPressIsClick() { return false; }              // if the hand rests
    virtual void MoveScrollWheel(Controller& controller, bool up) {}
    // True: the tool uses the stick itself.
    virtual bool HandleCustomJoystick(Controller& controller, bool side_effects, float& sensitivity)
    {
        return false;
    }
    virtual void SerializeExtraOverlays(ISerialization& ser) {}
    virtual void HandleClickToolBoxButton() {}
    virtual void SwitchToToolOnController(Controller& controller) {}
    virtual bool DragClickBothControllers() { return false; } // any hand's press ends it
    virtual Modes EditToolMode() const { return {}; }
    virtual std::string GetStatToolName() const; // its class's name
    virtual bool LocalToolGripDown(Controller& controller) { return false; }
    virtual void PrepareMenuOptions(const AddGrayedToolDelegate& add_tool) {}
    virtual ETouchpadHighlight TouchpadHighlight(Controller& controller)
    {
        return ETouchpadHighlight::MenuIcon;
    }
    virtual bool WorksWithConnection() const;
    virtual bool EnableMenuButton() { return true; } // false: no context menu
    // Asked when the menu button goes down. True: no menu now, the tool opens one itself.
    virtual bool OpensMenuLater(Controller& controller) { return false; }
    virtual std::vector<PopupMenuItem> ToolMenuCommands(Controller& controller) { return {}; }
    virtual void DeactivateLocalSelection() {
    } // the model has changed: what it had found may be gone

    // For a line of its menu, which may be clicked when the tool has gone. Then nothing happens.
    // The use may have ended, too: what needs one asks for it.
    //     ForTool(*this, [](T_Pencil& tool) { if (tool.line) … })
    template <class Tool, class F>
    static auto ForTool(Tool& tool, F run)
    {
        return [tool = engine::Ref<Tool>(&tool), run = std::move(run)](auto&&... values) -> void {
            if (tool)
                std::invoke(run, *tool, std::forward<decltype(values)>(values)...);
        };
    }

    static std::vector<engine::Ref<ToolBase>> FindAllTools();
    template <class T>
    static engine::Ref<T> FindTool()
    {
        for (auto& tool : FindAllTools())
            if (auto found = tool.template As<T>())
                return found;
        return {};
    }

    // ── One use ──
    static void StartUsingTool(ToolBase& tool, Controller& controller,
                               bool wait_for_press_and_release);
    void Cancel();
    void ContinueLockingUsingTool(); // from HandleDrag: goes on, whatever the triggers do
    static void ContinueButSwitchFollowCtrl(Controller& controller);
    static engine::Ref<ToolBase> GetCurrentlyUsedTool(); // or none
    static bool CurrentlyUsingSomeTool() { return bool(GetCurrentlyUsedTool()); }
    bool CurrentlyUsingThisTool() const;
    bool CurrentlyUsingThisToolWith(const Controller& controller) const;
    static engine::Ref<ToolBase> GetToolBaseForController(Controller& controller); // or none
    static engine::Ref<Controller> OtherController(engine::Ref<Controller> followed,
                                                   const Controllers& controllers);

    // ── Presses ──
    static bool PressDown(const Controller& controller); // in the frame in which it goes down
    static bool StillPressingDown(const Controller& controller)
    {
        return controller.triggerPressed();
    }
    static bool PressDownDoubleClick(const Controller& controller); // ask after PressDown
    static void RepeatPressDownNextFrame(const Controller& controller);

    // ── The hand ──
    static Vector3d GetPos(const Controller& controller); // never infinite
    static engine::Quaternion GetRot(const Controller& controller);
    static EMirror GetMirror(const Controller& controller) // the left hand shows icons mirrored
    {
        return controller.index() == 0 ? EMirror::X : EMirror::None;
    }
    static Vector3d ShiftUpwards(const Vector3d& position, engine::Quaternion rotation,
                                 float shift_upwards); // in metres of the world

    // ── The hand that doesn't drag, in this frame ──
    static void OtherHandStays();  // it can't teleport
    static void OtherHandIsBusy(); // nor does it show where it would snap

    // ── Hints, set anew in each frame ──
    struct Hints {
        std::string hint = {}; // at the trigger
        bool others = false;   // those of grip and touchpad, too
        std::string touchpad_hint = {}, joystick_hint = {};
        bool all_hints_disabled = false;
        Controller::CreateCustomHint create_custom_hint = {}; // in place of all the others
    };
    static void CustomHint(Controller& controller, Hints hints);
    template <std::convertible_to<std::string> Text> // a plain overload would want the braces, too
    static void CustomHint(Controller& controller, const Text& hint)
    {
        CustomHint(controller, Hints{.hint = hint});
    }

    // ── Texts at both controllers, until the use ends ──
    void SetTextOnControllersNoWheel(const std::string& rich_text);
    // The wheel turns MoveScrollWheel. No text: the wheel alone.
    void SetTextOnControllersWithWheel(std::optional<std::string> rich_text);
    static void RemoveTextOnControllers();
    void ProcessDefaultControllerWheelOnHover(Controller& controller); // a wheel without a text

    // ── Numbers that people type or read ──
    // The operator: ' ' sets, else '+', '-', '*' or '/'.
    static double ApplyNumber(char op, double current, double value); // never below 0
    // A label with the distance between two points; the other hand may click it and type another.
    // None: it is hidden.
    static engine::Ref<O_TextHint> OverlayDistanceKeypad(engine::Ref<Controller> other_ctrl,
                                                         const Vector3d& p1, const Vector3d& p2,
                                                         TypedLength& length,
                                                         const LengthLook& look = {});
    // The same for a label of the tool's own, with an angle or a factor for example.
    static void AddClickZone(engine::Ref<O_TextHint> texthint, engine::Ref<Controller> other_ctrl,
                             NumberRecognized on_set_number, double input_distance,
                             char initial_op = 0, bool for_angle = false);
    // Without a length the line is greyed.
    static PopupMenuItem DistanceMenuItem(const std::string& text, Controller& controller,
                                          const TypedLength* length);
    // Adds a title and rows of numbers to a menu, the current one ticked.
    static void AddDigitsMenu(std::vector<PopupMenuItem>& items, const std::string& title,
                              const std::vector<std::vector<int>>& rows, int current,
                              std::function<void(int)> on_changed);
    static std::string Distance2Text(double distance, bool use_tilde_if_not_precise = true,
                                     bool extra_precision = false);
    static std::string Area2Text(double area);
    static std::string Volume2Text(double volume);

    // ── Hiding what a tool moves; shown again when its use ends ──
    static void HideTemporarily(const FaceEdgeList& definitions, int mask = 1); // 2: marked
    static void HideTemporarilyIgnoreVertices(const FaceEdgeDefinition& definition,
                                              std::vector<bool> ignore_vertices);
    static void HideTemporarilyIgnoreVertices(IgnoreVertexTable many); // in one step
    static void ShowAllGeometry();
    // From HandleDrag, before Cancel: what is hidden stays until that edit, or the next use, has
    // ended. Without an edit: until the next frame in which no tool is in use.
    static void HideUntilDone(engine::Ref<ExecuteOp> edit);

    // ── Copies of groups that a tool moves ──
    struct Transfer {
        int total_size_limit = 100000; // faces and edges; more are neither copied nor hidden
        bool hide = true, mark = false;
        bool force_hide = false;                                // also when there is no copy
        std::shared_ptr<GroupGeometry> use_cube_if_too_complex; // its box stands in for the copy
    };
    // An object below the model, made from the template; none when there was too much to copy. What
    // it shows comes a little later, and the originals vanish only then.
    static engine::Ref<engine::SceneObject>
    TransferTemporarilyAllContent(const std::vector<std::shared_ptr<GroupGeometry>>& groups,
                                  engine::Ref<engine::MeshHolder> mesh_template,
                                  const Transfer& how);
    // The action runs on the main thread, in every case.
    static void ExtractToNewMesh(AbstractGeometryList geometries, engine::MeshHolder& copy,
                                 std::function<void()> back_in_main_thread = {});

    // ── What is under the hand, and the selection ──
    // Shows the pick, and offers it to the context menu.
    void FlashFlat(Controller& controller, const std::shared_ptr<IPick>& pick, engine::Color color);
    // Of this frame, at its end; all 0: the selection doesn't show.
    static engine::Color& overlay_selection_color();
    // What the tools show, for other users: with the used tool's SerializeExtraOverlays.
    static void SerializeOverlays(ISerialization& ser);

    static Model& model();

private:
    friend class PerUseBase;
    friend class ToolDriver;
    static void _HideTemporarily(Geometry& geometry, const AbstractGeometryList& geometries,
                                 int mask); // under a read lock
    void Tb_ScrollWheelMoved(Controller& controller, float& scroll_y, float from_joystick);

    std::vector<PerUseBase*> found; // fields of the tool
};
BOOST_DESCRIBE_STRUCT(ToolBase, (engine::Component), ())
