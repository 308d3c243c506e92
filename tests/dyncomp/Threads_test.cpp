// For the thread checker: hands point and groups move while the model changes.

#include "dyncomp/AnimationTest.h"

using peers::Block;

TEST_F(AnimationTest, HandsHoverAndGroupsMoveWhileUpdatesStreamIn)
{
    std::vector<Block> blocks;
    // Six rows of ten: the integer division picks the row.
    for (int i = 0; i < 60; ++i)
        blocks.push_back({.at = {double(i % 10), double(i / 10) + 1, 1}, .size = 0.5});
    for (size_t i = 0; i < blocks.size(); i += 2)
        blocks[i].animation = peers::Animation{0, 0, 1};
    blocks[1].attrs = {"_name", "a", "x", "0", "onclick", "animate(x,0,10)"};
    blocks[3].attrs = {"x", "0", "_x_formula", "a!x+40"};
    const peers::Model model = peers::MakeBlocks(blocks);
    Load(model);
    left().tracked = true;
    int played = 0;
    for (int frame = 0; frame < 400; ++frame) {
        if (frame % 100 == 50)
            peer.SendModel(model, {}, {}, true);
        // The two hands pass along the blocks in opposite directions and meet halfway.
        MoveTo({0.02 * frame, 1.25, 0.5}, 0);
        MoveTo({8 - 0.02 * frame, 1.25, 0.5}, 1);
        // Ten frames qualify, with block 0 at 0, 80, 160 and block 1 at 40, 120, 200. One that
        // falls into a running animation is skipped, so the count at the end asks for more than
        // three plays and not for ten.
        if (frame % 40 == 0 && !tool->plays.AnimationIsRunning() &&
            tool->plays.StartAnimation(true, Find(frame % 80 ? 1 : 0), Hand())) {
            tool->plays.StartUsingTool(Hand());
            ++played;
        }
        PositionTweaks::FetchPositionTweakedTree(*Root().geometry);
        Frames(1);
    }
    EXPECT_GT(played, 3);
}
