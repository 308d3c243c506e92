// Lines on the floor, and the faces that they make.

#include <random>

#include "standalone/C_MoveBase.h"
#include "standalone/Geos.h"
#include "standalone/ModellingTest.h"

using testing::IsEmpty;
using testing::SizeIs;

namespace {

class Drawing : public ModellingTest {
protected:
    static Vector3d At(double x, double z) { return {x, 0, z}; }
    void DrawLine(double x1, double z1, double x2, double z2)
    {
        Run({Line(At(x1, z1), At(x2, z2))});
    }
    void Erase(const Vector3d& v1, const Vector3d& v2)
    {
        Run({Pick(SymEdge{v1, v2}), Simple("edit_delete")});
    }
    void PaintAll()
    {
        auto material = std::make_shared<SourceMaterial>();
        material->name = "paint";
        model.materials.push_back(material);
        auto paint = NewRecord<KPaint>();
        paint->matname = "paint";
        RecordList records;
        for (auto& face : Faces())
            records.push_back(Pick(face));
        records.push_back(paint);
        Run(records);
    }
    int Painted() const
    {
        int painted = 0;
        for (auto& face : Faces())
            painted += face->mat1->name == "paint";
        return painted;
    }
};

} // namespace

TEST_F(Drawing, ADiagonalDividesASquare)
{
    DrawSquare(0, 1);
    EXPECT_EQ(Faces().at(0)->plane.normal, Vector3d::up);
    DrawLine(0, 0, 1, 1);
    EXPECT_THAT(Areas(), Nearly({0.5, 0.5}));
    EXPECT_THAT(Edges(), SizeIs(5));
}

TEST_F(Drawing, ASquareInASquareIsAHoleUntilOneSideGoes)
{
    DrawSquare(0, 1);
    DrawSquare(0.25, 0.75);
    EXPECT_THAT(Areas(), Nearly({0.25, 0.75}));
    EXPECT_THAT(Edges(), SizeIs(8));
    Erase(At(0.25, 0.25), At(0.75, 0.25));
    EXPECT_THAT(Areas(), Nearly({1}));
    EXPECT_THAT(Faces().at(0)->holes, IsEmpty());
    EXPECT_THAT(LooseEdges(), SizeIs(3));
}

TEST_F(Drawing, RectanglesDivideEachOther)
{
    DrawLoop({At(0, 5), At(3, 5), At(3, 8), At(0, 8)});
    DrawLoop({At(0, 4), At(4, 4), At(4, 7), At(0, 7)});
    EXPECT_THAT(Areas(), Nearly({3, 6, 6}));
}

TEST_F(Drawing, TheLastOfThreeStrokesDividesAPaintedFace)
{
    DrawSquare(0, 4);
    PaintAll();
    DrawLine(0, 2, 2, 2);
    DrawLine(2, 2, 2, 3);
    EXPECT_THAT(Areas(), Nearly({16}));
    DrawLine(2, 2, 4, 2);
    EXPECT_THAT(Areas(), Nearly({8, 8}));
    EXPECT_EQ(Painted(), 2);
    EXPECT_THAT(LooseEdges(), SizeIs(1));
}

TEST_F(Drawing, ATriangleMayTouchTheCornerOfItsFace)
{
    DrawSquare(0, 4);
    PaintAll();
    DrawLoop({At(1, 2), At(0, 0), At(2, 1)});
    EXPECT_THAT(Areas(), Nearly({1.5, 14.5}));
    EXPECT_EQ(Painted(), 2);
}

TEST_F(Drawing, ALineThatLeadsNowhereLeavesNoHoleWhenItGoes)
{
    DrawLine(0.5, 0, 0.5, 0.5);
    DrawSquare(0, 1);
    Erase(At(0.5, 0), At(0.5, 0.5));
    EXPECT_THAT(Areas(), Nearly({1}));
    EXPECT_THAT(Faces().at(0)->holes, IsEmpty());
    EXPECT_THAT(LooseEdges(), IsEmpty());
}

