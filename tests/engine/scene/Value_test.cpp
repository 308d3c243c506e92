/*
 * Checks the value types' arithmetic at the inputs where such formulas tend to break: angles near
 * straight up or down, directions that are zero, huge or opposite, rays along an edge. Expected
 * values are simple enough to work out by hand. Rotations are compared by the angle between them
 * or by what they do to a vector, since different numbers can describe the same turn.
 */
#include "engine/scene/Value.h"

#include <gtest/gtest.h>

using namespace engine;

namespace {

void ExpectNear(Vector3 a, Vector3 b, float limit = 1e-5f)
{
    EXPECT_LT(glm::distance(a, b), limit)
        << a.x << " " << a.y << " " << a.z << ", not " << b.x << " " << b.y << " " << b.z;
}

} // namespace

TEST(Value, EulerAnglesSurviveTheRoundTrip)
{
    ExpectNear(Euler({0, 90, 0}) * Vector3(0, 0, 1), {1, 0, 0});
    // The turn about Z takes +X to +Y, and the one about Y then leaves it there. In the other
    // order the result would be -Z.
    ExpectNear(Euler({0, 90, 90}) * Vector3(1, 0, 0), {0, 1, 0}); // about Z first
    for (float x : {0.0f, 30.0f, 89.0f, 89.99f, 90.0f, 270.0f, 300.0f})
        for (float y : {0.0f, 100.0f, 359.0f})
            for (float z : {0.0f, 45.0f, 180.0f}) {
                Vector3 angles = EulerDegrees(Euler({x, y, z}));
                // With x at 90 or 270, y and z turn about the same axis and can't be told apart.
                // So the rotations are compared, and of the angles only x.
                EXPECT_LT(AngleDegrees(Euler(angles), Euler({x, y, z})), 1e-3)
                    << x << " " << y << " " << z;
                EXPECT_TRUE(glm::all(glm::lessThan(angles, Vector3(360))));
                EXPECT_TRUE(glm::all(glm::greaterThanEqual(angles, Vector3(0))));
                EXPECT_NEAR(angles.x, x, 0.01) << y << " " << z;
            }
}

TEST(Value, LookIsFiniteForEveryInput)
{
    const float nan = std::nanf(""), inf = INFINITY;
    // Besides zero and the two directions along up, there are lengths whose squares underflow or
    // overflow a float, and values that aren't finite.
    for (Vector3 forward : {Vector3(0), Vector3(0, 1, 0), Vector3(0, -1, 0), Vector3(1e-30f, 0, 0),
                            Vector3(1e30f, 1, 0), Vector3(nan), Vector3(inf, 0, 0)}) {
        for (Vector3 up : {Vector3(0, 1, 0), Vector3(0), Vector3(nan)})
            EXPECT_NEAR(glm::length(Look(forward, up)), 1, 1e-5);
    }
    ExpectNear(Look({0, -3, 0}) * Vector3(0, 0, 1), {0, -1, 0});
    ExpectNear(Look({1, 1, 0}, {0, 1, 0}) * Vector3(0, 0, 1), Normalized({1, 1, 0}));
    ExpectNear(Look({1, 0, 0}, {0, 0, 1}) * Vector3(0, 1, 0), {0, 0, 1});
}

TEST(Value, TurnsBetweenOppositeDirections)
{
    for (Vector3 from : {Vector3(1, 0, 0), Vector3(0, 2, 0), Vector3(0, 0, 3), Vector3(1, -2, 3)}) {
        // Opposite directions have a cross product of zero, which gives no axis to turn about, so
        // one must be chosen.
        ExpectNear(Between(from, -from) * from, -from);
        ExpectNear(Between(from, {0, 1, 0}) * Normalized(from), {0, 1, 0});
        ExpectNear(Slerp(from, -from * 3.0f, 1), -from * 3.0f);
    }
    // The length goes halfway from 2 to 4, giving 3, while the direction turns by 45 of the 90
    // degrees.
    ExpectNear(Slerp({2, 0, 0}, {0, 4, 0}, 0.5f), Normalized({1, 1, 0}) * 3.0f);
}

TEST(Value, RotatesTowardsByAtMostOneStep)
{
    Quaternion from = Euler({0, 10, 0}), to = Euler({0, 50, 0});
    // They are 40 degrees apart: a step of 15 ends at 25, while one of 90 must stop at the target
    // itself.
    EXPECT_NEAR(AngleDegrees(RotateTowards(from, to, 15), Euler({0, 25, 0})), 0, 1e-3);
    EXPECT_EQ(RotateTowards(from, to, 90), to);
    // A quaternion and its negative are the same turn, so the answer must be 40 and not 320.
    EXPECT_NEAR(AngleDegrees(from, -to), 40, 1e-3);
    EXPECT_EQ(AngleDegrees(to, to), 0);
}

TEST(Value, RaysEnterBoxes)
{
    Bounds box{{0, 0, 5}, {1, 1, 1}};
    // The second vector is half the size, so the box spans 4 to 6 in z and the ray enters at 4.
    EXPECT_EQ(box.Distance({{0, 0, 0}, {0, 0, 1}}), 4.0f);
    EXPECT_EQ(box.Distance({{0, 0, 5}, {0, 0, 1}}), 0.0f);
    EXPECT_EQ(box.Distance({{0, 0, 0}, {0, 0, -1}}), std::nullopt);
    EXPECT_EQ(box.Distance({{1, 1, 0}, {0, 0, 1}}), 4.0f); // along an edge
    EXPECT_EQ(box.Distance({{1.1f, 0, 0}, {0, 0, 1}}), std::nullopt);
}

TEST(Value, FrustumPlanesLookInwards)
{
    auto planes = FrustumPlanes(glm::perspective(glm::radians(90.0f), 1.0f, 1.0f, 10.0f));
    for (auto& plane : planes)
        EXPECT_GT(glm::dot(plane, Vector4(0, 0, 5, 1)), 0);
    // At z = 5 a view of 90 degrees reaches 5 to each side, so 6 is just outside. Each point lies
    // behind one plane only, which also fixes their order: left, right, bottom, top, near, far.
    const Vector4 outside[6] = {{-6, 0, 5, 1}, {6, 0, 5, 1},    {0, -6, 5, 1},
                                {0, 6, 5, 1},  {0, 0, 0.5f, 1}, {0, 0, 11, 1}};
    for (int i = 0; i < 6; ++i)
        for (int j = 0; j < 6; ++j)
            EXPECT_EQ(glm::dot(planes[j], outside[i]) < 0, i == j) << i << " " << j;
    // The far plane is at 10, so 3 are left from 7. This holds only if the plane's normal has
    // length 1.
    EXPECT_NEAR(glm::dot(planes[5], Vector4(0, 0, 7, 1)), 3, 1e-4); // in metres
}
