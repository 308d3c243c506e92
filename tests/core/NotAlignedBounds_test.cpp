/*
 * Checks boxes given by a centre and three half axes, which may be turned, skewed or zero, and the
 * builder that gathers aligned bounds. Boxes with zero half axes get the most attention, since
 * they have no volume and their missing directions must be made up. Related methods are asked the
 * same question and must agree, such as Contains, its checker and Intersects.
 */
#include "core/NotAlignedBounds.h"

#include <random>

#include <gtest/gtest.h>

using engine::Bounds;
using engine::Vector3;

namespace {

const Vector3 X(1, 0, 0), Y(0, 1, 0), Z(0, 0, 1), NONE(0);

// Takes half sizes, as the box itself does: extents of 1 make a cube with sides of 2.
NotAlignedBounds Turned(Vector3 center, Vector3 extents, Vector3 degrees)
{
    const engine::Quaternion q = engine::Euler(degrees);
    return {center, q * (X * extents.x), q * (Y * extents.y), q * (Z * extents.z)};
}

} // namespace

TEST(NotAlignedBounds, FlatBoxesHoldOnlyTheirOwnPart)
{
    struct Case {
        const char* what;
        NotAlignedBounds box;
        std::vector<Vector3> inside, outside;
    };
    // A zero half axis leaves no thickness, so a point 0.1 off the plane is outside, and for the
    // small box even 0.001 is. Points on the surface count as inside. In the skewed box (1.9,
    // 0.95, 0) is 0.95 of each of the first two half axes, while (-1, 0.9, 0) would need -1.9 of
    // the first.
    for (const Case& c : {
             Case{"flat",
                  {NONE, X, Y, NONE},
                  {{0.5f, 0.5f, 0}, {1, -1, 0}},
                  {{5, 0, 0}, {0, 5, 0}, {0, 0, 0.1f}}},
             Case{"flat, first axis",
                  {NONE, NONE, Y, Z},
                  {{0, 1, 1}},
                  {{0, 5, 0}, {0, 0, 5}, {0.1f, 0, 0}}},
             Case{"flat and small",
                  {NONE, X * 1e-3f, NONE, Z * 1e-3f},
                  {{1e-3f, 0, 1e-3f}},
                  {{2e-3f, 0, 0}, {0, 1e-3f, 0}}},
             Case{
                 "a line", {Y, NONE, Z, NONE}, {Y, Y + Z}, {{0, 0, 0}, {0.1f, 1, 0}, {0, 1, 1.1f}}},
             Case{
                 "a point", {X, NONE, NONE, NONE}, {X}, {{1.1f, 0, 0}, {1, 0.1f, 0}, {1, 0, 0.1f}}},
             Case{"full", {NONE, X, Y, Z}, {{1, 1, 1}}, {{1, 1, 1.1f}}},
             Case{"skewed", {NONE, X, X + Y, Z}, {{1.9f, 0.95f, 0}}, {{-1, 0.9f, 0}}},
         }) {
        auto checker = c.box.GetContainsPointChecker();
        for (Vector3 p : c.inside) {
            EXPECT_TRUE(c.box.Contains(p)) << c.what << " " << Vector3d(p).ToString();
            EXPECT_TRUE(checker(p)) << c.what;
            EXPECT_TRUE(c.box.Contains(Bounds{p, NONE})) << c.what;
            // A tiny box around an inside point must meet the box, also where that point is on its
            // surface.
            EXPECT_TRUE(c.box.Intersects(Bounds{p, Vector3(1e-3f)})) << c.what;
        }
        for (Vector3 p : c.outside) {
            EXPECT_FALSE(c.box.Contains(p)) << c.what << " " << Vector3d(p).ToString();
            EXPECT_FALSE(checker(p)) << c.what;
            EXPECT_FALSE(c.box.Contains(Bounds{p, NONE})) << c.what;
            EXPECT_FALSE(c.box.Contains(NotAlignedBounds(p, NONE, NONE, NONE))) << c.what;
            // Smaller than the shortest gap in the table, 0.001, so this box can't reach across
            // from an outside point.
            EXPECT_FALSE(c.box.Intersects(Bounds{p, Vector3(1e-4f)})) << c.what;
        }
    }
}

