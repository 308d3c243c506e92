/*
 * Draws small models and judges the picture by its pixels. An EntityStream describes the geometry,
 * Update hands it over with its materials, LookFrom places the camera, Draw fills image and At
 * reads a pixel of it. Requests to thread need a Settle or an Update before the drawing, direct
 * changes to the renderer's meshes a flush. Looking down from 2 m, the unit square covers about
 * columns 145 to 367 of 512, which is where many of the pixel positions come from.
 */
#include <numbers>

#include "geometry/AbstractGeometry.h"
#include "render/EdgeColors.h"
#include "render/ProfileBuilder.h"
#include "render/RenderedModel.h"

using namespace engine;

namespace {

class ModelPicture : public RenderedModel {
protected:
    void LookDown() { LookFrom({0.5f, 2, 0.5f}, {90, 0, 0}); }
    // Ids go up by five from side to side, so the last of the six begins at first_id + 25. In each
    // side's list the cross product of the first two steps points against the normal, for instance
    // (1, 0, 0) x (0, 0, 1) = (0, -1, 0) for the top; a changed side must keep that winding.
    void AddBox(EntityStream& stream, Vector3d at, Vector3d size, int first_id, int material = -1)
    {
        auto corner = [&](int x, int y, int z) {
            return Vector3d(at.x + x * size.x, at.y + y * size.y, at.z + z * size.z);
        };
        const struct {
            Vector3d normal;
            std::array<std::array<int, 3>, 4> corners;
        } SIDES[] = {{{0, 1, 0}, {{{0, 1, 0}, {1, 1, 0}, {1, 1, 1}, {0, 1, 1}}}},
                     {{0, -1, 0}, {{{0, 0, 0}, {0, 0, 1}, {1, 0, 1}, {1, 0, 0}}}},
                     {{-1, 0, 0}, {{{0, 0, 0}, {0, 1, 0}, {0, 1, 1}, {0, 0, 1}}}},
                     {{1, 0, 0}, {{{1, 0, 0}, {1, 0, 1}, {1, 1, 1}, {1, 1, 0}}}},
                     {{0, 0, -1}, {{{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}}},
                     {{0, 0, 1}, {{{0, 0, 1}, {0, 1, 1}, {1, 1, 1}, {1, 0, 1}}}}};
        for (const auto& side : SIDES) {
            std::vector<Vector3d> corners;
            for (auto c : side.corners)
                corners.push_back(corner(c[0], c[1], c[2]));
            stream.Polygon(corners, side.normal, first_id, material);
            first_id += 5;
        }
    }
};

TEST_F(ModelPicture, ShowsTheSquareWithADarkOutline)
{
    Update({{0, EntityStream().Square()}});
    for (bool high_quality : {false, true})
        for (unsigned opts : {EdgeStyle::DrawEdgesOnFaces, EdgeStyle::DrawHQEdges}) {
            SCOPED_TRACE(testing::Message()
                         << "high quality " << high_quality << ", edges " << opts);
            renderer->SetHighQuality(high_quality);
            renderer->SetActiveEdgeStyle({.opts = opts});
            LookDown();
            std::string name = "square-" + std::to_string(high_quality) + std::to_string(opts);
            Draw(name);
            Pixel light = At(256, 200);
            EXPECT_GT(light.Sum(), 450);
            EXPECT_NEAR(light.b, light.r, 4);
            // Both diagonals, because the square is split into triangles along one of them and a
            // seam would show there.
            for (int i = 150; i <= 362; ++i)
                for (int y : {i, 511 - i})
                    EXPECT_NEAR(At(i, y).Sum(), light.Sum(), 12) << i << " " << y;
            // The line may fall on any of three pixels, so the darkest counts. 765 is 3 * 255, as
            // bright as a pixel can be.
            auto darkest = [&](int from, bool across) {
                int sum = 765;
                for (int i = from; i < from + 3; ++i)
                    sum = std::min(sum, (across ? At(i, 256) : At(256, i)).Sum());
                return sum;
            };
            // At 2 m one metre is 256 / tan 30 / 2 = 221.7 pixels, so the borders lie 110.9 pixels
            // from the middle, at about 145 and 367.
            for (bool across : {false, true})
                for (int from : {144, 365})
                    EXPECT_LT(darkest(from, across), light.Sum() / 2);
            EXPECT_NEAR(At(143, 256).b, 102, 2);
            EXPECT_NEAR(At(369, 256).b, 102, 2);

            LookFrom({0.5f, -2, 0.5f}, {-90, 0, 0});
            Draw(name + "-below");
            Pixel below = At(256, 200);
            EXPECT_GE(float(below.b) / below.r, 1.1f * light.b / light.r);
        }
}

TEST_F(ModelPicture, ADiscSeenAtASlantHasItsWholeOutline)
{
    constexpr int CORNERS = 24;
    std::vector<Vector3d> corners;
    for (int i = 0; i < CORNERS; ++i) {
        const double turn = 2 * std::numbers::pi * i / CORNERS;
        corners.push_back({0.5 + 0.5 * std::cos(turn), 0, 0.5 + 0.5 * std::sin(turn)});
    }
    Update({{0, EntityStream().Polygon(corners, {0, 1, 0})}});
    renderer->SetActiveEdgeStyle({.opts = EdgeStyle::DrawEdgesOnFaces});
    LookFrom({0.5f, 0.15f, -0.8f}, {7, 0, 0});
    Draw("disc");
    const Pixel background = At(0, 0), light = At(256, 256);
    ASSERT_GT(light.Sum(), 450);
    for (int x = 140; x <= 372; ++x)
        for (int step : {1, -1}) {
            // Comes from either end of the column to the first pixel that is not background.
            // Nothing stops the search in an empty column, so all columns from 140 to 372 must
            // cross the disc.
            int y = step > 0 ? 0 : SIZE - 1;
            while (At(x, y) == background)
                y += step;
            int darkest = light.Sum();
            for (int i = 0; i < 4; ++i)
                darkest = std::min(darkest, At(x, y + i * step).Sum());
            EXPECT_LT(darkest, light.Sum() / 2) << x << " " << y;
        }
}

// As where a post meets the foot of a gable: the triangle beside that edge must not be flat.
TEST_F(ModelPicture, AnEdgeShowsAlsoWhereAnotherOneMeetsIt)
{
    renderer->SetActiveEdgeStyle({.opts = EdgeStyle::DrawEdgesOnFaces});
    LookDown();
    for (double turn : {0.0, 0.3, 1.1, 2.0}) {
        auto at = [turn](double x, double z) {
            return Vector3d{0.5 + x * std::cos(turn) - z * std::sin(turn), 0,
                            0.5 + x * std::sin(turn) + z * std::cos(turn)};
        };
        // The corner called meeting lies on the straight line from left to right, so a triangle of
        // these three would have no area, and the edge beside it no face to be drawn on.
        const auto left = at(-0.4, 0), meeting = at(-0.1, 0), right = at(0.4, 0), top = at(0, 0.5);
        // The same shape begun at another corner, then one with five corners, so that the split
        // into triangles may differ.
        for (auto& corners :
             {std::vector{left, meeting, right, top}, std::vector{meeting, right, top, left},
              std::vector{left, meeting, right, at(0.4, 0.5), at(-0.4, 0.5)}}) {
            Update({{0, EntityStream().Polygon(corners, {0, 1, 0})}});
            Draw("meeting");
            // One place on each part of the edge: -0.25 is between left and meeting, 0.15 between
            // meeting and right.
            for (double x : {-0.25, 0.15}) {
                int darkest = 765; // across the edge
                // Steps of 0.002 m are less than half a pixel at 218 pixels a metre, so none
                // across the edge is skipped.
                for (double z = -0.005; z < 0.01; z += 0.002) {
                    const Vector3d p = at(x, z);
                    darkest =
                        std::min(darkest, At(147 + int(p.x * 218), 147 + int(p.z * 218)).Sum());
                }
                EXPECT_LT(darkest, 200) << turn << " " << corners.size() << " " << x;
            }
        }
    }
}

TEST_F(ModelPicture, HidingShowsNothingAndUnhidingTheSamePictureAgain)
{
    LookDown();
    Draw();
    std::vector<uint8_t> empty = image.pixels;
    for (unsigned opts : {EdgeStyle::DrawEdgesOnFaces, EdgeStyle::DrawHQEdges}) {
        renderer->SetActiveEdgeStyle({.opts = opts});
        Update({{0, EntityStream().Square()}});
        Draw();
        std::vector<uint8_t> shown = image.pixels;
        EXPECT_NE(shown, empty);
        // The second time hides what is hidden already; after that a single RUnhideAll must be
        // enough to bring it back.
        for (int times = 1; times <= 2; ++times) {
            thread->RHideTemporarily(Leaves());
            Settle();
            Draw();
            EXPECT_EQ(image.pixels, empty) << times;
        }
        thread->RUnhideAll();
        Settle();
        Draw();
        EXPECT_EQ(image.pixels, shown);
    }
}

TEST_F(ModelPicture, BoundsForgetWhatWasFarAway)
{
    Update({{0, EntityStream().Square().Edge(9, {100, 0, 0}, {101, 0, 0})}});
    Draw();
    EXPECT_EQ(renderer->TryGetLocalBounds()->Max(), Vector3(101, 0, 1));
    // Key 0 again replaces what was there, so the far edge is gone and the bounds must shrink, not
    // only grow.
    Update({{0, EntityStream().Square()}});
    Draw();
    ASSERT_TRUE(renderer->TryGetLocalBounds());
    EXPECT_EQ(renderer->TryGetLocalBounds()->Min(), Vector3(0));
    EXPECT_EQ(renderer->TryGetLocalBounds()->Max(), Vector3(1, 0, 1));
}

TEST_F(ModelPicture, ListsEachEdgeOnceAndPicksOutlinesForEachCamera)
{
    renderer->SetActiveEdgeStyle({.opts = EdgeStyle::DrawHQEdges | EdgeStyle::ComputeProfileEdges |
                                          EdgeStyle::DrawThickProfiles});
    thread->RShowOutlines(true);
    EntityStream box;
    AddBox(box, {0, 0, 0}, {1, 1, 1}, 1);
    Update({{0, box}});
    LookFrom({3, 2, 4}, {10, 215, 0});
    Draw("box-hq");
    auto& state = renderer->Inside();
    uint32_t arguments[5];
    state.drawn.at(1)->hqedges_args_indices->Read(arguments, 0, 5);
    EXPECT_EQ(std::vector(arguments, arguments + 5), (std::vector<uint32_t>{24, 1, 16, 0, 0}));

    ASSERT_TRUE(state.edges_profile);
    // Each of the six sides has four edges, 24 together, but neighbours share them and 12 remain.
    // Whether one is an outline depends on the eye, so none counts as static.
    EXPECT_EQ(state.edges_profile->DynamicEdges(), 12);
    EXPECT_EQ(state.edges_profile->StaticEdges(), 0);
    // From beyond a corner three sides are seen, and 6 edges divide them from the rest; from
    // straight ahead it is one side and 4 edges. 48 and 32 are both 8 for each such edge. From
    // inside no side differs from its neighbours, so nothing is outlined.
    for (auto [eye, expected] : {std::pair(Vector3(3, 2, 4), 48u),
                                 {Vector3(0.5f, 0.5f, -3), 32u},
                                 {Vector3(0.5f, 0.5f, 0.5f), 0u}}) {
        camera->transform->SetPosition(eye);
        camera->Render();
        state.edges_profile->Arguments()->Read(arguments, 0, 1);
        EXPECT_EQ(arguments[0], expected) << eye.x;
    }
}

TEST_F(ModelPicture, OutlinesFollowTheShapeAsItTurns)
{
    EntityStream box;
    AddBox(box, {-0.5, -0.5, -0.5}, {1, 1, 1}, 1);
    Update({{0, box}});
    thread->RShowOutlines(true); // they come also when the model is there already
    Settle();
    LookFrom({0, 0, -2.5f}, {0, 0, 0});
    // Looks at the 5 x 5 pixels around a place without checking the picture's borders, so x and y
    // must lie between 2 and SIZE - 3. The loops that call it keep to that.
    auto near = [](const std::vector<bool>& pixels, int x, int y) {
        for (int dy = -2; dy <= 2; ++dy)
            for (int dx = -2; dx <= 2; ++dx)
                if (pixels[(y + dy) * SIZE + x + dx])
                    return true;
        return false;
    };
    for (int step = 0; step < 72; ++step) {
        // The second time the box is turned by an animation.
        const Quaternion turn = Euler({step * 7.0f, step * 10.0f, 0});
        if (step == 36) {
            thread->RSetAnimation(geometry->topggeom, 0, 5);
            Settle();
        }
        // From step 36 on the transform keeps the turn of step 35 and the matrix adds its own, so
        // both act together.
        if (step < 36)
            renderer->transform->SetLocalRotation(turn);
        else
            renderer->SetAnimationMatrix(5, glm::mat4_cast(turn));
        // Two pictures of the same pose: the first, without edges, tells where the shape is, the
        // second where its outlines are.
        renderer->SetActiveEdgeStyle({});
        Draw();
        std::vector<bool> filled(SIZE * SIZE), border(SIZE * SIZE), lines(SIZE * SIZE);
        for (int i = 0; i < SIZE * SIZE; ++i)
            filled[i] = image.pixels[i * 4] > 90; // red: the background has 51
        renderer->SetActiveEdgeStyle(
            {.opts = EdgeStyle::ComputeProfileEdges | EdgeStyle::DrawThickProfiles});
        Draw(step == 4 ? "outline" : "");
        for (int y = 1; y < SIZE - 1; ++y)
            for (int x = 1; x < SIZE - 1; ++x) {
                int i = y * SIZE + x;
                // A filled pixel with at least one unfilled neighbour among the four beside it.
                // The loops leave out the outermost ring so that i - SIZE and i + SIZE stay
                // inside.
                border[i] = filled[i] && !(filled[i - 1] && filled[i + 1] && filled[i - SIZE] &&
                                           filled[i + SIZE]);
                lines[i] = image.pixels[i * 4] < 25;
            }
        int stray = 0, missing = 0;
        for (int y = 2; y < SIZE - 2; ++y)
            for (int x = 2; x < SIZE - 2; ++x) {
                // Checked both ways: a line far from the border is stray, a border without a line
                // near it is missing. Two pixels of distance are allowed.
                stray += lines[y * SIZE + x] && !near(border, x, y);
                missing += border[y * SIZE + x] && !near(lines, x, y);
            }
        EXPECT_EQ(stray, 0) << step;
        EXPECT_EQ(missing, 0) << step;
    }
}

TEST_F(ModelPicture, AMeshThatCantBeUploadedWaitsForTheNextTime)
{
    // Fails at its first flush and behaves like its base class from then on, as exchange sets the
    // flag but returns its old value.
    struct ThrowsOnce : AddRemoveFaces {
        bool thrown = false;
        void MainThreadFlush(IMeshBuffers& buffers, bool& nonempty, BBox& bounds) override
        {
            if (!std::exchange(thrown, true))
                throw std::runtime_error("no memory");
            AddRemoveFaces::MainThreadFlush(buffers, nonempty, bounds);
        }
    };
    int errors = 0;
    auto listener =
        Log::Listen([&](const LogLine& line) { errors += line.level == LogLevel::Error; });
    // Put there before Update, so that the opaque square goes into this mesh, while the glass,
    // being see-through, needs another one.
    renderer->Meshes()->th_bigmeshes.push_back(
        std::make_shared<MeshInfo>(std::make_unique<ThrowsOnce>(), TransparentSides::OpaqueOpaque));
    auto glass = Material({1, 0, 0, 0.5f});
    Update({{0, EntityStream().Square().Polygon({{2, 0, 0}, {3, 0, 0}, {3, 0, 1}, {2, 0, 1}},
                                                {0, 1, 0}, 11, 0)}},
           {glass});
    Draw();
    EXPECT_EQ(errors, 1);
    // The failure is logged and the mesh doesn't count as waiting, so it stays out until Flush is
    // called. Only the glass has arrived, which is why the bounds begin at x = 2.
    EXPECT_FALSE(renderer->WaitingToFlush());
    EXPECT_EQ(renderer->TryGetLocalBounds()->Min(), Vector3(2, 0, 0));
    renderer->Flush();
    Draw();
    EXPECT_EQ(errors, 1);
    EXPECT_EQ(renderer->TryGetLocalBounds()->Min(), Vector3(0, 0, 0));
    Log::Unlisten(listener);
}

// Groups are lifted towards the eye, each by another step, so that those in one plane don't
// flicker.
TEST_F(ModelPicture, WhatLiesBehindStaysBehindFarAway)
{
    EntityStream wall;
    wall.Polygon({{0, 0.2, 0}, {8, 0.2, 0}, {8, 0.2, 1}, {0, 0.2, 1}}, {0, 1, 0}, 1, 0);
    // Eight placements of entry 3 side by side, 0.2 m below the wall. They are green and must stay
    // hidden.
    for (int i = 0; i < 8; i++)
        wall.Group(100 + i, 3, {double(i), 0, 0});
    Update({{0, wall}, {3, EntityStream().Square(1, 1, 1)}},
           {Material({1, 0, 0, 1}), Material({0, 1, 0, 1})});
    for (float distance : {2.0f, 250.0f}) {
        // Narrows the view as the eye goes away, so that 9 m fill the picture both times: about
        // 132 degrees at 2 m and 2 degrees at 250 m. The places compared stay the same while the
        // depths do not.
        camera->field_of_view = glm::degrees(2 * std::atan(4.5f / distance));
        LookFrom({4, distance, 0.5f}, {90, 0, 0});
        Draw("behind");
        for (int x = 50; x < 460; x += 10)
            EXPECT_GT(At(x, 256).r, 2 * At(x, 256).g) << x << " from " << distance;
    }
}

// Tools draw tints in the model's own faces, and lines that no wall may let through.
TEST_F(ModelPicture, TintsShowOnFacesAndLinesNotThroughThem)
{
    Update({{0, EntityStream().Group(1, 3)}, {3, EntityStream().Square(1, 1, 0)}},
           {Material({1, 1, 1, 1})});
    Owned<Mesh> square(Mesh::Create());
    square->vertices = {{0, 0, 0}, {1, 0, 0}, {1, 0, 1}, {0, 0, 1}};
    // The second half repeats both triangles the other way round, so the square shows from either
    // side.
    square->sub_meshes = {{Topology::Triangles, {0, 1, 2, 0, 2, 3, 0, 2, 1, 0, 3, 2}}};
    square->ComputeBounds();
    square->Changed();
    auto add = [&](const char* shader, Color color, float height) {
        Owned<engine::Material> material(engine::Material::Create(Resource<Shader>(shader)));
        material->Set("_Color", color);
        auto object = SceneObject::Create(shader, root->transform);
        object->transform->SetPosition({0, height, 0});
        object->Add<MeshHolder>()->mesh = square.Get();
        object->Add<MeshRenderer>()->materials = {material.Get()};
        return material;
    };
    const auto tint = add("UnlitTransparent", {0, 1, 0, 0.5f}, 0);
    const auto line = add("OverlayLine", {1, 0, 0, 1}, -0.1f);
    for (float distance : {2.0f, 20.0f}) {
        camera->field_of_view = glm::degrees(2 * std::atan(0.6f / distance));
        LookFrom({0.5f, distance, 0.5f}, {90, 0, 0});
        Draw("tint");
        for (int i = 60; i < 450; i += 15) {
            // Green above red means that the tint shows and the red line does not. The blue can
            // only come from the white face under the half clear tint.
            EXPECT_GT(At(i, 256).g, At(i, 256).r + 20) << i << " from " << distance;
            EXPECT_GT(At(i, 256).b, 60) << i << " from " << distance;
        }
    }
}

// One 0.2 m behind the other.
static EntityStream TwoSquares(int near, int far)
{
    return EntityStream()
        .Polygon({{0, 0.2, 0}, {1, 0.2, 0}, {1, 0.2, 1}, {0, 0.2, 1}}, {0, 1, 0}, 1, near)
        .Square(1, 11, far);
}

TEST_F(ModelPicture, PseudoOpaqueFacesHideEachOther)
{
    auto red = Material({1, 0, 0, 1}, HSMaterial::PseudoOpacity);
    auto green = Material({0, 1, 0, 1}, HSMaterial::PseudoOpacity);
    auto plain_red = Material({1, 0, 0, 1}), plain_green = Material({0, 1, 0, 1});
    LookDown();
    Draw();
    Pixel background = At(256, 256);
    Update({{0, TwoSquares(0, 1)}}, {plain_red, plain_green});
    Draw();
    std::vector<uint8_t> opaque = image.pixels;
    Pixel solid = At(256, 256);

    Update({{0, TwoSquares(0, 1)}}, {red, green});
    Draw();
    EXPECT_EQ(image.pixels, opaque);
    renderer->SetPseudoOpaqueAlpha(0.5f);
    Draw("pseudo-opaque");
    // Half the light of the nearer one, half of the background's, nothing of the other.
    auto mixed = [](int a, int b) {
        // Mixes them as light, not as stored numbers: 255 and 51 come to about 190, not to their
        // mean of 153.
        return 255 * ToGamma((ToLinear(a / 255.0f) + ToLinear(b / 255.0f)) / 2);
    };
    EXPECT_NEAR(At(256, 256).r, mixed(solid.r, background.r), 2);
    EXPECT_NEAR(At(256, 256).g, mixed(solid.g, background.g), 2);
    EXPECT_NEAR(At(256, 256).b, mixed(solid.b, background.b), 2);
    renderer->SetPseudoOpaqueAlpha(0);
    Draw();
    EXPECT_EQ(At(256, 256), background);
}

TEST_F(ModelPicture, GlassTintsWhatIsCutOutBehindIt)
{
    Owned<Texture> green(Texture::Create({1, 1, Format::RGBA32, {0, 255, 0, 255}}, false));
    // White under a green texture gives the same green as the plain material, so the two pictures
    // can be compared exactly.
    auto glass = Material({0, 0, 1, 0.5f}), plain = Material({0, 1, 0, 1}),
         cut_out =
             Material({1, 1, 1, 1}, 0, std::make_shared<HSTexture>(green.Get(), Vector2(1), true));
    LookDown();
    // The numbers pick materials: 0 is the glass, 1 the green one. In the second pair the green
    // lies above the glass.
    for (auto [near, far] : {std::pair(0, 1), std::pair(1, 0)}) {
        Update({{0, TwoSquares(near, far)}}, {glass, plain});
        Draw();
        const Pixel solid = At(256, 256);
        Update({{0, TwoSquares(near, far)}}, {glass, cut_out});
        Draw();
        EXPECT_EQ(At(256, 256), solid) << near;
    }
}

TEST_F(ModelPicture, GlassTintsTheEdgesOfGlassBehindItInWhateverOrderTheyCame)
{
    // A rim makes the pane smaller on all sides: 0.25 leaves a middle square half a metre wide.
    auto pane = [](EntityStream& stream, double height, double rim, int id) {
        const double end = 1 - rim;
        stream.Polygon(
            {{rim, height, rim}, {end, height, rim}, {end, height, end}, {rim, height, end}},
            {0, 1, 0}, id, 0);
    };
    renderer->SetActiveEdgeStyle({.opts = EdgeStyle::DrawEdgesOnFaces});
    LookDown();
    for (bool near_first : {true, false}) {
        EntityStream panes;
        // In both rounds the small pane lies at height 0, below the large one at 0.2; near_first
        // changes only the order in which they are added.
        pane(panes, near_first ? 0.2 : 0, near_first ? 0 : 0.25, 1);
        pane(panes, near_first ? 0 : 0.2, near_first ? 0.25 : 0, 11);
        Update({{0, panes}}, {Material({0, 0, 1, 0.5f})});
        Draw(near_first ? "glass-near-first" : "glass-far-first");
        Pixel darkest = At(256, 256);
        // The small pane's left edge falls at 256 - 0.25 * 221.7, about column 201, while the
        // large one's lies near 133, outside of the search.
        for (int x = 180; x < 256; ++x)
            if (At(x, 256).r < darkest.r)
                darkest = At(x, 256);
        // The edge is dark by itself; blue in it shows that the glass above was drawn over it, not
        // before it.
        EXPECT_LT(darkest.r, 10);
        EXPECT_GT(darkest.b, 100);
    }
}

// What each side of a face looks like, by the materials of both.
TEST_F(ModelPicture, EachSideShowsItsOwnMaterial)
{
    GlobalProperties().Set("MAmbientLightingFactors", Vector4(1, 0, 0, 0)); // colours as they are
    // Two texels one above the other, the clear one first and the green one second. As v runs
    // towards -X, green comes to the left half, which is what cutout expects below.
    Owned<Texture> half_clear(
        Texture::Create({1, 2, Format::RGBA32, {0, 0, 0, 0, 0, 255, 0, 255}}, false));
    half_clear->filter = Filter::Point;
    auto cutout_texture = std::make_shared<HSTexture>(half_clear.Get(), Vector2(1), true);

    struct Side {
        const char* name;
        std::shared_ptr<SourceMaterial> material;
        Vector4 left, right; // linear colour and alpha on either half of the square
    };
    const Vector4 RED(1, 0, 0, 1), GLASS(0, 0, 1, 0.5f), GREEN(0, 1, 0, 1), CLEAR(0);
    const Side opaque{"opaque", Material({1, 0, 0, 1}), RED, RED};
    const Side glass{"glass", Material({0, 0, 1, 0.5f}), GLASS, GLASS};
    const Side cutout{"cutout", Material({1, 1, 1, 1}, 0, cutout_texture), GREEN, CLEAR};
    const Side pseudo{"pseudo-opaque", Material({1, 0, 0, 1}, HSMaterial::PseudoOpacity), RED, RED};
    const Side pseudo_glass{"pseudo-opaque glass",
                            Material({0, 0, 1, 0.5f}, HSMaterial::PseudoOpacity), GLASS, GLASS};

    LookDown();
    Draw();
    Pixel background = At(256, 256);
    auto expect = [&](int x, Vector4 color, const std::string& what) {
        auto mixed = [&](int behind, float own) {
            return 255 * ToGamma(own * color.a + ToLinear(behind / 255.0f) * (1 - color.a));
        };
        Pixel seen = At(x, 256);
        EXPECT_NEAR(seen.r, mixed(background.r, color.r), 2) << what;
        EXPECT_NEAR(seen.g, mixed(background.g, color.g), 2) << what;
        EXPECT_NEAR(seen.b, mixed(background.b, color.b), 2) << what;
    };
    for (const Side& front : {opaque, glass, cutout, pseudo, pseudo_glass})
        for (const Side& back : {opaque, glass, cutout}) {
            EntityStream square;
            square.Square(1, 1, 0);
            // The back is the fifth number of the face.
            auto* values = reinterpret_cast<double*>(square.bytes.data());
            // Six from the end is the fifth of the last ten numbers, so this holds only as long as
            // the stream ends with the face. The 1 stands for the second material passed to
            // Update.
            values[square.bytes.size() / 8 - 6] = 1;
            Update({{0, square}}, {front.material, back.material});
            for (bool from_above : {true, false}) {
                if (from_above)
                    LookDown();
                else
                    LookFrom({0.5f, -2, 0.5f}, {-90, 0, 0});
                Draw();
                const Side& seen = from_above ? front : back;
                std::string what = std::string(front.name) + " / " + back.name +
                                   (from_above ? " from the front" : " from behind");
                expect(200, seen.left, what + ", left");
                expect(310, seen.right, what + ", right");
            }
        }
}

TEST_F(ModelPicture, APictureThatNobodyHasLaidOnAFaceHasItsOwnSize)
{
    Owned<Texture> halves(
        Texture::Create({2, 1, Format::RGBA32, {255, 0, 0, 255, 0, 255, 0, 255}}, false));
    halves->filter = Filter::Point;
    constexpr float WIDTH = 0.5f / 0.0254f; // inches
    // Taken as repeats per inch, 1 / WIDTH makes the picture 0.5 m wide, so it fits twice on the
    // square and its red and green halves make four stripes.
    auto material = Material({1, 1, 1, 1}, 0,
                             std::make_shared<HSTexture>(halves.Get(), Vector2(1 / WIDTH), false));
    material->has_texture = true;
    Update({{0, EntityStream().Square(1, 1, 0)}}, {material});
    LookDown();
    Draw("picture");
    for (int quarter = 0; quarter < 4; ++quarter) {
        // The middle of each stripe: columns 174, 228, 283 and 337.
        const Pixel seen = At(147 + 218 * (2 * quarter + 1) / 8, 256);
        EXPECT_EQ(seen.r > seen.g, quarter % 2 == 0) << quarter;
    }
}

TEST_F(ModelPicture, AHundredModelsLeaveNothingBehind)
{
    auto live = [] {
        return std::array{LiveCount<GpuBuffer>(), LiveCount<Mesh>(), LiveCount<engine::Material>(),
                          LiveCount<CommandBuffer>(), LiveCount<Texture>()};
    };
    decltype(live()) after_first{};
    for (int i = 0; i < 100; ++i) {
        NewModel();
        thread->RShowOutlines(true);
        renderer->SetHighQuality(i % 2 == 0);
        renderer->SetActiveEdgeStyle({.opts = EdgeStyle::DrawHQEdges |
                                              EdgeStyle::DrawThickProfiles |
                                              EdgeStyle::ComputeProfileEdges});
        Update({{0, EntityStream().Square(1, 1, 0).Edge(9, {0, 0, 0}, {1, 1, 1})}},
               {Material({1, 0, 0, 0.5f})});
        Frame::Step(0.01);
        Frame::Step(0.01);
        // Counted at i = 1, once either quality has been used. The last round, 99, is odd as well,
        // so both counts meet a model without high quality.
        if (i == 1)
            after_first = live();
    }
    EXPECT_EQ(live(), after_first);
}

// Before anybody says where the sun is, shaders and renderer assume the same, whatever the model
// before had.
TEST_F(ModelPicture, ANewModelBeginsWithTheSunAbove)
{
    // The direction is a global property that outlives a model, so this sideways one would still
    // be there if a new model didn't set its own at the start.
    renderer->SetLightDirection({1, 0, 0});
    Instantiate(Resource<SceneObject>("Model/Renderer"), root->transform);
    Frame::Step(0.01);
    Vector4 direction = *GlobalProperties().Get<Vector4>("MRevLightDirection");
    EXPECT_EQ(direction, Vector4(0, 127.95f, 0, 0));
}

// Half of the square is cut away, and the cut has an edge.
TEST_F(ModelPicture, ASectionPlaneCutsFacesAndEdges)
{
    Update({{0, EntityStream().Square()}});
    LookDown();
    Draw();
    Pixel light = At(300, 256);
    GlobalProperties().SetKeyword("CUTPLANE_ENABLED", true);
    // The two planes lie 0.2 mm to either side of x = 0.5: one is zero at x = 0.5002, the other at
    // 0.4998. The side with the greater x stays.
    GlobalProperties().Set("CutPlane_PlanePos", Vector4(1, 0, 0, -2e-4f - 0.5f));
    GlobalProperties().Set("CutPlane_StemPlanePos", Vector4(1, 0, 0, 2e-4f - 0.5f));
    for (unsigned opts : {EdgeStyle::DrawEdgesOnFaces, EdgeStyle::DrawHQEdges}) {
        renderer->SetActiveEdgeStyle({.opts = opts});
        Draw("section-" + std::to_string(opts));
        EXPECT_EQ(At(300, 256), light);
        // The cut falls on the middle of the picture, so its edge darkens column 257. Left of it
        // even the old outline at 145 and 146 must be gone, leaving background as at 100.
        EXPECT_LT(At(257, 256).Sum(), light.Sum() / 2);
        for (int x : {145, 146, 200, 250})
            EXPECT_EQ(At(x, 256), At(100, 256)) << x;
    }
}

// Too far away to see its dashes, a line is grey: also before the sky, which is drawn after it.
TEST_F(ModelPicture, DashesFadeWithTheirDistance)
{
    const double dashed = 1 << QEntity::FLX_EDGE_DASH_SHIFT;
    Update({{0, EntityStream()
                    .Edge(1, {-9, 1, 0}, {9, 1, 0})
                    .Edge(2, {-9, -1, 0}, {9, -1, 0}, QEntity::FL_EDGE_EXTRA, {dashed})}});
    ZozeRevezu::FixDashedEdgeScale(1);
    Owned<engine::Material> white(engine::Material::Create(Resource<Shader>("SkyPlain")));
    white->Set("_Tint", Color{1, 1, 1, 1});
    TheSurroundings().sky = white.Get();
    camera->clear = Clear::Sky;
    LookFrom({0, 0, -30}, {0, 0, 0});
    Draw("dashes");
    // Against a white sky, what is missing from 255 is line. Summing it makes a thin dark line and
    // a wider pale one comparable.
    auto ink = [&](int from) { // of all that a column of pixels has there
        int sum = 0;
        for (int y = from; y < from + SIZE / 2; ++y)
            sum += 255 - At(256, y).r;
        return sum;
    };
    // Rows count from the bottom, so the upper half holds the plain edge at y = 1.
    const int solid = ink(SIZE / 2), faint = ink(0);
    EXPECT_GT(solid, 100);
    EXPECT_GT(faint, 0);
    EXPECT_LT(faint, solid * 3 / 4);
}

TEST_F(ModelPicture, ABandShowsWhatLiesAsHighAsAHand)
{
    Update({{0, EntityStream().Square()}});
    LookDown();
    Draw();
    const Pixel light = At(300, 256);
    for (float height : {0.0f, 0.05f, 0.11f}) {
        // For the face at y = 0 the numbers give 20 * (0 - height), which has to stay within 2:
        // 0.05 gives -1 and shows, 0.11 gives -2.2 and does not.
        GlobalProperties().Set("HighVisGravity3", Vector4(20, -20 * height, 2, 0));
        Draw("band-" + std::to_string(height));
        EXPECT_EQ(At(300, 256) != light, height < 0.1f) << height;
    }
}

TEST_F(ModelPicture, AnAnimationMovesFacesAndTheirEdges)
{
    Update({{0, EntityStream().Square().Edge(9, {0, 0, -0.1}, {1, 0, -0.1})}});
    LookDown();
    for (unsigned opts : {EdgeStyle::DrawEdgesOnFaces, EdgeStyle::DrawHQEdges}) {
        renderer->SetActiveEdgeStyle({.opts = opts});
        // Back to no movement at the beginning of each round, because in the second one the faces
        // still carry animation 5 from the first.
        renderer->SetAnimationMatrix(5, Matrix4x4(1));
        Draw();
        std::vector<uint8_t> still = image.pixels;
        for (auto& leaf : Leaves())
            renderer->Meshes()->Th_SetAnimation(leaf->drawn_name, 5);
        renderer->Meshes()->Th_Flush();
        Draw();
        EXPECT_EQ(image.pixels, still);
        // Half a metre to the right: pixels move by 256 / tan 30 / 2 * 0.5.
        renderer->SetAnimationMatrix(5, glm::translate(Matrix4x4(1), Vector3(0.5f, 0, 0)));
        Draw();
        // Moved by about 111 pixels, the square runs from 256 to 478, so 240 is background like
        // 20, and 460 lies on the square.
        EXPECT_EQ(At(240, 256), At(20, 256));
        EXPECT_GT(At(460, 256).Sum(), 450);
    }
}

// Each row of 8 x 64 squares is left out or drawn as a whole.
TEST_F(ModelPicture, DrawsWhatIsInSightAndWhatMoves)
{
    Update({{0, EntityStream::Grid(64)}});
    // From 2 m up about 1.15 m are in sight to each side, so z runs from 2.85 to 5.15. That is
    // inside the first row of 8, which has 8 * 64 * 2 = 1024 triangles.
    LookFrom({32, 2, 4}, {90, 0, 0});
    auto drawn = [&] {
        TakeDrawCounters();
        Draw();
        const DrawCounters counters = TakeDrawCounters();
        EXPECT_EQ(counters.read_back, 0);
        return counters.triangles;
    };
    EXPECT_EQ(drawn(), 1024);
    const auto far_away = Leaves().back();
    auto animate = [&](uint8_t animation) {
        renderer->Meshes()->Th_SetAnimation(far_away->drawn_name, animation);
        renderer->Meshes()->Th_Flush();
    };
    animate(5);
    // Where a moving face lay says nothing about where it is now, so its row is drawn although it
    // was out of sight: 2 * 1024.
    EXPECT_EQ(drawn(), 2048);
    animate(NOANIMATION_CAST_SHADOWS);
    EXPECT_EQ(drawn(), 1024);
}

TEST_F(ModelPicture, AWindowToTheRealRoomLeavesAHoleWhereThatShows)
{
    EntityStream square;
    square.Square(1, 1, 0);
    Update({{0, square}}, {Material({1, 1, 1, 1}, HSMaterial::Passthrough)});
    LookDown();
    Draw();
    EXPECT_GT(At(256, 256).Sum(), 450);
    GlobalProperties().Set("RealRoomShows", 1.0f);
    Draw();
    EXPECT_EQ(At(256, 256), (Pixel{0, 0, 0, 0}));
    EXPECT_EQ(At(20, 256).a, 255);
    GlobalProperties().Set("RealRoomShows", 0.0f);
}

TEST_F(ModelPicture, EdgesTakeTheColoursOfTheTable)
{
    renderer->Meshes()->Th_AddEdge({0, 0, 0.5f}, {1, 0, 0.5f}, EdgeColor::CustomBase);
    renderer->Meshes()->Th_Flush();
    LookDown();
    renderer->SetActiveEdgeStyle({.opts = EdgeStyle::DrawStandaloneEdgesThicker});
    Draw();
    EXPECT_LT(At(256, 256).b, 60); // the background has 102
    // The edge isn't sent again, so its colour must be looked up when it is drawn, not when it was
    // added.
    SetEdgeColorByIndex(2, {1, 0, 0, 1});
    renderer->SetActiveEdgeStyle(
        {.opts = EdgeStyle::DrawStandaloneEdgesThicker | EdgeStyle::ColoredEdges});
    Draw();
    EXPECT_GT(At(256, 256).r, 200);
    EXPECT_LT(At(256, 256).b, 60);
}

// Some devices show 65,536 texels of a buffer to a shader, where others show all.
TEST_F(ModelPicture, HasAllEdgesOnDevicesThatReachFewOfThemAtATime)
{
    constexpr int SIDE = 270; // 72,900 loose edges, and as many that may be outlines
    const auto meshes = renderer->Meshes();
    ProfileBuilder outlines;
    outlines.Start();
    for (int i = 0; i < SIDE * SIDE; ++i) {
        const Vector3 from(float(i % SIDE) / SIDE, 0, float(i / SIDE) / SIDE);
        // Steps of -3 to 3 mm and -2 to 2 mm give many directions. Where i % 35 is 17 both are
        // zero and the edge has no length.
        const Vector3 to = from + Vector3(i % 7 - 3, 0, i % 5 - 2) * 0.001f;
        meshes->Th_AddEdge(from, to, EdgeColor(int(EdgeColor::CustomBase) + i % 3));
        // A border, an outline from above, and a ridge, which is none.
        const Vector3 at = from - Vector3(0, 0, 1.1f), along(0.002f, 0, 0);
        constexpr Vector3 INTO[][2] = {
            {{0, -1, 1}, {0, -1, 1}}, {{0, -1, 1}, {0, -1, 3}}, {{0, -1, 1}, {0, -1, -1}}};
        // Every sixteenth is a border; of the others the even ones are outlines and the odd ones
        // ridges. An edge is added twice, once for each face beside it.
        for (const Vector3& into : INTO[i % 16 == 0 ? 0 : 1 + i % 2])
            outlines.AddEdge(at, at + along, glm::normalize(glm::cross(along, into)), 0);
    }
    // Fills the meshes' profiles, so it must come before the flush that sends them.
    outlines.Finish(meshes->profiles);
    meshes->Th_Flush();
    for (int i = 0; i < 3; ++i)
        SetEdgeColorByIndex(uint8_t(int(EdgeColor::CustomBase) + i),
                            Color{float(i == 0), float(i == 1), float(i == 2), 1});
    LookFrom({0.5f, 2, 0}, {90, 0, 0});
    // One Draw need not upload everything, and pictures taken before all has arrived could not be
    // compared.
    while (renderer->WaitingToFlush())
        Draw();

    auto picture = [&](int texels, unsigned opts) {
        const int all = std::exchange(Gpu().max_buffer_texels, texels);
        renderer->SetActiveEdgeStyle({});
        Draw();
        renderer->SetActiveEdgeStyle({.opts = opts, .regular_edge_backface_alpha = 0.4f});
        Draw("edges-" + std::to_string(opts) + "-" + std::to_string(texels));
        // Set back before returning, as the caller reads the limit again for its other picture.
        Gpu().max_buffer_texels = all;
        return image.pixels;
    };
    constexpr unsigned LOOSE = EdgeStyle::ColoredEdges, OUTLINES = EdgeStyle::ComputeProfileEdges;
    // Each style is drawn with the small limit and with the device's own, and the pictures must
    // agree to the byte.
    for (unsigned opts :
         {LOOSE, LOOSE | EdgeStyle::DrawStandaloneEdgesThicker,
          LOOSE | EdgeStyle::DrawTransparencyStandaloneEdges,
          OUTLINES | EdgeStyle::DrawThickProfiles, OUTLINES | EdgeStyle::DrawTransparencyProfiles})
        EXPECT_TRUE(picture(65536, opts) == picture(Gpu().max_buffer_texels, opts)) << opts;
}

// Depth that a camera keeps, and distances for dark corners, change the targets in the middle of
// the opaque pass: all that follows must land in the picture again.
TEST_F(ModelPicture, StaysWholeWhileDepthsAreKept)
{
    EntityStream box;
    AddBox(box, {0, 0, 0}, {1, 1, 1}, 1);
    Update({{0, box}});
    renderer->SetActiveEdgeStyle({.opts = EdgeStyle::DrawHQEdges});
    LookFrom({3, 2, 4}, {10, 215, 0});
    int errors = 0;
    auto listener =
        Log::Listen([&](const LogLine& line) { errors += line.level != LogLevel::Info; });
    Draw();
    const Image plain = image;
    for (bool depth : {false, true})
        for (float ssao : {0.0f, 1.0f}) {
            renderer->SetWriteMCameraDepthTexture0(depth);
            renderer->SetFastSSAO(ssao);
            Draw("depths-" + std::to_string(depth) + std::to_string(int(ssao)));
            int changed = 0;
            // Keeping depths alone must not change a single byte. With dark corners a channel may
            // differ by up to 90, which leaves room for shading but not for lost parts of the
            // picture.
            for (size_t i = 0; i < plain.pixels.size(); ++i)
                changed += std::abs(plain.pixels[i] - image.pixels[i]) > (ssao > 0 ? 90 : 0);
            EXPECT_EQ(changed, 0) << depth << " " << ssao;
        }
    EXPECT_EQ(errors, 0);
    Log::Unlisten(listener);
}

// On a floor without a mapping of its own, v runs towards -X. The sun comes from +X.
TEST_F(ModelPicture, ANormalMapLeansTheSurface)
{
    sun->transform->SetRotation(Look({-1, -1, 0}));
    renderer->SetLightDirection(sun->transform->Forward());
    renderer->SetHighQuality(true);
    const Image white{1, 1, Format::RGBA32, {150, 150, 150, 255}};
    Owned<Texture> color(Texture::Create(white, false));
    LookDown();
    auto brightness = [&](uint8_t green) {
        // Green 128 is level. 190 leans the surface along v, towards -X and away from the sun, so
        // it gets darker; 66 leans it just as far towards the sun.
        Image map{1, 1, Format::RGBA32, {128, green, 255, 0}};
        Owned<Texture> normals(Texture::Create(map, false, false));
        auto texture = std::make_shared<HSTexture>(color.Get(), Vector2(1), false, normals.Get());
        Update({{0, EntityStream().Square(1, 1, 0)}}, {Material({1, 1, 1, 1}, 0, texture)});
        Draw();
        return At(256, 256).Sum();
    };
    int flat = brightness(128);
    EXPECT_GT(flat, 100);
    EXPECT_LT(brightness(190), flat - 10);
    EXPECT_GT(brightness(66), flat + 10);
}

} // namespace
