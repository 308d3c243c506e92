/*
 * Feeds faces and edges to the mesh builders and compares the buffers to be drawn with what was
 * asked for. Th_Flush, or Done for bare edges, prepares the changes, and ReplayedBuffers::Flush
 * applies them to containers that the tests read, so a change shows only after both steps in that
 * order; a long load prepares an update of its own accord. The random tests keep a plain list
 * alongside and put each item's number in its x position, so that whatever is drawn can be traced
 * back to its entry. Other tests count bytes written or watch capacities, and the material tests
 * look at pairs and texture slots without buffers.
 */
#include <deque>
#include <random>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "render/AddRemoveEdges.h"
#include "render/BigMeshes.h"
#include "render/ReplayedBuffers.h"

using namespace engine;
using testing::ElementsAre;

namespace {

// Each call makes a new object, and pairs of materials go by object, not by color: 129 equal
// colors fill 129 places in a later test.
std::shared_ptr<HSMaterial> Plain(Color color, unsigned flags = 0)
{
    return std::make_shared<HSMaterial>(color, flags);
}

struct SquareFeed { // feeds squares of 1 m, edges all visible
    std::shared_ptr<HSMaterial> front = Plain({1, 1, 1, 1});
    std::shared_ptr<HSMaterial> back = Plain({0.6431f, 0.698f, 0.7333f, 1});
    const std::shared_ptr<HSMaterial> textured = std::make_shared<HSMaterial>(
        Color(1, 1, 1, 1), 0, std::make_shared<HSTexture>(Ref<Texture>(), Vector2(1), false));
    BigMeshes meshes;

