// A model on its way from the desktop to the picture.
#include <chrono>
#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

#include "engine/gpu/Texture.h"
#include "stage/StageTest.h"

using namespace engine;

namespace {

struct Picture {
    Image image;
    explicit Picture(const std::string& file)
    {
        std::ifstream in(file, std::ios::binary);
        std::vector<uint8_t> bytes{std::istreambuf_iterator<char>(in), {}};
        image = DecodeImage(bytes).value();
    }
    std::array<int, 3> At(int x, int y) const
    {
        const int channels = image.format == Format::RGB24 ? 3 : 4;
        const uint8_t* p = &image.pixels.at((size_t(y) * image.width + x) * channels);
        return {p[0], p[1], p[2]};
    }
};

// 2 m above and below the middle of the streamed square.
TEST(StreamedModel, TheSquareStandsBeforeTheUser)
{
    for (const char* edges : {"unity_edge_style3=2", "unity_edge_style3=3"}) {
        StageProcess stage({"--set", "unity_skybox=32", "--set", edges});
        stage.Do(R"({"do":"frames","n":200})");
        peers::Peer peer;
        peer.Connect("127.0.0.1", stage.Port());
        peer.SendModel(peers::MakeSquare());

        const std::string file =
            (std::filesystem::temp_directory_path() / ("square-" + std::to_string(getpid())))
                .string();
        auto look = [&](double height, const char* rotation) {
            const auto tree = stage.Do(R"({"do":"tree","root":"Model"})");
            const auto& at = FindNode(tree, "Model").At("position").List();
            auto number = [&](int i, double more) {
                return std::to_string(at.at(i).Number() + more);
            };
            stage.Do(R"({"do":"picture","size":[512,512],"file":")" + file +
                     R"(","from":{"position":[)" + number(0, 0.5) + "," + number(1, height) + "," +
                     number(2, 0.5) + R"(],"rotation":)" + rotation + "}}");
            return Picture(file);
        };
        auto is_there = [&] {
            const Picture picture = look(2, "[90,0,0]");
            const auto middle = picture.At(256, 200);
            return middle[0] > 180 && std::abs(middle[0] - middle[2]) <= 4;
        };
        const auto end = std::chrono::steady_clock::now() + PATIENCE;
        while (!is_there() && std::chrono::steady_clock::now() < end)
            stage.Do(R"({"do":"frames","n":20})");
        stage.Do(R"({"do":"frames","n":200})");

        const Picture above = look(2, "[90,0,0]");
        const auto light = above.At(256, 200);
        for (int i = 150; i <= 362; i += 4)
            for (int y : {i, 511 - i})
                for (int channel = 0; channel < 3; channel++)
                    EXPECT_NEAR(above.At(i, y)[channel], light[channel], 6) << i << " " << y;
        for (int from : {144, 365}) { // the dark outline
            int darkest = 255;
            for (int x = from; x < from + 3; x++)
                darkest = std::min(darkest, above.At(x, 256)[0]);
            EXPECT_LT(darkest, light[0] * 0.75) << edges;
        }
        std::filesystem::remove(file);
    }
}

TEST_F(StageTest, ModelsLeaveNothingBehind)
{
    Frames(200);
    peer.Connect("127.0.0.1", stage.Port());
    const auto town = peers::MakeTown();
    std::vector<int> after_two;
    for (int i = 1; i <= 8; ++i) {
        Load(town);
        Frames(30);
        if (i == 2)
            after_two = Live();
    }
    constexpr size_t TEXTURES = 3;
    std::vector<int> after_eight = Live();
    EXPECT_LE(after_eight[TEXTURES], after_two[TEXTURES] + 1) << "one for letters that came late";
    after_eight[TEXTURES] = after_two[TEXTURES];
    EXPECT_EQ(after_eight, after_two);
}

} // namespace
