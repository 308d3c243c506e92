// Freehand strokes: how wide they look, what others get of them, and how their segments are found.

#include <gmock/gmock.h>

#include "engine/KeepPicture.h"
#include "tools/overlays/FloatStream.h"
#include "tools/overlays/NoteRibbons.h"
#include "tools/overlays/OverlaysTest.h"

using namespace engine;
using Ribbons = NoteRibbons::BrokenLineRenderer;

namespace {

class NoteRibbonsTest : public RunTest, protected OverlaysRun {
protected:
    // Pixels of the picture's middle column that the stroke covers, seen from a metre's distance.
    int Width(float distance, const char* name)
    {
        camera->transform->SetPosition({0, 0, -distance});
        camera->transform->SetRotation(Euler({0, 0, 0}));
        // The strokes measured here are red, so on black a pixel's first byte tells the stroke
        // from the background.
        camera->background = {0, 0, 0, 1};
        Frame();
        const Image image = ReadTexture(target, Format::RGBA32);
        KeepPicture(image, name);
        int covered = 0;
        for (int y = 0; y < image.height; ++y)
            covered += image.pixels[size_t(y * image.width + image.width / 2) * 4] > 100;
        return covered;
    }
};

TEST_F(NoteRibbonsTest, KeepTheirWidthInTheRoomAndNeverVanish)
{
    // A pixel is 1.15 mm at a metre, 0.115 mm at 10 cm.
    model->transform->SetLocalScale(Vector3(0.1f));
    // At a scale of 0.1 the middle corner is at x = -0.1 in the world, beside the column that is
    // measured; there the stroke is straight.
    const Vector3 line[] = {{-20, 0, 0}, {-1, 0, 0}, {20, 0, 0}};
    Owned<Mesh> mesh(Mesh::Create());
    for (float scale : {NoteRibbons::CurrentNoteScale(), 0.0f}) { // finished, still being drawn
        Ribbons ribbons(mesh.Get());
        ribbons.AddBrokenLine(line, scale);
        ribbons.MakeMesh();
        auto shown = NoteRibbons::CreateRendererLine(mesh.Get(), {1, 0, 0, 1}, model->transform);
        // 13 pixels of 0.115 mm are about 1.5 mm. At 20 metres a pixel covers some 23 mm, so a
        // stroke true to size would be lost between pixels; it must stay one to two pixels wide.
        EXPECT_NEAR(Width(0.1f, "stroke near"), 13, 1);
        EXPECT_NEAR(Width(20, "stroke far"), 1.5, 0.6);
        // Must go before the next round, or both strokes would be in the same picture.
        DestroyNow(shown);
    }
}

TEST_F(NoteRibbonsTest, GoToOthersAsCentreLinesWithoutWhatIsHidden)
{
    const Vector3 hidden[] = {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}},
                  seen[] = {{0, 5, 0}, {1, 5, 0}, {1, 6, 0}};
    Draw([&] {
        Mesh& mesh = OverlayDrawing::OverlayMesh(NoteRibbons::GetNoteMaterial({0, 0, 1, 1}));
        Ribbons ribbons(&mesh);
        // AddBrokenLine returns where the stroke begins, and HideBrokenLine needs that together
        // with the number of points. Hiding comes after MakeMesh and so works on a finished mesh.
        const int first = ribbons.AddBrokenLine(hidden, 1);
        ribbons.AddBrokenLine(seen, 1);
        ribbons.MakeMesh();
        ribbons.HideBrokenLine(std::size(hidden), first);
    });
    std::vector<float> sent;
    Serialization out(sent);
    OverlayDrawing::GetOverlays()->EnumActiveOverlays().at(0)->SerializeOverlay(out);
    // 255 is the blue of the material, 0x0000FF. The three points of the visible stroke follow,
    // then four indices for its two segments, 0-1 and 1-2. The hidden stroke leaves no points, and
    // the rest are numbered from 0.
    EXPECT_THAT(sent, testing::ElementsAre(255, -1, 0x300000 + 3, 0, 5, 0, 1, 5, 0, 1, 6, 0, 4, 0,
                                           1, 1, 2));
}

float DistanceInATree(Vector3 from, Vector3 to, Vector3 position) // squared
{
    BVH tree;
    tree.AddObject(std::make_shared<NoteRibbons::BVHNodeSegment>(from, to));
    // Stays this large if the search never comes to the leaf, so a leaf that is wrongly passed
    // over makes the tests fail.
    float distance = 1e9f;
    tree.Locate(100, [&](const BVH::Child& leaf, float) {
        return distance = NoteRibbons::SqrDistance(leaf, position);
    });
    return distance;
}

TEST(NoteSegments, AreFoundByTheirDistanceAndKeepTheirDirection)
{
    // The second line runs downwards on all axes, which a box of least and greatest corners alone
    // could not tell. The third has no length, where a careless division would give NaN.
    const std::pair<Vector3, Vector3> lines[] = {
        {{0, 0, 0}, {4, 4, 0}}, {{9, 0, 3}, {5, 2, 1}}, {{7, 7, 7}, {7, 7, 7}}};
    for (const auto& [from, to] : lines) {
        const NoteRibbons::BVHNodeSegment leaf(from, to);
        EXPECT_EQ(leaf.GetSegment().pt1, from);
        EXPECT_EQ(leaf.GetSegment().pt2, to);
        EXPECT_LT(DistanceInATree(from, to, (from + to) * 0.5f), 1e-9f);
        // A point beyond the end by the line's whole length must be held to the end.
        EXPECT_EQ(leaf.GetClosestPoint(to + (to - from)), to);
    }
    // The nearest point is (2, 2, 0), and 2 * 2 + 2 * 2 = 8. The distance to the box would be 0.
    EXPECT_FLOAT_EQ(DistanceInATree({0, 0, 0}, {4, 4, 0}, {4, 0, 0}), 8); // inside the box
}

} // namespace
