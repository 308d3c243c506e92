#include "Patience.h"
#include "render/MaterialTable.h"
#include "render/VideoMaterials.h"

using namespace engine;

namespace {

class VideoMaterialsTest : public MaterialTable {
protected:
    VideoMaterialsTest()
    {
        SceneLoader::Register(videos);
        materials->SetNames({"M", "N"});
        srcmat = Add("M", Textured());
        Add("N", Textured());
        Frames();
    }
    ~VideoMaterialsTest() override { videos->RemoveTempFiles(); }

    // Ten pictures a second, each brighter than the one before.
    static std::string Film()
    {
        std::string film = "YUV4MPEG2 W64 H32 F10:1 Ip A1:1 C420jpeg\n";
        for (int n = 0; n < 10; n++)
            film += "FRAME\n" + std::string(64 * 32, char(16 + 20 * n)) +
                    std::string(32 * 16 * 2, char(128));
        return film;
    }
    void Send(std::string file, const std::string& content = Film(), std::string name = "M")
    {
        QCommand record = WithBytes(
            std::move(name), {reinterpret_cast<const uint8_t*>(content.data()), content.size()});
        record.names = {std::move(file)};
        videos->ImportMaterialVideo(record);
    }
    static std::vector<std::string> Files()
    {
        std::vector<std::string> names;
        if (std::filesystem::exists(CacheFolder()))
            for (const auto& file : ListFiles(CacheFolder()))
                names.push_back(file.name);
        return names;
    }
    using Names = std::vector<std::string>;

    Ref<VideoMaterials> videos = Resource<VideoMaterials>("VideoMaterials");
    std::shared_ptr<SourceMaterial> srcmat;
};

} // namespace

TEST_F(VideoMaterialsTest, PlaysOnItsMaterialUntilAnotherComes)
{
    Send("C:\\films\\clip.mp4");
    Frames();
    ASSERT_EQ(Shown(*srcmat)->Width(), 64);
    const int before = FirstPixel(Shown(*srcmat))[0];
    Frame::Step(0.5);
    Frames();
    EXPECT_NE(FirstPixel(Shown(*srcmat))[0], before);
    EXPECT_EQ(Files(), Names{"video0.mp4"});
    Send("other.webm", Film(), "N");
    Send("clip.webm");
    EXPECT_TRUE(Shown(*srcmat)); // the last picture of the first
    EXPECT_EQ(Files(), (Names{"video0.webm", "video1.webm"}));
    Frames();
    EXPECT_EQ(LiveCount<VideoPlayer>(), 3); // one is the template's
    videos->RemoveTempFiles();
    EXPECT_EQ(Files(), Names{});
}

TEST_F(VideoMaterialsTest, TheMaterialGetsItsColourBackBeforeThePlayerGoes)
{
    ShowSquare();
    Send("clip.mp4");
    Frames();
    const auto picture = Shown(*srcmat);
    std::promise<void> go;
    thread->RWaitForSync([held = go.get_future().share()] { held.wait(); });
    srcmat->must_free_video();
    EXPECT_NE(Shown(*srcmat), picture);
    EXPECT_EQ(Shown(*srcmat)->Width(), 1);
    RunPosted();
    RunPosted();
    EXPECT_TRUE(picture);
    go.set_value();
    Frames();
    EXPECT_FALSE(picture);
    EXPECT_TRUE(Shown(*srcmat));
}

TEST_F(VideoMaterialsTest, GoesOnWhenTheSurfaceBecomesRough)
{
    materials->ImportTexture(WithBytes("M", Png(4, 4, {255, 0, 0, 100})));
    Send("clip.mp4");
    Frames();
    const auto picture = Shown(*srcmat);
    materials->ImportPBRMaterial(Record("M"));
    Frames();
    EXPECT_EQ(Shown(*srcmat), picture);
    materials->ImportTexture(WithBytes("M", Png(4, 4, {255, 0, 0, 255})));
    Frames();
    EXPECT_TRUE(picture) << "it belongs to the player";
}

TEST_F(VideoMaterialsTest, GoesOnWhenItsPlainMaterialChangesAndEndsWithATexture)
{
    Add("M", Plain(255));
    Send("clip.mp4");
    Frames();
    const auto picture = Shown(*srcmat);
    ASSERT_TRUE(picture);
    Add("M", Plain(65280, 0.5f));
    materials->ImportPBRMaterial(Record("M"));
    Frames();
    EXPECT_EQ(Shown(*srcmat), picture);
    Add("M", Textured());
    Frames();
    EXPECT_EQ(Shown(*srcmat), picture);
    Add("M", Plain(255));
    Frames();
    EXPECT_FALSE(Shown(*srcmat));
    EXPECT_EQ(Files(), Names{});
}

TEST_F(VideoMaterialsTest, WhatIsNoVideoChangesNothingAndLeavesNoFile)
{
    const auto before = Shown(*srcmat);
    Send("clip.mp4", "not a film");
    const auto end =
        std::chrono::steady_clock::now() + PATIENCE; // the player opens it on its thread
    while (!Logged("can't be played") && std::chrono::steady_clock::now() < end)
        Frames();
    EXPECT_TRUE(Logged("can't be played"));
    Send("clip.mp4", "");
    QCommand nameless = WithBytes("M", Png(1, 1, {}));
    videos->ImportMaterialVideo(nameless);
    Send("clip.mp4", Film(), "unknown");
    EXPECT_EQ(Shown(*srcmat), before);
    EXPECT_EQ(Files(), Names{});
    for (auto [name, file] : {std::pair{"a/b.m4v/../../x", "video0"},
                              {"a.m p4", "video0"},
                              {"a.b.MP4", "video0.MP4"},
                              {"", "video0"}}) {
        Send(name);
        EXPECT_EQ(Files(), Names{file}) << name;
    }
}

TEST_F(VideoMaterialsTest, GoesWithItsMaterial)
{
    Send("clip.mp4");
    Frames();
    materials->SetNames({"N"});
    Frames();
    EXPECT_EQ(Files(), Names{});
    EXPECT_EQ(LiveCount<VideoPlayer>(), 1);
}
