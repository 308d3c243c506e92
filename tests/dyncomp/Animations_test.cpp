// How groups move: their slots in the renderer, and where searches find them.

#include <gmock/gmock.h>

#include "dyncomp/AnimationTest.h"
#include "geometry/AbstractGeometry.h"
#include "geometry/GeomBkgndThread.h"
#include "render/DrawnModel.h"
#include "render/GpuLayouts.h"

using namespace engine;
using peers::Block;

// Plays animations on scripted models and checks where groups end up: in the position tweaks, in
// the tree that searches use, and in the slots from which the renderer reads their shift. A group
// with a slot of its own has an hs_anim above 1, while one that merely moves along has the slot of
// the group that carries it. Most tests load blocks, start a movement with Play or Shift, let some
// frames pass and then compare. The later ones go through clicks and drags, with a geometry thread
// at work, a lost hand or a mirrored group.
ENGINE_SCENE("Scene 1", BuildSnapTestScene)

namespace {

const peers::Animation ONE_METRE{0, 0, 1};

// Gathers the leaves of the tree. The callback answers true for each node, so none is turned down
// on the way.
std::vector<FaceGeometry*> Faces(const BVH& tree)
{
    std::vector<FaceGeometry*> faces;
    tree.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (node.IsLeaf())
            faces.push_back(&node.As<FaceGeometry>());
        return true;
    });
    return faces;
}

// The shift that the renderer applies to a slot.
float DrawnShift(Model& root, int slot)
{
    // A slot takes three rows of the shared table: slot 2 begins 6 rows after ANIM_MATRICES. The w
    // of its first row is the shift along x.
    return root.huge_sketch->Inside()
        .small_shared_stuff.at(size_t(SharedTable::ANIM_MATRICES + 3 * slot))
        .w;
}

std::vector<Block> Row(int count)
{
    std::vector<Block> blocks;
    for (int i = 0; i < count; ++i)
        blocks.push_back({.at = {0, double(i), 0}, .size = 0.5, .animation = ONE_METRE});
    return blocks;
}

} // namespace

TEST_F(AnimationTest, SearchesFindMovedGroupsWhereTheyAre)
{
    Load(
        peers::MakeBlocks({{.at = {0, 2, 1}, .size = 0.5, .animation = ONE_METRE},
                           {.at = {0, 4, 1}, .size = 0, .animation = ONE_METRE}})); // squashed flat
    Geometry& geometry = *Root().geometry;
    // Nothing has moved yet, so there is no tree at all, rather than an empty one.
    EXPECT_EQ(PositionTweaks::FetchPositionTweakedTree(geometry), nullptr);
    Play(Find(0));
    Play(Find(1));
    const auto tree = PositionTweaks::FetchPositionTweakedTree(geometry);
    ASSERT_TRUE(tree);
    EXPECT_EQ(PositionTweaks::FetchPositionTweakedTree(geometry), tree) << "made once";
    const auto faces = Faces(*tree);
    // Six faces for the one cube. The second block has moved too, but with a size of 0 it has no
    // faces worth finding.
    EXPECT_EQ(faces.size(), 6u);
    for (auto* face : faces)
        EXPECT_EQ(face->group_geom->Parent(), Find(0));
    const BBox bounds = tree->GetBounds().value();
    // The block stood at x 0 to 0.5 and has moved by one metre. Its height of 1 and its distance
    // of 2 are unchanged; they change places between the block's {0, 2, 1} and this box.
    EXPECT_TRUE(NearlyEqual(bounds.min, {1, 1, 2}));
    EXPECT_TRUE(NearlyEqual(bounds.max, {1.5f, 1.5f, 2.5f}));

    Find(0)->visibility = GroupGeometry::Visibility::Hidden; // by its tag
    // The tree is kept between calls, as checked above, so it has to be dropped before the hidden
    // group can disappear from it.
    tool->plays.ResetAnimationFinder();
    EXPECT_THAT(Faces(*PositionTweaks::FetchPositionTweakedTree(geometry)), testing::IsEmpty());

    tool->plays.DeactivateAnimations(true, false);
    EXPECT_EQ(PositionTweaks::FetchPositionTweakedTree(geometry), nullptr);
    // The caller shares ownership of the old tree, so a search that is still using it isn't
    // disturbed when the animations end.
    EXPECT_EQ(Faces(*tree).size(), 6u) << "whoever has it keeps it";
}

