// What people find when they put the headset on, and where each of its doors leads.

#include <fstream>

#include "engine/TestFolder.h"
#include "engine/platform/Files.h"
#include "peers/Cloud.h"
#include "stage/HandTest.h"

using testing::EndsWith, testing::HasSubstr, testing::Not, testing::StartsWith;

namespace {

constexpr const char* CODE = "654321"; // by which the scripted relay finds a headset

class Headset : public HandTest { // one start of the program
public:
    Headset(const engine::Path& folder, const peers::Cloud& cloud,
            std::vector<std::string> settings = {})
        : HandTest(Alone(), With(folder, cloud, std::move(settings)))
    {
    }
    using HandTest::Drag, HandTest::Edit, HandTest::FindText, HandTest::Frames,
        HandTest::FramesUntil, HandTest::Hand, HandTest::Load, HandTest::Logged, HandTest::Take,
        HandTest::Tip, HandTest::peer, HandTest::stage, HandTest::Live;

    bool Shows(const std::string& words)
    {
        return FramesUntil([&] { return FindText(words).has_value(); });
    }
    bool Hides(const std::string& words)
    {
        return FramesUntil([&] { return !FindText(words); });
    }
    void Press(const std::string& words)
    {
        ASSERT_TRUE(Shows(words)) << words;
        PressAt(*FindText(words));
    }
    std::optional<Place> FindLine(const std::string& whole_text)
    {
        std::optional<Place> place;
        InTree(R"({"do":"tree"})", [&](const engine::JsonValue& object) {
            if (TextOf(object) == whole_text && object.At("shown").Bool())
                place = PlaceOf(object);
        });
        return place;
    }
    void PressLine(const std::string& whole_text)
    {
        const auto place = FindLine(whole_text);
        ASSERT_TRUE(place) << whole_text;
        PressAt(*place);
    }
    void PressObject(const std::string& name)
    {
        std::optional<Place> place;
        InTree(R"({"do":"tree"})", [&](const engine::JsonValue& object) {
            if (object.At("name").Text() == name && object.At("shown").Bool() &&
                object.Find("center"))
                place = PlaceOf(object);
        });
        ASSERT_TRUE(place) << name;
        PressAt(*place);
    }
    void Type(const std::string& text) // with the keypad, in place of what it holds
    {
        for (char letter : text)
            PressLine(std::string(1, letter));
        PressLine("Enter");
    }
    void OpenMainMenu()
    {
        Take("Main Menu");
        ASSERT_TRUE(Shows("Collaborate"));
    }
    std::vector<std::string> TextsOf(const std::string& name)
    {
        std::vector<std::string> texts;
        InTree(R"({"do":"tree"})", [&](const engine::JsonValue& object) {
            if (object.At("name").Text() == name && object.At("shown").Bool())
                texts.push_back(TextOf(object).value_or(""));
        });
        return texts;
    }

private:
    void PressAt(const Place& place)
    {
        Tip(place);
        Click();
        Frames(10);
    }
    void TestBody() override {}
    static std::vector<std::string> With(const engine::Path& folder, const peers::Cloud& cloud,
                                         std::vector<std::string> settings)
    {
        const std::string base = "127.0.0.1:" + std::to_string(cloud.Port());
        settings.insert(settings.begin(),
                        {"cloud_base_url=http://" + base, "date=2024-01-01T09:05:00Z",
                         "unity_quest_connection_server=ws://" + base + "/cloudsession/d1",
                         "unity_multiedit_server=ws://" + base + "/multiedit/f1"});
        std::vector<std::string> arguments{"--data", folder / "data", "--documents",
                                           folder / "documents"};
        for (const std::string& setting : settings) {
            arguments.push_back("--set");
            arguments.push_back(setting);
        }
        return arguments;
    }
};

class FirstScreen : public testing::Test {
protected:
    using Json = peers::Json;

