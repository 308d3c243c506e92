// Faces that are pulled, moved and sculpted, and the bodies that they bound.

#include <random>

#include "link/EditRecords.h"
#include "standalone/C_AddFace.h"
#include "standalone/ModellingTest.h"
#include "wire/LogLines.h"

using testing::IsEmpty;
using testing::SizeIs;

namespace {

class Bodies : public ModellingTest {
protected:
    // A closed box of 4 × 2 × 4 m.
    void SetUp() override { Box(4, 2, 4); }
    void TurnInwards() // as a room that one furnishes
    {
        RecordList reverse;
        for (auto& face : Faces())
            reverse.push_back(Pick(face));
        reverse.push_back(Simple("edit_reverse"));
        Run(reverse);
    }
    FaceRef Top() const { return FaceAt({3, 2, 3}); }
    void ExpectBody(int faces, int edges, double volume) const
    {
        EXPECT_THAT(Faces(), SizeIs(faces));
        EXPECT_THAT(Edges(), SizeIs(edges));
        EXPECT_NEAR(Volume(), volume, 1e-9);
        ExpectClosed();
    }
    void ExpectClosed() const
    {
        EXPECT_EQ(OddEdges(), 0);
        EXPECT_THAT(LooseEdges(), IsEmpty());
    }
};

} // namespace

TEST_F(Bodies, GrowWhenTheirTopIsPulled)
{
    Run({PushPull(Top(), 1)});
    ExpectBody(6, 16, 48); // the old corners stay in the walls
}

TEST_F(Bodies, ShrinkWhenTheirTopIsPushed)
{
    Run({PushPull(Top(), -1)});
    ExpectBody(6, 12, 16);
}

TEST_F(Bodies, GetTowersAndNotchesAtTheirSides)
{
    for (double way : {1, -1}) {
        Run({Face({{0, 2, 1}, {2, 2, 1}, {2, 2, 3}, {0, 2, 3}})});
        Run({PushPull(FaceAt({1, 2, 2}), way)});
        ExpectBody(10, 24, 32 + 4 * way);
        model.Undo(2);
    }
}

TEST_F(Bodies, OpenWhereAFaceIsPushedThrough)
{
    Run({Face({{1, 2, 1}, {2, 2, 1}, {2, 2, 2}, {1, 2, 2}})});
    Run({PushPull(FaceAt({1.5, 2, 1.5}), -2)});
    ExpectBody(10, 24, 30);
    EXPECT_THAT(FaceAt({3, 2, 3})->holes, SizeIs(1));
    EXPECT_THAT(FaceAt({3, 0, 3})->holes, SizeIs(1));
}

TEST_F(Bodies, HaveNoGapsHoweverSmallTheyAre)
{
    Run({Face({{1, 2, 1}, {1.002, 2, 1}, {1.002, 2, 1.002}, {1, 2, 1.002}})});
    Run({PushPull(FaceAt({1.001, 2, 1.001}), 0.002)});
    ExpectBody(11, 24, 32 + 8e-9);
}

TEST_F(Bodies, GrowOnAFaceThatStays)
{
    Run({PushPull(Top(), 1, true)});
    EXPECT_THAT(Faces(), SizeIs(11));
    EXPECT_EQ(FaceAt({3, 3, 3})->plane.normal, Vector3d::up);
}

TEST_F(ModellingTest, ABodyMadeOfOneFaceLooksOutwards)
{
    Run({Face({{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 0, 1}})});
    for (double distance : {2, -2}) {
        Run({PushPull(Faces().at(0), distance, true)});
        EXPECT_NEAR(Volume(), 2, 1e-9);
        model.Undo();
    }
}

TEST_F(ModellingTest, WallsThatArePulledOutOfAFloorPlanLookOutwards)
{
    DrawSquare(0, 4);
    DrawSquare(1, 3); // a room, whose floor stays
    Run({PushPull(FaceAt({0.5, 0, 2}), 2, true)});
    EXPECT_NEAR(Volume(), 24, 1e-9);
}

TEST_F(ModellingTest, WallsThatArePulledUpToACeilingLookOutwards)
{
    for (double height : {1, 3})
        DrawLoop({{0, height, 0}, {4, height, 0}, {4, height, 4}, {0, height, 4}});
    Run({PushPull(FaceAt({2, 1, 2}), 2, true)});
    EXPECT_NEAR(Volume(), 32, 1e-9);
}

