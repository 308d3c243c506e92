// What stands at the hands while they work, from outside.

#include "stage/PageTest.h"

using namespace engine;

namespace {

class AtTheHands : public HandTest {
protected:
    AtTheHands() { Load(peers::MakeBox()); }

    int PointersInTheModel()
    {
        int shown = 0;
        InTree(R"({"do":"tree","root":"Model"})", [&](const JsonValue& object) {
            for (const auto& component : object.At("components").List())
                shown += component.At("type").Text().starts_with("O_Pointer") &&
                         object.At("shown").Bool();
        });
        return shown;
    }
};

struct TwoDialogs : PageTest {
    TwoDialogs() : PageTest("Options") { Press("Choose tools..."); }
};

} // namespace

TEST_F(AtTheHands, AMenuIsNotCoveredByPointersAndLeavesTheLength)
{
    Take("T_Pencil");
    Tip({0.005, 0.003, -0.004});
    Trigger(true);
    Tip({0.3, 0.1, -0.1});
    Frames(60);
    const int before = PointersInTheModel();
    EXPECT_GT(before, 0);
    Menu();
    ASSERT_TRUE(FindText("set length..."));
    EXPECT_EQ(PointersInTheModel(), 0);
    EXPECT_TRUE(FindText(" mm"));

    Tip({0.5, 0.1, -0.1}); // beside the menu: the button closes it, and chooses no line
    Menu();
    ASSERT_FALSE(FindText("set length..."));
    EXPECT_GE(PointersInTheModel(), before);
    EXPECT_TRUE(FindText(" mm"));
}

TEST_F(AtTheHands, ANoticeThatComesBackLeavesThePressToTheTool)
{
    stage.Do(R"({"do":"preference","key":"unity_continuous_movement","value":""})");
    Take("T_Pencil");
    Tip({0.3, 1.1, 0.3});
    Hand({{"stick", {0, 1}}});
    Frames(30);
    Hand({{"stick", {0, 0}}});
    const auto button = FindText("Got it!"); // after the first steps
    ASSERT_TRUE(button);
    stage.Do(R"({"do":"head","tracked":true,"rotation":[0,180,0]})");
    Tip({-(*button)[0], (*button)[1], -(*button)[2]}); // where it will be
    Click();
    Frames(20);
    const auto came = FindText("Got it!");
    ASSERT_TRUE(came);
    EXPECT_LT((*came)[2], 0);
    Tip({0.4, 1.3, -0.4});
    EXPECT_EQ(Hint(), "draw line");
}

TEST_F(TwoDialogs, OneIsCarriedPastTheOtherAndGivenToTheOtherHand)
{
    const char *carried = "Warehouse", *passed = "Stays where it opens";
    const Place from = FindText(carried).value(), to = FindText(passed).value();
    auto go = [&](const char* hand, const Place& start, const Place& end) {
        constexpr int STEPS = 25;
        for (int i = 1; i <= STEPS; ++i) {
            Place between;
            for (size_t axis = 0; axis < 3; ++axis)
                between[axis] = start[axis] + (end[axis] - start[axis]) * i / STEPS;
            Tip(between, hand);
        }
    };
    auto expect = [&](const char* words, const Place& place) {
        const Place at = FindText(words).value();
        for (size_t axis = 0; axis < 3; ++axis)
            EXPECT_NEAR(at[axis], place[axis], 0.001) << words;
    };
    Tip(from);
    Hand({{"grip", true}});
    Frames(5);
    go(RIGHT, from, to);
    expect(carried, to);
    expect(passed, to);
    go(RIGHT, to, from);

    const Place aside{from[0] - 0.3, from[1], from[2]};
    Hand({{"tracked", false}}); // it gets lost for a moment
    Frames(3);
    Hand({{"tracked", true}});
    Frames(3);
    go(RIGHT, from, aside);
    expect(carried, aside);
    go(RIGHT, aside, from);

    Tip(from, LEFT);
    Hand({{"grip", true}}, LEFT);
    Frames(5);
    go(LEFT, from, aside);
    expect(carried, aside);
    expect(passed, to);
}
