#include "standalone/FaceRegions.h"

#include <map>
#include <random>
#include <set>

#include <gtest/gtest.h>

#include "standalone/Geos.h"

namespace {

// Numbers the corners by their place. GEOS rounds where three lines meet: what lies nearer than a
// micrometre is one corner.
struct Plan {
    std::vector<Vector3d> corners;
    std::vector<DirectedEdge> edges;
    std::map<std::pair<long, long>, int> numbers;
    std::set<std::pair<int, int>> drawn;

    int Corner(Vector2d p)
    {
        auto [entry, is_new] = numbers.try_emplace({std::lround(p.x * 1e6), std::lround(p.y * 1e6)},
                                                   int(corners.size()));
        if (is_new)
            corners.push_back({p.x, 0, p.y});
        return entry->second;
    }
    void Add(Vector2d from, Vector2d to)
    {
        const int a = Corner(from), b = Corner(to);
        if (a != b && drawn.insert({a, b}).second)
            edges.push_back({a, b});
    }
    void AddLoop(const std::vector<Vector2d>& points, bool backwards = false)
    {
        for (size_t i = 0; i < points.size(); i++) {
            Vector2d from = points[i], to = points[(i + 1) % points.size()];
            if (backwards)
                std::swap(from, to);
            Add(from, to);
        }
    }
    void AddBothWays(Vector2d from, Vector2d to)
    {
        Add(from, to);
        Add(to, from);
    }
    std::vector<FaceRegion> Regions() const { return FaceRegions(Vector3d::up, corners, edges); }

    double SignedArea(const std::vector<int>& loop) const
    {
        double area = 0; // seen from above, x to the right and z up, faces run anticlockwise
        for (int i : loop) {
            const Vector3d &a = corners[edges[i].from], &b = corners[edges[i].to];
            area += (a.x * b.z - b.x * a.z) / 2;
        }
        return area;
    }
    double Area(const FaceRegion& region) const
    {
        double area = SignedArea(region.outline);
        for (auto& hole : region.holes)
            area += SignedArea(hole);
        return area;
    }
    std::vector<double> Areas() const
    {
        std::vector<double> areas;
        for (auto& region : Regions())
            areas.push_back(Area(region));
        return Sorted(areas);
    }
    static std::vector<double> Sorted(std::vector<double> areas)
    {
        std::erase_if(areas, [](double area) { return area < 1e-9; });
        std::sort(areas.begin(), areas.end());
        return areas;
    }
};

std::vector<Vector2d> Square(double from, double to)
{
    return {{from, from}, {to, from}, {to, to}, {from, to}};
}

} // namespace

TEST(FaceRegions, NoFaceRunsThereAndBack)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<double> part(0.1, 1);
    for (int i = 0; i < 1000; i++) { // rounding gives some of them an area
        const Vector2d a{0, 0}, b{0, 10 * part(random)}, c{10 * part(random), 0};
        auto between = [&](double x, double y) { return Vector2d{c.x * x, b.y * y}; };
        const Vector2d m = between(part(random) / 4, part(random) / 4), n = between(0.3, 0.4);
        Plan plan;
        plan.AddLoop({a, b, c}); // the face is outside, and has no outline
        for (auto& [from, to] : {std::pair{a, m}, {m, n}, {n, b}, {n, c}})
            plan.AddBothWays(from, to);
        ASSERT_TRUE(plan.Regions().empty()) << i;
    }
}

TEST(FaceRegions, BridgesAreWalkedInBothDirectionsAndDeadEndsDropOut)
{
    Plan plan;
    plan.AddLoop(Square(0, 4));
    plan.AddLoop(Square(1, 2), true);
    plan.AddBothWays({0, 0}, {1, 1});
    plan.AddBothWays({4, 4}, {3, 3});
    plan.AddBothWays({3, 3}, {3, 2.5});
    const auto regions = plan.Regions();
    ASSERT_EQ(regions.size(), 1u);
    EXPECT_EQ(regions[0].outline.size(), 10u); // both squares, and the bridge twice
    EXPECT_TRUE(regions[0].holes.empty());
    EXPECT_DOUBLE_EQ(plan.Area(regions[0]), 15);
}

TEST(FaceRegions, EachHoleLiesInTheSmallestFaceAroundIt)
{
    Plan plan;
    for (double size : {10., 8., 6.})
        for (int i = 0; i < 4; i++) {
            auto square = Square(5 - size / 2, 5 + size / 2);
            plan.AddBothWays(square[i], square[(i + 1) % 4]);
        }
    const auto regions = plan.Regions();
    ASSERT_EQ(regions.size(), 3u);
    EXPECT_DOUBLE_EQ(plan.Area(regions[0]), 36);
    EXPECT_DOUBLE_EQ(plan.Area(regions[1]), 28);
    EXPECT_DOUBLE_EQ(plan.Area(regions[2]), 36);
    EXPECT_DOUBLE_EQ(regions[0].area, 100);
}

TEST(FaceRegions, RefusesOpenLoops)
{
    Plan plan;
    plan.AddLoop(Square(0, 1));
    plan.Add({0, 0}, {1, 1});
    EXPECT_THROW(plan.Regions(), std::invalid_argument);
}

TEST(FaceRegions, AgreeWithGeosOnRandomDrawings)
{
    Geos geos;
    std::mt19937 random(1);
    auto any = [&] { return double(random() % 7); };
    for (int drawing = 0; drawing < 2000; drawing++) {
        std::vector<Geos::Line> lines;
        while (lines.size() < 14) {
            const Vector2d from{any(), any()}, to{any(), any()};
            if (from != to)
                lines.push_back({from, to});
        }
        Plan plan;
        for (auto& [from, to] : geos.Noded(lines))
            plan.AddBothWays(from, to);
        const auto ours = plan.Areas(), theirs = Plan::Sorted(geos.FaceAreas(lines));
        ASSERT_EQ(ours.size(), theirs.size()) << "drawing " << drawing;
        for (size_t i = 0; i < ours.size(); i++)
            ASSERT_NEAR(ours[i], theirs[i], 1e-9) << "drawing " << drawing;
    }
}

// The middle of a corner may lie outside, and a face would then take its neighbour for a hole.
TEST(FaceRegions, APointInsideIsInsideHoweverTheLoopRuns)
{
    Geos geos;
    std::mt19937 random(1);
    int valid = 0;
    while (valid < 3000) {
        Geos::Loop flat;
        std::vector<Vector3d> loop;
        for (int k = 4 + int(random() % 5); k > 0; k--) {
            flat.push_back({double(random() % 100), double(random() % 100)});
            loop.push_back({flat.back().x, 0, flat.back().y});
        }
        if (!geos.IsValid({flat}))
            continue;
        valid++;
        const auto inside = PointInside(Vector3d::up, {loop});
        ASSERT_TRUE(inside);
        ASSERT_TRUE(geos.Contains({flat}, {inside->x, inside->z}));
        const Vector3d anywhere{double(random() % 100) + 0.5, 0, double(random() % 100) + 0.25};
        ASSERT_EQ(LiesInside(anywhere, Vector3d::up, {loop}),
                  geos.Contains({flat}, {anywhere.x, anywhere.z}));
    }
}
