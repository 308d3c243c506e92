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
    // Where its four edges begin.
    std::vector<Vector3d> Corners()
    {
        std::vector<Vector3d> corners;
        for (const Json& record : Edit())
            if (record["cmd"] == "edit_add_edge") {
                const std::vector<double> inches = record["v1"];
                corners.push_back(Vector3d(inches.at(0), inches.at(2), inches.at(1)) / L);
            }
        return corners;
    }
};

void ExpectCorners(const std::vector<Vector3d>& corners, // on the ground: across and along
                   const std::vector<std::array<double, 2>>& expected)
{
    ASSERT_EQ(corners.size(), expected.size());
    for (size_t i = 0; i < corners.size(); ++i) {
        EXPECT_NEAR(corners[i].x, expected[i][0], 1e-6) << i;
        EXPECT_NEAR(corners[i].z, expected[i][1], 1e-6) << i;
    }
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

TEST_F(RectangleTest, OnAWallItStaysOnTheWall)
{
    struct Case {
        const char* what;
        double right, up;
        AskewWall wall = {};
    };
    for (const Case& to : {Case{"on its face", 1.4, 1.3},
                           {"at its corner", 2, 2},
                           {"a square across the red axis", 0.55, 0.75, {std::numbers::pi / 2}}}) {
        const AskewWall& wall = to.wall;
        Load(wall.Model());
        Hold(wall.At(0.4, 0.6, 0.004));
        Click();
        Hold(wall.At(to.right, to.up, 0.004));
        Click();
        const auto corners = Corners();
        const Vector3d expected[] = {wall.At(0.4, 0.6), wall.At(to.right, 0.6),
                                     wall.At(to.right, to.up), wall.At(0.4, to.up)};
        ASSERT_EQ(corners.size(), 4u);
        for (size_t i = 0; i < 4; ++i)
            EXPECT_LT(Vector3d::Distance(corners[i], expected[i]), 0.02) << to.what << i;
    }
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

TEST_F(RectangleTest, ItStaysInTheLockedPlaneWhereverTheHandGoes)
{
    Load(peers::MakeBox());
    Hold({0, 0, 0});
    Click();
    Hold({-0.4, 0.2, -0.3});
    Choose("lock direction to plane");
    Hold({-0.4, 0.2, 0}); // straight up the slope
    Hold({-0.4, 0.2, -0.3});
    Click();
    ExpectCorners(Corners(), {{0, 0}, {0, -0.3}, {-0.4, -0.3}, {-0.4, 0}});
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

TEST_F(RectangleTest, ItsLengthIsItsLongerSideAlsoInALockedPlane)
{
    Load(peers::MakeBox());
    Hold({0, 0, 0});
    Click();
    Hold({-0.8, 0, -0.3});
    Choose("lock direction to XY plane");
    Hold({-0.3, 0, -0.8});
    Type("set length...", "3");
    Click();
    ExpectCorners(Corners(), {{0, 0}, {0, -3}, {-0.3, -3}, {-0.3, 0}});
}
