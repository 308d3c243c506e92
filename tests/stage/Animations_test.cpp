// The animation tool in the right hand, before components that move.

#include "engine/KeepPicture.h"
#include "engine/TestFolder.h"
#include "engine/platform/Files.h"
#include "stage/HandTest.h"

using namespace engine;
using peers::Block;

namespace {

class Animations : public HandTest {
protected:
    static constexpr double FRAME = 1 / 64.0;
    static constexpr Place AIM{0.3, 1.25, 0}; // at what stands ahead

    void Begin(const std::vector<Block>& blocks)
    {
        Load(peers::MakeBlocks(blocks));
        Take("T_Animation");
        PointAt(AIM);
    }
    void PointAt(const Place& place)
    {
        Tip(place);
        Frames(30); // the search has answered
    }
    void ClickWithLaser()
    {
        stage.Do(R"({"do":"log"})");
        Hand({{"trigger", 1}});
        Frames(1, FRAME);
        Frames(4, FRAME);
        Hand({{"trigger", 0}});
    }
    void PlayToTheEnd() { Frames(80, FRAME); }
    // Of the blocks that have moved: those that stand in the model itself, then those inside.
    std::vector<Place> Places()
    {
        std::vector<Place> places;
        InTree(R"({"do":"tree","root":"Model"})", [&](const JsonValue& object) {
            if (object.At("name").Text() == "Animator")
                places.push_back(PlaceOf(object));
        });
        if (!places.empty())
            places.erase(places.begin()); // the model's own
        return places;
    }
    void ExpectX(const std::vector<double>& expected)
    {
        const auto places = Places();
        ASSERT_EQ(places.size(), expected.size());
        for (size_t i = 0; i < places.size(); i++)
            EXPECT_NEAR(places[i][0], expected[i], 0.001) << i;
    }
    std::vector<std::string> EditsReceived()
    {
        std::vector<std::string> edits;
        for (const auto& frame : peer.Received())
            if (const std::string cmd = frame.record.at("cmd"); cmd.starts_with("edit_"))
                edits.push_back(cmd);
        return edits;
    }

    // ── Pictures, without the hand and its boxes ──
    Image Look(const Json& from, const std::string& name)
    {
        Hand({{"tracked", false}});
        Frames(3);
        return Picture(from, name);
    }
    Image Picture(const Json& from, const std::string& name)
    {
        const Path file = folder.path / (name + ".png");
        stage.Do(
            Json{{"do", "picture"}, {"file", file.string()}, {"size", {161, 121}}, {"from", from}}
                .dump());
        Image picture = DecodeImage(engine::ReadFile(file)).value();
        KeepPicture(picture, name);
        return picture;
    }
    static int Brightness(const Image& picture, int x, int y)
    {
        const size_t at = 4 * size_t(y * picture.width + x);
        return picture.pixels.at(at) + picture.pixels.at(at + 1) + picture.pixels.at(at + 2);
    }
    static int Difference(const Image& a, const Image& b) // pixels
    {
        int count = 0;
        for (int y = 0; y < a.height; y++)
            for (int x = 0; x < a.width; x++)
                count += std::abs(Brightness(a, x, y) - Brightness(b, x, y)) > 60;
        return count;
    }

    TestFolder folder;
    const Json FRONT{{"position", {0.5, 1.7, -1.5}}};
};

std::vector<Block> OneMovesTheOther()
{
    return {{.at = {0, 2, 1},
             .size = 0.5,
             .attrs = {"_name", "a", "x", "0", "onclick", "animate(\"x\",0,10)"}},
            {.at = {0.508, 2, 2},
             .size = 0.5,
             .attrs = {"_name", "b", "x", "20", "_x_formula", "a!x*2+20"}}};
}

} // namespace

