// The settings page with the model's tags: what the desktop is asked to do with them.

#include "stage/HandTest.h"

class TagsPage : public HandTest {
protected:
    TagsPage()
    {
        Load(peers::MakeBox());
        peer.Send({{{"cmd", "layers"},
                    {"names", {"Layer0", "Walls", "Tiles"}},
                    {"id_list", {1, 1, 0}},
                    {"history", {"12,0:House", "13,12,2!:Roof"}}},
                   {}});
        peer.Flush();
        Take("Settings");
        Frames(10);
        Press("Tab", "Tags");
    }
    // A part of the object in which that text stands.
    void Press(const std::string& part, const std::string& text)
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
        Click();
        Frames(10);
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
