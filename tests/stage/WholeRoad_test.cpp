// A model comes from the desktop, a hand draws a line on it and pulls a face, and the desktop's
// answers are in the picture.

#include "engine/TestFolder.h"
#include "engine/gpu/Texture.h"
#include "engine/platform/Files.h"
#include "stage/StageTest.h"

using namespace engine;

namespace {

class WholeRoad : public StageTest {
protected:
    WholeRoad()
        : StageTest({"--set", "unity_continuous_movement=0", "--set", "unity_toolbox_fixed=1"})
    {
        Frames(200);
        peer.Connect("127.0.0.1", stage.Port());
        Load(peers::MakeBox());
    }

    // Opens the toolbox round the hand, goes to the icon with that tool, and lets go there.
    void Take(const char* tool)
    {
        const std::array<double, 3> from{0.3, 1.3, 0.4};
        Tip(from[0], from[1], from[2]);
        stage.Do(R"({"do":"hand","hand":"right","primary":true})");
        Frames(5);
        const JsonValue tree = stage.Do(R"({"do":"tree","root":"ToolSelectionUI"})");
        std::array<double, 3> to = from;
        for (const auto& icon : tree.At("tree").List().at(0).At("children").List())
            for (const auto& component : icon.At("components").List())
                if (component.At("type").Text() == tool)
                    for (size_t i = 0; i < 3; ++i)
                        to[i] = icon.At("position").List().at(i).Number();
        ASSERT_NE(to, from) << tool;
        constexpr int STEPS = 40; // fast hands get further
        for (int i = 1; i <= STEPS; ++i) {
            const double t = double(i) / STEPS;
            Tip(from[0] + t * (to[0] - from[0]), from[1] + t * (to[1] - from[1]),
                from[2] + t * (to[2] - from[2]));
        }
        stage.Do(R"({"do":"hand","hand":"right","primary":false})");
        Frames(5);
    }
    void Tip(double x, double y, double z) // of the unturned right hand
    {
        stage.Do(Json{{"do", "hand"},
                      {"hand", "right"},
                      {"tracked", true},
                      {"position", {x, y + 0.006, z - 0.062}}}
                     .dump());
        Frames(5);
    }
    void Trigger(bool down)
    {
        stage.Do(Json{{"do", "hand"}, {"hand", "right"}, {"trigger", down ? 1 : 0}}.dump());
        Frames(2);
    }
    std::string Tree() { return stage.Ask(R"({"do":"tree"})"); }
    std::string Hint() // at the trigger, once the hand has rested
    {
        Frames(80);
        const std::string tree = Tree();
        for (const char* text :
             {"line from vertex", "line from midpoint", "line from edge", "push/pull", "line"})
            if (tree.find('"' + std::string(text) + '"') != tree.npos)
                return text;
        return "";
    }
    // All of an edit, without the feedback that ends it; that one's number comes back.
    int Edit(std::vector<Json>& edit)
    {
        int id = 0;
        FramesUntil([&] {
            for (const auto& frame : peer.Received()) {
                const std::string cmd = frame.record.at("cmd");
                if (cmd == "feedback")
                    id = frame.record.at("id");
                else if (cmd.starts_with("edit_") || cmd == "apply")
                    edit.push_back(frame.record);
            }
            return id != 0;
        });
        return id;
    }
    void Answer(const peers::Model& model, int id)
    {
        peer.SendModel(model, {}, {}, true);
        peer.Send({{{"cmd", "cancelwait"}, {"id", id}}, {}});
        peer.Flush();
        EXPECT_TRUE(FramesUntil([&] { return Tree().find("\"ExecuteOp\"") == std::string::npos; }));
        Frames(10);
    }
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
    Tip(0.005, 0.003, -0.004);
    EXPECT_EQ(Hint(), "line from vertex");
    Tip(0.5, -0.008, -0.006);
    EXPECT_EQ(Hint(), "line from midpoint");
    Tip(0.3, -0.008, -0.006);
    EXPECT_EQ(Hint(), "line from edge");

    Tip(0.005, 0.003, -0.004);
    Trigger(true);
    Tip(-0.503, 0.002, 0.001);
    Frames(60); // a drag, not a click
    Trigger(false);
    std::vector<Json> line;
    const int line_id = Edit(line);
    ASSERT_GE(line.size(), 2u);
    EXPECT_EQ(line.back(), (Json{{"cmd", "apply"}, {"op_name", "Line"}, {"selected", 0}}));
    const Json& edge = line[line.size() - 2];
    EXPECT_EQ(edge["cmd"], "edit_add_edge");
    EXPECT_EQ(edge["signal"], 1);
    EXPECT_NEAR(edge["v2"][0].get<double>(), -19.68503937007874, 1e-9);
    EXPECT_NE(Tree().find("\"ExecuteOp\""), std::string::npos);
    peer.Send({{{"cmd", "found_faces"}}, {}});
    const std::vector<peers::Line> more{{{{0, 0, 0}, {-0.5, 0, 0}}}};
    Answer(peers::MakeBox(1, more), line_id);
    EXPECT_EQ(Hint(), "line from vertex") << "the new edge is in the index";

    Take("T_PushPull");
    Tip(0.5, 1.005, 0.5);
    EXPECT_EQ(Hint(), "push/pull");
    Trigger(true);
    Tip(0.5, 1.313, 0.5);
    Frames(60);
    Trigger(false);
    std::vector<Json> pull;
    const int pull_id = Edit(pull);
    ASSERT_GE(pull.size(), 2u);
    EXPECT_EQ(pull.back()["op_name"], "Push/Pull");
    const Json& push = pull[pull.size() - 2];
    EXPECT_EQ(push["id"], 22);
    EXPECT_EQ(push["copy"], 0);
    EXPECT_NEAR(push["distance"].get<double>(), 12.204724409448819, 1e-9);

    Answer(peers::MakeBox(1.31, more), pull_id);
    EXPECT_NE(MiddlePixel(folder.path / "after.png"), before);
    if (const char* keep = std::getenv("KEEP_PICTURE"))
        std::filesystem::copy_file(folder.path / "after.png", keep,
                                   std::filesystem::copy_options::overwrite_existing);
    Take("T_Pencil");
    Tip(1.004, 1.312, -0.003);
    EXPECT_EQ(Hint(), "line from vertex");
}