    std::unique_ptr<Headset> Start(std::vector<std::string> settings = {})
    {
        return std::make_unique<Headset>(folder.path, cloud, std::move(settings));
    }
    void Page(const std::string& path, const Json& body, Json more = Json::object())
    {
        more.update({{"do", "page"}, {"path", path}, {"body", body}});
        cloud.Do(more);
    }
    std::vector<std::string> Requests()
    {
        return cloud.Do({{"do", "requests"}}).at("requests").get<std::vector<std::string>>();
    }
    // Waits for the relay's next socket first.
    void SendModels(Headset& headset, const Json& demo, const Json& account,
                    const std::string& account_name)
    {
        ASSERT_TRUE(headset.Shows(CODE));
        cloud.Do({{"do", "text"},
                  {"to", relay},
                  {"text",
                   {{"cmd", "model_list"},
                    {"models",
                     {{"demo_models", demo},
                      {"account_models", account},
                      {"account_name", account_name}}}}}});
    }
    std::optional<Json> Came(const Json& what, double within = 0)
    {
        Json wait = what;
        wait.update({{"do", "wait"}, {"within", within}});
        try {
            return cloud.Do(wait);
        } catch (const std::runtime_error&) {
            return std::nullopt;
        }
    }
    Json FromDesktop(const Json& line, int to)
    {
        return cloud.Do({{"do", "desktop"}, {"to", to}, {"line", line}});
    }

    TestFolder folder;
    peers::Cloud cloud;
    int relay = 1; // the number of the link
};

} // namespace

TEST_F(FirstScreen, StandsThereAtTheFirstStartAndKeepsTheHeadsetsKey)
{
    auto headset = Start();
    ASSERT_TRUE(headset->Shows(CODE));
    EXPECT_TRUE(headset->FindText("stop"));
    EXPECT_TRUE(headset->TextsOf("Close").empty());

    const auto file = engine::ReadFile(folder.path / "data" / "cloudmodels.json");
    const std::string key = Json::parse(file).at("device_key");
    EXPECT_THAT(key, testing::MatchesRegex("[A-Z]{32}"));
    const auto socket = Came({{"path", "/cloudsession/d1"}});
    ASSERT_TRUE(socket);
    EXPECT_THAT(socket->at("path").get<std::string>(),
                StartsWith("/cloudsession/d1?devid=" + key + "&cinfo="));

    headset->Press("My account");
    ASSERT_TRUE(headset->FramesUntil([&] { return !Requests().empty(); }));
    for (const std::string& line : headset->Logged(""))
        EXPECT_THAT(line, Not(HasSubstr(key)));
}

TEST_F(FirstScreen, LeadsIntoANewFileInWhichOneDraws)
{
    auto headset = Start();
    headset->Press("On this headset");
    headset->PressObject("Knob");
    headset->Press("new local file");
    ASSERT_TRUE(headset->Hides("On this headset"));
    ASSERT_TRUE(headset->Shows("choose tool"));
    headset->Take("T_Pencil");
    headset->Tip({0, 1, 0.6});
    headset->Drag({0.4, 1, 0.6});
    const auto files = engine::ListFiles(folder.path / "documents" / "Quorvane", ".quorvane");
    ASSERT_EQ(files.size(), 1);
    const size_t empty = files[0].size;
    EXPECT_EQ(headset->stage.Quit(), 0);
    EXPECT_GT(engine::ListFiles(folder.path / "documents" / "Quorvane").at(0).size, empty);
}

TEST_F(FirstScreen, JoinsASessionByItsCode)
{
    auto headset = Start({"unity_cloud_model_dlg_page=2", "unity_collaboration_code=000000000"});
    ASSERT_TRUE(headset->Shows("000 000 000"));
    headset->Press("Go");
    ASSERT_TRUE(headset->Shows(R"(No SketchUp running with code "000 000 000")"));
    for (const char digit : std::string("123456789"))
        headset->PressObject(std::string("K-") + digit);
    EXPECT_TRUE(headset->FindText("123 456 789"));
    headset->Press("Go");
    ASSERT_TRUE(headset->Hides("On this headset"));
    EXPECT_TRUE(Came({{"text", {{"cmd", "multiedit"}, {"hash", "123456789"}}}}));
    EXPECT_TRUE(headset->Shows("choose tool"));
}

TEST_F(FirstScreen, ReturnsWhenAModelOfTheCloudDoesntCome)
{
    const Json house{{{"name", "House"}, {"hash", "ab-1"}}};
    {
        auto headset = Start();
        SendModels(*headset, house, Json::array(), "");
        cloud.Do({{"do", "page"}, {"path", "/cloudmodel/"}, {"status", 503}});
        headset->Press("House");
        ASSERT_TRUE(headset->Shows("Connection error"));
        headset->Frames(150);
        cloud.Do({{"do", "page"}, {"path", "/cloudmodel/"}, {"status", 200}});
        headset->Press("House");
        ASSERT_TRUE(headset->Shows("choose tool"));
        EXPECT_FALSE(headset->FindText("Collaborate"));
        headset->stage.Quit();
    }
    auto headset = Start();
    ASSERT_TRUE(headset->Shows("House"));
    EXPECT_TRUE(headset->FindText("cached "));
}
