// Hands draw shapes on a box and erase parts of it, with a desktop beside the program.

#include "engine/KeepPicture.h"
#include "engine/TestFolder.h"
#include "engine/platform/Files.h"
#include "stage/HandTest.h"

using namespace engine;
using peers::Json;

namespace {

constexpr double L = 39.37007874015748; // inches in a metre

class DrawingTools : public HandTest {
protected:
    DrawingTools() { Load(peers::MakeBox()); }

    void StandAndLook(const Place& from, const Place& at)
    {
        const double x = at[0] - from[0], y = at[1] - from[1], z = at[2] - from[2];
        const double down = -std::atan2(y, std::hypot(x, z)), round = std::atan2(x, z);
        constexpr double DEGREES = 180 / std::numbers::pi;
        stage.Do(Json{{"do", "head"},
                      {"tracked", true},
                      {"position", from},
                      {"rotation", {down * DEGREES, round * DEGREES, 0}}}
                     .dump());
        Frames(5); // labels turn to the eyes
    }
    // As a person sees it who stands there and looks at the place. Only for those who look.
    void Picture(const char* name, const Place& from, const Place& at)
    {
        if (!std::getenv("PICTURES"))
            return;
        StandAndLook(from, at);
        const Path file = folder.path / "picture.png";
        stage.Do(Json{{"do", "picture"}, {"file", file.string()}, {"size", {960, 720}}}.dump());
        KeepPicture(DecodeImage(engine::ReadFile(file)).value(), name);
    }

    // The whole of a tool's work, with a picture of it before the press and one before the release.
    void DragBefore(const char* name, const Place& from, const Place& to, const Place& eyes)
    {
        Tip(from);
        Frames(10);
        Picture((std::string(name) + "-hover").c_str(),
                {from[0] + 0.25, from[1] + 0.25, from[2] - 0.35}, from);
        Trigger(true);
        Tip(to);
        Frames(60);
        Picture(name, eyes, {(from[0] + to[0]) / 2, (from[1] + to[1]) / 2, (from[2] + to[2]) / 2});
        Trigger(false);
    }

private:
    TestFolder folder;
};

std::vector<std::string> Commands(const std::vector<Json>& edit)
{
    std::vector<std::string> commands;
    for (const Json& record : edit)
        commands.push_back(record["cmd"]);
    return commands;
}

void ExpectPoint(const Json& numbers, const std::vector<double>& expected)
{
    EXPECT_THAT(numbers.get<std::vector<double>>(),
                testing::Pointwise(testing::DoubleNear(1e-6), expected));
}

} // namespace

TEST_F(DrawingTools, ARectangleIsFourEdgesAndOneStep)
{
    Take("T_Rectangle");
    Tip({0.005, 0.003, -0.004});
    EXPECT_EQ(Hint(), "rectangle from vertex");
    DragBefore("rectangle", {0.005, 0.003, -0.004}, {-1.002, 0.004, -2.003}, {-0.5, 1.7, -3});
    const auto edit = Edit();
    ASSERT_EQ(Commands(edit),
              (std::vector<std::string>{"edit_add_edge", "edit_add_edge", "edit_add_edge",
                                        "edit_add_edge", "apply"}));
    const std::vector<double> corners[] = {{0, 0, 0}, {0, -2 * L, 0}, {-L, -2 * L, 0}, {-L, 0, 0}};
    for (size_t i = 0; i < 4; ++i) {
        ExpectPoint(edit[i]["v1"], corners[i]);
        ExpectPoint(edit[i]["v2"], corners[(i + 1) % 4]);
        EXPECT_EQ(edit[i]["signal"], 0);
    }
    EXPECT_EQ(edit[4]["op_name"], "Rectangle");
}

TEST_F(DrawingTools, TheEraserTakesAFaceAndTheEdgesOfACorner)
{
    Take("T_Eraser");
    Tip({0.3, 1.004, 0.5});
    EXPECT_EQ(Hint(), "erase face");
    Picture("eraser", {0.3, 1.6, -0.1}, {0.3, 1, 0.5});
    Click();
    auto edit = Edit();
    ASSERT_EQ(Commands(edit), (std::vector<std::string>{"edit_pick_face", "edit_delete", "apply"}));
    EXPECT_EQ(edit[0]["id"], 22);
    EXPECT_EQ(edit[2]["op_name"], "Erase");

    Tip({0.003, 1.004, 0.002});
    EXPECT_EQ(Hint(), "erase edges");
    Click();
    EXPECT_EQ(Commands(Edit()),
              (std::vector<std::string>{"edit_pick_edge", "edit_pick_edge", "edit_pick_edge",
                                        "edit_delete", "apply"}));

    Tip({0.3, 1.004, 0.003});
    Trigger(true);
    Tip({0.3, 1.004, 0.009}); // hands tremble
    Trigger(false);
    EXPECT_EQ(Commands(Edit()),
              (std::vector<std::string>{"edit_pick_edge", "edit_delete", "apply"}));
}

