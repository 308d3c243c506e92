/*
 * Draws arcs by start, end and bulge, with one hand or with both, and checks what is sent: an arc
 * with a radius or a row of edges. The expected radius follows from half the chord h and the bulge
 * b as (h * h + b * b) / (2 * b).
 */
#include "tools/drawing/T_PencilArc.h"

#include "tools/drawing/DrawingTest.h"
#include "tools/framework/TextOnController.h"

using namespace engine;
using peers::Json;

namespace {

class ArcTest : public DrawingTest<T_PencilArc> {
protected:
    void SetUp() override
    {
        DrawingTest::SetUp();
        Instantiate(Resource<TextOnController>("TextOnController"));
        Load(peers::MakeBox());
    }
    void ClickLeft()
    {
        Trigger(true, 0);
        SettledFrames(2);
        Trigger(false, 0);
        SettledFrames(2);
    }
};

} // namespace

TEST_F(ArcTest, TheOtherHandSetsTheBulgeWhileTheFirstStillMovesTheEnd)
{
    left().tracked = true;
    MoveTo({-0.5, 0, -0.2}, 0);
    Hold({0, 0, 0});
    Click();
    Hold({-0.8, 0, 0});
    ClickLeft();
    ASSERT_TRUE(InUse());
    Hold({-1, 0, 0});
    // The chord is now 1 m and the bulge 0.3 m, which gives 0.34 / 0.6 = 0.567 m. With the earlier
    // bulge of 0.2 m it would be 0.725 m.
    MoveTo({-0.5, 0, -0.3}, 0);
    SettledFrames(4);
    ClickLeft(); // any trigger ends it
    EXPECT_FALSE(InUse());
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 2u);
    EXPECT_EQ(edit[0]["cmd"], "edit_arc");
    EXPECT_NEAR(edit[0]["radius"].get<double>() * 0.0254, (0.25 + 0.09) / 0.6, 1e-6);
}

TEST_F(ArcTest, WithGroupsOpenedNativelyItIsEdges)
{
    Hub().extra_support_flags = NetworkConn::ESF_EDIT_NATIVE_GROUP;
    Hold({0, 0, 0});
    Click();
    Hold({-1, 0, 0});
    Click();
    Hold({-0.5, 0, -0.2});
    Click();
    const auto edit = Edit();
    EXPECT_EQ(std::count_if(edit.begin(), edit.end(),
                            [](const Json& record) { return record["cmd"] == "edit_add_edge"; }),
              12);
}

TEST_F(ArcTest, ATypedLengthTakesItAwayFromTheEdgeThatItTouched)
{
    Hold({0, 0, -0.5});
    Click();
    Hold({0.5, 0, 0});
    Type("set length...", "0.5");
    // Nearly tangent to the direction of the edge where it ended before.
    constexpr double BULGE = 0.11, HALF_CHORD = 0.25;
    const double away = BULGE * std::sqrt(0.5), middle = HALF_CHORD * std::sqrt(0.5);
    // The typed 0.5 shortens the chord, which runs at 45 degrees to the edge. The hand is 0.11 m
    // off its middle, for a radius of 0.339 m. An arc tangent to the edge would have 0.354 m, so
    // the check can tell whether the edge still pulls.
    Hold({middle - away, 0, middle - 0.5 + away});
    Click();
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 2u);
    EXPECT_NEAR(edit[0]["radius"].get<double>() * 0.0254,
                (HALF_CHORD * HALF_CHORD + BULGE * BULGE) / (2 * BULGE), 1e-4);
}
