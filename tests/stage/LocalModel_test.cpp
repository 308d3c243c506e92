// Hands that work on a model of the headset's own, without a desktop.

#include "engine/KeepPicture.h"
#include "engine/TestFolder.h"
#include "engine/platform/Files.h"
#include "stage/HandTest.h"

using namespace engine;

namespace {

class OwnModel : public HandTest {
protected:
    OwnModel() : HandTest(WithoutDesktop())
    {
        while (auto ok = FindText("OK")) { // whatever a box says about the new file
            Tip(*ok);
            Click();
            Frames(30);
        }
    }

    // With the line tool: drawn from the first corner on, and closed there.
    void DrawLoop(const std::vector<Place>& corners)
    {
        Tip(corners.at(0));
        Drag(corners.at(1));
        for (size_t i = 2; i <= corners.size(); i++) {
            Tip(corners[i % corners.size()]);
            Click();
            Frames(60);
        }
    }
    // What one sees at the middle of the box, and left of it.
    std::pair<std::vector<uint8_t>, std::vector<uint8_t>> Look(const std::string& name)
    {
        Tip({0, 1, -3}); // out of the picture
        const Path file = folder.path / (name + ".png");
        stage.Do(Json{{"do", "picture"},
                      {"file", file.string()},
                      {"size", {641, 481}},
                      {"from", {{"position", {0.3, 1.2, -0.4}}}}}
                     .dump());
        const Image picture = DecodeImage(ReadFile(file)).value();
        KeepPicture(picture, name);
        auto pixel = [&](int x) {
            const auto at = picture.pixels.begin() + 4 * (240 * 641 + x);
            return std::vector<uint8_t>(at, at + 3);
        };
        return {pixel(305), pixel(230)};
    }

    void Select(const Place& thing) // alone
    {
        const Place beside{0.95, 1.25, 0.75};
        for (const Place& place : {beside, thing}) {
            Tip(place);
            Frames(80);
            Click();
            Frames(30);
        }
        Tip(beside);
        Frames(60);
    }
    void Choose(const std::string& line) // in the menu of the tool
    {
        Menu();
        Frames(10);
        const auto place = FindText(line);
        ASSERT_TRUE(place) << line;
        Tip(*place);
        Click();
        Frames(60);
    }
    std::string NextUndo() // the step that it would take back
    {
        HoldCommand("Undo");
        std::string undo;
        InTree(R"({"do":"tree","root":"ToolSelectionUI"})", [&](const JsonValue& object) {
            if (auto text = TextOf(object); text && text->starts_with("undo "))
                undo = text->substr(5);
        });
        Hand({{"tracked", false}}); // so nothing is chosen
        Frames(5);
        Hand({{"primary", false}});
        Frames(5);
        EXPECT_FALSE(FindText("Geometry error"));
        return undo;
    }
    struct Use {
        const char* tool;
        std::vector<Place> places; // a drag, then clicks; or one click
        const char* step;
        std::optional<Place> thing = {}; // clicked first
    };
    void Expect(const std::vector<Use>& uses)
    {
        for (const Use& use : uses) {
            SCOPED_TRACE(use.tool);
            Take(use.tool);
            if (use.thing) {
                Tip(*use.thing);
                Frames(30);
                Click();
            }
            Tip(use.places[0]);
            Frames(30); // the searches answer
            if (use.places.size() == 1)
                Click();
            else
                Drag(use.places[1]);
            for (size_t i = 2; i < use.places.size(); ++i) {
                Tip(use.places[i]);
                Click();
            }
            Frames(60);
            EXPECT_EQ(NextUndo(), use.step);
        }
    }

    struct Command {
        Place selected;
        const char *line, *step;
    };
    void ExpectCommands(const std::vector<Command>& commands)
    {
        Take("T_Select");
        for (const Command& command : commands) {
            SCOPED_TRACE(command.line);
            Select(command.selected);
            Choose(command.line);
            EXPECT_EQ(NextUndo(), command.step);
        }
    }

    TestFolder folder;
};

} // namespace

