// The tree of the model's groups, and what the settings say about them.

#include "stage/PageTest.h"

namespace {

class OutlinerPage : public PageTest {
protected:
    OutlinerPage() : PageTest("Outliner") {}

    std::vector<double> MoveOnto(const std::string& line, const std::string& target)
    {
        const auto from = FindText(line), to = FindText(target);
        EXPECT_TRUE(from && to);
        Tip(*from);
        Drag(*to);
        for (const Json& record : Edit())
            if (record["cmd"] == "edit_hierarchy_move") {
                EXPECT_EQ(record["cdef1_id"], 0);
                EXPECT_EQ(record["cdef2_id"], 1);
                EXPECT_EQ(record["id"], 54);
                return record["center"];
            }
        return {};
    }
};

} // namespace

TEST_F(OutlinerPage, ADraggedGroupStaysWhereItIsAlsoBesideAnOpenedOne)
{
    const std::vector<double> in_hall{0.5, 0, 0, 0, 0, 0.5, 0, 0, 0, 0, 0.5, 0, 118.110, 0, 0, 1};
    const auto near = testing::Pointwise(testing::DoubleNear(0.01), in_hall);
    EXPECT_THAT(MoveOnto("Chair", "Hall"), near);

    Press("▷");
    Press("Table"); // opens the hall, since the table lies in it
    EXPECT_TRUE(FramesUntil([&] { return FindText("<b>Hall</b>").has_value(); }));
    EXPECT_THAT(MoveOnto("Chair", "Hall"), near);

    Press("Entity info");
    EXPECT_TRUE(FramesUntil([&] {
        return FindText("total in current group:\n    faces: 12\n    edges: 24").has_value();
    }));
    Press("Outliner");
    Press("Model"); // closes it
    EXPECT_TRUE(FramesUntil([&] { return !FindText("<b>Hall</b>"); }));
    Press("Entity info");
    EXPECT_TRUE(FramesUntil(
        [&] { return FindText("total in model:\n    faces: 25\n    edges: 52").has_value(); }));
}

TEST_F(OutlinerPage, NothingIsMovedIntoAGroupThatTheDesktopRemovesMeanwhile)
{
    Tip(FindText("Chair").value());
    Trigger(true);
    Tip(FindText("Hall").value());
    peer.SendModel(peers::MakeBox(), {}, {}, true);
    peer.Flush();
    Frames(30);
    Trigger(false);
    EXPECT_TRUE(FramesUntil([&] { return !FindText("Hall"); }));
    EXPECT_FALSE(peer.Wait({{"cmd", "edit_hierarchy_move"}}, 0.5));
}

TEST_F(OutlinerPage, ADraggedGroupStaysWhereItIsThoughTheDesktopMovesItsNewPlaceMeanwhile)
{
    peers::Block shelf{.at = {2, 0, 0}, .attrs = {"name", "Shelf"}};
    const peers::Block drawer{.at = {0, 0, 0}, .inside = 0},
        cup{.at = {6, 0, 0}, .attrs = {"name", "Cup"}};
    Load(peers::MakeBlocks({shelf, drawer, cup}));
    ASSERT_TRUE(FramesUntil([&] { return FindText("Cup").has_value(); }));
    Tip(FindText("Cup").value());
    Trigger(true);
    Tip(FindText("Shelf").value());
    shelf.at = {2, 3, 0};
    peer.SendModel(peers::MakeBlocks({shelf, drawer, cup}), {}, {}, true);
    peer.Flush();
    Frames(30);
    Trigger(false);
    const auto edit = Edit();
    ASSERT_FALSE(edit.empty());
    const std::vector<double> center = edit[0]["center"];
    EXPECT_NEAR(center.at(12), 157.48, 0.01);
    EXPECT_NEAR(center.at(13), -118.11, 0.01);
}

class EntityPage : public PageTest {
protected:
    EntityPage() : PageTest("Outliner", {}, Room()) {}

    static peers::Model Room() { return peers::MakeBlocks({Table(), {.at = {4, 0, 0}}}); }
    static peers::Block Table()
    {
        return {.at = {2, 0, 0},
                .attrs = {"name", "Dining <i>table</i>", "volume", "about 1 < 2", "**Wood", "",
                          "***Kind", "Oak"}};
    }
};

TEST_F(EntityPage, SaysWhatTheDesktopHasWrittenAboutAComponent)
{
    Press("table");
    Press("Entity info");
    EXPECT_TRUE(FramesUntil([&] { return FindText("faces: 6\nedges: 12").has_value(); }));
    for (const char* words : {"component", "about 1", "Wood", "Kind", "Oak"})
        EXPECT_TRUE(FindText(words)) << words;
}

TEST_F(EntityPage, ALineIsStillPressedWhenTheDesktopEditsMeanwhile)
{
    Tip(FindText("table").value());
    Trigger(true);
    peer.SendModel(peers::MakeBlocks({Table(), {.at = {4, 0, 0}}, {.at = {6, 0, 0}}}), {}, {},
                   true);
    peer.Flush();
    Frames(30);
    Trigger(false);
    Press("Entity info");
    EXPECT_TRUE(FramesUntil([&] { return FindText("faces: 6\nedges: 12").has_value(); }));
}
