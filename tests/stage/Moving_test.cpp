// The person moves through the model, and moves the model: by the hand, by grips, by the stick, and
// with the desktop's scenes.

#include "engine/TestFolder.h"
#include "engine/gpu/Texture.h"
#include "engine/platform/Files.h"
#include "stage/HandTest.h"

using namespace engine;

namespace {

constexpr double INCHES = 39.37007874015748; // in a metre
constexpr double NEAR = 0.01;

class Moving : public HandTest {
protected:
    explicit Moving(std::vector<std::string> more = {}) : HandTest(Arguments(std::move(more)))
    {
        stage.Do(R"({"do":"preference","key":"unity_continuous_movement","value":"1"})");
    }
    static std::vector<std::string> Arguments(std::vector<std::string> more)
    {
        more.insert(more.end(), {"--set", "eye_size=64x64"}); // nobody looks
        return more;
    }

    // ── The model's root ──
    JsonValue Node(const char* name)
    {
        return stage.Do(Json{{"do", "tree"}, {"root", name}}.dump()).At("tree").List().at(0);
    }
    static double Part(const JsonValue& node, const char* field, size_t axis)
    {
        return node.At(field).List().at(axis).Number();
    }
    Place Root() { return PlaceOf(Node("Model")); }
    double Scale() { return Part(Node("Model"), "scale", 0); }
    double Yaw() { return Part(Node("Model"), "rotation", 1); }
    bool InTheRoom() { return Node("Static Geometry").At("shown").Bool(); }
    void ExpectRoot(const Place& at, double near = NEAR)
    {
        const auto is = Root();
        for (size_t i = 0; i < 3; i++)
            EXPECT_NEAR(is[i], at[i], near) << "axis " << i;
    }

    // ── What moves it ──
    void Aim(Json place, int frames = 10)
    {
        place["tracked"] = true;
        Hand(place);
        Frames(5);
        Hand({{"trigger", 1}});
        Frames(frames);
        Hand({{"trigger", 0}});
    }
    // Returns once the program has taken them: in this frame.
    void SendTeleports(const std::vector<Json>& all)
    {
        stage.Do(R"({"do":"log"})");
        for (const Json& v : all)
            peer.Send({{{"cmd", "teleport"}, {"v", v}}, {}});
        peer.Send({{{"cmd", "debug"}, {"name", "all are taken"}}, {}});
        peer.Flush();
        ASSERT_TRUE(FramesUntil([&] {
            const JsonValue log = stage.Do(R"({"do":"log"})");
            for (auto& line : log.At("lines").List())
                if (line.At("text").Text().find("all are taken") != std::string::npos)
                    return true;
            return false;
        }));
    }
    void Spread(double x) // both tips, for one frame
    {
        for (const auto& [hand, side] : {std::pair(LEFT, -1), std::pair(RIGHT, 1)})
            Hand({{"tracked", true}, {"position", {side * x, 1.006, 0.438}}}, hand);
        Frames(1);
    }
    void Grip(bool closed)
    {
        for (const char* hand : {LEFT, RIGHT})
            Hand({{"grip", closed}}, hand);
        Frames(5);
    }
};

struct Walking : Moving {
    Walking() : Moving({"--set", "unity_running_stride=0.75", "--set", "unity_running_frequency=2"})
    {
    }
};

} // namespace

TEST_F(Moving, AHandAimsAtTheSmallTownAndThePersonStandsInIt)
{
    Load(peers::MakeTown());
    const auto in_the_room = Root();
    EXPECT_NEAR(Scale(), 0.0267, 0.0001);
    EXPECT_TRUE(InTheRoom());

    Aim({{"position", {0, 1.2, -1.4}}, {"rotation", {80, 0, 0}}});
    Frames(36);
    EXPECT_DOUBLE_EQ(Scale(), 1);
    ExpectRoot({0, 0, 23.7}, 0.3);
    EXPECT_FALSE(InTheRoom());

    Aim({{"rotation", {-60, 0, 0}}}); // as if to throw the world over one's shoulder
    Frames(36);
    EXPECT_NEAR(Scale(), 0.0267, 0.0001);
    ExpectRoot(in_the_room, 1e-4);
    EXPECT_TRUE(InTheRoom());
}

