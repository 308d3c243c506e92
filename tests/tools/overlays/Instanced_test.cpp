// Many pieces in few draws; only what changed goes to the GPU.
#include <gmock/gmock.h>

#include "tools/overlays/OverlaysTest.h"

using namespace engine;

namespace {

class Instanced : public RunTest, protected OverlaysRun {
protected:
    // Works for both kinds of face overlays, as it needs no more than Add with three corners.
    template <class T>
    void AddTriangles(T& faces, int count, int changed = -1)
    {
        for (int i = 0; i < count; ++i) {
            // Rows of 100: triangle 250 stands at (50, 2). The one numbered `changed` is lifted to
            // z = 1; the default of -1 lifts none.
            const Vector3 p(float(i % 100), float(i / 100), i == changed ? 1.0f : 0.0f);
            faces.Add(p, p + Vector3(1, 0, 0), p + Vector3(0, 1, 0));
        }
    }
    void AddEdges(O_InstancedEdgesBase& edges, int count)
    {
        for (int i = 0; i < count; ++i)
            edges.Add(Vector3(float(i), 0, 0), Vector3(float(i), 1, 0));
    }
};

TEST_F(Instanced, FiveHundredPiecesADraw)
{
    Draw([&] {
        auto edges = OverlayDrawing::OverlayInstanced(assets->instancedEdgesPrefab, Green());
        AddEdges(*edges, 1234);
        // None of these three may become an instance, or the last draw below would have more than
        // 234.
        edges->Add(Vector3(0), Vector3(0, 0, 1e-5f));         // too short
        edges->Add(Vector3(0), Vector3(1, std::nanf(""), 0)); // nowhere
        edges->Add(Vector3(0), Vector3(std::numeric_limits<float>::infinity(), 0, 0));
    });
    EXPECT_THAT(Frame().instances, testing::ElementsAre(500, 500, 234));

    Draw([&] {
        auto faces = OverlayDrawing::OverlayInstanced(assets->instancedFacesPrefab, Green());
        AddTriangles(*faces, 450);
        // Three corners on one line have no area. Were they kept, there would be 600 pieces in two
        // draws, not 450 in one.
        for (int i = 0; i < 150; ++i)
            faces->Add(Vector3(0), Vector3(1, 0, 0), Vector3(2, 0, 0)); // flat
    });
    EXPECT_THAT(Frame().instances, testing::ElementsAre(450));
}

TEST_F(Instanced, SelectedFacesAreSentFromTheFirstDifferenceOn)
{
    // A batch holds 8190 corners, which is 2730 triangles of 20 bytes a corner, 163,800 bytes in
    // all. Batches are sent whole, even when partly filled.
    constexpr int BATCH_BYTES = 8190 * (12 + 8); // a place and a colour
    auto sent = [&](int count, int changed = -1) {
        Draw([&] {
            AddTriangles(*OverlayDrawing::OverlayInstanced(
                             assets->instancedSelFacesPrefab,
                             SelectionAssets::GetSelectedFaceMaterial(SelectionAssets::ADD_COLOR)),
                         count, changed);
        });
        return Frame().uploaded;
    };
    // 30,000 corners fill three batches and part of a fourth.
    EXPECT_GE(sent(10000), 4 * BATCH_BYTES);
    EXPECT_EQ(sent(10000), 0);
    EXPECT_EQ(Frame().uploaded, 0); // nobody draws anew
    // Triangle 6000 begins at corner 18,000, in the third batch (16,380 to 24,569). That batch and
    // the one after it are sent; the two before are left alone.
    EXPECT_EQ(sent(10000, 6000), 2 * BATCH_BYTES);
    EXPECT_EQ(sent(10000, 6000), 0);
    EXPECT_EQ(sent(5460, -1), 0); // the first two batches, to the end
    // One triangle fewer leaves the second batch no longer full, so its contents differ and it
    // goes out again, but not the first.
    EXPECT_EQ(sent(5459, -1), BATCH_BYTES);

    // Hidden, its memory goes; shown again, it shows nothing until the next pass.
    Overlay& faces = *OverlayDrawing::GetOverlays()->EnumActiveOverlays().at(0);
    faces.object->SetActive(false);
    faces.object->SetActive(true);
    EXPECT_EQ(Frame().draws, 0);
    // What was sent before is forgotten with the memory, so even ten triangles cost a whole batch.
    EXPECT_GE(sent(10, -1), BATCH_BYTES);
}

TEST_F(Instanced, ThickEdgesAreSentAfterAChangeOnly)
{
    auto pass = [&](int count) {
        Draw([&] {
            AddEdges(*OverlayDrawing::OverlayInstanced(
                         assets->instancedThickEdgesPrefab,
                         SelectionAssets::GetSelectedEdgeMaterial(SelectionAssets::ADD_COLOR)),
                     count);
        });
        return Frame();
    };
    EXPECT_EQ(pass(40000).draws, 3); // 16,000 edges each
    const auto still = Frame();
    EXPECT_EQ(still.draws, 3);
    // 64 bytes are one matrix of 4 by 4 floats; the edges themselves must not be sent again.
    EXPECT_LE(still.uploaded, 64); // where the model is
    const auto fewer = pass(10000);
    EXPECT_EQ(fewer.draws, 1);
    // An edge is two places of 12 bytes each, and only the 10,000 edges now in use may be sent,
    // not room for the former 40,000.
    EXPECT_LE(fewer.uploaded, 10000 * 24 + 64);
    EXPECT_EQ(pass(0).draws, 0);
}

} // namespace