TEST_F(Animations, AFormulaMovesWhatDependsOnIt)
{
    Begin(OneMovesTheOther());
    const Image before = Look(FRONT, "formula-before");
    PointAt(AIM);
    const struct {
        double a, a_end, b, b_end;
    } clicks[] = {{0.1533, 0.254, 0.8146, 1.016}, {0.1007, 0, 0.7094, 0.508}};
    for (const auto& click : clicks) {
        ClickWithLaser();
        EXPECT_EQ(Logged("Complex Animation").size(), 1u);
        Frames(12, FRAME);
        ExpectX({click.a, click.b});
        PlayToTheEnd();
        ExpectX({click.a_end, click.b_end});
    }
    EXPECT_EQ(EditsReceived(), std::vector<std::string>());

    ClickWithLaser();
    PlayToTheEnd();
    EXPECT_GT(Difference(Look(FRONT, "formula-moved"), before), 100);
    peer.SendModel(peers::MakeBlocks(OneMovesTheOther()), {}, {}, true);
    peer.Flush();
    EXPECT_TRUE(FramesUntil([&] { return Places().empty(); }));
    Frames(300);
    EXPECT_LT(Difference(Look(FRONT, "formula-updated"), before), 20);
}

TEST_F(Animations, ASimpleOnePlaysByItselfOrFollowsTheHand)
{
    Begin({{.at = {0, 2, 1}, .size = 0.5, .animation = peers::Animation{0, 0, 1}}});
    ClickWithLaser();
    Frames(12, FRAME);
    ExpectX({0.6036});
    PlayToTheEnd();
    ExpectX({1});

    PointAt({1.25, 1.25, 1.995});
    EXPECT_EQ(Hint(), "drag");
    Trigger(true);
    const struct {
        double hand, block;
    } steps[] = {{0.95, 0.7}, {-0.05, 0}, {0.15, 0}, {0.35, 0.1}};
    for (const auto& step : steps) {
        Tip({step.hand, 1.25, 1.995});
        ExpectX({step.block});
    }
    Trigger(false);
    Frames(20);
    ExpectX({0.1});
    Take("T_Pencil");
    Frames(20);
    ExpectX({});
}

TEST_F(Animations, NobodyIsStoppedByAnOpenDoorOrByWhatIsCutAway)
{
    stage.Do(R"({"do":"preference","key":"unity_continuous_movement","value":"1"})");
    auto stand_before_it = [&] {
        peer.Send({{{"cmd", "teleport"}, {"v", {0, 0, 0}}}, {}});
        peer.Flush();
        Frames(100);
    };
    auto glide = [&] { // so many metres
        stand_before_it();
        Hand({{"tracked", true}, {"position", {-0.2, 1, 0.3}}}, LEFT);
        Frames(5);
        Hand({{"stick", {0, 1}}}, LEFT);
        Frames(150);
        Hand({{"stick", {0, 0}}}, LEFT);
        Frames(5);
        double way = 0;
        InTree(R"({"do":"tree","root":"Model"})", [&](const JsonValue& object) {
            if (object.At("name").Text() == "Model")
                way = -PlaceOf(object)[2];
        });
        stand_before_it();
        return way;
    };
    Begin({{.at = {-0.5, 1.5, 0}, .size = 1.9, .animation = peers::Animation{0, 0, 3}}});
    EXPECT_LT(glide(), 1.5);
    PointAt(AIM);
    ClickWithLaser();
    PlayToTheEnd();
    EXPECT_EQ(Places().size(), 1u);
    EXPECT_GT(glide(), 3);

    Take("T_SectionPlane"); // it shuts, or hands would find it where it isn't
    EXPECT_EQ(Places().size(), 0u);
    EXPECT_LT(glide(), 1.5);
    Tip({0.3, 1.2, 0.8});
    Drag({0.3, 1.2, 1.2});
    EXPECT_GT(glide(), 3);
}

TEST_F(Animations, WhatIsInsideMovesAlong)
{
    Begin({{.at = {0, 2, 1},
            .attrs = {"_name", "k", "x", "0", "onclick",
                      "animate(\"d!z\",40,60);animate(\"x\",0,10)"}},
           {.at = {0, 0, 1.016}, .size = 0.5, .inside = 0, .attrs = {"_name", "d", "z", "40"}}});
    ClickWithLaser();
    PlayToTheEnd();
    const auto places = Places();
    ASSERT_EQ(places.size(), 2u);
    EXPECT_NEAR(places[1][0], 0.254, 0.001);
    EXPECT_NEAR(places[1][1], 2.524, 0.001);
    Frames(100);
    auto ahead = [&](double x, double y, const char* name) { // a block's grey has no tint
        const Image picture = Look({{"position", {x, y, -1}}}, name);
        const size_t at = 4 * size_t(60 * picture.width + 80);
        return picture.pixels.at(at) - picture.pixels.at(at + 2);
    };
    const int block = ahead(0.754, 1.5, "outer");
    EXPECT_NEAR(ahead(0.504, 2.774, "inner"), block, 3);
    EXPECT_GT(std::abs(ahead(0.504, 2.27, "between") - block), 8) << "the wall behind both";
}