TEST_F(Moving, TheArcEndsWhereOneCanStand)
{
    const struct {
        double yaw;
        Place root;
    } cases[] = {
        {0, {0, 0, -12.064}},
        {90, {-2.069, 0, 0}},  // at the wall, and down to the ground
        {180, {0, 0, 12.064}}, // through the glass
        {270, {0, 0, 0}},      // nobody stands in thorns
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.yaw);
        Load(peers::MakeYard());
        Aim({{"position", {0, 1, 0}}, {"rotation", {0, one.yaw, 0}}});
        Frames(36);
        ExpectRoot(one.root);
    }
}

TEST_F(Moving, ScenesOfTheDesktopPlayOneAfterTheOther)
{
    Load(peers::MakeBox());
    SendTeleports({{INCHES, 2 * INCHES, 0, 1, 0, 0, 1, 1, 1, 1, 0}});
    Frames(8); // 0.11 s
    ExpectRoot({0, 0, 0});
    Frames(3);
    ExpectRoot({2, 0, -1});
    EXPECT_NEAR(Yaw(), 270, 0.1);

    Load(peers::MakeBox());
    SendTeleports({{INCHES, 0, 0}, {INCHES, 0, 0}});
    Frames(36); // 0.5 s
    ExpectRoot({0, 0, 0});
    Frames(4);
    ExpectRoot({-1, 0, 0});
    Frames(32);
    stage.Do(R"({"do":"head","position":[1,1.6,0]})");
    Frames(43); // 1.6 s
    ExpectRoot({-1, 0, 0});
    Frames(4);
    ExpectRoot({0, 0, 0});
}

TEST_F(Moving, AnImpossiblePlaceMovesNothing)
{
    Load(peers::MakeBox());
    SendTeleports({{1e300, 0, 0, 1, 0, 0, 1, 1, 1, 1, 0},
                   {0, 0, 0, 1, 0, 0, 1, 1, 1e300, 1, 0},
                   {0, 0},
                   Json::array()});
    Frames(200);
    ExpectRoot({0, 0, 0});
    SendTeleports({{INCHES, 0, 0, 0, 1, 0, 1, 1, 1e9, 0, 0}}); // the scale is held
    Frames(40);
    EXPECT_NEAR(Scale(), 10000, 0.1);
}

TEST_F(Moving, WhatWasBegunInAModelLeavesTheNextOneAlone)
{
    Load(peers::MakeBox());
    SendTeleports({{INCHES, 0, 0}, {INCHES, 0, 0}, {INCHES, 0, 0}});
    Frames(20); // it is turning black
    Load(peers::MakeTown());
    Frames(300);
    EXPECT_NEAR(Scale(), 0.0267, 0.0001);
    EXPECT_TRUE(InTheRoom());

    TestFolder folder;
    const Path file = folder.path / "view.png";
    stage.Do(Json{{"do", "picture"}, {"file", file.string()}, {"size", {64, 48}}}.dump());
    const Image view = DecodeImage(ReadFile(file)).value();
    EXPECT_GT(*std::max_element(view.pixels.begin(), view.pixels.end() - 1), 100) << "not black";
}

TEST_F(Moving, TwoGripsScaleTheModelAboutWhatIsBetweenThem)
{
    Load(peers::MakeBox());
    for (int i = 0; i < 20; i++)
        Spread(0.2);
    Grip(true);
    stage.Do(R"({"do":"counters"})");
    for (int i = 1; i <= 40; i++)
        Spread(0.2 + 0.2 * i / 40);
    Frames(3);
    EXPECT_DOUBLE_EQ(Scale(), 2);
    ExpectRoot({0, -1, -0.5});
    std::map<std::string, int> pulses;
    const JsonValue counters = stage.Do(R"({"do":"counters"})");
    for (auto& pulse : counters.At("pulses").List()) {
        pulses[pulse.At("hand").Text()]++;
        EXPECT_DOUBLE_EQ(pulse.At("strength").Number(), 1);
    }
    EXPECT_EQ(pulses, (std::map<std::string, int>{{"left", 1}, {"right", 1}}));
}

TEST_F(Moving, ALiftedModelKeepsTheSoftEdgeOfItsShadow)
{
    const peers::Model town = peers::MakeTown();
    Load(town);
    TestFolder folder;
    auto edge_on_the_floor = [&] { // seen from below the town
        constexpr int UNTIL_ALL_SHADOWS_ARE_THERE = 60;
        Frames(UNTIL_ALL_SHADOWS_ARE_THERE);
        const Path file = folder.path / "floor.png";
        stage.Do(Json{{"do", "picture"},
                      {"file", file.string()},
                      {"size", {320, 240}},
                      {"from", {{"position", {0.8, 0.5, 0}}, {"rotation", {90, 0, 0}}}}}
                     .dump());
        return DecodeImage(ReadFile(file)).value().pixels;
    };
    Hand({{"tracked", true}, {"position", {0, 1, 0.3}}});
    Frames(5);
    Hand({{"grip", true}});
    Frames(5);
    Hand({{"position", {0, 1.3, 0.3}}});
    Frames(5);
    Hand({{"grip", false}});
    const auto lifted = edge_on_the_floor();
    peer.SendModel(town, {}, {}, true); // after which all shadows are new
    peer.Flush();
    EXPECT_EQ(lifted, edge_on_the_floor());
}

