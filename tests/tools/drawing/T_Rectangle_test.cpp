#include "tools/drawing/T_Rectangle.h"

#include "tools/drawing/DrawingTest.h"

using namespace engine;
using peers::Json;

namespace {

constexpr double L = 39.37007874015748; // inches in a metre

class RectangleTest : public DrawingTest<T_Rectangle> {
protected:
    void Choose(const std::string& menu_line)
    {
        for (const PopupMenuItem& item : tool->ToolMenuCommands(Hand()))
            if (item.text == menu_line)
                item.on_click(0);
    }
    // Where its four edges begin, in the model's metres: across and along.
    std::vector<std::array<double, 2>> Corners()
    {
        std::vector<std::array<double, 2>> corners;
        for (const Json& record : Edit())
            if (record["cmd"] == "edit_add_edge")
                corners.push_back(
                    {record["v1"][0].get<double>() / L, record["v1"][1].get<double>() / L});
        return corners;
    }
};

void ExpectCorners(const std::vector<std::array<double, 2>>& corners,
                   const std::vector<std::array<double, 2>>& expected)
{
    ASSERT_EQ(corners.size(), expected.size());
    for (size_t i = 0; i < corners.size(); ++i)
        for (size_t axis = 0; axis < 2; ++axis)
            EXPECT_NEAR(corners[i][axis], expected[i][axis], 1e-6) << i;
}

} // namespace

TEST_F(RectangleTest, TypedSidesHoldWhereverTheHandGoes)
{
    Load(peers::MakeBox());
    Hold({0, 0, 0});
    Click();
    Hold({-0.8, 0, -0.3});
    Type("set length...", "3");
    Type("set width...", "0.25");
    Hold({-0.4, 0, -0.6});
    Click();
    ExpectCorners(Corners(), {{0, 0}, {-3, 0}, {-3, -0.25}, {0, -0.25}});
}

TEST_F(RectangleTest, InTwoStepsTheBaseRunsAnywhereAndTheWidthAcrossIt)
{
    Load(peers::MakeBox());
    Choose("2-steps rotated rectangle");
    Hold({0, 0, 0});
    Click();
    Hold({-0.3, 0, -0.4});
    EXPECT_TRUE(Hint().starts_with("draw base"));
    Click();
    ASSERT_TRUE(InUse());
    Type("set width...", "0.5");
    Hold({-0.9, 0, 0.1});
    Click();
    ExpectCorners(Corners(), {{0, 0}, {-0.3, -0.4}, {-0.7, -0.1}, {-0.4, 0.3}});
}

TEST_F(RectangleTest, WithoutWidthItIsSentAsItIs)
{
    Load(peers::MakeBox());
    Hold({0, 0, 0});
    Click();
    Hold({-1, 0, 0});
    Click();
    ExpectCorners(Corners(), {{0, 0}, {-1, 0}, {-1, 0}, {0, 0}});
}

TEST_F(RectangleTest, ALockedSideLeavesTheOtherOneFree)
{
    Load(peers::MakeBox());
    Hold({0, 0, 0});
    Click();
    Hold({-0.8, 0, -0.3});
    Type("set width...", "0.5");
    left().tracked = true;
    MoveTo({-0.8, 0, -0.42}, 0); // beside its length
    SettledFrames(5);
    Trigger(true, 0);
    SettledFrames(2);
    Trigger(false, 0);
    Hold({-0.4, 0, -0.3});
    Click();
    ExpectCorners(Corners(), {{0, 0}, {0, -0.5}, {-0.4, -0.5}, {-0.4, 0}});
}