TEST_F(ModellingTest, WallsOnAFloorLookOutwardsBeforeTheyHaveARoof)
{
    const Vector3d a{0, 0, 0}, b{4, 0, 0}, c{4, 0, 4}, d{0, 0, 4}, up{0, 2, 0};
    std::mt19937 random(1);
    for (int i = 0; i < 20; i++) {
        DrawSquare(0, 4);
        for (const SymEdge& line : {SymEdge{a, a + up},
                                    {b, b + up},
                                    {c, c + up},
                                    {d, d + up},
                                    {a + up, b + up},
                                    {b + up, c + up},
                                    {c + up, d + up}})
            model.Run({random() % 2 ? Line(line.v1, line.v2) : Line(line.v2, line.v1)});
        EXPECT_EQ(FaceAt({2, 1, 0})->plane.normal, Vector3d::back);
        EXPECT_EQ(FaceAt({4, 1, 2})->plane.normal, Vector3d::right);
        EXPECT_EQ(FaceAt({2, 1, 4})->plane.normal, Vector3d::forward);
        model.Undo(11);
    }
}

TEST_F(ModellingTest, ABodyThatIsPulledAlongANeighbourLooksOutwards)
{
    DrawSquare(-9, 9);
    DrawLoop({{3, 0, 2}, {6, 0, 2}, {6, 0, 6}, {3, 0, 6}});
    Run({PushPull(FaceAt({4, 0, 4}), 1)});
    DrawLoop({{0, 0, 0}, {3, 0, 0}, {3, 1, 0}, {0, 1, 0}});
    const FaceRef front = FaceAt({1, 0.5, 0});
    Run({PushPull(front, 3 * front->plane.normal.z, true)});
    EXPECT_EQ(FaceAt({1, 0.5, 0})->plane.normal, Vector3d::back);
}

// As a float, its height is a little larger. A roof that slopes a little counts as level, too.
TEST_F(ModellingTest, NothingIsLeftOfAHouseThatIsPushedAway)
{
    const Vector3d a{2, 0, 0}, b{4, 0, 2}, c{2, 0, 4}, d{0, 0, 2}, up{0, 2.4, 0};
    for (double slope : {0.0, 0.05})
        for (const SymEdge& wall : {SymEdge{a, b}, {c, d}}) {
            DrawLoop({a, b, c, d});
            Run({PushPull(FaceAt({2, 0, 2}), 2.4, true)});
            if (slope > 0)
                Run({Pick(SymEdge{b + up, c + up}), Move({0, slope, 0})});
            const Vector3d middle = (wall.v1 + wall.v2 + up) / 2;
            Run({PushPull(FaceAt(middle), -Vector3d::Distance(a, d))});
            EXPECT_THAT(Faces(), IsEmpty()) << slope;
            model.Undo(int(model.UndoNames().size()));
        }
}

// The one in the middle was pulled up last: inside it, most of its sides show their fronts.
TEST_F(ModellingTest, TheWallToTheNeighbourStaysWhenOneHouseGetsLower)
{
    DrawSquare(-9, 19);
    for (double x : {0, 4, 8})
        DrawLoop({{x, 0, 0}, {x + 4, 0, 0}, {x + 4, 0, 6}, {x, 0, 6}});
    for (double x : {2, 10, 6})
        Run({PushPull(FaceAt({x, 0, 2}), 3, true)});
    for (auto [house, wall, front] : {std::tuple{2, 4, Vector3d::left},
                                      {6, 4, Vector3d::right},
                                      {6, 8, Vector3d::left},
                                      {10, 8, Vector3d::right}}) {
        Run({PushPull(FaceAt({double(house), 3, 2}), -1)});
        EXPECT_EQ(FaceAt({double(wall), 2.5, 2})->plane.normal, front);
        model.Undo();
    }
}

TEST_F(ModellingTest, AWindowOpensIntoAClosedRoom)
{
    DrawSquare(0, 4);
    DrawSquare(1, 3);
    Run({PushPull(FaceAt({0.5, 0, 2}), 2, true)});
    Run({Face({{1, 2, 1}, {3, 2, 1}, {3, 2, 3}, {1, 2, 3}})});
    Run({Face({{0, 0.5, 1.5}, {0, 1.5, 1.5}, {0, 1.5, 2.5}, {0, 0.5, 2.5}})});
    Run({PushPull(FaceAt({0, 1, 2}), -1)});
    EXPECT_THROW(FaceAt({1, 1, 2}), std::runtime_error);
}

