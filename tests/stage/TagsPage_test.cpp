// The settings page with the model's tags: what the desktop is asked to do with them.

#include "stage/HandTest.h"

class TagsPage : public HandTest {
protected:
    TagsPage()
    {
        Load(peers::MakeBox({.groups = {{{0.2, 0.8, 1}, 0.3}, {{0.6, 0.8, 1}, 0.3}}}));
        SendTags();
        Take("Settings");
        Frames(10);
        Press("Tab", "Tags");
    }
    void SendTags()
    {
        peer.Send({{{"cmd", "layers"},
                    {"names", {"Layer0", "Walls", "Tiles"}},
                    {"id_list", {1, 1, 0}},
                    {"history", {"12,0:House", "13,12,2!:Roof"}}},
                   {}});
        peer.Flush();
    }
    // A part of the object in which that text stands.
    void Press(const std::string& part, const std::string& text)
    {
        Touch(part, text);
        Click();
        Frames(10);
    }
    void Touch(const std::string& part, const std::string& text)
    {
        std::optional<Place> place;
        InTree(R"({"do":"tree"})", [&](const engine::JsonValue& object) {
            bool has_text = false;
            for (const auto& child : object.At("children").List())
                has_text |= child.At("shown").Bool() && TextOf(child) == text;
            if (has_text)
                Below(object, [&](const engine::JsonValue& below) {
                    if (below.At("name").Text() == part || (part == "Tab" && TextOf(below) == text))
                        place = PlaceOf(below);
                });
        });
        ASSERT_TRUE(place) << text << " has no " << part;
        Tip(*place);
    }
    std::vector<std::string> Sent() // what the edit consists of
    {
        std::vector<std::string> sent;
        for (const Json& record : Edit())
            if (const std::string cmd = record.at("cmd"); cmd.find("layer") != cmd.npos)
                sent.push_back(cmd + " " +
                               (record.contains("id") ? record.at("id").dump()
                                                      : record.value("name", std::string())) +
                               " " + record.value("op", std::string()));
        return sent;
    }
};

TEST_F(TagsPage, ShowsAHiddenTagWithItsFoldersWhenNotesGetIt)
{
    using Strings = std::vector<std::string>;
    Press("Expand", "House");
    Press("Expand", "Roof");
    Press("Visible", "Walls");
    EXPECT_EQ(Sent(), Strings{"edit_change_layer Walls hide"});
    Press("Notes", "Tiles");
    EXPECT_EQ(Sent(), (Strings{"edit_change_layer Tiles show", "edit_change_layer_folder 13 show",
                               "edit_change_layer_folder 12 show"}));
}

TEST_F(TagsPage, ABoxIsStillPressedWhenTheDesktopAnswersMeanwhile)
{
    Touch("Visible", "Walls");
    Trigger(true);
    SendTags();
    Frames(10);
    Trigger(false);
    EXPECT_EQ(Sent(), std::vector<std::string>{"edit_change_layer Walls hide"});
}

TEST_F(TagsPage, DeletesATagFromItsMenu)
{
    Press("Knob", "Walls");
    Press("Tab", "delete tag, delete content");
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 2u);
    EXPECT_EQ(edit[0].at("cmd"), "edit_delete_layer");
    EXPECT_EQ(edit[0].at("name"), "Walls");
    EXPECT_EQ(edit[0].at("remove_geometry"), 1);
}

TEST_F(TagsPage, GivesATagToTheGroupsThatTheLaserPasses)
{
    const Json first{{"cmd", "edit_pick_group"}, {"id", 41}},
        second{{"cmd", "edit_pick_group"}, {"id", 42}},
        change{{"cmd", "edit_change_layer"}, {"name", "Walls"}, {"op", "apply"}};
    const Place at_first{0.35, 1.2, 0.4}, at_second{0.75, 1.2, 0.4};
    auto apply = [](int selected) {
        return Json{{"cmd", "apply"}, {"op_name", "Apply tag"}, {"selected", selected}};
    };
    Press("Group", "Walls");
    EXPECT_TRUE(FindText("Sweep over"));
    Tip(at_second);
    EXPECT_EQ(Hint(), "apply tag 'Walls'");
    Tip(at_first);
    Trigger(true);
    for (const Place& to : {at_second, at_first}) { // twice over the first
        Tip(to);
        Frames(10);
    }
    Trigger(false);
    EXPECT_EQ(Edit(), (std::vector<Json>{first, second, change, apply(0)}));
    EXPECT_FALSE(FindText("Sweep over"));

    // One of the selected groups stands for all.
    Take("T_LaserSelect");
    for (const Place& at : {at_first, at_second}) {
        Tip(at);
        Frames(10);
        Click();
    }
    Press("Group", "Walls");
    Tip(at_second);
    Frames(10);
    Trigger(true);
    Frames(10);
    Trigger(false);
    const std::vector<Json> edit = Edit();
    EXPECT_THAT(edit, testing::IsSupersetOf({first, second, change, apply(1)}));
}
