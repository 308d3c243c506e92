/*
 * Checks what the laser hits when the hand has just turned, and what a whole sheaf of rays hits.
 * RayTraceAnywhere gives no hit until a search has ended, so the first test waits for the
 * background work before it expects one. After that the last hit is fitted to the hand's new
 * direction without waiting.
 */
#include "tools/snapping/LaserFinder.h"

#include "tools/snapping/SnapTest.h"

using namespace engine;

TEST_F(SnapTest, TheLaserFollowsTheHandInTheVeryFrame)
{
    Load(peers::MakeBox());
    MoveTo({0.5, 0.5, -1});
    SettledFrames(1);
    EXPECT_FALSE(LaserFinder::RayTraceAnywhere(Hand())) << "nothing was searched yet";
    ASSERT_TRUE(inner::WaitUntilIdle(60));
    auto hit = LaserFinder::RayTraceAnywhere(Hand());
    ASSERT_TRUE(hit);
    EXPECT_EQ(hit->face_geom->fdef->entity_id, 23);
    EXPECT_NEAR(hit->arcHitTime, 1, 1e-5);

    // The hand is 1 away from the face, so 10 degrees move the hit to x = 0.5 + tan 10° =
    // 0.676327, at a distance of 1 / cos 10° = 1.015427.
    manager->objects[1]->transform->SetRotation(Euler({0, 10, 0}));
    Frames(1);
    hit = LaserFinder::RayTraceAnywhere(Hand());
    ASSERT_TRUE(hit);
    EXPECT_LT(Vector3d::Distance(hit->GetHitPoint(), {0.676327, 0.5, 0}), 1e-5);
    EXPECT_NEAR(hit->arcHitTime, 1.015427, 1e-5);

    // Away from the box: the last hit counts until a search has found nothing.
    manager->objects[1]->transform->SetRotation(Euler({0, 180, 0}));
    Frames(1);
    EXPECT_TRUE(LaserFinder::RayTraceAnywhere(Hand()));
    ASSERT_TRUE(inner::WaitUntilIdle(60));
    EXPECT_FALSE(LaserFinder::RayTraceAnywhere(Hand()));
}

TEST_F(SnapTest, ASheafOfRaysTellsWhatPartOfItHits)
{
    Load(peers::MakeBox());
    auto access = Root().geometry->WaitBVHAccess();
    // The sheaf starts on a line from x = -0.5 to 0.5 and goes down, but the box begins at x = 0.
    // So the part that hits runs from fraction 0.5 to 1.
    const auto hit =
        LaserFinder::Th_SheafTrace(*access, {{-0.5, 2, 0.5}, {0.5, 2, 0.5}, {0, -1, 0}}, {});
    ASSERT_TRUE(hit.fgeom);
    EXPECT_EQ(hit.fgeom->fdef->entity_id, 22);
    EXPECT_NEAR(hit.frac1, 0.5, 1e-6);
    EXPECT_NEAR(hit.frac2, 1, 1e-6);
    EXPECT_NEAR(hit.distance1, 1, 1e-6);
    EXPECT_LT(Vector3d::Distance(hit.fgeomp1, {0, 1, 0.5}), 1e-6);
}
