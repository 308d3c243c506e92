#include "vrui/TouchPadScroll.h"

#include "vrui/HandsTest.h"

using namespace engine;

TEST_F(HandsTest, AFlickRunsOnAndAStandingClockDoesNoHarm)
{
    TouchPadScroll scroll;
    float sum = 0;
    auto frame = [&](float thumb, bool touched, double seconds) {
        right().raw.touchpad_touched = touched;
        right().raw.touchpad_or_joystick_position = {0, thumb};
        Step(seconds);
        return scroll.Handle(Hand(1)).y;
    };
    for (int i = 0; i <= 18; ++i) // almost across the pad in a quarter of a second
        sum += frame(-0.9f + 0.1f * float(i), true, i % 5 == 4 ? 0 : 1 / 64.0);
    EXPECT_NEAR(sum, 1.8f * 2.5f, 1e-3f);

    EXPECT_EQ(frame(0, false, 0), 0);
    float last = frame(0, false, 1 / 64.0);
    EXPECT_GT(last, 0.05f);
    int frames = 0;
    for (float way; (way = frame(0, false, 1 / 64.0)) != 0; last = way, ++frames)
        ASSERT_LT(way, last);
    EXPECT_GT(frames, 10);

    frame(0, true, 1 / 64.0);
    EXPECT_EQ(frame(0.09f, true, 1 / 64.0), 0); // not far enough
    EXPECT_NEAR(frame(0.11f, true, 1 / 64.0), 0.275f, 1e-4f);
    EXPECT_EQ(frame(0, false, 1 / 64.0), 0); // lifted at rest
}
