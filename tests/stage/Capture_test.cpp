// The camera takes photos, and the tutorial leads from lesson to lesson.

#include <fstream>

#include "engine/TestFolder.h"
#include "engine/gpu/Texture.h"
#include "engine/platform/Files.h"
#include "stage/HandTest.h"

using namespace engine;

namespace {

class Capture : public HandTest {
protected:
    explicit Capture(std::vector<std::string> more = {}) : HandTest(std::move(more))
    {
        Load(peers::MakeBox());
    }
    void TakeCamera()
    {
        Take("T_Photo");
        Tip({0.3, 0.5, -1.5});
        Frames(10);
    }
    int Stands()
    {
        int count = 0;
        InTree(R"({"do":"tree"})", [&](const JsonValue& object) {
            for (const auto& component : object.At("components").List())
                count += component.At("type").Text() == "TutorialStand";
        });
        return count;
    }
    void SendAndWait(Json record)
    {
        peer.Send({std::move(record), {}});
        peer.Flush();
        Frames(20);
    }

    TestFolder folder;
};

struct CaptureForTheGallery : Capture {
    CaptureForTheGallery()
        : Capture(
              {"--documents", (documents.path / "mine").string(), "--set", "unity_photo_send=0"})
    {
    }
    static inline TestFolder documents;
    Path Gallery() { return documents.path / "mine" / "Gallery"; }
};

} // namespace

TEST_F(Capture, APhotoShowsTheBoxWhereItIs)
{
    TakeCamera();
    Click();
    auto photo = peer.Wait({{"cmd", "save_photo"}}, 10);
    ASSERT_TRUE(photo);
    EXPECT_EQ(photo->record.at("rawlength"), photo->raw.size());
    const Image picture = DecodeImage(photo->raw).value();
    ASSERT_EQ(picture.width, 1920);
    ASSERT_EQ(picture.height, 1080);

    const size_t bytes = picture.pixels.size() / size_t(picture.width * picture.height);
    auto border = [&](int across,
                      int down) { // from the middle of the box's front to its black edge
        int column = 1068, row = 588;
        auto is_edge = [&] {
            const size_t at = size_t((picture.height - 1 - row) * picture.width + column);
            return picture.pixels.at(bytes * at) < 120; // on a light face, with smooth edges
        };
        while (!is_edge())
            column += across, row += down;
        return across ? column : row;
    };
    EXPECT_NEAR(border(-1, 0), 799, 5);
    EXPECT_NEAR(border(1, 0), 1336, 5);
    EXPECT_NEAR(border(0, -1), 320, 5);
    EXPECT_NEAR(border(0, 1), 857, 5);
}

TEST_F(CaptureForTheGallery, APhotoGoesToTheGalleryOrSaysThatItFailed)
{
    std::filesystem::create_directories(Gallery().parent_path());
    std::ofstream(Gallery()) << "no folder"; // in its way
    TakeCamera();
    Click();
    EXPECT_TRUE(FindText("photo failed"));
    EXPECT_FALSE(FindText("saved in the gallery"));

    std::filesystem::remove(Gallery());
    Click();
    EXPECT_TRUE(FindText("saved in the gallery"));
    size_t pictures = 0;
    for (const FileEntry& file : ListFiles(Gallery()))
        pictures += file.name.starts_with("Quorvane ") && file.name.ends_with(".jpg");
    EXPECT_EQ(pictures, 1u);
}

TEST_F(Capture, LessonsFollowEachOther)
{
    SendAndWait({{"cmd", "start_tutorial"}, {"id", 0}});
    Frames(72);
    EXPECT_FALSE(FindText("previous"));
    const auto next = FindText("next");
    ASSERT_TRUE(next);
    Tip(*next);
    Frames(10);
    Click();
    const auto asked = peer.Wait({{"cmd", "tutorial"}}, 10);
    ASSERT_TRUE(asked);
    EXPECT_EQ(asked->record, (Json{{"cmd", "tutorial"}, {"index", 1}}));

    stage.Do(R"({"do":"log"})");
    SendAndWait({{"cmd", "start_tutorial"}, {"id", 99}});
    EXPECT_EQ(Logged("There is no lesson number 99").size(), 1u);
    EXPECT_EQ(Stands(), 1);
    Load(peers::MakeBox());
    EXPECT_EQ(Stands(), 0);
}
