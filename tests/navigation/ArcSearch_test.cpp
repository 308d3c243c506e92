#include "navigation/ArcSearch.h"

#include <random>

#include "geometry/PeerModelTest.h"

using namespace engine;

namespace {

Parabola Throw(Vector3 from, Vector3 velocity)
{
    Parabola arc;
    arc.startPos = from;
    arc.projectileVelocity = velocity;
    arc.A = -4.905f;
    return arc;
}

class TheArc : public PeerModelTest {
protected:
    LineCastResult Find(const Parabola& arc, GeomCastHit& hit, bool check_animated = false)
    {
        auto access = geometry->WaitBVHAccess();
        return Th_FindProjectileCollision(*geometry, *access, arc, arc.A, check_animated, true,
                                          scan, hit);
    }
    std::optional<Bounds> scan;
    std::vector<std::shared_ptr<FaceGeometry>> Faces()
    {
        std::vector<std::shared_ptr<FaceGeometry>> faces;
        for (const auto& leaf : Leaves())
            if (auto face = std::dynamic_pointer_cast<FaceGeometry>(leaf))
                faces.push_back(face);
        return faces;
    }
};

} // namespace

TEST_F(TheArc, FindsWhatAPlainLoopFinds)
{
    Play(peers::MakeTown().frames);
    Settle();
    const auto faces = Faces();
    ASSERT_GT(faces.size(), 4000u);
    std::mt19937 random(7);
    auto within = [&](float low, float high) {
        return low + (high - low) * float(random() % 100001) / 100000;
    };
    auto access = geometry->WaitBVHAccess();
    int hits = 0;
    for (int i = 0; i < 10000; i++) {
        const Parabola arc = Throw({within(-40, 40), within(-1, 20), within(-40, 40)},
                                   {within(-12, 12), within(-10, 12), within(-12, 12)});
        const int ignore = i % 2 ? int(Parabola::TransparentFaces) : 0;
        float first = ARC_DURATION;
        std::shared_ptr<FaceGeometry> expected;
        for (const auto& face : faces)
            if (const float time = arc.IntersectWithFace(*face, ignore); time < first) {
                first = time;
                expected = face;
            }
        const auto found = arc.IntersectInsideBVHTree(access->bvh_tree(), ARC_DURATION, ignore);
        ASSERT_EQ(bool(found), bool(expected)) << "arc " << i;
        if (!found)
            continue;
        hits++;
        // Two faces that meet in an edge are both right there.
        EXPECT_NEAR(arc.IntersectWithFace(*found, ignore), first, 1e-4f) << "arc " << i;
    }
    EXPECT_GT(hits, 3000);
}

TEST_F(TheArc, KnowsWhereOneCanStand)
{
    Play(peers::MakeYard().frames);
    Settle();
    constexpr float NOWHERE = -99;
    const struct {
        const char* what;
        Vector3 from, velocity;
        LineCastResult result;
        Vector3 at;
    } cases[] = {
        {"the ground below", {-5, 1, 0}, {0, 0, 0}, LineCastResult::HitOk, {-5, 0, 0}},
        {"the ground below a wall", {2, 1, 0}, {5, 0, 0}, LineCastResult::HitOk, {2.4f, 0, 0}},
        {"the block's side, and the ground",
         {0, 0.4f, 6},
         {0, 0, 5},
         LineCastResult::HitOk,
         {0, 0, 6.6f}},
        {"ground beyond the model, but near it",
         {20.5f, 1, 0},
         {0, 0, 0},
         LineCastResult::HitOk,
         {20.5f, 0, 0}},
        {"ground far from the model", {60, 1, 0}, {0, 0, 0}, LineCastResult::Miss, {NOWHERE, 0, 0}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        GeomCastHit hit;
        EXPECT_EQ(Find(Throw(one.from, one.velocity), hit), one.result);
        if (one.at.x == NOWHERE)
            continue;
        EXPECT_LT(glm::distance(hit.w_point, one.at), 0.35f);
        EXPECT_NEAR(hit.w_normal.y, 1, 1e-4f);
    }

    Parabola cut = Throw({-5, 1, 0}, {0, 0, 0});
    cut.confirmVertex = [](Vector3 point) { return point.y > 0.5f; };
    GeomCastHit hit;
    EXPECT_EQ(Find(cut, hit), LineCastResult::HitOk) << "what the section cuts away isn't met";
    EXPECT_EQ(hit.material, nullptr) << "but the ground itself is";
}

TEST_F(TheArc, EndsAsFarFromTheWallsOfASmallModel)
{
    Play(peers::MakeYard().frames);
    Settle();
    const Parabola against_the_wall = Throw({2, 1, 0}, {5, 0, 0});
    auto access = geometry->WaitBVHAccess();
    auto lands = [&](float scale) {
        GeomCastHit hit;
        Th_FindProjectileCollision(*geometry, *access, against_the_wall, -4.905f / scale, false,
                                   true, {}, hit);
        return hit.w_point;
    };
    EXPECT_LT(glm::distance(lands(0.03f), lands(1)), 1e-3f);
}

TEST_F(TheArc, FindsTheFloorOfAScan)
{
    scan = Bounds::FromMinMax({-30, -2, -10}, {50, 5, 10});
    GeomCastHit hit;
    EXPECT_EQ(Find(Throw({40, 1, 0}, {0, 0, 0}), hit), LineCastResult::HitOk);
    EXPECT_NEAR(hit.w_point.y, -2, 1e-4f) << "where its points begin";
    Play(peers::MakeYard().frames);
    Settle();
    EXPECT_EQ(Find(Throw({40, 1, 0}, {0, 0, 0}), hit), LineCastResult::HitOk);
    EXPECT_NEAR(hit.w_point.y, 0, 1e-4f) << "the model's ground, if it has one";
}

// "1" stands for a component at rest that casts no shadow.
TEST_F(TheArc, EndsOnFloorsThatHaveOnceMoved)
{
    Play(peers::MakeYard().frames);
    Settle();
    for (const auto& [animation, meets_it] : {std::pair(0, true), {1, true}, {2, false}}) {
        geometry->topggeom->hs_anim = uint8_t(animation);
        GeomCastHit hit;
        Find(Throw({-5, 1, 0}, {0, 0, 0}), hit, true);
        EXPECT_EQ(hit.material != nullptr, meets_it) << animation;
    }
    geometry->topggeom->hs_anim = 0;
}
