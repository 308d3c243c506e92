// What becomes of a session when its line breaks, when one leaves, and when others give orders.

#include <filesystem>

#include "stage/SessionsTest.h"

namespace {

using peers::Json;

std::string PathOf(const std::optional<Json>& socket)
{
    return socket ? (*socket)["path"].get<std::string>() : "";
}

class SessionsLines : public testing::Test {
protected:
    SessionsLines() { anna.Join(); }

    void Do(const char* what) { cloud.Do({{"do", what}, {"to", anna.id}}); }
    Json Socket() const { return {{"to", anna.id}, {"path", "/multiedit/f1"}}; }
    double Now() // of the program's clock
    {
        return anna.stage.Do(R"({"do":"frames","n":0})").At("time").Number();
    }
    double Reconnects() // when, by that clock
    {
        EXPECT_TRUE(
            anna.FramesUntil([&] { return !anna.Logged("RetryWebSocket connecting to").empty(); }));
        return Now();
    }

    peers::Cloud cloud;
    Person anna{cloud};
};

} // namespace

TEST_F(SessionsLines, ThatIsCutLosesNothing)
{
    ASSERT_TRUE(anna.Came(Socket())); // the first one
    anna.Take("T_Pencil");
    anna.Tip({0.005, 0.003, -0.004});
    anna.Trigger(true);
    anna.Tip({-0.503, 0.002, 0.001});
    anna.Frames(60);
    anna.Logged("");
    const double cut = Now();
    Do("cut");
    anna.Trigger(false); // sends the edit into a line that is no more
    EXPECT_LT(Reconnects(), cut + 2.5);
    EXPECT_TRUE(PathOf(anna.Comes(Socket())).ends_with("rws=key-" + std::to_string(anna.id)));
    EXPECT_TRUE(anna.Gets({{"cmd", "edit_add_edge"}}));
    anna.Frames(72);
    EXPECT_FALSE(anna.Got({{"cmd", "edit_add_edge"}}));
}

TEST_F(SessionsLines, ThatFallSilentAreGivenUp)
{
    ASSERT_TRUE(anna.Came(Socket()));
    anna.Tell({{"cmd", "cheer"}}); // the last that it hears
    ASSERT_TRUE(anna.FramesUntil(
        [&] { return !anna.Logged("cloudsession message with unknown cmd").empty(); }));
    Do("hold");
    const double held = Now(), reconnects = Reconnects();
    EXPECT_GT(reconnects, held + 5.9);
    EXPECT_LT(reconnects, held + 8.5);
    EXPECT_TRUE(anna.Comes(Socket()));
}

TEST_F(SessionsLines, ThatTheServerHasForgottenBeginAnew)
{
    constexpr int MUTED_AND_VIEW_ONLY = 15;
    anna.Tell({{"cmd", "force_readonly"}, {"flags", 1}});
    ASSERT_TRUE(anna.Comes({{"text", {{"cmd", "rename_player"}, {"flags", MUTED_AND_VIEW_ONLY}}}}));
    Do("forget");
    Do("cut");
    const auto joined = anna.Comes({{"text", {{"cmd", "multiedit"}}}});
    ASSERT_TRUE(joined);
    EXPECT_EQ((*joined)["text"]["reloading"], 1);
    EXPECT_GT((*joined)["to"], anna.id);
    EXPECT_EQ((*joined)["text"]["flags"], MUTED_AND_VIEW_ONLY);
    anna.id = (*joined)["to"];
    EXPECT_TRUE(anna.Gets({{"cmd", "stat"}, {"ev", "model group bytes"}}));
    anna.Frames(72);
    EXPECT_FALSE(anna.Came({{"text", {{"cmd", "rename_player"}}}}));

    cloud.Do({{"do", "page"}, {"path", "/multiedit/f1"}, {"status", 503}}); // there is no way back
    anna.Tell({{"cmd", "reload_hint"}});
    EXPECT_TRUE(anna.FramesUntil([&] { return bool(anna.FindText("The session has ended")); }));
}

TEST_F(SessionsLines, EndWhenADesktopIsPreferred)
{
    ASSERT_TRUE(anna.Came(Socket()));
    peers::Peer desktop;
    desktop.Connect("127.0.0.1", anna.stage.Port());
    desktop.SendModel(peers::MakeSquare());
    ASSERT_TRUE(anna.FramesUntil([&] {
        return desktop.Wait({{"cmd", "stat"}, {"ev", "model group bytes"}}, 0).has_value();
    }));
    anna.Frames(10 * 72);
    EXPECT_FALSE(anna.Came({{"path", "/"}})) << "it went back into the session";
    EXPECT_TRUE(desktop.Connected());
    EXPECT_FALSE(anna.FindText("The session has ended")) << "she knows";
}

