// A point cloud on its way from the desktop into the picture, and out of it again by hand.

#include "engine/TestFolder.h"
#include "engine/gpu/Texture.h"
#include "engine/platform/Files.h"
#include "peers/PointCloud.h"
#include "stage/HandTest.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;

namespace {

constexpr const char* SMALL_CLOUD = R"({"octreeDir":"data",
    "boundingBox":{"lx":0,"ly":0,"lz":0,"ux":8,"uy":8,"uz":8},
    "tightBoundingBox":{"lx":2,"ly":1,"lz":0,"ux":6,"uy":5,"uz":4},
    "pointAttributes":["POSITION_CARTESIAN","COLOR_PACKED"],"scale":0.001,"hierarchyStepSize":5})";

class PointCloud : public HandTest {
protected:
    // The model's root is the room's then, so both have the same coordinates.
    PointCloud()
    {
        Head({0, 1.6, 0});
        Load(peers::MakeBox());
        peer.Received();
    }
    void Head(const Place& at, double yaw = 0)
    {
        stage.Do(
            Json{{"do", "head"}, {"tracked", true}, {"position", at}, {"rotation", {0, yaw, 0}}}
                .dump());
        Frames(2);
    }

    // Two points in the root, red and blue, and one in each of two children.
    static peers::StoredCloud SmallCloud()
    {
        const std::string text = SMALL_CLOUD;
        const peers::Bytes one = peers::PointFile({{500, 500, 500, 0x00ff00}});
        return {{"cloud.js", peers::Bytes(text.begin(), text.end())},
                {"data/r/r.hrc", {5, 2, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0}},
                {"data/r/r.bin",
                 peers::PointFile({{1000, 2000, 3000, 0xff0000}, {7000, 7000, 7000, 0x0000ff}})},
                {"data/r/r0.bin", one},
                {"data/r/r2.bin", one}};
    }
    void Start(const char* name, int budget = 1'000'000)
    {
        peer.Send({{{"cmd", "point_cloud"}, {"name", name}, {"v", {budget, 3}}}, {}});
    }
    void ShowSmallCloud()
    {
        peer.ServeCloud(peers::Served(SmallCloud()));
        Start("pc");
        ASSERT_TRUE(FramesUntil([&] { return Nodes().size() == 3; }));
    }

    std::vector<std::pair<std::string, Place>> Nodes() // that show
    {
        std::vector<std::pair<std::string, Place>> nodes;
        InTree(R"({"do":"tree","root":"Model"})", [&](const engine::JsonValue& object) {
            if (object.At("name").Text().starts_with("cloud/r"))
                nodes.emplace_back(object.At("name").Text(), PlaceOf(object));
        });
        return nodes;
    }
    int PointsShown()
    {
        int points = 0;
        for (const auto& [name, place] : Nodes())
            points += std::stoi(name.substr(name.find('(') + 1));
        return points;
    }
    std::vector<std::string> FilesAskedFor() // since the last time
    {
        std::vector<std::string> files;
        for (const auto& frame : peer.Received())
            if (frame.record.at("cmd") == "point_cloud_read")
                files.push_back(frame.record.at("relname"));
        return files;
    }

    std::string ColorFrom(const Place& from) // in the middle of what one sees there
    {
        const int SIDE = 41;
        const auto file = folder.path / "dot.png";
        const Json view{{"position", from}};
        stage.Do(
            Json{{"do", "picture"}, {"file", file.string()}, {"size", {SIDE, SIDE}}, {"from", view}}
                .dump());
        const engine::Image picture = engine::DecodeImage(engine::ReadFile(file)).value();
        const uint8_t* pixel = &picture.pixels.at(4 * (SIDE / 2 * SIDE + SIDE / 2));
        return pixel[0] > 250 && pixel[2] < 5   ? "red"
               : pixel[2] > 250 && pixel[0] < 5 ? "blue"
                                                : "none";
    }
    std::pair<std::string, std::string> BothDots()
    {
        return {ColorFrom({-3, 1, -3}), ColorFrom({3, 5, 2})};
    }
    void ClickMenu(const char* line)
    {
        Menu();
        const auto place = FindText(line);
        ASSERT_TRUE(place) << line;
        Tip(*place);
        Click();
        Tip({-4, 3, -2});
        Frames(30);
    }

    TestFolder folder;
};

} // namespace

TEST_F(PointCloud, StreamsFromTheDesktop)
{
    ShowSmallCloud();
    EXPECT_THAT(FilesAskedFor(), ElementsAre("cloud.js", "data/r/r.hrc", "data/r/r.bin",
                                             "data/r/r2.bin", "data/r/r0.bin"));
    EXPECT_THAT(Nodes(), UnorderedElementsAre(Pair("cloud/r (2)", ElementsAre(-4, -2, -3)),
                                              Pair("cloud/r0 (1)", ElementsAre(-4, -2, -3)),
                                              Pair("cloud/r2 (1)", ElementsAre(-4, -2, 1))));
    EXPECT_THAT(BothDots(), Pair("red", "blue"));

    Start("");
    EXPECT_TRUE(FramesUntil([&] { return Nodes().empty(); })) << "without a name it clears";
}

