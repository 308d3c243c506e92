// The toolbox, menus and texts at the hands, from outside.

#include "engine/scene/Value.h"
#include "stage/HandTest.h"

using namespace engine;

namespace {

class Toolbox : public StageTest {
protected:
    Toolbox() : StageTest({"--set", "toys=1", "--set", "unity_continuous_movement=0"})
    {
        stage.Do(R"({"do":"head","position":[0,1.7,0],"tracked":true})");
        Hand({{"tracked", true}});
        MoveTo(0, -0.07);
        Frames(200);
        peer.Connect("127.0.0.1", stage.Port());
        Load(peers::MakeSquare());
        Frames(5);
        Logged("");
    }

    // To a place of the flat layout, if the panel was opened at (0, -0.07). Slowly, since fast
    // hands get further.
    void MoveTo(double x, double y)
    {
        constexpr int STEPS = 40;
        for (int i = 1; i <= STEPS; ++i) {
            const double t = double(i) / STEPS;
            Hand({{"position", {at[0] + t * (x - at[0]), 1.3 + at[1] + t * (y - at[1]), 0.4}}});
            Frames(3);
        }
        at = {x, y};
    }
    bool Shown(const std::string& path) // false also when there is none
    {
        const std::string answer = stage.Ask(Json{{"do", "tree"}, {"root", path}}.dump());
        return answer.find("\"error\"") == answer.npos &&
               ParseJson(answer).At("tree").List().at(0).At("shown").Bool();
    }
    std::string TextBelow(const std::string& path)
    {
        const JsonValue tree = stage.Do(Json{{"do", "tree"}, {"root", path}}.dump());
        for (auto& component : FindNode(tree, "Text").At("components").List())
            if (component.At("type").Text() == "Text")
                return component.At("text").Text();
        return "";
    }
    int TextsAtHands() // that show now
    {
        const auto count = [](auto& again, const JsonValue& node) -> int {
            int found = node.At("name").Text().find("Text At Hand") != std::string::npos &&
                        node.At("shown").Bool();
            for (auto& child : node.At("children").List())
                found += again(again, child);
            return found;
        };
        int found = 0;
        const JsonValue answer = stage.Do(R"({"do":"tree"})");
        for (auto& root : answer.At("tree").List())
            found += count(count, root);
        return found;
    }
    std::vector<std::string> Click() // what the toys say to it
    {
        Logged("");
        Hand({{"trigger", 1}});
        Frames(2);
        Hand({{"trigger", 0}});
        Frames(2);
        return Logged("toy ");
    }

    std::array<double, 2> at{0, -0.07};
};

class ToolboxInHand : public HandTest {
protected:
    void ExpectToolboxOpensAt(const Place& hand)
    {
        Tip(hand);
        Hand({{"primary", true}});
        Frames(20);
        const JsonValue icon = stage.Do(R"({"do":"tree","root":"ToolSelectionUI/Teleport"})");
        EXPECT_NEAR(PlaceOf(icon.At("tree").List().at(0))[2], hand[2], 0.03);
    }
};

class LargeToolbox : public HandTest {
protected:
    LargeToolbox() : HandTest({"--set", "unity_toolbox_size=200"}) {}
};

} // namespace

TEST_F(Toolbox, TheHandTakesTheToolAtWhichItLetsGo)
{
    EXPECT_THAT(Click(), testing::IsEmpty());
    Hand({{"primary", true}});
    Frames(2);
    EXPECT_TRUE(Shown("ToolSelectionUI/Pencil"));
    EXPECT_FALSE(Shown("ToolSelectionUI/Label"));
    MoveTo(0.02, -0.14);
    EXPECT_TRUE(Shown("ToolSelectionUI/Label"));
    EXPECT_EQ(TextBelow("ToolSelectionUI/Label"), "toy pen");
    Hand({{"primary", false}});
    Frames(2);
    EXPECT_FALSE(Shown("ToolSelectionUI/Pencil"));
    EXPECT_THAT(Click(), testing::ElementsAre("toy pen: start"));
}

TEST_F(LargeToolbox, APressThatCancelsTakesNoOtherTool)
{
    Load(peers::MakeBox());
    Take("T_Pencil");
    Tip({0.2, 1.3, 0.4});
    Click();
    Tip({0.4, 1.3, 0.4});
    ASSERT_EQ(Hint(), "draw line");
    Hand({{"primary", true}});
    Frames(5);
    Hand({{"primary", false}});
    EXPECT_EQ(Hint(), "line");
}

TEST_F(Toolbox, OpensBeforeTheWallAtWhichTheHandIs)
{
    constexpr double WALL = 0.45; // the tip is a little inside
    Load(peers::MakeBox({.groups = {{{-2, WALL, 0}, 4}}}));
    Frames(30);
    Hand({{"primary", true}});
    Frames(5);
    for (double x : {0.0, 0.1}) { // the panel comes along
        MoveTo(x, -0.07);
        for (const char* icon : {"Teleport", "Pencil", "Scale", "Note", "Rectangle"}) {
            const JsonValue tree = stage.Do(
                Json{{"do", "tree"}, {"root", std::string("ToolSelectionUI/") + icon}}.dump());
            EXPECT_LT(tree.At("tree").List().at(0).At("position").List().at(2).Number(), WALL)
                << icon;
        }
    }
}

