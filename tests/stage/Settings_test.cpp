// The settings, as a person uses them.

#include "stage/HandTest.h"

namespace {

class Settings : public HandTest {
protected:
    Settings() { Load(peers::MakeBox()); }

    engine::JsonValue Control(const std::string& name) // of the dialog that is open
    {
        engine::JsonValue control;
        InTree(R"({"do":"tree","root":"SettingsDialog"})", [&](const engine::JsonValue& object) {
            if (object.At("name").Text() == name && object.At("shown").Bool())
                control = object;
        });
        return control;
    }
    bool IsOn(const std::string& toggle)
    {
        bool on = false;
        Below(Control(toggle), [&](const engine::JsonValue& object) {
            for (const auto& component : object.At("components").List())
                if (component.At("type").Text() == "Toggle")
                    on = component.At("value").Bool();
        });
        return on;
    }
    void Press(const std::string& name)
    {
        Tip(PlaceOf(Control(name)));
        Click();
        Frames(5);
    }
};

} // namespace

TEST_F(Settings, FollowTheDesktopUntilTheUserHidesTheEdges)
{
    Take("Settings");
    EXPECT_TRUE(IsOn("Follow"));
    ASSERT_TRUE(IsOn("Edges"));
    Press("Edges");
    EXPECT_FALSE(IsOn("Edges"));
    EXPECT_FALSE(IsOn("Follow"));
    Press("Follow");
    EXPECT_TRUE(IsOn("Edges")) << "as on the desktop again";
}