// Its roof shows more backs than all else shows fronts.
TEST_F(ModellingTest, AWindowOpensIntoAHouseWithASteepRoof)
{
    DrawSquare(-5, 9);
    DrawSquare(0, 4);
    DrawSquare(0.25, 3.75);
    Run({PushPull(FaceAt({0.125, 0, 2}), 2)});
    for (double x : {0, 4})
        for (double z : {0, 4})
            Run({Line({x, 2, z}, {x, 6, 2})});
    Run({Line({0, 6, 2}, {4, 6, 2})});
    for (double x : {0, 4}) {
        DrawLoop({{x, 0.5, 1.5}, {x, 1.5, 1.5}, {x, 1.5, 2.5}, {x, 0.5, 2.5}});
        Run({PushPull(FaceAt({x, 1, 2}), -0.25)});
        EXPECT_THROW(FaceAt({x == 0 ? 0.25 : 3.75, 1, 2}), std::runtime_error);
    }
}

// In the middle one of three, both of them show their backs.
TEST_F(ModellingTest, AWindowOpensIntoARoomBetweenThinWalls)
{
    DrawSquare(-5, 9);
    DrawSquare(0, 4);
    DrawSquare(0.25, 3.75);
    Run({PushPull(FaceAt({0.125, 0, 2}), 2)});
    Run({Face({{0.25, 2, 0.25}, {3.75, 2, 0.25}, {3.75, 2, 3.75}, {0.25, 2, 3.75}})});
    for (double x : {1, 3}) {
        Run({Face({{x, 0, 0.25}, {x, 2, 0.25}, {x, 2, 3.75}, {x, 0, 3.75}})});
        if (FaceAt({x, 1, 2})->plane.normal.x * (x - 2) < 0)
            Run({Pick(FaceAt({x, 1, 2})), Simple("edit_reverse")});
    }
    DrawLoop({{1.5, 0.5, 0}, {2.5, 0.5, 0}, {2.5, 1.5, 0}, {1.5, 1.5, 0}});
    Run({PushPull(FaceAt({2, 1, 0}), -0.25)});
    EXPECT_THROW(FaceAt({2, 1, 0.25}), std::runtime_error);
}

// Its gable walls meet only the floor and the roof.
TEST_F(ModellingTest, AWindowOpensIntoAnAttic)
{
    DrawSquare(0, 4);
    for (double x : {0, 4})
        for (double z : {0, 4})
            Run({Line({x, 0, z}, {x, 2, 2})});
    Run({Line({0, 2, 2}, {4, 2, 2})});
    for (double x : {0, 4})
        Run({PushPull(FaceAt({x, 1, 2}), -0.25, true)});
    DrawLoop({{0, 0.5, 1.5}, {0, 1, 1.5}, {0, 1, 2.5}, {0, 0.5, 2.5}});
    Run({PushPull(FaceAt({0, 0.75, 2}), -0.25)});
    EXPECT_THROW(FaceAt({0.25, 0.75, 2}), std::runtime_error);
}

TEST_F(ModellingTest, AnAtticKeepsItsFloorWhenTheDoorBelowItGetsHigher)
{
    DrawSquare(0, 4);
    DrawSquare(0.25, 3.75);
    Run({PushPull(FaceAt({0.125, 0, 2}), 2.5, true)});
    Run({Face({{0.25, 2.5, 0.25}, {3.75, 2.5, 0.25}, {3.75, 2.5, 3.75}, {0.25, 2.5, 3.75}})});
    for (double x : {0, 4})
        for (double z : {0, 4})
            Run({Line({x, 2.5, z}, {x, 4.5, 2})});
    Run({Line({0, 4.5, 2}, {4, 4.5, 2})});
    Run({Face({{1, 0, 0}, {3, 0, 0}, {3, 2, 0}, {1, 2, 0}})});
    Run({PushPull(FaceAt({2, 1, 0}), -0.25)});
    Run({PushPull(FaceAt({2, 2, 0.125}), -0.5)});
    EXPECT_EQ(FaceAt({2, 2.5, 0.125})->plane.normal, Vector3d::down);
}

