// What takes more than one frame: large meshes and large pieces of memory.

#include "engine/gpu/Memory.h"
#include "engine/gpu/MeshParts.h"
#include "engine/gpu/Stage.h"

using namespace engine;

TEST_F(Gpu, LargeMeshesAreDrawnInPartsAndPortions)
{
    Owned mesh(Mesh::Create()); // three squares side by side, a unit of the world each
    std::vector<MeshPart> parts;
    mesh->sub_meshes.resize(1);
    for (int i = 0; i < 3; i++) {
        // The squares start at x = -1.5, -0.5 and 0.5, so the middle one is centred on 0.
        const float x = float(i) - 1.5f;
        const uint32_t first = uint32_t(mesh->vertices.size());
        for (Vector3 corner : {Vector3(x, -1, 0), {x, 1, 0}, {x + 1, 1, 0}, {x + 1, -1, 0}})
            mesh->vertices.push_back(corner);
        // Indices refer to the whole mesh, so each square adds the number of its first vertex.
        for (uint32_t corner : {0, 1, 2, 0, 2, 3})
            mesh->sub_meshes[0].indices.push_back(first + corner);
        // First index, number of indices, then centre and half extent of the bounds. The parts
        // must match the order in which the indices were pushed.
        parts.push_back({6 * i, 6, {{x + 0.5f, 0, 0}, {0.5f, 1, 0}}});
    }
    // The vertices stay where they are; a black middle therefore shows that the bounds decide what
    // is drawn.
    parts[1].bounds.center.x = 20; // said to be out of sight
    Owned commands(CommandBuffer::Create("parts"));
    DrawParts(*commands.Get(), mesh.Get(), std::make_shared<const std::vector<MeshPart>>(parts),
              Matrix4x4(1), Paint("Unlit", {1, 0, 0}), 0);
    camera->Attach(Stage::BeforeOpaque, commands.Get());
    camera->clear = Clear::Color;
    camera->background = {0, 0, 0};
    // Four units fit into the height, so a quarter and three quarters of the width are x = -1 and
    // x = 1, the centres of the outer squares.
    camera->half_height = 2;

    const int side = target->Width();
    auto drawn = [&] { // left, middle, right
        const Picture picture(target);
        return std::array{picture.At(side / 4, side / 2), picture.Middle(),
                          picture.At(side * 3 / 4, side / 2)};
    };
    // Without a Portion everything in sight is drawn at once.
    camera->Render();
    EXPECT_EQ(drawn(), (std::array{RED, BLACK, RED}));

    std::optional<int64_t> done = 0;
    for (auto expected : {std::array{RED, BLACK, BLACK}, std::array{RED, BLACK, RED}}) {
        ASSERT_TRUE(done);
        // Six indices are one square. The first round draws the left one; the second goes on from
        // there, passes over the hidden middle and draws the right one.
        Portion portion(*done, 6);
        camera->Render();
        // From the second round on, the picture must keep what earlier portions drew.
        camera->clear = Clear::Nothing;
        EXPECT_EQ(drawn(), expected);
        // Where the next portion starts, or nothing once all parts are done.
        done = portion.Rest();
    }
    EXPECT_FALSE(done);
}

TEST_F(Gpu, LargePiecesOfMemoryAreFoundBesideTheFrames)
{
    constexpr int COUNT = 4 << 20;
    // 4 Mi elements of 4 bytes, 16 MiB each. UNCLEARED leaves their contents undefined, so only
    // what is written below may be read.
    auto make = [] { return Owned(GpuBuffer::Create(COUNT, 4, STORAGE | UNCLEARED)); };
    auto buffer = make(), at_once = make(), given_up = make();
    Owned large(
        RenderTexture::Create({.width = 1024, .height = 1024, .depth_bits = 24, .samples = 4}));
    // The first question finds no memory yet but sets off the search for it; the loop at the end
    // waits for the result.
    EXPECT_FALSE(HasMemory(*large.Get()));
    for (auto* each : {&buffer, &at_once, &given_up})
        HasMemory(*each->Get());
    // Destroyed while its memory may still be on the way, which the others must survive.
    given_up = {};
    for (Ref<GpuBuffer> each : {at_once.Get(), buffer.Get()}) {
        // Only buffer waits for its memory, frame by frame. at_once is written right away and has
        // to work all the same.
        while (each == buffer.Get() && !HasMemory(*each))
            Frame::Step(0);
        const uint32_t written = 7;
        uint32_t read = 0;
        each->Write(&written, COUNT - 1, 1);
        each->Read(&read, COUNT - 1, 1);
        EXPECT_EQ(read, 7);
    }
    while (!HasMemory(*large.Get()))
        Frame::Step(0);
    Add("Quad", Paint("Unlit", {1, 0, 0}));
    camera->target = large.Get();
    camera->Render();
    EXPECT_EQ(Picture(large.Get()).Middle(), RED);
}
