#pragma once
// Adds scenes: each press keeps the person's present view as one. It stays in use until the person
// ends it. The page with the scenes starts it. Main thread.

#include "engine/frame/Task.h"
#include "tools/framework/ToolBase.h"
#include "wire/KBase.h"

class T_PickNewScenes : public ToolBase {
public:
    struct KAddScene : KBase { // in the model, in the desktop's inches and axes
        std::string cmd = "edit_add_scene";
        std::vector<double> eye, target;
        std::vector<double> teleport; // as Navigation::TeleportCommand reads it
    };

    // ── Set in the template ──
    engine::Ref<O_Pointer> captureScenePointer; // looks along +Z

    void StartTool(Controller& ctrl);

    void HandleDrag(Controller& follow_ctrl, engine::Ref<Controller> other_ctrl) override;
    void HandleAccept() override;
    bool ContinueDragAfterAccept(Controller& follow_ctrl,
                                 engine::Ref<Controller> other_ctrl) override;
    bool EnableMenuButton() override { return false; }

private:
    static std::shared_ptr<KAddScene> PresentView();
    static engine::Task Flash(); // as of a camera

    bool more = false; // this use has added one already
};
BOOST_DESCRIBE_STRUCT(T_PickNewScenes, (ToolBase), (captureScenePointer))
BOOST_DESCRIBE_STRUCT(T_PickNewScenes::KAddScene, (KBase), (cmd, eye, target, teleport))
