/*
 * Steps frames of chosen lengths and checks the rate shown for them.
 */
#include "core/FPSDisplay.h"

#include "core/RunTest.h"

using namespace engine;

namespace {

class FPSDisplayTest : public RunTest {};

} // namespace

TEST_F(FPSDisplayTest, CountsTheFramesOfTheLastSecond)
{
    auto object = SceneObject::Create("FPS");
    object->Add<Canvas>();
    object->Add<FPSDisplay>()->text = RectTransform::Create("Text", object->transform)->Add<Text>();
    auto run = [](int frames, double seconds_each) {
        for (int i = 0; i < frames; ++i)
            Frame::Step(seconds_each);
        return FPSDisplay::CurrentFps();
    };
    // 24 frames of 0.125 seconds last three seconds, so the last second holds 8. The next run also
    // lasts three, which pushes the slower frames out of the count.
    EXPECT_EQ(run(24, 0.125), "8");
    EXPECT_EQ(run(48, 0.0625), "16");
    EXPECT_EQ(run(2, 3), "---") << "frames that take longer than a second";
    EXPECT_EQ(object->Get<FPSDisplay>()->text->text, "--- FPS");
    EXPECT_FALSE(object->Get<Canvas>()->Enabled());
    DestroyNow(object);
}
