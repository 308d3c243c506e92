/*
 * Builds meshes from point sets with and without volume and compares their sizes: flat sets come
 * out with 9 vertices, the tetrahedron with 6.
 */
#include "core/MeshMaker.h"

#include <gtest/gtest.h>

using engine::Vector3;

TEST(MeshMaker, InflatesWhatIsFlat)
{
    struct Case {
        const char* what;
        std::vector<Vector3> points;
        size_t vertices;
    };
    const std::vector<Case> cases{
        {"a point", {{1, 2, 3}}, 9},
        {"two points", {{0, 0, 0}, {1, 0, 0}}, 9},
        {"a square", {{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 0, 1}}, 9},
        {"nearly a square", {{0, 0, 0}, {1, 0, 0}, {1, 0.002f, 1}, {0, 0, 1}}, 9},
        {"a tetrahedron", {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, 6},
        {"a point too far out to inflate", {{1e9f, 0, 0}}, 9},
    };
    // At 1e9 neighbouring floats are 64 apart, so a small shift is lost in rounding, yet a mesh of
    // the usual size must come back.
    for (const auto& [what, points, vertices] : cases) {
        auto mesh = MeshMaker::InflatedFromSetOfPoints(points);
        EXPECT_EQ(mesh->vertices.size(), vertices) << what;
        EXPECT_EQ(mesh->sub_meshes.at(0).indices.size(), vertices) << what;
        engine::Destroy(mesh);
    }
}
