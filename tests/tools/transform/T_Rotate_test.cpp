#include "tools/transform/T_Rotate.h"

#include "engine/scene/Template.h"
#include "tools/snapping/FakeSectionPlane.h"
#include "tools/transform/TransformTest.h"

using namespace engine;
using peers::Json;

namespace {

// The group from 2 to 4 m, turned about its corner at the origin's side.
class RotateTest : public TransformTest<T_Rotate> {
protected:
    static constexpr Vector3d CENTER{2.003, 0.002, -0.003}, BEGINNING{4.004, 0.003, -0.002};

    void Prepare(T_Rotate& rotate) override
    {
        rotate.groupsMoveMeshPrefab = rotate.groupsCopyMeshPrefab = GroupCopy();
    }
    void LoadSelectedGroup()
    {
        Load(BoxWithGroup());
        selection().SetSelection({7}, {});
    }
    void PressCenter()
    {
        Hold(CENTER);
        Trigger(true);
        SettledFrames(2);
    }
    void Begin() // the protractor is there, and the hand at 0°
    {
        PressCenter();
        Hold(BEGINNING, 60);
        Trigger(false);
        SettledFrames(2);
    }
    void PointAt(double degrees, double distance)
    {
        const double angle = glm::radians(degrees);
        Hold({2 + distance * std::cos(angle), 0.004, distance * std::sin(angle)});
    }
    void Wheel(int steps)
    {
        for (int i = 0; i < std::abs(steps); ++i)
            tool->MoveScrollWheel(Hand(), steps > 0);
    }
    void Choose(const std::string& menu_line)
    {
        for (const PopupMenuItem& item : tool->ToolMenuCommands(Hand()))
            if (item.text == menu_line)
                item.on_click(0);
        SettledFrames(2);
    }
    struct Turned {
        int copies;
        double degrees; // of one step, about the upright axis
    };
    std::optional<Turned> End()
    {
        Click();
        for (const Json& record : Edit(50))
            if (record["cmd"] == "edit_move") {
                const auto delta = Numbers(record["delta"]);
                return Turned{record["copy"], glm::degrees(std::atan2(delta[1], delta[0]))};
            }
        return std::nullopt;
    }
};

} // namespace

TEST_F(RotateTest, StepsGetFinerTowardsTheRim)
{
    const struct {
        double pointed, distance, turned; // degrees, metres
    } cases[] = {
        {37, 0.1, 30}, {37, 0.17, 35}, {37, 0.5, 37}, {22.4, 0.1, 15}, {22.6, 0.1, 30},
    };
    LoadSelectedGroup();
    for (const auto& one : cases) {
        SCOPED_TRACE(one.pointed);
        Begin();
        PointAt(one.pointed, one.distance);
        const auto turned = End();
        ASSERT_TRUE(turned);
        EXPECT_EQ(turned->copies, 0);
        EXPECT_NEAR(turned->degrees, one.turned, 0.01);
        EXPECT_EQ(Hidden(), 0);
    }
    Begin();
    PointAt(7.4, 0.1);
    EXPECT_FALSE(End()) << "nothing has turned";
}

TEST_F(RotateTest, TypedAnglesAreDividedAsTheyAre)
{
    const struct {
        const char* typed;
        int wheel;
        double pointed, turned;
    } cases[] = {
        {"90", 0, 30, 90},   {"90", 0, -30, -90}, {"360", -4, 30, 90},
        {"270", -3, 30, 90}, {"30", 3, 30, 30},
    };
    LoadSelectedGroup();
    for (const auto& one : cases) {
        SCOPED_TRACE(one.typed);
        tool->SwitchToToolOnController(Hand());
        Begin();
        PointAt(one.pointed, 0.1);
        Wheel(one.wheel);
        Type("enter angle...", one.typed);
        const auto turned = End();
        ASSERT_TRUE(turned);
        EXPECT_EQ(turned->copies, std::abs(one.wheel));
        EXPECT_NEAR(turned->degrees, one.turned, 1e-6);
    }
}

TEST_F(RotateTest, CopiesStayWhenTheHandPassesTheFarSide)
{
    LoadSelectedGroup();
    Begin();
    Wheel(-4);
    for (double pointed : {60, 120, 170, 190})
        PointAt(pointed, 0.5);
    const auto turned = End();
    ASSERT_TRUE(turned);
    EXPECT_NEAR(turned->degrees, 47.5, 0.01);
}

TEST_F(RotateTest, OtherNumbersOfStepsDivideTheSameTurn)
{
    LoadSelectedGroup();
    Begin();
    PointAt(90, 0.1);
    Wheel(-2);
    SettledFrames(2);
    Wheel(-10);
    SettledFrames(2);
    const auto turned = End();
    ASSERT_TRUE(turned);
    EXPECT_NEAR(turned->degrees, 7.5, 0.01);
}