// The one at the corner was pulled up last, so both walls to its neighbours look into it.
TEST_F(ModellingTest, TheWallToAHouseAtACornerStaysWhenItsNeighbourGoes)
{
    DrawSquare(-9, 19);
    for (auto [x, z] : {std::pair{4, 0}, {0, 4}, {0, 0}}) {
        const double left = x, front = z;
        DrawLoop({{left, 0, front},
                  {left + 4, 0, front},
                  {left + 4, 0, front + 4},
                  {left, 0, front + 4}});
    }
    for (auto [x, z] : {std::pair{6, 2}, {2, 6}, {2, 2}})
        Run({PushPull(FaceAt({double(x), 0, double(z)}), 3, true)});
    Run({PushPull(FaceAt({8, 1, 2}), -4)});
    EXPECT_EQ(FaceAt({4, 1, 2})->plane.normal, Vector3d::right);
}

// The garage was pulled up last, so both walls to its neighbours look into it.
TEST_F(ModellingTest, TheWallToAGarageBeforeAHouseStaysWhenTheOneBesideItGoes)
{
    DrawLoop({{-2, 0, 4}, {12, 0, 4}, {12, 0, 9}, {-2, 0, 9}});
    for (double x : {4, 0})
        DrawLoop({{x, 0, 0}, {x + 4, 0, 0}, {x + 4, 0, 4}, {x, 0, 4}});
    for (auto [x, z] : {std::pair{5, 7}, {6, 2}, {2, 2}})
        Run({PushPull(FaceAt({double(x), 0, double(z)}), 3, true)});
    Run({PushPull(FaceAt({8, 1, 2}), -4)});
    EXPECT_EQ(FaceAt({4, 1, 2})->plane.normal, Vector3d::right);
}

TEST_F(ModellingTest, TheWallToAHouseWithoutAFloorStaysWhenItsNeighbourGetsLower)
{
    DrawSquare(-9, 19);
    for (double x : {0, 4})
        DrawLoop({{x, 0, 0}, {x + 4, 0, 0}, {x + 4, 0, 4}, {x, 0, 4}});
    for (double x : {6, 2})
        Run({PushPull(FaceAt({x, 0, 2}), 3, true)});
    Run({Pick(FaceAt({2, 0, 2})), Simple("edit_delete")});
    Run({PushPull(FaceAt({6, 3, 2}), -1)});
    EXPECT_EQ(FaceAt({4, 2.5, 2})->plane.normal, Vector3d::right);
}

TEST_F(ModellingTest, ACeilingDoesNotFloatWhenTheWallsAroundItsRoomGetLower)
{
    DrawSquare(0, 4);
    DrawSquare(0.25, 3.75);
    Run({PushPull(FaceAt({0.125, 0, 2}), 2)});
    Run({Face({{0.25, 2, 0.25}, {3.75, 2, 0.25}, {3.75, 2, 3.75}, {0.25, 2, 3.75}})});
    Run({PushPull(FaceAt({0.125, 2, 2}), -0.5)});
    EXPECT_EQ(FaceAt({0.25, 1.75, 2})->plane.normal, Vector3d::left);
}

// Its back is the room's wall, which goes on beside it.
TEST_F(ModellingTest, AWindowEndsAtACupboardBehindTheWall)
{
    DrawSquare(0, 4);
    DrawSquare(0.25, 3.75);
    Run({PushPull(FaceAt({0.125, 0, 2}), 2)});
    DrawLoop({{1, 0, 0.25}, {3, 0, 0.25}, {3, 0, 1}, {1, 0, 1}});
    Run({PushPull(FaceAt({2, 0, 0.5}), 2, true)});
    DrawLoop({{1.5, 0.5, 0}, {2.5, 0.5, 0}, {2.5, 1.5, 0}, {1.5, 1.5, 0}});
    Run({PushPull(FaceAt({2, 1, 0}), -0.25)});
    EXPECT_EQ(FaceAt({2, 1, 0.25})->plane.normal, Vector3d::back);
}

// In whatever order its lines are drawn, and whichever way each.
TEST_F(ModellingTest, ABodyMadeOfLinesLooksOutwards)
{
    const Vector3d a{0, 0, 0}, b{4, 0, 0}, c{4, 0, 3}, d{0, 0, 3}, up{0, 2, 0}, // of the walls
        left{0, 3, 1.5}, right{4, 3, 1.5}, below{2, -3, 1};
    const std::vector<SymEdge> house{
        {a, b},         {b, c},         {c, d},          {d, a},           {a, a + up},
        {b, b + up},    {c, c + up},    {d, d + up},     {a + up, b + up}, {c + up, d + up},
        {a + up, left}, {left, d + up}, {b + up, right}, {right, c + up},  {left, right}},
        hanging_pyramid{{a, b},     {b, c},     {c, d},     {d, a},
                        {a, below}, {b, below}, {c, below}, {d, below}};
    std::mt19937 random(1);
    for (auto [lines, volume] : {std::pair{house, 30}, {hanging_pyramid, 12}})
        for (int i = 0; i < 40; i++) {
            for (const SymEdge& line : lines)
                model.Run({random() % 2 ? Line(line.v1, line.v2) : Line(line.v2, line.v1)});
            CHECK_MODEL(model);
            ASSERT_NEAR(Volume(), volume, 1e-9);
            model.Undo(int(lines.size()));
            std::shuffle(lines.begin(), lines.end(), random);
        }
}

