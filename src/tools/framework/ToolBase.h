#pragma once
// The base of every tool. A tool is a component on its icon in the toolbox. While nobody uses one,
// each hand is offered to the tool that it holds (HandleHover); who answers true is in use until
// its trigger says otherwise, and hears HandleDrag each frame, then HandleAccept or HandleCancel.
// One tool is in use at a time, followed by one hand. Tools draw with the calls of OverlayDrawing.
//
// Positions are in the model unless said otherwise. Main thread.

#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "core/Timed.h"
#include "geometry/Geometry.h"
#include "tools/overlays/IPick.h"
#include "tools/overlays/OverlayDrawing.h"
#include "tools/overlays/SelectionAssets.h"
#include "vrui/Controller.h"
#include "vrui/PopupMenuItem.h"

class GrayTool;
class Model;
class ToolSelectionUI;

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
    virtual void InitializeTool() {}                      // once, when the program starts
    virtual bool HandleHover(Controller& controller) = 0; // true: start with this hand now
    virtual void HandleCancel() {}
    virtual void HandleAccept() {}
    virtual bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                         engine::Ref<Controller> other_ctrl)
    {
        return false; // true: a new use begins at once
    }
    virtual void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) {}
    virtual bool AlwaysStopAfterTriggerRelease() { return false; } // no click-move-click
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
    virtual std::vector<PopupMenuItem> ToolMenuCommands(Controller& controller) { return {}; }
    virtual void DeactivateLocalSelection() {
    } // the model has changed: what it had found may be gone

    // ── Life ──
    static void InitializeAfterLoading(); // every tool of the toolbox
    static std::vector<engine::Ref<ToolBase>> FindAllTools();
    template <class T>
    static engine::Ref<T> FindTool()
    {
        for (auto& tool : FindAllTools())
            if (auto found = tool.template As<T>())
                return found;
        return {};
    }
    static void ActivateOverlays();
    static void DeactivateOverlays();
    static void ControllersUpdate(const Controllers& controllers); // each frame

    // ── One use ──
    static void StartUsingTool(ToolBase& tool, Controller& controller,
                               bool wait_for_press_and_release);
    void Cancel();
    static void CancelFollowTool();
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

    // ── Modal dialogs ──
    static void SuspendControllersUpdate(bool hide_editing_icons);
    static void RestoreControllersUpdate();
    static bool ControllersUpdateWasSuspended();

    // ── The hand ──
    static Vector3d GetPos(const Controller& controller); // never infinite
    static engine::Quaternion GetRot(const Controller& controller);
    static EMirror GetMirror(const Controller& controller) // the left hand shows icons mirrored
    {
        return controller.index() == 0 ? EMirror::X : EMirror::None;
    }
    static Vector3d ShiftUpwards(const Vector3d& position, engine::Quaternion rotation,
                                 float shift_upwards); // in metres of the world

    // ── Hints, set anew in each frame ──
    struct Hints {
        std::string hint; // at the trigger
        bool others = true;
        bool all_hints_disabled = false;
        std::string touchpad_hint, joystick_hint;
        Controller::CreateCustomHint create_custom_hint;
    };
    static void CustomHint(Controller& controller, const std::string& hint, bool others = false,
                           bool all_hints_disabled = false, const std::string& touchpad_hint = {},
                           const std::string& joystick_hint = {},
                           Controller::CreateCustomHint create_custom_hint = {});
    static const Hints& CurrentHints(const Controller& controller); // as set in this frame
    static bool ShouldShowMenuButton(Controller& controller);
    static ETouchpadHighlight IsCurrentlyTracking(Controller& controller);

    // ── Texts at both controllers, until the use ends ──
    void SetTextOnControllersNoWheel(const std::string& rich_text);
    void SetTextOnControllersWithWheel(const std::string& rich_text); // turns MoveScrollWheel
    static void RemoveTextOnControllers();
    void ProcessDefaultControllerWheelOnHover(Controller& controller); // a wheel without a text

    // ── Numbers that people type or read ──
    // The operator: ' ' sets, else '+', '-', '*' or '/'.
    using NumberRecognized = std::function<void(char op, double value)>;
    static double ApplyNumber(char op, double current, double value); // never below 0
    using Distance2TextFunction = std::function<std::string(double)>;
    // A label with the distance between two points; the other hand may click it and type another.
    static double OverlayDistanceKeypad(engine::Ref<Controller> other_ctrl, const Vector3d& p1,
                                        const Vector3d& p2, bool highlighted,
                                        NumberRecognized on_set_number,
                                        const Distance2TextFunction& distance2text = {},
                                        bool hide_if_zero = false, bool darker = false);
    static void AddClickZone(engine::Ref<O_TextHint> texthint, engine::Ref<Controller> other_ctrl,
                             NumberRecognized on_set_number, double input_distance,
                             char initial_op = 0, bool for_angle = false);
    static PopupMenuItem DistanceMenuItem(const std::string& text, Controller& controller,
                                          double distance, NumberRecognized on_set_number,
                                          bool active = true, bool always_active = false);
    static std::string Distance2Text(double distance, bool use_tilde_if_not_precise = true,
                                     bool extra_precision = false);
    static std::string Area2Text(double area);
    static std::string Volume2Text(double volume);

    // ── Hiding what a tool moves; shown again when its use ends ──
    static void HideTemporarily(const FaceEdgeList& definitions, int mask = 1); // 2: marked
    static void HideTemporarilyIgnoreVertices(const FaceEdgeDefinition& definition,
                                              std::vector<bool> ignore_vertices);
    static void ShowAllGeometry();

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

    void FlashFlat(Controller& controller, const std::shared_ptr<IPick>& pick, engine::Color color);

    // ── This frame's state, for snapping ──
    static Model& model();
    static std::shared_ptr<IPick>& called_find_closest();
    static int& called_custom_hint_and_input_point();
    static bool& called_laserfinder_raytrace();
    static bool& other_ctrl_can_teleport();
    static bool& other_ctrl_show_cross_pointer();
    static std::optional<Vector3d>& other_ctrl_cross_pointer_pos();
    static std::optional<bool>& default_section_plane_pointer_should_be_shown();
    static std::shared_ptr<const IgnoreVertexTable>& temp_ignore_vertices();
    static bool& lock_temp_hidden(); // hidden geometry outlives the use

private:
    static void _HideTemporarily(Geometry& geometry, const AbstractGeometryList& geometries,
                                 int mask); // under a read lock
    static void InitiateTracking(ToolBase& tool, Controller& controller);
    static void TrackMovements(const Controllers& controllers, ToolBase* tool);
    static void Hover(const Controllers& controllers);
    static void Use(const Controllers& controllers);
    static void Drag(ToolBase& tool, engine::Ref<Controller> other);
    static void HandleHoverNotConnected(Controller& controller);
    static void LeaveClickMode();
    static void OtherCtrlTeleportAction(const Controllers& controllers);
    static void CancelOtherCtrlTeleport();
    static void SendCustomHint(Controller& controller);
    static void RestSticks();
    void Tb_ScrollWheelMoved(Controller& controller, float& scroll_y, float from_joystick);
};
BOOST_DESCRIBE_STRUCT(ToolBase, (engine::Component), ())
