// For the thread checker: what people select while their model changes.

#include "tools/selecting/SelectTest.h"

TEST_F(SelectTest, BoxesAndBubblesRunWhileUpdatesStreamIn)
{
    const peers::Model town = peers::MakeTown();
    Load(town);
    Hold({-0.1, 5, -0.1});
    Trigger(true);
    int most = 0;
    for (int frame = 0; frame < 240; ++frame) {
        if (frame % 80 == 10)
            peer.SendModel(town, {}, {}, true);
        if (frame % 60 == 59)
            tool->MoveScrollWheel(Hand(), true);
        MoveTo({0.1 * frame, 0.02 * frame, 0.1 * frame});
        Frames(1);
        most = std::max(most, selection().currently_selected.Count());
    }
    Trigger(false);
    SettledFrames(3);
    EXPECT_GT(most, 0);
}