TEST(NotAlignedBounds, OverlapOfTurnedBoxes)
{
    struct Case {
        const char* what;
        NotAlignedBounds a, b;
        bool intersect;
    };
    const Vector3 one(1);
    // Touching counts as meeting: two cubes with half sides of 1 meet at distance 2. Turned by 45
    // degrees, a cube reaches 1.414 with its edge, so edge and face meet up to 2.414, and two
    // edges up to 2.828. The distances in the table lie just to either side of these limits.
    for (const Case& c : {
             Case{"face to face", Turned(NONE, one, NONE), Turned({2, 0, 0}, one, NONE), true},
             Case{"just apart", Turned(NONE, one, NONE), Turned({2.01f, 0, 0}, one, NONE), false},
             Case{"edge towards face", Turned(NONE, one, NONE),
                  Turned({2.4f, 0, 0}, one, {0, 45, 0}), true},
             Case{"edge short of face", Turned(NONE, one, NONE),
                  Turned({2.42f, 0, 0}, one, {0, 45, 0}), false},
             // Only the line across both edges tells these two apart.
             Case{"edge short of edge", Turned(NONE, one, {0, 0, 45}),
                  Turned({2.84f, 0, 0}, one, {0, 45, 0}), false},
             Case{"edge meets edge", Turned(NONE, one, {0, 0, 45}),
                  Turned({2.82f, 0, 0}, one, {0, 45, 0}), true},
             Case{"flat ones crossing", Turned(NONE, {1, 1, 0}, NONE),
                  Turned(NONE, {0, 1, 1}, NONE), true},
             Case{"flat ones one above the other", Turned(NONE, {1, 1, 0}, {30, 40, 0}),
                  Turned(engine::Euler({30, 40, 0}) * Vector3(0, 0, 0.1f), {1, 1, 0}, {30, 40, 0}),
                  false},
         }) {
        EXPECT_EQ(c.a.Intersects(c.b), c.intersect) << c.what;
        // The answer must not depend on which box is asked.
        EXPECT_EQ(c.b.Intersects(c.a), c.intersect) << c.what;
    }
    // At once when the aligned box holds the centre.
    EXPECT_TRUE(NotAlignedBounds(NONE, NONE, NONE, NONE).Intersects(Bounds{NONE, one}));
}

TEST(NotAlignedBounds, PlacementKeepsTheHalfAxes)
{
    const Matrix4x4d turn =
        Matrix4x4d::GetTranslationRotationMatrix({1, 2, 3}, Quaterniond::AngleAxis(45, {0, 1, 0}));
    const Bounds cube{NONE, Vector3(0.5f)};
    const Bounds around = NotAlignedBounds(cube, turn).AlignedBounds();
    // Turned by 45 degrees about y, a unit cube is √2 wide along x and z and keeps its height of
    // 1.
    EXPECT_LT(glm::distance(around.extents * 2.0f, {1.41421f, 1, 1.41421f}), 1e-5f);
    EXPECT_LT(glm::distance(around.center, {1, 2, 3}), 1e-6f);
    EXPECT_EQ(NotAlignedBounds(cube, engine::Matrix4x4(turn)).AlignedBounds().center,
              around.center);

    // Faces move out, also the two that lie together in a flat box.
    const NotAlignedBounds flat({NONE, {2, 0, 1}}, turn, 0.25);
    // The margin of 0.25 is added to each half axis: 2, 0 and 1 become 2.25, 0.25 and 1.25. The
    // zero one has no direction of its own, so one has to be found before it can grow.
    EXPECT_NEAR(glm::length(flat.dx), 2.25f, 1e-5f);
    EXPECT_NEAR(glm::length(flat.dy), 0.25f, 1e-5f);
    EXPECT_NEAR(glm::length(flat.dz), 1.25f, 1e-5f);
    // Axes are numbered from 0 to 2.
    EXPECT_THROW(flat.GetAxis(3), std::invalid_argument);
}

