// A hand with a tool, a desktop that hears of it.
#include "engine/TestFolder.h"
#include "engine/platform/Files.h"
#include "stage/StageTest.h"

using namespace engine;

namespace {

class Tools : public StageTest {
protected:
    explicit Tools(std::string toys = "pen")
        : StageTest({"--set", "toys=" + toys, "--set", "unity_continuous_movement=0"})
    {
        stage.Do(R"({"do":"head","position":[0,1.7,0],"tracked":true})");
        Tip(0.2);
        Frames(200);
        peer.Connect("127.0.0.1", stage.Port());
        Load(peers::MakeSquare());
        Frames(2);
    }

    // What the right hand draws with goes there; the hand itself isn't turned.
    void Tip(double x) { Hand({{"tracked", true}, {"position", {x, 1.256, 0.338}}}); }
    void Trigger(bool down) { Hand({{"trigger", down ? 1 : 0}}); }
    std::vector<std::string> Errors() // since the last look at the log
    {
        std::vector<std::string> found;
        const JsonValue log = stage.Do(R"({"do":"log"})");
        for (auto& line : log.At("lines").List())
            if (line.At("level").Text() == "error" || line.At("level").Text() == "exception")
                found.push_back(line.At("text").Text());
        return found;
    }
    int Blinking() // edits that the desktop hasn't acknowledged
    {
        int count = 0;
        const JsonValue tree = stage.Do(R"({"do":"tree","root":"Model"})");
        for (auto& child : tree.At("tree").List().at(0).At("children").List())
            for (auto& component : child.At("components").List())
                count += component.At("type").Text() == "ExecuteOp";
        return count;
    }
    // What one sees where the line is.
    peers::Bytes Picture(const TestFolder& folder)
    {
        const Path file = folder.path / "line.png";
        stage.Do(Json{{"do", "picture"},
                      {"file", file.string()},
                      {"size", {200, 150}},
                      {"from", {{"position", {0.35, 1.25, 0}}}}}
                     .dump());
        return ReadFile(file);
    }
};

TEST_F(Tools, ALineBlinksUntilTheDesktopHasIt)
{
    TestFolder folder;
    Logged(""); // what came before
    Trigger(true);
    Frames(10);
    Trigger(false);
    Frames(2);
    Tip(0.5);
    Frames(1);
    Trigger(true);
    Frames(1);
    Trigger(false);
    Frames(1);

    const auto line = peer.Wait({{"cmd", "toy_line"}});
    ASSERT_TRUE(line);
    const std::vector<double> inches = line->record["v"],
                              expected{27.559, 35.433, 47.244, 39.370, 35.433, 47.244};
    EXPECT_THAT(inches, testing::Pointwise(testing::DoubleNear(1e-3), expected));
    ASSERT_TRUE(peer.Wait({{"cmd", "apply"}, {"op_name", "Toy line"}}));
    const auto feedback = peer.Wait({{"cmd", "feedback"}});
    ASSERT_TRUE(feedback);

    EXPECT_EQ(Logged("toy pen: "), (std::vector<std::string>{"toy pen: start", "toy pen: accept"}));

    stage.Do(R"({"do":"hand","hand":"right","tracked":false})");
    Frames(2);
    const peers::Bytes strong = Picture(folder);
    Frames(20);
    const peers::Bytes weak = Picture(folder);
    EXPECT_EQ(Blinking(), 1);
    EXPECT_NE(strong, weak);
    peer.Send({{{"cmd", "cancelwait"}, {"id", feedback->record["id"]}}, {}});
    peer.Flush();
    EXPECT_TRUE(FramesUntil([&] { return Blinking() == 0; }));
    const peers::Bytes gone = Picture(folder);
    EXPECT_NE(gone, strong);
    EXPECT_NE(gone, weak);
    EXPECT_THAT(Errors(), testing::IsEmpty());
}

TEST_F(Tools, ANewModelClosesTheKeypadOfTheLineThatItEnds)
{
    const std::string keypad = "\"name\":\"DistanceKeypad\"";
    auto left = [&](bool press) { // where the length is shown
        stage.Do(Json{{"do", "hand"},
                      {"hand", "left"},
                      {"tracked", true},
                      {"position", {0.35, 1.256, 0.338}},
                      {"trigger", press ? 1 : 0}}
                     .dump());
        Frames(3);
    };
    Trigger(true);
    Frames(2);
    Trigger(false);
    Tip(0.5);
    Frames(2);
    left(false);
    left(true);
    left(false);
    ASSERT_NE(stage.Ask(R"({"do":"tree"})").find(keypad), std::string::npos);

    peer.SendModel(peers::MakeSquare());
    EXPECT_TRUE(FramesUntil(
        [&] { return stage.Ask(R"({"do":"tree"})").find(keypad) == std::string::npos; }));
}

TEST_F(Tools, AMessageInterruptsALineButDoesNotEndIt)
{
    Logged("");
    Trigger(true);
    Frames(72);
    peer.Send({{{"cmd", "text_on_controller"}, {"names", {"A", "B"}}}, {}});
    auto ok = [&] { return stage.Ask(R"({"do":"tree","root":"MessageBoxDialog"})"); };
    ASSERT_TRUE(FramesUntil([&] { return ok().find("OKButton") != std::string::npos; }));
    Trigger(false);
    Frames(5);

    const JsonValue box = ParseJson(ok());
    const auto& center = FindNode(box, "OKButton").At("center").List();
    Hand({{"position",
           {center.at(0).Number(), center.at(1).Number() + 0.006, center.at(2).Number() - 0.062}}});
    Frames(3);
    Trigger(true);
    Frames(3);
    Trigger(false);
    EXPECT_TRUE(FramesUntil([&] { return ok().find("OKButton") == std::string::npos; }));
    Tip(0.5);
    Frames(5);
    EXPECT_THAT(Logged("toy pen: "), testing::ElementsAre("toy pen: start"));
    Trigger(true);
    Frames(2);
    EXPECT_THAT(Logged("toy pen: "), testing::ElementsAre("toy pen: accept"));
}

TEST_F(Tools, WorkWithoutErrorsInBothHands)
{
    Errors();
    for (int i = 0; i < 50; ++i) {
        const double x = 0.3 + 0.2 * std::sin(i), y = 1.25 + 0.1 * std::cos(0.7 * i);
        for (const char* hand : {"left", "right"})
            Hand({{"tracked", i % 17 != 0},
                  {"position", {hand[0] == 'l' ? -x : x, y, 0.35}},
                  {"trigger", (i + hand[0]) / 3 % 2}},
                 hand);
        Frames(20);
    }
    EXPECT_THAT(Errors(), testing::IsEmpty());
}

} // namespace
