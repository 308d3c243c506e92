#include <gtest/gtest.h>

#include "RandomFace.h"
#include "core/Quaterniond.h"
#include "core/Triangulator4.h"
#include "core/TriangulatorTess.h"

using engine::Vector2;
using engine::Vector3;

namespace {

using Loops = std::vector<std::vector<Vector3d>>;

std::optional<FaceTriangulation> Triangulate(const Loops& loops, const Vector3d& normal)
{
    static TriangulatorTess tess;
    return tess.TriangulateFace(normal,
                                std::vector<TriangulatorTess::Loop>(loops.begin(), loops.end()));
}

// Twice the area as seen from behind the face; counts triangles that turn the wrong way as
// -infinity.
double Area(const FaceTriangulation& face, const Vector3d& normal)
{
    double area = 0;
    for (size_t i = 0; i < face.triangulation.size(); i += 3) {
        auto corner = [&](int j) { return Vector3d(face.v_list.at(face.triangulation.at(i + j))); };
        const double part =
            -Vector3d::Dot(Vector3d::Cross(corner(1) - corner(0), corner(2) - corner(0)), normal) /
            2;
        area += part > -1e-6 ? part : -INFINITY;
    }
    return area;
}

double Area(const std::vector<Vector2>& points, const std::vector<int>& triangles)
{
    double area = 0;
    for (size_t i = 0; i < triangles.size(); i += 3) {
        const Vector2d a(points.at(triangles[i])), b(points.at(triangles[i + 1])),
            c(points.at(triangles[i + 2]));
        const double part = -((b - a).x * (c - a).y - (b - a).y * (c - a).x) / 2;
        area += part > -1e-6 ? part : -INFINITY;
    }
    return area;
}

} // namespace

TEST(Triangulation, CoversRandomFacesExactly)
{
    std::mt19937 random(3);
    for (int round = 0; round < 1000; ++round) {
        const RandomFace face(random, random() % 11, 3 + random() % 20);
        const Quaterniond turn =
            Quaterniond::AngleAxis(random() % 360, {random() % 9 - 4.0, random() % 9 - 4.0, 1});
        const Vector3d normal = turn * Vector3d::forward,
                       origin(random() % 9, random() % 9, random() % 9);
        Loops loops;
        for (const auto& loop : face.loops) {
            loops.emplace_back();
            for (Vector2d p : loop)
                loops.back().push_back(origin + turn * Vector3d(p.x, p.y, 0));
            if (random() % 2) // the direction of a loop means nothing
                std::reverse(loops.back().begin(), loops.back().end());
        }
        const auto result = Triangulate(loops, normal);
        ASSERT_TRUE(result);
        ASSERT_NEAR(Area(*result, normal), face.area, 1e-4 * face.area) << round;
        size_t corner = 0;
        for (const auto& loop : loops)
            for (const Vector3d& p : loop)
                ASSERT_EQ(result->v_list.at(result->v_map.at(corner++)), Vector3(p)) << round;
        ASSERT_EQ(result->v_map.size(), corner);

        std::vector<std::vector<Vector2>> flat;
        for (const auto& loop : face.loops)
            flat.emplace_back(loop.begin(), loop.end());
        Triangulator4 triangulator(flat[0]);
        for (size_t i = 1; i < flat.size(); ++i)
            triangulator.AddHole(flat[i]);
        const std::vector<int> triangles = triangulator.Triangulate();
        ASSERT_NEAR(Area(triangulator.GetPoints(), triangles), face.area, 1e-4 * face.area)
            << round;
    }
}

