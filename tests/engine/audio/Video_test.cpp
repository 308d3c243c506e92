/*
 * Writes small films and checks which picture the player shows at a given time. In the first test
 * the brightness of each picture encodes its number, so that reading one pixel of the texture
 * tells where the player is. The second swaps the file under one player and counts its prepared
 * and failed events. Frames are stepped by hand, which makes the film's time exact.
 */
#include "engine/audio/Video.h"

#include <fstream>

#include <gtest/gtest.h>
#include <unistd.h>

#include "engine/TestFolder.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/scene/SceneObject.h"

using namespace engine;

namespace {

// Ten pictures a second without compression: number n is grey 20 n above, and black below.
void WriteFilm(const Path& file, int pictures)
{
    std::ofstream out(file, std::ios::binary);
    out << "YUV4MPEG2 W64 H32 F10:1 Ip A1:1 C420jpeg\n";
    // Luma runs from 16 to 235, so grey is scaled by 219 / 255: picture 5 gets 16 + 85 = 101,
    // which reads back as about 99 and rounds to 5. The chroma of 128 is neutral.
    for (int n = 0; n < pictures; ++n)
        out << "FRAME\n"
            << std::string(64 * 16, static_cast<char>(16 + 20 * n * 219 / 255))
            << std::string(64 * 16, 16) << std::string(32 * 16 * 2, static_cast<char>(128));
}

int Shown(Ref<VideoPlayer> player) // which picture
{
    // The first pixel belongs to the bottom row and the last to the top, so this also notices a
    // picture that is upside down.
    auto image = ReadTexture(player->Picture(), Format::RGBA32);
    EXPECT_LT(image.pixels[0], 3); // below
    return static_cast<int>(std::lround(image.pixels[image.pixels.size() - 4] / 20.0));
}

} // namespace

TEST(Video, ShowsThePictureOfTheTime)
{
    TestFolder folder;
    WriteFilm(folder.path / "film.y4m", 10);
    auto player = SceneObject::Create("Screen")->Add<VideoPlayer>();
    player->file = (folder.path / "film.y4m").string();
    std::atomic<int> prepared = 0;
    player->on_prepared.Add([&] { ++prepared; });
    EXPECT_FALSE(player->Picture());
    inner::SettleFrames(10);
    player->Play();
    Frame::Step(0);
    EXPECT_EQ(prepared, 1);
    EXPECT_EQ(Shown(player), 0);
    // 0.55 s lies in the middle of picture 5, away from the edges at 0.5 and 0.6 where rounding
    // could decide.
    for (int i = 0; i < 55; ++i)
        Frame::Step(0.01);
    EXPECT_EQ(Shown(player), 5);
    Frame::Step(0.7); // at 1.25 s, the second time around
    EXPECT_EQ(Shown(player), 2);
    player->Stop();
    Frame::Step(1);
    EXPECT_EQ(Shown(player), 2);

    player->loop = false;
    player->Play();
    Frame::Step(5);
    // Without the loop, a time far past the end holds the last picture.
    EXPECT_EQ(Shown(player), 9);
    // Each successful Play prepares once more; the missing file below must leave the count as it
    // is.
    EXPECT_EQ(prepared, 2);
    player->file = "missing";
    player->Play(); // the log tells
    Frame::Step(0);
    EXPECT_EQ(prepared, 2);
    inner::SettleFrames(0);
    DestroyNow(player->object);
    Frame::Step(0);
}

// A film of 46 bytes: one pixel, in a picture as large as it says.
TEST(Video, RefusesPicturesBeyond8K)
{
    TestFolder folder;
    auto player = SceneObject::Create("Screen")->Add<VideoPlayer>();
    player->file = (folder.path / "film.gif").string();
    player->loop = false;
    std::atomic<int> prepared = 0, failed = 0;
    player->on_prepared.Add([&] { ++prepared; });
    player->on_failed.Add([&] { ++failed; });
    inner::SettleFrames(10);
    // 6000 is less than 8K's width of 7680 but more than its height of 4320, and 36 million pixels
    // exceed its 33.2 million. The small film goes first, so prepared must stay at 1 afterwards.
    for (int side : {60, 6000}) {
        // The sizes are stored low byte first: 6000 is 112 + 23 * 256.
        const auto low = static_cast<char>(side & 255), high = static_cast<char>(side >> 8);
        std::string film = "GIF89a";
        film += {low, high, low, high, '\x80', 0, 0};
        film += {0, 0, 0, '\xff', '\xff', '\xff'}; // two colours
        film += {',', 0, 0, 0, 0, 1, 0, 1, 0, 0};  // a pixel in the corner
        film += {2, 2, '\x44', 1, 0, ';'};
        std::ofstream(folder.path / "film.gif", std::ios::binary) << film;
        player->Play();
        Frame::Step(0);
        EXPECT_EQ(prepared, 1) << side;
        EXPECT_EQ(failed, side > 60) << side;
    }
    inner::SettleFrames(0);
    DestroyNow(player->object);
    Frame::Step(0);
}