TEST_F(DrawingTools, TheErasersMenuShowsAgainWhatWasHidden)
{
    Take("T_Eraser");
    StandAndLook({0.3, 1.6, -0.6}, {0.3, 1.3, -0.2});
    Tip({0.3, 1.3, -0.2});
    Menu();
    EXPECT_TRUE(FindText("paste in place"));
    Picture("eraser-menu", {0.3, 1.6, -0.6}, {0.3, 1.3, -0.2});
    const auto line = FindText("unhide all");
    ASSERT_TRUE(line);
    Tip(*line);
    Click();
    EXPECT_EQ(Commands(Edit()), (std::vector<std::string>{"edit_unhide_all", "apply"}));
}

TEST_F(DrawingTools, ACircleLiesOnTheFaceWhereItBegins)
{
    Take("Circle");
    Tip({0.502, 1.004, 0.498});
    EXPECT_EQ(Hint(), "circle from face center");
    DragBefore("circle", {0.502, 1.004, 0.498}, {0.803, 1.004, 0.502}, {0.6, 1.7, -0.3});
    const auto edit = Edit();
    ASSERT_EQ(Commands(edit), (std::vector<std::string>{"edit_circle", "apply"}));
    constexpr double R = 11.811024;
    ExpectPoint(edit[0]["delta"], {R, 0, 0, 0, 0, R, 0, 0, 0, 0, R, 0, L / 2, L / 2, L, 1});
    EXPECT_EQ(edit[0]["numsegs"], 24);
    EXPECT_EQ(edit[0]["smooth"], 1);
    EXPECT_EQ(edit[1]["op_name"], "Circle");
    Answer(peers::MakeBox());

    Take("Polygon");
    DragBefore("polygon", {0.502, 1.004, 0.498}, {0.803, 1.004, 0.502}, {0.6, 1.7, -0.3});
    EXPECT_EQ(Edit().at(1)["op_name"], "Polygon");
}

TEST_F(DrawingTools, AFreehandLineStaysOnTheFaceWhereItBegins)
{
    Take("T_FreeHand");
    Tip({0.3, 1.004, 0.3});
    EXPECT_EQ(Hint(), "draw freehand from face");
    DragBefore("freehand", {0.3, 1.004, 0.3}, {0.6, 1.2, 0.4}, {0.6, 1.7, -0.3});
    const auto edit = Edit();
    ASSERT_EQ(Commands(edit), (std::vector<std::string>{"edit_add_curve", "apply"}));
    const std::vector<double> points = edit[0]["v_list"];
    ASSERT_GE(points.size(), 6u);
    for (size_t height = 2; height < points.size(); height += 3)
        EXPECT_NEAR(points[height], L, 1e-6);
    EXPECT_NEAR(points[points.size() - 3], 0.6 * L, 1e-3);
    EXPECT_EQ(edit[1]["op_name"], "Freehand curve");
}

TEST_F(DrawingTools, AnArcGetsItsBulgeAfterItsEnd)
{
    Take("T_PencilArc");
    Tip({0.005, 0.003, -0.004});
    EXPECT_EQ(Hint(), "arc from vertex");
    Drag({-1.003, 0.004, 0.002});
    Tip({-0.498, 0.003, -0.2});
    EXPECT_TRUE(Hint().starts_with("bulge"));
    Picture("arc", {-0.5, 1.2, -1}, {-0.5, 0, -0.1});
    Click();
    const auto edit = Edit();
    ASSERT_EQ(Commands(edit), (std::vector<std::string>{"edit_arc", "apply"}));
    ExpectPoint(edit[0]["center"], {-L / 2, 20.669291338582677, 0});
    ExpectPoint(edit[0]["xaxis"], {0, -L, 0});
    ExpectPoint(edit[0]["normal"], {0, 0, L});
    EXPECT_NEAR(edit[0]["radius"].get<double>(), 28.543307, 1e-6);
    EXPECT_NEAR(edit[0]["start_angle"].get<double>(), -0.761013, 1e-6);
    EXPECT_NEAR(edit[0]["end_angle"].get<double>(), 0.761013, 1e-6);
    EXPECT_EQ(edit[0]["numsegs"], 12);
    EXPECT_EQ(edit[1]["op_name"], "Arc");
}