TEST_F(ToolboxInHand, ComesOutToWhereOneSeesItsIcons)
{
    constexpr double FRONT = 0.3, BOTTOM = 1.3; // of a cupboard on the wall
    Load(peers::MakeBox({.groups = {{{-0.5, FRONT, BOTTOM}, 1}}}));
    const struct {
        const char* what;
        Place eyes, hand;
    } places[] = {{"under it", {0, 1.6, 0}, {0, 0.9, 0.5}},
                  {"in its front, the face near", {0, 1.7, 0.05}, {0, 1.6, FRONT + 0.02}},
                  {"deep in it", {0, 2, 0}, {0, 1.4, FRONT + 0.28}}};
    for (auto& [what, eyes, hand] : places) {
        stage.Do(Json{{"do", "head"}, {"tracked", true}, {"position", eyes}}.dump());
        Tip(hand);
        Hand({{"primary", true}});
        Frames(20);
        for (const char* icon : {"Scale", "Note", "Box"}) {
            const JsonValue tree = stage.Do(
                Json{{"do", "tree"}, {"root", std::string("ToolSelectionUI/") + icon}}.dump());
            const Place at = PlaceOf(tree.At("tree").List().at(0));
            const double part = (FRONT - eyes[2]) / (at[2] - eyes[2]); // of the way to it
            EXPECT_TRUE(part > 1 || eyes[1] + part * (at[1] - eyes[1]) < BOTTOM)
                << icon << ' ' << what;
        }
        Hand({{"tracked", false}}); // lost, so nothing is chosen
        Frames(5);
        Hand({{"primary", false}});
        Frames(5);
    }
}

TEST_F(ToolboxInHand, OpensBeforeTheDialogAtWhichTheHandIs)
{
    const auto point = [](const Place& at) { return Vector3(at[0], at[1], at[2]); };
    Load(peers::MakeBox());
    stage.Do(R"({"do":"head","tracked":true,"position":[0,1.6,0]})");
    Take("Settings");
    Frames(40);
    const Vector3 corner = point(FindText("Scenes").value());
    Vector3 forward = glm::cross(point(FindText("Options").value()) - corner,
                                 point(FindText("Sun by date").value()) - corner);
    forward *= glm::dot(forward, Vector3(0, 1.6f, 0) - corner) > 0 ? 1 : -1;
    const Vector3 tip = point(FindText("Text labels").value()) - 0.06f * glm::normalize(forward);
    Tip({tip.x, tip.y, tip.z}); // has just pressed it, and gone through
    Hand({{"primary", true}});
    Frames(20);
    for (const char* icon : {"Teleport", "Select", "Photo"})
        InTree(Json{{"do", "tree"}, {"root", std::string("ToolSelectionUI/") + icon}}.dump(),
               [&](const JsonValue& object) {
                   if (object.At("name").Text() == icon)
                       EXPECT_GT(glm::dot(forward, point(PlaceOf(object)) - corner), 0) << icon;
               });
}

TEST_F(ToolboxInHand, StaysAtTheHandWhenADialogHidesOnlyACommand)
{
    Load(peers::MakeBox());
    stage.Do(R"({"do":"head","tracked":true,"position":[0,1.6,0]})");
    Take("Settings");
    Frames(20);
    ExpectToolboxOpensAt({0.4, 1.25, 0.6});
}

TEST_F(ToolboxInHand, StaysAtTheHandWhenStepsThatDontShowReachIntoATable)
{
    peers::Model table = peers::MakeBox();
    for (auto& frame : table.frames)
        if (frame.record.at("cmd") == "start_update")
            frame.record["history"] = std::vector<std::string>(12, "Line");
    Load(table);
    stage.Do(R"({"do":"head","tracked":true,"position":[0,1.6,0]})");
    ExpectToolboxOpensAt({0.2, 1.15, 0.4});
}

TEST_F(ToolboxInHand, ShowsItsCommandsAtTheEdgeOfATableAndStaysAtTheHandInItsMiddle)
{
    constexpr double TOP = 1, EDGE = 0;
    peers::Model table = peers::MakeBox();
    for (auto& frame : table.frames)
        if (frame.record.at("cmd") == "start_update")
            frame.record["history"] = {"Line"};
    Load(table);
    stage.Do(R"({"do":"head","tracked":true,"position":[0.4,1.6,-0.25]})");
    Tip({0.5, TOP, EDGE + 0.14}); // has just drawn there
    Hand({{"primary", true}});
    Frames(20);
    for (const char* icon : {"Undo", "Main Menu", "Settings"}) {
        const JsonValue tree =
            stage.Do(Json{{"do", "tree"}, {"root", std::string("ToolSelectionUI/") + icon}}.dump());
        EXPECT_LT(PlaceOf(tree.At("tree").List().at(0))[2], EDGE) << icon;
    }
    Hand({{"tracked", false}}); // lost, so nothing is chosen
    Frames(5);
    Hand({{"primary", false}});
    Frames(5);
    stage.Do(R"({"do":"head","tracked":true,"position":[0.4,1.6,0.1]})");
    ExpectToolboxOpensAt({0.5, TOP, 0.6});
}

