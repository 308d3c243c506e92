#pragma once
// A tool that belongs to a place: a dialog, a loudspeaker, the frame of a camera. A hand inside one
// of its colliders uses it instead of the tool that the hand holds. It stands on the same object as
// the (solid) collider; the ToolBase stands there, too, or above. Main thread.

#include "engine/physics/Physics.h"
#include "tools/framework/ToolBase.h"

class PopupDialogCanvas;

class LocalTool : public engine::Component {
public:
    static constexpr unsigned default_layer_mask = 1; // of the colliders that count
    static constexpr float REACH = 0.035f;            // metres from the hand's tip

    float localToolPriority = 0; // set in the template; of several the highest wins

    virtual engine::Ref<ToolBase> FetchLocalToolBase(Controller& ctrl); // or none
    virtual bool AcceptController(Controller& ctrl) { return true; }

    static std::vector<engine::Ref<engine::Collider>> FindColliders(const Controller& ctrl);
    static std::vector<engine::Ref<engine::Collider>> FindColliders(engine::Vector3 position);
    // One of the colliders at the hand lies below that canvas.
    static bool CtrlIsOver(const Controller& ctrl, const PopupDialogCanvas& pdc);
    static engine::Ref<LocalTool> FromController(Controller& ctrl); // or none
    // Grows in front of the object, so the nearer of two dialogs wins; falls beside its edges.
    float GetLocalToolPriority(engine::Vector3 ctrl_pos) const;

private:
    engine::Ref<ToolBase> local_tool;
};
BOOST_DESCRIBE_STRUCT(LocalTool, (engine::Component), (localToolPriority))
