#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "geometry/AbstractGeometry.h"
#include "geometry/ComponentDefinition.h"
#include "geometry/SourceMaterial.h"
#include "render/ModelFeed.h"
#include "render/ReplayedBuffers.h"

using namespace engine;

namespace {

constexpr float NAN_F = std::numeric_limits<float>::quiet_NaN();

std::shared_ptr<SourceMaterial> Plain(Color color)
{
    auto material = std::make_shared<SourceMaterial>();
    material->SetHSMaterial(std::make_shared<HSMaterial>(color));
    return material;
}

// One placed group with definitions made by hand, and what of it reaches the GPU.
class Feed : public testing::Test {
protected:
    std::shared_ptr<BigMeshes> meshes;
    std::optional<ModelFeed> feed;
    std::shared_ptr<SourceMaterial> white = Plain({1, 1, 1, 1}), glass = Plain({0, 0, 1, 0.5f});
    std::shared_ptr<GroupDefinition> gdef = std::make_shared<GroupDefinition>();

    Feed()
    {
        gdef->cdef = std::make_shared<ComponentDefinition>();
        StartAnew();
    }
    void StartAnew()
    {
        meshes = std::make_shared<BigMeshes>();
        feed.emplace(meshes, nullptr);
    }

    std::shared_ptr<GroupGeometry> Place(const Matrix4x4d& matrix = Matrix4x4d::identity,
                                         std::shared_ptr<GroupGeometry> parent = {})
    {
        auto placed = std::make_shared<GroupGeometry>(std::weak_ptr<Geometry>(), gdef, matrix,
                                                      white, false, false, false);
        placed->parent = parent;
        return placed;
    }
    std::shared_ptr<FaceDefinition> Face(std::vector<Vector3d> corners,
                                         std::vector<uint16_t> flags = {},
                                         Vector3d normal = {0, 1, 0})
    {
        return std::make_shared<FaceDefinition>(
            1, FaceDefinition::Loop(corners, flags), std::vector<FaceDefinition::Loop>(),
            AffineSpace::Plane::FromPointAndNormal(corners[0], normal), white, white);
    }
    AbstractGeometryList Make(std::shared_ptr<GroupGeometry> group, const FaceEdgeList& definitions)
    {
        AbstractGeometryList rendered(definitions.size());
        feed->Th_FeedGroup(std::move(group))->MakeGeometries(rendered, definitions, 0);
        return rendered;
    }
    ReplayedBuffers Sent(int mesh = 1)
    {
        meshes->Th_Flush();
        ReplayedBuffers gpu;
        gpu.Flush(*meshes->th_bigmeshes.at(mesh)->adder);
        return gpu;
    }
};

const std::vector<Vector3d> TRIANGLE{{0, 0, 0}, {2, 0, 0}, {2, 0, 2}};
const std::vector<Vector3d> SQUARE{{0, 0, 0}, {2, 0, 0}, {2, 0, 2}, {0, 0, 2}};
const std::vector<Vector3d> NOTCHED{{0, 0, 0}, {2, 0, 0}, {2, 0, 2}, {1, 0, 0.5}, {0, 0, 2}};
// A plot of land with a corner in the middle of a side.
const std::vector<Vector3d> PLOT{{98.8, 0, 60.9}, {80.5, 0, 79.7}, {62.2, 0, 98.5}, {8.9, 0, 78.5},
                                 {0, 0, 48.2},    {46.3, 0, 0.1},  {85.7, 0, 15}};

Vector3 StoredNormal(uint32_t word)
{
    float x = float(int(word & 255) - 128), y = float(int8_t(word >> 24));
    float z = 126 - std::max(std::abs(x), std::abs(y));
    return glm::normalize(Vector3(x, y, word & 256 ? -z : z));
}

// The first material, the stored normal and the visible side of the triangles belong together,
// however the group is placed and whichever material comes first in its pair.
TEST_F(Feed, TrianglesFaceTheWayOfTheirNormal)
{
    auto mirrored = Matrix4x4d::GetTranslationScalingMatrix({5, 1, 0}, {-1, 1, 1});
    for (const auto& [corners, wanted] : {std::pair(TRIANGLE, 2.0f), std::pair(SQUARE, 4.0f),
                                          std::pair(NOTCHED, 2.5f), std::pair(PLOT, 6285.125f)})
        for (const Matrix4x4d& placement : {Matrix4x4d::identity, mirrored})
            for (bool exchanged : {false, true}) {
                StartAnew();
                auto face = Face(corners);
                if (exchanged)
                    face->mat1 = glass; // solid sides come first
                auto leaf = Make(Place(placement), {face})[0];
                ASSERT_TRUE(leaf);
                ReplayedBuffers gpu = Sent();
                float area = 0;
                for (int i = 0; i < gpu.triangle_count; ++i) {
                    PackedTriangle t = gpu.Triangle(i);
                    Vector3 a = gpu.vertices.at(t.v1).pos, b = gpu.vertices.at(t.v2).pos;
                    Vector3 across = glm::cross(b - a, gpu.vertices.at(t.v3).pos - a);
                    float side = glm::dot(across, StoredNormal(gpu.normals.at(t.v1)));
                    EXPECT_GT(side, 0);
                    area += side / 2;
                }
                EXPECT_NEAR(area, wanted, 1e-6 * wanted);
                EXPECT_EQ(StoredNormal(gpu.normals[0]).y, exchanged ? -1 : 1);
                EXPECT_EQ(gpu.Border(0) & BorderByte::FLIPPED,
                          (placement == mirrored) != exchanged ? BorderByte::FLIPPED : 0);
            }
}

// So that light falls on a ramp as it lies there, and not as it was drawn.
TEST_F(Feed, NormalsStandUprightInStretchedAndSkewedGroups)
{
    using Loop = FaceDefinition::Loop;
    const std::vector<Vector3d> ramp{{0, 0, 0}, {2, 0, 0}, {2, 2, 2}, {0, 2, 2}};
    const Vector3d up(0, M_SQRT1_2, -M_SQRT1_2);
    for (const Matrix4x4d& placement :
         {Matrix4x4d::GetTranslationScalingMatrix({5, 0, 0}, {1, 1, 10}),
          Matrix4x4d::GetTranslationScalingMatrix({0, 0, 0}, {-3, 0.2, 1}),
          Matrix4x4d::GetMatrixFrom3x3({1, 0, 0}, {0, 1, 0}, {0, 1, 1})})
        for (bool smooth : {false, true}) {
            StartAnew();
            auto face = Face(ramp, {}, up);
            if (smooth) // the normals of its corners come with the face
                face->loop = Loop(ramp, {}, std::vector(4, Loop::PackNormal(Vector3(up))));
            ASSERT_TRUE(Make(Place(placement), {face})[0]);
            const ReplayedBuffers gpu = Sent();
            const PackedTriangle t = gpu.Triangle(0);
            const Vector3 a = gpu.vertices.at(t.v1).pos, b = gpu.vertices.at(t.v2).pos;
            const Vector3 across = glm::cross(b - a, gpu.vertices.at(t.v3).pos - a);
            EXPECT_GT(glm::dot(glm::normalize(across), StoredNormal(gpu.normals.at(t.v1))), 0.999f);
        }
}

// Opening a group moves its faces in place: what was triangulated before must not be used again.
TEST_F(Feed, AFaceThatMovesIsTriangulatedAnew)
{
    auto face = Face(NOTCHED);
    EXPECT_EQ(Make(Place(), {face})[0]->bbox().max, Vector3(2, 0, 2));
    auto move = Matrix4x4d::GetTranslationMatrix({10, 0, 0});
    face->TransformFaceEdge(move, Matrix4x4d::Inverse(move), false);
    EXPECT_EQ(Make(Place(), {face})[0]->bbox().max, Vector3(12, 0, 2));
}

TEST_F(Feed, WhatCantBeDrawnLeavesNothingBehind)
{
    auto broken = Face(SQUARE);
    broken->custom_mesh = std::make_unique<FaceDefinition::CustomMesh>(
        FaceDefinition::CustomMesh{{{0, 0, 0}, {1, 0, 0}, {1, 0, NAN_F}}, {1, 2, 3}});
    auto beyond = Face(SQUARE);
    beyond->custom_mesh = std::make_unique<FaceDefinition::CustomMesh>(
        FaceDefinition::CustomMesh{{{0, 0, 0}, {1, 0, 0}, {1, 0, 1}}, {1, 2, 4}});
    auto zero = Face(SQUARE);
    zero->custom_mesh = std::make_unique<FaceDefinition::CustomMesh>(
        FaceDefinition::CustomMesh{{{0, 0, 0}, {1, 0, 0}, {1, 0, 1}}, {1, 2, 0}});
    auto endless = std::make_shared<EdgeDefinition>(2, Vector3d(0, 0, 0), Vector3d(NAN_F, 0, 0));
    auto rendered = Make(Place(), {broken, beyond, zero, endless, Face(SQUARE)});
    EXPECT_THAT(rendered,
                testing::ElementsAre(nullptr, nullptr, nullptr, nullptr, testing::Not(nullptr)));
    ReplayedBuffers gpu = Sent();
    EXPECT_EQ(gpu.triangle_count, 2);
    EXPECT_EQ(gpu.vertices[2].pos, Vector3(2, 0, 2));
    EXPECT_EQ(Sent(0).edge_count, 0);
}

TEST_F(Feed, ColoursEdgesByTheirFlagsAndTheirGroup)
{
    using Loop = FaceDefinition::Loop;
    struct Case {
        const char* what;
        uint16_t flags; // of the first edge
        GroupGeometry::Visibility visibility;
        int border, color; // of that side
    };
    using enum GroupGeometry::Visibility;
    for (const Case& c : {Case{"plain", 0, Regular, 3, 0},
                          {"coloured", 17 << Loop::EDGE_COLOR_SHIFT, Regular, 3, 17},
                          {"dashed", 245 << Loop::EDGE_COLOR_SHIFT, Regular, 3, 245},
                          {"hidden", Loop::EDGE_NOT_DRAWN, Regular, 2, 255},
                          {"not even an outline", Loop::EDGE_NO_PROFILE, Regular, 2, 254},
                          {"plain, faded", 0, Alternate, 3, 1},
                          {"coloured, faded", 17 << Loop::EDGE_COLOR_SHIFT, Alternate, 3, 1},
                          {"hidden, faded", Loop::EDGE_NOT_DRAWN, Alternate, 0, 0}}) {
        StartAnew();
        auto group = Place();
        group->visibility = c.visibility;
        Make(group, {Face(TRIANGLE, {c.flags, 4, 4})});
        ReplayedBuffers gpu = Sent();
        // The first edge joins the corners at x = 0 and (2, 0, 0): opposite lies (2, 0, 2).
        PackedTriangle t = gpu.Triangle(0);
        const int vertices[] = {t.v1, t.v2, t.v3}, shifts[] = {2, 4, 0};
        for (int k = 0; k < 3; ++k)
            if (gpu.vertices[vertices[k]].pos == Vector3(2, 0, 2))
                EXPECT_EQ(gpu.Border(0) >> shifts[k] & 3, c.border) << c.what;
        for (int k = 0; k < 3; ++k)
            if (gpu.vertices[vertices[k]].pos == Vector3(0) && c.border)
                EXPECT_EQ(gpu.normals[vertices[k]] >> 16 & 255, uint32_t(c.color)) << c.what;
    }
}

TEST_F(Feed, AGroupHasAnotherDepthThanItsFourNearestAncestors)
{
    std::vector<std::shared_ptr<GroupGeometry>> chain{Place()};
    for (int i = 0; i < 3000; ++i) {
        chain.push_back(Place(Matrix4x4d::identity, chain.back()));
        chain[i]->children = {chain.back()};
    }
    Make(chain.back(), {Face(SQUARE)}); // the others have none yet
    for (size_t i = 0; i < chain.size(); ++i) {
        ASSERT_GE(chain[i]->hs_zshift, 3);
        ASSERT_LE(chain[i]->hs_zshift, 28);
        for (size_t above = i > 4 ? i - 4 : 0; above < i; ++above)
            ASSERT_NE(chain[i]->hs_zshift, chain[above]->hs_zshift);
    }
}

// ── Outlines ──

ProfileBlocks::EdgesBlock OutlinesAround(std::vector<float> degrees)
{
    ProfileBuilder builder;
    builder.Start();
    for (float angle : degrees) {
        // A face that reaches from the edge 0-(0,0,1) into this direction.
        float a = glm::radians(angle);
        Vector3 into(std::cos(a), std::sin(a), 0), along(0, 0, 1);
        builder.AddEdge(Vector3(0), along, glm::cross(along, into), 0);
    }
    return builder.Collect();
}

TEST(ProfileBuilder, KeepsTheTwoOutermostFacesOfAnEdge)
{
    auto two = OutlinesAround({0, 30}), three = OutlinesAround({0, 30, 10});
    ASSERT_EQ(two.dynamic_edges.size(), 1u);
    ASSERT_EQ(three.dynamic_edges.size(), 1u);
    EXPECT_EQ(three.dynamic_edges[0].alpha, two.dynamic_edges[0].alpha);
    EXPECT_EQ(three.dynamic_edges[0].beta, two.dynamic_edges[0].beta);
}

TEST(ProfileBuilder, TellsOutlinesFromFlatAndEnclosedEdges)
{
    struct Case {
        std::vector<float> degrees;
        size_t always, sometimes;
    };
    for (const Case& c : {Case{{0}, 1, 0},      // a border
                          Case{{0, 0}, 1, 0},   // a fold
                          Case{{0, 180}, 0, 0}, // flat
                          Case{{0, 90}, 0, 1},  //
                          Case{{0, 90, 180, 270}, 0, 0}}) {
        auto block = OutlinesAround(c.degrees);
        EXPECT_EQ(block.static_edges.size(), c.always) << c.degrees.size();
        EXPECT_EQ(block.dynamic_edges.size(), c.sometimes) << c.degrees.size();
    }
}

} // namespace
