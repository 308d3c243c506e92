// What tools draw, as one sees it.

#include <gmock/gmock.h>

#include "engine/KeepPicture.h"
#include "tools/overlays/OverlaysTest.h"

using namespace engine;

namespace {

// RunTest is built before OverlaysRun and destroyed after it, so the scene, the camera and the
// list of overlays live wholly within what RunTest sets up.
class Drawing : public RunTest, protected OverlaysRun {
protected:
    // Angles are in degrees: {90, 0, 0} looks straight down and {-90, 0, 0} straight up. The
    // picture follows only with the next Frame(), which GreenInMiddle runs itself.
    void LookFrom(Vector3 position, Vector3 rotation)
    {
        camera->transform->SetPosition(position);
        camera->transform->SetRotation(Euler(rotation));
    }
    // Green pixels in the column in the middle of the picture.
    int GreenInMiddle(const char* name = nullptr)
    {
        // The texture holds the last frame drawn, so one must pass after overlays or camera change
        // and before the pixels are read.
        Frame();
        const Image image = ReadTexture(target, Format::RGBA32);
        if (name)
            KeepPicture(image, name);
        int green = 0;
        // Four bytes a pixel, green the second: in a picture 1000 wide, row 2 is read at (2 * 1000
        // + 500) * 4 + 1 = 10001.
        for (int y = 0; y < image.height; ++y)
            green += image.pixels[size_t(y * image.width + image.width / 2) * 4 + 1] > 60;
        return green;
    }
};

TEST_F(Drawing, OverlaysAreUsedAgainAndGoWhenNobodyDrawsThem)
{
    // One whole pass, from BeginDrawing to EndDrawing, and the overlays that are left active after
    // it.
    auto draw = [&](int pointers) {
        Draw([&] {
            for (int i = 0; i < pointers; ++i)
                OverlayDrawing::OverlayPointer(Vector3d(i, 0, 0), Quaternion(1, 0, 0, 0),
                                               assets->tinySpherePrefab);
        });
        return OverlayDrawing::GetOverlays()->EnumActiveOverlays();
    };
    const auto first = draw(3);
    ASSERT_EQ(first.size(), 3u);
    // Overlays that a pass doesn't ask for are hidden, not destroyed: first[2] must still be alive
    // but inactive. The next pass of three must then give back the very same objects in the same
    // order.
    EXPECT_EQ(draw(1).size(), 1u);
    EXPECT_TRUE(first[2] && !first[2]->object->Active());
    EXPECT_EQ(draw(3), first);
    EXPECT_ANY_THROW(OverlayDrawing::OverlayPointer(Vector3d(), Quaternion(1, 0, 0, 0),
                                                    assets->tinySpherePrefab)); // outside a frame
}

TEST_F(Drawing, FacesShowTheSidesAskedFor)
{
    const Vector3d corners[] = {{-1, 0, -1}, {-1, 0, 1}, {1, 0, 1}, {1, 0, -1}}; // normal up
    const AffineSpace::Plane up(Vector3d(0, 1, 0), 0);
    // `sides` has three states: true shows the face only from where its normal points, false only
    // from behind, and an empty one from both.
    struct Case {
        std::optional<bool> sides;
        bool above, below;
    };
    for (const Case& c : {Case{true, true, false}, {false, false, true}, {{}, true, true}}) {
        Draw([&] { OverlayDrawing::OverlayPolygon(corners, up, Green(), c.sides); });
        // Three units away, the square of side 2 fills more than half of the column, some 580 of
        // 1000 pixels. The bound of 100 therefore tells a filled face from none with much to
        // spare.
        LookFrom({0, 3, 0}, {90, 0, 0});
        EXPECT_EQ(GreenInMiddle() > 100, c.above);
        LookFrom({0, -3, 0}, {-90, 0, 0});
        EXPECT_EQ(GreenInMiddle() > 100, c.below);
    }
}

TEST_F(Drawing, FacesFillTheirOutlineWhicheverWayItRuns)
{
    using Corners = std::vector<Vector3d>;
    // The middle column runs along x = 0, where the square spans z from -1 to 1. The arrowhead is
    // notched up to z = 0 and keeps 1 of these 2 units, hence 0.5; the gate is notched up to 0.5
    // and keeps 0.5 of 2, hence 0.25. A fill that ignored the notches would give 1 for both.
    const struct {
        const char* what;
        Corners corners;
        double in_the_middle; // of the column through it, against that of the square
    } cases[] = {
        {"a square", {{-1, 0, -1}, {-1, 0, 1}, {1, 0, 1}, {1, 0, -1}}, 1},
        {"a triangle", {{-1, 0, -1}, {0, 0, 1}, {1, 0, -1}}, 1},
        {"an arrowhead", {{-1, 0, -1}, {0, 0, 1}, {1, 0, -1}, {0, 0, 0}}, 0.5},
        {"a gate", {{-1, 0, -1}, {-1, 0, 1}, {1, 0, 1}, {1, 0, -1}, {0, 0, 0.5}}, 0.25},
    };
    LookFrom({0, 3, 0}, {90, 0, 0});
    // Filled in by the first round, so the square has to stay the first case: all others are
    // measured against it.
    double square = 0;
    for (const auto& one : cases)
        for (const bool other_way : {false, true}) {
            Corners corners = one.corners;
            if (other_way)
                std::reverse(corners.begin(), corners.end());
            // The plane's normal stays up even when the corners are reversed. The outline then
            // runs against the normal, and the face must still be filled alike and seen from
            // above.
            const FaceDefinition face(1, FaceDefinition::Loop(corners), {}, {Vector3d(0, 1, 0), 0},
                                      nullptr, nullptr);
            Draw([&] { OverlayDrawing::OverlayFace(face, Green(), {.sides = true}); });
            const double green = GreenInMiddle();
            if (square == 0)
                square = green;
            // With more than 100 pixels in the square, one pixel more or less changes the ratio by
            // under 0.01, which the tolerance of 0.02 can bear.
            EXPECT_GT(square, 100);
            EXPECT_NEAR(green / square, one.in_the_middle, 0.02) << one.what << other_way;
        }
}

TEST_F(Drawing, AThicknessIsOneOfTheWorld)
{
    struct Case {
        float thickness;
        int pixels;
    };
    // At half a metre a pixel covers about 0.58 mm, so 5 pixels are some 2.9 mm and 10 some 5.8
    // mm, whatever the scale of the model.
    LookFrom({0, 0, -0.5f}, {});
    for (float scale : {1.0f, 0.1f}) {
        model->transform->SetLocalScale(Vector3(scale));
        // The shared looks don't watch the model's transform here; they are told of the new scale,
        // in the same step as the model gets it.
        assets->ChangedTopLevelScale(scale);
        // Dividing by the scale keeps the ends in place in the world: at 0.1 they are at -2 and 2
        // in the model, which is again -0.2 and 0.2 outside. Only a wrong thickness can then
        // change the count.
        const Vector3d ends[] = {{-0.2 / scale, 0, 0}, {0.2 / scale, 0, 0}};
        for (const Case& c :
             {Case{OverlayDrawing::THICK_LINE, 5}, {OverlayDrawing::EXTRATHICK_LINE, 10}}) {
            const LineLook look{.thickness = c.thickness, .closed = false};
            Draw([&] { OverlayDrawing::OverlayEdge(ends[0], ends[1], Green(), look); });
            EXPECT_NEAR(GreenInMiddle("thick"), c.pixels, 1) << scale;
            Draw([&] { OverlayDrawing::OverlayLoop(ends, Green(), look); });
            EXPECT_NEAR(GreenInMiddle("thick loop"), c.pixels, 1) << scale;
        }
    }
}

TEST_F(Drawing, AFaceIsCutAgainOnlyWhenItsShapeHasChanged)
{
    using Corners = std::vector<Vector3d>;
    const Corners arrowhead{{-1, 0, -1}, {0, 0, 1}, {1, 0, -1}, {0, 0, 0}};
    FaceDefinition face(1, FaceDefinition::Loop(arrowhead), {}, {Vector3d(0, 1, 0), 0}, nullptr,
                        nullptr);
    // Draws the face in a new pass and takes the largest z among all vertices on show. The
    // arrowhead's tip is the corner farthest along z, so this tells which outline the mesh was cut
    // from.
    auto front_corner = [&] { // of what is drawn
        Draw([&] { OverlayDrawing::OverlayFace(face, Green()); });
        float z = 0;
        for (auto& overlay : OverlayDrawing::GetOverlays()->EnumActiveOverlays())
            for (const Vector3& corner : overlay->object->Get<MeshHolder>()->mesh->vertices)
                z = std::max(z, corner.z);
        return z;
    };
    EXPECT_EQ(front_corner(), 1);
    Corners longer = arrowhead;
    longer[1].z = 2;
    // New corners alone don't reach the mesh: the old tip at 1 stays until `shape` gets a new
    // token. Whoever changes `loop` must therefore renew `shape` too, or the old face goes on
    // being shown.
    face.loop = FaceDefinition::Loop(longer);
    EXPECT_EQ(front_corner(), 1) << "nobody has said so";
    face.shape = IdentityToken::New();
    EXPECT_EQ(front_corner(), 2);
}

TEST_F(Drawing, ManyPiecesCostTwoOverlays)
{
    constexpr int EDGES = 96;
    std::vector<Vector3d> circle;
    for (int i = 0; i < EDGES; ++i) {
        // Steps of 3.75 degrees, from +x towards +z. The last corner stops one step short of the
        // first, as the loop closes itself.
        const double angle = i * 2 * std::numbers::pi / EDGES;
        circle.emplace_back(std::cos(angle), 0, std::sin(angle));
    }
    const AffineSpace::Plane up({0, 1, 0}, 0);
    const std::vector<Vector3d> hole{
        {-0.1, 0, -0.1}, {-0.1, 0, 0.1}, {0.1, 0, 0.1}, {0.1, 0, -0.1}};
    const FaceDefinition face(0, FaceDefinition::Loop(circle), {FaceDefinition::Loop(hole)}, up,
                              nullptr, nullptr);
    const Vector3d shift(0, -1, 0);
    Draw([&] {
        // Pieces are only gathered by Add; Draw() must come last and within the pass, as it makes
        // the overlays.
        OverlayDrawing::ManyPolygons pieces(Green());
        pieces.Add(face);
        // One upright square for each edge of the circle, reaching one unit down. With the face
        // itself that makes 97 pieces, yet two overlays must do for them.
        for (const SymEdge& edge : face.loop.EnumEdges()) {
            const Vector3d side[] = {edge.v1, edge.v2, edge.v2 + shift, edge.v1 + shift};
            pieces.Add(side);
        }
        pieces.Draw();
    });
    EXPECT_EQ(OverlayDrawing::GetOverlays()->EnumActiveOverlays().size(), 2u);
    // Moved aside to x = 0.5, since the hole covers x from -0.1 to 0.1 and would take a part out
    // of the middle column.
    LookFrom({0.5f, 3, 0}, {90, 0, 0});
    EXPECT_GT(GreenInMiddle("pieces"), 100);
    // Level with the middle of the sides, which reach from y = 0 down to -1.
    LookFrom({0, -0.5f, -3}, {});
    EXPECT_GT(GreenInMiddle("sides"), 100);
}

TEST_F(Drawing, ATintBehindALabelCoversNoneOfItsWords)
{
    const Vector3d left(-0.1, 0, 0), right(0.1, 0, 0);
    // It passes right behind the label; but its middle lies nearer to the eyes.
    const Vector3d slope[] = {
        {-0.5, 0.2, 0.2}, {0.5, 0.2, 0.2}, {0.5, -1.2, -0.92}, {-0.5, -1.2, -0.92}};
    const auto plane = AffineSpace::Plane::FromPointAndNormal(
        slope[0], Vector3d::Cross(slope[1] - slope[0], slope[2] - slope[0]).normalized());
    LookFrom({0, 0, -1}, {});
    auto clear_words = [&](bool with_tint) { // as many pixels
        Draw([&] {
            const auto label = OverlayDrawing::OverlayTextHint(left, right, "MMMM");
            label->ChangeColor(Color{1, 0, 0, 1});
            // Left on, this text would be painted over the tint and hide that the words beneath
            // were covered.
            label->ui_seethrough_text->object->SetActive(false); // it comes after all tints
            if (with_tint)
                OverlayDrawing::OverlayPolygon(
                    slope, plane, SelectionAssets::GetTintMaterial(SelectionAssets::ADD_COLOR));
        });
        Frame();
        const Image image = ReadTexture(target, Format::RGBA32);
        KeepPicture(image, with_tint ? "label on tint" : "label");
        int clear = 0;
        // Counts pixels of pure red. Where the green tint lies over a letter, its red falls or its
        // green rises, and the pixel drops out.
        for (size_t i = 0; i < image.pixels.size(); i += 4)
            clear += image.pixels[i] > 200 && image.pixels[i + 1] < 60;
        return clear;
    };
    const int alone = clear_words(false);
    // Shows that the label is seen at all; with no words, the comparison below would say nothing
    // about the tint.
    EXPECT_GT(alone, 50);
    EXPECT_GT(clear_words(true), 0.8 * alone);
}

TEST_F(Drawing, TheBubbleOfAQuickHandReachesBackToWhereItWas)
{
    // The tracker remembers earlier positions, so the cases below are one movement and their order
    // matters.
    O_SnapDistance::DynamicBubbleTracker tracker;
    const double radius = assets->DistanceVertexMin();
    struct Case {
        double x, centre, radius;
    };
    const double fast = 0.45;
    // The quick step gives a sphere from 0 to the hand's far side. Were the radius 0.05, centre
    // and size would both be (0.45 + 0.05) / 2 = 0.25, which spans 0 to 0.5. The slow step of 0.02
    // leaves the bubble at its least size around the hand.
    for (const Case& c : {Case{0, 0, radius}, Case{0.02, 0.02, radius},
                          Case{fast, (fast - radius) / 2 + radius, (fast + radius) / 2}}) {
        const auto [centre, size] = tracker.Drag({c.x, 0, 0});
        EXPECT_NEAR(centre.x, c.centre, 1e-9) << c.x;
        EXPECT_NEAR(size, c.radius, 1e-9) << c.x;
        Frame();
    }
    // A frame lasts 0.01 s, so this is 0.6 s of rest; after it the same place gives the least
    // radius again.
    for (int i = 0; i < 60; ++i) // more than half a second
        Frame();
    EXPECT_NEAR(tracker.Drag({fast, 0, 0}).second, radius, 1e-9);
}

TEST_F(Drawing, SelectedEdgesAreSomePixelsWideFromAnywhere)
{
    Draw([&] {
        auto edges = OverlayDrawing::OverlayInstanced(
            assets->instancedThickEdgesPrefab,
            SelectionAssets::GetSelectedEdgeMaterial(SelectionAssets::ADD_COLOR));
        // Long enough to cross the middle column even from 10 units away, where the picture is
        // about 11.5 wide.
        edges->Add(Vector3(-10, 0, 0), Vector3(10, 0, 0));
    });
    // The edge is drawn in a single pass and only the camera moves, so the width has to be worked
    // out for each view and not when the edge is added.
    for (float distance : {0.1f, 1.0f, 10.0f}) {
        LookFrom({0, 0, -distance}, {});
        EXPECT_NEAR(GreenInMiddle("selected edge"), 4, 1) << distance;
    }
}

// Lines of the overlays' meshes, as pairs of points.
std::vector<std::pair<Vector3, Vector3>> Lines()
{
    std::vector<std::pair<Vector3, Vector3>> lines;
    for (auto& overlay : OverlayDrawing::GetOverlays()->EnumActiveOverlays()) {
        // Takes the first two vertices of each mesh, so it serves only while all active overlays
        // are lines; at() throws for a mesh with fewer.
        const auto& points = overlay->object->Get<MeshHolder>()->mesh->vertices;
        lines.emplace_back(points.at(0), points.at(1));
    }
    return lines;
}

TEST_F(Drawing, AGuideInAPlaneShowsWhichOne)
{
    const Vector3d start(0, 0, 0), end(0.5, 0, 1);
    // With `straight` above 0, a guide along x is drawn first, and the slanting one then starts
    // from the same point.
    auto draw = [&](double straight) {
        Draw([&] {
            if (straight > 0)
                OverlayDrawing::OverlayEdgeForAlignment(start, Vector3d(straight, 0, 0), 0);
            OverlayDrawing::OverlayEdgeForAlignment(start, end, 0);
        });
        return Lines();
    };
    auto near = [](Vector3 a, Vector3 b) { return glm::distance(a, b) < 1e-4f; };
    // Either direction counts, as the order of a line's two ends is of no interest here.
    auto runs = [&](const auto& lines, Vector3 from, Vector3 to) {
        return std::any_of(lines.begin(), lines.end(), [&](auto& line) {
            return (near(line.first, from) && near(line.second, to)) ||
                   (near(line.first, to) && near(line.second, from));
        });
    };
    // The plane is shown by a small square at the start, with this side. Its four lines and the
    // guide make five. The guide starts where it leaves the square: on the way to (0.5, 0, 1) it
    // reaches z = 0.022 at x = 0.011.
    const float side = 0.022f;
    const auto alone = draw(0);
    EXPECT_EQ(alone.size(), 5u);
    EXPECT_TRUE(runs(alone, {0.011f, 0, side}, {0.5f, 0, 1}));
    EXPECT_TRUE(runs(alone, {0, 0, 0}, {side, 0, 0}));
    EXPECT_TRUE(runs(alone, {0, 0, 0}, {0, 0, side}));
    EXPECT_TRUE(runs(alone, {side, 0, 0}, {side, 0, side}));
    EXPECT_TRUE(runs(alone, {0, 0, side}, {side, 0, side}));
    const auto beside_short = draw(0.01);
    EXPECT_EQ(beside_short.size(), 6u);
    // The first guide already covers the square's side up to 0.01, so only the rest of it is
    // drawn: one line more, six in all.
    EXPECT_TRUE(runs(beside_short, {0.01f, 0, 0}, {side, 0, 0}));
    const auto beside_long = draw(1);
    EXPECT_EQ(beside_long.size(), 5u);
    // A first guide of length 1 covers that side entirely. The side is left out, and the count is
    // 1 + 4 = 5.
    EXPECT_FALSE(runs(beside_long, {0, 0, 0}, {side, 0, 0}));
}

} // namespace
