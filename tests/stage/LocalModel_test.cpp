// Hands that work on a model of the headset's own, without a desktop.

#include "engine/KeepPicture.h"
#include "engine/TestFolder.h"
#include "engine/platform/Files.h"
#include "stage/HandTest.h"

using namespace engine;

namespace {

class OwnModel : public HandTest {
protected:
    OwnModel() : HandTest(WithoutDesktop()) {}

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

    TestFolder folder;
};

} // namespace

TEST_F(OwnModel, ARectangleBecomesABoxWithAnOpening)
{
    while (auto ok = FindText("OK")) { // whatever a box says about the new file
        Tip(*ok);
        Click();
        Frames(30);
    }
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

// One after the other in one model; each is a step that can be undone under its name.
TEST_F(OwnModel, TakesTheEditsOfEveryTool)
{
    while (auto ok = FindText("OK")) { // whatever a box says about the new file
        Tip(*ok);
        Click();
        Frames(30);
    }
    struct Use {
        const char* tool;
        std::vector<Place> places; // a drag, then clicks
        const char* step;
        std::optional<Place> thing = {}; // clicked first
    };
    const Use uses[] = {
        {"T_Rectangle", {{0, 1, 0.6}, {0.6, 1, 1}}, "Rectangle"},
        {"T_PushPull", {{0.3, 1, 0.8}, {0.3, 1.4, 0.8}}, "Push/Pull"},
        {"T_Offset", {{0.3, 1.4, 0.62}, {0.3, 1.4, 0.66}}, "Offset"},
        {"Circle", {{0.3, 1.4, 0.8}, {0.38, 1.4, 0.8}}, "Circle"},
        {"T_Extrude", {{0.3, 1.2, 0.6}, {0.3, 1.2, 0.4}}, "Extrude"},
        {"T_PencilArc", {{-0.5, 1, 0.6}, {-0.2, 1, 0.6}, {-0.35, 1, 0.5}}, "Arc"},
        {"T_FreeHand", {{-0.5, 0.8, 0.6}, {-0.2, 0.8, 0.7}}, "Freehand curve"},
        {"T_Box", {{-0.5, 1.2, 0.6}, {-0.2, 1.4, 0.8}}, "Box"},
        {"T_Move", {{-0.35, 1.4, 0.7}, {-0.35, 1.5, 0.7}}, "Move"},
        {"T_Scale", {{-0.2, 1.5, 0.7}, {-0.05, 1.5, 0.7}}, "Scale", Place{-0.35, 1.5, 0.7}},
        {"T_Rotate", {{-0.35, 1.5, 0.7}, {-0.25, 1.5, 0.7}, {-0.25, 1.5, 0.8}}, "Rotate"},
        {"T_MoveFreehand", {{0.3, 1.2, 1}, {0.3, 1.2, 1.2}}, "Move freehand"},
        {"T_Axes", {{0.6, 1, 1}}, "Move Axes"},
        {"T_Eraser", {{0.3, 1.4, 1}}, "Erase"},
    };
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
        HoldCommand("Undo");
        std::string undo;
        InTree(R"({"do":"tree","root":"ToolSelectionUI"})", [&](const JsonValue& object) {
            if (auto text = TextOf(object); text && text->starts_with("undo "))
                undo = *text;
        });
        EXPECT_EQ(undo, std::string("undo ") + use.step);
        Hand({{"tracked", false}}); // so nothing is chosen
        Frames(5);
        Hand({{"primary", false}});
        Frames(5);
        EXPECT_FALSE(FindText("Geometry error"));
    }
}

TEST_F(OwnModel, ASheetIsPulledIntoAHill)
{
    while (auto ok = FindText("OK")) { // whatever a box says about the new file
        Tip(*ok);
        Click();
        Frames(30);
    }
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
