// What both eyes are shown, pixel by pixel.

#include "engine/platform/Files.h"
#include "headset/HeadsetTest.h"
#include "peers/PointCloud.h"

using namespace engine;

namespace {

constexpr int WIDTH = 400, HEIGHT = 440;

// The box is loaded and given 60 frames before the head moves to its place, so each test starts
// from the same view. The columns and rows in the tests hold for this head pose only.
class Eyes : public HeadsetTest {
protected:
    explicit Eyes(std::vector<std::string> arguments = {})
        : HeadsetTest(Json::object(), TOUCH, std::move(arguments))
    {
        Load(peers::MakeBox());
        Frames(60);
        Say({{"head", {{"at", {1, 1.5, 3}}, {"turn", {20, 0}}}}});
        Frames(1);
    }
};
struct RealRoom : Eyes {
    RealRoom() : Eyes({"--set", "unity_skybox=32"}) {}
};

const uint8_t* At(const Image& image, int x, int row_from_top)
{
    // Rows are stored from the bottom up, with four bytes to a pixel. In a picture of 400 by 440,
    // column 297 of row 262 from the top is stored row 177, so byte 4 * (177 * 400 + 297) =
    // 284388. The column has to lie within the width, or a neighbouring row is read.
    return &image.pixels.at(4 * (size_t(image.height - 1 - row_from_top) * image.width + x));
}

// Where an edge near that column crosses the row: the middle of what is darker than both sides.
double Crossing(const Image& image, int row, int near)
{
    auto light = [&](int x) { return At(image, x, row)[0] + At(image, x, row)[1]; };
    constexpr int REACH = 5;
    double sum = 0, moment = 0;
    for (int x = near - REACH; x <= near + REACH; x++) {
        const double dark =
            std::min(light(near - REACH), light(near + REACH)) - std::min(light(x), 510);
        // Differences of 10 or less count as noise. The rest is a weighted mean of pixel centres:
        // darkness 100 at column 100 and 200 at column 101 give (100 * 100.5 + 200 * 101.5) / 300,
        // about 101.17.
        if (dark > 10) {
            sum += dark;
            moment += dark * (x + 0.5);
        }
    }
    // With nothing dark in reach the answer is -1, which is far from any expected column and so
    // fails the test.
    return sum > 0 ? moment / sum : -1;
}

} // namespace

TEST_F(Eyes, SeeTheModelEachFromItsOwnPlace)
{
    const auto eyes = Look("box");
    // The left eye comes first. The same three edges lie 117 to 122 columns further left for the
    // right eye. Each search spans five columns to either side: 203.9 is sought from 198 to 208.
    constexpr double EXPECTED[2][3] = {{203.9, 263.6, 330.8}, {83.5, 146.9, 209.2}};
    for (int eye : {0, 1})
        for (double column : EXPECTED[eye])
            EXPECT_NEAR(Crossing(eyes[eye], 262, int(column)), column, 1) << eye;
}

TEST_F(Eyes, SeeTheColoursThatPicturesHave)
{
    const auto eyes = Look("colours");
    const std::string file = NameFor("picture.png");
    stage.Do(Json{{"do", "picture"}, {"file", file}, {"size", {WIDTH, HEIGHT}}}.dump());
    const Image picture = DecodeImage(ReadFile(file)).value();
    KeepPicture(picture, "picture");
    // The same place on the front of the box.
    const uint8_t *left = At(eyes[0], 297, 262), *right = At(eyes[1], 178, 262),
                  *alone = At(picture, 244, 284);
    for (int channel = 0; channel < 3; channel++) {
        EXPECT_NEAR(left[channel], alone[channel], 1);
        EXPECT_NEAR(right[channel], alone[channel], 1);
    }
}

TEST_F(RealRoom, StandsBehindTheModelAndNotWithinIt)
{
    Hand({{"tracked", true}, {"position", {0.85, 1.45, -2.5}}});
    const auto eyes = Look("room");
    const Json frame = Reported("frame").back();
    EXPECT_EQ(frame["blend"], 3);
    EXPECT_EQ(frame["alpha"], true);
    for (int eye : {0, 1}) {
        EXPECT_EQ(At(eyes[eye], eye == 0 ? 297 : 178, 262)[3], 255) << "the model";
        // Alpha is 0 where nothing is drawn, so that the real room shows there, and 255 on the
        // box.
        EXPECT_EQ(At(eyes[eye], 200, 20)[3], 0) << "above it";
    }
}

// One point, in a cube at 57 degrees to the left. The camera between the eyes ends at 43, but the
// left eye looks outwards, and sees as far as 56.
TEST_F(Eyes, SeeAPointCloudAsFarAsTheirRims)
{
    Say({{"head", {{"at", {0, 1.6, 0}}, {"turn", {0, 0}}}}});
    // The cube's middle is at x = -25.2 and y = 16.3, which is 57 degrees to the left. Its nearest
    // corner, at -21.2 and 20.3, is at 46 degrees: beyond the middle camera's 43, but within the
    // left eye's 56.
    const std::string cloud = R"({"octreeDir":"data",
        "boundingBox":{"lx":-29.2,"ly":12.3,"lz":-2.4,"ux":-21.2,"uy":20.3,"uz":5.6},
        "pointAttributes":["POSITION_CARTESIAN","COLOR_PACKED"],"scale":0.001,
        "hierarchyStepSize":5})";
    peer.ServeCloud(peers::Served({{"cloud.js", peers::Bytes(cloud.begin(), cloud.end())},
                                   {"data/r/r.hrc", {0, 1, 0, 0, 0}},
                                   {"data/r/r.bin", peers::PointFile({{4000, 4000, 4000, 0}})}}));
    peer.Send({{{"cmd", "point_cloud"}, {"name", "pc"}, {"v", {1000, 3, 1}}}, {}});
    EXPECT_TRUE(FramesUntil([&] {
        bool shows = false;
        InTree(R"({"do":"tree","root":"Model"})", [&](const JsonValue& object) {
            shows |= object.At("name").Text() == "cloud/r (1)";
        });
        return shows;
    }));
}
