#include "core/BBox.h"

#include <gtest/gtest.h>

using engine::Vector3;

namespace {

const BBox UNIT({0, 0, 0}, {1, 1, 1});

} // namespace

TEST(BBox, LimitsCountAsInside)
{
    struct Case {
        const char* what;
        BBox other;
        bool touches, contains;
        float sqr_distance;
    };
    for (const Case& c : {
             Case{"itself", UNIT, true, true, 0},
             Case{"shares a corner", {{1, 1, 1}, {2, 2, 2}}, true, false, 0},
             Case{"flat, on a face", {{0, 1, 0}, {1, 1, 1}}, true, true, 0},
             Case{"crosses without a corner inside",
                  {{-1, 0.4f, 0.4f}, {2, 0.6f, 0.6f}},
                  true,
                  false,
                  0},
             Case{"3 along x, 4 along y", {{4, -5, 0}, {5, -4, 1}}, false, false, 25},
             Case{"beside on one axis", {{0, 0, 2}, {1, 1, 3}}, false, false, 1},
         }) {
        EXPECT_EQ(UNIT.Touches(c.other), c.touches) << c.what;
        EXPECT_EQ(c.other.Touches(UNIT), c.touches) << c.what;
        EXPECT_EQ(UNIT.Contains(c.other), c.contains) << c.what;
        EXPECT_EQ(UNIT.SqrDistance(c.other), c.sqr_distance) << c.what;
        EXPECT_EQ(c.other.SqrDistance(UNIT), c.sqr_distance) << c.what;
    }
    EXPECT_EQ(UNIT.SqrDistance(Vector3(-3, 0.5f, 5)), 25);
    EXPECT_EQ(UNIT.Clamp({-3, 0.5f, 5}), Vector3(0, 0.5f, 1));
}

TEST(BBox, ShrinksAtMostToItsMiddle)
{
    EXPECT_EQ(BBox({0, 0, 0}, {1, 4, 2}).Shrink(1), BBox({0.5f, 1, 1}, {0.5f, 3, 1}));
    EXPECT_EQ(UNIT.WithMovementIncluded({-2, 0, 3}, 0.5f),
              BBox({-2.5f, -0.5f, -0.5f}, {1.5f, 1.5f, 4.5f}));
}

TEST(BBoxBuilder, EmptyOnesAddNothing)
{
    BBoxBuilder builder, empty;
    builder.Add(empty);
    EXPECT_TRUE(builder.IsEmpty());
    builder.Add(Vector3(5, 6, 7));
    builder.Add(empty); // whose box would be at the origin
    EXPECT_EQ(builder.GetBBox(), BBox({5, 6, 7}, {5, 6, 7}));
    builder.Add(Vector3(4, 8, 7));
    EXPECT_EQ(builder.GetBBox(Vector3(1)), BBox({3, 5, 6}, {6, 9, 8}));
}

TEST(PointFamily, IsHeldByTheBoxGrownByItsTolerance)
{
    EXPECT_TRUE(UNIT.TouchesAll({Vector3(1.25f, 0, 0), 0.25f}));
    EXPECT_FALSE(UNIT.TouchesAll({Vector3(1.25f, 0, 0), 0.125f}));
    EXPECT_FALSE(UNIT.TouchesAll({Vector3(0.5f), Vector3(2, 0.5f, 0.5f), 0.5f}));
    const std::vector<Vector3> points{{0, 0, 1}, {1, 0, 0}, {0, -0.25f, 0}};
    EXPECT_TRUE(UNIT.TouchesAll({points, 0.25f}));
    EXPECT_TRUE(UNIT.TouchesAll({std::span<const Vector3>(), 0}));
}
