// The engine's device alone, in this very process.

#include "engine/frame/Frame.h"
#include "engine/platform/Preferences.h"
#include "engine/xr/Xr.h"
#include "headset/TestHeadset.h"

using namespace engine;

namespace {

// The device under test lives in the test's own process, so a test talks to it from two sides.
// Say() changes what the simulated headset does, Frames() lets the engine notice, and then
// TheDevice() or Reported() shows what came of it. The TestHeadset base is built first, so the
// headset stands before the constructor asks for a device.
class OpenXr : public TestHeadset, public testing::Test {
protected:
    // Whoever asks for OpenXR takes a simulation, too.
    explicit OpenXr(Json at_first = {{"system", "Simulated HMD"}}) : TestHeadset(at_first)
    {
        Settings::Put("xr", "openxr");
        UseDevice(nullptr);
        TheDevice();
    }
    ~OpenXr() override
    {
        // This body runs before the TestHeadset base is destroyed, so the device is let go while
        // its headset still stands.
        UseDevice(nullptr);
        Settings::Put("xr", "none");
    }
    void Frames(int n)
    {
        for (int i = 0; i < n; i++) {
            Frame::pace();
            // A fixed step makes n frames the same stretch of engine time on each run, however
            // long they really take.
            Frame::Step(Frame::FIXED_STEP);
        }
    }
    HandState Left(const Json& line)
    {
        Say(line);
        Frames(1);
        return TheDevice().Hand(0);
    }
};
struct PlainOpenXr : OpenXr {
    // This list replaces the default one, so the "system" entry is not given here.
    PlainOpenXr() : OpenXr({{"stage", false}, {"modes", {"opaque"}}}) {}
};

} // namespace

TEST_F(OpenXr, SaysWhenThePersonLeavesAndReturns)
{
    std::vector<std::string> heard;
    const auto focus =
        Frame::on_focus.Add([&](bool on) { heard.push_back(on ? "focus" : "no focus"); });
    const auto pause =
        Frame::on_pause.Add([&](bool on) { heard.push_back(on ? "pause" : "go on"); });
    Say({{"left", {{"tracked", true}}}});
    const struct {
        Json say;
        std::vector<std::string> heard;
        bool seen, hand;
    } steps[] = {
        {{{"state", "focused"}}, {"focus"}, true, true},
        {{{"state", "visible"}}, {"no focus"}, true, false},
        {{{"state", "synchronized"}}, {}, false, false},
        {{{"state", "focused"}}, {"focus"}, true, true},
        {{{"render", false}}, {}, false, true},
        {{{"state", "idle"}, {"render", true}}, {"no focus", "pause"}, false, false},
        {{{"state", "focused"}}, {"go on", "focus"}, true, true},
        {{{"lose", "session"}}, {"no focus", "pause"}, false, false},
    };
    for (const auto& step : steps) {
        heard.clear();
        Say(step.say);
        Frames(10);
        EXPECT_EQ(heard, step.heard) << step.say;
        EXPECT_EQ(Display::seen, step.seen) << step.say;
        EXPECT_EQ(TheDevice().Hand(0).tracked, step.hand) << step.say;
        EXPECT_TRUE(TheDevice().Present());
    }
    // Nothing is said to the headset after the lost session: these 360 frames alone have to bring
    // the hand back.
    Frames(5 * 72);
    EXPECT_TRUE(TheDevice().Hand(0).tracked) << "it has looked again by itself";
    // Both callbacks hold a reference to the local heard, so they must go before the test returns.
    Frame::on_focus.Remove(focus);
    Frame::on_pause.Remove(pause);
}