    // Shows the order of calls a face needs: start, vertices, triangulation, texture coordinates,
    // completion. The indices count from the face's own first vertex, so the same arrays serve
    // every square.
    DrawnName Add(Vector3 corner = Vector3(0), bool with_edges = true)
    {
        static const int TRIANGLES[] = {0, 1, 2, 0, 2, 3};
        // The four sides only. The diagonal 0-2, which both triangles share, isn't listed as
        // visible.
        static const VisibleEdge EDGES[] = {{0, 1, EdgeColor::Black},
                                            {1, 2, EdgeColor::Black},
                                            {2, 3, EdgeColor::Black},
                                            {3, 0, EdgeColor::Black}};
        Vector3 up(0, 1, 0);
        meshes.Th_StartAddFace(up, front, back, 0, 3);
        for (Vector3 p : {Vector3(0, 0, 0), Vector3(1, 0, 0), Vector3(1, 0, 1), Vector3(0, 0, 1)})
            meshes.Th_AddVertex(corner + p, up);
        // Without edges the span is empty, but the triangles are the same.
        meshes.Th_AddTriangulation(TRIANGLES, false, std::span(EDGES).first(with_edges ? 4 : 0));
        meshes.Th_AddTextureCoord({}, {});
        return meshes.Th_FaceComplete();
    }
    // The first mesh of faces; index 0 holds the edges. at() throws while there is no such mesh,
    // and tests that fill several meshes have to loop from 1 instead.
    IAdder& Faces() { return *meshes.th_bigmeshes.at(1)->adder; }
};

TEST(BigMeshes, PacksTheFirstSquareAsItsShadersReadIt)
{
    SquareFeed feed;
    DrawnName id = feed.Add();
    EXPECT_EQ(id.number, 1);
    EXPECT_EQ(id.mesh, 1);
    feed.meshes.Th_Flush();

    ReplayedBuffers gpu;
    gpu.Flush(feed.Faces());
    // Both capacities are 32 above what one square uses, 4 vertices and 2 triangles. The index
    // words follow from the second: 34 * 3 = 102 indices, then 34 border bytes, which take 9 words
    // of 4 bytes, 111 together.
    EXPECT_EQ(gpu.vertex_capacity, 36);
    EXPECT_EQ(gpu.triangle_capacity, 34);
    EXPECT_EQ(gpu.index_words.size(), 111u);
    std::vector<uint32_t> words;
    for (int i = 0; i < 4; ++i) {
        words.push_back(gpu.vertices[i].packed);
        EXPECT_EQ(gpu.normals[i], 0x7E000080u);
    }
    EXPECT_THAT(words, ElementsAre(0x00D00C00, 0x00D00000, 0x00D00200, 0x00D00000));
    EXPECT_TRUE(gpu.texcoords.empty()) << "without textures";
    // The winding is the reverse of what was fed: {0, 1, 2} is stored as 0, 2, 1 and {0, 2, 3} as
    // 3, 2, 0.
    EXPECT_THAT(std::span(gpu.index_words).first(6), ElementsAre(0, 2, 1, 3, 2, 0));
    EXPECT_EQ(gpu.triangle_count, 2);
    EXPECT_EQ(gpu.Border(0), 0x3C);
    EXPECT_EQ(gpu.Border(1), 0x33);
    EXPECT_EQ(gpu.bounds.max, Vector3(1, 0, 1));

    auto pairs = feed.meshes.th_bigmeshes[1]->PairTable();
    ASSERT_EQ(pairs.size(), 1u);
    // Red is in the lowest byte and alpha in the highest, with the sRGB curve taken out. The
    // back's red of 0.6431 becomes about 0.371, and 0.371 * 255 rounds to 95, or 0x5F; unconverted
    // it would be 164.
    EXPECT_EQ(pairs[0].color_or_tex1, 0xFFFFFFFF);
    EXPECT_EQ(pairs[0].color_or_tex2, 0xFF7F725F);
    EXPECT_EQ(pairs[0].rough_metal1, 0x0001FF00u);
    EXPECT_EQ(pairs[0].rough_metal2, 0x0000FF00u);
}

TEST(BigMeshes, TheFirstTextureInAMeshBringsCoordinates)
{
    SquareFeed feed;
    feed.Add();
    ReplayedBuffers gpu;
    feed.meshes.Th_Flush();
    gpu.Flush(feed.Faces());
    // Only faces added from here on get the texture. The first square is already in the buffers
    // without coordinates, so the next upload has to bring them for its vertices too.
    feed.back = feed.textured;
    feed.Add();
    feed.meshes.Th_Flush();
    gpu.Flush(feed.Faces());
    ASSERT_EQ(gpu.texcoords.size(), gpu.vertices.size());
    // With no coordinates given they come from the position, here as (-z, -x, 1): the corner (1,
    // 0, 1) gets (-1, -1, 1). The front gets the same although only the back is textured.
    const Vector3 UVQ[] = {{0, 0, 1}, {0, -1, 1}, {-1, -1, 1}, {-1, 0, 1}};
    for (int i = 0; i < 4; ++i) {
        EXPECT_EQ(gpu.texcoords[4 + i].front_uvq, UVQ[i]);
        EXPECT_EQ(gpu.texcoords[4 + i].back_uvq, UVQ[i]);
    }
}

// ── Against a plain list ──

struct PlainFace {
    DrawnName id;
    int number; // stands in the positions of its vertices
    int corners;
    int animation = 0;
    bool hidden = false;
};

TEST(BigMeshes, DrawsWhatAPlainListSaysAfterRandomChanges)
{
    // The fixed seed repeats the same changes in each run, so a failure can be replayed.
    std::mt19937 random(7);
    auto below = [&](int n) { return int(random() % n); };
    SquareFeed feed;
    BigMeshes& meshes = feed.meshes;
    std::vector<PlainFace> faces;
    ReplayedBuffers gpu;
    // Numbers aren't reused after a removal, so a stale triangle in the buffers can't pass for a
    // newer face.
    int next_number = 1;
    // Blocks of 700 numbers: 700 to 1399 are textured, 0 to 699 and 1400 to 2799 aren't, then 2800
    // to 3499 are again.
    auto is_textured = [](int number) { return number / 700 % 3 == 1; }; // whole pages aren't

    auto add = [&] {
        // About one face in 200 has 3000 corners, the others 3 to 6, so that large and small gaps
        // arise.
        int corners = below(200) == 0 ? 3000 : 3 + below(4), number = next_number++;
        meshes.Th_StartAddFace({0, 1, 0}, is_textured(number) ? feed.textured : feed.front,
                               feed.back, 0, 3);
        std::vector<int> fan;
        for (int i = 0; i < corners; ++i) {
            // All corners share x, and y counts them, so a face's box runs from y = 0 to corners -
            // 1. The triangles have no area but still count as drawn; what marks a triangle as
            // empty is something else.
            meshes.Th_AddVertex(Vector3(number, i, 0), {0, 1, 0});
            if (i >= 2)
                fan.insert(fan.end(), {0, i - 1, i});
        }
        meshes.Th_AddTriangulation(fan, false, {});
        meshes.Th_AddTextureCoord({}, {});
        faces.push_back({meshes.Th_FaceComplete(), number, corners});
    };
    auto check = [&] {
        meshes.Th_Flush();
        if (below(3) == 0)
            return; // several flushes in one upload
        gpu.Flush(feed.Faces());
        // Each face's triangles as they are drawn, without those that have no size.
        std::map<int, int> drawn, animation;
        auto run = gpu.runs.begin();
        // The runs follow one another along the triangles, and end is where the current one stops.
        // With counts 5 and 3 the second run takes over at i = 5 and ends at 8.
        for (int i = 0, end = run->count; i < gpu.triangle_count; ++i) {
            if (i == end)
                end += (++run)->count;
            PackedTriangle t = gpu.Triangle(i);
            if (t.IsEmpty())
                continue;
            // A run marked as empty would be skipped when drawing, so it may not contain a
            // triangle that should be seen.
            ASSERT_FALSE(run->empty);
            Vector3 a = gpu.vertices.at(t.v1).pos, b = gpu.vertices.at(t.v2).pos;
            // Corners with different x would mean that the indices mix vertices of two faces, as
            // they would if vertices moved and indices didn't.
            ASSERT_EQ(a.x, b.x);
            ASSERT_EQ(a.x, gpu.vertices.at(t.v3).pos.x);
            for (int corner : {t.v1, t.v2, t.v3}) {
                ASSERT_TRUE(run->bounds.Contains(gpu.vertices.at(corner).pos));
                if (is_textured(int(a.x)))
                    ASSERT_EQ(gpu.texcoords.at(corner).front_uvq, Vector3(0, -a.x, 1));
            }
            ++drawn[int(a.x)];
            // The animation is in bits 9 to 15 of the normal's word, which gives 0 to 127.
            animation[int(a.x)] = gpu.normals.at(t.v1) >> 9 & 127;
            // Checked one way only: a run with a moving face must say so, but a run may still say
            // so after that face has gone. The edges below are held to an exact answer.
            ASSERT_TRUE(run->moves || animation[int(a.x)] < ANIMATION_MIN);
        }
        std::map<int, int> expected, expected_animation;
        BBoxBuilder box;
        for (const PlainFace& face : faces) {
            // Hidden faces count for the box as well; hiding takes triangles away but leaves the
            // bounds as they were.
            box.Add(Vector3(face.number, 0, 0));
            box.Add(Vector3(face.number, face.corners - 1, 0));
            if (!face.hidden) {
                // A fan of n corners has n - 2 triangles, so a face with 3000 corners must show up
                // 2998 times.
                expected[face.number] = face.corners - 2;
                expected_animation[face.number] = face.animation;
            }
        }
        ASSERT_EQ(drawn, expected);
        ASSERT_EQ(animation, expected_animation);
        ASSERT_EQ(gpu.bounds.min, box.GetBBox().min);
        ASSERT_EQ(gpu.bounds.max, box.GetBBox().max);
        // Goes by the faces that exist: with every face hidden the mesh still isn't empty.
        ASSERT_EQ(gpu.nonempty, !faces.empty());
    };

    add();
    // An ASSERT inside a lambda leaves only the lambda, so the loop has to ask for failures
    // itself. The share of additions alternates every 2500 steps between 75 and 15 in 100, and
    // removals take what remains below 88.
    for (int step = 0; step < 20000 && !HasFatalFailure(); ++step) {
        // The list swells and shrinks, over several pages.
        int what = below(100), growth = step / 2500 % 2 ? 15 : 75;
        if (what < growth || faces.empty()) {
            add();
        } else if (what < 88) {
            int i = below(int(faces.size()));
            meshes.Th_Remove(faces[i].id);
            faces.erase(faces.begin() + i);
        } else if (what < 93) {
            PlainFace& face = faces[below(int(faces.size()))];
            meshes.Th_HideTemporarily(face.id);
            face.hidden = true;
        } else if (what < 98) {
            PlainFace& face = faces[below(int(faces.size()))];
            face.animation = below(128);
            meshes.Th_SetAnimation(face.id, uint8_t(face.animation));
        } else if (below(10) == 0) {
            meshes.Th_UnhideAll();
            for (PlainFace& face : faces)
                face.hidden = false;
        }
        if (below(40) == 0)
            check();
    }
}

// Hiding mustn't work as a switch: the second call changes nothing, and one UnhideAll undoes both.
TEST(BigMeshes, AFaceHiddenTwiceStaysHidden)
{
    SquareFeed feed;
    auto id = feed.Add();
    feed.Add({5, 0, 0});
    ReplayedBuffers gpu;
    auto drawn = [&] {
        feed.meshes.Th_Flush();
        gpu.Flush(feed.Faces());
        return gpu.DrawnTriangles();
    };
    feed.meshes.Th_HideTemporarily(id);
    EXPECT_EQ(drawn(), 2);
    feed.meshes.Th_HideTemporarily(id);
    EXPECT_EQ(drawn(), 2);
    feed.meshes.Th_UnhideAll();
    EXPECT_EQ(drawn(), 4);
}

// Hidden triangles keep their places in the buffer but have all three corners on one vertex, so
// they cover nothing. Their runs must also be marked as empty.
TEST(BigMeshes, NothingIsLeftInTheAirWhenAllFacesOfAMeshAreHidden)
{
    SquareFeed feed;
    auto id = feed.Add();
    ReplayedBuffers gpu;
    feed.meshes.Th_Flush();
    gpu.Flush(feed.Faces());
    feed.meshes.Th_HideTemporarily(id);
    feed.meshes.Th_Flush();
    gpu.Flush(feed.Faces());
    for (int i = 0; i < gpu.triangle_count; ++i) {
        EXPECT_EQ(gpu.Triangle(i).v1, gpu.Triangle(i).v2);
        EXPECT_EQ(gpu.Triangle(i).v2, gpu.Triangle(i).v3);
    }
    for (const MeshRun& run : gpu.runs)
        EXPECT_TRUE(run.empty);
}

TEST(BigMeshes, BoundsForgetTheLastFaceOfAPage)
{
    SquareFeed feed;
    feed.Add();
    auto far_away = feed.Add({100, 0, 0});
    ReplayedBuffers gpu;
    feed.meshes.Th_Flush();
    // Flushed once with the far square and once without it before the only upload, so the bounds
    // of the later flush must win.
    feed.meshes.Th_Remove(far_away);
    feed.meshes.Th_Flush();
    gpu.Flush(feed.Faces());
    EXPECT_EQ(gpu.bounds.max, Vector3(1, 0, 1));

    auto a = feed.meshes.Th_AddEdge({0, 0, 0}, {1, 0, 0}, EdgeColor::Black);
    auto b = feed.meshes.Th_AddEdge({0, 0, 0}, {100, 0, 0}, EdgeColor::Black);
    ReplayedBuffers edges;
    feed.meshes.Th_Flush();
    feed.meshes.Th_Remove(b);
    feed.meshes.Th_Flush();
    edges.Flush(*feed.meshes.th_bigmeshes[0]->adder);
    EXPECT_EQ(edges.bounds.max, Vector3(1, 0, 0));
    // Edges are numbered on their own: this is 1 although two faces have been added before.
    EXPECT_EQ(a.number, 1);
}

TEST(BigMeshes, HoldNoMoreVerticesThanShadersReach)
{
    constexpr int TEXELS = 160, SQUARES = 1000;
    SquareFeed feed;
    // A square takes 4 vertices, so 160 allow at most 40 squares in a mesh, and 1000 squares need
    // at least 25 meshes.
    feed.meshes.KeepMeshesWithin(TEXELS);
    for (int i = 0; i < SQUARES; ++i)
        feed.Add(Vector3(i, 0, 0));
    feed.meshes.Th_Flush();
    int triangles = 0;
    for (size_t i = 1; i < feed.meshes.th_bigmeshes.size(); ++i) {
        EXPECT_LE(feed.meshes.th_bigmeshes[i]->faces->GetBaseVertex(), TEXELS);
        ReplayedBuffers gpu;
        gpu.Flush(*feed.meshes.th_bigmeshes[i]->adder);
        triangles += gpu.triangle_count;
    }
    EXPECT_EQ(triangles, 2 * SQUARES);
}

// Uploads are copies: what changes between Done and the upload shows only after the next Done.
TEST(BigMeshes, UploadsKeepWhatTheyBeganWith)
{
    SquareFeed feed;
    auto first = feed.Add();
    feed.Add({5, 0, 0});
    feed.meshes.Th_Flush();
    // Both changes come after the flush, so the upload must show neither: the first square still
    // has animation 0, and there are 4 triangles instead of 6.
    feed.meshes.Th_SetAnimation(first, 7);
    feed.Add({9, 0, 0});
    ReplayedBuffers gpu;
    gpu.Flush(feed.Faces());
    EXPECT_EQ(gpu.normals[0], 0x7E000080u);
    EXPECT_EQ(gpu.triangle_count, 4);
    // Vertices 8 to 11 are where a third square would go. They are still zero; a position with x =
    // 9 would mean that the upload read the live data.
    EXPECT_EQ(gpu.vertices[8].pos, Vector3(0));
}

TEST(BigMeshes, AFaceWithoutTrianglesLeavesNothingBehind)
{
    SquareFeed feed;
    feed.Add();
    feed.meshes.Th_StartAddFace({0, 1, 0}, feed.front, feed.back, 0, 3);
    for (int i = 0; i < 4; ++i)
        feed.meshes.Th_AddVertex({0, 0, 0}, {0, 1, 0});
    feed.meshes.Th_AddTriangulation({}, false, {});
    feed.meshes.Th_AddTextureCoord({}, {});
    // Number 0 stands for no face. The four vertices fed for it must be given back, or the next
    // square wouldn't begin at vertex 4.
    EXPECT_EQ(feed.meshes.Th_FaceComplete().number, 0);
    auto id = feed.Add({3, 0, 0});
    feed.meshes.Th_Remove(id);
    feed.Add({7, 0, 0});
    feed.meshes.Th_Flush();
    ReplayedBuffers gpu;
    gpu.Flush(feed.Faces());
    EXPECT_EQ(gpu.triangle_count, 4);
    // The square at x = 3 had vertices 4 to 7, and the one at x = 7 takes them over after its
    // removal.
    EXPECT_EQ(gpu.vertices[4].pos, Vector3(7, 0, 0));
}

// The geometry thread goes on changing what has been prepared for the upload.
TEST(BigMeshes, AreUploadedWhileTheyChange)
{
    SquareFeed feed;
    // This square isn't in alive and is never removed, which is the 1 added to the expected count
    // at the end.
    feed.Add();
    std::atomic<bool> done = false;
    std::vector<DrawnName> alive;
    std::thread geometry([&] {
        std::mt19937 random(3);
        for (int step = 1; step <= 20000; ++step) {
            // The maximum with 1 avoids a division by zero when nothing is alive; i isn't used in
            // that case.
            int what = int(random() % 10), i = int(random() % std::max<size_t>(alive.size(), 1));
            if (what < 6 || alive.empty()) {
                alive.push_back(feed.Add(Vector3(step, 0, 0)));
            } else if (what < 8) {
                feed.meshes.Th_Remove(alive[i]);
                alive.erase(alive.begin() + i);
            } else {
                feed.meshes.Th_SetAnimation(alive[i], uint8_t(step % 128));
            }
            // The last step, 20000, is a multiple of 50, so everything has been flushed when the
            // thread ends.
            if (step % 50 == 0) {
                feed.back = Plain({0, 0, 0, 1}); // another pair of materials
                feed.meshes.Th_Flush();
            }
        }
        done = true;
    });
    std::vector<ReplayedBuffers> gpu;
    auto upload = [&] {
        // Held for the whole upload, since the other thread can add meshes and prepare updates in
        // the meantime.
        std::lock_guard hold(feed.meshes.updates_lock);
        gpu.resize(feed.meshes.th_bigmeshes.size());
        for (size_t i = 0; i < gpu.size(); ++i) {
            feed.meshes.th_bigmeshes[i]->PairTable();
            gpu[i].Flush(*feed.meshes.th_bigmeshes[i]->adder);
        }
    };
    while (!done)
        upload();
    // alive belongs to the geometry thread until it has been joined. The upload after that fetches
    // what was flushed since the last round of the loop.
    geometry.join();
    upload();
    int triangles = 0;
    for (size_t i = 1; i < gpu.size(); ++i)
        triangles += gpu[i].DrawnTriangles();
    EXPECT_EQ(triangles, 2 * int(alive.size() + 1));
}

TEST(BigMeshes, SendAsMuchForAChangeInASmallModelAsInALargeOne)
{
    auto sent = [](int faces, auto change) {
        SquareFeed feed;
        std::vector<DrawnName> ids;
        for (int i = 0; i < faces; ++i)
            ids.push_back(feed.Add({i, 0, 0}, false));
        ReplayedBuffers gpu;
        auto bytes = [&] {
            feed.meshes.Th_Flush();
            // Counting starts anew after the flush, so only the bytes of this one upload are
            // returned.
            gpu.bytes_written = 0;
            gpu.Flush(feed.Faces());
            return gpu.bytes_written;
        };
        bytes();
        change(feed, ids);
        const size_t first = bytes();
        // With nothing changed in between, a second flush and upload must write nothing.
        EXPECT_EQ(bytes(), 0u); // it isn't sent again
        return first;
    };
    auto remove = [](SquareFeed& feed, auto& ids) { feed.meshes.Th_Remove(ids[3]); };
    // Replaces five neighboring faces by copies 1 m higher, as an edit does that moves a part of
    // the model.
    auto pull = [](SquareFeed& feed, auto& ids) {
        for (int i = 10; i < 15; ++i) {
            feed.meshes.Th_Remove(ids[i]);
            feed.Add({i, 1, 0}, false);
        }
    };
    constexpr int FEW = 4000, MANY = 100'000;
    EXPECT_EQ(sent(FEW, remove), sent(MANY, remove));
    EXPECT_EQ(sent(FEW, pull), sent(MANY, pull));
}

TEST(BigMeshes, SendNoMoreThanWhatHidesAndNothingOfItAgain)
{
    // Two triangles have 6 indices of 4 bytes, which is 24, and one border byte each: 26.
    constexpr int FACES = 50'000, BYTES = 26; // of the triangles of a face, with their border bytes
    SquareFeed feed;
    std::vector<DrawnName> ids;
    for (int i = 0; i < FACES; ++i)
        ids.push_back(feed.Add({i, 0, 0}, false));
    ReplayedBuffers gpu;
    auto sent = [&] {
        feed.meshes.Th_Flush();
        gpu.bytes_written = 0;
        gpu.Flush(feed.Faces());
        return int(gpu.bytes_written);
    };
    // One face goes and two come, so each edit leaves the model one face larger. Faces 0 and 4 lie
    // outside the range that is hidden.
    auto edit = [&](int face) {
        feed.meshes.Th_Remove(ids[face]);
        feed.Add({face, 1, 0}, false);
        feed.Add({face, 2, 0}, false);
        return sent();
    };
    sent();
    const int for_an_edit = edit(0);
    constexpr int FIRST = 1000, HIDDEN = 20'000; // several pages of them
    for (int i = FIRST; i < FIRST + HIDDEN; ++i)
        feed.meshes.Th_HideTemporarily(ids[i]);
    // Vertices don't need to be sent for hiding, so the triangles set the limit: 26 * 20,000 =
    // 520,000 bytes, with 100 to spare.
    EXPECT_LE(sent(), BYTES * HIDDEN + 100);
    EXPECT_EQ(gpu.DrawnTriangles(), 2 * (FACES + 1 - HIDDEN));
    EXPECT_EQ(sent(), 0);
    // Were the hidden faces sent along with later changes, this edit would cost more than the one
    // before they were hidden.
    EXPECT_EQ(edit(4), for_an_edit);
    feed.meshes.Th_UnhideAll();
    EXPECT_LE(sent(), BYTES * HIDDEN + 100);
    EXPECT_EQ(gpu.DrawnTriangles(), 2 * (FACES + 2));
}

TEST(BigMeshes, StayAsLargeAsTheyAreWhileFacesComeAndGo)
{
    constexpr int FACES = 5000;
    SquareFeed feed;
    std::deque<DrawnName> ids;
    for (int i = 0; i < FACES; ++i)
        ids.push_back(feed.Add({i, 0, 0}, false));
    ReplayedBuffers gpu;
    auto flush = [&] {
        feed.meshes.Th_Flush();
        gpu.Flush(feed.Faces());
    };
    flush();
    // Growing means new buffers and sending everything again, so places freed by removals have to
    // be used for the faces that follow.
    const int room = gpu.vertex_capacity;
    for (int i = 0; i < 4 * FACES; ++i) {
        feed.meshes.Th_Remove(ids.front());
        ids.pop_front();
        ids.push_back(feed.Add({i, 1, 0}, false));
        // Ten faces come and go between two flushes, so freed places are reused both within one
        // update and across updates.
        if (i % 10 == 0)
            flush();
    }
    flush();
    EXPECT_EQ(gpu.vertex_capacity, room);
    EXPECT_EQ(gpu.DrawnTriangles(), 2 * FACES);
    int triangles = 0;
    // 5000 squares with 2 triangles and 4 vertices each; places that have been freed don't count.
    EXPECT_EQ(feed.Faces().DebugAdderInfo(triangles), "10000 triangles, 20000 vertices");
}

// ── Edges ──

TEST(AddRemoveEdges, DrawsWhatAPlainListSaysAfterRandomChanges)
{
    struct PlainEdge {
        int id, number, color, animation;
        bool hidden;
    };
    std::mt19937 random(11);
    auto below = [&](int n) { return int(random() % n); };
    AddRemoveEdges edges;
    std::vector<PlainEdge> list;
    ReplayedBuffers gpu;
    int next_number = 1;
    auto add = [&] {
        int number = next_number++, color = below(256);
        int id = edges.AddEdge(Vector3(number, 0, 0), Vector3(number, 1, 0), EdgeColor(color));
        list.push_back({id, number, color, 0, false});
    };
    auto check = [&] {
        edges.Done();
        if (below(3) == 0)
            return;
        gpu.Flush(edges);
        std::map<int, int> drawn, expected;
        int i = 0;
        for (const MeshRun& run : gpu.runs) {
            bool moves = false;
            for (const int end = i + run.count; i < end; ++i) {
                const EdgeSegment& edge = gpu.edges.at(i);
                drawn[int(edge.v1.x)] = gpu.EdgeWord(i);
                // An edge's word has the color in its low 8 bits and the animation above them, so
                // color 3 with animation 2 is 3 | 2 << 8 = 515.
                moves |= gpu.EdgeWord(i) >> 8 >= ANIMATION_MIN;
                ASSERT_TRUE(run.bounds.Contains(edge.v1) && run.bounds.Contains(edge.v2));
            }
            ASSERT_EQ(run.moves, moves);
        }
        BBoxBuilder box;
        for (const PlainEdge& edge : list)
            if (!edge.hidden) {
                // Hidden edges are left out of the box too, unlike hidden faces.
                expected[edge.number] = edge.color | edge.animation << 8;
                box.Add(Vector3(edge.number, 0, 0));
                box.Add(Vector3(edge.number, 1, 0));
            }
        // drawn has one entry for each number, so an edge stored twice would make it smaller than
        // the count. Hidden edges leave the buffer altogether instead of staying as empty ones.
        ASSERT_EQ(int(drawn.size()), gpu.edge_count);
        ASSERT_EQ(drawn, expected);
        ASSERT_EQ(gpu.bounds.min, box.GetBBox().min);
        ASSERT_EQ(gpu.bounds.max, box.GetBBox().max);
    };
    for (int i = 0; i < 8193; ++i)
        add();
    check();
    // check() skips the upload in a third of its calls, so it is made up for here; if it has been
    // done already, nothing changes.
    gpu.Flush(edges);
    ASSERT_EQ(gpu.edge_count, 8193);
    // Edges are stored in the order they came and numbers start at 1, so index 8192 has number
    // 8193.
    EXPECT_EQ(gpu.edges[8192].v1.x, 8193);

    for (int step = 0; step < 20000 && !HasFatalFailure(); ++step) {
        int what = below(100), growth = step / 2500 % 2 ? 60 : 10;
        // Points into the list and holds only until the list changes, which is why the erase below
        // comes after the last use of the id.
        PlainEdge* edge = list.empty() ? nullptr : &list[below(int(list.size()))];
        if (what < growth || !edge) {
            add();
        } else if (what < 70) {
            edges.Remove(edge->id);
            list.erase(list.begin() + (edge - list.data()));
        } else if (what < 90) {
            edges.HideTemporarily(edge->id);
            edge->hidden = true;
        } else if (what < 99) {
            int animation = below(128);
            edges.SetAnimation(edge->id, uint8_t(animation));
            edge->animation = animation;
        } else if (below(5) == 0) {
            edges.UnhideAll();
            for (PlainEdge& e : list)
                e.hidden = false;
        }
        if (below(40) == 0)
            check();
    }
}

TEST(AddRemoveEdges, SendAsMuchForAChangeInASmallModelAsInALargeOne)
{
    auto sent = [](int count) {
        AddRemoveEdges edges;
        std::vector<int> ids;
        for (int i = 0; i < count; ++i)
            ids.push_back(edges.AddEdge(Vector3(i, 0, 0), Vector3(i, 1, 0), EdgeColor::Black));
        ReplayedBuffers gpu;
        edges.Done();
        gpu.Flush(edges);
        gpu.bytes_written = 0;
        edges.Remove(ids[3]);
        edges.Done();
        gpu.Flush(edges);
        return gpu.bytes_written;
    };
    EXPECT_EQ(sent(1000), sent(100'000));
}

// ── Pairs of materials ──

TEST(MaterialPairs, FindAMeshOfTheirKind)
{
    BigMeshes meshes;
    auto opaque = Plain({1, 0, 0, 1}), glass = Plain({0, 1, 0, 0.5f});
    auto pseudo = Plain({0, 0, 1, 1}, HSMaterial::PseudoOpacity);
    auto window = Plain({0, 0, 0, 1}, HSMaterial::Passthrough);
    // The kind is that of the mesh the pair was put in. Pairs of different kinds can't share a
    // mesh, while the order of the two sides makes no difference.
    auto kind = [&](auto& front, auto& back) {
        return int(meshes.th_bigmeshes[meshes.Th_BuildMaterialPair(front, back, 0).mesh_index]
                       ->transparent_sides);
    };
    EXPECT_EQ(kind(opaque, opaque), 0);
    EXPECT_EQ(kind(opaque, glass), 1);
    EXPECT_EQ(kind(glass, opaque), 1);
    EXPECT_EQ(kind(glass, glass), 2);
    EXPECT_EQ(kind(pseudo, pseudo), 7);
    EXPECT_EQ(kind(pseudo, glass), 8);
    EXPECT_EQ(kind(glass, window), 10);

    // The sides are sorted within the pair: glass is passed first, yet the opaque one becomes
    // hsmat1. Both orders therefore find the same pair, while other flags make another one.
    auto& pair = meshes.Th_BuildMaterialPair(glass, opaque, 0);
    EXPECT_EQ(&pair, &meshes.Th_BuildMaterialPair(opaque, glass, 0));
    EXPECT_EQ(pair.hsmat1, opaque);
    EXPECT_NE(&pair, &meshes.Th_BuildMaterialPair(opaque, glass, AltStemColor));
}

TEST(MaterialPairs, The129thOpensAnotherMesh)
{
    BigMeshes meshes;
    std::vector<std::shared_ptr<HSMaterial>> all;
    for (int i = 0; i < 129; ++i) {
        // The vector keeps the materials alive, so no two of them can have the same address.
        all.push_back(Plain({0, 0, 0, 1}));
        EXPECT_EQ(meshes.Th_BuildMaterialPair(all[i], all[i], 0).mesh_index, i < 128 ? 1 : 2);
    }
    // A replaced material frees its place, and the next pair takes it.
    meshes.Th_ReplaceMaterialsStart({all[5]});
    meshes.Th_ReplaceMaterialsDone();
    auto next = Plain({0, 0, 0, 1});
    auto& pair = meshes.Th_BuildMaterialPair(next, next, 0);
    // Either the new pair takes place 5, which has been freed in the first mesh, or it goes to the
    // second mesh, where place 0 is taken.
    EXPECT_EQ(pair.materialpair_index, pair.mesh_index == 1 ? 5u : 1u);
}

TEST(MaterialPairs, ShareTheTextureSlotsOfAMesh)
{
    struct Case {
        std::vector<int> taken;
        int single, pair; // the next free ones; -1: none
        bool two_singles, pair_and_single, two_pairs;
    };
    // Singles are taken from the low end and pairs from the high end, so that they stay out of
    // each other's way. A pair needs two neighbors: with 8, 10 and 12 free there is none, while 8,
    // 9, 11 and 12 hold two, of which 11 is given first. With 10, 11 and 12 free, a pair at 11
    // still leaves 10 for a single.
    for (const Case& c :
         {Case{{}, 0, 11, true, true, true},
          {{0}, 1, 11, true, true, true},
          {{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, 11, 11, true, false, false},
          {{0, 1, 2, 3, 4, 5, 6, 7, 8, 9}, 10, 11, true, true, false},
          {{0, 1, 2, 3, 4, 5, 6, 7, 9, 11}, 8, -1, true, false, false},
          {{0, 1, 2, 3, 4, 5, 6, 7, 10}, 8, 11, true, true, true},
          {{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, -1, -1, false, false, false}}) {
        TextureUsageMarker slots(NUM_TEXTURES);
        for (int slot : c.taken)
            slots.AddUsage(slot, false);
        EXPECT_EQ(slots.AnySingleFreeBit() ? slots.GetSingleFreeBit() : -1, c.single);
        EXPECT_EQ(slots.AnyDoubleFreeBit() ? slots.GetDoubleFreeBit() : -1, c.pair);
        EXPECT_EQ(slots.AnyTwoSingleFreeBits(), c.two_singles);
        EXPECT_EQ(slots.AnyDoubleAndSingleFreeBits(), c.pair_and_single) << c.taken.size();
        EXPECT_EQ(slots.AnyTwoDoubleFreeBits(), c.two_pairs) << c.taken.size();
    }
}

TEST(BigMeshes, ShowThemselvesOnceDuringALongLoadAndHaveRoomForTheRest)
{
    constexpr int FACES = 300'000;
    SquareFeed feed;
    feed.meshes.Th_StartLoad(FACES);
    int shown = 0;
    for (int i = 0; i < FACES; ++i) {
        feed.Add(Vector3(i, 0, 0), false);
        // Only the first time counts; the flag stays set, as nothing here clears it.
        if (feed.meshes.WaitingToFlush() && shown == 0)
            shown = i + 1;
    }
    EXPECT_EQ(shown, 11 * PAGE_SIZE); // the twelfth page of faces begins
    ReplayedBuffers gpu;
    // No Th_Flush comes first: the update was prepared when the flag went up, so it has only the
    // faces added until then.
    gpu.Flush(feed.Faces());
    EXPECT_EQ(gpu.triangle_count, 2 * shown);

    const int room = gpu.vertex_capacity;
    feed.meshes.Th_Flush();
    gpu.Flush(feed.Faces());
    EXPECT_EQ(gpu.triangle_count, 2 * FACES);
    EXPECT_EQ(gpu.vertex_capacity, room); // or all would have been sent anew
}

TEST(BigMeshes, CloseTheirGapsInTheMidstOfALoadThatNeedsNewBuffers)
{
    constexpr int BEFORE = 10'000, REMOVED = 10, FACES = 300'000;
    SquareFeed feed;
    std::vector<DrawnName> ids;
    for (int i = 0; i < BEFORE; ++i)
        ids.push_back(feed.Add(Vector3(i, 0, 0), false));
    ReplayedBuffers gpu;
    auto flush = [&] {
        feed.meshes.Th_Flush();
        gpu.Flush(feed.Faces());
        // Cleared by hand so that the load begins without a pending flush and the loop can see
        // when the flag goes up.
        feed.meshes.must_flush = false;
    };
    flush();
    for (int i = 0; i < REMOVED; ++i)
        feed.meshes.Th_Remove(ids[7 * i]);
    flush();
    // The removed faces are still there as empty triangles, which are the gaps that the load has
    // to close.
    ASSERT_GT(gpu.triangle_count, gpu.DrawnTriangles());

    feed.meshes.Th_StartLoad(FACES);
    int room = 0;
    for (int i = 0; i < FACES; ++i) {
        feed.Add(Vector3(BEFORE + i, 0, 0), false);
        if (feed.meshes.WaitingToFlush() && room == 0) {
            gpu.Flush(feed.Faces());
            // As many triangles as there are faces left, with no empty ones: the gaps were closed
            // when everything had to be sent to new buffers anyway.
            EXPECT_EQ(gpu.triangle_count, 2 * (BEFORE - REMOVED + i + 1));
            room = gpu.vertex_capacity;
        }
    }
    flush();
    EXPECT_EQ(gpu.vertex_capacity, room);
    ASSERT_EQ(gpu.DrawnTriangles(), 2 * (BEFORE - REMOVED + FACES));
    // Squares are 1 m wide, so corners further apart would show that vertices were moved to close
    // a gap while an index still pointed to the old place.
    for (int i = 0; i < gpu.triangle_count; ++i) {
        const PackedTriangle t = gpu.Triangle(i);
        ASSERT_LE(std::abs(gpu.vertices[t.v1].pos.x - gpu.vertices[t.v2].pos.x), 1);
        ASSERT_LE(std::abs(gpu.vertices[t.v1].pos.x - gpu.vertices[t.v3].pos.x), 1);
    }
}

} // namespace
