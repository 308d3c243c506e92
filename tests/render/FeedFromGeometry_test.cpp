// The renderer's feed where the model's own tests have a recorder: what the geometry thread asks
// for arrives in the big meshes.

#include "geometry/ModelTest.h"
#include "render/ModelFeed.h"

#include <random>
#include <sstream>

#include <gmock/gmock.h>

// Runs the model's own geometry thread with a real ModelFeed behind it, then reads back from the
// big meshes what has arrived, as triangles or as outlines.
class FeedFromGeometry : public ModelTest {
protected:
    std::shared_ptr<BigMeshes> meshes = std::make_shared<BigMeshes>();

    FeedFromGeometry()
    {
        // The model set up by the base class has to end first. The thread pointer doesn't own
        // anything: it is taken from the new geometry and holds only as long as that does.
        EndModel();
        geometry = Geometry::Create(std::make_shared<ModelFeed>(meshes, nullptr), default_material);
        thread = geometry->bkgnd_thread.get();
    }

    // Area and box of all that is drawn for the leaves of the index.
    std::pair<float, BBox> Drawn()
    {
        // Goes by the leaves of the index, so a face left in the meshes without a leaf isn't
        // counted, and a leaf whose name has gone stale shows up as missing area.
        std::vector<DrawnName> names;
        for (auto& leaf : Leaves())
            names.push_back(leaf->drawn_name);
        std::vector<engine::Vector3> vertices;
        std::vector<int> triangles, stems;
        // The meshes belong to the geometry thread, so they are read there. The locals are
        // captured by reference, which needs the call to have finished before they are used below.
        OnThread([&] { meshes->Th_ExtractMeshMinimal(names, vertices, triangles, stems); });
        float area = 0;
        BBoxBuilder box;
        for (size_t i = 0; i + 2 < triangles.size(); i += 3) {
            const engine::Vector3 a = vertices[triangles[i]], b = vertices[triangles[i + 1]],
                                  c = vertices[triangles[i + 2]];
            // Half the length of the cross product is the area of the triangle. Only corners that
            // triangles use get into the box.
            area += glm::length(glm::cross(b - a, c - a)) / 2;
            for (auto& p : {a, b, c})
                box.Add(p);
        }
        return {area, box.GetBBox()};
    }
    std::vector<std::string> Outlines() const // in any order
    {
        std::vector<std::string> lines;
        auto add = [&](const char* kind, auto... values) {
            // Hexadecimal floats show every bit, so two lines are equal only if the values are
            // exactly the same.
            std::ostringstream line;
            line << kind << std::hexfloat;
            ((line << ' ' << values), ...);
            lines.push_back(line.str());
        };
        meshes->profiles.TryRead([&](auto& always, auto& candidates) {
            for (int i = 0; i < always.Items().Count(); ++i) {
                auto& [v1, v2, mat] = always.Items().template Item<0>(i);
                add("always", v1.x, v1.y, v1.z, v2.x, v2.y, v2.z, mat);
            }
            for (int i = 0; i < candidates.Items().Count(); ++i) {
                auto& [v1, alpha, e, beta, mat] = candidates.Items().template Item<0>(i);
                add("maybe", v1.x, v1.y, v1.z, alpha, e.x, e.y, e.z, beta, mat);
            }
        });
        // The order of storage depends on the history of the changes, so it is taken out before
        // lists are compared.
        std::sort(lines.begin(), lines.end());
        return lines;
    }
    void ExpectDrawn(float area, engine::Vector3 min, engine::Vector3 max)
    {
        const auto drawn = Drawn();
        EXPECT_NEAR(drawn.first, area, 1e-4);
        ExpectBox(drawn.second, min, max);
    }
};

TEST_F(FeedFromGeometry, AFaceWithAHoleStaysInPlaceWhileItsGroupIsOpen)
{
    EntityStream ring;
    const std::vector<Vector3d> outer{{0, 0, 0}, {3, 0, 0}, {3, 0, 3}, {0, 0, 3}};
    const std::vector<Vector3d> inner{{1, 0, 1}, {2, 0, 1}, {2, 0, 2}, {1, 0, 2}};
    // Edges 1 to 4 go around the outside and 11 to 14 around the hole; the modulo joins the last
    // corner to the first.
    for (int i = 0; i < 4; i++)
        ring.Edge(1 + i, outer[i], outer[(i + 1) % 4]).Edge(11 + i, inner[i], inner[(i + 1) % 4]);
    ring.Face(20, {0, 1, 0}, {{1, 2, 3, 4}, {11, 12, 13, 14}});

    Update({{0, EntityStream().Group(7, 3, {5, 0, 0})}, {3, ring}}, {}, Visibility::Alternate);
    // 3 * 3 less the hole of 1 * 1 is 8, and the group moves x from 0..3 to 5..8.
    ExpectDrawn(8, {5, 0, 0}, {8, 0, 3});
    thread->RNativeOpenGroup(Placed(3));
    Settle();
    ASSERT_FALSE(geometry->CurrentGroupIsTopLevel());
    ExpectDrawn(8, {5, 0, 0}, {8, 0, 3});
    // Only a loose edge is added while the group is open. The face must neither vanish nor fall
    // back to the definition's own place at x = 0.
    Change(3, EntityStream().Removing({}).Edge(30, {0, 0, 0}, {0, 1, 0}));
    thread->RNativeCloseGroup(1);
    Settle();
    ExpectDrawn(8, {5, 0, 0}, {8, 0, 3});
    Update({{3, EntityStream().Square(2)}});
    ExpectDrawn(4, {5, 0, 0}, {7, 0, 2});
    EXPECT_THAT(log.Exceptions(), testing::IsEmpty());
}