TEST_F(OwnModel, ARectangleBecomesABoxWithAnOpening)
{
    const auto room = Look("room");
    Take("T_Pencil");
    DrawLoop({{0, 1, 0.6}, {0.6, 1, 0.6}, {0.6, 1, 1}, {0, 1, 1}});
    Take("T_PushPull");
    Tip({0.3, 1, 0.8});
    EXPECT_EQ(Hint(), "push/pull");
    Drag({0.3, 1.4, 0.8});
    Frames(20);
    const auto box = Look("box");
    EXPECT_NE(box.first, room.first);
    EXPECT_NE(box.second, room.second);

    Take("T_Pencil");
    DrawLoop({{0.2, 1.1, 0.6}, {0.4, 1.1, 0.6}, {0.4, 1.3, 0.6}, {0.2, 1.3, 0.6}});
    Take("T_PushPull");
    Tip({0.3, 1.2, 0.6});
    Drag({0.3, 1.2, 1});
    Frames(20);
    const auto opening = Look("opening");
    EXPECT_EQ(opening.first, room.first); // it shows through
    EXPECT_EQ(opening.second, box.second);
}

// In one model, one after the other; each is a step that can be undone under its name.
TEST_F(OwnModel, TakesWhatIsDrawn)
{
    Expect({
        {"T_Rectangle", {{0, 1, 0.6}, {0.6, 1, 1}}, "Rectangle"},
        {"T_PushPull", {{0.3, 1, 0.8}, {0.3, 1.4, 0.8}}, "Push/Pull"},
        {"T_Offset", {{0.3, 1.4, 0.62}, {0.3, 1.4, 0.66}}, "Offset"},
        {"Circle", {{0.3, 1.4, 0.8}, {0.38, 1.4, 0.8}}, "Circle"},
        {"T_Extrude", {{0.3, 1.2, 0.6}, {0.3, 1.2, 0.4}}, "Extrude"},
        {"T_MoveFreehand", {{0.3, 1.2, 1}, {0.3, 1.2, 1.2}}, "Move freehand"},
        {"T_Eraser", {{0.3, 1.4, 1}}, "Erase"},
    });
}

TEST_F(OwnModel, TakesLinesAndAxes)
{
    Expect({
        {"T_PencilArc", {{-0.5, 1, 0.6}, {-0.2, 1, 0.6}, {-0.35, 1, 0.5}}, "Arc"},
        {"T_FreeHand", {{-0.5, 0.8, 0.6}, {-0.2, 0.8, 0.7}}, "Freehand curve"},
        {"T_Rectangle", {{0, 1, 0.6}, {0.6, 1, 1}}, "Rectangle"},
        {"T_Pencil", {{0.1, 1.2, 0.8}, {0.7, 1.2, 0.8}}, "Line"},
        {"T_Drape", {{0.4, 1.2, 0.8}, {0.4, 1, 0.8}}, "Drape"},
        {"T_Axes", {{0.6, 1, 1}}, "Move Axes"},
    });
}

TEST_F(OwnModel, TakesWhatMovesTurnsAndScales)
{
    Expect({
        {"T_Box", {{-0.5, 1.2, 0.6}, {-0.2, 1.4, 0.8}}, "Box"},
        {"T_Move", {{-0.35, 1.4, 0.7}, {-0.35, 1.5, 0.7}}, "Move"},
        {"T_Scale", {{-0.2, 1.5, 0.7}, {-0.05, 1.5, 0.7}}, "Scale", Place{-0.35, 1.5, 0.7}},
        {"T_Rotate", {{-0.35, 1.5, 0.7}, {-0.25, 1.5, 0.7}, {-0.25, 1.5, 0.8}}, "Rotate"},
    });
}

TEST_F(OwnModel, TakesTheCommandsOnGroups)
{
    Expect({{"T_Box", {{0, 1, 0.6}, {0.6, 1.3, 1}}, "Box"}});
    const Place top{0.3, 1.3, 0.8};
    ExpectCommands({{top, "make group", "Make group"},
                    {top, "lock group", "Lock/Unlock"},
                    {top, "unlock group", "Lock/Unlock"},
                    {top, "turn group into component", "Turn group into component"},
                    {top, "explode", "Explode"}});
}

TEST_F(OwnModel, TakesTheCommandsOnFacesAndEdges)
{
    Expect({{"T_Box", {{0, 1, 0.6}, {0.6, 1.3, 1}}, "Box"}});
    const Place top{0.3, 1.3, 0.8}, edge{0.3, 1.3, 0.6};
    ExpectCommands({{top, "reverse faces", "Reverse faces"},
                    {top, "orient faces", "Orient faces"},
                    {edge, "smooth edge", "Smooth edge"},
                    {edge, "smooth edge", "Smooth edge"}}); // shows it again
    HoldCommand("Undo");
    Hand({{"primary", false}});
    Frames(60);
    EXPECT_EQ(NextUndo(), "Smooth edge"); // there were two steps
    Select(top);
    Menu();
    const auto grey = FindText("hide selection");
    ASSERT_TRUE(grey);
    Tip(*grey);
    Frames(80);
    EXPECT_TRUE(FindText("This is not implemented so far"));
}

