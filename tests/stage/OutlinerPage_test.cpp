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
