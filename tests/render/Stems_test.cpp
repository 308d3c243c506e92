#include <random>

#include <gtest/gtest.h>

#include "render/StemPacker.h"

using namespace engine;

namespace {

struct Tagged : StemPacker::BaseVertexColorComputer {
    std::vector<Vector3> points;
    std::vector<int> original; // the vertex that each one copies
    std::vector<TColor> tags;
    std::map<int, EdgeColor> corners;

    explicit Tagged(std::vector<Vector3> given) : points(std::move(given)), tags(points.size())
    {
        for (size_t i = 0; i < points.size(); ++i)
            original.push_back(int(i));
    }
    int DuplicateVertex(int vertex) override
    {
        points.push_back(points[vertex]);
        original.push_back(original[vertex]);
        tags.push_back(tags[vertex]);
        return int(points.size()) - 1;
    }
    void SetVertexTColor(int vertex, TColor color) override { tags[vertex] = color; }
    void SetEdgeRendering(int, int corner, EdgeColor color) override { corners[corner] = color; }
    Vector3 GetVertexPos(int vertex) const override { return points[vertex]; }
};

// The face shaders draw a side where one of red, green and blue nears 0 along it. So both ends of a
// visible side must lack the same one, and those of any other side must not.
TEST(StemPacker, MarksTheVisibleSidesAndNoOthers)
{
    std::mt19937 random(5);
    StemPacker packer;
    for (int run = 0; run < 2000; ++run) {
        int corners = 3 + int(random() % 12);
        std::vector<Vector3> points;
        std::vector<int> left;
        for (int i = 0; i < corners; ++i) {
            float a = 6.2831853f * i / corners;
            points.emplace_back(std::cos(a), 0, std::sin(a));
            left.push_back(i);
        }
        std::vector<int> triangulation; // any ear of a convex polygon can be cut off
        while (left.size() >= 3) {
            size_t ear = random() % left.size(), n = left.size();
            for (size_t k : {ear + n - 1, ear, ear + 1})
                triangulation.push_back(left[k % n]);
            left.erase(left.begin() + ear);
        }
        std::set<std::pair<int, int>> visible;
        std::vector<VisibleEdge> edges;
        for (size_t i = 0; i < triangulation.size(); ++i) {
            int a = triangulation[i], b = triangulation[i % 3 == 2 ? i - 2 : i + 1];
            if (random() % 3 == 0)
                continue;
            bool always = random() % 5 != 0;
            edges.push_back({a, b, always ? EdgeColor::Black : EdgeColor::SoftRegularDash});
            visible.erase(std::minmax(a, b)); // the last word counts
            if (always)
                visible.insert(std::minmax(a, b));
        }
        if (edges.empty())
            continue;

        Tagged face(points);
        size_t length = triangulation.size();
        packer.ComputeVertexColorsForVisibleEdges(edges, triangulation, corners, face);
        ASSERT_EQ(triangulation.size(), length);
        for (size_t i = 0; i < length; ++i) {
            int a = triangulation[i], b = triangulation[i % 3 == 2 ? i - 2 : i + 1];
            bool wanted = visible.contains(std::minmax(face.original[a], face.original[b]));
            ASSERT_EQ(!face.tags[a].CoversRGBWith(face.tags[b]), wanted) << run;
            auto opposite = face.corners.find(int(i / 3 * 3 + (i + 2) % 3));
            bool marked = opposite != face.corners.end() && IsAlwaysVisible(opposite->second);
            ASSERT_EQ(marked, wanted) << run;
        }
    }
}

// Where the third corner lies almost on the extension of the visible side, alphas say where it
// ends.
TEST(StemPacker, EndsASideThatRunsOnIntoItsTriangle)
{
    struct Case {
        float third;
        std::array<int, 3> alphas;
    };
    for (const Case& c :
         {Case{2, {0, 60, 120}}, {5, {9, 60, 255}}, {0.5f, {0, 0, 0}}, {-0.5f, {60, 0, 90}}}) {
        Tagged face({{0, 0, 0}, {1, 0, 0}, {c.third, 0, 0.01f}});
        std::vector<int> triangulation{0, 1, 2};
        StemPacker().ComputeVertexColorsForVisibleEdges(
            std::array{VisibleEdge{0, 1, EdgeColor::Black}}, triangulation, 3, face);
        for (int i = 0; i < 3; ++i)
            EXPECT_EQ(face.tags[i].Alpha(), c.alphas[i]) << c.third << " " << i;
    }
}

// The width of an edge reaches over the diagonal at its end into the triangle behind, where only
// one corner lies on it.
TEST(StemPacker, LetsAnEdgeReachIntoTheTriangleBehindADiagonal)
{
    for (bool both : {true, false}) {
        Tagged face({{0, 0, 0}, {2, 0, 0}, {2, 0, 1}, {0, 0, 1}});
        std::vector<int> triangulation{0, 1, 2, 0, 2, 3};
        std::vector<VisibleEdge> edges{{0, 1, EdgeColor::Black}};
        if (both)
            edges.push_back({2, 3, EdgeColor::Black});
        StemPacker().ComputeVertexColorsForVisibleEdges(edges, triangulation, 4, face);
        EXPECT_EQ(face.tags[triangulation[2]].AllOfRGB(), !both);
    }
}

} // namespace
