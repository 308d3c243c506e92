#include "tools/transform/T_Scale.h"

#include "engine/scene/Template.h"
#include "tools/transform/TransformTest.h"

using namespace engine;
using peers::Json;

namespace {

// Of the group from 2 to 4 m, which is drawn half as large.
class ScaleTest : public TransformTest<T_Scale> {
protected:
    static constexpr Vector3d SIDE{4.003, 1.002, 0.998}, CORNER{4.002, 2.003, 2.001};

    void Prepare(T_Scale& scale) override
    {
        scale.groupsMoveMeshPrefab = GroupCopy();
        auto handle = SceneObject::Create("Handle");
        handle->transform->SetLocalScale(Vector3(0.02f));
        scale.scaleBoxPrefab = handle->Add<O_Pointer>();
    }
    void LoadSelectedGroup(const peers::Model& model = BoxWithGroup())
    {
        Load(model);
        selection().SetSelection({7}, {});
    }
    void Take(const Vector3d& handle)
    {
        Hold(handle);
        Trigger(true);
        SettledFrames(2);
    }
    std::string Label()
    {
        std::string text;
        for (auto& label : Root().object->Below<O_TextHint>())
            text = label->ui_text->text;
        return text;
    }
    std::vector<double> Factors(int frames = 200) // across, up, into the picture
    {
        for (const Json& record : Edit(frames))
            if (record["cmd"] == "edit_move") {
                const auto delta = Numbers(record["delta"]);
                return {delta[0], delta[10], delta[5]};
            }
        return {};
    }
};

} // namespace

TEST_F(ScaleTest, HalfStepsCatchAndNothingBecomesFlat)
{
    const struct {
        Vector3d taken, to;
        const char* label;
        std::vector<double> factors;
    } cases[] = {
        {SIDE, {5.98, 1.002, 0.998}, "2×", {2, 1, 1}},
        {SIDE, {4.6, 1.002, 0.998}, "~ 1.30×", {1.3, 1, 1}},
        {SIDE, {1.02, 1.002, 0.998}, "-0.5×", {-0.5, 1, 1}},
        {SIDE, {2, 1.002, 0.998}, "~ 0.01×", {0.01, 1, 1}},
        {CORNER, {5.96, 4.06, 4}, "2×", {2, 2, 2}},
        {CORNER, {4, 4, 2}, "1 × 1 × 2", {1, 2, 1}},
    };
    LoadSelectedGroup();
    for (const auto& one : cases) {
        SCOPED_TRACE(one.label);
        Take(one.taken);
        Hold(one.to, 60);
        EXPECT_EQ(Label(), one.label);
        EXPECT_GT(Hidden() + int(Root().object->Below<MeshHolder>().size()), 0);
        Trigger(false);
        ExpectNear(Factors(), one.factors, 1e-6);
    }
}

TEST_F(ScaleTest, TheOtherHandTypesAtTheLabel)
{
    const struct {
        const char *typed, *label;
        double factor;
    } cases[] = {
        {"*1.13", "1.13×", 1.13},
        {"*1.234", "~ 1.23×", 1.234},
        {"1", "0.5×", 0.5}, // metres in the model, where it is 2 m wide
    };
    LoadSelectedGroup();
    for (const auto& one : cases) {
        SCOPED_TRACE(one.typed);
        Take(SIDE);
        Hold({4.6, 1.002, 0.998}, 60);
        Ref<O_TextHint> label;
        for (auto& found : Root().object->Below<O_TextHint>())
            label = found;
        ASSERT_TRUE(label);
        left().tracked = true;
        MoveTo(Vector3d(label->GetClickZone().center), 0);
        SettledFrames(3);
        Trigger(true, 0);
        SettledFrames(2);
        auto keypad = PopupDialogsContainer::GetDialog<DistanceKeypad>();
        ASSERT_TRUE(keypad);
        EXPECT_TRUE(Edit(20).empty());
        Trigger(false, 0);
        keypad->inputField->Set(one.typed);
        keypad->ClickM();
        MoveTo({0, 0, 0}, 0);
        SettledFrames(5);
        left().tracked = false;
        EXPECT_EQ(Label(), one.label);
        Trigger(false);
        ExpectNear(Factors(), {one.factor, 1, 1}, 1e-9);
    }
}

TEST_F(ScaleTest, TheOriginalStaysHiddenWhenAnotherHandleIsToStay)
{
    LoadSelectedGroup();
    Take(SIDE);
    left().tracked = true;
    MoveTo({3, 1, 1}, 0);
    SettledFrames(60); // it is a drag, no click
    Trigger(true, 0);
    SettledFrames(2);
    Trigger(false, 0);
    Hold({5, 1.002, 0.998}, 60);
    EXPECT_EQ(HiddenInGroups(), 6);
    Trigger(false);
    const auto edit = Edit();
    ASSERT_GE(edit.size(), 2u);
    EXPECT_NEAR(edit[edit.size() - 2]["delta"][12], -3 / 0.0254, 1e-6) << "about the centre";
}

TEST_F(ScaleTest, TheMenuScalesWithoutADrag)
{
    LoadSelectedGroup();
    Hold({1, 3, 1});
    Type("enter scale...", "*2");
    ExpectNear(Factors(), {2, 2, 2}, 1e-9);

    for (const bool still_selected : {true, false}) { // once the last edit's answer has come
        for (const PopupMenuItem& item : tool->ToolMenuCommands(Hand()))
            if (item.text == "enter scale...")
                item.on_click(0);
        SettledFrames(3);
        for (int update = 0; update < 2; ++update)
            selection().UpdateComplete(false);
        if (still_selected)
            selection().SetSelection({7}, {});
        auto keypad = PopupDialogsContainer::GetDialog<DistanceKeypad>();
        ASSERT_TRUE(keypad);
        keypad->inputField->Set("*2");
        keypad->ClickM();
        EXPECT_EQ(Factors(50).empty(), !still_selected);
    }
}