TEST_F(DrawingTools, ABoxIsSixFaces)
{
    Take("T_Box");
    Tip({0.005, 0.003, -0.004});
    EXPECT_EQ(Hint(), "box from vertex");
    DragBefore("box", {0.005, 0.003, -0.004}, {-1.003, 0.604, -1.202}, {-0.3, 1.6, -2.6});
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 7u);
    constexpr double DEPTH = -1.2 * L, HEIGHT = 0.6 * L;
    ExpectPoint(edit[0]["v_list"],
                {0, DEPTH, 0, 0, DEPTH, HEIGHT, -L, DEPTH, HEIGHT, -L, DEPTH, 0});
    for (size_t face = 0; face < 6; ++face)
        EXPECT_EQ(edit[face]["cmd"], "edit_add_face");
    EXPECT_EQ(edit[6]["op_name"], "Box");
}

TEST_F(DrawingTools, AnOffsetCopiesTheBorderOfAFace)
{
    Take("T_Offset");
    Tip({0.3, 1.004, 0.052});
    EXPECT_EQ(Hint(), "offset");
    DragBefore("offset", {0.3, 1.004, 0.052}, {0.303, 1.004, 0.103}, {0.4, 1.7, -0.4});
    const auto edit = Edit();
    ASSERT_EQ(Commands(edit),
              (std::vector<std::string>{"edit_add_edge", "edit_add_edge", "edit_add_edge",
                                        "edit_add_edge", "apply"}));
    ExpectPoint(edit[0]["v1"], {3.9370078740157481, 35.433070866141733, L});
    ExpectPoint(edit[0]["v2"], {3.9370078740157481, 3.9370078740157481, L});
    EXPECT_EQ(edit[4]["op_name"], "Offset");
}

TEST_F(DrawingTools, TheOtherHandLocksASideOfTheRectangle)
{
    Take("T_Rectangle");
    Tip({0.005, 0.003, -0.004});
    Trigger(true);
    Tip({-1.002, 0.004, -2.003});
    Frames(60);
    Tip({-0.9, 0.004, -2.003}, LEFT);
    EXPECT_EQ(Hint(LEFT), "lock side");
    Click(LEFT);
    Tip({-0.7, 0.004, -1.503});
    EXPECT_EQ(Hint(LEFT), "remove lock");
    Picture("rectangle-locked", {-0.5, 1.7, -3}, {-0.5, 0, -1});
    Trigger(false);
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 5u);
    ExpectPoint(edit[1]["v2"], {-L, -1.5 * L, 0});
}

TEST_F(DrawingTools, AnExtrudedFaceIsTheEdgesOfItsNewSides)
{
    Take("T_Extrude");
    Tip({0.502, 1.004, 0.498});
    EXPECT_EQ(Hint(), "follow path from face center");
    DragBefore("extrude", {0.502, 1.004, 0.498}, {0.503, 1.304, 0.502}, {1.9, 1.9, -1});
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 13u);
    for (size_t i = 0; i < 12; ++i)
        EXPECT_EQ(edit[i]["cmd"], "edit_add_edge");
    ExpectPoint(edit[0]["v1"], {0, L, L});
    ExpectPoint(edit[0]["v2"], {0, L, 51.181102362204727});
    EXPECT_EQ(edit[12]["op_name"], "Extrude");
}

TEST_F(DrawingTools, AFaceFollowsThePathOfEdges)
{
    Load(peers::MakeBox(1, {{{{0, 0, 0}, {-1, 0, 0}}}, {{{-1, 0, 0}, {-1, -1, 0}}}}));
    Take("T_Extrude");
    Tip({-0.005, 0.5, 0.5});
    Frames(10);
    Trigger(true);
    Tip({-0.303, 0.004, 0.003});
    EXPECT_EQ(Hint(), "follow path");
    Tip({0.1, 0.3, 0.1});
    Frames(5);
    EXPECT_TRUE(Hint().starts_with("extrude")) << Hint();
    Picture("follow-path-candidates", {-1.6, 1.9, -1.6}, {-0.2, 0.3, 0});
    Tip({-0.303, 0.004, 0.003});
    Tip({-1.002, 0.004, -0.997});
    Picture("follow-path", {-2.9, 2.4, -2.2}, {-0.6, 0.3, 0});
    Trigger(false);
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 9u);
    for (size_t i = 0; i < 8; ++i)
        EXPECT_EQ(edit[i]["cmd"], "edit_add_face");
    ExpectPoint(edit[0]["v_list"], {0, L, L, 0, L, 0, -2 * L, L, 0, -2 * L, L, L});
    EXPECT_EQ(edit[8]["op_name"], "Follow path");
}