TEST(NotAlignedBounds, EveryBoxHasAnOrthonormalBasis)
{
    const Vector3 odd(0.3f, -0.2f, 0.9f), odd2(1, 0.5f, -0.4f);
    // Goes through boxes with one, two or three zero half axes in different places, then a skewed
    // and a mirrored-looking one.
    for (const NotAlignedBounds& box : {NotAlignedBounds{NONE, X, Y, NONE},
                                        {NONE, NONE, odd, odd2},
                                        {NONE, odd, NONE, odd2},
                                        {NONE, odd, odd2, NONE},
                                        {NONE, NONE, NONE, odd},
                                        {NONE, Y, NONE, NONE},
                                        {NONE, NONE, NONE, NONE},
                                        {NONE, odd, odd2, X},
                                        {NONE, -X, Y, -Z}}) {
        auto [x, y, z] = box.ComputeOrthonormalBasis();
        // For unit vectors the triple product reaches 1 only when they stand at right angles. Its
        // sign is left open, as the basis may be left-handed.
        EXPECT_NEAR(std::abs(glm::dot(x, glm::cross(y, z))), 1, 1e-5);
        // Each basis vector must not point against its half axis; zero is allowed because the half
        // axis may be zero.
        EXPECT_GE(glm::dot(x, box.dx), 0);
        EXPECT_GE(glm::dot(y, box.dy), 0);
        EXPECT_GE(glm::dot(z, box.dz), 0);
    }
}

TEST(NotAlignedBounds, FindsTheNearestEdgeOfItsFrame)
{
    const NotAlignedBounds box({1, 0, 0}, X, 2.0f * Y, 3.0f * Z);
    Vector3 closest;
    EXPECT_EQ(box.Distance2ToFrame({2, 2, 3}, closest), 0);
    EXPECT_EQ(closest, Vector3(2, 2, 3));
    // The box spans 0 to 2 in x and -2 to 2 in y. The point is 0.5 away from the edge at x = 2, y
    // = 2 in both directions, which gives 0.25 + 0.25, and z stays at 1.
    EXPECT_EQ(box.Distance2ToFrame({1.5f, 2.5f, 1}, closest), 0.5f);
    EXPECT_EQ(closest, Vector3(2, 2, 1));
}

TEST(BoundsBuilder, IgnoresBoundsWithoutSizeButNotPoints)
{
    BoundsBuilder builder;
    // An empty builder still answers, with bounds around the given height.
    EXPECT_EQ(builder.GetBoundsIncludingY(5).center, Vector3(0, 5, 0));
    // Had this been counted, the maximum below would reach x = 100.
    builder.Add(Bounds{{100, 0, 0}, NONE});
    builder.Add(BoundsBuilder());
    EXPECT_FALSE(builder.NonEmpty());
    // A single point counts, unlike bounds of zero size, and it is what takes the maximum to x =
    // 2; the bounds added next end at 1.
    builder.Add(Vector3(2, 0, 0));
    EXPECT_TRUE(builder.NonEmpty());
    builder.Add(Bounds{{0, 1, 0}, {1, 1, 1}});
    EXPECT_EQ(builder.GetBounds().Min(), Vector3(-1, 0, -1));
    EXPECT_EQ(builder.GetBounds().Max(), Vector3(2, 2, 1));
    // Stretches the bounds down from y = 0 to -3 without moving them sideways.
    EXPECT_TRUE(builder.GetBoundsIncludingY(-3).Contains({0.5f, -3, 0}));
}
