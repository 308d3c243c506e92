/*
 * Extrudes faces of a box and of a wall that stands askew, and checks the shape of the edges and
 * faces sent to the desktop. The first click takes the face under the hand or the selected edges,
 * the second ends the extrusion where the hand is then. The sent records are turned back from
 * inches into the model's metres, so that the tests can compare them with the places where the
 * hand was.
 */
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
        for (const Json& record : Edit())
            if (record["cmd"] == "edit_add_edge")
                edges.push_back({Point(record["v1"]), Point(record["v2"])});
        return edges;
    }
    // The desktop counts in inches and has the height third, so the last two numbers change
    // places: {39.37, 0, 19.685} becomes (1, 0.5, 0).
    static Vector3d Point(const Json& numbers)
    {
        return Vector3d(numbers[0], numbers[2], numbers[1]) * 0.0254;
    }
};

} // namespace

TEST_F(ExtrudeTest, AFlatCapMovesOutUntilNoPointLiesBeyondIt)
{
    Hold({0.5, 1.004, 0.5});
    Click();
    // The hand has gone 0.3 m sideways and 0.1 m up. A cap square to that path at the hand would
    // cross x = 1 at y = 0.5, below the face. Moved out to the border at x = 1, it is met by the
    // near side at y = 1.3.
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

// Its sides look outwards, whether the shape is a face, seen from behind, or edges that run anyhow.
TEST_F(ExtrudeTest, APathEndsOnAFaceAtItsEnd)
{
    const Vector3d a{0, 1, 0}, b{1, 1, 0}, c{1, 1, 1}, d{0, 1, 1};
    for (bool edges_alone : {false, true}) {
        if (edges_alone)
            for (auto [v1, v2] : {SymEdge{a, b}, {c, b}, {c, d}, {a, d}})
                selection().AddToSelection(v1, v2);
        Hold({0.3, 1.004, 0.3});
        Click();
        Hold({0.002, 0.5, 0.003}, 6); // the edge that leads down
        EXPECT_EQ(Hint(), "follow path");
        Hold({0.4, -0.004, 0.4}, 6);
        EXPECT_EQ(Hint(), "follow path ending on face");
        Click();
        int sides = 0;
        for (const Json& record : Edit()) {
            if (record["cmd"] != "edit_add_face")
                continue;
            const std::vector<double> numbers = record["v_list"];
            ASSERT_EQ(numbers.size(), 12u);
            std::vector<Vector3d> face;
            for (size_t i = 0; i < 12; i += 3)
                face.push_back(Point({numbers[i], numbers[i + 1], numbers[i + 2]}));
            // Two corners lie at the top, y = 1, and two at the bottom, y = 0.
            EXPECT_NEAR(face[0].y + face[1].y + face[2].y + face[3].y, 2, 1e-6);
            // Point() swaps two axes, which mirrors the winding, so the cross product takes its
            // factors in reverse to point to the front. The front must face away from the middle
            // of the box.
            const Vector3d front = Vector3d::Cross(face[2] - face[0], face[1] - face[0]);
            EXPECT_GT(Vector3d::Dot(front, face[0] - Vector3d::one / 2), 0);
            ++sides;
        }
        EXPECT_EQ(sides, 4);
    }
}
