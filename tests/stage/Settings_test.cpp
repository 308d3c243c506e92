// The page on how the model looks, as a person uses it, and what the desktop says about the same.

#include <numbers>

#include "engine/KeepPicture.h"
#include "engine/TestFolder.h"
#include "stage/PageTest.h"

using engine::Image;
using engine::JsonValue;

namespace {

class Settings : public PageTest {
protected:
    explicit Settings(const peers::Model& model = peers::MakeHouse())
        : PageTest("Rendering", {}, model)
    {
    }

    void Send(const Json& record)
    {
        peer.Send({record, {}});
        peer.Flush();
        Frames(20);
    }
    JsonValue Control(const std::string& name)
    {
        JsonValue control;
        InTree(R"({"do":"tree","root":"SettingsDialog"})", [&](const JsonValue& object) {
            if (object.At("name").Text() == name && object.At("shown").Bool())
                control = object;
        });
        return control;
    }
    // What the part of that type below the control says.
    JsonValue Value(const std::string& control, const std::string& type)
    {
        JsonValue value;
        Below(Control(control), [&](const JsonValue& object) {
            for (const auto& component : object.At("components").List())
                if (component.At("type").Text() == type)
                    value = component.At("value");
        });
        return value;
    }
    bool IsOn(const std::string& toggle) { return Value(toggle, "Toggle").Bool(); }

    Image Look(const std::string& name, const Place& from, const Place& rotation)
    {
        Tip({0, 1, -3}); // out of the picture
        const auto file = folder.path / (name + ".png");
        stage.Do(Json{{"do", "picture"},
                      {"file", file.string()},
                      {"size", {401, 401}},
                      {"from", {{"position", from}, {"rotation", rotation}, {"fov", 40}}}}
                     .dump());
        Image picture = engine::DecodeImage(engine::ReadFile(file)).value();
        KeepPicture(picture, "Settings " + name);
        return picture;
    }
    static int Grey(const Image& picture, int x, int y) // from its lower left
    {
        return picture.pixels[size_t(engine::PixelBytes(picture.format) * (y * picture.width + x))];
    }
    bool ShowsEdges() // at the Throne, from above
    {
        constexpr int BLACK = 60;
        const Image picture = Look("edges", {6.5, 2, -0.7}, {50, 0, 0});
        for (int y = 0; y < picture.height; ++y)
            if (Grey(picture, picture.width / 2, y) < BLACK)
                return true;
        return false;
    }
    TestFolder folder;
};

struct Background : Settings {
    Background() : Settings(peers::MakeSquare()) {}
};

} // namespace

TEST_F(Settings, EdgesFollowTheDesktopUntilTheUserChooses)
{
    const Json hidden{
        {"cmd", "setconfig"}, {"name", "allowed_actions"}, {"v", {1, 1, 1, 0, 0, 0, 0, 1}}};
    EXPECT_TRUE(IsOn("Follow"));
    EXPECT_TRUE(ShowsEdges());
    Send(hidden);
    EXPECT_FALSE(IsOn("Edges"));
    EXPECT_FALSE(ShowsEdges());
    Press("Show edges");
    EXPECT_FALSE(IsOn("Follow"));
    Send(hidden);
    EXPECT_TRUE(IsOn("Edges"));
    EXPECT_TRUE(ShowsEdges());
    Press("As on the desktop");
    EXPECT_FALSE(IsOn("Edges"));
}

TEST_F(Settings, FollowTheMenuOfTheTeleportTool)
{
    Press("Options");
    EXPECT_FALSE(IsOn("Continuous"));
    Take("T_Teleport");
    Tip({-0.5, 1.1, 0.1}); // clear of the page
    Menu();
    Press("continuous movements");
    EXPECT_TRUE(IsOn("Continuous"));
}

