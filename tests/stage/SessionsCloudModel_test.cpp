// Models that are viewed from the cloud: loaded, and kept for the next visit.

#include "stage/SessionsTest.h"

namespace {

using peers::Json;

class SessionsCloudModel : public testing::Test {
protected:
    // Asks for it as a desktop would; what the program then asks of the cloud.
    Json Visit(Person& person, const std::string& token, const std::string& host = "127.0.0.1")
    {
        const std::string server = "http://" + host + ":" + std::to_string(cloud.Port());
        person.peer.Send({{{"cmd", "load_remote_model"}, {"name", server + "/m/" + token}}, {}});
        const auto visit = person.Comes({{"text", {{"cmd", "visit_model"}}}});
        EXPECT_TRUE(visit);
        if (visit)
            person.id = (*visit)["to"];
        return visit ? (*visit)["text"] : Json();
    }
    std::vector<std::string> InFolder() const { return {"--data", data.string()}; }
    size_t Files() const
    {
        size_t files = 0;
        for (const auto& file : std::filesystem::directory_iterator(data))
            files += file.path().string().find(".modelcache") != std::string::npos;
        return files;
    }
    // Whether a cube stands before the eyes, where there was nothing.
    static bool IsDrawn(Person& person, const engine::Image& before)
    {
        return person.FramesUntil([&] {
            constexpr size_t A_CUBE = 20000; // pixels
            return Person::DifferingPixels(before, person.Look("cloud-model", FROM)) > A_CUBE;
        });
    }
    static constexpr Person::Place FROM{0.5, 0.5, -2};

    TestFolder folder;
    const engine::Path data = folder.path / "headset";
    peers::Cloud cloud;
};

} // namespace

TEST_F(SessionsCloudModel, AreThereAtOnceTheSecondTime)
{
    int64_t size = 0;
    {
        Person anna(cloud, InFolder());
        const auto before = anna.Look("no-model", FROM);
        EXPECT_EQ(Visit(anna, "ab-1"),
                  (Json{{"cmd", "visit_model"}, {"key", "ab-1"}, {"cached", 0}}));
        constexpr int MUTED = 11; // others may view it, too
        EXPECT_TRUE(anna.Came({{"text", {{"cmd", "hello"}, {"flags", MUTED}}}}));
        EXPECT_TRUE(IsDrawn(anna, before));
        anna.stage.Quit();
        size = int64_t(std::filesystem::file_size(data / "ab-1.modelcache"));
        EXPECT_TRUE(std::filesystem::exists(data / "ab-1.modelcache.complete"));
    }
    Person anna(cloud, InFolder());
    const auto before = anna.Look("no-model", FROM);
    EXPECT_EQ(Visit(anna, "ab-1")["cached"], size); // so the cloud sends nothing
    EXPECT_TRUE(IsDrawn(anna, before));
}

TEST_F(SessionsCloudModel, AreKeptUnderHarmlessNamesOnly)
{
    Person anna(cloud, InFolder());
    const auto before = anna.Look("no-model", FROM);
    Visit(anna, "../x");
    EXPECT_TRUE(IsDrawn(anna, before));
    EXPECT_EQ(Files(), 0u);
    EXPECT_FALSE(std::filesystem::exists(folder.path / "x.modelcache"));
}

// Desktops say where the cloud is. What another server calls a model mustn't pass for ours later.
TEST_F(SessionsCloudModel, AreKeptFromTheServerOfTheSettingsOnly)
{
    Person anna(cloud, InFolder());
    const auto before = anna.Look("no-model", FROM);
    const std::string elsewhere = "http://localhost:" + std::to_string(cloud.Port());
    anna.Load(peers::MakeSquare()); // or its configuration has no model to go to
    anna.peer.Send({{{"cmd", "setconfig"}, {"name", "cloud_server"}, {"names", {elsewhere}}}, {}});
    Visit(anna, "ab-1", "localhost");
    EXPECT_TRUE(IsDrawn(anna, before));
    EXPECT_EQ(Files(), 0u);
}

// Its thread then waits for the main thread, which mustn't wait for it.
TEST_F(SessionsCloudModel, CanBeLeftWhileTheySendTooMuch)
{
    Person anna(cloud, InFolder());
    Visit(anna, "ab-1");
    constexpr int MORE_THAN_FITS = 11000;
    for (int i = 0; i < MORE_THAN_FITS; ++i)
        anna.Tell({{"cmd", "disconnected"}, {"id", 1000}, {"count", 1}});
    anna.Frames(5);
    peers::Peer desktop;
    desktop.Connect("127.0.0.1", anna.stage.Port());
    desktop.SendModel(peers::MakeSquare());
    EXPECT_TRUE(anna.FramesUntil([&] {
        return desktop.Wait({{"cmd", "stat"}, {"ev", "model group bytes"}}, 0).has_value();
    }));
    EXPECT_EQ(anna.stage.Quit(), 0);
}

TEST_F(SessionsCloudModel, ShowTheStrokesOfAllWhoViewThem)
{
    Person anna(cloud), ben(cloud);
    for (Person* person : {&anna, &ben}) {
        const auto before = person->Look("no-model", FROM);
        Visit(*person, "ab-1");
        ASSERT_TRUE(IsDrawn(*person, before));
    }
    const Person::Place close{0.05, 1, 1.6};
    const auto before = ben.Look("no-stroke", close);
    anna.Take("T_Note");
    anna.Tip({0, 1, 2});
    anna.Trigger(true);
    anna.Tip({0.1, 1, 2});
    const auto note = anna.Comes({{"text", {{"cmd", "note"}}}});
    ASSERT_TRUE(note);
    EXPECT_EQ((*note)["text"]["col"], 255);
    const std::vector<double> expected{0, 2, 1, 0.1, 2, 1, 1}, f = (*note)["text"]["f"];
    EXPECT_THAT(f, testing::Pointwise(testing::DoubleNear(1e-6), expected));
    const auto shows = [&] {
        return Person::DifferingPixels(before, ben.Look("stroke", close)) > 300;
    };
    EXPECT_TRUE(ben.FramesUntil(shows));

    anna.Tip({0.2, 1, 2});
    ASSERT_TRUE(anna.Comes({{"text", {{"cmd", "note"}}}}));
    anna.Hand({{"tracked", false}});       // gives the stroke up
    for (const double from : {0.1, 0.0}) { // the last piece first
        const auto gone = anna.Comes({{"text", {{"cmd", "note_del"}}}});
        ASSERT_TRUE(gone);
        EXPECT_NEAR((*gone)["text"]["f"][0].get<double>(), from, 1e-6);
    }
    EXPECT_TRUE(ben.FramesUntil([&] { return !shows(); }));
}
