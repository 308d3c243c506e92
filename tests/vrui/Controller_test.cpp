/*
 * Checks how raw input becomes the state of a hand: when a trigger counts as pressed, how velocity
 * is measured, when the pose is held back, and which buttons count as new presses. Each test
 * writes raw values or moves the tracked object, steps, and reads the hand afterwards. The steps
 * build on one another, since the results depend on earlier frames, so cases cannot be reordered.
 */
#include "HandsTest.h"

using namespace engine;

TEST_F(HandsTest, ATriggerWithAButtonIsReleasedByEasingIt)
{
    // The button stays down throughout and only the pressure changes. Easing from 1 to 0.95
    // already releases, and going back to 1 is a new press, although the button never came up.
    struct Case {
        float pressure;
        bool pressed, went_down;
    } cases[] = {{0.8f, true, true}, {1, true, false}, {0.95f, false, false}, {1, true, true}};
    right().raw.trigger_pressed = true;
    for (auto& c : cases) {
        right().raw.trigger_variable_pressure = c.pressure;
        Step();
        EXPECT_EQ(Hand(1).triggerPressed(), c.pressed) << c.pressure;
        EXPECT_EQ(Hand(1).IsClickingNow(), c.went_down) << c.pressure;
    }
}

TEST_F(HandsTest, AnAnalogTriggerHasHysteresis)
{
    // The same pressure can mean either, depending on what came before. After 0.9 it holds at 0.75
    // and lets go at 0.73. At first 0.62 is enough to press, but after the release 0.65 is not and
    // 0.67 is.
    struct Case {
        float pressure;
        bool pressed;
    } cases[] = {{0.3f, false},  {0.6f, false}, {0.62f, true},  {0.9f, true}, {0.75f, true},
                 {0.73f, false}, {0.5f, false}, {0.65f, false}, {0.67f, true}};
    for (auto& c : cases) {
        right().raw.trigger_variable_pressure = c.pressure;
        Step();
        EXPECT_EQ(Hand(1).triggerPressed(), c.pressed) << c.pressure;
    }
}

TEST_F(HandsTest, VelocityNeedsFiveSamplesAndSurvivesAStandingClock)
{
    // A step without tracking comes first, so that no earlier samples count.
    right().tracked = false;
    Step();
    right().tracked = true;
    for (int frame = 1; frame <= 6; ++frame) {
        // 1/64 of a unit in 1/64 s is a speed of 1. The first four frames still read 0.
        MoveTo({float(frame) / 64, 0, 0});
        Step(1.0 / 64);
        EXPECT_NEAR(Hand(1).velocity().x, frame < 5 ? 0 : 1, 1e-4f) << frame;
    }
    // No time passes here; the last velocity has to stay rather than be divided by zero.
    Step(0);
    EXPECT_NEAR(Hand(1).velocity().x, 1, 1e-4f);
    // One degree in each 1/64 s makes 64 degrees per second, compared in radians.
    for (int frame = 1; frame <= 6; ++frame) {
        manager->objects[1]->transform->SetRotation(Euler({0, float(frame), 0}));
        Step(1.0 / 64);
    }
    EXPECT_NEAR(Hand(1).angularVelocity().y, glm::radians(64.0f), 1e-3f);
}

TEST_F(HandsTest, ThePoseWaitsWhileTheTriggerIsPulled)
{
    MoveTo({0, 1, 0});
    right().raw.trigger_variable_pressure = 0.2f;
    Step();
    Step();
    MoveTo({0.01f, 1, 0});
    // The pull from 0.2 to 0.6 comes together with the move. That step keeps the old place; the
    // next one, at steady pressure, takes the new place.
    right().raw.trigger_variable_pressure = 0.6f;
    Step();
    EXPECT_EQ(Hand(1).position(), Vector3(0, 1, 0));
    Step();
    EXPECT_EQ(Hand(1).position(), Vector3(0.01f, 1, 0));
}

TEST_F(HandsTest, AButtonHeldWhenTrackingReturnsIsNoPress)
{
    right().raw.menu_pressed = true;
    Step();
    EXPECT_TRUE(Hand(1).IsClickingNow());
    right().tracked = false;
    Step();
    EXPECT_FALSE(Hand(1).menuPressed());
    right().tracked = true;
    Step();
    EXPECT_TRUE(Hand(1).menuPressed());
    EXPECT_FALSE(Hand(1).IsClickingNow());
    // The raw button stays down all along: the hand reads as released for one step, then as newly
    // pressed.
    Hand(1).RepressButton(Controller::EControllerButton::Menu);
    Step();
    EXPECT_FALSE(Hand(1).menuPressed());
    Step();
    EXPECT_TRUE(Hand(1).IsClickingNow());
}

TEST_F(HandsTest, StartingAgainKeepsOneHotspot)
{
    Pelmora::_InitTests();
    EXPECT_EQ(manager->objects[0]->transform->ChildCount(), 1);
    // A deque, because the second hand's entry must not move the first one: the reference is used
    // again after it was added.
    std::deque<std::string> slots;
    std::string& first = Hand(0).GetAdditionalData(slots);
    first = "left";
    Hand(1).GetAdditionalData(slots) = "right";
    EXPECT_EQ(first, "left");
}
