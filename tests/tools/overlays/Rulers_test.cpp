// Rulers, outlines, and how far cameras see.

#include <gmock/gmock.h>

#include "tools/overlays/BuiltMeshes.h"
#include "tools/overlays/CircularRuler.h"
#include "tools/overlays/DrawMeshCamera.h"

using namespace engine;

TEST(CircularRuler, StandsOnItsAxisWhateverItIsGiven)
{
    struct {
        Vector3d axis, start, expected;
    } const cases[] = {
        {{0, 2, 0}, {0, 1, 0}, {1, 0, 0}}, // neither that start nor the first way out will do
        {{0, 0, 1}, {0, 0, 0}, {1, 0, 0}},
        {{1, 0, 0}, {0, 0, 0}, {0, 0, -1}},
        {{0, 1, 0}, {3, 7, 0}, {1, 0, 0}},
    };
    for (const auto& one : cases) {
        CircularRuler::RulerOrientation ruler;
        ruler.SetOrientation(one.axis, one.start);
        EXPECT_LT(Vector3d::Distance(ruler.start, one.expected), 1e-9);
        EXPECT_TRUE(NearlyEqual(ruler.GetRot() * Vector3(0, 0, 1), Vector3(ruler.axis)));
        EXPECT_TRUE(NearlyEqual(ruler.GetRot() * Vector3(1, 0, 0), Vector3(ruler.start)));
    }
}

TEST(AddEdgesToMesh, LeavesOutWhatTwoTrianglesShare)
{
    auto object = SceneObject::Create("Quad");
    auto mesh = Mesh::Create();
    mesh->vertices = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
    mesh->sub_meshes = {{Topology::Triangles, {0, 1, 2, 0, 2, 3}}};
    object->Add<MeshHolder>()->mesh = mesh;
    object->Add<AddEdgesToMesh>();
    Frame::Step(0.01);
    ASSERT_EQ(mesh->sub_meshes.size(), 2u);
    EXPECT_THAT(mesh->sub_meshes[1].indices, testing::UnorderedElementsAre(0, 1, 1, 2, 2, 3, 3, 0));
    EXPECT_FALSE(object->Get<AddEdgesToMesh>());
    DestroyNow(object);
}

TEST(DrawMeshCamera, SeesAsFarAsTheModelReaches)
{
    auto distance = [](Vector3 min, Vector3 max) {
        return DrawMeshCamera::FarDistance(Bounds::FromMinMax(min, max));
    };
    EXPECT_NEAR(distance({-2000, 0, -10}, {100, 30, 10}), 3000.37, 0.01);
    EXPECT_EQ(distance({-10, 0, -10}, {10, 10, 10}), 1000);
}
