#include "tools/drawing/Sweep.h"

#include <gmock/gmock.h>

using CapMode = Sweep::CapMode;

namespace {

Sweep::Target Along(const Vector3d& from, const Vector3d& to)
{
    return {{from, to}, to, AffineSpace::Plane::FromPointAndNormal(to, to - from)};
}

void ExpectNear(const Vector3d& point, const Vector3d& expected)
{
    EXPECT_LT(Vector3d::Distance(point, expected), 1e-9)
        << point.ToString() << " is not " << expected.ToString();
}

} // namespace

TEST(Sweep, ACapStandsAsItsModeSays)
{
    const Sweep::Target oblique = Along({0, 0, 0}, {1, 1, 0});
    struct Case {
        CapMode cap;
        Vector3d from, expected;
    };
    const Case cases[] = {
        {CapMode::Parallel, {1, 0, 0}, {2, 1, 0}}, {CapMode::Flat, {0, 0, 0}, {1, 1, 0}},
        {CapMode::Flat, {1, 0, 0}, {1.5, 0.5, 0}}, {CapMode::Turn, {0, 0, 0}, {1, 1, 0}},
        {CapMode::Turn, {0.5, 0, 0}, {1, 0.5, 0}}, {CapMode::Turn, {1.5, 0, 0}, {1.5, 0, 0}},
    };
    for (const Case& one : cases) {
        const auto swept = Sweep::ExtrudeVertex(oblique, one.from, one.cap);
        ASSERT_TRUE(swept);
        ExpectNear(*swept, one.expected);
    }
    EXPECT_FALSE(Sweep::ExtrudeVertex(oblique, {}, CapMode(7)));
}

TEST(Sweep, PiecesMeetInMitredJoints)
{
    Sweep::Target first = Along({0, 0, 0}, {2, 0, 0});
    first.target_plane = AffineSpace::Plane::FromPointAndNormal({2, 0, 0}, {1, 0, 1});
    const Sweep::Target path[] = {first, Along({2, 0, 0}, {2, 0, 3})};
    const auto faces = Sweep::GenerateNewFaces({{{0, 0, 0}, {0, 0, 1}}}, path, CapMode::Flat);
    ASSERT_EQ(faces.size(), 2u);
    ExpectNear(faces[0].v3, {1, 0, 1}); // inside the bend it is shorter
    ExpectNear(faces[0].v4, {2, 0, 0});
    ExpectNear(faces[1].v3, {1, 0, 3});
    ExpectNear(faces[1].v4, {2, 0, 3});
    EXPECT_TRUE(faces[1].final && !faces[0].final);
}

TEST(Sweep, CrossedFacesAreSplitAndShortOnesLoseACorner)
{
    const Vector3d a{0, 0, 0}, b{2, 0, 0}, c{2, 2, 0}, d{0, 2, 0}, middle{1, 1, 0};
    using Polygons = std::vector<std::vector<Vector3d>>;
    EXPECT_EQ(Sweep::SimplifiedFaces({a, b, c, d}), (Polygons{{a, b, c, d}}));
    EXPECT_EQ(Sweep::SimplifiedFaces({a, b, b, d}), (Polygons{{a, b, d}}));
    EXPECT_EQ(Sweep::SimplifiedFaces({a, c, b, d}), (Polygons{{a, middle, d}, {middle, c, b}}));
    EXPECT_EQ(Sweep::SimplifiedFaces({a, b, d, c}), (Polygons{{b, middle, a}, {middle, d, c}}));
}
