// The settings list the model's components, and a hand places one of them.

#include "stage/PageTest.h"

namespace {

constexpr double L = 39.37007874015748; // a metre in inches

class ComponentsPage : public PageTest {
protected:
    ComponentsPage() : PageTest("Components", {Components()}) {}

    static Json Components(int beta = 8)
    {
        Json boxes = Json::array();
        for (int i = 0; i < 3; ++i) // a metre each, held by the middle of the floor
            for (double value : {0.0, 0.0, 0.0, L, L, L, L / 2, L / 2, 0.0})
                boxes.push_back(value);
        return {{"cmd", "components"},
                {"names", {"beta", "Alpha", "gamma", "without a size"}},
                {"id_list", {beta, 3, 9, 10}},
                {"transform", boxes}};
    }
};

} // namespace

TEST_F(ComponentsPage, AChosenComponentStandsWhereTheHandPutsIt)
{
    const auto alpha = FindText("Alpha"), beta = FindText("beta"), gamma = FindText("gamma");
    ASSERT_TRUE(alpha && beta && gamma);
    EXPECT_GT((*alpha)[1], (*beta)[1]);
    EXPECT_GT((*beta)[1], (*gamma)[1]);
    EXPECT_FALSE(FindText("without a size"));

    const peers::Bytes red =
        peers::Png(64, 64, [](int, int) { return peers::Pixel{200, 40, 30, 255}; });
    for (int id : {9, 8, 3}) { // the line built last comes first
        std::optional<peers::Frame> asked;
        FramesUntil([&] { return bool(asked = peer.Wait({{"cmd", "component_image"}}, 0)); });
        ASSERT_TRUE(asked);
        EXPECT_EQ(asked->record["cdef_id"], id);
        peer.Send({{{"cmd", "component_thumbnail"}, {"id", id}}, red});
        peer.Flush();
    }

    Press("Alpha");
    Tip({3, 1, -2});
    EXPECT_TRUE(Hint().starts_with("place component"));
    Click();
    const std::vector<Json> edit = Edit();
    ASSERT_GE(edit.size(), 2u);
    const Json& add = edit[edit.size() - 2];
    EXPECT_EQ(add["cmd"], "edit_add_component");
    EXPECT_EQ(add["cdef_id"], 3);
    const double expected[] = {2.5 * L, -2.5 * L, L};
    for (size_t axis = 0; axis < 3; ++axis)
        EXPECT_NEAR(add["center"][axis].get<double>(), expected[axis], 0.01);
    EXPECT_EQ(edit.back(),
              (Json{{"cmd", "apply"}, {"op_name", "Place component"}, {"selected", 1}}));

    constexpr int SLOWLY = 60; // frames
    Tip(*alpha);
    Trigger(true);
    Frames(SLOWLY);
    Trigger(false);
    Tip({3, 1, -2});
    EXPECT_TRUE(Hint().starts_with("place component"));
    Load(peers::MakeHouse()); // the tool ends with the model
    EXPECT_FALSE(Hint().starts_with("place component"));
}

TEST_F(ComponentsPage, SelectsAllPlacesOfAComponentAndReplacesThem)
{
    OpenMenuOf("Alpha");
    Press("select instances (2)");
    OpenMenuOf("beta");
    EXPECT_TRUE(FindText("select instances"));
    EXPECT_FALSE(FindText("select instances ("));
    Press("replace selected");
    std::vector<std::string> edit;
    for (const Json& record : Edit())
        edit.push_back(record["cmd"].get<std::string>() + " " +
                       (record.contains("id") ? record["id"].dump() : record.value("name", "")));
    EXPECT_THAT(edit, testing::IsSupersetOf({"edit_pick_group 53", "edit_pick_group 54",
                                             "edit_replace_instances beta"}));
}

TEST_F(ComponentsPage, NothingIsPutIntoItself)
{
    constexpr int HALL = 1;
    peer.Send({Components(HALL), {}});
    peer.Flush();
    Press("Outliner");
    Press("▷");
    Press("Table"); // opens the hall, since the table lies in it
    EXPECT_TRUE(FramesUntil([&] { return FindText("<b>Hall</b>").has_value(); }));
    Press("Components");
    const auto line = FindText("beta");
    ASSERT_TRUE(line);
    Tip(*line);
    Trigger(true);
    Frames(20);
    EXPECT_FALSE(FindText("into itself")) << "the same press would answer the box";
    Trigger(false);
    Frames(20);
    EXPECT_TRUE(FindText("Cannot insert a component into itself"));
    EXPECT_FALSE(peer.Wait({{"cmd", "edit_add_component"}}, 0));
}