TEST(Triangulation, OddFacesOfRealModels)
{
    struct Case {
        const char* what;
        Loops loops;
        double area; // 0: refused
    };
    auto square = [](double from, double to) {
        return std::vector<Vector3d>{{from, from, 0}, {to, from, 0}, {to, to, 0}, {from, to, 0}};
    };
    const double nan = std::nan("");
    for (const Case& c : {
             Case{"hole touches the outline with a corner",
                  {square(0, 4), {{0, 2, 0}, {1, 1, 0}, {1, 3, 0}}},
                  15},
             Case{"hole shares an edge with the outline",
                  {square(0, 4), {{0, 1, 0}, {1, 1, 0}, {1, 3, 0}, {0, 3, 0}}},
                  14},
             Case{"holes touch each other", {square(0, 4), square(1, 2), square(2, 3)}, 14},
             Case{"corner met twice",
                  {{{0, 0, 0}, {2, 0, 0}, {1, 1, 0}, {2, 2, 0}, {0, 2, 0}, {1, 1, 0}}},
                  2},
             Case{"corner given twice running",
                  {{{0, 0, 0}, {2, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}}},
                  4},
             Case{"crosses itself", {{{0, 0, 0}, {2, 2, 0}, {2, 0, 0}, {0, 2, 0}}}, 2},
             Case{"corner in the middle of an edge",
                  {{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {2, 2, 0}, {0, 2, 0}}},
                  4},
             Case{"two corners", {{{0, 0, 0}, {1, 0, 0}}}, 0},
             Case{"no area", {{{0, 0, 0}, {1, 1, 0}, {2, 2, 0}}}, 0},
             Case{"one place", {{{1, 1, 0}, {1, 1, 0}, {1, 1, 0}, {1, 1, 0}}}, 0},
             Case{"not finite", {{{0, 0, 0}, {1, 0, 0}, {1, nan, 0}}}, 0},
             Case{"beyond single precision", {{{0, 0, 0}, {1e152, 0, 0}, {0, 1e152, 0}}}, 0},
             Case{"nothing", {}, 0},
         }) {
        for (Vector3d normal : {Vector3d::forward, Vector3d::back}) {
            const auto face = Triangulate(c.loops, normal);
            ASSERT_EQ(face.has_value(), c.area > 0) << c.what;
            if (!face)
                continue;
            EXPECT_NEAR(Area(*face, normal), c.area, 1e-6) << c.what;
            size_t corner = 0;
            for (const auto& loop : c.loops)
                for (const Vector3d& p : loop)
                    EXPECT_EQ(face->v_list.at(face->v_map.at(corner++)), Vector3(p)) << c.what;
        }
    }
}

TEST(Triangulator4, AddsPointsOnlyWhereItMust)
{
    const std::vector<Vector2> square{{0, 0}, {1, 0}, {1, 1}, {0, 1}},
        triangle{{0, 0}, {2, 0}, {1, 1}},
        hole{{0.25f, 0.25f}, {0.75f, 0.25f}, {0.75f, 0.75f}, {0.25f, 0.75f}};
    Triangulator4 plain(square);
    EXPECT_EQ(plain.Triangulate().size(), 6u);
    EXPECT_EQ(plain.GetPoints(), square);

    EXPECT_EQ(Triangulator4(triangle).Triangulate().size(), 3u);

    Triangulator4 frame(square);
    frame.AddHole(hole);
    EXPECT_NEAR(Area(frame.GetPoints(), frame.Triangulate()), 0.75, 1e-6);
    EXPECT_EQ(frame.GetPoints().size(), 12u); // four more where the hole's heights cut the outline
    EXPECT_EQ(frame.GetPoints()[5], hole[1]);
}

TEST(Triangulator4, SurvivesDegenerateOutlines)
{
    const std::vector<Vector2> flat{{0, 0}, {1, 0}, {2, 0}}, nothing,
        bow{{0, 0}, {2, 2}, {2, 0}, {0, 2}}, bad{{0, 0}, {1, 0}, {1, std::nanf("")}};
    EXPECT_TRUE(Triangulator4(flat).Triangulate().empty());
    EXPECT_TRUE(Triangulator4(nothing).Triangulate().empty());
    Triangulator4(bow).Triangulate();
    EXPECT_THROW(Triangulator4{bad}, std::invalid_argument);
}
