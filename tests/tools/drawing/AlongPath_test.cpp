// Paths, and what is laid along them.

#include "tools/drawing/CopiesAlongPath.h"
#include "tools/drawing/EdgePath.h"
#include "tools/drawing/Tube.h"

#include <gmock/gmock.h>

namespace {

const Vector3d A{0, 0, 0}, B{1, 0, 0}, C{1, 0, 1}, D{0, 0, 1};

void ExpectNear(const Vector3d& point, const Vector3d& expected)
{
    EXPECT_LT(Vector3d::Distance(point, expected), 1e-9)
        << point.ToString() << " is not " << expected.ToString();
}

} // namespace

TEST(EdgePath, BeginsAtTheNearerEndAndStopsAtBranches)
{
    using Points = std::vector<Vector3d>;
    const Vector3d up{1, 1, 0};
    EXPECT_EQ(EdgePath::ThroughNearestEdge({{C, B}, {A, B}, {C, D}}, {0, 0, 0.9}),
              (Points{D, C, B, A}));
    EXPECT_EQ(EdgePath::ThroughNearestEdge({{C, B}, {A, B}, {B, up}, {C, D}}, A), (Points{A, B}));
    const Points closed = EdgePath::ThroughNearestEdge({{A, B}, {C, B}, {C, D}, {A, D}}, A);
    EXPECT_EQ(closed.size(), 5u);
    EXPECT_EQ(closed.front(), closed.back());
    EXPECT_EQ(EdgePath::ThroughNearestEdge({}, A), Points());
}

TEST(CopiesAlongPath, TurnAsTheirModeSays)
{
    using Mode = CopiesAlongPath::RotationMode;
    const Vector3d top{1, 1, 0};
    struct Case {
        Mode mode;
        std::vector<Vector3d> path;
        Vector3d up, forward; // of the last copy
    };
    const Vector3d up = Vector3d::up, forward = Vector3d::forward;
    const Case cases[] = {
        {Mode::Free, {A, B, C}, up, Vector3d::left},
        {Mode::Free, {A, B, top}, Vector3d::left, forward},
        {Mode::XYPlane, {A, B, top}, up, forward},
        {Mode::NoRotation, {A, B, C}, up, forward},
        {Mode::AvoidTwist, {A, B, top}, Vector3d::left, forward},
        {Mode::AvoidTwist, {A, Vector3d::up, {1, 1, 0}}, Vector3d::right, forward},
        {Mode(7), {A, B, top}, Vector3d::left, forward},
    };
    for (const Case& one : cases) {
        const auto copies = CopiesAlongPath{one.path, A, one.mode, 100}.Place(0.5);
        ASSERT_EQ(copies.size(), 4u);
        ExpectNear(copies.back().MultiplyPoint(A), one.path.back());
        ExpectNear(copies[0].MultiplyVector(up), up);
        ExpectNear(copies.back().MultiplyVector(up), one.up);
        ExpectNear(copies.back().MultiplyVector(forward), one.forward);
    }
}

TEST(CopiesAlongPath, AreNeverMoreThanAllowed)
{
    const CopiesAlongPath along{{A, B}, {0, 1, 0}, {}, 100};
    const auto copies = along.Place(0.01);
    ASSERT_EQ(copies.size(), 100u);
    ExpectNear(copies[0].MultiplyPoint({0, 1, 0}), A); // to the path's start
    EXPECT_EQ(along.Place(2).size(), 1u);
}

TEST(Tube, AClosedPathGivesAClosedTube)
{
    Tube tube({A, B, C, D, A});
    ASSERT_TRUE(tube.SetRadius(0.1, {0, 3, 0}, 4));
    const auto rings = tube.Rings();
    ASSERT_EQ(rings.size(), 5u);
    for (size_t i = 0; i < 4; ++i)
        ExpectNear(rings.front()[i], rings.back()[i]);
    ExpectNear(rings[0][0], {0, 0.1, 0});
    EXPECT_NEAR(std::abs(rings[1][1].x - 1), 0.1, 1e-9); // mitred
    EXPECT_NEAR(std::abs(rings[1][1].z), 0.1, 1e-9);
}

TEST(Tube, HasNoRingsWhereItCantBe)
{
    Tube back({A, B, {0.5, 0, 0}});
    EXPECT_FALSE(back.SetRadius(0.1, {0, 1, 0}, 4)); // straight back
    Tube straight({A, B});
    EXPECT_TRUE(straight.SetRadius(0.1, {0, 1, 0}, 4));
    EXPECT_FALSE(straight.SetRadius(0.1, {1, 0, 0}, 4)); // along itself
    EXPECT_TRUE(straight.Rings().empty());
}
