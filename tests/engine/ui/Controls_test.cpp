/*
 * Drives the controls of a dialog as a user would, through a Hand that presses, moves and releases
 * at given points. Each test lays out panels by their corners, hooks up listeners, lets the hand
 * act and then compares the state with what the listeners heard. A child panel's corners count
 * from its parent's, so places on the screen have to be added up. Where something takes effect
 * only with the next frame, the test steps one in between.
 */
#include <gtest/gtest.h>

#include "Hand.h"

using namespace engine;

namespace {

template <class C>
Ref<C> Make(Hand& hand, std::string name, Vector2 min, Vector2 max)
{
    auto control = hand.Panel(std::move(name), min, max)->Add<C>();
    // The control shows its state on the panel's own Picture. The word template is needed because
    // the control's type depends on C.
    control->target = control->object->template Get<Picture>();
    return control;
}
// Anchored to the parent's corners with no offsets, the rectangle fills its parent and follows
// when that changes size.
Ref<RectTransform> Stretched(Ref<SceneObject> object)
{
    auto rectangle = object->transform.As<RectTransform>();
    rectangle->SetAnchors({0, 0}, {1, 1});
    rectangle->SetOffsets({0, 0}, {0, 0});
    return rectangle;
}

} // namespace

TEST(Controls, ActOnClicksAndTellEachChangeOnce)
{
    Hand hand;
    auto button = Make<Button>(hand, "Button", {10, 10}, {60, 30});
    auto toggle = Make<Toggle>(hand, "Toggle", {10, 40}, {30, 60});
    int clicks = 0;
    std::vector<bool> values;
    button->on_click.Add([&] { ++clicks; });
    toggle->on_changed.Add([&](bool on) { values.push_back(on); });

    hand.Press({20, 20});
    EXPECT_EQ(clicks, 0);
    EXPECT_EQ(button->State(), ControlState::Pressed);
    hand.Move({300, 200}); // the release may be anywhere
    hand.Release();
    EXPECT_EQ(clicks, 1);
    EXPECT_EQ(button->State(), ControlState::Normal);

    hand.Click({20, 50});
    // Already on since the click, so nothing is told. Only the two real changes are in the list.
    toggle->Set(true);
    hand.Click({20, 50});
    EXPECT_EQ(values, (std::vector<bool>{true, false}));

    button->interactable = false;
    hand.Click({20, 20});
    EXPECT_EQ(clicks, 1);
}

TEST(Controls, SurviveTheirOwnDialogsEnd)
{
    Hand hand;
    auto button = Make<Button>(hand, "Button", {10, 10}, {60, 30});
    // Ends the button from within its own event, so the code that is calling the listener must get
    // by without the button afterwards.
    button->on_click.Add([&] { DestroyNow(button->object); });
    hand.Click({20, 20});
    EXPECT_FALSE(button);
}

TEST(Controls, SlidersFollowThePointerFarOutside)
{
    Hand hand;
    auto slider = Make<Slider>(hand, "Slider", {100, 100}, {300, 120});
    slider->max = 10;
    slider->whole = true;
    slider->fill = Stretched(hand.Panel("Fill", {0, 0}, {1, 1}, slider->transform));
    hand.Press({150, 110});
    // 50 of the 200 across is a quarter, so 2.5 of 10.
    EXPECT_EQ(slider->Value(), 2); // a half goes to the even neighbour
    hand.Move({230, -500});
    // 130 of 200 gives 6.5, and the half goes to 6. The height of the pointer plays no part.
    EXPECT_EQ(slider->Value(), 6);
    hand.Move({5000, 110});
    EXPECT_EQ(slider->Value(), 10);
    hand.Release();
    // A value that isn't a number is ignored. Clamping alone might let it through, as every
    // comparison with it is false.
    slider->Set(std::numeric_limits<float>::quiet_NaN());
    EXPECT_EQ(slider->Value(), 10);
    slider->Set(5);
    EXPECT_EQ(slider->fill->Area().width, 100);
}

TEST(Controls, MasksHideFromPointersToo)
{
    Hand hand;
    auto window = hand.Panel("Window", {100, 100}, {200, 200});
    window->Add<Mask>();
    // On the screen this spans 150 to 250, while the window ends at 200. So 180 hits it, and 220
    // lies in the part cut off.
    auto inner = hand.Panel("Inner", {50, 50}, {150, 150}, window->transform);
    EXPECT_EQ(hand.At({180, 180}), inner);
    EXPECT_EQ(hand.At({220, 220}), Ref<SceneObject>());
    auto shape = hand.dialog->Get<Canvas>()->ShapeFor(nullptr);
    // The right edge of what is drawn lies at 200, the middle of the canvas. Uncut it would reach
    // 250 and give more than 0.
    EXPECT_NEAR(shape.bounds.Max().x, 0, 1e-4f); // 200 of 400
    inner->transform->SetLocalPosition({500, 0, 0});
    hand.dialog->Get<Canvas>()->ShapeFor(nullptr);
    // Moved aside by 500, no part of it is left within the window.
    EXPECT_TRUE(inner->Get<Picture>()->Culled());
}

