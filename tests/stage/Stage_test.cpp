// The program from outside: its commands, and that the same script gives the same run.
#include <fstream>
#include <sstream>

#include <gmock/gmock.h>

#include "engine/TestFolder.h"
#include "stage/StageProcess.h"

using namespace engine;
using testing::HasSubstr;

namespace {

std::vector<std::string> Components(const JsonValue& node)
{
    std::vector<std::string> types;
    for (auto& component : node.At("components").List())
        types.push_back(component.At("type").Text());
    return types;
}

TEST(Stage, StartsWithItsRig)
{
    StageProcess stage;
    EXPECT_TRUE(stage.Ready().At("ready").Bool());
    EXPECT_GT(stage.Port(), 0);
    EXPECT_EQ(stage.Do(R"({"do":"frames","n":10})").At("frame").Int(), 10);
    auto tree = stage.Do(R"({"do":"tree"})");
    auto& rig = tree.At("tree").List().back(); // lasting ones last
    EXPECT_THAT(Components(rig), testing::Contains("XrRig"));
    std::vector<std::string> drivers;
    int cameras = 0;
    for (auto& child : rig.At("children").List())
        for (auto& type : Components(child)) {
            cameras += type == "Camera" && child.At("tag").Text() == "MainCamera";
            if (type == "PoseDriver")
                drivers.push_back(child.At("name").Text());
        }
    EXPECT_EQ(cameras, 1);
    stage.Do(R"({"do":"frames","n":60})"); // the loader scene goes on to the main one
    EXPECT_NO_THROW(stage.Do(R"({"do":"tree","root":"Static Geometry"})"));
    EXPECT_EQ(drivers, (std::vector<std::string>{"Left Hand", "Right Hand"}));
    EXPECT_EQ(stage.Quit(), 0);
}

TEST(Stage, HandsMoveWithTheFrames)
{
    StageProcess stage;
    stage.Do(R"({"do":"hand","hand":"left","position":[0,1,0],"tracked":true,"velocity":[1,0,0]})");
    stage.Do(R"({"do":"frames","n":72})");
    auto tree = stage.Do(R"({"do":"tree","root":"XR Rig/Left Hand/Controller"})");
    auto& place = tree.At("tree").List().at(0).At("position").List();
    EXPECT_NEAR(place[0].Number(), 1, 1e-4);
    EXPECT_NEAR(place[1].Number(), 1, 1e-4);
}

TEST(Stage, WrongLinesChangeNothing)
{
    StageProcess stage;
    struct {
        const char *line, *error;
    } cases[] = {
        {"frames", "JSON"},
        {"[1]", "object"},
        {R"({"do":"dance"})", "dance"},
        {R"({"do":"frames","m":3})", "m"},
        {R"({"do":"frames","n":1.5})", "whole"},
        {R"({"do":"frames","n":"1"})", "number"},
        {R"({"do":"frames","dt":-1})", "dt"},
        {R"({"do":"hand","hand":"middle","tracked":true})", "middle"},
        {R"({"do":"hand","hand":"left","tracked":true,"position":[1,2]})", "position"},
        {R"({"do":"picture","file":"/nowhere/at/all.png"})", "/nowhere/at/all.png"},
        {R"({"do":"event","name":"sleep"})", "sleep"},
        {R"({"do":"log","write":{"level":"loud","text":"x"}})", "loud"},
        {R"({"do":"tree","root":"Nobody"})", "Nobody"},
        {R"({"do":"preference","key":"a","value":1})", "value"},
    };
    for (auto& one : cases)
        EXPECT_THAT(stage.Refused(one.line), HasSubstr(one.error)) << one.line;
    EXPECT_EQ(stage.Do(R"({"do":"frames"})").At("frame").Int(), 1);
}

TEST(Stage, ThePlainCommandsAnswerPlainly)
{
    StageProcess stage;
    for (auto line : {R"({"do":"head","position":[0,1.7,0],"rotation":[0,90,0],"tracked":true})",
                      R"({"do":"hand","hand":"right","tracked":true,"touch":null,"stick":[0,1]})",
                      R"({"do":"boundary","points":[[-1,-1],[1,-1],[0,2]]})",
                      R"({"do":"key","key":"left shift","down":true})",
                      R"({"do":"event","name":"blur"})", R"({"do":"event","name":"focus"})"})
        EXPECT_EQ(stage.Ask(line), R"({"ok":true})") << line;
    stage.Do(R"({"do":"frames","n":3})");
    auto counted = stage.Do(R"({"do":"counters"})");
    EXPECT_EQ(counted.At("frames").Int(), 3);
    EXPECT_GT(counted.At("live").At("objects").Int(), 5);
    EXPECT_EQ(stage.Do(R"({"do":"counters"})").At("created").Int(), 0);
    auto head = stage.Do(R"({"do":"tree","root":"XR Rig/Head"})");
    EXPECT_NEAR(head.At("tree").List().at(0).At("rotation").List().at(1).Number(), 90, 1e-3);
}

TEST(Stage, PausesAndEnds)
{
    StageProcess stage;
    stage.Do(R"({"do":"event","name":"pause"})");
    EXPECT_THAT(stage.Refused(R"({"do":"frames"})"), HasSubstr("paused"));
    stage.Do(R"({"do":"event","name":"resume"})");
    EXPECT_EQ(stage.Do(R"({"do":"frames"})").At("frame").Int(), 1);
    stage.Do(R"({"do":"event","name":"quit"})");
    auto after = stage.Do(R"({"do":"frames","n":5})");
    EXPECT_EQ(after.At("frame").Int(), 1);
    EXPECT_TRUE(after.At("quit").Bool());
    EXPECT_EQ(stage.Quit(), 0);
}

TEST(Stage, PreferencesOutliveTheProgram)
{
    TestFolder folder;
    std::string data = (folder.path / "data").string();
    {
        StageProcess stage({"--data", data, "--set", "unity_first=1"});
        EXPECT_EQ(stage.Ask(R"({"do":"preference","key":"unity_first"})"), R"({"value":"1"})");
        EXPECT_EQ(stage.Ask(R"({"do":"preference","key":"b","value":"ü \" x"})"),
                  R"({"value":"ü \" x"})");
        EXPECT_EQ(stage.Ask(R"({"do":"preference","key":"unity_first","value":null})"),
                  R"({"value":null})");
        EXPECT_EQ(stage.Quit(), 0);
    }
    StageProcess again({"--data", data});
    EXPECT_EQ(again.Ask(R"({"do":"preference","key":"b"})"), R"({"value":"ü \" x"})");
    EXPECT_EQ(again.Ask(R"({"do":"preference","key":"unity_first"})"), R"({"value":null})");
}