TEST_F(AnimationTest, OneHundredAndTwentySixGroupsMoveAndTheRestWaits)
{
    constexpr int COUNT = 130, SLOTS = 126;
    Load(peers::MakeBlocks(Row(COUNT)));
    std::vector<int> slots;
    for (int frame = 0; frame < 200; ++frame) {
        // In each frame all 130 ask for a slot, four more than there are. This is where slots
        // could start to wander from group to group.
        for (int i = 0; i < COUNT; ++i)
            Shift(Find(i), float(frame) * 0.01f);
        SettledFrames(1);
        std::vector<int> now;
        for (int i = 0; i < COUNT; ++i)
            now.push_back(Find(i)->hs_anim);
        // The first frames may still hand out slots. From then on each group must have the same
        // one as in the frame before, and no geometry may be waiting to be flushed because of a
        // change.
        if (frame > 3) {
            ASSERT_EQ(now, slots) << "frame " << frame;
            ASSERT_FALSE(Root().huge_sketch->WaitingToFlush()) << "the geometry thread had work";
        }
        slots = now;
    }
    EXPECT_EQ(std::count_if(slots.begin(), slots.end(), [](int slot) { return slot > 1; }), SLOTS);
}

TEST_F(AnimationTest, ADoorOpensInACupboardThatHasMoved)
{
    // A plain group lies between them.
    std::vector<Block> blocks{{.at = {0, 0, 0}, .animation = ONE_METRE},
                              {.at = {0, 0, 0}, .inside = 0},
                              {.at = {0, 0, 0}, .size = 0.5, .inside = 1, .animation = ONE_METRE}};
    for (const Block& other : Row(121))
        blocks.push_back(other);
    Load(peers::MakeBlocks(blocks));
    const Group cupboard = Find(0), door = Find(2);
    Play(cupboard);
    EXPECT_GT(cupboard->hs_anim, 1);
    // The door hasn't moved by itself, so it is drawn with the cupboard's slot, even through the
    // plain group between them.
    EXPECT_EQ(door->hs_anim, cupboard->hs_anim);
    Play(door);
    EXPECT_GT(door->hs_anim, 1);
    EXPECT_NE(door->hs_anim, cupboard->hs_anim);
    // A slot holds the whole way from the place at rest: one metre of the cupboard and one of the
    // door.
    EXPECT_NEAR(DrawnShift(Root(), door->hs_anim), 2, 1e-5);

    // The cupboard goes back from 1 to 0.25, so the door's own slot must now say 0.25 + 1 = 1.25,
    // though the door itself wasn't touched.
    Shift(cupboard, 0.25f);
    SettledFrames(2);
    EXPECT_NEAR(DrawnShift(Root(), door->hs_anim), 1.25, 1e-5) << "it moves along";

    // Others take slots until the door must give up its own.
    tool->plays.DeactivateAnimations(true, false);
    SettledFrames(2);
    EXPECT_EQ(door->hs_anim, 0);
    // Now the door moves before the cupboard, the other way round than above, and must still end
    // up with a slot of its own.
    Play(door);
    Play(cupboard);
    EXPECT_NE(door->hs_anim, cupboard->hs_anim);
    for (float x : {0.1f, 0.2f}) { // what has just moved keeps its slot
        Shift(Find(3), x);
        SettledFrames(1);
    }
    // The blocks from 3 on are the 121 of Row; they all move in the same frame.
    for (int i = 3; i < int(blocks.size()); ++i)
        Shift(Find(i), 1);
    SettledFrames(5);
    EXPECT_GT(cupboard->hs_anim, 1);
    EXPECT_EQ(door->hs_anim, cupboard->hs_anim) << "it is closed, but stands in the cupboard";
}

