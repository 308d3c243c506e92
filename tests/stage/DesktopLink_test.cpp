// The program and a desktop, each from outside: connecting, a model load on the screen, discovery,
// the end.
#include <chrono>
#include <fstream>

#include <gmock/gmock.h>

#include "engine/TestFolder.h"
#include "engine/platform/Net.h"
#include "stage/StageTest.h"

using namespace engine;
using peers::Peer;

namespace {

class DesktopLink : public StageTest {
protected:
    DesktopLink() { Frames(200); } // the main scene is there, and listens

    // What the loading screen reads; empty when it is hidden.
    std::string Screen()
    {
        const auto tree = stage.Do(R"({"do":"tree","root":"SplashScreen/Front"})");
        if (!tree.At("tree").List().at(0).At("shown").Bool())
            return "";
        for (const auto& component : FindNode(tree, "InfoText").At("components").List())
            if (component.At("type").Text() == "Text")
                return component.At("text").Text();
        return "no text";
    }
    std::vector<std::string> Commands(const std::vector<peers::Frame>& frames)
    {
        std::vector<std::string> all;
        for (const auto& frame : frames)
            all.push_back(frame.record.dump());
        return all;
    }
};

TEST_F(DesktopLink, FirstAsksForNothingAndThenSaysWhoItIs)
{
    peer.Connect("127.0.0.1", stage.Port());
    ASSERT_TRUE(FramesUntil([&] { return peer.Wait({{"cmd", "fcache"}, {"get", 0}}, 0); }));
    Frames(72);
    EXPECT_TRUE(peer.Received().empty());
    peer.Send({{{"cmd", "texturescomplete"}}, {}});
    peers::Json my_window{{"cmd", "my_window"}, {"hwnd", 0}, {"quorvane_version", 280000}};
    EXPECT_TRUE(FramesUntil([&] { return peer.Wait(my_window, 0); }));
}

TEST_F(DesktopLink, ShowsALoadWhereThePersonLooks)
{
    stage.Do(R"({"do":"head","position":[1,1.2,-2],"rotation":[30,90,0]})");
    Frames(2); // the load may come within the next one
    peer.Connect("127.0.0.1", stage.Port());
    peer.SendModel(peers::MakeSquare(), "modelcomplete");
    ASSERT_TRUE(FramesUntil([&] { return Screen() == "Loading geometry..."; })) << Screen();
    const JsonValue tree = stage.Do(R"({"do":"tree","root":"SplashScreen/Front"})");
    const auto& front = tree.At("tree").List().at(0).At("position").List();
    EXPECT_GT(front.at(0).Number(), 2);          // before the head,
    EXPECT_NEAR(front.at(2).Number(), -2, 0.01); // not beside it,
    EXPECT_NEAR(front.at(1).Number(), 1, 0.2);   // and hardly lower
}

TEST_F(DesktopLink, ShowsHowFarALoadHasCome)
{
    peer.Connect("127.0.0.1", stage.Port());
    const auto model = peers::MakeSquare();
    peer.SendModel(model, "modelcomplete", {false, 1, {}}); // a byte a write
    ASSERT_TRUE(FramesUntil([&] { return Screen() == "Loading geometry..."; })) << Screen();
    peer.Send(model.AsUpdate().at(1)); // more than announced
    peer.Continue("texturescomplete");
    bool processing = false;
    EXPECT_TRUE(FramesUntil([&] {
        processing = processing || Screen() == "Processing geometry...";
        return Screen() == "Loading textures...";
    }));
    EXPECT_TRUE(processing);
    peer.Continue();
    EXPECT_TRUE(FramesUntil([&] { return Screen() == "Ready"; }));
    Frames(1);
    EXPECT_EQ(Screen(), "");

    std::vector<std::string> stats;
    EXPECT_TRUE(FramesUntil([&] {
        if (auto stat = peer.Wait({{"cmd", "stat"}}, 0))
            stats.push_back(stat->record["ev"]);
        return stats.size() == 8;
    }));
    EXPECT_THAT(stats, testing::ElementsAre("model load", "geometry faces", "geometry edges",
                                            "geometry groups", "model groups", "model faces",
                                            "model edges", "model group bytes"));
}

TEST_F(DesktopLink, CountsInTheTownWhatTheDesktopSent)
{
    for (bool cached : {false, true, true}) { // unknown bodies, then known ones
        Peer desktop;
        desktop.Connect("127.0.0.1", stage.Port());
        const auto town = peers::MakeTown();
        desktop.SendModel(town, "", {cached, 0, {}});
        peers::Counters counted;
        ASSERT_TRUE(FramesUntil([&] {
            while (auto stat = desktop.Wait({{"cmd", "stat"}}, 0))
                if (stat->record["ev"] != "model load")
                    counted[stat->record["ev"]] = stat->record["t"];
            return counted.size() == 7;
        }));
        EXPECT_EQ(counted, town.counters);
    }
}

TEST_F(DesktopLink, ASquareReplacesATownThatIsStillLoading)
{
    peer.Connect("127.0.0.1", stage.Port());
    const auto town = peers::MakeTown(), square = peers::MakeSquare();
    stage.Do(R"({"do":"log"})"); // what was logged before doesn't count
    for (int i = 0; i < 10; i++) {
        peer.SendModel(town, "modelcomplete");
        peer.SendModel(square);
        peers::Counters counted;
        EXPECT_TRUE(FramesUntil([&] {
            while (auto stat = peer.Wait({{"cmd", "stat"}}, 0))
                if (stat->record["ev"] != "model load")
                    counted[stat->record["ev"]] = stat->record["t"];
            return counted.size() == 7;
        }));
        EXPECT_EQ(counted, square.counters);
    }
    const auto log = stage.Do(R"({"do":"log"})");
    EXPECT_EQ(log.At("dropped").Int(), 0);
    for (const auto& line : log.At("lines").List()) {
        const auto level = line.At("level").Text();
        EXPECT_TRUE(level == "info" || level == "warning") << line.At("text").Text();
    }
}

TEST_F(DesktopLink, OutlivesWhoeverLooksForOpenPorts)
{
    peer.Connect("127.0.0.1", stage.Port());
    Load(peers::MakeSquare());
    for (int i = 0; i < 20; i++) { // more than are listened to at once
        Peer visitor;
        visitor.Connect("127.0.0.1", stage.Port());
        Frames(2);
        if (i % 2)
            visitor.Close();
    }
    Load(peers::MakeSquare());
    Peer next; // another desktop takes over as soon as it speaks
    next.Connect("127.0.0.1", stage.Port());
    next.Send({{{"cmd", "debug"}}, {}});
    EXPECT_TRUE(FramesUntil([&] {
        peer.Wait({{"cmd", "never"}}, 0);
        return !peer.Connected();
    }));
}

TEST_F(DesktopLink, IsFoundOnTheNetwork)
{
    auto ask = [&](const std::string& to, size_t bytes, double within) {
        peers::Bytes request = peers::FIND_REQUEST;
        request.resize(bytes, 'x');
        std::optional<peers::Found> found;
        std::atomic<bool> over = false;
        std::thread asking([&] {
            found = peers::Find({to}, request, within);
            over = true;
        });
        while (!over) {
            Frames(1);
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        asking.join();
        return found;
    };
    constexpr double SOON = 0.3; // seconds
    auto answer = [&](const std::string& to, size_t bytes) -> std::optional<peers::Found> {
        // Again and again: the first question may come before somebody listens.
        for (double within = SOON; within < double(PATIENCE.count()); within *= 2)
            if (auto found = ask(to, bytes, within))
                return found;
        return std::nullopt;
    };
    const std::string main_port = ":" + std::to_string(stage.Port()),
                      interface_port = ":" + std::to_string(stage.Port() + 2);
    EXPECT_FALSE(ask("127.0.0.1" + main_port, 7, SOON));
    const auto direct = answer("127.0.0.1" + main_port, 40);
    ASSERT_TRUE(direct);
    EXPECT_TRUE(
        std::equal(peers::FIND_REPLY.begin(), peers::FIND_REPLY.end(), direct->reply.begin()));
    EXPECT_EQ(direct->port, stage.Port());
    if (LocalAddresses().empty())
        return;
    const auto group = answer("224.0.0.166" + interface_port, 8);
    ASSERT_TRUE(group);
    EXPECT_EQ(group->port, stage.Port() + 2);
}

TEST_F(DesktopLink, PausesAndQuitsAtOnceWithADesktopsModel)
{
    peer.Connect("127.0.0.1", stage.Port());
    peer.SendModel(peers::MakeSquare());
    ASSERT_TRUE(FramesUntil([&] { return peer.Wait({{"cmd", "stat"}}, 0); }));
    const auto start = std::chrono::steady_clock::now();
    stage.Do(R"({"do":"event","name":"pause"})");
    stage.Do(R"({"do":"event","name":"resume"})");
    EXPECT_EQ(stage.Quit(), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10));
    peer.Wait({{"cmd", "never"}}, 5);
    EXPECT_FALSE(peer.Connected());
}

TEST(MemoryError, OfTheLastRunIsShownOnce)
{
    TestFolder folder;
    const auto mark = folder.path / "data" / "memoryerror.txt";
    std::filesystem::create_directories(mark.parent_path());
    std::ofstream(mark) << "1";
    for (bool shown : {true, false}) {
        StageProcess stage({"--data", mark.parent_path().string()});
        stage.Do(R"({"do":"frames","n":200})");
        EXPECT_EQ(stage.Ask(R"({"do":"tree"})").find("\"Memory Error\"") != std::string::npos,
                  shown);
        EXPECT_EQ(stage.Quit(), 0);
    }
}

// Twenty groups, each twice in the next one, are a million.
TEST(MemoryError, EndsAModelThatDoublesWithEachGroup)
{
    TestFolder folder;
    const auto data = folder.path / "data";
    StageProcess stage({"--data", data.string(), "--set", "memory=900"});
    stage.Do(R"({"do":"frames","n":200})");
    peers::ModelWriter writer;
    constexpr int LEVELS = 20;
    std::vector<peers::ModelWriter::Definition*> definitions;
    for (int i = 0; i <= LEVELS; i++)
        definitions.push_back(&writer.AddDefinition("double"));
    for (int i = 0; i < LEVELS; i++)
        for (double x : {0.0, 1.0})
            definitions[i]->content.AddGroup(definitions[i + 1]->id,
                                             peers::Placement::At({x, 0, 0}));
    definitions.back()->content.AddPolygon({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}});
    Peer peer;
    peer.Connect("127.0.0.1", stage.Port());
    peer.SendModel(writer.Finish());
    bool ended = false;
    for (int i = 0; i < 100 && !ended; i++)
        ended = stage.Ask(R"({"do":"frames","n":10})").find("\"quit\"") != std::string::npos;
    EXPECT_TRUE(ended);
    EXPECT_TRUE(std::filesystem::exists(data / "memoryerror.txt")); // the next start shows the box
}

} // namespace
