/*
 * Checks double-precision rotations: turning one direction to another, conversion to and from
 * angle and axis, interpolation, and looking along a direction. Results are compared by what they
 * do to vectors or by dot product, with exact equality kept for special cases such as the
 * identity.
 */
#include "core/Quaterniond.h"

#include <gtest/gtest.h>

TEST(Quaterniond, TurnsOneDirectionToAnother)
{
    const Vector3d x{1, 0, 0}, y{0, 1, 0}, z{0, 0, 1}, odd{0.3, -2, 0.7};
    // Opposite directions are the hard cases, since their cross product vanishes and gives no
    // axis. The last pair is nearly parallel, and several vectors are not of unit length.
    for (auto [from, to] : {std::pair{x, y},
                            {x, -x},
                            {y, -y},
                            {z, -z},
                            {odd, -odd},
                            {odd, x},
                            {odd, 3 * odd},
                            {2 * x, x + y * 1e-7}}) {
        Quaterniond turn = Quaterniond::FromToRotation(from, to);
        EXPECT_LT(Vector3d::Distance(turn * from.normalized(), to.normalized()), 1e-7)
            << from.x << " " << from.y << " " << from.z;
        EXPECT_NEAR(Quaterniond::Dot(turn, turn), 1, 1e-12);
    }
    // Any axis perpendicular to x would do for this half turn; the one expected is z. Components
    // are in the order x, y, z, w.
    EXPECT_EQ(Quaterniond::FromToRotation(x, -x), Quaterniond(0, 0, 1, 0));
    EXPECT_EQ(Quaterniond::FromToRotation(odd, 2 * odd), Quaterniond::identity);
}

TEST(Quaterniond, AnglesAndAxes)
{
    // A zero axis gives no turn instead of a division by zero.
    EXPECT_EQ(Quaterniond::AngleAxis(90, {0, 0, 0}), Quaterniond::identity);
    EXPECT_EQ(Quaterniond::AngleAxis(90, {0, 2, 0}), Quaterniond::AngleAxis(90, {0, 1, 0}));
    // Left-handed: a quarter turn about the vertical brings forward to the right.
    EXPECT_LT(Vector3d::Distance(Quaterniond::AngleAxis(90, {0, 1, 0}) * Vector3d::forward,
                                 Vector3d::right),
              1e-15);
    double angle;
    Vector3d axis;
    Quaterniond::AngleAxis(200, {0, 0, 3}).ToAngleAxis(angle, axis);
    // The angle stays 200 and is not folded to 160 about the opposite axis.
    EXPECT_NEAR(angle, 200, 1e-12);
    EXPECT_LT(Vector3d::Distance(axis, {0, 0, 1}), 1e-15);
    Quaterniond::identity.ToAngleAxis(angle, axis);
    EXPECT_EQ(angle, 0);
    // Without a turn there is no axis to report, so it is zero.
    EXPECT_EQ(axis, Vector3d::zero);
}

TEST(Quaterniond, SlerpTakesTheShorterArcAndGoesOn)
{
    Quaterniond q = Quaterniond::AngleAxis(40, {0, 1, 0}), minus_q{-q.x, -q.y, -q.z, -q.w};
    // Both quaternions stand for the same rotation, so every step between them must too. Going the
    // long way would pass through other rotations.
    EXPECT_GT(Quaterniond::Dot(Quaterniond::SlerpUnclamped(q, minus_q, 0.3), minus_q), 1 - 1e-12);
    // A factor of 2 goes on past the end: 40 degrees become 80.
    Quaterniond twice = Quaterniond::SlerpUnclamped(Quaterniond::identity, q, 2);
    EXPECT_NEAR(Quaterniond::Dot(twice, Quaterniond::AngleAxis(80, {0, 1, 0})), 1, 1e-12);
}

TEST(Quaterniond, LooksWithoutRoll)
{
    Quaterniond turn;
    // Straight up leaves no horizontal part from which to derive a heading, so the call reports
    // failure.
    EXPECT_FALSE(Quaterniond::TryLookRotation({0, 1, 0}, 0.001, turn));
    EXPECT_EQ(turn, Quaterniond::identity);
    EXPECT_TRUE(Quaterniond::TryLookRotation({0, 0, 5}, 0.001, turn));
    EXPECT_EQ(turn, Quaterniond::identity);
    for (Vector3d direction : {Vector3d{1, 2, -3}, {-1, -5, 0.1}, {0, 0.5, -1}}) {
        ASSERT_TRUE(Quaterniond::TryLookRotation(direction, 0.001, turn));
        EXPECT_LT(Vector3d::Distance(turn * Vector3d::forward, direction.normalized()), 1e-9);
        // A level right vector means no roll, and the check below excludes being upside down.
        EXPECT_NEAR((turn * Vector3d::right).y, 0, 1e-9);
        EXPECT_GT((turn * Vector3d::up).y, 0);
    }
}
