/*
 * Measures squared distances between segments, and from segments to triangles, in positions where
 * the answer can be read off the coordinates. Each position stands for another nearest pair:
 * inside to inside, end to end, or a shape that has shrunk to a line or point.
 */
#include "core/MyVector3Extension.h"

#include <gtest/gtest.h>

using engine::Vector3;
using namespace MyVector3Extension;

TEST(MyVector3Extension, DistancesBetweenSegments)
{
    struct Case {
        const char* what;
        Vector3 p1, p2, q1, q2;
        float distance2;
        // Whether the nearest points lie inside both segments. If not, or if the segments are
        // parallel or one is a point, the middle-to-middle function gives a value that isn't
        // finite.
        bool between_middles;
    };
    // Segments in a row leave a gap from 1 to 3, hence 4.
    for (const Case& c : {
             Case{"crossing", {-1, 0, 0}, {1, 0, 0}, {0, -1, 0}, {0, 1, 0}, 0, true},
             Case{"one above the other", {-1, 0, 0}, {1, 0, 0}, {0, -1, 2}, {0, 1, 2}, 4, true},
             Case{"meeting at an end", {-1, 0, 0}, {1, 0, 0}, {1, 0, 0}, {1, 1, 0}, 0, false},
             Case{"in a row", {0, 0, 0}, {1, 0, 0}, {3, 0, 0}, {4, 0, 0}, 4, false},
             Case{"side by side", {0, 0, 0}, {1, 0, 0}, {0, 3, 0}, {1, 3, 0}, 9, false},
             Case{"a point and a segment", {0, 2, 0}, {0, 2, 0}, {-1, 0, 0}, {1, 0, 0}, 4, false},
         }) {
        EXPECT_NEAR(SqrDistanceFromSegmentToSegment(c.p1, c.p2, c.q1, c.q2, 1e-10f), c.distance2,
                    1e-6)
            << c.what;
        // Swapping the segments must not change the distance.
        EXPECT_NEAR(SqrDistanceFromSegmentToSegment(c.q1, c.q2, c.p1, c.p2, 1e-10f), c.distance2,
                    1e-6)
            << c.what;
        EXPECT_EQ(std::isfinite(SqrDistanceFromMiddleOfSegmentToMiddleOfSegment(c.p1, c.p2, c.q1,
                                                                                c.q2, 1e-10f)),
                  c.between_middles)
            << c.what;
    }
}

TEST(MyVector3Extension, DistancesFromATriangle)
{
    const TriangleDistance triangle({0, 0, 0}, {4, 0, 0}, {0, 4, 0}, 1e-10f);
    // Three points in a row have no normal, so the distance has to come from the edges.
    const TriangleDistance line({0, 0, 0}, {2, 0, 0}, {4, 0, 0}, 1e-10f);
    struct Case {
        const char* what;
        const TriangleDistance& triangle;
        Vector3 q1, q2;
        float distance2;
    };
    // The triangle lies in the plane z = 0. Past the corner, the nearest point is the origin, and
    // 3² + 4² gives 25; past the edge x = 0 the distance is 1.
    for (const Case& c : {
             Case{"through the inside", triangle, {1, 1, -1}, {1, 1, 1}, 0},
             Case{"above", triangle, {1, 1, 2}, {0.5f, 1, 2}, 4},
             Case{"ends above", triangle, {1, 1, 5}, {1, 1, 3}, 9},
             Case{"past an edge", triangle, {-1, 1, -1}, {-1, 1, 1}, 1},
             Case{"past a corner", triangle, {-3, -4, -1}, {-3, -4, 1}, 25},
             Case{"triangle without area", line, {1, 3, -1}, {1, 3, 1}, 9},
         })
        EXPECT_NEAR(c.triangle.SqrDistanceToSegment(c.q1, c.q2, 1e-10f), c.distance2, 1e-5)
            << c.what;
}
