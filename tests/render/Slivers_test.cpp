/*
 * Triangulates faces, lets AvoidSlivers rework the triangles in place and compares the result with
 * what was there before. ShapeOf supplies the two main measures: the total area, which has to stay
 * the same, and the height of the flattest triangle, which shows both slivers and triangles turned
 * over. The faces are a ring, random shapes, an outline with a slit and a very thin tilted one.
 */
#include <random>

#include <gtest/gtest.h>

#include "core/RandomFace.h"
#include "render/Slivers.h"

using namespace engine;

namespace {

using Loops = std::vector<TriangulatorTess::Loop>;

FaceTriangulation Triangulate(const std::vector<std::vector<Vector3d>>& loops)
{
    return *TriangulatorTess().TriangulateFace(Vector3d::forward,
                                               Loops(loops.begin(), loops.end()));
}

struct Shape {
    double area = 0, lowest = 0; // of a triangle; below 0: it turns the wrong way
};
// Expects faces in the xy plane with forward as normal, where rightly turned triangles have a
// negative cross product; hence the minus. For (0,0), (0,1), (1,0) the cross product is -1, the
// area 0.5 and the height over the longest side 1 / 1.414 = 0.707. An empty triangulation leaves
// lowest at infinity.
Shape ShapeOf(const FaceTriangulation& face)
{
    Shape shape{0, INFINITY};
    for (size_t i = 0; i < face.triangulation.size(); i += 3) {
        auto corner = [&](int j) { return face.v_list[face.triangulation[i + j]]; };
        const Vector3 a = corner(1) - corner(0), b = corner(2) - corner(0);
        const double area = -double(glm::cross(a, b).z) / 2;
        shape.area += area;
        shape.lowest =
            std::min(shape.lowest,
                     2 * area / std::max({glm::length(a), glm::length(b), glm::length(a - b)}));
    }
    return shape;
}

} // namespace

// Three neighbouring corners of a circle make a triangle too flat for a line.
TEST(Slivers, LeaveARing)
{
    constexpr int CORNERS = 64;
    for (double size : {10.0, 0.002}) { // a square, a washer
        std::vector<std::vector<Vector3d>> ring(2);
        for (int i = 0; i < CORNERS; ++i)
            for (double radius : {1.0, 0.9}) {
                const double turn = 2 * M_PI * i / CORNERS;
                // The outer circle goes to ring[0], the inner one to ring[1].
                ring[radius < 1].push_back(Vector3d(std::cos(turn), std::sin(turn), 0) *
                                           (radius * size));
            }
        FaceTriangulation face = Triangulate(ring);
        const double area = ShapeOf(face).area;
        // Three neighbours on the outer circle span a height of (1 - cos(360° / 64)) * size, about
        // 0.0048 * size. Triangles that reach across the ring, 0.1 * size wide, can pass the limit
        // below.
        EXPECT_LT(ShapeOf(face).lowest, 0.02 * size);
        AvoidSlivers(face, Vector3d::forward, Loops(ring.begin(), ring.end()), false);
        EXPECT_GT(ShapeOf(face).lowest, 0.05 * size);
        EXPECT_NEAR(ShapeOf(face).area, area, 1e-5 * area);
    }
}

TEST(Slivers, AreNeverMadeWorse)
{
    std::mt19937 random(5);
    for (int round = 0; round < 500; ++round) {
        const RandomFace given(random, random() % 11, 3 + random() % 20);
        std::vector<std::vector<Vector3d>> loops;
        for (const auto& loop : given.loops) {
            loops.emplace_back();
            for (Vector2d p : loop)
                loops.back().push_back({p.x, p.y, 0});
        }
        FaceTriangulation face = Triangulate(loops);
        // Even and odd rounds cover both values of the last argument.
        AvoidSlivers(face, Vector3d::forward, Loops(loops.begin(), loops.end()), round % 2);
        ASSERT_NEAR(ShapeOf(face).area, given.area, 1e-4 * given.area) << round;
        // A little below 0, to leave room for rounding in triangles that are almost flat.
        ASSERT_GT(ShapeOf(face).lowest, -1e-5) << round;
    }
}

// Which is drawn, too.
TEST(Slivers, StayBesideAnEdgeThatRunsIntoTheFace)
{
    std::vector<Vector3d> saw{{0, 0, 0}, {8, 0, 0}, {8, 6, 0}};
    for (int tooth = 7; tooth >= 0; --tooth) {
        saw.push_back({tooth + 0.5, 4.1, 0});
        saw.push_back({double(tooth), 6, 0});
    }
    const size_t begin = saw.size(), end = begin + 1;
    // The slit runs from the left side to a tip at x = 7.9 and back on the same line, 0.1 below
    // the notches at 4.1, so triangles between them are flat.
    saw.insert(saw.end(), {{0, 4, 0}, {7.9, 4, 0}, {0, 4, 0}});
    FaceTriangulation face = Triangulate({saw});
    AvoidSlivers(face, Vector3d::forward, Loops{saw}, false);
    int sides = 0;
    // Counts triangle sides that join the two ends of the slit, in either direction. The last
    // corner of a triangle wraps to its first: position 5 pairs with 3. Two sides mean a triangle
    // on each bank, so the slit is still an edge.
    for (size_t i = 0; i < face.triangulation.size(); ++i)
        sides +=
            std::minmax(face.triangulation[i], face.triangulation[i % 3 == 2 ? i - 2 : i + 1]) ==
            std::minmax(face.v_map[begin], face.v_map[end]);
    EXPECT_EQ(sides, 2);
}

// In very thin faces rounding may ask for a diagonal that lies outside.
TEST(Slivers, KeepAThinFaceWhole)
{
    const Vector3d normal(-0.339500389, 0.0318835968, 0.940065382);
    const std::vector<Vector3d> thin{
        {18.4013954, 8.8638603, -17.9527529},  {18.4279837, 8.69032571, -17.9371839},
        {18.4546162, 8.51675072, -17.9217584}, {19.9188018, 7.49843385, -17.3583931},
        {19.8921402, 7.67196273, -17.3738869}, {19.9187964, 7.49841388, -17.3583578},
        {21.3829239, 6.48004553, -16.795066},  {21.3563092, 6.65360437, -16.8106352},
        {19.8921511, 7.67194431, -17.3739353}, {21.356312, 6.65359378, -16.8106051},
        {21.3297083, 6.82716223, -16.8261026}, {19.8655304, 7.84549293, -17.3893785}};
    FaceTriangulation face = *TriangulatorTess().TriangulateFace(normal, Loops{thin});
    // ShapeOf reads only z and adds signed areas, so it does not suit this tilted face, where an
    // overlap could cancel out. Lengths have no sign.
    auto area = [&] { // triangles that overlap make it larger
        double sum = 0;
        for (size_t i = 0; i < face.triangulation.size(); i += 3) {
            auto corner = [&](int j) { return face.v_list[face.triangulation[i + j]]; };
            sum += glm::length(glm::cross(corner(1) - corner(0), corner(2) - corner(0))) / 2;
        }
        return sum;
    };
    const double whole = area();
    AvoidSlivers(face, normal, Loops{thin}, false);
    EXPECT_NEAR(area(), whole, 1e-3 * whole);
}
