// A hand with a tool, a desktop that hears of it.
#include <gmock/gmock.h>

#include "engine/TestFolder.h"
#include "engine/platform/Files.h"
#include "peers/Peer.h"
#include "stage/StageProcess.h"

using namespace engine;
using peers::Json;

namespace {

class Tools : public testing::Test {
protected:
    explicit Tools(std::string toys = "pen")
        : stage({"--set", "toys=" + toys, "--set", "unity_continuous_movement=0"})
    {
        stage.Do(R"({"do":"head","position":[0,1.7,0],"tracked":true})");
        Tip(0.2);
        Frames(200);
        peer.Connect("127.0.0.1", stage.Port());
        peer.SendModel(peers::MakeSquare());
        FramesUntil([&] { return peer.Wait({{"cmd", "stat"}, {"ev", "model group bytes"}}, 0); });
        Frames(2);
    }

    void Frames(int n) { stage.Do(R"({"do":"frames","n":)" + std::to_string(n) + "}"); }
    template <class Holds>
    bool FramesUntil(Holds holds)
    {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!holds()) {
            if (std::chrono::steady_clock::now() > end)
                return false;
            Frames(1);
        }
        return true;
    }
    // What the right hand draws with goes there; the hand itself isn't turned.
    void Tip(double x)
    {
        const Json line{{"do", "hand"},
                        {"hand", "right"},
                        {"tracked", true},
                        {"position", {x, 1.256, 0.338}}};
        stage.Do(line.dump());
    }
    void Trigger(bool down)
    {
        stage.Do(Json{{"do", "hand"}, {"hand", "right"}, {"trigger", down ? 1 : 0}}.dump());
    }
    std::vector<std::string> Logged(const std::string& start) // since the last time
    {
        std::vector<std::string> found;
        const JsonValue log = stage.Do(R"({"do":"log"})");
        for (auto& line : log.At("lines").List())
            if (line.At("text").Text().starts_with(start))
                found.push_back(line.At("text").Text());
        return found;
    }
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

    StageProcess stage;
    peers::Peer peer;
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

} // namespace
