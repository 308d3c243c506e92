// Which animated group a hand touches, or points at.

#include "dyncomp/AnimationTest.h"
#include "geometry/SourceMaterial.h"
#include "tools/snapping/FakeSectionPlane.h"

using namespace engine;
using peers::Block;

namespace {

// Checks which group an AnimationFinder gives for a hand at a set place before four blocks. The
// finder works in the background, so Search asks, waits until the worker is idle, and asks again.
// Blocks state their place as right, ahead, up, but hands as right, up, ahead: the block at {0, 4,
// 0} begins at z = 4 for a hand. The tests vary what stands in the laser's way, what is selected
// and how the hand approaches, and compare the answer with Find by block number.
const peers::Animation MOVES{0, 0, 1};

// From x = 0 ahead, all with one definition: still, animated, animated, and far to the right.
const std::vector<Block> ROW{{.at = {0, 2, 0}},
                             {.at = {0, 4, 0}, .animation = MOVES},
                             {.at = {0.3, 4.5, 0}, .animation = MOVES},
                             {.at = {5, 0, 0}, .animation = MOVES}};

} // namespace

class Finding : public AnimationTest {
protected:
    void SetUp() override
    {
        AnimationTest::SetUp();
        Load(peers::MakeBlocks(ROW));
    }
    AnimationFinder::Found Search(const Vector3d& hand)
    {
        MoveTo(hand);
        Frames(2);
        // This answer is dropped: the call starts the search for the new place, and the one after
        // the wait reads its result.
        finder->TryFind(Hand(), 0.03f);
        EXPECT_TRUE(inner::WaitUntilIdle(60));
        return finder->TryFind(Hand(), 0.03f);
    }
    const std::shared_ptr<AnimationFinder> finder = std::make_shared<AnimationFinder>();
};

TEST_F(Finding, WhatHandsTouchElseWhatTheLaserMeetsFirst)
{
    // A hand at x = 1.2 passes block 0 and meets block 2 at z = 4.5, thus 3.5 ahead of z = 1.
    // Inside two blocks the deeper one counts: z = 4.55 is 0.45 from block 1's far side, but just
    // 0.05 into block 2.
    const struct {
        const char* what;
        Vector3d hand;
        int block;      // -1: none
        float distance; // 0: touched
    } cases[] = {{"behind a still one", {0.1, 0.5, 1}, -1, INFINITY},
                 {"past a still one", {1.2, 0.5, 1}, 2, 3.5},
                 {"beside all", {-0.5, 0.5, 1}, -1, INFINITY},
                 {"behind the back", {0.1, 0.5, 6}, -1, INFINITY},
                 {"near a side", {0.1, 0.5, 3.99}, 1, 0},
                 {"deep in one, at the rim of another", {0.5, 0.5, 4.55}, 1, 0},
                 {"the other way round", {0.98, 0.5, 5.0}, 2, 0}};
    for (const auto& one : cases) {
        const auto found = Search(one.hand);
        EXPECT_EQ(found.ggeom, one.block < 0 ? nullptr : Find(one.block)) << one.what;
        if (std::isfinite(one.distance))
            EXPECT_NEAR(found.distance, one.distance, 0.01) << one.what;
    }
}

TEST_F(Finding, WhatStandsBehindThingsThatOneSeesThrough)
{
    const Vector3d before_still_one{0.1, 0.5, 1};
    {
        const FakeSectionPlane plane(AffineSpace::Plane({0, 0, 1}, -3.5));
        EXPECT_EQ(Search(before_still_one).ggeom, Find(1)) << "it is cut away";
    }
    EXPECT_EQ(Search(before_still_one).ggeom, nullptr);

    // Moved by 3 along x, block 0 no longer covers the hand's x = 0.1; DeactivateAll below puts it
    // back in the way.
    Shift(Find(0), 3);
    SettledFrames(3);
    EXPECT_EQ(Search(before_still_one).ggeom, Find(1)) << "it has moved away";
    Animator::DeactivateAll();
    SettledFrames(3);
    EXPECT_EQ(Search(before_still_one).ggeom, nullptr);

    const auto glass = std::make_shared<SourceMaterial>();
    glass->color.a = 0.3f;
    // The faces belong to the definition, so whatever group shares it turns to glass too.
    for (const auto& one : Find(0)->gdef->cdef->FacesEdges())
        if (auto face = std::dynamic_pointer_cast<FaceDefinition>(one))
            face->mat1 = face->mat2 = glass;
    EXPECT_EQ(Search(before_still_one).ggeom, Find(1));
}

TEST_F(Finding, ASelectedGroupWhereTheLaserMeetsIt)
{
    const Vector3d before_both{0.5, 0.5, 3.2}, before_one{0.1, 0.5, 3.2};
    selection().AddToSelection(Find(2));
    const auto selected = Search(before_both);
    EXPECT_EQ(selected.ggeom, Find(2));
    // Block 1 is nearer, at 4 - 3.2 = 0.8, yet the selected block 2 is found, at 4.5 - 3.2 = 1.3.
    EXPECT_NEAR(selected.distance, 1.3, 1e-4);
    EXPECT_EQ(Search(before_one).ggeom, Find(1));
    EXPECT_EQ(finder->TryGetResult(Hand()), Find(2)) << "menus are about what is selected";
    EXPECT_EQ(Search({0.1, 0.5, 4.01}).ggeom, Find(1)) << "it is touched";
    EXPECT_EQ(finder->TryGetResult(Hand()), Find(1));

    selection().ClearSelection();
    selection().AddToSelection(Find(0)); // which can't be clicked
    EXPECT_EQ(Search(before_both).ggeom, Find(1));
    EXPECT_EQ(finder->TryGetResult(Hand()), Find(0));
}

// A hand that holds another tool searches only where it could touch something.
TEST_F(AnimationTest, RestingHandsStillFindWhatTheyComeTo)
{
    Load(peers::MakeBlocks(ROW));
    const auto finder = std::make_shared<AnimationFinder>();
    Group touched;
    for (double z = 0; z <= 4.01; z += 0.05) {
        MoveTo({0.1, 0.5, z});
        Frames(1);
        touched = finder->TryFindHover(Hand());
        ASSERT_TRUE(inner::WaitUntilIdle(60));
        // On its way the hand passes through the still block 0, which must not count. From 3.9 on,
        // block 1 may come within reach, so those steps go unchecked.
        if (z < 3.9)
            EXPECT_EQ(touched, nullptr) << z;
    }
    EXPECT_EQ(finder->TryFindHover(Hand()), Find(1));
}
