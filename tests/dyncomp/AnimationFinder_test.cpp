// Which animated group a hand touches, or points at.

#include "dyncomp/AnimationTest.h"

using namespace engine;
using peers::Block;

namespace {

const peers::Animation MOVES{0, 0, 1};

// From x = 0 ahead, all with one definition: still, animated, animated, and far to the right.
const std::vector<Block> ROW{{.at = {0, 2, 0}},
                             {.at = {0, 4, 0}, .animation = MOVES},
                             {.at = {0.3, 4.5, 0}, .animation = MOVES},
                             {.at = {5, 0, 0}, .animation = MOVES}};

} // namespace

TEST_F(AnimationTest, HandsFindWhatTheyTouchElseWhatTheLaserMeetsFirst)
{
    Load(peers::MakeBlocks(ROW));
    const struct {
        const char* what;
        Vector3d hand;
        int block;      // -1: none
        float distance; // 0: touched
    } cases[] = {{"through a still one", {0.1, 0.5, 1}, 1, 3},
                 {"beside all", {-0.5, 0.5, 1}, -1, INFINITY},
                 {"behind the back", {0.1, 0.5, 6}, -1, INFINITY},
                 {"near a side", {0.1, 0.5, 3.99}, 1, 0},
                 {"deep in one, at the rim of another", {0.5, 0.5, 4.55}, 1, 0},
                 {"the other way round", {0.98, 0.5, 5.0}, 2, 0}};
    const auto finder = std::make_shared<AnimationFinder>();
    for (const auto& one : cases) {
        MoveTo(one.hand);
        Frames(2);
        finder->TryFind(Hand(), 0.03f);
        ASSERT_TRUE(inner::WaitUntilIdle(60));
        const auto found = finder->TryGetResult(Hand());
        EXPECT_EQ(found.ggeom, one.block < 0 ? nullptr : Find(one.block)) << one.what;
        if (std::isfinite(one.distance))
            EXPECT_NEAR(found.distance, one.distance, 0.01) << one.what;
    }
}

TEST_F(AnimationTest, ASelectedGroupIsTheAnswerUnlessAnotherIsTouched)
{
    Load(peers::MakeBlocks(ROW));
    selection().AddToSelection(Find(0));
    const auto finder = std::make_shared<AnimationFinder>();
    auto found = [&](const Vector3d& hand) {
        MoveTo(hand);
        Frames(2);
        finder->TryFind(Hand(), 0.03f);
        EXPECT_TRUE(inner::WaitUntilIdle(60));
        return finder->TryGetResult(Hand());
    };
    const auto selected = found({0.5, 0.5, 0.5});
    EXPECT_EQ(selected.ggeom, Find(0));
    EXPECT_NEAR(selected.distance, 2, 1e-4) << "to its middle";
    EXPECT_TRUE(NearlyEqual(selected.forward, {0, 0, 1}));
    EXPECT_EQ(found({0.1, 0.5, 4.01}).ggeom, Find(1));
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
        if (z < 3.9)
            EXPECT_EQ(touched, nullptr) << z;
    }
    EXPECT_EQ(finder->TryFindHover(Hand()), Find(1));
}