TEST_F(Drawing, LinesBetweenHolesDivideTheFaceAroundThem)
{
    DrawLoop({At(1, 1), At(2, 1), At(2, 2), At(1, 2)});
    DrawLoop({At(4, 1), At(5, 1), At(5, 2), At(4, 2)});
    DrawLine(2, 1, 4, 1);
    DrawSquare(0, 6);
    EXPECT_THAT(Areas(), Nearly({1, 1, 34}));
    DrawLine(2, 2, 4, 2);
    EXPECT_THAT(Areas(), Nearly({1, 1, 2, 32}));
}

TEST_F(Drawing, ALineFromAHoleToTheOutlineGoesWithoutTheFace)
{
    DrawSquare(0, 4);
    DrawSquare(1, 2);
    DrawLine(0, 0, 1, 1);
    EXPECT_THAT(Areas(), Nearly({1, 15}));
    EXPECT_THAT(LooseEdges(), IsEmpty()); // the face runs along both of its sides
    Erase(At(0, 0), At(1, 1));
    EXPECT_THAT(Areas(), Nearly({1, 15}));
    EXPECT_THAT(Edges(), SizeIs(8));
}

TEST_F(Drawing, WhatIsLeftOfATriangleInsideStaysAsLines)
{
    DrawLoop({At(2, 0), At(1, 2), At(3, 2)});
    DrawSquare(0, 4);
    Erase(At(1, 2), At(3, 2));
    EXPECT_THAT(Areas(), Nearly({16}));
    EXPECT_THAT(LooseEdges(), SizeIs(2));
}

TEST_F(Drawing, AnAddedRectangleIsCutOutOfTheFaceAroundIt)
{
    DrawSquare(0, 4);
    DrawLine(2, 0.5, 2, 1);
    Run({Face({At(1, 1), At(3, 1), At(3, 3), At(1, 3)})});
    EXPECT_THAT(Areas(), Nearly({4, 12}));
    EXPECT_THAT(LooseEdges(), SizeIs(1));
}

TEST_F(Drawing, ALineThatEndsBesideAnotherOneMeetsIt)
{
    DrawLine(0, 0, 0, 1);
    DrawLine(-0.000007, 0.5, 1, 0.5);
    EXPECT_THAT(Faces(), IsEmpty());
    EXPECT_THAT(Edges(), SizeIs(3));
    for (auto& edge : Edges())
        EXPECT_GT(Vector3d::Distance(edge.v1, edge.v2), 0.4);
}

TEST_F(Drawing, AFaceTakesTheCornersThatItMeetsIntoItsPlane)
{
    const Vector3d corner(1, 0, 0), beside = corner + Vector3d::one * 9e-6; // 16 µm above the face
    Run({Line(beside, beside + Vector3d::one)});
    Run({Face({corner, {0, 1, 0}, {-1, 1, 1}, {0, 0, 1}})});
    EXPECT_EQ(Faces().size(), 1);
    EXPECT_EQ(Edges().size(), 5);
}

TEST_F(Drawing, ANarrowFaceEndsWhereBothItsSidesMeetACorner)
{
    const Vector3d near_tip(0.95, 0, 5e-5); // 3 µm from either side
    Run({Face({{0, 0, 0}, {0, 0, 1e-4}, {1, 0, 5e-5}})});
    Run({Line(near_tip, near_tip + Vector3d::up)});
    ASSERT_EQ(Faces().size(), 1);
    EXPECT_EQ(Faces()[0]->loop.Length(), 3);
    EXPECT_EQ(LooseEdges().size(), 2); // the rest of the tip is a line
}

TEST_F(Drawing, AnEdgeThatIsBentGoesThroughTheCornersThatItTouchesThen)
{
    const Vector3d above(0.25, 12e-6, 0), bends_it(0.5, 9e-6, 0);
    Run({Line({0, 0, 0}, {1, 0, 0})});
    Run({Line(above, above + Vector3d::up)});
    EXPECT_EQ(Edges().size(), 2); // it passes below
    Run({Line(bends_it, bends_it + Vector3d::forward)});
    EXPECT_EQ(Edges().size(), 5);
}

TEST_F(Drawing, AFaceThatIsThereIsntAddedAgainWhereverItsSidesAreCut)
{
    const std::vector<Vector3d> corners{At(0, 0), At(2, 0), At(2, 2), At(0, 2)};
    Run({Face(corners)});
    PaintAll();
    DrawLine(1, 0, 1, -1);
    Run({Face(corners)});
    EXPECT_THAT(Areas(), Nearly({4}));
    EXPECT_EQ(Painted(), 1);
}