// Two houses on a plot; the second one leans on a wall of the first.
TEST_F(ModellingTest, ABodyOnAnotherOneTurnsOnlyItself)
{
    DrawSquare(0, 9);
    const Vector3d up{0, 2, 0}, a{1, 0, 1}, b{4, 0, 1}, c{4, 0, 4}, d{1, 0, 4}, e{6, 0, 4},
        f{6, 0, 1};
    for (auto [from, to] : {std::pair{b, a}, {c, b}, {c, d}, {a, d}, {f, b}, {e, f}, {c, e}})
        DrawLoop({from, to, to + up, from + up});
    for (auto [place, front] : {std::pair{Vector3d{8, 0, 8}, Vector3d::up},
                                {{2, 0, 2}, Vector3d::up},    // the plot goes on below them
                                {{4, 1, 2}, Vector3d::right}, // between both, as it was
                                {{5, 2, 2}, Vector3d::up},
                                {{6, 1, 2}, Vector3d::right},
                                {{5, 1, 1}, Vector3d::back},
                                {{5, 1, 4}, Vector3d::forward}})
        EXPECT_GT(Vector3d::Dot(FaceAt(place)->plane.normal, front), 0) << place.ToString();
}

// A tower that stands on a low house, and pokes into a high one: where their walls cross, nothing
// cuts them.
TEST_F(ModellingTest, ABodyThatPokesIntoAnotherOneTurnsOnlyItself)
{
    auto box = [&](const Vector3d& low, const Vector3d& high) { // as its tool draws it
        RecordList sides;
        for (auto side : {std::array{0, 2, 3, 1},
                          {4, 5, 7, 6},
                          {0, 1, 5, 4},
                          {1, 3, 7, 5},
                          {3, 2, 6, 7},
                          {2, 0, 4, 6}}) {
            std::vector<Vector3d> corners;
            for (int i : side)
                corners.push_back(
                    {(i & 1 ? low : high).x, (i & 2 ? high : low).y, (i & 4 ? high : low).z});
            sides.push_back(Face(corners));
        }
        Run(sides);
    };
    box({2, 0, 1}, {5, 2, 2.5});
    box({3, 0, 3}, {6, 1, 5});
    box({3, 1, 1}, {4, 4, 4});
    for (auto [place, front] : {std::pair{Vector3d{5, 1, 4}, Vector3d::up},
                                {{2.5, 2, 2}, Vector3d::up},
                                {{3.5, 4, 2}, Vector3d::up}})
        EXPECT_EQ(FaceAt(place)->plane.normal, front) << place.ToString();
}

TEST_F(Bodies, LookOutwardsStillWhenAFloorDividesThem)
{
    DrawLoop({{0, 1, 0}, {4, 1, 0}, {4, 1, 4}, {0, 1, 4}});
    EXPECT_EQ(FaceAt({2, 1, 2})->plane.normal, Vector3d::up);
    Run({Pick(FaceAt({2, 1, 2})), Simple("edit_delete")});
    EXPECT_NEAR(Volume(), 32, 1e-9);
}

TEST_F(Bodies, KeepTheirPaintHoweverHighTheyGet)
{
    auto brick = std::make_shared<SourceMaterial>();
    brick->name = "brick";
    model.materials.push_back(brick);
    auto paint = NewRecord<KPaint>();
    paint->matname = "brick";
    Run({Pick(FaceAt({2, 1, 0})), paint});
    Run({PushPull(Top(), 5)});
    EXPECT_EQ(FaceAt({2, 1, 0})->mat1->name, "brick");
}

