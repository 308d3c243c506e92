// A desktop sends a message, and a hand in the headset closes it.

#include "stage/StageTest.h"

using namespace engine;

namespace {

class MessageBoxes : public StageTest {
protected:
    MessageBoxes()
    {
        stage.Do(R"({"do":"head","position":[0,1.7,0]})");
        Frames(200); // the main scene is there, and listens
        peer.Connect("127.0.0.1", stage.Port());
    }
    void SendText(const char* title, const char* text)
    {
        peer.Send({{{"cmd", "text_on_controller"}, {"names", {title, text}}}, {}});
    }
    JsonValue Tree() { return stage.Do(R"({"do":"tree"})"); }
    bool Shows(const std::string& title)
    {
        return stage.Ask(R"({"do":"tree"})").find("\"text\":\"" + title + "\"") !=
               std::string::npos;
    }
    bool WaitFor(const std::string& title)
    {
        return FramesUntil([&] { return Shows(title); });
    }
    std::vector<double> CenterOf(const char* element)
    {
        const auto tree = Tree();
        std::vector<double> center;
        for (const auto& value : FindNode(tree, element).At("center").List())
            center.push_back(value.Number());
        return center;
    }
    void TipAt(const std::vector<double>& place, int trigger)
    {
        stage.Do(R"({"do":"hand","hand":"right","tracked":true,"trigger":)" +
                 std::to_string(trigger) + R"(,"position":[)" + std::to_string(place.at(0)) + "," +
                 std::to_string(place.at(1) + 0.006) + "," + std::to_string(place.at(2) - 0.062) +
                 "]}");
        Frames(2);
    }
};

} // namespace

TEST_F(MessageBoxes, AHandClosesWhatTheDesktopSays)
{
    SendText("Hello", "First line");
    ASSERT_TRUE(WaitFor("Hello"));
    const auto tree = Tree();
    const auto& center =
        FindNode(tree, "MessageBoxDialog").At("children").List().at(0).At("center").List();
    EXPECT_NEAR(center.at(0).Number(), 0, 1e-4);
    EXPECT_NEAR(center.at(1).Number(), 1.55, 1e-4);
    EXPECT_NEAR(center.at(2).Number(), 0.47, 1e-4);
    EXPECT_TRUE(FindNode(Tree(), "OKButton").At("shown").Bool());
    EXPECT_FALSE(FindNode(Tree(), "YesNoCancelButtons").At("shown").Bool());
    EXPECT_FALSE(FindNode(Tree(), "OKCancelButtons").At("shown").Bool());
    SendText("Second", "Another line");
    Frames(20);
    EXPECT_FALSE(Shows("Second"));

    TipAt(CenterOf("OKButton"), 0);
    TipAt(CenterOf("OKButton"), 1);
    const auto text = CenterOf("Message");
    TipAt(text, 1);
    EXPECT_TRUE(Shows("Hello"));
    TipAt(text, 0);
    EXPECT_FALSE(Shows("Hello"));
    EXPECT_TRUE(WaitFor("Second"));
}

TEST_F(MessageBoxes, StayWhenANewModelComes)
{
    SendText("Hello", "Nobody has read this yet");
    ASSERT_TRUE(WaitFor("Hello"));
    for (int model = 1; model <= 2; ++model) { // the first one also ends the first screen
        Load(peers::MakeBox());
        Frames(20);
        EXPECT_TRUE(Shows("Hello")) << "after " << model;
    }
    TipAt(CenterOf("OKButton"), 0);
    TipAt(CenterOf("OKButton"), 1);
    TipAt(CenterOf("Message"), 0);
    EXPECT_FALSE(Shows("Hello"));
}