// Animations count in the group around them, though its content counts from the model's origin
// while it is open.
TEST_F(AnimationTest, WhatLiesInAnOpenedGroupMovesAsInAClosedOne)
{
    const Matrix4x4d turned =
        Matrix4x4d::GetTranslationRotationMatrix({}, Quaterniond::AngleAxis(40, Vector3d::up));
    const Matrix4x4d mirrored = Matrix4x4d::GetTranslationScalingMatrix({}, {-1, 1, 1});
    // A turn with one more entry changed is no longer a pure rotation: its axes aren't at right
    // angles. Code that took it apart into turn and scale would lose that.
    Matrix4x4d skewed = turned;
    skewed.m01 = 0.5;
    const struct {
        const char* what;
        Matrix4x4d group, block;
        peers::Animation animation;
    } cases[] = {
        {"a drawer in a turned group", turned, Matrix4x4d::identity, {0, 1, 2}},
        {"a door in a mirrored one", mirrored, turned, {5, 0, 90}},
        {"a skewed block", turned, skewed, {2, 0, 1}},
    };
    auto corners = [](const Matrix4x4d& place) {
        // Four corners that don't lie in one plane. Where they go fixes an affine matrix entirely,
        // mirroring and skew included, so comparing them compares whole matrices.
        return std::array{place.MultiplyPoint({}), place.MultiplyPoint({1, 1, 0}),
                          place.MultiplyPoint({0, 1, 1}), place.MultiplyPoint({1, 0, 1})};
    };
    for (const auto& one : cases) {
        Load(peers::MakeBlocks(
            {{.at = {2, 3, 1}, .size = 0.5},
             {.at = {1, 0, 0}, .size = 0.5, .inside = 0, .animation = one.animation}}));
        for (int block : {0, 1}) {
            const Group group = Find(block);
            group->gdef->original_matrix =
                group->gdef->original_matrix * (block ? one.block : one.group);
            // The matrix in use is worked out from original_matrix, so a change to that one has no
            // effect before this call.
            group->UpdateMatrix();
        }
        auto moved = [&] {
            Play(Find(1));
            return corners(
                PositionTweaks::TweakMatrix(PositionTweaks::FetchPositionTweaks(), Find(1)));
        };
        // The order counts: the corners at rest are read before moved() plays the animation.
        const auto rests = corners(Find(1)->matrix()), closed = moved();
        Root().geometry->bkgnd_thread->RNativeOpenGroup(Find(0));
        // Opening goes through the geometry thread, so the group isn't open yet when the call
        // returns.
        ASSERT_TRUE(FramesUntil([&] { return Find(0)->is_active_self(); })) << one.what;
        SettledFrames(3);
        const auto opened = moved();
        for (size_t i = 0; i < rests.size(); ++i) {
            // Opened or closed, the block must end in the same place. The distances from the first
            // corner are then compared with those at rest, which shows that it was moved and
            // turned but not bent or scaled.
            EXPECT_LT(Vector3d::Distance(opened[i], closed[i]), 1e-4) << one.what << ", " << i;
            EXPECT_NEAR(Vector3d::Distance(closed[i], closed[0]),
                        Vector3d::Distance(rests[i], rests[0]), 1e-4)
                << one.what << ", " << i << ": it keeps its shape";
        }
        // Without this, a block that never moved would pass. The last corner is used because the
        // first is the block's own origin, which a turn about it would leave in place.
        EXPECT_GT(Vector3d::Distance(closed[3], rests[3]), 0.1) << one.what;
    }
}

// ── Clicks ──

TEST_F(AnimationTest, AClickWaitsForTheModelThatItReads)
{
    Load(peers::MakeBlocks({{.at = {0, 0, 0}, .attrs = {"x", "0", "onclick", "animate(x,0,10)"}}}));
    const Group group = Find(0);
    std::atomic<bool> locked = false, changed = false;
    std::thread geometry_thread([&, geometry = Root().geometry] {
        std::unique_lock writing(geometry->updates_rwlock);
        // Set once the lock is held. The test waits for it, as a click that came before the lock
        // would have nothing to wait for and would find changed still false.
        locked = true;
        std::this_thread::sleep_for(std::chrono::milliseconds(50)); // so that it would be too early
        changed = true;
    });
    while (!locked)
        std::this_thread::yield();
    EXPECT_TRUE(tool->plays.StartAnimation(true, group, Hand()));
    // The thread sets it just before it lets go of the lock, so it is true only if StartAnimation
    // has waited for the lock.
    EXPECT_TRUE(changed);
    geometry_thread.join();
    tool->HandleCancel();
}

