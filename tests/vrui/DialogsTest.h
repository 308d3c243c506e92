/*
 * Gives dialog tests a head, two hands and the objects that dialogs look for, without the real
 * tools. The fixture feeds changes to a scripted device and steps frames; dialogs reach the
 * recording tools through what is offered, and a test reads there what they asked. Setting up goes
 * from device and offers to the rig, the named objects and last the loader. Input is seen only
 * when a frame runs, so the gestures step frames between their changes.
 */
#pragma once
// The main scene as far as dialogs need it, a scripted headset, and tools that write down what
// dialogs ask of them.

#include "core/Offered.h"
#include "core/RunTest.h"
#include "engine/ui/Controls.h"
#include "engine/xr/ScriptedDevice.h"
#include "model/Model.h"
#include "model/TestSteps.h"
#include "vrui/Controller.h"
#include "vrui/Pelmora.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/PopupMenu.h"
#include "vrui/ToolFrame.h"

// Answers for the tool frame and the startup steps at once. It writes down suspend and restore in
// the order of the calls and keeps the matching state; requests that do not matter to dialogs do
// nothing.
struct TestTools : ToolFrame, TestSteps {
    std::vector<std::string> asked;
    // A test sets it by hand; no real geometry is looked at.
    bool suspended = false, over = false; // over: what CtrlIsOver answers

    // The argument is not recorded: either value is noted as "suspend".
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
    void AddDialogTool(PopupDialogCanvas&) override {}
    engine::Ref<PopupMenu> PopupMenuPrefab() const override
    {
        return engine::Resource<PopupMenu>("Dialogs/PopupMenu");
    }
    void StartCustomizing() override {}
};

class DialogsTest : public RunTest {
protected:
    DialogsTest() // head at (0, 1.7, 0), looking along +Z
    {
        using namespace engine;
        auto scripted = std::make_unique<ScriptedDevice>();
        // Taken before the move, since the unique pointer is empty afterwards.
        device = scripted.get();
        device->Change(HeadChange{.position = Vector3(0, 1.7f, 0)});
        UseDevice(std::move(scripted));
        // Offered before the rig and the loader exist, so that whatever starts with them already
        // finds the tools.
        Offer<ToolFrame>(&tools);
        Offer<IStartupSteps>(&tools);
        // The order matters: the light below is hung under made[2], the static lighting.
        made = {Instantiate(Resource<SceneObject>("XR Rig")),
                SceneObject::Create("Static Geometry"), SceneObject::Create("Static Lighting")};
        SceneObject::Create("Directional Light", made[2]->transform)->Add<Light>();
        Display::seen = false;     // no test looks at colours
        Pelmora::GetControllers(); // hands are followed from here on
        auto loader = SceneObject::Create("SceneLoader");
        // Inactive while the component is added and its paths are set, so it wakes up only with
        // them in place. Added to an active object, it could start with no paths.
        loader->SetActive(false);
        loader->Add<SceneLoader>()->resourcePaths = {"model", "core", "render", "vrui"};
        loader->SetActive(true);
        Frames(3);
    }
    ~DialogsTest() override
    {
        // Goes through the roots of all scenes instead of made, because dialogs and the loader add
        // objects that are not listed there.
        for (int i = 0; i < engine::Scenes::Count(); ++i)
            for (auto& root : engine::Scenes::At(i).Roots())
                engine::DestroyNow(root);
        // Runs one more frame in which no time passes, so that leftovers of this test are dealt
        // with before the next begins.
        engine::Frame::Step(0);
    }

    static void Frames(int count = 1, double seconds = 1 / 72.0)
    {
        for (int i = 0; i < count; ++i)
            engine::Frame::Step(seconds);
    }
    Controller& Hand(int index = 1) { return *Controller::GetController(index); }
    // A hand with its tip there, unturned or by that yaw.
    void TipAt(engine::Vector3 place, int hand = 1, float yaw = 0)
    {
        // The offset from hand to tip turns with the hand, so it is rotated before it is taken
        // off. Unturned, a tip at (0, 1, 0.5) puts the hand at (0, 1.006, 0.438).
        const engine::Quaternion turn = engine::Euler({0, yaw, 0});
        Change({.position = place - turn * engine::Vector3(0, -0.006f, 0.062f),
                .rotation = turn,
                .tracked = true},
               hand);
    }
    void Change(const engine::HandChange& change, int hand = 1) { device->Change(hand, change); }
    // Sets the trigger alone; Click counts on the hand staying where TipAt put it.
    void Trigger(bool down, int hand = 1) { Change({.trigger = down ? 1.0f : 0.0f}, hand); }
    // Touches it for a frame, presses, and releases.
    void Click(engine::Ref<engine::SceneObject> element, int hand = 1)
    {
        // The frame before the press lets the element notice the hand; a press in the same frame
        // as the arrival would be another case.
        TipAt(Middle(element), hand);
        Frames();
        Trigger(true, hand);
        Frames();
        Trigger(false, hand);
        Frames();
    }

    static engine::Vector3 Middle(engine::Ref<engine::SceneObject> element)
    {
        const auto area = element->transform.As<engine::RectTransform>()->Area();
        return element->transform->PointToWorld(
            {area.x + area.width / 2, area.y + area.height / 2, 0});
    }
    // The active button with that label; throws when there is none.
    static engine::Ref<engine::SceneObject> ButtonWith(std::string_view label)
    {
        // The label has to match exactly, and the first button found wins when several read the
        // same.
        for (auto& button : engine::FindAll<engine::Button>())
            for (auto& text : button->object->Below<engine::Text>())
                if (text->text == label)
                    return button->object;
        throw std::runtime_error("no button reads " + std::string(label));
    }
    static engine::Ref<PopupDialogCanvas> OpenCanvas() // of the latest dialog; none
    {
        auto all = engine::FindAll<PopupDialogCanvas>();
        return all.empty() ? engine::Ref<PopupDialogCanvas>() : all.back();
    }

    // Offered by address. The destructor's body destroys the scene's objects while this member is
    // still alive, so they can call it to the last.
    TestTools tools;
    // Not owned here; it is valid as long as the device handed to UseDevice lives.
    engine::ScriptedDevice* device;
    std::vector<engine::Ref<engine::SceneObject>> made;
};

// Compares the distance between the points, not each coordinate, and a distance equal to the limit
// fails.
inline void ExpectNear(engine::Vector3 a, engine::Vector3 b, float within = 1e-4f)
{
    EXPECT_LT(glm::distance(a, b), within)
        << a.x << " " << a.y << " " << a.z << " is not " << b.x << " " << b.y << " " << b.z;
}
