/*
 * Dumps the visible faces of the drawn model to bytes and loads them back as meshes. StoreAll
 * yields one byte block for each large piece, in the renderer's order, which the tests rely on to
 * tell front from back. They check the geometry that comes back, that removed faces leave the
 * dump, and that damaged bytes are either refused or give indices within the mesh.
 */
#include <gmock/gmock.h>

#include "render/LargeSketchPiece.h"
#include "render/RenderedModel.h"

using namespace engine;

namespace {

class StoredMesh : public RenderedModel {
protected:
    std::vector<std::vector<uint8_t>> StoreAll()
    {
        std::vector<std::vector<uint8_t>> stored;
        renderer->EnumLargeSketchPieces(
            [&](const LargeSketchPiece& piece) { piece.DumpVisibleFaces(stored.emplace_back()); });
        return stored;
    }
};

TEST_F(StoredMesh, HoldsEachSideOfTheSquare)
{
    Update({{0, EntityStream().Square()}});
    Draw();
    auto stored = StoreAll();
    ASSERT_EQ(stored.size(), 2u);
    for (bool front : {true, false}) {
        auto& bytes = stored[front ? 0 : 1];
        // Four corners of 24 bytes and six indices of 4 make 120, which leaves 28 for the rest of
        // the piece.
        EXPECT_EQ(bytes.size(), 148u);
        bytes.push_back(7); // what follows stays
        std::span<const uint8_t> rest(bytes);
        // Moves the start of rest past what it has read, so just the added byte is left.
        Owned<Mesh> mesh = LoadLargeSketchMesh(rest);
        EXPECT_EQ(rest.size(), 1u);
        ASSERT_TRUE(mesh.Get());
        EXPECT_THAT(mesh->vertices,
                    testing::UnorderedElementsAre(Vector3(0, 0, 0), Vector3(1, 0, 0),
                                                  Vector3(1, 0, 1), Vector3(0, 0, 1)));
        EXPECT_TRUE(mesh->uv.empty());
        const auto& i = mesh->sub_meshes.at(0).indices;
        ASSERT_EQ(i.size(), 6u);
        Vector3 a = mesh->vertices[i[0]];
        // Two sides of half a unit square have a cross product of length 1, and its sign tells
        // which way the triangle faces.
        float up = glm::cross(mesh->vertices[i[1]] - a, mesh->vertices[i[2]] - a).y;
        EXPECT_FLOAT_EQ(up, front ? 1 : -1);
        EXPECT_FLOAT_EQ(mesh->normals[0].y, up);
    }
}

TEST_F(StoredMesh, HoldsNothingOfFacesThatAreGone)
{
    constexpr int RED = 10'000, GREY = 4; // faces, by their ids
    EntityStream faces;
    // The face's id is 4 above the first id given: RED - 4 leads to RED, and the first grey
    // square, from 1, gets 5, which is GREY + 1.
    faces.Square(1, RED - 4, 0); // alone in its material, and all others behind it
    for (int i = 0; i < 100; i++)
        faces.Square(1, 1 + 5 * i);
    Update({{0, faces}}, {Material({1, 0, 0, 1})});
    Draw();
    const auto before = StoreAll();
    ASSERT_EQ(before.size(), 3u); // red, what all have behind, grey
    thread->RAddEntities(0, EntityStream().Removing({RED, GREY + 1}), {}, "", {});
    thread->RFlush(false);
    Settle();
    Draw();
    const auto after = StoreAll();
    ASSERT_EQ(after.size(), 2u);
    constexpr size_t SQUARE = 4 * 24 + 6 * 4;
    // Grey goes from 100 squares to 99 and the backs from 101 to 99, so this size fits whichever
    // of the two comes first.
    EXPECT_EQ(after[0].size(), before[2].size() - SQUARE);
}

TEST_F(StoredMesh, ThatIsDamagedIsRefusedOrStillFitsTogether)
{
    Update({{0, EntityStream().Square()}});
    Draw();
    const std::vector<uint8_t> whole = StoreAll().at(0);
    const int meshes_before = LiveCount<Mesh>();
    // True if the bytes were read, false if they were refused; any other exception escapes and
    // fails the test.
    auto read = [](std::vector<uint8_t> bytes) {
        std::span<const uint8_t> rest(bytes);
        try {
            Owned<Mesh> mesh = LoadLargeSketchMesh(rest);
            if (mesh.Get())
                for (uint32_t index : mesh->sub_meshes.at(0).indices)
                    EXPECT_LT(index, mesh->vertices.size());
            return true;
        } catch (const InvalidDataException&) {
            return false;
        }
    };
    for (size_t length = 0; length < whole.size(); ++length)
        EXPECT_FALSE(read({whole.begin(), whole.begin() + length})) << length;
    // Some changes still leave a readable mesh, so the result of read is not checked here; the
    // index check inside it is what counts.
    for (size_t at = 0; at < whole.size(); ++at)
        for (int value : {0, 1, 4, 127, 128, 255}) {
            auto changed = whole;
            changed[at] = uint8_t(value);
            read(changed);
        }
    EXPECT_TRUE(read({0, 0, 0, 0})); // nothing in it, and no mesh
    Frame::Step(0.01);
    EXPECT_EQ(LiveCount<Mesh>(), meshes_before);
}

} // namespace
