/*
 * Drives a camera and two hands from a scripted device instead of a headset, and checks where they
 * stand after each frame. Changes wait until the device latches them, which a frame step does for
 * the device in use and a test does itself for one of its own. The device in use is shared by the
 * whole process, so tests that set it also clear it.
 */
#include "engine/xr/Xr.h"

#include <gtest/gtest.h>

#include "engine/frame/Frame.h"
#include "engine/platform/Preferences.h"
#include "engine/xr/ScriptedDevice.h"

using namespace engine;

namespace {

// 72 steps make one second, so speeds given per second are easy to follow.
constexpr double STEP = 1.0 / 72;

// A root with a head and two hands below it, on a device of its own. The raw pointer is only for
// scripting: UseDevice takes ownership, and the pointer is good until the destructor clears the
// device, after the root is gone.
struct Rig {
    Rig()
    {
        auto owned = std::make_unique<ScriptedDevice>(640, 480);
        device = owned.get();
        UseDevice(std::move(owned));
        root = SceneObject::Create("Rig");
        auto rig = root->Add<XrRig>();
        auto head = SceneObject::Create("Head", root->transform);
        rig->camera = head->Add<Camera>();
        camera = head->transform;
        for (int i : {0, 1}) {
            auto driver = SceneObject::Create(i ? "Right" : "Left", root->transform);
            driver->Add<PoseDriver>()->hand = i;
            hands[i] = driver->transform;
        }
    }
    ~Rig()
    {
        DestroyNow(root);
        UseDevice(nullptr);
    }
    ScriptedDevice* device;
    Ref<SceneObject> root;
    Ref<Transform> camera, hands[2];
};

void ExpectNear(Vector3 a, Vector3 b, float most = 1e-5f)
{
    EXPECT_LT(glm::distance(a, b), most) << a.x << " " << a.y << " " << a.z;
}

} // namespace

TEST(Xr, PosesReachTheRigBeforeTheFirstHandler)
{
    Rig rig;
    rig.root->transform->SetPosition({10, 0, 0});
    // A quarter turn about y carries z onto x: the hand at (0, 1, 2) comes to 10 + 2 = 12 in x.
    // The head has no change yet, so its 1.6 is the height at which the device starts.
    rig.root->transform->SetRotation(Euler({0, 90, 0}));
    Vector3 seen_head, seen_hand;
    // Reads the transforms inside the handler, since a look after the step would not tell whether
    // the poses came before it.
    auto token = Frame::before_render.Add([&] {
        seen_head = rig.camera->Position();
        seen_hand = rig.hands[1]->Position();
    });
    rig.device->Change(1, {.position = Vector3(0, 1, 2), .tracked = true});
    EXPECT_FALSE(rig.device->Hand(1).tracked); // counts from the next frame
    Frame::Step(STEP);
    ExpectNear(seen_head, {10, 1.6f, 0});
    ExpectNear(seen_hand, {12, 1, 0});

    // What isn't tracked stays where it was.
    rig.device->Change(1, {.position = Vector3(5), .tracked = false});
    rig.device->Change({.position = Vector3(5), .tracked = false});
    Frame::Step(STEP);
    ExpectNear(seen_head, {10, 1.6f, 0});
    ExpectNear(seen_hand, {12, 1, 0});
    // The handler holds references to locals of this test, so it must be gone before they are.
    Frame::before_render.Remove(token);
}

TEST(Xr, AHandMovesAndTurnsWhileFramesRun)
{
    Rig rig;
    Frame::Step(STEP);
    // One second at these speeds is 1 unit along x and 90 degrees about y.
    rig.device->Change(0, {.rotation = Euler({90, 0, 0}),
                           .tracked = true,
                           .velocity = Vector3(1, 0, 0),
                           .angular_velocity = Vector3(0, 90, 0)});
    for (int i = 0; i < 72; ++i)
        Frame::Step(STEP);
    ExpectNear(rig.hands[0]->Position(), {1, 0, 0}, 1e-4f);
    // The turn stands on the left of the product: it goes about the axis of the space around the
    // hand, not about the hand's own tilted one.
    EXPECT_LT(AngleDegrees(rig.hands[0]->Rotation(), Euler({0, 90, 0}) * Euler({90, 0, 0})), 0.1f);

    // It stops where it is, and other changes don't disturb it.
    rig.device->Change(0, {.velocity = Vector3(0)});
    rig.device->Change(0, {.trigger = 0.5f});
    // Only the velocity was set to zero. The turning goes on for half a second more, 45 degrees,
    // and ends at 135.
    for (int i = 0; i < 36; ++i)
        Frame::Step(STEP);
    ExpectNear(rig.hands[0]->Position(), {1, 0, 0}, 1e-4f);
    EXPECT_LT(AngleDegrees(rig.hands[0]->Rotation(), Euler({0, 135, 0}) * Euler({90, 0, 0})), 0.1f);
}

TEST(Xr, TheTriggersButtonFollowsUntilItIsGiven)
{
    ScriptedDevice device;
    // Latch stands in for the frame step, as this device isn't the one in use.
    auto button = [&](const HandChange& change) {
        device.Change(0, change);
        device.Latch();
        return device.Hand(0).trigger_button;
    };
    // The button counts as pressed from 0.5 on. Once a change names the button itself, its value
    // holds, and even a full trigger leaves it false.
    EXPECT_EQ(button({.trigger = 0.49f}), false);
    EXPECT_EQ(button({.trigger = 0.5f}), true);
    EXPECT_EQ(button({.trigger_button = false}), false);
    EXPECT_EQ(button({.trigger = 1}), false);
    EXPECT_EQ(device.Hand(0).touch, std::nullopt);
    button({.touch = std::optional<bool>(true)});
    EXPECT_EQ(device.Hand(0).touch, true);
    // An empty value that is given differs from a field left out: it sets touch back to unknown.
    button({.touch = std::optional<bool>()});
    EXPECT_EQ(device.Hand(0).touch, std::nullopt);
}

TEST(Xr, TheLogOfPulsesKeepsWhatWasAsked)
{
    ScriptedDevice device;
    device.Pulse(1, 2.5f, 0.02f);
    auto pulses = device.TakePulses();
    ASSERT_EQ(pulses.size(), 1u);
    // The log doesn't cut the strength down to 1.
    EXPECT_EQ(pulses[0].strength, 2.5f);
    EXPECT_EQ(pulses[0].time, Clock::FrameTime());
    EXPECT_TRUE(device.TakePulses().empty());
}

TEST(Xr, TheSettingsChooseTheDevice)
{
    // With no device set, the next TheDevice chooses one by the settings. That choice then stays,
    // so it is dropped again before the settings change.
    UseDevice(nullptr);
    EXPECT_FALSE(TheDevice().Present());
    UseDevice(nullptr);
    Settings::Put("xr", "scripted");
    Settings::Put("eye_size", "640x480");
    EXPECT_TRUE(TheDevice().Present());
    EXPECT_EQ(TheDevice().EyeTarget().width, 640);
    EXPECT_EQ(TheDevice().EyeTarget().height, 480);
    // A size without a height, a width of zero, and a name that stands for no device: each must
    // throw and not fall back to something else.
    for (auto [key, value] : {std::pair("eye_size", "640"), {"eye_size", "0x5"}, {"xr", "other"}}) {
        UseDevice(nullptr);
        Settings::Put(key, value);
        EXPECT_THROW(TheDevice(), std::runtime_error) << value;
    }
    // Later tests in this process shall not meet the name that throws.
    Settings::Put("xr", "none");
}
