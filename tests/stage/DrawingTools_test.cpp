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

    // As a person sees it who stands there and looks at the place.
    void Picture(const char* name, const Place& from, const Place& at)
    {
        const Path file = folder.path / "picture.png";
        const double x = at[0] - from[0], y = at[1] - from[1], z = at[2] - from[2];
        const double down = -std::atan2(y, std::hypot(x, z)), round = std::atan2(x, z);
        constexpr double DEGREES = 180 / std::numbers::pi;
        stage.Do(
            Json{{"do", "picture"},
                 {"file", file.string()},
                 {"size", {960, 720}},
                 {"from", {{"position", from}, {"rotation", {down * DEGREES, round * DEGREES, 0}}}}}
                .dump());
        KeepPicture(DecodeImage(engine::ReadFile(file)).value(), name);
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
    Drag({-1.002, 0.004, -2.003});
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
}