// The copies stand where they were shown, each as far from the last one.
TEST_F(OwnModel, CopiesAGroupAlongAPath)
{
    Expect({{"T_Box", {{-0.5, 1, 0.6}, {-0.4, 1.1, 0.7}}, "Box"}});
    Take("T_Select");
    Tip({-0.45, 1.1, 0.65});
    Frames(80);
    for (int click = 0; click < 3; click++) { // all that is connected
        Click();
        Frames(3);
    }
    Frames(60);
    Tip({0.3, 1.3, 0.7});
    Choose("make group");
    Expect({{"T_Pencil", {{-0.45, 1, 0.5}, {0.55, 1, 0.5}}, "Line"}});

    Take("T_CopyAlongSpline");
    Tip({0.1, 1, 0.5});
    EXPECT_EQ(Hint(), "select edge");
    Click();
    Frames(60);
    Tip({-0.45, 1.1, 0.65});
    EXPECT_EQ(Hint(), "copy group along path");
    Drag({-0.2, 1, 0.5});
    Frames(60);
    EXPECT_EQ(NextUndo(), "Copy Along");
    Look("copies");
    Take("T_Select");
    for (double x : {-0.2, 0.05, 0.3, 0.55}) {
        Tip({x, 0.9, 0.5}); // below: the path runs along their tops
        EXPECT_TRUE(Hint().starts_with("select group")) << x;
    }

    Take("T_CopyAlongSpline");
    Tip({0.17, 1, 0.5});
    Frames(80);
    Click();
    Frames(60);
    Tip({0.17, 1.25, 0.5});
    EXPECT_TRUE(Hint().starts_with("click for a tube"));
    Drag({0.17, 1.2, 0.5});
    Frames(60);
    EXPECT_EQ(NextUndo(), "Tube");
}

TEST_F(OwnModel, ASheetIsPulledIntoAHill)
{
    Take("T_Pencil");
    DrawLoop({{-0.2, 0.8, 0.5}, {0.8, 0.8, 0.5}, {0.8, 0.8, 1.5}, {-0.2, 0.8, 1.5}});
    const auto sheet = Look("sheet");
    Take("T_Smoove");
    Tip({0.3, 0.8, 1});
    EXPECT_EQ(Hint(), "sculpt");
    Drag({0.3, 1.3, 1});
    Frames(60);
    EXPECT_NE(Look("hill").first, sheet.first);
    EXPECT_FALSE(FindText("Geometry error"));
}

TEST_F(OwnModel, TheStickLeadsOutOfTheRoomToWhereElseOneWantsToBuild)
{
    stage.Do(R"({"do":"preference","key":"unity_continuous_movement","value":"1"})");
    auto in_the_room = [&] {
        const JsonValue room = stage.Do(R"({"do":"tree","root":"Static Geometry"})");
        return room.At("tree").List().at(0).At("shown").Bool();
    };
    Take("T_Pencil");
    DrawLoop({{0, 1, 0.6}, {0.6, 1, 0.6}, {0, 1, 1}});
    EXPECT_TRUE(in_the_room());
    Take("T_Teleport");
    Hand({{"stick", {0, 1}}});
    Frames(200); // over five metres
    Hand({{"stick", {0, 0}}});
    Frames(80);
    EXPECT_FALSE(in_the_room());
}

TEST_F(OwnModel, AGroupHasAFrameThatGrowsWithIt)
{
    Take("T_Eraser");
    Choose("show frame around groups");
    Take("T_Pencil");
    DrawLoop({{0, 1, 0.6}, {0.6, 1, 0.6}, {0, 1, 1}});
    Take("T_Select");
    Select({0.1, 1, 0.7});
    Choose("make group");
    auto expect_frame_at = [&](const Place& corner) { // far from the triangle
        Tip(corner);
        EXPECT_THAT(Hint(), testing::HasSubstr("select group"));
    };
    expect_frame_at({0.6, 1, 1});
    Choose("open group");
    Take("T_Move");
    Tip({0.6, 1, 0.6});
    Frames(30);
    Drag({0.9, 1, 0.6});
    Frames(60);
    Take("T_Select");
    Tip({0.5, 1.3, 0.6});
    Choose("close group");
    expect_frame_at({0.9, 1, 1});
}

// ── Files ──