TEST(Stage, TheLogTellsWhatWasWritten)
{
    StageProcess stage;
    stage.Do(R"({"do":"log"})");
    auto answer = stage.Do(R"({"do":"log","write":{"level":"warning","text":"careful"}})");
    ASSERT_EQ(answer.At("lines").List().size(), 1);
    auto& line = answer.At("lines").List().at(0);
    EXPECT_EQ(line.At("level").Text(), "warning");
    EXPECT_EQ(line.At("text").Text(), "careful");
    EXPECT_EQ(stage.Ask(R"({"do":"log"})"), R"({"lines":[],"dropped":0})");
}

TEST(Stage, AFailedStartSaysWhy)
{
    struct {
        std::vector<std::string> arguments;
        const char* error;
    } cases[] = {{{"--set", "date=yesterday"}, "yesterday"},
                 {{"--set", "xr=glasses"}, "glasses"},
                 {{"--port", "x"}, "--port"},
                 {{"--data", "/proc/nowhere"}, "/proc/nowhere"},
                 {{"--verbose"}, "--verbose"}};
    for (auto& one : cases) {
        StageProcess stage(one.arguments);
        EXPECT_THAT(stage.Ready().At("error").Text(), HasSubstr(one.error));
    }
}

std::string ReadAll(const Path& file)
{
    std::ifstream in(file, std::ios::binary);
    return (std::stringstream() << in.rdbuf()).str();
}

TEST(Stage, TheSameScriptGivesTheSameRun)
{
    TestFolder folder;
    std::string trees[2], pictures[2];
    for (int run : {0, 1}) {
        auto file = [&](const char* name) {
            return (folder.path / (std::to_string(run) + name)).string();
        };
        StageProcess stage({"--set", "date=2024-01-01T12:00:00Z"});
        stage.Do(R"({"do":"head","position":[0,1.7,-1],"rotation":[20,0,0]})");
        stage.Do(
            R"({"do":"hand","hand":"right","tracked":true,"position":[0.2,1.2,0],"velocity":[0.1,0,0]})");
        stage.Do(R"({"do":"frames","n":100})");
        stage.Do(R"({"do":"tree","file":")" + file(".json") + "\"}");
        stage.Do(R"({"do":"picture","size":[320,240],"file":")" + file(".png") + "\"}");
        trees[run] = ReadAll(file(".json"));
        pictures[run] = ReadAll(file(".png"));
    }
    EXPECT_GT(trees[0].size(), 500);
    EXPECT_EQ(trees[0], trees[1]);
    EXPECT_GT(pictures[0].size(), 500);
    EXPECT_TRUE(pictures[0] == pictures[1]);
}

} // namespace
