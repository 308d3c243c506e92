// The menu of a tool in use, and what it leaves of the picture.

#include "stage/HandTest.h"

class ToolMenu : public HandTest {
protected:
    int Pointers() // that one sees in the model
    {
        int count = 0;
        InTree(R"({"do":"tree","root":"Model"})", [&](const engine::JsonValue& object) {
            if (object.At("shown").Bool())
                for (const auto& component : object.At("components").List())
                    count += component.At("type").Text().starts_with("O_Pointer");
        });
        return count;
    }
    int SidesNamed()
    {
        int parts = 0; // each name also shines through what hides it
        InTree(R"({"do":"tree","root":"Model"})", [&](const engine::JsonValue& object) {
            const auto text = TextOf(object);
            parts += object.At("shown").Bool() &&
                     (text == "length" || text == "width" || text == "height");
        });
        return parts / 2;
    }
};

TEST_F(ToolMenu, HasNoPointersBeforeItAndKeepsTheLength)
{
    const std::string length = "600 mm";
    Load(peers::MakeBox());
    Take("T_Pencil");
    Tip({0.005, 0.003, -0.004});
    Click();
    const Place end{-0.603, 0.002, 0.001};
    Tip(end);
    EXPECT_GT(Pointers(), 0);
    EXPECT_TRUE(FindText(length));
    Menu();
    EXPECT_TRUE(FindText("set length..."));
    EXPECT_EQ(Pointers(), 0);
    EXPECT_TRUE(FindText(length));
    Tip({-0.8, 0.5, -0.5}); // beside it, or the press would choose a line
    Menu();
    Tip(end);
    EXPECT_FALSE(FindText("set length..."));
    EXPECT_GT(Pointers(), 0);
    EXPECT_TRUE(FindText(length));
}

TEST_F(ToolMenu, IsNotCoveredByALengthBesideTheHand)
{
    const std::string length = "100 mm";
    Load(peers::MakeBox());
    stage.Do(R"({"do":"head","tracked":true,"position":[0,1.6,0]})");
    Take("T_Circle");
    Tip({0.1, 1.3, 0.4});
    Click();
    Tip({0.2, 1.3, 0.4});
    EXPECT_TRUE(FindText(length));
    Menu();
    ASSERT_TRUE(FindText("set radius..."));
    EXPECT_FALSE(FindText(length));
    Tip({0.6, 1.3, 0.4}); // beside it
    Menu();
    ASSERT_FALSE(FindText("set radius..."));
    Tip({0.2, 1.3, 0.4});
    EXPECT_TRUE(FindText(length));
}

TEST_F(ToolMenu, NamesTheSidesOfARectangleBesideIt)
{
    Load(peers::MakeBox());
    stage.Do(R"({"do":"head","tracked":true,"position":[0,1.6,0],"rotation":[25,0,0]})");
    Take("T_Rectangle");
    Tip({-0.1, 1.3, 0.4});
    Click();
    Tip({0.15, 1.15, 0.45});
    ASSERT_TRUE(FindText("292 mm")); // so long that it would reach over the menu
    Menu();
    ASSERT_TRUE(FindText("set width..."));
    EXPECT_EQ(SidesNamed(), 2);
}

TEST_F(ToolMenu, NamesTheSidesOfABoxAlsoWhereTheyReachOverItsRim)
{
    Load(peers::MakeBox());
    stage.Do(R"({"do":"head","tracked":true,"position":[0,1.6,0],"rotation":[25,0,0]})");
    Take("T_Box");
    Tip({-0.1, 1.3, 0.4});
    Click();
    Tip({0.15, 1.15, 0.55});
    Menu();
    ASSERT_TRUE(FindText("set width..."));
    EXPECT_EQ(SidesNamed(), 3);
}
