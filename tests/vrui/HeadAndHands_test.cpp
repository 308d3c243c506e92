// The way from the headset to the program and back, with a scripted one.

#include "vrui/ControllerTracker.h"
#include "vrui/DialogsTest.h"

using namespace engine;

namespace {

class HeadAndHandsTest : public DialogsTest {
protected:
    // What covers the view: the last colour drawn, none when nothing is.
    std::optional<float> FadeAlpha()
    {
        auto quad = Pelmora::GetHeadTransform()->Find("screen fade quad");
        auto material = quad->object->Get<MeshRenderer>()->materials[0];
        return material->Get<Color>("_Color")->a;
    }
    Vector3 Pixel()
    {
        auto target = Owned(RenderTexture::Create({.width = 8, .height = 8, .srgb = true}));
        Camera& eye = *Camera::Main();
        eye.target = target.Get();
        eye.Render();
        const Image image = ReadTexture(target.Get(), Format::RGBA32);
        eye.target = nullptr;
        return {image.pixels[0], image.pixels[1], image.pixels[2]};
    }
};

} // namespace

TEST_F(HeadAndHandsTest, FadesFromWhereTheLastFadeIs)
{
    constexpr double STEP = 1 / 16.0;
    const Color black{0, 0, 0, 1}, clear{0, 0, 0, 0};
    Camera::Main()->clear = Clear::Color;
    Camera::Main()->background = {1, 1, 1, 1};
    Frames(1, STEP);
    const float expected[] = {0, 0.125f, 0.25f, 0.375f, 0.5f, 0.625f, 0.75f, 0.875f, 1, 1};
    Pelmora::FadeToColor(black, 0.5f);
    Camera::Main()->Render(); // this frame's
    for (float alpha : expected) {
        EXPECT_FLOAT_EQ(*FadeAlpha(), alpha);
        Frames(1, STEP);
    }
    EXPECT_EQ(Pixel(), Vector3(0));

    Pelmora::FadeToColor(clear, 0);
    Frames(1, STEP);
    EXPECT_EQ(Pixel(), Vector3(255));
    Pelmora::FadeToColor(black, 0.5f);
    Frames(3, STEP);
    Pelmora::FadeToColor(clear, 0.5f);
    Camera::Main()->Render();
    EXPECT_FLOAT_EQ(*FadeAlpha(), 0.375f);
    Frames(8, STEP);
    EXPECT_EQ(Pixel(), Vector3(255));
}

TEST_F(HeadAndHandsTest, PulsesReachTheDeviceAsAsked)
{
    TipAt({0, 1, 0.4f});
    Frames();
    device->TakePulses();
    Hand().HapticPulse(200);
    Hand().HapticPulse(1000);
    const auto pulses = device->TakePulses();
    ASSERT_EQ(pulses.size(), 2u);
    EXPECT_FLOAT_EQ(pulses[0].strength, 0.4f);
    EXPECT_FLOAT_EQ(pulses[1].strength, 2);
    EXPECT_FLOAT_EQ(pulses[1].seconds, 1 / 36.0f);
}

TEST_F(HeadAndHandsTest, KnowsTheRoom)
{
    Vector2 size;
    EXPECT_FALSE(Pelmora::TryGetPlayAreaSize(size));
    device->SetBoundary({{-1.5f, 0, -1.5f}, {1.5f, 0, -1.5f}, {1.5f, 0, 1}, {-1, 0, 1.5f}});
    EXPECT_TRUE(Pelmora::TryGetPlayAreaSize(size));
    EXPECT_EQ(size, Vector2(1.5f));
}

TEST_F(HeadAndHandsTest, APoseThatIsNoNumberIsNotTracked)
{
    TipAt({0, 1, 0.4f});
    Frames(2);
    EXPECT_TRUE(Hand().isReady());
    const Vector3 before = Hand().position();
    Change({.position = Vector3(NAN, 1, 0)});
    Frames(1);
    EXPECT_FALSE(Hand().isReady());
    EXPECT_EQ(Hand().position(), before);
}

TEST_F(HeadAndHandsTest, StartingAgainUpdatesTheHandsOnceAFrame)
{
    auto listener = SceneObject::Create("Listener")->Add<MeshHolder>();
    int updates = 0;
    Controller::GlobalTracker(listener).onControllersUpdate.Add(
        [&](const Controllers&) { ++updates; });
    Pelmora::_InitTests();
    Frames(3);
    EXPECT_EQ(updates, 3);
}

TEST_F(HeadAndHandsTest, LabelsStandAtTheButtonsOfAHandThatRests)
{
    int labels = 0;
    auto count = [&] {
        labels = 0;
        for (int hand : {0, 1})
            for (auto& text : Hand(hand).object->Below<Text>())
                labels += text->text.starts_with("Press ");
        return labels;
    };
    auto ask = [&] {
        for (int hand : {0, 1})
            Hand(hand).SetControllerHints("Press 1", "Press 2", "Press 3", "Press 4", "Press 5");
    };
    TipAt({-0.2f, 1.2f, 0.5f}, 0);
    TipAt({0.2f, 1.2f, 0.5f}, 1);
    Frames(8);
    ask();
    Frames(30);
    EXPECT_EQ(count(), 0);
    Frames(30);
    ask(); // the same: nothing begins anew
    EXPECT_EQ(count(), 10);
    Change({.velocity = Vector3(1, 0, 0)});
    Frames(10);
    EXPECT_EQ(count(), 5);
    for (int hand : {0, 1})
        Hand(hand).SetControllerHints("", "", "", "", "");
    Frames(2);
    EXPECT_EQ(count(), 0);
}
