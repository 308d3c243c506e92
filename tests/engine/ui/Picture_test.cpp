/*
 * Draws small dialogs through the camera of a Hand, reads the target back and compares single
 * pixels with the colours that were set. Each picture needs a frame step first, then Render, then
 * ReadTexture. One test sets up a full dialog and keeps its picture, and the other draws the same
 * canvas before and after an object is destroyed.
 */
#include <gtest/gtest.h>

#include "Hand.h"
#include "engine/KeepPicture.h"

using namespace engine;

// A dialog with every control and text in several styles, as a person sees it.
TEST(Picture, ShowsADialogWithEveryControl)
{
    Hand hand(480, 360);
    hand.dialog->Add<Picture>()->color = {0.16f, 0.18f, 0.22f, 1};
    // Puts words where Panel would put a picture: the Picture that Panel adds is destroyed at
    // once, so the Text stands without a ground of its own. Corners count from the lower left of
    // the parent, or of the dialog if none is given.
    auto text = [&](std::string words, Vector2 min, Vector2 max, TextStyle style = {},
                    Ref<Transform> parent = {}) {
        auto object = hand.Panel(words.substr(0, 8), min, max, parent);
        DestroyNow(object->Get<Picture>());
        auto made = object->Add<Text>();
        made->text = words;
        made->style = style;
        return made;
    };
    TextStyle title;
    title.size = 24;
    title.align = Align::MiddleCenter;
    text("Rendering <color=#8cf>options</color>", {0, 316}, {480, 352}, title);
    text("<b>Bold</b>, <i>italic</i>, <size=20>large</size>, <color=orange>orange</color>, 3 < 4: "
         "a line "
         "that is too long for its place goes on below.",
         {20, 250}, {300, 310});

    auto button = hand.Panel("OK", {20, 20}, {120, 50})->Add<Button>();
    button->object->Get<Picture>()->color = {0.2f, 0.45f, 0.8f, 1};
    TextStyle middle;
    middle.align = Align::MiddleCenter;
    // The same 100 by 30 as the button, from its own corner, so that the middle of the text is the
    // middle of the button.
    text("OK", {0, 0}, {100, 30}, middle, button->transform);

    auto toggle = hand.Panel("Toggle", {20, 210}, {40, 230})->Add<Toggle>();
    toggle->mark = hand.Panel("Mark", {4, 4}, {16, 16}, toggle->transform)->Get<Picture>();
    toggle->mark->color = {0.2f, 0.45f, 0.8f, 1};
    toggle->Set(true);
    text("Shadows", {50, 210}, {200, 230});

    auto slider = hand.Panel("Slider", {20, 175}, {220, 185})->Add<Slider>();
    slider->object->Get<Picture>()->color = {0.4f, 0.4f, 0.45f, 1};
    slider->fill =
        hand.Panel("Fill", {0, 0}, {0, 0}, slider->transform)->transform.As<RectTransform>();
    // Stretched over the slider with no offsets, the fill's size comes from its anchors alone.
    slider->fill->SetAnchors({0, 0}, {1, 1});
    slider->fill->SetOffsets({0, 0}, {0, 0});
    slider->fill->object->Get<Picture>()->color = {0.3f, 0.7f, 0.4f, 1};
    // The slider runs from 20 to 220, so 0.6 of its 200 pixels ends the fill at 20 + 120 = 140.
    // The pixels tested at 100 and 180 lie on either side.
    slider->Set(0.6f);

    auto field = hand.Panel("Field", {20, 130}, {220, 156})->Add<InputField>();
    field->label = text("", {6, 4}, {196, 24}, {}, field->transform);
    field->label->color = {0, 0, 0, 1};
    field->Set("Wall 3");
    field->Focus(true);
    // From 0 to 4 covers "Wall" in "Wall 3", so the picture shows a selection as well as a caret.
    field->anchor = 0;
    field->caret = 4;

    auto view = hand.Panel("View", {320, 20}, {460, 300});
    view->Get<Picture>()->color = {0.1f, 0.11f, 0.13f, 1};
    view->Add<Mask>();
    // 400 high in a view of 280: the tops agree, and 120 pixels hang out below.
    auto content = hand.Panel("Content", {0, -120}, {140, 280}, view->transform);
    DestroyNow(content->Get<Picture>());
    for (int i = 0; i < 20; ++i) {
        // Rows of 20 pixels from the top down: the first spans 380 to 400, the twentieth 0 to 20.
        auto line = text("Layer " + std::to_string(i + 1), {8, 380 - i * 20.0f},
                         {140, 400 - i * 20.0f}, {}, content->transform);
        if (i % 4 == 0)
            line->object->Add<Outline>()->color = {0.8f, 0.2f, 0.2f, 1};
    }
    // Scrolled up by 30, the first row stands at 310 to 330 of the dialog, above the view's top
    // edge at 300. Without the mask it would show near the pixel (400, 310) tested below.
    content->transform->SetLocalPosition(content->transform->LocalPosition() + Vector3(0, 30, 0));

    Frame::Step(0.01);
    hand.camera->clear = Clear::Color;
    hand.camera->Render();
    Image image = ReadTexture(hand.camera->target, Format::RGBA32);
    KeepPicture(image, "controls");
    auto pixel = [&](int x, int y) {
        // Four bytes a pixel and rows counted from the bottom, as in Hand. The checked access
        // throws on a pixel outside the image.
        const uint8_t* p = &image.pixels.at(size_t(y * image.width + x) * 4);
        return std::array<int, 3>{p[0], p[1], p[2]};
    };
    // Leaves room for rounding: 0.16 of 255 is 40.8, which is expected as 41.
    auto near = [](std::array<int, 3> a, std::array<int, 3> b) {
        return std::abs(a[0] - b[0]) < 4 && std::abs(a[1] - b[1]) < 4 && std::abs(a[2] - b[2]) < 4;
    };
    EXPECT_TRUE(near(pixel(5, 5), {41, 46, 56}));       // the panel
    EXPECT_TRUE(near(pixel(25, 25), {51, 115, 204}));   // the button
    EXPECT_TRUE(near(pixel(100, 180), {77, 179, 102})); // filled up to 140
    EXPECT_TRUE(near(pixel(180, 180), {102, 102, 115}));
    EXPECT_TRUE(near(pixel(400, 310), {41, 46, 56})); // the list ends at its mask
    int lit = 0;                                      // the letters of the title
    // The dialog's green is 46 and that of #8cf is 204, so a bound of 150 parts letters from
    // ground.
    for (int x = 100; x < 380; ++x)
        for (int y = 320; y < 350; ++y)
            lit += pixel(x, y)[1] > 150;
    EXPECT_GT(lit, 300);
}

TEST(Picture, ForgetsTheTextureOfWhatStoodThereBefore)
{
    Hand hand(20, 10);
    Image black{1, 1, Format::RGBA32, {0, 0, 0, 255}};
    auto textured = hand.Panel("Textured", {0, 0}, {10, 10});
    textured->Get<Picture>()->texture = Texture::Create(black);
    hand.Panel("Plain", {10, 0}, {20, 10});
    auto red = [&] {
        Frame::Step(0.01);
        hand.camera->clear = Clear::Color;
        hand.camera->Render();
        // The red byte of pixel (15, 5), the middle of the plain panel; the black texture covers x
        // from 0 to 10.
        return ReadTexture(hand.camera->target, Format::RGBA32).pixels.at(4 * (5 * 20 + 15));
    };
    EXPECT_EQ(red(), 255);
    DestroyNow(textured);
    EXPECT_EQ(red(), 255); // now first in the list, where the texture was
}
