// A desktop that can't reach the headset by itself: the cloud's relay brings it, beside one that
// has a cable.

#include "stage/SessionsTest.h"

namespace {

using peers::Json;

class SessionsRelay : public testing::Test {
protected:
    SessionsRelay()
    {
        anna.Load(peers::MakeSquare()); // by the cable
        WaitForTheRelay();
    }
    void WaitForTheRelay()
    {
        const auto socket = anna.Comes({{"path", "/cloudsession/d1"}});
        ASSERT_TRUE(socket);
        anna.id = (*socket)["to"];
    }
    void StreamFromAfar()
    {
        anna.Desktop({{"do", "model"}, {"name", "box"}});
        EXPECT_TRUE(anna.Gets({{"cmd", "stat"}, {"ev", "model group bytes"}}));
    }

    peers::Cloud cloud;
    Person anna{cloud,
                {"--set", "unity_quest_connection_server=" + cloud.Address("/cloudsession/d1")}};
};

} // namespace

TEST_F(SessionsRelay, GivesWayToWhicheverDesktopSpokeLast)
{
    StreamFromAfar();
    EXPECT_TRUE(anna.FramesUntil([&] { return !anna.peer.Connected(); }));
    anna.Take("T_Pencil");
    anna.Tip({0.005, 0.003, -0.004});
    anna.Drag({-0.503, 0.002, 0.001});
    EXPECT_TRUE(anna.Gets({{"cmd", "edit_add_edge"}}));

    anna.peer.Close();
    anna.peer.Connect("127.0.0.1", anna.stage.Port());
    anna.Load(peers::MakeSquare());
    anna.Frames(10 * 72);
    EXPECT_TRUE(anna.peer.Connected());
    EXPECT_FALSE(anna.Came({{"path", "/"}})) << "nobody asked for the relay again";
}

TEST_F(SessionsRelay, IsThereAgainOnceTheFarDesktopHasLeft)
{
    for (int i = 0; i < 2; ++i) {
        StreamFromAfar();
        anna.Tell({{"cmd", "close_link"}});
        WaitForTheRelay();
    }
    StreamFromAfar();
}