TEST_F(Bodies, KeepAFloorUpHoweverMuchIsBelowIt)
{
    Change([](ContentEdit& cedit) { // windows
        for (int i = 0; i < 140; i++) {
            const double x = 0.1 + 0.19 * (i % 20), y = 0.1 + 0.12 * (i / 20);
            const std::vector<Vector3d> corners{
                {x, y, 0}, {x, y + 0.1, 0}, {x + 0.1, y + 0.1, 0}, {x + 0.1, y, 0}};
            C_AddFace::InsertNewFace(
                cedit, ContentEdit::TryCreateFaceDefinition(FaceDefinition::Loop(corners), {}),
                nullptr);
        }
    });
    DrawLoop({{0, 1, 0}, {4, 1, 0}, {4, 1, 4}, {0, 1, 4}});
    EXPECT_EQ(FaceAt({2, 1, 2})->plane.normal, Vector3d::up);
}

TEST_F(Bodies, KeepTheirRoofWhereSomethingIsPutOnItsHalves)
{
    Run({Line({2, 2, 0}, {2, 2, 4})});
    Run({Face({{1, 2, 1}, {1, 2, 3}, {3, 2, 3}, {3, 2, 1}})}); // looks down
    EXPECT_EQ(FaceAt({1.5, 2, 2})->plane.normal, Vector3d::up);
}

TEST_F(Bodies, StandOnALawnThatLooksUp)
{
    DrawSquare(-5, 9);
    EXPECT_EQ(FaceAt({-2, 0, -2})->plane.normal, Vector3d::up);
}

TEST_F(Bodies, LeaveTheGroundWholeWhenTheyGetWider)
{
    DrawSquare(-5, 9);
    DrawSquare(7, 8);
    Run({PushPull(FaceAt({7.5, 0, 7.5}), -1)}); // a pool
    Run({PushPull(FaceAt({4, 1, 2}), 2)});
    EXPECT_EQ(FaceAt({5, 0, 2})->plane.normal, Vector3d::up);
}

TEST_F(ModellingTest, ALawnIsWholeAgainOnceAHouseIsAsWideAsBefore)
{
    DrawSquare(-5, 9);
    DrawSquare(0, 4);
    for (auto [place, distance] :
         {std::pair{Vector3d{2, 0, 2}, 3}, {{4, 1, 2}, 2}, {{6, 1, 2}, -2}})
        Run({PushPull(FaceAt(place), distance)});
    EXPECT_THAT(Faces(), SizeIs(6));
}

TEST_F(ModellingTest, AHouseAtTheBorderOfTheGroundLeavesNoHoleWhenItGetsNarrower)
{
    DrawSquare(0, 9);
    DrawSquare(0, 4);
    Run({PushPull(FaceAt({2, 0, 2}), 3, true)});
    Run({PushPull(FaceAt({4, 1, 2}), -1)});
    EXPECT_EQ(FaceAt({3.5, 0, 2})->plane.normal, Vector3d::up);
}

TEST_F(Bodies, LeaveNoFloorOutsideWhenTheyAreRoomsThatGetSmaller)
{
    TurnInwards();
    Run({PushPull(FaceAt({4, 1, 2}), 1)});
    ExpectBody(6, 12, -24);
}

TEST_F(Bodies, StayTurnedInwardsWhateverIsPutOnTheirFloor)
{
    TurnInwards();
    Run({Line({2, 0, 0}, {2, 0, 4})});
    Run({Face({{1, 0, 1}, {3, 0, 1}, {3, 0, 3}, {1, 0, 3}})}); // on both halves
    EXPECT_EQ(Top()->plane.normal, Vector3d::down);
}

// A cupboard at the wall, also when it begins with a side that was drawn the other way round.
TEST_F(Bodies, LookOutwardsInARoom)
{
    const Vector3d a{1, 0, 0}, b{2, 0, 0}, c{2, 0, 1}, d{1, 0, 1}, up{0, 1, 0};
    std::vector<SymEdge> lines{{a, b}, {b, c}, {c, d}, {d, a}};
    for (const Vector3d& corner : {a, b, c, d})
        lines.push_back({corner, corner + up});
    for (size_t i = 0; i < 4; i++)
        lines.push_back({lines[i].v1 + up, lines[i].v2 + up});
    std::mt19937 random(1);
    for (int i = 0; i < 20; i++) {
        std::shuffle(lines.begin(), lines.end(), random);
        for (const SymEdge& line : lines)
            model.Run({random() % 2 ? Line(line.v1, line.v2) : Line(line.v2, line.v1)});
        CHECK_MODEL(model);
        for (auto [place, front] : {std::pair{Vector3d{1.5, 1, 0.5}, Vector3d::up},
                                    {{1, 0.5, 0.5}, Vector3d::left},
                                    {{2, 0.5, 0.5}, Vector3d::right},
                                    {{1.5, 0.5, 1}, Vector3d::forward}})
            ASSERT_EQ(FaceAt(place)->plane.normal, front) << place.ToString();
        model.Undo(int(lines.size()));
    }
}

