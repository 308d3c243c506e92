/*
 * Draws text and a button from an OnGui handler over the display, reads the display back, and then
 * feeds mouse events to see which of them make a click. Input that is fed shows its effect after
 * the next frame step.
 */
#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "engine/ui/Controls.h"

#include <gtest/gtest.h>

using namespace engine;

class Flat : public Component {
public:
    int clicks = 0;
    void OnGui(ScreenGui& gui) override
    {
        gui.Text({4, 0, 120, 20}, "MMMMMMMM");
        // Button answers whether it was clicked, which adds 1 or 0.
        clicks += gui.Button({4, 30, 60, 20}, "Clear");
    }
};
BOOST_DESCRIBE_STRUCT(Flat, (Component), ())
ENGINE_COMPONENT(Flat)

TEST(ScreenGui, StandsOverThePictureAndTakesClicks)
{
    Display::SetSize(128, 64);
    Ref<SceneObject> object = SceneObject::Create("Flat");
    Ref<Flat> flat = object->Add<Flat>();
    Frame::Step(0);
    Image picture = ReadTexture(Display::Target(), Format::RGBA32);
    auto brightest = [&](int from_top, int to) {
        int found = 0;
        // Image rows count from the bottom and the gui's from the top: 0 to 20 from the top are
        // rows 44 to 63 of 64.
        for (int y = 64 - to; y < 64 - from_top; y++)
            for (int x = 0; x < 128; x++)
                found = std::max<int>(found, picture.pixels[(y * 128 + x) * 4]);
        return found;
    };
    EXPECT_GT(brightest(0, 20), 200);  // letters
    EXPECT_EQ(brightest(21, 29), 0);   // nothing
    EXPECT_GT(brightest(30, 50), 200); // the button's letters
    EXPECT_EQ(brightest(51, 64), 0);

    auto mouse = [](WindowInput::Kind kind, Vector2 pixel) {
        Window::Feed({.kind = kind, .pixel = pixel});
    };
    mouse(WindowInput::MouseDown, {10, 35});
    Frame::Step(0);
    // A press alone is no click; it takes the release over the button too.
    EXPECT_EQ(flat->clicks, 0);
    mouse(WindowInput::MouseUp, {12, 36});
    Frame::Step(0);
    EXPECT_EQ(flat->clicks, 1);
    // The release lands on the button, but the press was at 5, above its top edge at 30.
    mouse(WindowInput::MouseDown, {10, 5}); // beside it
    mouse(WindowInput::MouseUp, {12, 36});
    Frame::Step(0);
    EXPECT_EQ(flat->clicks, 1);
    DestroyNow(object);
}
