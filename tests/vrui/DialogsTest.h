#pragma once
// The main scene as far as dialogs need it, a scripted headset, and tools that write down what
// dialogs ask of them.

#include "core/Offered.h"
#include "core/RunTest.h"
#include "core/StartupSteps.h"
#include "engine/ui/Controls.h"
#include "engine/xr/ScriptedDevice.h"
#include "model/Model.h"
#include "vrui/Controller.h"
#include "vrui/Pelmora.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/ToolFrame.h"

struct TestTools : ToolFrame, IStartupSteps {
    std::vector<std::string> asked;
    bool suspended = false;
    bool over = false;                                 // what CtrlIsOver answers
    std::vector<engine::Ref<PopupDialogCanvas>> given; // to the dialog tool

    void SuspendControllersUpdate(bool) override
    {
        asked.push_back("suspend");
        suspended = true;
    }
    void RestoreControllersUpdate() override
    {
        asked.push_back("restore");
        suspended = false;
    }
    bool ControllersUpdateWasSuspended() const override { return suspended; }
    void TemporarilyHideOverlays() override {}
    bool CtrlIsOver(Controller&, const PopupDialogCanvas&) const override { return over; }
    void AddDialogTool(PopupDialogCanvas& canvas) override { given.push_back(&canvas); }
    engine::Ref<PopupMenu> PopupMenuPrefab() const override;
    void StartCustomizing() override {}

    engine::Ref<engine::Transform> HeadTransform() override;
    engine::Ref<engine::SceneObject> InitializeWarehouse() override;
    void RegisterPrefabs(engine::Ref<engine::Object>, const std::string&) override {}
    void RegisterDone() override {}
    engine::Ref<engine::Transform> ModelRoot() override;
    void ShowOnlyInWarehouse(engine::Ref<engine::SceneObject>) override {}
    void InitializeTools() override {}
    void EnterWarehouse() override {}
};

class DialogsTest : public RunTest {
protected:
    DialogsTest(); // head at (0, 1.7, 0), looking along +Z
    ~DialogsTest() override;

    static void Frames(int count = 1, double seconds = 1 / 72.0);
    Controller& Hand(int index = 1) { return *Controller::GetController(index); }
    // An unturned hand with its tip there.
    void TipAt(engine::Vector3 place, int hand = 1);
    void Change(const engine::HandChange& change, int hand = 1) { device->Change(hand, change); }
    void Trigger(bool down, int hand = 1) { Change({.trigger = down ? 1.0f : 0.0f}, hand); }
    // Touches it for a frame, presses, and releases.
    void Click(engine::Ref<engine::SceneObject> element, int hand = 1);

    static engine::Vector3 Middle(engine::Ref<engine::SceneObject> element);
    // The active button with that label; throws when there is none.
    static engine::Ref<engine::SceneObject> ButtonWith(std::string_view label);
    static engine::Ref<PopupDialogCanvas> OpenCanvas(); // of the latest dialog; none

    TestTools tools;
    engine::ScriptedDevice* device;
    engine::Ref<engine::SceneObject> rig;
};
