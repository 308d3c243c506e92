// Hands paint and take materials, and the desktop answers.

#include "stage/HandTest.h"

using peers::SamplesLook;

namespace {

class Painting : public HandTest {
protected:
    explicit Painting(std::vector<std::string> arguments = {}) : HandTest(std::move(arguments))
    {
        Load(peers::MakeSamples());
        Take("T_Bucket");
    }
    void TakeRed()
    {
        Tip({0.5, 1.005, 0.5});
        Click();
    }
    static Json Apply(const char* name)
    {
        return {{"cmd", "apply"}, {"op_name", name}, {"selected", 0}};
    }
    static Json PaintWith(const char* name, int id, const char* file = "")
    {
        return {{"cmd", "edit_paint"},
                {"matname", name},
                {"matid", id},
                {"matextfile", file},
                {"v_list", Json::array()}};
    }
    // Without the context of the edit, which other tests look at.
    std::vector<Json> PaintEdit()
    {
        std::vector<Json> edit = Edit();
        std::erase_if(edit, [](const Json& record) { return record["cmd"] == "edit_set_ctx"; });
        return edit;
    }
    // A request that the desktop always gets comes behind all edits.
    bool AnyEditSent()
    {
        Frames(30);
        const auto records = peer.Received();
        return std::ranges::any_of(records, [](const peers::Frame& frame) {
            return frame.record.at("cmd").get<std::string>().starts_with("edit_");
        });
    }
    static Json PickFace(int id) { return {{"cmd", "edit_pick_face"}, {"id", id}}; }
    static Json PickGroup(int id) { return {{"cmd", "edit_pick_group"}, {"id", id}}; }
    static Json PickInside(std::vector<int> ids)
    {
        return {{"cmd", "edit_pick_subface"}, {"id_list", ids}};
    }
};

class PaintingInsideGroups : public Painting {
protected:
    PaintingInsideGroups() : Painting({"--set", "unity_paint_whole_groups=0"}) {}
};

} // namespace

TEST_F(Painting, TakesAMaterialAndPaintsAWallWithIt)
{
    Tip({0.5, 1.005, 0.5});
    EXPECT_EQ(Hint(), "sample material 'Red'");
    Click();
    EXPECT_EQ(Hint(), "got 'Red'");
    Tip({0.5, 0.5, -1});
    EXPECT_EQ(Hint(), "paint face");
    Click();
    EXPECT_EQ(PaintEdit(), (std::vector<Json>{PickFace(23), PaintWith("Red", 0), Apply("Paint")}));
    Answer(peers::MakeSamples({.wall = SamplesLook::RED}));
    Click();
    EXPECT_FALSE(AnyEditSent()) << "it is red already";
}

TEST_F(Painting, PaintsAComponentAsAWhole)
{
    TakeRed();
    Tip({2.5, 0.5, -1});
    EXPECT_EQ(Hint(), "paint component");
    Click();
    EXPECT_EQ(PaintEdit(), (std::vector<Json>{PickGroup(41), PaintWith("Red", 0), Apply("Paint")}));
}

TEST_F(PaintingInsideGroups, PaintsTheFaceInAllPlacesOfTheComponent)
{
    TakeRed();
    Tip({2.5, 0.5, -1});
    EXPECT_EQ(Hint(), "paint face inside group/component");
    Click();
    EXPECT_EQ(PaintEdit(),
              (std::vector<Json>{PickInside({41, 31}), PickInside({42, 31}), PickInside({43, 31}),
                                 PaintWith("Red", 0), Apply("Paint")}));
}

TEST_F(Painting, KeepsWhatItHasMetWhenAnAnswerComesMeanwhile)
{
    TakeRed();
    Tip({0.5, 0.5, -1});
    Trigger(true);
    peer.SendModel(peers::MakeSamples(), {}, {}, true);
    peer.Flush();
    Frames(30);
    Tip({2.5, 0.5, -1});
    Frames(10);
    Trigger(false);
    EXPECT_EQ(PaintEdit(), (std::vector<Json>{PickFace(23), PickGroup(41), PaintWith("Red", 0),
                                              Apply("Paint")}));
}