namespace {

// Begins with a file, or a new one, and may end at any time.
class Sitting : public HandTest {
public:
    Sitting(const Path& documents, const std::string& local_model)
        : HandTest(Alone(), {"--documents", documents, "--data", documents / "data", "--set",
                             "local_model=" + local_model, "--set", "unity_remember_location=1"})
    {
        Frames(200);
    }
    using HandTest::Drag, HandTest::Frames, HandTest::Hand, HandTest::Hint, HandTest::HoldCommand,
        HandTest::stage, HandTest::Take, HandTest::Tip, HandTest::Trigger;

    void Command(const std::string& name)
    {
        HoldCommand(name);
        Hand({{"primary", false}});
        Frames(60);
    }

private:
    void TestBody() override {}
};

} // namespace

TEST(LocalFile, HoldsAllThatWasDrawnWhenOneQuitsAtOnce)
{
    const TestFolder folder;
    const std::string file = folder.path / "box.quorvane";
    peers::WriteFrames(file, peers::MakeBox().frames);
    const std::array<double, 3> corner_of_tower{0.503, 1.312, -0.003};
    {
        Sitting first(folder.path, file);
        first.Take("T_Pencil");
        first.Tip({0.5, 1.006, -0.004});
        EXPECT_EQ(first.Hint(), "line from midpoint");
        first.Drag({0.5, 1.006, 1.004}); // divides the top
        first.Take("T_PushPull");
        first.Tip({0.25, 1.005, 0.5});
        first.Frames(30);
        first.Drag({0.25, 1.313, 0.5});
        first.Frames(30);
        first.Take("T_Pencil");
        first.Tip(corner_of_tower);
        EXPECT_EQ(first.Hint(), "line from vertex");
        first.Command("Undo");
        first.Tip(corner_of_tower);
        EXPECT_EQ(first.Hint(), "line");
        first.Command("Redo");
        first.Tip({0.005, 0.003, -0.004});
        first.Drag({-0.503, 0.002, 0.001});
        first.stage.Do(R"({"do":"event","name":"quit"})");
        EXPECT_EQ(first.stage.Quit(), 0);
    }
    auto saved = peers::ReadFrames(file);
    saved.front() = peers::MakeBox().frames.front(); // so that it stands at the same place
    peers::WriteFrames(file, saved);
    Sitting second(folder.path, file);
    second.Take("T_Pencil");
    second.Tip(corner_of_tower);
    EXPECT_EQ(second.Hint(), "line from vertex");
    second.Tip({-0.503, 0.002, 0.001});
    EXPECT_EQ(second.Hint(), "line from vertex");
}

TEST(LocalFile, OpensWhereOneLastStoodInIt)
{
    const TestFolder folder;
    const std::string file = folder.path / "town.quorvane";
    peers::WriteFrames(file, peers::MakeTown().frames);
    auto scale = [](Sitting& sitting) {
        const JsonValue model = sitting.stage.Do(R"({"do":"tree","root":"Model"})");
        return model.At("tree").List().at(0).At("scale").List().at(0).Number();
    };
    {
        Sitting first(folder.path, file);
        EXPECT_LT(scale(first), 0.1); // it stands on the table
        first.Hand({{"tracked", true}, {"position", {0, 1.2, -1.4}}, {"rotation", {80, 0, 0}}});
        first.Frames(5);
        first.Trigger(true);
        first.Frames(10);
        first.Trigger(false);
        first.Frames(100);
        EXPECT_EQ(scale(first), 1); // and now one stands in it
        EXPECT_EQ(first.stage.Quit(), 0);
    }
    Sitting second(folder.path, file);
    EXPECT_EQ(scale(second), 1);
}

TEST(LocalFile, ANewOneIsAnEmptyModelThatCanBeEdited)
{
    const TestFolder folder;
    Sitting sitting(folder.path, "new");
    const auto records = peers::ReadFrames(folder.path / "Quorvane" / "Untitled 1.quorvane");
    ASSERT_FALSE(records.empty());
    EXPECT_EQ(records.front().record["cmd"], "clearmodel");
    EXPECT_EQ(records.front().record["v"].back(), 2); // groups are opened here
    EXPECT_EQ(records.back().record["cmd"], "texturescomplete");
    int found = 0;
    for (const auto& [record, raw] : records)
        if (record["cmd"] == "setentities") {
            EXPECT_TRUE(raw.empty());
            found++;
        } else if (record.value("name", "") == "allowed_actions") {
            for (size_t action = 0; action < record["v"].size(); action++)
                EXPECT_EQ(record["v"][action], int(action < 3 || action == 11)) << action;
            found++;
        }
    EXPECT_EQ(found, 2);
}