TEST_F(Drawing, APolygonWithoutAreaBecomesItsEdges)
{
    Run({Face({At(0, 0), At(3, 0), At(1, 0)})});
    EXPECT_THAT(Faces(), IsEmpty());
    EXPECT_THAT(LooseEdges(), SizeIs(2));
}

TEST_F(Drawing, APolygonThatIsntFlatIsFolded)
{
    Run({Face({{0, 0, 0}, {1, 0, 0}, {1, 1, 1}, {0, 0, 1}})});
    EXPECT_THAT(Faces(), SizeIs(2));
    EXPECT_THAT(LooseEdges(), IsEmpty());
}

// As on the inner side of a tube that bends sharply.
TEST_F(Drawing, APolygonThatCrossesItselfIsAFaceOnOneSideOfTheCrossing)
{
    Run({Face({{0, 0, 0}, {4, 0, 0}, {2, 0, 2}, {2, 0, -2}})});
    EXPECT_THAT(Areas(), Nearly({2}));
}

TEST_F(Drawing, AStarCoversItsMiddleOnce)
{
    std::vector<Vector3d> tips;
    for (int i = 0; i < 5; i++) // winds round the middle twice
        tips.push_back(Quaterniond::AngleAxis(144 * i, Vector3d::up) * Vector3d::forward);
    Run({Face(tips)});
    EXPECT_EQ(Faces().size(), 6);
    EXPECT_THAT(LooseEdges(), testing::IsEmpty());
}

TEST_F(Drawing, OneLineClosesFacesInTwoPlanes)
{
    DrawLoop({At(0, 0), At(1, 0), At(1, 1), At(0, 1)});
    Run({Pick(SymEdge{At(0, 0), At(1, 0)}), Simple("edit_delete")});
    for (auto [from, to] : {std::pair{At(0, 0), Vector3d{0, 1, 0}},
                            {Vector3d{0, 1, 0}, Vector3d{1, 1, 0}},
                            {Vector3d{1, 1, 0}, At(1, 0)}})
        Run({Line(from, to)});
    EXPECT_THAT(Faces(), IsEmpty());
    DrawLine(0, 0, 1, 0);
    EXPECT_THAT(Areas(), Nearly({1, 1}));
}

TEST_F(Drawing, AMillimetreIsEnoughForAFace)
{
    DrawSquare(0, 0.001);
    EXPECT_THAT(Faces(), SizeIs(1));
}

TEST_F(Drawing, ASingleEdgeIsntDrawnAcrossAnything)
{
    DrawSquare(0, 2);
    DrawLine(1, 0, 1, 2);
    Run({Pick(SymEdge{At(0, 1), At(2, 1)})});
    EXPECT_THAT(Areas(), Nearly({2, 2}));
    Run({Pick(SymEdge{At(0, 1), At(1, 1)})}); // touches something at its ends alone
    EXPECT_THAT(Areas(), Nearly({1, 1, 2}));
}

// ── Against GEOS ──