TEST_F(ScaleTest, APressBesideTheBoxScalesEvenly)
{
    LoadSelectedGroup();
    const Vector3d center{3, 1, 1};
    const struct {
        double from, to, factor; // metres to the left of the centre
    } cases[] = {{2, 1.92, 0}, {2, 2, 0}, {2, 3, 1.5}, {2, 0.01, 0.05}, {2, -2.6, 1.3}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.to);
        Take(center - Vector3d(one.from, 0, 1.2));
        Hold(center - Vector3d(one.to, 0, 1.2 * one.to / one.from), 60);
        Trigger(false);
        const double f = one.factor;
        if (f == 0)
            EXPECT_TRUE(Factors(30).empty()) << "as it was";
        else
            ExpectNear(Factors(), {f, f, f}, 1e-6);
    }
}

TEST_F(ScaleTest, AnUpdateDuringTheDragLosesNothing)
{
    const auto model = peers::MakeBox();
    Load(model);
    selection().SetSelection({22}, {});
    Take({1.002, 1.003, 0.499});
    Hold({2.003, 1.003, 0.499}, 60);
    const auto before = Root().geometry->current_ggeom()->RenderedGeometries();
    for (auto& frame : model.AsUpdate(0))
        peer.Send(frame);
    ASSERT_TRUE(FramesUntil([&] {
        return Root().geometry->current_ggeom()->RenderedGeometries() != before &&
               Hub().model_is_updating == false;
    }));
    selection().ClearSelection();
    SettledFrames(3);
    Trigger(false);
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 3u);
    EXPECT_EQ(edit[0], (Json{{"cmd", "edit_pick_face"}, {"id", 22}}));
    EXPECT_NEAR(edit[1]["delta"][0], 2, 1e-9);
    EXPECT_EQ(edit[2], (Json{{"cmd", "apply"}, {"op_name", "Scale"}, {"selected", 1}}));
}

TEST_F(ScaleTest, AClickedThingIsScaledOnceInPlaceOfTheSelection)
{
    Load(BoxWithGroup());
    Hold({2.5, 1.4, -0.004});
    EXPECT_EQ(Hint(), "scale group");
    Click();
    Take(SIDE);
    Hold({6, 1.002, 0.998}, 60);
    Trigger(false);
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 3u);
    EXPECT_EQ(edit[0], (Json{{"cmd", "edit_pick_group"}, {"id", 7}}));
    EXPECT_EQ(edit[2]["selected"], 0);
    Hold(SIDE);
    EXPECT_NE(Hint(), "scale along axis");
}

TEST_F(ScaleTest, ABusyGeometryGivesNoBoxButNoWaitEither)
{
    LoadSelectedGroup();
    Hold({0, 3, 0});
    tool->DeactivateLocalSelection(); // measures anew
    MoveTo(SIDE);
    EXPECT_TRUE(FramesGoOnWhileTheModelIsBusy(3));
    EXPECT_NE(Hint(), "scale along axis");
    SettledFrames(3);
    EXPECT_EQ(Hint(), "scale along axis");
}

TEST_F(ScaleTest, TheBoxHoldsNestedGroupsExactly)
{
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    auto& top = writer.AddDefinition("top").content;
    auto& outer = writer.AddDefinition("outer");
    auto& inner = writer.AddDefinition("inner");
    inner.content.AddPolygon({{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}});
    outer.content.AddGroup(inner.id, peers::Placement::At({5, 0, 0}, 45, 1));
    outer.content.AddGroup(inner.id, peers::Placement::At({1, 0, 0}, 0, 1));
    top.next_id = 7;
    top.AddGroup(outer.id, peers::Placement::At({0, 0, 0}, 0, 1));
    Load(writer.Finish());
    selection().SetSelection({7}, {});
    auto access = Root().geometry->WaitReadAccess();
    const auto box =
        ScaleBox::Around(selection().currently_selected.ToArray(), Matrix4x4d::identity, *access);
    ASSERT_TRUE(box);
    const Vector3d low = box->InModel({-1, -1, -1}), high = box->InModel({1, 1, 1});
    const double diagonal = std::numbers::sqrt2 / 2;
    EXPECT_NEAR(std::min(low.x, high.x), 1, 1e-9);
    EXPECT_NEAR(std::max(low.x, high.x), 5 + diagonal, 1e-9);
    EXPECT_NEAR(std::max(low.z, high.z), 1, 1e-9);
}

TEST_F(ScaleTest, NothingStaysAfterADrag)
{
    LoadSelectedGroup();
    auto live = [] {
        return std::array{LiveCount<SceneObject>(), LiveCount<Mesh>(), LiveCount<Material>()};
    };
    std::array<int, 3> before{};
    for (int i = 0; i < 10; ++i) {
        Take(SIDE);
        Hold({6, 1.002, 0.998}, 60);
        Trigger(false);
        EXPECT_FALSE(Factors().empty());
        peer.Send({{{"cmd", "cancelwait"}, {"id", i + 1}}, {}});
        SettledFrames(10);
        if (i == 4)
            before = live();
    }
    // The last answer may still be on its way.
    EXPECT_TRUE(FramesUntil([&] { return std::ranges::equal(live(), before, std::less_equal()); }));
}
