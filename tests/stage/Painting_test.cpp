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

namespace {

// The panel with the materials, opened from the toolbox.
class MaterialsPanel : public Painting {
protected:
    MaterialsPanel()
    {
        TakeRed();
        const Place from{0.3, 1.3, 0.4};
        Tip(from);
        Hand({{"primary", true}});
        Frames(5);
        const Place bucket = Find("ToolSelectionUI", "Bucket");
        Go(from, bucket);
        Frames(60); // until what belongs to it has come out
        Go(bucket, Find("ToolSelectionUI", "Materials"));
        Hand({{"primary", false}});
        Frames(30);
    }
    void Go(const Place& from, const Place& to)
    {
        for (int i = 1; i <= 40; ++i) {
            Place between;
            for (size_t axis = 0; axis < 3; ++axis)
                between[axis] = from[axis] + i / 40.0 * (to[axis] - from[axis]);
            Tip(between);
        }
    }
    std::vector<Place> FindAll(const char* root, const char* name)
    {
        std::vector<Place> found;
        InTree(Json{{"do", "tree"}, {"root", root}}.dump(), [&](const engine::JsonValue& object) {
            if (object.At("name").Text() == name)
                found.push_back(PlaceOf(object));
        });
        return found;
    }
    Place Find(const char* root, const char* name, size_t i = 0)
    {
        return FindAll(root, name).at(i);
    }
    void Touch(Place place)
    {
        place[2] -= 0.01;
        Tip(place);
    }
};

} // namespace

TEST_F(MaterialsPanel, AMaterialThatIsClickedPaints)
{
    Touch(Find("MaterialsDialog", "Material", 2));
    Click();
    Tip({0.5, 0.5, -1});
    EXPECT_EQ(Hint(), "paint face");
    Click();
    EXPECT_EQ(PaintEdit(), (std::vector<Json>{PickFace(23), PaintWith("Blue", 1), Apply("Paint")}));
}

TEST_F(MaterialsPanel, OneDragOfASliderIsOneEdit)
{
    Touch(Find("MaterialsDialog", "Edit Tab"));
    Click();
    Frames(30);
    const auto green = Find("EditMaterialDialog", "G");
    peer.Received();
    Place hand{green[0] - 0.02, green[1] - 0.006, green[2]};
    Touch(hand);
    Trigger(true);
    for (int i = 0; i < 20; ++i) {
        hand[0] += 0.001;
        Touch(hand);
        EXPECT_FALSE(peer.Wait({{"cmd", "edit_color_material"}}, 0));
    }
    Trigger(false);
    Frames(10);
    const auto edit = peer.Wait({{"cmd", "edit_color_material"}}, 5);
    ASSERT_TRUE(edit);
    EXPECT_EQ(edit->record["name"], "Red");
    EXPECT_EQ(edit->record["color"].get<int>() & 0xff00ff, 255);
    EXPECT_NE(edit->record["color"], 255);
    EXPECT_TRUE(peer.Wait(Apply("Edit Material"), 5));
    EXPECT_FALSE(peer.Wait({{"cmd", "edit_color_material"}}, 0));
}