TEST_F(Settings, TheTimeMovesTheShadows)
{
    constexpr int64_t NEW_YEAR = 1704067200, DAY = 86400; // 2024, in seconds since 1970
    auto sun = [&](double x, double y, double z, int64_t time) {
        Send({{"cmd", "shadow_info"}, {"v", {x, y, z, 0, time, 0, 51.5, 0, 0}}});
    };
    // Outside, with the model where it was.
    Send({{"cmd", "teleport"}, {"v", {0, 0, 0, 0, 1, 0, 1, 1, 1, 0, 0}}});
    Frames(100);
    sun(0, 0, 1, NEW_YEAR + DAY / 2);
    EXPECT_TRUE(FindText("(12:00)"));
    EXPECT_TRUE(FindText("(jan.01)"));
    // Behind the Throne, from above: half a metre from it, on the ground.
    auto beside = [&](const char* name) {
        return Grey(Look(name, {6.5, 3, 1.45}, {90, 0, 0}), 200, 200);
    };
    const int lit = beside("noon");

    const auto slider = Control("Time");
    std::optional<Place> track;
    Below(slider, [&](const JsonValue& object) {
        if (object.At("name").Text() == "Slider")
            track = PlaceOf(object);
    });
    ASSERT_TRUE(track);
    track->at(0) += 0.02;
    Tip(*track);
    Trigger(true);
    const auto asked = peer.Wait({{"cmd", "shadow_time"}});
    ASSERT_TRUE(asked);
    const double time = Value("Time", "Slider").Number(), date = Value("Date", "Slider").Number();
    EXPECT_NE(time, DAY / 2);
    EXPECT_EQ(asked->record.at("time_t"), NEW_YEAR + DAY * int64_t(date) + int64_t(time));
    // The desktop's answer doesn't move the slider under the hand that holds it.
    sun(0.0077, -0.4705, 0.8824, asked->record.at("time_t").get<int64_t>() - 3600);
    EXPECT_FALSE(peer.Wait({{"cmd", "shadow_time"}}, 0));
    EXPECT_EQ(Value("Time", "Slider").Number(), time);
    Trigger(false);
    const int shady = beside("later");
    EXPECT_LT(shady, lit - 20);
    // It ends where the light over the Throne's edge meets the ground.
    const Image picture = Look("later", {6.5, 3, 1.45}, {90, 0, 0});
    const double metre = picture.height / (2 * 3 * std::tan(std::numbers::pi / 9)); // on the ground
    int end = picture.height / 2;
    while (end < picture.height && Grey(picture, 200, end) < (lit + shady) / 2)
        ++end;
    EXPECT_NEAR(0.45 + (end - picture.height / 2) / metre, 0.4705 / 0.8824, 0.02);
}

TEST_F(Settings, StayLegibleInTheFogOfTheModel)
{
    const Place words = FindText("Quality (high)").value();
    auto ground_of_words = [&](const char* name) {
        constexpr int MIDDLE = 200, AROUND = 20; // pixels
        const Image picture = Look(name, {words[0], words[1], words[2] - 0.4}, {0, 0, 0});
        int brightest = 0;
        for (int x = MIDDLE - AROUND; x <= MIDDLE + AROUND; ++x)
            for (int y = MIDDLE - AROUND; y <= MIDDLE + AROUND; ++y)
                brightest = std::max(brightest, Grey(picture, x, y));
        return brightest;
    };
    const int clear = ground_of_words("clear");
    constexpr double BLACK = 0, FAR = 20; // inches
    Send({{"cmd", "shadow_info"}, {"v", {0, 0, 1}}, {"transform", {3, BLACK, 0, FAR}}});
    EXPECT_EQ(ground_of_words("in fog"), clear);
}

TEST_F(Background, IsTheModelWhereItStoodOutside)
{
    constexpr double AWAY = 20; // metres; the model itself returns into the warehouse
    auto ground = [&](const char* name) {
        return Grey(Look(name, {0.5 - AWAY, 3, 0.5}, {90, 0, 0}), 200, 200);
    };
    Press("Set model as custom background");
    EXPECT_TRUE(FindText("You must first exit the warehouse"));
    Press("OK");
    const int nothing = ground("nothing");

    const double inches = AWAY * 39.37007874015748;
    Send({{"cmd", "teleport"}, {"v", {inches, 0, 0, 0, 1, 0, 1, 1, 1, 0, 0}}});
    Frames(100);
    Press("Set model as custom background");
    ASSERT_TRUE(FramesUntil([&] { return FindText("Proceed?").has_value(); }));
    Frames(100);
    EXPECT_GT(ground("background"), nothing + 40);
    Press("Yes");
    Press("Reset default warehouse");
    ASSERT_TRUE(FramesUntil([&] { return FindText("Remove the custom").has_value(); }));
    Frames(100);
    EXPECT_NEAR(ground("gone"), nothing, 5);
    Press("No");
    EXPECT_GT(ground("back"), nothing + 40);
}