TEST_F(RotateTest, AChoiceInTheMenuEndsThePointing)
{
    LoadSelectedGroup();
    PressCenter();
    Choose("copy");
    EXPECT_EQ(Hint(), "↔ pick initial direction") << "there is none yet";
    Hold(BEGINNING);
    EXPECT_EQ(Hint(), "initial direction");
    Choose("divide angle in steps");
    Hold(BEGINNING, 60);
    PointAt(60, 0.1);
    EXPECT_EQ(Hint(), "rotate by 60°");
    Trigger(false);
    const auto edit = Edit();
    ASSERT_GE(edit.size(), 2u);
    EXPECT_EQ(edit[edit.size() - 2]["copy"], 2);
    EXPECT_EQ(edit.back()["op_name"], "Rotate copy");
}

TEST_F(RotateTest, AGroupThatIsPointedAtTurnsAboutItsCorner)
{
    const struct {
        const char* where;
        double x; // of the group's corner; the box ends at 1 m
        Vector3d from_corner;
    } cases[] = {
        {"beside it", 2, {0.003, 0.002, -0.003}},
        {"on its wall", 2, {-0.001, 0.006, 0.008}},
        {"where it touches a corner of the box", 1, {0.008, 0.001, -0.001}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.where);
        peers::BoxLook look;
        look.groups = {{{one.x, 0, 0}, 0.5}};
        Load(peers::MakeBox(look));
        const Vector3d corner(one.x, 0, 0);
        Carry(corner + one.from_corner, corner + Vector3d(0.5, 0, 0));
        Hold(corner + Vector3d(0, 0, 0.1));
        Click();
        const auto edit = Edit();
        ASSERT_EQ(edit.size(), 3u);
        const double place = one.x / 0.0254;
        ExpectNear(Numbers(edit[1]["delta"]),
                   {0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, place, -place, 0, 1}, 1e-6);
    }
}

TEST_F(RotateTest, AVeryShortDirectionIsOne)
{
    LoadSelectedGroup();
    PressCenter();
    PlaceModel(50000); // a hand moves by less than a hair
    Hold({2.00002 * 50000, 0, 0}, 60);
    PlaceModel(1);
    Trigger(false);
    SettledFrames(2);
    PointAt(90, 0.1);
    EXPECT_TRUE(End());
}

TEST_F(RotateTest, AnUpdateDuringTheTurnLosesNothing)
{
    const auto model = peers::MakeBox();
    Load(model);
    selection().SetSelection({22}, {});
    Hold({1.002, 1.003, 1.004});
    Trigger(true);
    SettledFrames(2);
    Hold({0.002, 1.003, 1.004}, 60);
    Trigger(false);
    SettledFrames(2);
    EXPECT_EQ(Hidden(), 5);
    const auto before = Root().geometry->current_ggeom()->RenderedGeometries();
    for (auto& frame : model.AsUpdate(0))
        peer.Send(frame);
    ASSERT_TRUE(FramesUntil([&] {
        return Root().geometry->current_ggeom()->RenderedGeometries() != before &&
               Hub().model_is_updating == false;
    }));
    selection().ClearSelection();
    Hold({1, 1.003, 0.9});
    Click();
    std::vector<int> ids;
    for (const Json& record : Edit())
        if (record.contains("id"))
            ids.push_back(record["id"]);
    std::sort(ids.begin(), ids.end());
    EXPECT_EQ(ids, (std::vector{22, 23, 24, 25, 26}));
}

TEST_F(RotateTest, TheSectionPlaneTurnsAndNothingIsSent)
{
    const FakeSectionPlane plane(AffineSpace::Plane::horizontal());
    Load(peers::MakeBox());
    tool->MoveScrollWheel(Hand(), true); // as a copy, which the plane can't become
    for (bool accepted : {true, false}) {
        *plane.moves = {};
        Hold({3, 0, 0});
        Trigger(true);
        SettledFrames(2);
        EXPECT_EQ(tool->GetStatToolName(), "T_RotateSectionPlane");
        Hold({3.5, 0, 0}, 60);
        Trigger(false);
        SettledFrames(2);
        Wheel(3);
        Hold({3, 0, 0.5});
        EXPECT_NEAR(plane.moves->placed.m00, 0, 1e-6);
        if (accepted)
            Click();
        else
            tool->Cancel();
        EXPECT_EQ(plane.moves->accepted, accepted);
        EXPECT_EQ(plane.moves->cancelled, !accepted);
        EXPECT_TRUE(Edit(20).empty());
    }
}