// Models from the cloud aren't updated when their tags are switched.
TEST_F(Animations, WhatATagHidesIsNowhereToBeFound)
{
    Load(peers::MakeTown());
    peer.Send(
        {{{"cmd", "layers"}, {"names", {"", "Houses"}}, {"id_list", {1, 1}}, {"v", {1}}}, {}});
    peer.Flush();
    auto press = [&](const char* part, const char* text) { // in the line of that text
        const auto line = FindText(text);
        ASSERT_TRUE(line) << text;
        Place at = *line;
        InTree(R"({"do":"tree"})", [&](const JsonValue& object) {
            if (object.At("name").Text() == part && std::abs(PlaceOf(object)[1] - at[1]) < 0.001)
                at = PlaceOf(object);
        });
        Tip(at);
        Click();
        Frames(60);
    };
    auto tinted = [&] { // pixels that a door's box covers
        const Json front{{"position", {0.137, 0.575, 0.25}}};
        PointAt({0.3, 1.2, 0});
        const Image boxes = Picture(front, "tag-boxes");
        return Difference(boxes, Look(front, "tag-no-boxes"));
    };
    Take("T_Animation");
    Tip({-0.112, 0.578, 0.368}, LEFT); // at another door
    EXPECT_GT(tinted(), 1000);
    EXPECT_EQ(Hint(LEFT), "drag animated component");
    Take("Settings");
    press("", "Tags");
    press("Visible", "Houses");
    EXPECT_LT(tinted(), 200); // shadows still change
    EXPECT_EQ(Hint(LEFT), "teleport");
    press("Visible", "Houses");
    EXPECT_GT(tinted(), 1000);
    EXPECT_EQ(Hint(LEFT), "drag animated component");
}

// ── Showing a movement ──

class ShownMovement : public Animations {
protected:
    const Block still{.at = {0.2, 1, 1}, .size = 0.5};

    void ChooseToAddOne()
    {
        Menu();
        const auto line = FindText("add animation...");
        ASSERT_TRUE(line);
        Tip(*line);
        Click();
        Frames(10);
    }
    void ShowATurn()
    {
        Tip({0.12, 1, 0.92});
        Frames(10);
        Click();
        Tip({0.12, 1, 1.08});
        Frames(10);
        Click();
    }
};

TEST_F(ShownMovement, IsStoredByTheDesktopAndPlayed)
{
    Begin({still});
    ChooseToAddOne();
    ShowATurn();
    const std::vector<Json> edit = Edit();
    ASSERT_EQ(edit.size(), 2u);
    EXPECT_EQ(edit[0]["cmd"], "edit_set_animation");
    EXPECT_EQ(edit[0]["group_id"], 41);
    EXPECT_EQ(edit[0]["mask"], 1);
    EXPECT_EQ(edit[0]["varindex"], 5);
    EXPECT_NEAR(edit[0]["amount"].get<double>(), -90, 1e-6);
    EXPECT_EQ(edit[1]["op_name"], "Edit Animation");

    Block stored = still;
    stored.animation = peers::Animation{5, -90, 0};
    Answer(peers::MakeBlocks({stored}));
    EXPECT_TRUE(FramesUntil([&] { return Places().size() == 1; })) << "it plays without a click";
    PlayToTheEnd();
    InTree(R"({"do":"tree","root":"Model/Animator/Animator"})", [](const JsonValue& object) {
        EXPECT_NEAR(object.At("rotation").List().at(1).Number(), 90, 0.01);
    });
}

