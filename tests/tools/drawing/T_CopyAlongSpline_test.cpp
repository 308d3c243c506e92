#include "tools/drawing/T_CopyAlongSpline.h"

#include "tools/drawing/DrawingTest.h"

using namespace engine;
using peers::Json;

namespace {

constexpr double L = 39.37007874015748; // inches in a metre

class CopyAlongTest : public DrawingTest<T_CopyAlongSpline> {
protected:
    // Until the hint begins so, since searches take a few frames.
    void HoldUntil(const Vector3d& place, const std::string& hint)
    {
        MoveTo(place);
        for (int i = 0; i < 20 && !Hint().starts_with(hint); ++i)
            SettledFrames(1);
        EXPECT_TRUE(Hint().starts_with(hint)) << Hint();
    }
};

// A cube of 2 m at x = 2, and these loose edges.
peers::Model CubeAnd(const std::vector<peers::Line>& edges)
{
    return peers::MakeBox({.edges = edges, .groups = {{{2, 0, 0}, 2}}});
}
const std::vector<peers::Line> CORNER{{{{0, -1, 0}, {-1, -1, 0}}}, {{{-1, -1, 0}, {-1, -2, 0}}}};

} // namespace

TEST_F(CopyAlongTest, CopiesTurnAtACornerAlsoWhenOneStandsOnIt)
{
    Load(CubeAnd(CORNER));
    HoldUntil({-0.5, 0, -1.003}, "select 2 edges");
    Click();
    HoldUntil({2.5, 0.5, -0.004}, "copy group along path");
    Click();
    ASSERT_TRUE(InUse());
    Hold({0, 0, -1});
    Click();

    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 1 + 100 + 99 + 1u);
    EXPECT_EQ(edit[0]["cmd"], "edit_pick_group");
    EXPECT_EQ(edit[0]["id"], 41);
    for (size_t i = 1; i < 200; ++i) {
        EXPECT_EQ(edit[i]["cmd"], i % 2 ? "edit_move" : "edit_pick_last_copied_entities");
        if (i % 2)
            EXPECT_EQ(edit[i]["copy"], 1);
    }
    EXPECT_EQ(edit[200]["op_name"], "Copy Along");
    const std::vector<double> last{0, 1, 0, 0, -1, 0,           0,          0,
                                   0, 0, 1, 0, -L, -176.377953, -19.685039, 1};
    EXPECT_THAT(edit[199]["delta"].get<std::vector<double>>(),
                testing::Pointwise(testing::DoubleNear(1e-3), last));
}

TEST_F(CopyAlongTest, ATubeRunsAlongTheSelectedEdges)
{
    Load(CubeAnd(CORNER));
    selection().AddToSelection({-1, 0, -2}, {-1, 0, -1});
    selection().AddToSelection({0, 0, -1}, {-1, 0, -1});
    tool->ToolMenuCommands(Hand()).at(1).on_click(1); // 4 sides
    HoldUntil({-0.5, 0.2, -1}, "click for a tube; or pick a component to copy");
    Click();
    ASSERT_TRUE(InUse());
    Type("tube radius...", "0.1");
    Click();
    auto edit = Edit();
    EXPECT_EQ(edit.back()["op_name"], "Tube");
    std::erase_if(edit, [](const Json& record) { return record["cmd"] != "edit_add_face"; });
    ASSERT_EQ(edit.size(), 8u);
    const std::vector<double> face = edit[0]["v_list"];
    ASSERT_EQ(face.size(), 12u);
    for (size_t corner = 0; corner < 4; ++corner) // 10 cm away from the path
        EXPECT_NEAR(std::hypot(face[corner * 3 + 1] + L, face[corner * 3 + 2]), 0.1 * L,
                    corner < 2 ? 1e-6 : 0.1 * L);
    EXPECT_EQ(selection().currently_selected.Count(), 2);
}

TEST_F(CopyAlongTest, AfterAnUpdateNoEdgeIsOfferedThatIsGone)
{
    Load(CubeAnd(CORNER));
    HoldUntil({-0.5, 0, -1.003}, "select 2 edges");
    const auto geometry = Root().geometry;
    auto edges = [&] { return geometry->WaitReadAccess()->CurrentCDef()->FacesEdges().size(); };
    const size_t before = edges();
    peer.SendModel(CubeAnd({CORNER[0]}), {}, {}, true);
    ASSERT_TRUE(FramesUntil([&] { return edges() != before && Hub().model_is_updating == false; }));
    HoldUntil({-0.5, 0, -1.003}, "select edge");
}

TEST_F(CopyAlongTest, AGroupWithoutSizeStartsNothing)
{
    Load(peers::MakeBox({.edges = CORNER, .groups = {{{2, 0, 0}, 0}}}));
    HoldUntil({-0.5, 0, -1.003}, "select 2 edges");
    Click();
    HoldUntil({2, 0, 0}, "copy group along path");
    Click();
    EXPECT_FALSE(InUse());
}