namespace {

// Lines, rectangles and triangles in any plane, then some are erased. MORE_DRAWINGS=100 in the
// environment: a hundred times as many.
class RandomDrawings : public Drawing {
protected:
    void Check(int drawings, double shift, std::function<Vector3d(double, double)> place)
    {
        if (const char* more = std::getenv("MORE_DRAWINGS"))
            drawings *= std::atoi(more);
        for (int seed = 0; seed < drawings; seed++) {
            std::mt19937 random(seed);
            std::uniform_real_distribution<double> off(-shift, shift);
            std::vector<Geos::Line> lines;
            model.Edit([&](ContentEdit& cedit) {
                for (auto& fedef : cedit.EnumFedefs<FaceEdgeDefinition>())
                    cedit.RemoveFaceEdgeDefinition(fedef);
            });
            auto any = [&] { return Vector2d{double(random() % 7), double(random() % 7)}; };
            RecordList records;
            auto draw = [&](const std::vector<Vector2d>& loop) {
                for (size_t i = 0; i < loop.size(); i++) {
                    const Vector2d from = loop[i], to = loop[(i + 1) % loop.size()];
                    if (from == to)
                        continue;
                    lines.push_back({from, to});
                    records.push_back(Line(place(from.x + off(random), from.y + off(random)),
                                           place(to.x + off(random), to.y + off(random))));
                }
            };
            for (int figure = 0; figure < 5; figure++) {
                const Vector2d a = any(), b = any();
                if (int kind = random() % 3; kind == 0)
                    draw({a, b});
                else if (kind == 1)
                    draw({a, {b.x, a.y}, b, {a.x, b.y}});
                else
                    draw({a, b, any()});
            }
            model.Run(records);
            Compare(seed, lines);

            for (int erased = 0; erased < 4 && !Edges().empty(); erased++) {
                const std::vector<SymEdge> before = Edges();
                model.Run({Pick(before[random() % before.size()]), Simple("edit_delete")});
                ASSERT_EQ(Edges().size(), before.size() - 1) << "drawing " << seed;
                if (shift == 0 && place(1, 1) == At(1, 1)) {
                    lines.clear();
                    for (auto& edge : Edges())
                        lines.push_back({{edge.v1.x, edge.v1.z}, {edge.v2.x, edge.v2.z}});
                    Compare(seed, lines);
                }
            }
            if (seed % 10 == 0)
                CHECK_MODEL(model);
        }
    }

private:
    void Compare(int seed, const std::vector<Geos::Line>& lines)
    {
        auto worth_it = [](std::vector<double> areas) { // GEOS rounds, too
            std::erase_if(areas, [](double area) { return area < 1e-4; });
            return areas;
        };
        ASSERT_THAT(worth_it(Areas()), Nearly(worth_it(geos.FaceAreas(lines))))
            << "drawing " << seed;
    }
    Geos geos;
};

} // namespace

TEST_F(RandomDrawings, OnTheFloor)
{
    Check(300, 0, At);
}

// What counts as one corner must not matter.
TEST_F(RandomDrawings, WithCornersThatDontMeetExactly)
{
    Check(100, 1e-6, At);
}

TEST_F(RandomDrawings, OnASlopeFarAway)
{
    const Vector3d x = Vector3d{1, 0.3, 0.2}.normalized(),
                   z = Vector3d::Cross(x, {0.1, 1, -0.4}).normalized();
    Check(100, 0, [&](double a, double b) { return Vector3d{100, -30, 15} + x * a + z * b; });
}

// ── Polygons ──

TEST(Polygons, AreSimpleWhereGeosFindsThemValid)
{
    Geos geos;
    std::mt19937 random(1);
    std::uniform_real_distribution<double> anywhere(0, 6);
    for (int i = 0; i < 20000; i++) {
        const bool on_grid = i % 2; // corners on sides, sides on each other
        auto coordinate = [&] { return on_grid ? double(random() % 6) : anywhere(random); };
        std::vector<LoopVertex> loop;
        Geos::Loop flat;
        for (int k = 3 + int(random() % 6); k > 0; k--) {
            const double x = coordinate(), z = coordinate();
            if (!flat.empty() && flat.back() == Vector2d{x, z})
                continue;
            loop.push_back({{x, 0, z}});
            flat.push_back({x, z});
        }
        if (flat.size() >= 3 && flat.front() != flat.back())
            ASSERT_EQ(C_MoveBase::CheckSimplePolygon(loop, Vector3d::up), geos.IsValid({flat}))
                << "polygon " << i;
    }
}

TEST(Polygons, MustNotTouchEachOther)
{
    auto square = [](double from, double to) {
        return std::vector<LoopVertex>{
            {{from, 0, from}}, {{to, 0, from}}, {{to, 0, to}}, {{from, 0, to}}};
    };
    const auto outside = square(0, 4), inside = square(1, 2), touching = square(1, 4),
               crossing = square(3, 5);
    EXPECT_TRUE(C_MoveBase::CheckDisjointSimplePolygons({outside, inside}, Vector3d::up));
    EXPECT_FALSE(C_MoveBase::CheckDisjointSimplePolygons({outside, touching}, Vector3d::up));
    EXPECT_FALSE(C_MoveBase::CheckDisjointSimplePolygons({outside, crossing}, Vector3d::up));
}
