#include "core/Matrix4x4d.h"

#include <gtest/gtest.h>

TEST(Vector3d, SegmentsIncludeOrLeaveOutTheirEnds)
{
    struct Case {
        const char* what;
        Vector3d point;
        bool between, strictly_inside;
    };
    const Vector3d p1{0, 0, 0}, p2{1, 0, 0};
    const double epsilon = 0.125; // exact in binary, so that limits can be met exactly
    for (const Case& c : {
             Case{"middle", {0.5, 0, 0}, true, true},
             Case{"end", {1, 0, 0}, true, false},
             Case{"near the end, inside", {0.9, 0, 0}, true, false},
             Case{"just beyond the end", {1.1, 0, 0}, true, false},
             Case{"beside, at the limit", {0.5, 0.125, 0}, false, false},
             Case{"beside, within the limit", {0.5, 0.12, 0}, true, true},
             Case{"far beyond", {2, 0, 0}, false, false},
         }) {
        EXPECT_EQ(c.point.IsBetweenPoints(p1, p2, epsilon), c.between) << c.what;
        EXPECT_EQ(c.point.StrictlyInsideSegment(p1, p2, epsilon), c.strictly_inside) << c.what;
    }
}

TEST(Vector3d, SegmentsWithoutLengthAreAPoint)
{
    const Vector3d p{1, 2, 3}, at{1, 2, 0};
    EXPECT_EQ(p.DistanceToLine(at, at), 3);
    EXPECT_EQ(p.DistanceToSegment(at, at), 3);
    EXPECT_EQ(p.MoveBetweenPoints(at, at), at);
    EXPECT_FALSE(at.StrictlyInsideSegment(at, at, 0.1));
}

TEST(Vector3d, EqualPointsHashAlike)
{
    std::hash<Vector3d> hash;
    EXPECT_EQ(hash({0.0, 1, 2}), hash({-0.0, 1, 2}));
    EXPECT_NE(hash({1, 2, 3}), hash({3, 2, 1}));
}

TEST(Vector3d, RefusesAxesThatDoNotExist)
{
    EXPECT_EQ(Vector3d::FromAxis(1), Vector3d::up);
    EXPECT_THROW(Vector3d::FromAxis(3), std::out_of_range);
    EXPECT_THROW((Vector3d{1, 2, 3})[3], std::out_of_range);
}