TEST_F(Bodies, AreStretchedByWhatMoves)
{
    struct Case {
        const char* what;
        Record pick;
        Vector3d way;
        double volume;
    };
    for (const Case& c : {
             Case{"top, up", Pick(Top()), {0, 1, 0}, 48},
             Case{"top, aside", Pick(Top()), {1, 0, 0.5}, 32},
             Case{"an edge, up", Pick(SymEdge{{0, 2, 0}, {4, 2, 0}}), {0, 1, 0}, 40},
         }) {
        SCOPED_TRACE(c.what);
        Run({c.pick, Move(c.way)});
        ExpectBody(6, 12, c.volume);
        model.Undo();
    }
    Run({Pick(Vector3d{4, 2, 4}), Move({0.5, 0.5, 0.5})});
    EXPECT_THAT(Faces(), SizeIs(9));
    EXPECT_THAT(Edges(), SizeIs(15));
    ExpectClosed();
}

TEST_F(Bodies, StaySelectedWhenTheyMoveAsAWhole)
{
    RecordList records;
    for (auto& face : Faces())
        records.push_back(Pick(face));
    records.push_back(Move({10, 0, 0}));
    Run(records);
    ExpectBody(6, 12, 32);
    EXPECT_THAT(model.selected.faces, testing::UnorderedElementsAreArray(Faces()));
    EXPECT_THAT(model.selected.edges, testing::UnorderedElementsAreArray(Edges()));
}

TEST_F(Bodies, AreCopiedInARow)
{
    RecordList records;
    for (auto& face : Faces())
        records.push_back(Pick(face));
    records.push_back(Move({5, 0, 0}, 3));
    Run(records);
    ExpectBody(24, 48, 4 * 32);
    EXPECT_NO_THROW(FaceAt({16, 2, 1}));
    EXPECT_THAT(model.selected.faces, IsEmpty());
}

TEST_F(Bodies, HideAnEdgeOnBothOfItsFaces)
{
    const SymEdge edge{{0, 2, 0}, {4, 2, 0}};
    auto hidden = [&] {
        int faces = 0;
        for (auto& face : Faces())
            for (auto& side : face->EnumHiddenEdges())
                faces += VertexBVH::AlmostSameEdge(side, edge);
        return faces;
    };
    auto option = [](int mask, int set) {
        auto record = NewRecord<KEdgeOption>();
        record->mask = mask;
        record->set = set;
        return record;
    };
    Run({Pick(edge), option(1, 1)});
    EXPECT_EQ(hidden(), 2);
    Run({Pick(edge), option(2, 0)});
    EXPECT_EQ(hidden(), 0);
    EXPECT_THROW(model.Run({Pick(edge), option(4, 4)}), std::runtime_error);
}

TEST_F(Bodies, StaySmoothHoweverHighTheyGet)
{
    RecordList records;
    for (const SymEdge& edge : Edges())
        records.push_back(Pick(edge));
    auto option = NewRecord<KEdgeOption>();
    option->mask = option->set = 3;
    records.push_back(option);
    Run(records);
    for (auto [top, distance] : {std::pair{2, 1}, {3, -2}}) {
        Run({PushPull(FaceAt({3, double(top), 3}), distance)});
        for (const FaceRef& face : Faces())
            EXPECT_THAT(face->EnumNonHiddenEdges(), IsEmpty()) << distance;
    }
}

TEST_F(Bodies, RefuseWhatTheEngineCantDo)
{
    for (const char* command : {"edit_hide", "edit_intersect", ""})
        EXPECT_THROW(model.Run({Simple(command)}), MissingOperation) << command;
}

// This loop crosses itself, so its triangles would need another corner.
// One arm of a bracket comes to lie on the other: the whole isn't one face any more.
TEST_F(ModellingTest, AFaceThatLiesOnItselfIsDivided)
{
    Run({Face(
        {{0, 0, 0}, {4, 0, 0}, {4, 0, 1}, {1, 0, 1}, {1, 0, 3}, {4, 0, 3}, {4, 0, 4}, {0, 0, 4}})});
    Run({Pick(Vector3d{4, 0, 3}), Pick(Vector3d{4, 0, 4}), Move({0, 0, -2.8})});
    EXPECT_GT(Faces().size(), 1u);
    double covered = 0;
    for (double area : Areas())
        covered += area;
    EXPECT_LT(covered, 10); // what both arms cover counts once
    EXPECT_GT(covered, 8);
}