TEST_F(DrawingTools, AnEdgeIsDrapedOverWhatLiesBelow)
{
    Load(peers::MakeBox(1, {{{{0.5, 0.3, 1.5}, {1.5, 0.3, 1.5}}}}));
    Take("T_Drape");
    Tip({1.2, 1.505, 0.302});
    EXPECT_EQ(Hint(), "drape");
    DragBefore("drape", {1.2, 1.505, 0.302}, {1.203, 1.203, 0.301}, {0.4, 2.1, -1.2});
    const auto edit = Edit();
    ASSERT_EQ(Commands(edit), (std::vector<std::string>{"edit_add_edge", "apply"}));
    ExpectPoint(edit[0]["v1"], {L / 2, 11.811023622047244, L});
    ExpectPoint(edit[0]["v2"], {L, 11.811023622047244, L});
    EXPECT_EQ(edit[1]["op_name"], "Drape");
    EXPECT_EQ(edit[1]["selected"], 1);
}

TEST_F(DrawingTools, ADrapedEdgeMayGetWalls)
{
    stage.Do(R"({"do":"preference","key":"unity_sculpt_stamp","value":"2"})");
    Load(peers::MakeBox(1, {{{{0.5, 0.3, 1.5}, {1.5, 0.3, 1.5}}}}));
    Take("T_Drape");
    DragBefore("drape-walls", {1.2, 1.505, 0.302}, {1.203, 1.203, 0.301}, {0.4, 2.1, -1.2});
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 4u);
    for (size_t wall : {1, 2})
        ExpectPoint(edit[wall]["v1"], {wall * L / 2, 11.811023622047244, 1.5 * L});
}

TEST_F(DrawingTools, CopiesAndTubesRunAlongAPathOfEdges)
{
    const std::vector<peers::Line> path{{{{0, -1, 0}, {-1, -1, 0}}}, {{{-1, -1, 0}, {-1, -2, 0}}}};
    const peers::Model model = peers::MakeBox({.edges = path, .groups = {{{0.2, -1.1, 0}, 0.2}}});
    Load(model);
    Take("T_CopyAlongSpline");
    Tip({-0.5, 0.003, -1.002});
    EXPECT_EQ(Hint(), "select 2 edges");
    Picture("copy-along-path", {-0.5, 1.6, -0.1}, {-0.6, 0, -1.2});
    Click();
    Tip({0.196, 0.01, -1});
    EXPECT_TRUE(Hint().starts_with("copy group")) << Hint();
    DragBefore("copy-along", {0.196, 0.01, -1}, {-0.3, 0.1, -1}, {0.5, 1.5, -2.4});
    auto edit = Edit();
    EXPECT_EQ(edit.at(0)["cmd"], "edit_pick_group");
    EXPECT_EQ(edit.back()["op_name"], "Copy Along");
    Answer(model);

    Tip({-0.5, 0.003, -1.002});
    Frames(10);
    Click();
    Tip({-0.5, 0.25, -1});
    EXPECT_TRUE(Hint().starts_with("click for a tube")) << Hint();
    DragBefore("tube", {-0.5, 0.25, -1}, {-0.5, 0.15, -1.05}, {0.5, 1.5, -2.4});
    edit = Edit();
    EXPECT_EQ(edit.size(), 2 * 24 + 1u);
    EXPECT_EQ(edit.back()["op_name"], "Tube");
}

TEST_F(DrawingTools, TheExtrudeToolsMenuKeepsTheChosenCap)
{
    Take("T_Extrude");
    StandAndLook({0.3, 1.6, -0.6}, {0.3, 1.3, -0.2});
    Tip({0.3, 1.3, -0.2});
    Menu();
    Tip({0.6, 1.1, -0.2}); // out of the picture
    Picture("extrude-menu", {0.3, 1.4, -0.45}, {0.3, 1.3, -0.2});
    const auto line = FindText("turn");
    ASSERT_TRUE(line);
    Tip(*line);
    Click();
    EXPECT_EQ(stage.Ask(R"({"do":"preference","key":"unity_extrude_cap"})"), R"({"value":"2"})");
}