TEST_F(Toolbox, SubIconsFollowTheHandToTheirTreeAndRunCommands)
{
    Hand({{"primary", true}});
    Frames(2);
    MoveTo(-0.08, -0.22);
    Frames(30);
    EXPECT_TRUE(Shown("ToolSelectionUI/toy sub-command"));
    MoveTo(-0.08, -0.30);
    EXPECT_EQ(TextBelow("ToolSelectionUI/Label"), "toy sub-command");
    Logged("");
    Hand({{"primary", false}});
    Frames(2);
    EXPECT_THAT(Logged("toy "), testing::ElementsAre("toy sub-command: run"));
}

TEST_F(Toolbox, LeavesNothingBehindHoweverOftenItOpens)
{
    auto open_and_close = [&](int times) {
        for (int i = 0; i < times; ++i) {
            Hand({{"primary", true}});
            Frames(2);
            Hand({{"primary", false}});
            Frames(2);
        }
    };
    MoveTo(0.02, -0.07);
    open_and_close(10);
    const auto before = Live();
    open_and_close(200);
    EXPECT_EQ(Live(), before);
}

TEST_F(Toolbox, AHandThatIsLostOverAnIconChoosesNothing)
{
    Hand({{"primary", true}});
    Frames(2);
    MoveTo(-0.08, -0.22); // over a command
    Logged("");
    Hand({{"tracked", false}});
    Frames(5);
    EXPECT_FALSE(Shown("ToolSelectionUI/Pencil"));
    Hand({{"primary", false}, {"tracked", true}});
    Frames(5);
    EXPECT_THAT(Logged("toy "), testing::IsEmpty());
}

TEST_F(Toolbox, ANewModelClosesItUntilTheModelIsThere)
{
    Hand({{"primary", true}});
    Frames(2);
    ASSERT_TRUE(Shown("ToolSelectionUI/Pencil"));
    peer.SendModel(peers::MakeSquare(), "modelcomplete");
    EXPECT_TRUE(FramesUntil([&] { return !Shown("ToolSelectionUI/Pencil"); }));
    Hand({{"primary", false}});
    Frames(100);
    EXPECT_FALSE(Shown("Model/Editing"));
    peer.Continue();
    EXPECT_TRUE(FramesUntil([&] { return Shown("Model/Editing"); }));
}

TEST_F(Toolbox, TheMenuButtonSaysWhenThereIsNothingToChoose)
{
    Hand({{"primary", true}});
    Frames(2);
    MoveTo(-0.08, -0.14); // the toy eye, which has no commands
    Hand({{"primary", false}});
    Frames(5);
    Hand({{"secondary", true}});
    Frames(5);
    EXPECT_NE(stage.Ask(R"({"do":"tree"})").find("no options"), std::string::npos);
}

TEST_F(Toolbox, ANoticeShowsForFiveSeconds)
{
    Frames(1);
    peer.Send({{{"cmd", "text_on_controller"}, {"name", "saved"}}, {}});
    peer.Flush();
    ASSERT_TRUE(FramesUntil([&] { return Shown("TextOnController"); }));
    EXPECT_EQ(TextBelow("TextOnController"), "saved");
    Frames(49, 0.1);
    EXPECT_TRUE(Shown("TextOnController"));
    Frames(2, 0.1);
    EXPECT_FALSE(Shown("TextOnController"));
}

TEST_F(Toolbox, AMessageBoxTakesTheNoticeAwayAtOnce)
{
    Hand({{"tracked", true}, {"position", {-0.4, 1.2, 0.4}}}, "left");
    Frames(2);
    peer.Send({{{"cmd", "text_on_controller"}, {"name", "saved"}}, {}});
    peer.Flush();
    ASSERT_TRUE(FramesUntil([&] { return TextsAtHands() == 2; }));
    peer.Send({{{"cmd", "text_on_controller"}, {"names", {"Title", "Words"}}}, {}});
    peer.Flush();
    // In frames so short that the notice can't end by itself.
    const auto end = std::chrono::steady_clock::now() + PATIENCE;
    while (!Shown("MessageBoxDialog") && std::chrono::steady_clock::now() < end) {
        EXPECT_EQ(TextsAtHands(), 2);
        Frames(1, 0.001);
    }
    ASSERT_TRUE(Shown("MessageBoxDialog"));
    EXPECT_EQ(TextsAtHands(), 0);
}
