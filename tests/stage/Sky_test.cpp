// A sky of one's own, from the desktop computer: it stays until a better one comes.

#include "engine/TestFolder.h"
#include "engine/gpu/Texture.h"
#include "stage/HandTest.h"

using namespace engine;

namespace {

struct Kept { // before the program that uses it
    TestFolder folder;
    std::string Data() const { return (folder.path / "kept").string(); }
};

class Sky : private Kept, public HandTest {
protected:
    Sky() : HandTest({"--data", Data()}) { Load(peers::MakeBox()); }

    // A file on the desktop computer.
    void Choose(const std::string& path)
    {
        auto press = [&](const char* words) {
            const auto place = FindText(words);
            ASSERT_TRUE(place) << words;
            Tip(*place);
            Click();
            Frames(20);
        };
        press("Sky...");
        peer.Send({{{"cmd", "list_files"},
                    {"history", {"c", "C:", "C:"}},
                    {"names", {"", path, "this one"}}},
                   {}});
        peer.Flush();
        Frames(20);
        press("this one");
        EXPECT_TRUE(FramesUntil(
            [&] { return peer.Wait({{"cmd", "get_file"}, {"filename", path}}, 0).has_value(); }));
    }
    void Send(const std::string& name, std::vector<uint8_t> bytes)
    {
        peer.Send({{{"cmd", "get_file"}, {"name", name}}, std::move(bytes)});
        peer.Flush();
        Frames(60);
    }
    static std::vector<uint8_t> Violet()
    {
        constexpr int WIDTH = 64, HEIGHT = 32;
        Image picture{WIDTH, HEIGHT, Format::RGB24, {}};
        for (int i = 0; i < WIDTH * HEIGHT; ++i)
            for (int channel : {160, 20, 200})
                picture.pixels.push_back(uint8_t(channel));
        return EncodePng(picture);
    }
    // From above the roof.
    std::vector<int> Overhead(StageProcess& program)
    {
        const Path file = folder.path / "sky.png";
        program.Do(Json{{"do", "picture"},
                        {"file", file.string()},
                        {"size", {64, 48}},
                        {"from", {{"position", {0, 50, 0}}, {"rotation", {-60, 0, 0}}}}}
                       .dump());
        const Image picture = DecodeImage(ReadFile(file)).value();
        const size_t middle = size_t(PixelBytes(picture.format)) * (24 * 64 + 32);
        return {picture.pixels[middle], picture.pixels[middle + 1], picture.pixels[middle + 2]};
    }
    std::string Data() const { return Kept::Data(); }
};

} // namespace

TEST_F(Sky, IsAPictureThatThePersonHasChosen)
{
    Take("Settings");
    const auto usual = Overhead(stage);
    Send("skybox:C:\\Sky.PNG", Violet());
    EXPECT_EQ(Overhead(stage), usual) << "nobody has asked for it";
    Choose("C:\\Sky.PNG");
    Send("skybox:C:\\Sky.PNG", Violet());
    const auto own = Overhead(stage);
    EXPECT_NE(own, usual);
    Choose("C:\\pictures\\b.jpg");
    Send("skybox:C:\\pictures\\b.jpg", std::vector<uint8_t>(100, 7));
    EXPECT_TRUE(FindText("'b.jpg'\nThis file could not be opened."));
    EXPECT_EQ(Overhead(stage), own);
    stage.Quit();

    StageProcess again({"--data", Data()});
    again.Do(R"({"do":"frames","n":200})");
    EXPECT_EQ(Overhead(again), own);
}

TEST_F(Sky, IsTurnedByTheHandUnlessItCancels)
{
    Take("Settings");
    Choose("C:\\Sky.PNG");
    Send("skybox:C:\\Sky.PNG", Violet());
    auto kept = [&] { // degrees
        Frames(5);
        return std::stod(
            stage.Do(R"({"do":"preference","key":"unity_skybox"})").At("value").Text());
    };
    auto turn = [&](double to) {
        Trigger(true);
        Hand({{"rotation", {0, to, 0}}});
        Frames(2);
    };
    Tip(FindText("Turn sky").value());
    Click();
    Frames(60);
    turn(30);
    Trigger(false); // so quickly that it might be a click
    EXPECT_NEAR(kept(), 30, 0.01);
    turn(90);
    Hand({{"primary", true}});
    Frames(2);
    Hand({{"primary", false}});
    Trigger(false);
    EXPECT_TRUE(FindText("Turn sky")) << "the page is back";
    EXPECT_NEAR(kept(), 30, 0.01);
}