TEST_F(ShownMovement, LeavesTheToolAliveWhenTheDesktopRefuses)
{
    Begin({still});
    ChooseToAddOne();
    ShowATurn();
    EXPECT_FALSE(Edit().empty());
    EXPECT_EQ(Hint(), "") << "it waits for the desktop";
    peer.Send({{{"cmd", "cancelwait"}, {"id", edit_id}}, {}});
    peer.Flush();
    EXPECT_TRUE(FramesUntil([&] { return !IsBlinking(); }));
    PointAt(AIM);
    EXPECT_EQ(Hint(), "point & click to trigger animation; touch to drag");
}

// ── The teleport tool ──

TEST_F(Animations, ATeleportingHandPlaysThemAndTeleportsOn)
{
    Load(peers::MakeBlocks({{.at = {0, 2, 0}, .animation = peers::Animation{0, 0, 1}}}));
    Take("T_Teleport");
    PointAt({0.5, 0.8, 2.01});
    EXPECT_EQ(Hint(), "drag animated component");
    Trigger(true);
    for (int i = 1; i <= 10; i++)
        Tip({0.5 + 0.03 * i, 0.8, 2.01});
    Frames(60);
    Trigger(false);
    ASSERT_EQ(Places().size(), 1u);
    const double dragged = Places()[0][0];
    EXPECT_GT(dragged, 0.2);

    // The arc ends on its front, where it is now.
    Hand({{"position", {0.9, 1.2, 0.7}}, {"rotation", {62, 0, 0}}});
    Frames(10);
    Trigger(true);
    Frames(70);
    Trigger(false);
    Frames(10);
    const double playing = Places()[0][0];
    EXPECT_GT(playing, dragged + 0.1);
    EXPECT_EQ(Logged("Simple Animation").size(), 2u);
    Trigger(true); // ends the play, and throws the arc again
    Frames(70);
    Trigger(false);
    Frames(2);
    EXPECT_EQ(Logged("Simple Animation").size(), 1u);
}

// ── Messages ──

TEST_F(Animations, MessagesAndErrorsOfFormulasShowOneAfterTheOther)
{
    auto component = [](const char* formula) {
        return std::vector<Block>{{.at = {0, 2, 1}, .attrs = {"_name", "a", "onclick", formula}}};
    };
    Begin(component(R"(alert(nosuch);alert("<html><b>Hot</b><br>wait"))"));
    ClickWithLaser();
    PlayToTheEnd();
    EXPECT_TRUE(FindText("Dynamic Component (2 alerts)"));
    EXPECT_TRUE(FindText("<b>Hot</b>\nwait"));
    EXPECT_FALSE(FindText("Animated Component Error"));
    const auto ok = FindText("OK");
    ASSERT_TRUE(ok);
    Tip(*ok);
    Click();
    Frames(20);
    EXPECT_TRUE(FindText("Animated Component Error"));
    EXPECT_TRUE(FindText("no attribute 'nosuch'"));
}

TEST_F(Animations, AnEndlessMessageIsCutShort)
{
    Begin({{.at = {0, 2, 1}, .attrs = {"onclick", R"(alert("begin "&rept("word ",1e6)))"}}});
    ClickWithLaser();
    PlayToTheEnd();
    size_t length = 0;
    InTree(R"({"do":"tree"})", [&](const JsonValue& object) {
        if (const auto text = TextOf(object); text && text->starts_with("begin word"))
            length = text->size();
    });
    EXPECT_GT(length, 1000u);
    EXPECT_LT(length, 10000u);
}

// ── Shadows ──

TEST_F(Animations, ShadowsGoAlong)
{
    Begin({{.at = {0, 2, 1}, .size = 0.5, .animation = peers::Animation{0, 0, 2}},
           {.at = {-2, 0, -4}, .size = 4}}); // the ground
    auto floor = [&](const char* name) {     // below the block, where its shadow falls at first
        Frames(200);                         // shadows are worked out in parts
        const Image picture = Look({{"position", {0.6, 0.9, 2.8}}, {"rotation", {90, 0, 0}}}, name);
        PointAt(AIM);
        return Brightness(picture, 80, 60);
    };
    const int dark = floor("shadow-before");
    ClickWithLaser();
    PlayToTheEnd();
    EXPECT_GT(floor("shadow-moved"), dark + 40);
    Take("T_Pencil"); // everything goes back
    EXPECT_NEAR(floor("shadow-reset"), dark, 20);
}