TEST_F(ModellingTest, AFaceThatCantBeFoldedLeavesItsEdges)
{
    model.Edit([](ContentEdit& cedit) {
        const FaceDefinition::Loop bow(
            std::vector<Vector3d>{{0, 0, 0}, {2, 0, 2}, {2, 0, 0}, {0, 0, 3}});
        cedit.AddFaceEdgeDefinition(
            ContentEdit::NewFaceDefinition(bow, {}, AffineSpace::Plane(Vector3d::down, 0)));
    });
    LogLines log;
    model.Run({Pick(Vector3d{2, 0, 2}), Move({0, 1, 0})});
    EXPECT_TRUE(log.Has("C_Move: triangulation of face needs new vertices, can't move"));
    EXPECT_THAT(Faces(), IsEmpty());
    EXPECT_THAT(LooseEdges(), SizeIs(4));
}

// Columns on a block, pulled and pushed at random: walls come and go, floors open.
class Town : public ModellingTest, public testing::WithParamInterface<int> {};
INSTANTIATE_TEST_SUITE_P(Seeds, Town, testing::Range(0, 10));

TEST_P(Town, IsTheSumOfItsColumns)
{
    std::mt19937 random(GetParam());
    double heights[3][3], sum = 0;
    Box(3, 2, 3);
    for (int x = 0; x < 3; x++)
        for (int z = 0; z < 3; z++) {
            heights[x][z] = 2;
            sum += 2;
            const double a = x, b = z;
            Run({Face({{a, 2, b}, {a + 1, 2, b}, {a + 1, 2, b + 1}, {a, 2, b + 1}})});
        }
    for (int pull = 0; pull < 25; pull++) {
        const int x = int(random() % 3), z = int(random() % 3);
        double& height = heights[x][z];
        const double way = double(random() % 9) / 2 - height;
        if (way == 0 || height == 0)
            continue;
        model.Run({PushPull(FaceAt({x + 0.5, height, z + 0.5}), way)});
        height += way;
        sum += way;
        SCOPED_TRACE("pull " + std::to_string(pull));
        ASSERT_NEAR(Volume(), sum, 1e-9);
        ASSERT_EQ(OddEdges(), 0);
        ASSERT_THAT(LooseEdges(), IsEmpty());
        CHECK_MODEL(model);
    }
}

TEST_F(ModellingTest, ASculptMovesEachCornerOntoItsTarget)
{
    constexpr int CELLS = 4, SIDE = CELLS + 1;
    Run({Face({{0, 0, 0}, {CELLS, 0, 0}, {CELLS, 0, CELLS}, {0, 0, CELLS}})});
    std::vector<Vector3d> points;
    std::vector<Vector3d> targets;
    auto record = NewRecord<KSculpt>();
    for (int x = 0; x < SIDE; x++)
        for (int z = 0; z < SIDE; z++) {
            points.push_back({double(x), 0, double(z)});
            targets.push_back({double(x), 0.1 * ((x * 7 + z * 5) % 4), double(z)});
            points.push_back(targets.back());
        }
    std::vector<SymEdge> soft;
    for (int line = 1; line < CELLS; line++)
        for (int i = 0; i < CELLS; i++)
            for (auto [from, to] : {std::pair{line * SIDE + i, line * SIDE + i + 1},
                                    {i * SIDE + line, (i + 1) * SIDE + line}}) {
                record->edges.insert(record->edges.end(), {from, ~to});
                soft.push_back({targets[from], targets[to]});
            }
    record->vv = model.Points(points);
    Run({record});

    EXPECT_THAT(LooseEdges(), IsEmpty());
    VertexBVH corners;
    for (auto& face : Faces()) {
        corners.AddFedef(face);
        for (auto& side : face->EnumNonHiddenEdges())
            for (auto& edge : soft)
                EXPECT_FALSE(VertexBVH::AlmostSameEdge(side, edge));
    }
    EXPECT_THAT(corners.EnumAllVertices(), SizeIs(targets.size()));
    for (auto& target : targets)
        EXPECT_LT(Vector3d::Distance(corners[target].Position(), target), 1e-12);
    for (auto& edge : soft)
        EXPECT_THAT(corners.GetFedefsAroundEdge<FaceDefinition>(edge.v1, edge.v2), SizeIs(2));
}
