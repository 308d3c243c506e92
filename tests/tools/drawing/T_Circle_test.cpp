#include "tools/drawing/T_Circle.h"

#include "tools/drawing/DrawingTest.h"
#include "tools/framework/TextOnController.h"

using namespace engine;
using peers::Json;

namespace {

class CircleTest : public DrawingTest<T_Circle> {
protected:
    void SetUp() override
    {
        DrawingTest::SetUp();
        Instantiate(Resource<TextOnController>("TextOnController"));
    }
    void Prepare(T_Circle& circle) override
    {
        circle.hintName = "polygon";
        circle.operationName = "Polygon";
        circle.nsides = 5;
    }
    void DrawOnTheBox(Vector3d to)
    {
        Load(peers::MakeBox());
        Hold({0.502, 1.004, 0.498});
        Click();
        Hold(to);
    }
};

} // namespace

TEST_F(CircleTest, ItStandsUprightWhenTheHandGoesUp)
{
    DrawOnTheBox({0.503, 1.304, 0.502});
    Click();
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 2u);
    const std::vector<double> delta = edit[0]["delta"];
    ASSERT_EQ(delta.size(), 16u);
    EXPECT_NEAR(delta[2], 11.811024, 1e-6) << "the first corner is above";
    EXPECT_NEAR(std::abs(delta[9]), 11.811024, 1e-6) << "the normal lies";
}

TEST_F(CircleTest, ACircumscribedPolygonHasAMiddleOfASideThere)
{
    DrawOnTheBox({0.802, 1.004, 0.5});
    for (const PopupMenuItem& item : tool->ToolMenuCommands(Hand()))
        if (item.text == "circumscribed")
            item.on_click(0);
    SettledFrames(2);
    Click();
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 2u);
    const std::vector<double> delta = edit[0]["delta"];
    constexpr double MIDDLE = 11.811023622047244,
                     HALF_SIDE = 0.7265425280053609 * MIDDLE; // tan 36°
    EXPECT_NEAR(delta[0], MIDDLE, 1e-6);
    EXPECT_NEAR(std::abs(delta[1]), HALF_SIDE, 1e-6);
}

TEST_F(CircleTest, WithGroupsOpenedNativelyItIsEdges)
{
    DrawOnTheBox({0.803, 1.004, 0.502});
    Hub().extra_support_flags = NetworkConn::ESF_EDIT_NATIVE_GROUP;
    Click();
    const auto edit = Edit();
    EXPECT_EQ(std::count_if(edit.begin(), edit.end(),
                            [](const Json& record) { return record["cmd"] == "edit_add_edge"; }),
              5);
}

TEST_F(CircleTest, AWheelTurnedAtTheLastMomentSendsNothing)
{
    for (bool up : {true, false}) {
        DrawOnTheBox({0.803, 1.004, 0.502});
        tool->MoveScrollWheel(Hand(), up);
        Click();
        EXPECT_TRUE(Edit(30).empty()) << up;
    }
}
