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
        HandTest::FramesUntil, HandTest::Hand, HandTest::Load, HandTest::Logged, HandTest::Menu,
        HandTest::Take, HandTest::Tip, HandTest::peer, HandTest::stage, HandTest::Live;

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
        const auto place = FindButton(name);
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
        HoldCommand("Main Menu");
        Hand({{"primary", false}});
        Frames(5);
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

TEST_F(FirstScreen, OffersFilesWhereNoServerIsNamedUntilOneChoosesAPage)
{
    const char* const NOWHERE = "unity_quest_connection_server=";
    {
        auto headset = Start({NOWHERE});
        ASSERT_TRUE(headset->Shows("There are no files on this headset yet"));
        headset->PressLine("Demo");
        EXPECT_TRUE(headset->Shows("No cloud server is set up"));
        headset->stage.Quit();
    }
    auto headset = Start({NOWHERE});
    EXPECT_TRUE(headset->Shows("No cloud server is set up"));
}

TEST_F(FirstScreen, ShowsTheNewestCodeForAnAccount)
{
    auto headset = Start({"unity_cloud_model_dlg_page=1"});
    const std::string path = "/checkout/oculus/register/";
    ASSERT_TRUE(headset->Shows("HTTP/1.1 404"));
    Page(path, "oops");
    headset->Press("refresh");
    ASSERT_TRUE(headset->Shows("Failed to get code"));
    EXPECT_THAT(Requests().at(0), testing::MatchesRegex(path + "[A-Z]{32}\\?t=133485.*"));

    // The answer to the first press comes after that to the second one.
    Page(path, "", {{"hold", true}});
    headset->Press("refresh");
    ASSERT_TRUE(headset->FramesUntil([&] { return Requests().size() == 3; }));
    const std::string old = Requests().back();
    const Json result{{"result", {{"short_id", "4711"}}}};
    Page(path.substr(0, path.size() - 1), result); // shorter: the old request still waits
    cloud.Do({{"do", "page"}, {"path", old}, {"hold", true}});
    headset->Press("refresh");
    ASSERT_TRUE(headset->FramesUntil([&] { return Requests().size() == 4; }));
    Page(path, result);
    ASSERT_TRUE(headset->Shows("4711"));
    Page(old, {{"result", {{"short_id", "1147"}}}});
    headset->Frames(100);
    EXPECT_TRUE(headset->FindText("4711"));
    EXPECT_FALSE(headset->FindText("1147"));

    // Who has turned to another page isn't told there.
    Page(path, "", {{"hold", true}});
    headset->Press("refresh");
    ASSERT_TRUE(headset->FramesUntil([&] { return Requests().size() == 5; }));
    headset->Press("Collaborate");
    Page(path, "oops");
    ASSERT_TRUE(headset->FramesUntil(
        [&] { return !headset->Logged("no answer about an account").empty(); }));
    headset->Frames(2);
    EXPECT_TRUE(headset->FindText("Enter 9-digits code"));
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

TEST_F(FirstScreen, GoesOnSavingARenamedFileUnderItsNewName)
{
    const engine::Path models = folder.path / "documents" / "Quorvane";
    {
        auto headset = Start({"local_model=new"});
        headset->Frames(200);
    }
    const auto untitled = engine::ReadFile(models / "Untitled 1.quorvane");
    std::filesystem::remove(models / "Untitled 1.quorvane");
    for (const char* name : {"a", "B", "c"})
        engine::SaveFile(models / (std::string(name) + ".quorvane"), untitled);

    auto headset = Start({"unity_cloud_model_dlg_page=3"});
    ASSERT_TRUE(headset->FramesUntil([&] { return headset->FindLine("c").has_value(); }));
    EXPECT_GT(headset->FindLine("a")->at(1), headset->FindLine("B")->at(1)); // above it

    auto rename = [&](const std::string& name) {
        headset->PressLine("a");
        headset->Press("rename");
        ASSERT_TRUE(headset->Shows("Rename File"));
        headset->Type(name);
        headset->Frames(20);
    };
    rename("c"); // is taken
    EXPECT_TRUE(headset->FindLine("a"));
    EXPECT_EQ(engine::ListFiles(models, ".quorvane").size(), 3);

    headset->PressLine("a");
    headset->PressLine("open");
    ASSERT_TRUE(headset->Shows("choose tool"));
    headset->OpenMainMenu();
    EXPECT_TRUE(headset->FindText("<b>opened</b>"));
    rename("kitchen");
    EXPECT_TRUE(headset->FindLine("kitchen"));
    headset->PressObject("Close");
    headset->Take("T_Pencil");
    headset->Tip({0, 1, 0.6});
    headset->Drag({0.4, 1, 0.6});
    EXPECT_EQ(headset->stage.Quit(), 0);
    EXPECT_FALSE(std::filesystem::exists(models / "a.quorvane"));
    EXPECT_GT(engine::ReadFile(models / "kitchen.quorvane").size(), untitled.size());
}

TEST_F(FirstScreen, LeavesOneWhereOneStandsInACopyOfADesktopsModel)
{
    auto headset = Start({"unity_cloud_model_dlg_page=3"});
    headset->peer.Connect("127.0.0.1", headset->stage.Port());
    headset->Load(peers::MakeTown());
    headset->Frames(60);
    headset->Hand({{"tracked", true}, {"position", {0, 1.2, -1.4}}, {"rotation", {80, 0, 0}}});
    headset->Frames(5);
    headset->Hand({{"trigger", 1}}); // at a street
    headset->Frames(10);
    headset->Hand({{"trigger", 0}});
    headset->Frames(100);
    headset->Hand({{"rotation", {0, 0, 0}}});
    headset->Tip({0.2, 1.3, 0.4});
    headset->Menu();
    headset->Press("flip world");
    headset->Frames(150);
    auto model = [&] {
        const auto answer = headset->stage.Do(R"({"do":"tree","root":"Model"})");
        std::vector<double> numbers;
        for (const char* what : {"position", "rotation", "scale"})
            for (const auto& number : answer.At("tree").List().at(0).At(what).List())
                numbers.push_back(number.Number());
        return numbers;
    };
    const auto before = model();
    ASSERT_NEAR(before.at(3), 270, 0.001);
    ASSERT_NEAR(before.at(6), 1, 0.001);
    headset->OpenMainMenu();
    headset->PressObject("Knob");
    headset->Press("save model to new local file");
    ASSERT_TRUE(headset->Shows("A copy of this model has been saved"));
    headset->Frames(200);
    EXPECT_TRUE(headset->FindText("<b>opened</b>"));
    EXPECT_THAT(model(), testing::Pointwise(testing::DoubleNear(0.001), before));
}

TEST_F(FirstScreen, StoresTheUnitsThatAFileIsGiven)
{
    auto headset = Start({"local_model=new", "unity_cloud_model_dlg_page=3"});
    headset->Frames(150);
    headset->OpenMainMenu();
    headset->PressObject("Knob");
    headset->Press(" inches ");
    EXPECT_EQ(headset->stage.Quit(), 0);
    const auto file =
        engine::ReadFile(folder.path / "documents" / "Quorvane" / "Untitled 1.quorvane");
    EXPECT_THAT(std::string(file.begin(), file.end()),
                HasSubstr(R"("name":"length_format","v":[3])"));
}

// A folder in the place of the file that a save begins with stands for a full disk.
TEST_F(FirstScreen, AsksBeforeItLeavesWhatCantBeSaved)
{
    const engine::Path models = folder.path / "documents" / "Quorvane";
    auto headset = Start(
        {"local_model=new", "unity_cloud_model_dlg_page=3", "unity_collaboration_code=000000000"});
    headset->Frames(150);
    std::filesystem::create_directories(models / "Untitled 1.quorvane.new" / "full");
    headset->Take("T_Pencil");
    headset->Tip({0, 1, 0.6});
    headset->Drag({0.4, 1, 0.6});
    auto answer = [&](const char* button) {
        ASSERT_TRUE(headset->Shows("Failed to save"));
        headset->PressLine("OK");
        ASSERT_TRUE(headset->Shows("Open the other model all the same?"));
        headset->PressLine(button);
        headset->Frames(60);
    };
    auto new_file = [&] {
        headset->Press("On this headset");
        headset->PressObject("Knob");
        headset->Press("new local file");
    };
    headset->OpenMainMenu();
    new_file();
    answer("Cancel");
    headset->Press("Collaborate");
    headset->Press("Go");
    answer("Cancel");
    EXPECT_EQ(engine::ListFiles(models, ".quorvane").size(), 1);
    new_file();
    answer("Open");
    EXPECT_TRUE(std::filesystem::exists(models / "Untitled 2.quorvane"));
}

TEST_F(FirstScreen, LeavesTheSessionThatHasntBegunForAFile)
{
    auto headset = Start({"unity_cloud_model_dlg_page=2", "unity_collaboration_code=000000000"});
    ASSERT_TRUE(headset->Shows("000 000 000"));
    headset->Press("Go");
    ASSERT_TRUE(headset->Shows("No SketchUp running"));
    const auto joined = Came({{"text", {{"cmd", "multiedit"}}}});
    ASSERT_TRUE(joined);
    headset->Press("On this headset");
    headset->PressObject("Knob");
    headset->Press("new local file");
    ASSERT_TRUE(headset->Shows("choose tool"));
    peers::Bytes late; // from its desktop
    for (const peers::Frame& frame : peers::MakeBox().frames) {
        const peers::Bytes packed = peers::Pack(frame);
        late.insert(late.end(), packed.begin(), packed.end());
    }
    try {
        cloud.Do({{"do", "binary"}, {"to", (*joined)["to"]}, {"hex", peers::ToHex(late)}});
    } catch (const std::runtime_error&) { // the session has ended
    }
    headset->Frames(100);
    headset->OpenMainMenu();
    headset->Press("On this headset");
    EXPECT_TRUE(headset->Shows("<b>opened</b>"));
}

TEST_F(FirstScreen, JoinsASessionByItsCode)
{
    auto headset = Start({"unity_cloud_model_dlg_page=2", "unity_collaboration_code=000000000",
                          "unity_avatar=0.5000 0.2500 1.0000 3.0000:Guest"});
    ASSERT_TRUE(headset->Shows("000 000 000"));
    EXPECT_TRUE(headset->FindText("Guest"));
    headset->PressObject("Change Name");
    ASSERT_TRUE(headset->Shows("Set your name"));
    headset->Type("kim");
    EXPECT_TRUE(headset->Shows("kim"));
    headset->Press("Go");
    ASSERT_TRUE(headset->Shows(R"(No SketchUp running with code "000 000 000")"));
    for (const char digit : std::string("123456789"))
        headset->PressObject(std::string("K-") + digit);
    EXPECT_TRUE(headset->FindText("123 456 789"));
    headset->Press("Go");
    ASSERT_TRUE(headset->Hides("On this headset"));
    const Json joins{
        {"cmd", "multiedit"}, {"hash", "123456789"}, {"user_name", "kim"}, {"param", {3.0}}};
    EXPECT_TRUE(Came({{"text", joins}}));
    EXPECT_TRUE(headset->Shows("choose tool"));
}

TEST_F(FirstScreen, SaysThatTheServerOfSessionsDoesNotAnswer)
{
    auto headset = Start({"unity_cloud_model_dlg_page=2", "unity_collaboration_code=123456789",
                          "unity_multiedit_server=ws://127.0.0.1:1/"});
    ASSERT_TRUE(headset->Shows("123 456 789"));
    headset->Press("Go");
    EXPECT_TRUE(headset->Shows("Network error (cannot connect to server)"));
}

TEST_F(FirstScreen, LeavesALinkAloneThroughWhichADesktopWorks)
{
    auto headset = Start();
    ASSERT_TRUE(headset->Shows(CODE));
    FromDesktop({{"do", "model"}, {"name", "box"}}, relay);
    ASSERT_TRUE(headset->Hides("On this headset"));
    headset->Tip({0, 1.3, 0.45});
    ASSERT_TRUE(headset->Shows("choose tool"));
    headset->OpenMainMenu();
    EXPECT_TRUE(headset->FindText("connected to your desktop"));
    headset->PressObject("Close");
    headset->Take("T_Pencil");
    headset->Tip({0, 0, 0});
    headset->Drag({-0.5, 0, 0});
    EXPECT_TRUE(headset->FramesUntil([&] {
        try {
            FromDesktop({{"do", "wait"}, {"record", {{"cmd", "edit_add_edge"}}}, {"within", 0}},
                        relay);
            return true;
        } catch (const std::runtime_error&) {
            return false;
        }
    }));
    EXPECT_TRUE(Came({{"path", "/cloudsession/d1"}}));
    EXPECT_FALSE(Came({{"path", "/cloudsession/d1"}})); // no second one
}

TEST_F(FirstScreen, IsWithinReachWhenAModelBreaksOff)
{
    const auto frames = peers::MakeBox().frames;
    peers::Bytes half;
    for (const auto& frame : std::span(frames).first(frames.size() / 2)) {
        const peers::Bytes packed = peers::Pack(frame);
        half.insert(half.end(), packed.begin(), packed.end());
    }
    half.push_back('{');
    const engine::Path models = folder.path / "documents" / "Quorvane";
    std::filesystem::create_directories(models);
    engine::SaveFile(models / "half.quorvane", half);
    auto headset = Start({"unity_cloud_model_dlg_page=3"});
    headset->Press("half");
    headset->PressLine("open");
    ASSERT_TRUE(headset->Shows("Failed to open"));
    headset->PressLine("OK");
    ASSERT_TRUE(headset->Shows("choose tool"));
    headset->OpenMainMenu();

    headset->peer.Connect("127.0.0.1", headset->stage.Port());
    headset->peer.Send(frames.at(0));
    ASSERT_TRUE(headset->Hides("Collaborate"));
    headset->peer.Close();
    ASSERT_TRUE(headset->Shows("choose tool"));
    headset->OpenMainMenu();
    headset->Press("On this headset");
    headset->PressObject("Knob");
    headset->Press("save model to new local file");
    EXPECT_TRUE(headset->Shows("partially-loaded model cannot be saved"));
    EXPECT_EQ(engine::ReadFile(models / "half.quorvane"), half);
    EXPECT_EQ(engine::ListFiles(models, ".quorvane").size(), 1u);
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

TEST_F(FirstScreen, ReturnsWhenACloudGreetsAndSaysNoMore)
{
    const engine::Path nothing = folder.path / "nothing";
    engine::SaveFile(nothing, {});
    peers::Cloud silent({.model = nothing});
    auto headset = Start({"cloud_base_url=http://127.0.0.1:" + std::to_string(silent.Port())});
    SendModels(*headset, {{{"name", "House"}, {"hash", "ab-1"}}}, Json::array(), "");
    headset->Press("House");
    ASSERT_TRUE(headset->Hides("Collaborate"));
    headset->stage.Do(R"({"do":"frames","n":80,"dt":0.5})"); // it waits half a minute
    EXPECT_TRUE(headset->Shows("Connection error"));
}

// What the channel of the model before says at its end isn't about the one that comes now.
TEST_F(FirstScreen, StaysAwayWhileTheNextModelComes)
{
    const engine::Path nothing = folder.path / "nothing";
    engine::SaveFile(nothing, {});
    peers::Cloud slow({.model = nothing});
    auto headset = Start({"cloud_base_url=http://127.0.0.1:" + std::to_string(slow.Port())});
    const Json house{{"name", "House"}, {"hash", "ab-1"}}, barn{{"name", "Barn"}, {"hash", "ab-2"}};
    SendModels(*headset, {house, barn}, Json::array(), "");
    headset->Press("House");
    ASSERT_TRUE(headset->Hides("Collaborate"));
    slow.Do({{"do", "text"}, {"to", 1}, {"text", {{"cmd", "invalid_hash"}}}});
    ASSERT_TRUE(headset->Shows("This model doesn't exist on the server"));
    headset->PressLine("OK");
    headset->Press("Barn");
    headset->Frames(200);
    EXPECT_FALSE(headset->FindText("Collaborate"));
}

TEST_F(FirstScreen, GoesWithTheModelOfADesktopThatTookItsTime)
{
    auto headset = Start();
    ASSERT_TRUE(headset->Shows(CODE));
    headset->peer.Connect("127.0.0.1", headset->stage.Port());
    headset->peer.Send({{{"cmd", "setconfig"}, {"name", "snap_scale"}, {"v", {0.022}}}, {}});
    ASSERT_TRUE(headset->Hides("Collaborate"));
    ASSERT_TRUE(headset->Shows("Collaborate"));
    headset->Load(peers::MakeBox());
    headset->Frames(10);
    EXPECT_FALSE(headset->FindText("Collaborate"));
}

TEST_F(FirstScreen, AsksTheCloudOfTheSettingsAlone)
{
    peers::Cloud other;
    auto headset = Start({"unity_cloud_model_dlg_page=1"});
    SendModels(*headset, Json::array(), Json::array(), "");
    headset->peer.Connect("127.0.0.1", headset->stage.Port());
    headset->Load(peers::MakeBox());
    const std::string url = "http://127.0.0.1:" + std::to_string(other.Port());
    headset->peer.Send({{{"cmd", "setconfig"}, {"name", "cloud_server"}, {"names", {url}}}, {}});
    headset->peer.Flush();
    headset->Frames(100);
    const size_t before = Requests().size();
    headset->OpenMainMenu();
    EXPECT_TRUE(headset->FramesUntil([&] { return Requests().size() > before; }));
    EXPECT_TRUE(other.Do({{"do", "requests"}}).at("requests").empty());
}

TEST_F(FirstScreen, ForgetsAnAccountAtOnce)
{
    auto headset = Start({"unity_cloud_model_dlg_page=1"});
    SendModels(*headset, Json::array(), {{{"name", "Kitchen <b>"}, {"hash", "k"}}}, "Studio");
    ASSERT_TRUE(headset->Shows("Kitchen <b>"));
    EXPECT_TRUE(headset->FindText("Connected to account 'Studio'"));
    const size_t before = Requests().size();
    cloud.Do({{"do", "page"}, {"path", "/checkout/oculus/unassociate/"}, {"hold", true}});
    headset->PressObject("Knob");
    headset->Press("log out");
    ASSERT_TRUE(headset->FramesUntil([&] { return Requests().size() > before; }));
    EXPECT_FALSE(headset->FindText("Kitchen"));
    EXPECT_THAT(Requests().back(), StartsWith("/checkout/oculus/unassociate/"));
    headset->Frames(100);
    EXPECT_EQ(Requests().size(), before + 1);
    cloud.Do({{"do", "page"}, {"path", "/checkout/oculus/unassociate/"}});
    ASSERT_TRUE(headset->FramesUntil([&] { return Requests().size() == before + 2; }));
    EXPECT_THAT(Requests().back(), StartsWith("/checkout/oculus/register/"));
}

TEST_F(FirstScreen, ExportsAFileAndDeletesItForGood)
{
    const engine::Path documents = folder.path / "documents";
    auto headset = Start({"local_model=new", "unity_cloud_model_dlg_page=3"});
    headset->Frames(150);
    headset->OpenMainMenu();
    for (const char* sentence : {"have been written\non the headset", "have been written\nagain"}) {
        headset->PressLine("Untitled 1");
        headset->Press("export to COLLADA");
        ASSERT_TRUE(headset->Shows("Export successful"));
        EXPECT_TRUE(headset->FindText(sentence));
        headset->PressLine("OK");
        headset->Frames(60);
    }
    EXPECT_TRUE(std::filesystem::exists(documents / "VRExport" / "Untitled 1.dae"));

    headset->PressLine("Untitled 1");
    headset->Press("delete...");
    ASSERT_TRUE(headset->Shows("delete the current model?"));
    headset->PressLine("Delete");
    EXPECT_TRUE(headset->Hides("Untitled 1"));
    headset->PressObject("Close");
    headset->Take("T_Pencil");
    headset->Tip({0, 1, 0.6});
    headset->Drag({0.4, 1, 0.6});
    EXPECT_EQ(headset->stage.Quit(), 0);
    EXPECT_TRUE(engine::ListFiles(documents / "Quorvane").empty());
}

TEST_F(FirstScreen, LeavesNothingBehindWhenItCloses)
{
    auto headset = Start({"local_model=new", "unity_cloud_model_dlg_page=2"});
    headset->Frames(150);
    auto open_and_close = [&] {
        headset->OpenMainMenu();
        for (const char* page : {"Demo", "My account", "On this headset", "Collaborate"})
            headset->PressLine(page);
        headset->PressObject("Close");
    };
    open_and_close();
    const auto once = headset->Live();
    for (int i = 0; i < 5; ++i)
        open_and_close();
    EXPECT_EQ(headset->Live(), once);
}
