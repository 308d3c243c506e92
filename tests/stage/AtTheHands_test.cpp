// What stands at the hands while they work, from outside.

#include "stage/HandTest.h"

using namespace engine;

namespace {

class AtTheHands : public HandTest {
protected:
    AtTheHands() { Load(peers::MakeBox()); }

    int PointersInTheModel()
    {
        int shown = 0;
        InTree(R"({"do":"tree","root":"Model"})", [&](const JsonValue& object) {
            for (const auto& component : object.At("components").List())
                shown += component.At("type").Text().starts_with("O_Pointer") &&
                         object.At("shown").Bool();
        });
        return shown;
    }
};

} // namespace

TEST_F(AtTheHands, AMenuIsNotCoveredByPointersAndLeavesTheLength)
{
    Take("T_Pencil");
    Tip({0.005, 0.003, -0.004});
    Trigger(true);
    Tip({0.3, 0.1, -0.1});
    Frames(60);
    const int before = PointersInTheModel();
    EXPECT_GT(before, 0);
    Menu();
    ASSERT_TRUE(FindText("set length..."));
    EXPECT_EQ(PointersInTheModel(), 0);
    EXPECT_TRUE(FindText(" mm"));

    Tip({0.5, 0.1, -0.1}); // beside the menu: the button closes it, and chooses no line
    Menu();
    ASSERT_FALSE(FindText("set length..."));
    EXPECT_GE(PointersInTheModel(), before);
    EXPECT_TRUE(FindText(" mm"));
}
