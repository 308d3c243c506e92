// Scenes that arrive as data.
#include <gtest/gtest.h>

#include "engine/frame/Frame.h"
#include "engine/gpu/Mesh.h"
#include "engine/physics/Physics.h"
#include "engine/scene/Template.h"

using namespace engine;

namespace {

// Exists only so that its name is taken by a scene from code, which a bundle must not replace.
ENGINE_SCENE("Own Scene", [] {})

bool Read(std::string_view text, std::string& name)
{
    return Scenes::ReadBundle({reinterpret_cast<const uint8_t*>(text.data()), text.size()}, name);
}
// The triangle's numbers and the parent go into the text unchecked, so a test can pass broken
// ones. The parent is a position in the list of objects: 0 is Root and 1 is Wall itself.
std::string BundleOf(const std::string& scene, const std::string& triangle,
                     const std::string& parent)
{
    return R"({"format":"quorvane scene","scene":")" + scene +
           R"(","meshes":[{"vertices":[0,0,0,0,1,0,1,0,0],"triangles":[)" + triangle +
           R"(]}],"objects":[{"name":"Root","position":[1,0,0]},{"name":"Wall","parent":)" +
           parent +
           R"(,"position":[0,2,0],"layer":3,"mesh":0,"color":[1,0,0,1],"collider":"mesh"}]})";
}

TEST(Bundle, BecomesASceneThatTakesItsThingsWithIt)
{
    std::string name;
    ASSERT_TRUE(Read(BundleOf("Garden", "0,1,2", "0"), name));
    EXPECT_EQ(name, "Garden");
    // Counted before the scene is loaded, so coming back to these numbers shows that its mesh and
    // material went with it.
    int meshes = LiveCount<Mesh>(), materials = LiveCount<Material>();
    Scene& scene = Scenes::LoadAdditive(name);
    auto wall = SceneObject::Find("Root/Wall");
    ASSERT_TRUE(wall);
    // Root's (1, 0, 0) plus Wall's own (0, 2, 0).
    EXPECT_EQ(wall->transform->Position(), Vector3(1, 2, 0));
    EXPECT_EQ(wall->layer, 3);
    EXPECT_EQ(wall->Get<MeshHolder>()->mesh->vertices.size(), 3);
    // Relative to Wall the ray passes through (0.2, 0.2), inside the triangle since 0.2 + 0.2 < 1.
    // It starts at z = -1 and the triangle lies at z = 0, hence the distance 1. The mask lets only
    // layer 3 through.
    auto hit = Physics::Raycast({{1.2f, 2.2f, -1}, {0, 0, 1}}, 5, 1 << 3);
    EXPECT_TRUE(hit && std::abs(hit->distance - 1) < 1e-4);
    ASSERT_TRUE(Read(BundleOf("Garden", "0,1,2", "0"), name)); // a newer one takes its name
    Scenes::Unload(scene);
    Frame::Step(0); // the things are dropped with their owner, then they go
    Frame::Step(0);
    EXPECT_EQ(LiveCount<Mesh>(), meshes);
    EXPECT_EQ(LiveCount<Material>(), materials);
}

TEST(Bundle, RefusesWhatIsDamagedOrNotOurs)
{
    std::string name = "untouched";
    // The second text needs its length, or its zeros would end it early. Vertex 3 doesn't exist
    // among 0 to 2, two numbers make no triangle, and parent 1 would put Wall below itself.
    for (auto& text :
         {std::string(), std::string("BNDL\0\0", 6), std::string("{}"), std::string("{"),
          BundleOf("Garden", "0,1,3", "0"), BundleOf("Garden", "0,1", "0"),
          BundleOf("Garden", "0,1,2", "1"), BundleOf("Garden", "0,1,2", "-2"),
          BundleOf("", "0,1,2", "0"), BundleOf("Own Scene", "0,1,2", "0")})
        EXPECT_FALSE(Read(text, name)) << text;
    // A refused bundle must leave the caller's name alone.
    EXPECT_EQ(name, "untouched");
}

} // namespace