TEST_F(Moving, GripsThatCloseAtOnePointWaitForASpan)
{
    Load(peers::MakeBox());
    for (int i = 0; i < 20; i++)
        Spread(0);
    Grip(true);
    EXPECT_DOUBLE_EQ(Scale(), 1);
    for (int i = 1; i <= 40; i++)
        Spread(0.005 * i);
    EXPECT_GT(Scale(), 1) << "it grows from the first span on";
    EXPECT_LE(Scale(), 10000);
}

TEST_F(Moving, TheStickGlidesOverLowStepsAndStopsAtHighOnes)
{
    Load(peers::MakeYard());
    SendTeleports({{0, 0, 0}});
    Frames(87);
    Hand({{"tracked", true}, {"position", {0, 1, 0.3}}});
    Frames(5);
    Hand({{"stick", {0, 1}}});
    Frames(144);
    ExpectRoot({0, -0.3, -4.2});
    Frames(216);
    ExpectRoot({0, 0, -6.73});
}

TEST_F(Moving, WhoStepsBackFromTheModelWithTheStickStaysInTheRoom)
{
    const peers::Model town = peers::MakeTown();
    Load(town);
    Hand({{"tracked", true}, {"position", {0, 1, 0.3}}, {"rotation", {0, 60, 0}}}); // askew
    Frames(5);
    for (const auto& [way, corner] : {std::pair(-1, 2.1), {1, -1.81}}) { // a turned one is wider
        Hand({{"stick", {0, way}}});
        Frames(300, 1 / 36.0); // more than eight metres to each side
        Hand({{"stick", {0, 0}}});
        Frames(5);
        ExpectRoot({corner, 0.55, corner});
        Hand({{"stick", {1, 0}}}); // by 30°, which would lead it out of the corner
        Frames(5);
        Hand({{"stick", {0, 0}}});
        peer.SendModel(town, {}, {}, true); // the desktop edits meanwhile
        Frames(100);
        EXPECT_TRUE(InTheRoom());
    }
}

TEST_F(Walking, AWalkGoesInJumpsUntilAButtonStopsIt)
{
    Load(peers::MakeYard());
    Aim({{"position", {0, 1, 0}}, {"rotation", {0, 0, 0}}});
    Frames(87);
    ExpectRoot({0, 0, -2.129});
    Hand({{"secondary", true}});
    Frames(80);
    ExpectRoot({0, 0, -2.129});
}

TEST_F(Moving, TheMarkerOnTheFloorIsAsLargeAsTheRealRoom)
{
    stage.Do(R"({"do":"boundary","points":[[-1.5,-1],[1.5,-1],[1.5,1],[-1.5,1]]})");
    Frames(20);
    TestFolder folder;
    const Path file = folder.path / "floor.png";
    constexpr int SIDE = 401; // a pixel for each centimetre
    constexpr double HEIGHT = 2.005;
    stage.Do(Json{{"do", "picture"},
                  {"file", file.string()},
                  {"size", {SIDE, SIDE}},
                  {"from", {{"position", {0, HEIGHT, 0}}, {"rotation", {90, 0, 0}}, {"fov", 90}}}}
                 .dump());
    const Image picture = DecodeImage(ReadFile(file)).value();
    int left = SIDE, right = 0, bottom = SIDE, top = 0;
    for (int y = 0; y < SIDE; y++)
        for (int x = 0; x < SIDE; x++) {
            const uint8_t* pixel = &picture.pixels[size_t(4 * (y * SIDE + x))];
            if (pixel[2] > pixel[0] + 60) { // blue; the floor is of wood
                left = std::min(left, x), right = std::max(right, x);
                bottom = std::min(bottom, y), top = std::max(top, y);
            }
        }
    EXPECT_NEAR(right - left + 1, 300, 3);
    EXPECT_NEAR(top - bottom + 1, 200, 3);
}
