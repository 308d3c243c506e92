/*
 * Checks how a RectTransform turns anchors, offsets and pivot into an area and a local position,
 * and back again when the position is set. The first test is one chain: each step starts from the
 * numbers that the step before left. The others look at a copy that is resized before anything
 * reads it, and at how often a component hears of a new size.
 */
#include <gtest/gtest.h>

#include "Hand.h"

using namespace engine;

namespace {

struct Resized : Component {
    int times = 0;
    void OnResized() override { ++times; }
};
BOOST_DESCRIBE_STRUCT(Resized, (Component), ())
ENGINE_COMPONENT(Resized)

Ref<RectTransform> Rectangle(Ref<SceneObject> object)
{
    return object->transform.As<RectTransform>();
}

} // namespace

TEST(RectTransform, FollowsItsParentByAnchorsAndOffsets)
{
    auto parent = RectTransform::Create("Parent", {});
    auto child = RectTransform::Create("Child", parent->transform);
    Rectangle(parent)->SetOffsets({-100, -50}, {100, 50});
    // The anchors span the parent's full width of 200 and the lower half of its height of 100. The
    // offsets then leave 200 - 20 = 180 by 50 - 10 = 40.
    Rectangle(child)->SetAnchors({0, 0}, {1, 0.5f});
    Rectangle(child)->SetOffsets({10, 10}, {-10, 0});
    EXPECT_EQ(Rectangle(child)->Area().width, 180);
    EXPECT_EQ(Rectangle(child)->Area().height, 40);
    // The child reaches from -40 to 0 in height, and its pivot in the middle lies at -20.
    EXPECT_EQ(child->transform->LocalPosition(), Vector3(0, -20, 0));

    Rectangle(parent)->SetSize(0, 400);
    EXPECT_EQ(Rectangle(child)->Area().width, 380);
    child->transform->SetLocalPosition({5, -20, 3}); // moves the offsets, keeps the size
    // The move by 5 in x is added to both offsets: 10 becomes 15 and -10 becomes -5.
    EXPECT_EQ(Rectangle(child)->OffsetMin(), Vector2(15, 10));
    EXPECT_EQ(Rectangle(child)->OffsetMax(), Vector2(-5, 0));
    EXPECT_EQ(child->transform->LocalPosition(), Vector3(5, -20, 3));

    Rectangle(child)->SetPivot({0, 1}); // the corners stay where they are
    // The pivot is now the upper left corner: -200 + 15 = -185, and the top edge at 0. The area
    // counts from the pivot, hence its x of 0.
    EXPECT_EQ(child->transform->LocalPosition(), Vector3(-185, 0, 3));
    EXPECT_EQ(Rectangle(child)->Area().x, 0);
    EXPECT_EQ(Rectangle(child)->OffsetMin(), Vector2(15, 10));

    // Axis 1 from its far edge: the top lies 4 below the parent's 50, at 46, where the pivot is.
    Rectangle(child)->SetInset(1, true, 4, 20);
    EXPECT_EQ(child->transform->LocalPosition().y, 46);

    auto copy = Instantiate(child, parent->transform);
    EXPECT_EQ(Rectangle(copy)->Area().width, 380);
    EXPECT_EQ(copy->transform->LocalPosition(), child->transform->LocalPosition());
    DestroyNow(parent);
}

TEST(RectTransform, ACopyThatGrowsBeforeItIsReadTakesItsChildrenAlong)
{
    auto panel = RectTransform::Create("Panel", {});
    Rectangle(panel)->SetPivot({0, 0.5f});
    Rectangle(panel)->SetOffsets({0, -10}, {100, 10});
    auto inner = RectTransform::Create("Inner", panel->transform);
    Rectangle(inner)->SetAnchors({0, 0}, {1, 1});
    Rectangle(inner)->SetOffsets({0, 0}, {0, 0});
    auto copy = Instantiate(panel);
    Rectangle(copy)->SetSize(0, 300);
    // The pivot of the inner one is in its middle: half of the new 300, where the old width would
    // give 50.
    EXPECT_EQ(copy->transform->Child(0)->LocalPosition().x, 150);
    DestroyNow(copy);
    DestroyNow(panel);
}

TEST(RectTransform, TellsEachNewSizeOnce)
{
    Hand hand;
    auto panel = hand.Panel("Panel", {0, 0}, {100, 100});
    auto inner = hand.Panel("Inner", {0, 0}, {50, 50}, panel->transform);
    Rectangle(inner)->SetAnchors({0, 0}, {1, 1});
    auto counter = inner->Add<Resized>();
    // Notices of the setup that are still waiting for this call come before the count is set to
    // zero.
    hand.dialog->Get<Canvas>()->ShapeFor(nullptr);
    counter->times = 0;
    // The inner panel's own values stay the same; it grows through its anchors.
    Rectangle(panel)->SetSize(0, 200);
    EXPECT_EQ(counter->times, 1);
    // Neither the same size again nor a mere move counts as a new size.
    Rectangle(panel)->SetSize(0, 200);
    panel->transform->SetLocalPosition({1, 2, 3});
    hand.dialog->Get<Canvas>()->ShapeFor(nullptr);
    EXPECT_EQ(counter->times, 1);
}