TEST_F(OpenXr, ACallThatFailsIsSaidOnceAndTheNextFrameRuns)
{
    auto camera = SceneObject::Create("Head")->Add<Camera>();
    camera->object->tag = "MainCamera";
    Say({{"left", {{"tracked", true}}}});
    int errors = 0;
    const auto listening =
        Log::Listen([&](const LogLine& line) { errors += line.level == LogLevel::Error; });
    for (const char* call : {"WaitFrame", "BeginFrame", "LocateSpace", "LocateViews", "SyncActions",
                             "AcquireImage", "WaitImage", "ReleaseImage", "EndFrame"}) {
        SCOPED_TRACE(call);
        errors = 0;
        Say({{"fail", call}});
        Frames(3);
        // The call went on failing for three frames, and still a single error is allowed.
        EXPECT_EQ(errors, 1);
        Say({{"fail", ""}});
        Frames(2);
        EXPECT_EQ(Reported("frame").back()["layers"], 1);
        EXPECT_TRUE(TheDevice().Hand(0).tracked);
    }
    Log::Unlisten(listening);
    // Other tests share this process, and one of them counts on there being no camera.
    DestroyNow(camera->object);
}

TEST_F(OpenXr, ATremblingFingerDoesNotClick)
{
    Say({{"left", {{"tracked", true}}}});
    Frames(5);
    // The order matters, as 0.45 comes twice. From a released button it does not press; 0.5 does.
    // After that 0.45 and 0.4 still hold, and only 0.39 lets go.
    for (auto [value, pressed] :
         {std::pair(0.45, false), {0.5, true}, {0.45, true}, {0.4, true}, {0.39, false}}) {
        const HandState hand =
            Left({{"inputs", {{"left/trigger/value", value}, {"left/squeeze/value", value}}}});
        EXPECT_EQ(hand.grip, pressed) << value;
        EXPECT_EQ(hand.trigger_button, pressed) << value;
        EXPECT_FLOAT_EQ(hand.trigger, float(value));
        EXPECT_FALSE(hand.touch);
    }
    EXPECT_EQ(Left({{"inputs", {{"left/thumbstick/x", -0.5}, {"left/thumbstick/y", 1}}}}).stick,
              Vector2(-0.5f, 1));
    // A strength of 2 is asked for, and the headset must get 1, the most that is allowed.
    TheDevice().Pulse(0, 2, 0.1f);
    EXPECT_EQ(Reported("pulse").back()["strength"], 1);
}

TEST_F(OpenXr, AsksForTheBoundaryOnceAndKnowsItAsSoonAsThereIsOne)
{
    Say({{"bounds", Json::array()}});
    Frames(3); // until the headset has told all of its news
    const size_t asked = Reported("bounds").size();
    // The loop's increment runs a frame, so the boundary is asked for on five successive frames,
    // while the headset may see just one more query.
    for (int i = 0; i < 5; ++i, Frames(1))
        EXPECT_TRUE(TheDevice().Boundary().empty());
    EXPECT_EQ(Reported("bounds").size(), asked + 1);
    // These are width and depth around the origin: 2 by 3 gives corners at x = ±1 and z = ±1.5.
    Say({{"bounds", {2, 3}}});
    Frames(1);
    EXPECT_THAT(TheDevice().Boundary(),
                testing::UnorderedElementsAre(Vector3(1, 0, 1.5f), Vector3(1, 0, -1.5f),
                                              Vector3(-1, 0, 1.5f), Vector3(-1, 0, -1.5f)));
}

TEST_F(PlainOpenXr, NeedsNoStageAndNoSightOfTheRoom)
{
    TheDevice().SetBlend(Blend::Alpha);
    Frames(5);
    EXPECT_FLOAT_EQ(TheDevice().Head().position.y, 1.6f);
    EXPECT_TRUE(TheDevice().Boundary().empty());
    EXPECT_EQ(TheDevice().CurrentBlend(), Blend::Opaque);
    // 1 is OpenXR's own number for the opaque mode, so the wish for Alpha did not reach the frame
    // either.
    EXPECT_EQ(Reported("frame").back()["blend"], 1);
    EXPECT_EQ(Reported("frame").back()["layers"], 0) << "there is no camera";
}