TEST_F(AnimationTest, AClickThatShowsNothingSaysSo)
{
    Load(peers::MakeBlocks(
        {{.at = {0, 3, 0}, .attrs = {"material", "oak", "onclick", "set(material,1,2)"}}}));
    Hold({0.5, 0.5, 1}, 10);
    EXPECT_EQ(Hint(), "point & click to trigger animation; touch to drag");
    Click();
    SettledFrames(10);
    EXPECT_EQ(Hint(), "what this click changes can't be shown here");
    EXPECT_FALSE(InUse());
}

TEST_F(AnimationTest, AHandThatIsLostTakesNothingAlong)
{
    Load(peers::MakeBlocks({{.at = {0, 2, 1}, .size = 0.5, .animation = ONE_METRE}}));
    const Group group = Find(0);
    // The block's front is at z = 2, so the hand is 0.01 inside it and touches, which makes the
    // hint "drag".
    Hold({0.25, 1.25, 2.01});
    EXPECT_EQ(Hint(), "drag");
    Trigger(true);
    SettledFrames(2);
    MoveTo({0.75, 1.25, 2.01});
    SettledFrames(60);
    // The hand went from x = 0.25 to 0.75 and has taken the block along by 0.5. Once tracking is
    // lost, below, the block must go back to 0 and the tool must be free.
    EXPECT_NEAR(Animator::FindAnimator(group)->GetCurrentPosition().x, 0.5, 1e-4);
    right().tracked = false;
    SettledFrames(5);
    EXPECT_FALSE(InUse());
    EXPECT_NEAR(Animator::FindAnimator(group)->GetCurrentPosition().x, 0, 1e-4);
}

TEST_F(AnimationTest, ALidThatOpensBeyondARightAngleClosesAgain)
{
    Load(peers::MakeBlocks({{.at = {0, 0, 1}, .animation = peers::Animation{3, 0, 120}}}));
    // The first play opens the lid and the second, with nothing reset between them, closes it.
    for (float degrees : {-120, 0}) {
        Play(Find(0));
        const Quaternion now = Animator::FindAnimator(Find(0))->transform->LocalRotation();
        // A quaternion and its negative are the same turn, hence the absolute value. The product
        // is the cosine of half the angle between both, so 0.9999 allows about 1.6 degrees.
        EXPECT_GT(std::abs(glm::dot(now, Euler({degrees, 0, 0}))), 0.9999f) << degrees;
    }
}

TEST_F(AnimationTest, TurningGroupsFollowTheHandMirroredOrNot)
{
    Load(peers::MakeBlocks({{.at = {0, 0, 1}, .animation = peers::Animation{5, 0, 0}}}));
    // The block's origin has x = 0 and z = 0, so its upright axis is that of the world, and
    // turning this point by 30 degrees about it gives where the hand should lead it.
    const Vector3 handle(0.9f, 1.5f, 0.1f);
    const Quaternion turn = Euler({0, 30, 0});
    for (double side : {1, -1}) {
        const Group group = Find(0);
        group->gdef->original_matrix.m00 = side;
        group->UpdateMatrix();
        const auto animator = Animator::FindAnimator(group);
        const auto drag = SimpleAnimation(animator, false);
        // The first step takes hold at the handle; the second moves the hand on by the turn that
        // the group must follow.
        for (const Vector3& hand : {handle, turn * handle}) {
            MoveTo(Vector3d(hand));
            Frames(1);
            drag->HandleDrag(Hand());
        }
        const Vector3 held = Vector3(animator->GetPositionTweak().value() * Vector4(handle, 1));
        EXPECT_LT(glm::distance(held, turn * handle), 0.01f) << side;
        // Puts the group back to rest, so that the mirrored round doesn't begin from the turn of
        // the first one.
        Animator::DeactivateAll();
        SettledFrames(1);
    }
}
