// A model comes from the desktop, a hand draws a line on it and pulls a face, and the desktop's
// answers are in the picture.

#include "engine/KeepPicture.h"
#include "engine/TestFolder.h"
#include "engine/platform/Files.h"
#include "stage/HandTest.h"

using namespace engine;

namespace {

class WholeRoad : public HandTest {
protected:
    WholeRoad() { Load(peers::MakeBox()); }

    // What stands in the middle, seen from before the model.
    std::vector<uint8_t> MiddlePixel(const Path& file)
    {
        stage.Do(R"({"do":"hand","hand":"right","tracked":false})");
        Frames(2);
        stage.Do(Json{{"do", "picture"},
                      {"file", file.string()},
                      {"size", {641, 481}},
                      {"from", {{"position", {0.5, 1.15, -2}}}}}
                     .dump());
        const Image picture = DecodeImage(engine::ReadFile(file)).value();
        KeepPicture(picture, file.stem());
        const size_t at = 4 * (240 * 641 + 320);
        return {picture.pixels.begin() + at, picture.pixels.begin() + at + 3};
    }

    TestFolder folder;
};

} // namespace

TEST_F(WholeRoad, FromTheDesktopToTheHandAndBackIntoThePicture)
{
    const auto before = MiddlePixel(folder.path / "before.png");
    Take("T_Pencil");
    Tip({0.005, 0.003, -0.004});
    EXPECT_EQ(Hint(), "line from vertex");
    Tip({0.5, -0.008, -0.006});
    EXPECT_EQ(Hint(), "line from midpoint");
    Tip({0.3, -0.008, -0.006});
    EXPECT_EQ(Hint(), "line from edge");

    Tip({0.005, 0.003, -0.004});
    Drag({-0.503, 0.002, 0.001});
    const std::vector<Json> line = Edit();
    ASSERT_GE(line.size(), 2u);
    EXPECT_EQ(line.back(), (Json{{"cmd", "apply"}, {"op_name", "Line"}, {"selected", 0}}));
    const Json& edge = line[line.size() - 2];
    EXPECT_EQ(edge["cmd"], "edit_add_edge");
    EXPECT_EQ(edge["signal"], 1);
    EXPECT_NEAR(edge["v2"][0].get<double>(), -19.68503937007874, 1e-9);
    EXPECT_TRUE(IsBlinking());
    peer.Send({{{"cmd", "found_faces"}}, {}});
    const std::vector<peers::Line> more{{{{0, 0, 0}, {-0.5, 0, 0}}}};
    Answer(peers::MakeBox(1, more));
    EXPECT_EQ(Hint(), "line from vertex") << "the new edge is in the index";

    Take("T_PushPull");
    Tip({0.5, 1.005, 0.5});
    EXPECT_EQ(Hint(), "push/pull");
    Drag({0.5, 1.313, 0.5});
    const std::vector<Json> pull = Edit();
    ASSERT_GE(pull.size(), 2u);
    EXPECT_EQ(pull.back()["op_name"], "Push/Pull");
    const Json& push = pull[pull.size() - 2];
    EXPECT_EQ(push["id"], 22);
    EXPECT_EQ(push["copy"], 0);
    EXPECT_NEAR(push["distance"].get<double>(), 12.204724409448819, 1e-9);

    Answer(peers::MakeBox(1.31, more));
    EXPECT_NE(MiddlePixel(folder.path / "after.png"), before);
    Take("T_Pencil");
    Tip({1.004, 1.312, -0.003});
    EXPECT_EQ(Hint(), "line from vertex");
}