TEST_F(SessionsLines, SayWhenTheHostEndsThem)
{
    anna.Tell({{"cmd", "close_link"}});
    anna.Tell(R"(@{"cmd":"close","msg":"it is over"})");
    EXPECT_TRUE(anna.FramesUntil([&] { return bool(anna.FindText("The host has ended it.")); }));
    anna.Frames(72);
    EXPECT_FALSE(anna.Came({{"text", {{"cmd", "multiedit"}}}})) << "she joins again";
    anna.Look("ended", {0, 1.6, 0});
}

TEST_F(SessionsLines, SayNothingWhenOneComesBackByItself)
{
    anna.Tell({{"cmd", "reload_hint"}});
    anna.Tell({{"cmd", "close_link"}});
    ASSERT_TRUE(anna.Comes({{"text", {{"cmd", "multiedit"}}}}));
    EXPECT_FALSE(anna.FindText("The session has ended"));
}

TEST_F(SessionsLines, LeaveNothingBehind)
{
    auto leave = [&] {
        anna.peer.Close();
        anna.peer.Connect("127.0.0.1", anna.stage.Port());
        anna.Load(peers::MakeSquare());
    };
    auto threads = [&] {
        const auto folder = "/proc/" + std::to_string(anna.stage.Pid()) + "/task";
        const std::filesystem::directory_iterator all(folder);
        return std::distance(begin(all), end(all));
    };
    auto things_after = [&](int visits) {
        while (visits-- > 0) {
            anna.Join();
            leave();
        }
        return anna.Live();
    };
    leave();
    auto before = anna.Live();
    const auto threads_once = threads();
    auto after = things_after(3);
    if (after != before) // the mesh of the model's axes stays, too, once they have shown
        before = std::exchange(after, things_after(3));
    EXPECT_EQ(after, before);
    EXPECT_TRUE(anna.FramesUntil([&] { return threads() == threads_once; }));
}

TEST_F(SessionsLines, GoOnAfterWhatMakesNoSense)
{
    ASSERT_TRUE(anna.Came(Socket()));
    for (const char* nonsense :
         {R"({"cmd":"sound_server","names":["127.0.0.1"]})",
          R"({"cmd":"connected","id":9,"v":"Zoe"})", // begins to talk there
          R"({"cmd":"sound_server","names":["127.0.0.1","x","y","z"]})",
          R"({"cmd":"connected","id":9,"v":"Zoe"})",
          R"({"cmd":"shared_data","v":"section_plane","param":[1]})",
          R"({"cmd":"note","names":[]})", R"({"cmd":"disconnected","id":9,"count":-2000000000})",
          R"({"cmd":"nothing known"})", "no object", R"({"cmd": )"}) // ends the socket
        anna.Tell(nonsense);
    EXPECT_TRUE(anna.Comes(Socket()));
    anna.Tell({{"cmd", "note"}, {"names", {"Hello", "Still here"}}});
    EXPECT_TRUE(anna.FramesUntil([&] { return bool(anna.FindText("Still here")); }));
}

TEST_F(SessionsLines, CarryTheOrdersOfOthers)
{
    const auto mute = [&](int on) { anna.Tell({{"cmd", "force_mute"}, {"flags", on}}); };
    const auto becomes = [&](int flags) {
        return anna.Comes({{"text", {{"cmd", "rename_player"}, {"flags", flags}}}}).has_value();
    };
    mute(0);
    anna.Frames(72);
    EXPECT_FALSE(anna.Came({{"text", {{"cmd", "rename_player"}}}})) << "others didn't mute her";
    anna.Speak();
    mute(1);
    EXPECT_TRUE(becomes(Person::MUTED));
    EXPECT_TRUE(anna.FramesUntil([&] { return bool(anna.FindText("You are muted")); }));
    anna.Look("muted", {0, 1.6, 0});
    Do("forget"); // who muted her counts over a renewed line, too
    Do("cut");
    anna.Arrive();
    mute(0);
    EXPECT_TRUE(becomes(Person::HEARD));

    anna.Take("T_Pencil");
    anna.Tell({{"cmd", "force_readonly"}, {"flags", 1}});
    anna.Frames(30);
    auto draw = [&] {
        anna.Tip({0.005, 0.003, -0.004});
        anna.Drag({-0.503, 0.002, 0.001});
        anna.Frames(30);
    };
    draw();
    EXPECT_FALSE(anna.Got({{"cmd", "edit_add_edge"}}));

    // What the session forbade ends with it.
    anna.peer.Close();
    anna.peer.Connect("127.0.0.1", anna.stage.Port());
    anna.Load(peers::MakeBox());
    anna.Take("T_Pencil");
    draw();
    EXPECT_TRUE(anna.peer.Wait({{"cmd", "edit_add_edge"}}, 0));
}
