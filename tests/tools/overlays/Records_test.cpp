// Overlays written as floats and read back; damaged records change nothing.

#include <gmock/gmock.h>

#include "content/tools/overlays/Assets.h"
#include "core/Offered.h"
#include "engine/platform/ByteReader.h"
#include "tools/overlays/FloatStream.h"
#include "tools/overlays/OverlayDrawing.h"
#include "vrui/DialogsTest.h"

using namespace engine;

namespace {

class Looks : public SelectionAssets {};
ENGINE_ASSET("Test Looks", [](Looks& looks) { FillSelectionAssets(looks); })

using Floats = std::vector<float>;
// Two overlays count as equal here when they write the same floats, so this is also how the tests
// see whether one has changed.
Floats Written(Overlay& overlay)
{
    Floats floats;
    Serialization out(floats);
    overlay.SerializeOverlay(out);
    return floats;
}

class Records : public DialogsTest {
protected:
    Records()
    {
        Offer<SelectionAssets>(&*Resource<Looks>("Test Looks"));
        SceneLoader::Get<Model>()->SetupEmptyModel({{0, 0, 0}, {1, 1, 1}}, 0, false, false, "");
        SelectionAssets::Current().ChangedTopLevelScale(1);
        OverlayDrawing::SetOverlays(std::make_unique<OverlayList>("Drawn"));
        // The pass is left open on purpose of the tests' needs: within one pass nothing is used
        // again, so a second DrawAll makes new objects.
        OverlayDrawing::BeginDrawing();
    }
    ~Records() override { OverlayDrawing::SetOverlays(nullptr); }

    // One of each kind, with something to tell.
    std::vector<Ref<Overlay>> DrawAll(float by)
    {
        const SelectionAssets& s = SelectionAssets::Current();
        auto red = SelectionAssets::GetMaterial({by, 0, 0, 1});
        const Vector3d p(by, 1, 2), q(0, by, 3), r(by, by, 5);
        OverlayDrawing::OverlayPointer(p, Euler({10, 20, 30}), s.tinySpherePrefab);
        OverlayDrawing::OverlayPointer(p, Euler({10, 20, 30}), s.smallSpherePrefab, red);
        OverlayDrawing::OverlaySphereAtRadius(p, by);
        OverlayDrawing::OverlayEdge(p, q, red, {.thickness = OverlayDrawing::THICK_LINE});
        // The second text has characters of two and three bytes in UTF-8, so bytes and characters
        // can't be mistaken for each other.
        OverlayDrawing::OverlayTextHint(p, q, by < 1 ? "AB" : "Ä€");
        OverlayDrawing::OverlaySquareOnPlane(p, {0, 1, 0}, by, red);
        auto edges = OverlayDrawing::OverlayInstanced(s.instancedEdgesPrefab, red);
        edges->Add(p, q);
        edges->Add(q, r);
        OverlayDrawing::OverlayInstanced(s.instancedThickEdgesPrefab, red)->Add(p, r);
        OverlayDrawing::OverlayInstanced(s.instancedFacesPrefab, red)
            ->Add(Vector3(p), Vector3(q), Vector3(r));
        OverlayDrawing::OverlayInstanced(s.instancedSelFacesPrefab, red)
            ->Add(Vector3(p), Vector3(q), Vector3(r));
        // Holds all overlays of the open pass, also those of an earlier call.
        return OverlayDrawing::GetOverlays()->EnumCurrentOverlays();
    }
};

} // namespace

TEST_F(Records, DamagedOnesAreRefusedAndLeaveTheOverlayAsItWas)
{
    const size_t kinds = DrawAll(0.5f).size();
    const auto all = DrawAll(1); // the second half is other objects
    ASSERT_EQ(all.size(), 2 * kinds);
    for (size_t kind = 0; kind < kinds; ++kind) {
        Overlay &sent = *all[kind], &shown = *all[kinds + kind];
        SCOPED_TRACE(TypeOf(sent).name);
        const Floats good = Written(sent), before = Written(shown);
        const Vector3 scale(1);
        // If both wrote the same, an overlay that took over part of a damaged record would go
        // unnoticed.
        ASSERT_NE(good, before);
        // A record must be read and checked to its end before any of it is applied. One that
        // throws halfway after changing something fails the second check.
        auto refuses = [&](const Floats& damaged) {
            Deserialization in(damaged);
            EXPECT_THROW(shown.DeserializeOverlay(in, scale), BadRecord);
            EXPECT_EQ(Written(shown), before);
        };
        // Cuts the record after every float, beginning with an empty one.
        for (size_t length = 0; length < good.size(); ++length)
            refuses(Floats(good.begin(), good.begin() + long(length)));
        // Puts NaN in the place of each float in turn, so every single value has to be checked,
        // counts and colours included.
        for (size_t i = 0; i < good.size(); ++i) {
            Floats damaged = good;
            damaged[i] = std::numeric_limits<float>::quiet_NaN();
            refuses(damaged);
        }
        Deserialization in(good);
        shown.DeserializeOverlay(in, scale);
        // Reading must take exactly what was written, as whatever follows in the same stream
        // starts there.
        EXPECT_FALSE(in.HasMoreData());
        // Not compared exactly, since places and rotations may be rounded on the way in and out.
        EXPECT_THAT(Written(shown), testing::Pointwise(testing::FloatNear(1e-4f), good));
    }
}

TEST_F(Records, ALongLabelIsCut)
{
    const auto label =
        OverlayDrawing::OverlayTextHint({0, 0, 0}, {1, 0, 0}, std::string(10000, 'A'));
    // The text has 10,000 letters, but fewer than 1000 floats may be left after a round trip. Even
    // so, the record has to be read to its end.
    const Floats sent = Written(*label);
    Deserialization in(sent);
    label->DeserializeOverlay(in, Vector3(1));
    EXPECT_FALSE(in.HasMoreData());
    EXPECT_LT(Written(*label).size(), 1000u);
}

TEST(FloatStream, Colors)
{
    // Half of 255 rounds up to 0x80. An alpha of 0 gives -1 whatever the colour. In the last case
    // 2 and -1 are held to 255 and 0, and the alpha of 0.3 is lost. Codes stay below 2^24, so a
    // float holds them exactly.
    const std::pair<Color, int> cases[] = {
        {{1, 0.5f, 0, 1}, 0xFF8000}, {{0.2f, 0.2f, 0.2f, 0}, -1}, {{2, -1, 0.5f, 0.3f}, 0xFF0080}};
    for (const auto& [color, code] : cases)
        EXPECT_EQ(Serialization::Col2Int(color), code);
    EXPECT_EQ(Deserialization::Int2Col(-1).a, 0);
    // A code of 0 or more always comes back opaque, since alpha isn't part of it.
    const Color green = Deserialization::Int2Col(0x00FF00);
    EXPECT_THAT((std::array{green.r, green.g, green.b, green.a}), testing::ElementsAre(0, 1, 0, 1));
}
