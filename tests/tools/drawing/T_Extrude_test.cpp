#include "tools/drawing/T_Extrude.h"

#include "tools/drawing/DrawingTest.h"

using namespace engine;
using peers::Json;

namespace {

class ExtrudeTest : public DrawingTest<T_Extrude> {
protected:
    void SetUp() override
    {
        DrawingTest::SetUp();
        Load(peers::MakeBox());
    }
    std::vector<SymEdge> Edges() // that are sent next, in the model's metres
    {
        std::vector<SymEdge> edges;
        auto point = [](const Json& numbers) {
            return Vector3d(numbers[0], numbers[2], numbers[1]) * 0.0254;
        };
        for (const Json& record : Edit())
            if (record["cmd"] == "edit_add_edge")
                edges.push_back({point(record["v1"]), point(record["v2"])});
        return edges;
    }
};

} // namespace

TEST_F(ExtrudeTest, AFlatCapMovesOutUntilNoPointLiesBeyondIt)
{
    Hold({0.5, 1.004, 0.5});
    Click();
    Hold({0.8, 1.1, 0.5}, 5);
    Click();
    const auto edges = Edges();
    ASSERT_FALSE(edges.empty());
    double highest = 0;
    for (const auto& [a, b] : edges) {
        EXPECT_GT(Vector3d::Distance(a, b), 1e-5);
        for (const Vector3d& point : {a, b}) {
            EXPECT_GT(point.y, 1 - 1e-6);
            highest = std::max(highest, point.y);
        }
    }
    EXPECT_GT(highest, 1.15); // above the hand: the cap slants through the far border
    // Of the far side only its border is left, which the cap shares.
    EXPECT_TRUE(std::any_of(edges.begin(), edges.end(), [](const SymEdge& edge) {
        return Vector3d::Distance(edge.v1, {1, 1, 0}) + Vector3d::Distance(edge.v2, {1, 1, 1}) <
                   1e-6 ||
               Vector3d::Distance(edge.v2, {1, 1, 0}) + Vector3d::Distance(edge.v1, {1, 1, 1}) <
                   1e-6;
    }));
}

TEST_F(ExtrudeTest, AWallThatStandsAskewIsLeftAtARightAngle)
{
    const AskewWall wall;
    Load(wall.Model());
    Hold(wall.At(0.7, 0.8, 0.004));
    Click();
    Hold(wall.At(0.706, 0.803, 0.5), 5);
    Click();
    int straight = 0;
    for (const auto& [from, to] : Edges())
        straight += Vector3d::ProjectOnPlane(to - from, wall.normal).magnitude() < 1e-6;
    EXPECT_EQ(straight, 8) << "each of four corners, for both sides there";
}

TEST_F(ExtrudeTest, APathEndsOnAFaceAtItsEnd)
{
    Hold({0.3, 1.004, 0.3});
    Click();
    Hold({0.002, 0.5, 0.003}, 6); // the edge that leads down
    EXPECT_EQ(Hint(), "follow path");
    Hold({0.4, -0.004, 0.4}, 6);
    EXPECT_EQ(Hint(), "follow path ending on face");
    Click();
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 5u);
    for (size_t i = 0; i < 4; ++i) {
        const std::vector<double> face = edit[i]["v_list"];
        ASSERT_EQ(face.size(), 12u);
        EXPECT_NEAR(face[2] + face[5] + face[8] + face[11], 2 / 0.0254, 1e-6);
    }
}