TEST_F(FeedFromGeometry, PicturesPlacesAndTurnsOfManyGroups)
{
    const std::vector materials{MakeMaterial("picture", 2, 1)};
    EntityStream top;
    top.Image(1, 0, {0, 0, 10});
    for (int i = 0; i < 50; i++)
        top.Group(100 + i, 3, {double(i), 0, 0});
    Update({{0, top}, {3, EntityStream().Square()}}, {}, Visibility::Hidden, materials);
    // The picture of 2 by 1 m and 50 squares make 52. The last square starts at x = 49 and ends at
    // 50, and the picture reaches from z = 10 to 11.
    ExpectDrawn(52, {0, 0, 0}, {50, 0, 11});
    // These calls are queued one after another. What they leave behind is checked through the next
    // update and the log of exceptions.
    thread->RSetAnimation(geometry->topggeom, 0, 2);
    thread->RHideTemporarily(*geometry->topggeom->RenderedGeometries());
    thread->RUnhideAll();
    thread->RCancelAnimations(2);
    thread->RUpdateColliders();
    Settle();
    Update({{0, EntityStream().Group(100, 3)}});
    ExpectDrawn(1, {0, 0, 0}, {1, 0, 1});
    EXPECT_THAT(log.Exceptions(), testing::IsEmpty());
}

// As after an import from a map: the definition's own numbers are large, its placement takes that
// back.
TEST_F(FeedFromGeometry, WhatWasDrawnFarFromItsOriginKeepsItsShape)
{
    // Floats near 512,345 are 1/32 apart, so corners rounded to them before the placement is
    // applied could be off by more than 1 cm. The test allows 1e-5.
    const Vector3d far{512'345.6, 0, 298'765.4};
    auto at = [&](double x, double z) { return far + Vector3d{x, 0, z}; };
    const std::vector quad{at(0, 0), at(1, 0), at(1, 1), at(0, 1)};
    // The notch is a triangle with base 1 and height 0.3, so 0.15 is missing from the square.
    const std::vector arrow{at(0, 0), at(1, 0), at(0.7, 0.5), at(1, 1), at(0, 1)};
    for (auto& [corners, area] : {std::pair(quad, 1.0f), {arrow, 0.85f}}) {
        Update({{0, EntityStream().Group(7, 5, Vector3d{} - far)},
                {5, EntityStream().Polygon(corners, {0, 1, 0})}});
        const auto [drawn, box] = Drawn();
        EXPECT_NEAR(drawn, area, 1e-5);
        ExpectBox(box, {0, 0, 0}, {1, 0, 1});
    }
}

TEST_F(FeedFromGeometry, OutlinesFollowTheFacesThatComeAndGo)
{
    // Rough ground far from the origin; every corner belongs to several faces.
    constexpr int N = 12;
    // Five heights from 0 to 1.2, so neighboring faces meet at an angle.
    auto height = [](int x, int z) { return (x * 7 + z * 13) % 5 * 0.3; };
    auto face = [&](EntityStream& stream, int x, int z, double lift) {
        const Vector3d a(x, height(x, z), z), b(x + 1, height(x + 1, z), z),
            c(x, height(x, z + 1) + lift, z + 1);
        // Each cell has ten numbers of its own, beginning with 1. The number ending in 4 is the
        // one removed below.
        stream.Polygon({a, b, c}, Vector3d::Cross(c - a, b - a).normalized(), 10 * (z * N + x) + 1);
    };
    EntityStream ground;
    for (int i = 0; i < N * N; i++)
        face(ground, i % N, i / N, 0);
    thread->RShowOutlines(true);
    const auto placement =
        Matrix4x4d::GetTranslationScalingMatrix({2000, 0, -700.3}, {0.3, 0.7, 0.3});
    Update({{0, EntityStream().Group(7, 3, placement)}, {3, ground}}, {}, Visibility::Regular);

    std::minstd_rand random(1);
    for (int step = 0; step < 10; step++) {
        EntityStream change;
        std::vector<double> gone;
        for (int i = 0; i < 3; i++)
            gone.push_back(10 * (random() % (N * N)) + 4);
        change.Removing(gone);
        // In odd steps the third corner is raised by 0.1, so the new face no longer meets its
        // neighbors there.
        for (int i = 0; i < 3; i++)
            face(change, random() % N, random() % N, step % 2 * 0.1);
        Change(3, change);
        const auto followed = Outlines();
        // Switching the outlines off and on builds them anew from the faces as they are now. That
        // list is the measure for the one that was kept up to date change by change.
        thread->RShowOutlines(false);
        thread->RShowOutlines(true);
        Settle();
        // Two empty lists would be equal as well, so this makes sure that there was something to
        // compare.
        EXPECT_GT(followed.size(), 100u);
        EXPECT_THAT(followed, testing::ElementsAreArray(Outlines())) << "step " << step;
    }
}