TEST(Controls, APageBuiltAnewLeavesWhatAHandIsMoving)
{
    Hand hand;
    auto slider = Make<Slider>(hand, "Slider", {100, 100}, {300, 120});
    slider->max = 10;
    std::vector<std::string> heard;
    auto build = [&](float value, const char* name) {
        slider->Connect(value, [&heard, name](float to) {
            // The brackets join the text to a std::string first; a plain name + " " would try to
            // add two pointers.
            heard.push_back(name + (" " + std::to_string(int(to))));
        });
    };
    build(3, "first");
    EXPECT_EQ(slider->Value(), 3);
    hand.Press({200, 110});
    build(4, "second"); // the desktop's answer to the step before
    // While the hand holds the slider the new value 4 isn't taken, but the new listener is: the
    // next step is heard by second.
    EXPECT_EQ(slider->Value(), 5);
    hand.Move({260, 110});
    hand.Release();
    build(4, "third");
    // Let go, the slider takes the value it is given. No listener hears of it, as the list below
    // shows.
    EXPECT_EQ(slider->Value(), 4);
    EXPECT_EQ(heard, (std::vector<std::string>{"first 5", "second 8"}));
}

TEST(Controls, DropdownsOpenAListOverTheDialog)
{
    Hand hand;
    auto dropdown = Make<Dropdown>(hand, "Units", {10, 200}, {110, 220});
    dropdown->options = {"m", "cm", "mm"};
    // On the screen the list spans 140 to 200 in height, right below the dropdown and across the
    // button, which spans 150 to 190.
    auto list = hand.Panel("List", {0, -60}, {100, 0}, dropdown->transform);
    // Its height of 20 gives three lines from 200 down, so a click at 170 falls into the second,
    // index 1.
    auto line = hand.Panel("Line", {0, 40}, {100, 60}, list->transform);
    line->Add<Toggle>();
    auto label = RectTransform::Create("Label", line->transform);
    label->Add<Text>()->raycast_target = false;
    list->SetActive(false);
    dropdown->list = list;
    auto under = Make<Button>(hand, "Under", {10, 150}, {110, 190});
    int clicks = 0, chosen = -1;
    under->on_click.Add([&] { ++clicks; });
    dropdown->on_changed.Add([&](int i) { chosen = i; });

    hand.Click({50, 210});
    hand.Click({50, 170}); // the second line, which covers the button
    EXPECT_EQ(chosen, 1);
    EXPECT_EQ(clicks, 0);
    // Gives the closed list a frame to go away. After that the same spot belongs to the button
    // again.
    Frame::Step(0.01);
    hand.Click({50, 170});
    EXPECT_EQ(clicks, 1);
    hand.Click({50, 210});
    hand.Click({350, 20}); // beside it: closes
    Frame::Step(0.01);
    hand.Click({50, 170});
    EXPECT_EQ(clicks, 2);
    // Closing the list by a click beside it chooses nothing, so the earlier choice stays.
    EXPECT_EQ(dropdown->Value(), 1);
}

TEST(Controls, FieldsSelectByDragging)
{
    Hand hand;
    auto field = Make<InputField>(hand, "Name", {0, 0}, {200, 20});
    field->label = Stretched(RectTransform::Create("Label", field->transform))->object->Add<Text>();
    field->label->raycast_target = false;
    field->Set("Wa<b>ll\n");
    EXPECT_EQ(field->Value(), "Wa<b>ll"); // one line, and no markup
    hand.Press({1, 10});
    EXPECT_TRUE(field->Focused());
    EXPECT_EQ(field->caret, 0);
    hand.Move({199, 10});
    // The drag ends behind the last of the 7 characters, while the anchor stays where the press
    // was. Both together are the selection.
    EXPECT_EQ(field->caret, 7);
    EXPECT_EQ(field->anchor, 0);
    hand.Release();
    std::string ended;
    field->on_end_edit.Add([&](std::string text) { ended = text; });
    // Selecting nothing takes the focus from the field, which ends the edit and tells the text.
    Select({});
    EXPECT_EQ(ended, "Wa<b>ll");
    EXPECT_FALSE(field->Focused());
}

TEST(Controls, ScrollViewsKeepTheirContentInReach)
{
    Hand hand;
    auto view = hand.Panel("View", {0, 0}, {100, 100});
    view->Add<Mask>();
    auto content = hand.Panel("Content", {0, -300}, {100, 100}, view->transform);
    auto scroll = view->Add<ScrollView>();
    scroll->viewport = view->transform.As<RectTransform>();
    scroll->content = content->transform.As<RectTransform>();
    // The content is 400 high in a view of 100, which leaves 300 to scroll. Its top edge meets the
    // view's, and that counts as 1.
    EXPECT_EQ(scroll->Position().y, 1);
    hand.Press({50, 50});
    hand.Move({50, 80});
    // Dragged up by 30 of the 300, so 0.1 less.
    EXPECT_NEAR(scroll->Position().y, 0.9f, 1e-5f);
    hand.Move({50, 2000});
    // Dragged far beyond the end, the content stops at its lower edge.
    EXPECT_EQ(scroll->Position().y, 0);
    hand.Release();
    hand.pointer.scroll = {0, 60};
    Send(view, PointerEvent::Scroll, hand.pointer);
    // The wheel moves it back by 60 of 300.
    EXPECT_NEAR(scroll->Position().y, 0.2f, 1e-5f);
}
