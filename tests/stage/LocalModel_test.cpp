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