TEST_F(PointCloud, StaysWhenARecordMakesNoSense)
{
    ShowSmallCloud();
    for (const Json& v : {Json{1000}, Json::array()})
        peer.Send({{{"cmd", "point_cloud"}, {"name", "other"}, {"v", v}}, {}});
    peer.Send({{{"cmd", "point_cloud_data"}, {"names", {"pc"}}}, {}});
    peer.Flush();
    EXPECT_TRUE(FramesUntil([&, refused = 0]() mutable {
        refused += int(Logged("BadRecord").size());
        return refused == 3;
    }));
    Frames(5);
    EXPECT_EQ(Nodes().size(), 3u);

    peer.ServeCloud(peers::Served({{"cloud.js", {'{', '}'}}}));
    Start("broken");
    EXPECT_TRUE(FramesUntil([&] { return FindText("cloud.js lacks").has_value(); }));
    EXPECT_THAT(Nodes(), IsEmpty());
    ShowSmallCloud();
}

TEST_F(PointCloud, IsClearedAwayByHand)
{
    ShowSmallCloud();
    Take("T_PointCloud");
    Tip({-4, 0, -2});
    EXPECT_EQ(Hint(), "hide points from cloud");
    Drag({-2, 2, 0});
    Frames(5);
    EXPECT_THAT(BothDots(), Pair("none", "blue"));
    ClickMenu("invert points");
    EXPECT_THAT(BothDots(), Pair("red", "none"));
    ClickMenu("show all points");
    EXPECT_THAT(BothDots(), Pair("red", "blue"));
    for (int i = 0; i < 2; ++i) {
        Click();
        Frames(60);
    }
    EXPECT_THAT(BothDots(), Pair("red", "blue")) << "nothing lies between two equal corners";

    Start("");
    ASSERT_TRUE(FramesUntil([&] { return Nodes().empty(); }));
    EXPECT_EQ(Hint(), "no point cloud loaded");
}

TEST_F(PointCloud, LoadsOnlyWhatIsLargeEnough)
{
    Head({0, 1.6, -400});
    peer.ServeCloud(peers::Served(SmallCloud()));
    Start("pc");
    ASSERT_TRUE(FramesUntil([&] { return Nodes().size() == 1; }));
    Frames(10);
    EXPECT_THAT(FilesAskedFor(), ElementsAre("cloud.js", "data/r/r.hrc", "data/r/r.bin"));
    Head({0, 1.6, -250});
    EXPECT_TRUE(FramesUntil([&] { return Nodes().size() == 3; }));
}

TEST_F(PointCloud, NeverShowsMoreThanItsBudget)
{
    constexpr int POINTS = 300'000, BUDGET = 40'000, FRAMES = 150;
    peer.ServeCloud(peers::Served(peers::MakeCloud(POINTS)));
    Start("town", BUDGET);
    ASSERT_TRUE(FramesUntil([&] { return PointsShown() > BUDGET / 2; }));
    for (int i = 0; i < FRAMES; ++i) {
        Head({-30 + 60.0 * i / FRAMES, 2, 0}, 3.0 * i);
        ASSERT_LE(PointsShown(), BUDGET) << "frame " << i;
    }
    EXPECT_GT(PointsShown(), 0);
}

TEST_F(PointCloud, NobodyWaitsForFilesThatNeverCome)
{
    peer.ServeCloud(peers::Served(SmallCloud()), "r2");
    Start("held");
    ASSERT_TRUE(FramesUntil([&] { return Nodes().size() == 2; })) << "the others show";
    Load(peers::MakeBox());
    EXPECT_THAT(Nodes(), IsEmpty());
    ShowSmallCloud();

    peer.ServeCloud(peers::Served(SmallCloud()), "r.hrc");
    Start("held again");
    ASSERT_TRUE(FramesUntil([&] { return Nodes().empty(); }));
    EXPECT_EQ(stage.Quit(), 0);
}

TEST_F(PointCloud, OneThatIsLateIsAnnouncedAndStillShows)
{
    const char* const LATE = "The desktop hasn't sent it yet";
    peer.ServeCloud(peers::Served(SmallCloud()), "cloud.js");
    Start("slow");
    ASSERT_TRUE(FramesUntil([&] { return peer.Wait({{"relname", "cloud.js"}}, 0).has_value(); }));
    Frames(28, 1);
    EXPECT_FALSE(FindText(LATE));
    Frames(5, 1);
    EXPECT_TRUE(FindText(LATE));

    peer.ServeCloud(peers::Served(SmallCloud()));
    peer.Send({{{"cmd", "point_cloud_data"}, {"names", {"slow", "cloud.js"}}},
               SmallCloud().at("cloud.js")});
    EXPECT_TRUE(FramesUntil([&] { return Nodes().size() == 3; }));
}
