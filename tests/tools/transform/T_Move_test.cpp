#include "tools/transform/T_Move.h"

#include "engine/scene/Template.h"
#include "tools/snapping/FakeSectionPlane.h"
#include "tools/transform/TransformTest.h"

using namespace engine;
using peers::Json;

ENGINE_SCENE("Scene 1", BuildSnapTestScene)

namespace {

constexpr double UP_31_CM = 12.204724409448819; // inches

class MoveTest : public TransformTest<T_Move> {
protected:
    void Prepare(T_Move& move) override
    {
        move.moveMat = move.copyMat = move.blackMat = move.rotScaleHintMat = move.rotScaleThinMat =
            move.rotScaleThickMat = selection().looks.defaultMaterial;
        move.groupsMoveMeshPrefab = move.groupsCopyMeshPrefab = GroupCopy();
        move.copyIcon = move.rotateIcon = move.scaleIcon = selection().crossPointerPrefab;
    }
    void Wheel(int steps)
    {
        for (int i = 0; i < std::abs(steps); ++i)
            tool->MoveScrollWheel(Hand(), steps > 0);
    }
    // The tool's menu opens now; the answer clicks that line of it, or the column that ends so.
    std::function<void()> Line(const std::string& text)
    {
        for (const PopupMenuItem& item : tool->ToolMenuCommands(Hand())) {
            const auto column = std::ranges::find_if(
                item.columns, [&](const std::string& one) { return one.ends_with(text); });
            if (item.text == text || column != item.columns.end())
                return [click = item.on_click, number = int(column - item.columns.begin())] {
                    if (click)
                        click(number);
                };
        }
        ADD_FAILURE() << "no line " << text;
        return [] {};
    }
    static std::vector<int> Ids(const std::vector<Json>& edit, const std::string& cmd)
    {
        std::vector<int> ids;
        for (const Json& record : edit)
            if (record["cmd"] == cmd)
                ids.push_back(record["id"]);
        std::sort(ids.begin(), ids.end());
        return ids;
    }
};

} // namespace

TEST_F(MoveTest, AFaceTakesItsNeighboursAlong)
{
    Load(peers::MakeBox());
    Hold({0.5, 1.005, 0.5});
    EXPECT_EQ(Hint(), "move/copy face center");
    Carry({0.5, 1.005, 0.5}, {0.503, 1.313, 0.498}, [&] { EXPECT_EQ(Hidden(), 5); });
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 7u);
    EXPECT_EQ(Ids(edit, "edit_pick_face"), std::vector{22});
    EXPECT_EQ(Ids(edit, "edit_pick_vertices"), (std::vector{23, 24, 25, 26}));
    EXPECT_EQ(edit[5]["copy"], 0);
    ExpectNear(Numbers(edit[5]["delta"]), {0, 0, UP_31_CM}, 1e-9);
    EXPECT_EQ(edit[6], (Json{{"cmd", "apply"}, {"op_name", "Move"}, {"selected", 0}}));
    EXPECT_EQ(Hidden(), 0);
}

TEST_F(MoveTest, TheMenuLocksADirectionAlsoForOneHandAlone)
{
    Load(BoxWithGroup());
    Carry({3, 2.003, 1}, {3.5, 2.003, 1}, [&] {
        Line("lock direction to X axis")();
        Hold({4, 2.5, 1.4});
    });
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 3u);
    const auto delta = Numbers(edit[1]["delta"]);
    EXPECT_NEAR(delta.at(0), 1 / 0.0254, 0.1);
    EXPECT_NEAR(delta.at(1), 0, 1e-9);
    EXPECT_NEAR(delta.at(2), 0, 1e-9);
}

TEST_F(MoveTest, TheWheelMakesCopiesBeyondOrOnTheWay)
{
    struct {
        int steps, copies;
        double shift;
        const char* name;
    } const cases[] = {
        {1, 1, UP_31_CM, "Copy"}, {3, 3, UP_31_CM, "Array"}, {-3, 3, UP_31_CM / 3, "Copy Steps"}};
    for (const auto& one : cases) {
        Load(peers::MakeBox());
        tool->SwitchToToolOnController(Hand());
        Carry({0.5, 1.005, 0.5}, {0.503, 1.313, 0.498}, [&] { Wheel(one.steps); });
        const auto edit = Edit();
        ASSERT_EQ(edit.size(), 3u) << one.name;
        EXPECT_EQ(edit[0], (Json{{"cmd", "edit_pick_face"}, {"id", 22}}));
        EXPECT_EQ(edit[1]["copy"], one.copies);
        ExpectNear(Numbers(edit[1]["delta"]), {0, 0, one.shift}, 1e-9);
        EXPECT_EQ(edit[2]["op_name"], one.name);
        Wheel(1); // the next one would be a copy again
    }
}

TEST_F(MoveTest, FacesStayFlatAroundACorner)
{
    Load(peers::MakeBox());
    Carry({1, 1, 1}, {1.009, 1.009, 1.009}); // no place but the old one keeps all three flat
    EXPECT_TRUE(Edit(30).empty());
    Carry({1, 1, 1}, {1.06, 1.05, 1.07});
    EXPECT_EQ(Ids(Edit(), "edit_pick_vertices"), (std::vector{22, 24, 25}));
}

TEST_F(MoveTest, AnUpdateDuringTheDragLosesNothing)
{
    const auto model = peers::MakeBox();
    Load(model);
    Carry({0.5, 1.005, 0.5}, {0.503, 1.313, 0.498}, [&] {
        const auto before = Root().geometry->current_ggeom()->RenderedGeometries();
        for (auto& frame : model.AsUpdate(0))
            peer.Send(frame);
        EXPECT_TRUE(FramesUntil([&] {
            return Root().geometry->current_ggeom()->RenderedGeometries() != before &&
                   Hub().model_is_updating == false;
        }));
        Wheel(1);
        Wheel(-1); // to a copy and back
    });
    const auto edit = Edit();
    EXPECT_EQ(Ids(edit, "edit_pick_face"), std::vector{22});
    EXPECT_EQ(Ids(edit, "edit_pick_vertices"), (std::vector{23, 24, 25, 26}));
}

TEST_F(MoveTest, AGroupIsCarriedAndLeavesNothingBehind)
{
    Load(BoxWithGroup());
    int objects = 0;
    for (int i = 0; i < 6; ++i) {
        Carry({3, 1, -0.005}, {3, 1, -1.5}, [&] {
            Wheel(2);
            Wheel(-2);
        });
        const auto edit = Edit();
        ASSERT_EQ(edit.size(), 3u);
        EXPECT_EQ(edit[0], (Json{{"cmd", "edit_pick_group"}, {"id", 7}}));
        peer.Send({{{"cmd", "cancelwait"}, {"id", 0}}, {}});
        SettledFrames(10);
        if (i == 2)
            objects = LiveCount<SceneObject>() + LiveCount<Mesh>();
    }
    // The last answer may still be on its way.
    EXPECT_TRUE(
        FramesUntil([&] { return LiveCount<SceneObject>() + LiveCount<Mesh>() <= objects; }));
}

TEST_F(MoveTest, ALockedGroupStays)
{
    Load(BoxWithGroup(true));
    Hold({3, 1, -0.005});
    Click();
    EXPECT_FALSE(InUse());
}

TEST_F(MoveTest, WithASelectionTheResultStaysSelected)
{
    Load(peers::MakeBox());
    selection().SetSelection({22}, {});
    Carry({0.5, 1.005, 0.5}, {0.503, 1.313, 0.498});
    const auto edit = Edit();
    ASSERT_FALSE(edit.empty());
    EXPECT_EQ(edit.back(), (Json{{"cmd", "apply"}, {"op_name", "Move selected"}, {"selected", 1}}));
}

TEST_F(MoveTest, ATypedLengthHolds)
{
    Load(peers::MakeBox());
    Carry({0.5, 1.005, 0.5}, {0.503, 1.313, 0.498}, [&] { Type("set distance...", "0.5"); });
    for (const Json& record : Edit())
        if (record["cmd"] == "edit_move")
            ExpectNear(Numbers(record["delta"]), {0, 0, 0.5 / 0.0254}, 1e-9);
}

TEST_F(MoveTest, TheMenuChoosesCopiesAndSteps)
{
    const struct {
        const char* line;
        int copies;
        const char* name;
    } clicks[] = {
        {"copy", 1, "Copy"},    {"5", 5, "Array"},   {"divide distance in steps", 5, "Copy Steps"},
        {"3", 3, "Copy Steps"}, {"move", 0, "Move"}, {"divide distance in steps", 2, "Copy Steps"}};
    Load(peers::MakeBox());
    for (size_t count = 1; count <= std::size(clicks); ++count) {
        tool->SwitchToToolOnController(Hand());
        std::function<void()> late;
        Carry({0.5, 1.005, 0.5}, {0.503, 1.313, 0.498}, [&] {
            for (size_t i = 0; i < count; ++i)
                Line(clicks[i].line)();
            late = Line("5");
        });
        const auto edit = Edit();
        ASSERT_GE(edit.size(), 3u);
        EXPECT_EQ(edit[edit.size() - 2]["copy"], clicks[count - 1].copies);
        EXPECT_EQ(edit.back()["op_name"], clicks[count - 1].name);
        late(); // the use has ended
    }
    Line("move")();
    Carry({0.5, 1.005, 0.5}, {0.503, 1.313, 0.498});
    EXPECT_EQ(Edit().back()["op_name"], "Move");
}

TEST_F(MoveTest, ACornerAloneCantBeCopied)
{
    Load(peers::MakeBox());
    Wheel(1);
    Hold({0, 0, 0});
    EXPECT_EQ(Hint(), "move vertex");
    Carry({0, 0, 0}, {-0.3, -0.2, -0.1}, [&] { Line("copy")(); });
    EXPECT_EQ(Edit().back()["op_name"], "Move");
}

TEST_F(MoveTest, TheOtherHandsWayTellsWhatItDoes)
{
    const Vector3d taken{2.25, 0.505, 0.25}, hand{2.25, 0.813, 0.25}, arm{0.25, -0.25, 0};
    const struct {
        const char* what;
        Vector3d to;                // from the hand that drags
        std::vector<double> across; // where the first axis and the others go; the desktop's Z is up
    } cases[] = {{"turns", {0, -0.25, 0.25}, {0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0}},
                 {"tips", {0.25, 0.25, 0}, {0, 0, 1, 0, 0, 1, 0, 0, -1, 0, 0, 0}},
                 {"scales", {0.5, -0.5, 0}, {2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0}}};
    peers::BoxLook look;
    look.groups = {{{2, 0, 0}, 0.5}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.what);
        Load(peers::MakeBox(look));
        Carry(taken, hand, [&] {
            left().tracked = true;
            MoveTo(hand + arm, 0);
            SettledFrames(5);
            EXPECT_EQ(ToolDriver::CurrentHints(Hand(0)).hint, "rotate/scale");
            Trigger(true, 0);
            for (int step = 1; step <= 20; ++step) {
                MoveTo(hand + arm + (one.to - arm) * (step / 20.0), 0);
                SettledFrames(1);
            }
            SettledFrames(3);
            Trigger(false, 0);
            SettledFrames(3);
        });
        left().tracked = false;
        const auto edit = Edit();
        ASSERT_EQ(edit.size(), 3u);
        auto delta = Numbers(edit[1]["delta"]);
        ASSERT_EQ(delta.size(), 16u);
        delta.resize(12);
        ExpectNear(delta, one.across, 0.03);
    }
}

TEST_F(MoveTest, TheSectionPlaneMovesAndNothingIsSent)
{
    const FakeSectionPlane plane(AffineSpace::Plane::horizontal());
    Load(peers::MakeBox());
    for (const bool accepted : {true, false}) {
        *plane.moves = {};
        if (!accepted)
            selection().SetSelection({22}, {}); // which stays where it is
        Hold({3, 0, 0});
        EXPECT_EQ(Hint(), "move section plane");
        Trigger(true);
        SettledFrames(2);
        EXPECT_EQ(tool->GetStatToolName(), "T_MoveSectionPlane");
        Wheel(3);
        Hold({3, 0.517, 0}, 60);
        EXPECT_NEAR(plane.moves->placed.m13, 0.517, 0.01);
        if (!accepted)
            tool->Cancel();
        Trigger(false);
        SettledFrames(2);
        EXPECT_EQ(plane.moves->accepted, accepted);
        EXPECT_EQ(plane.moves->cancelled, !accepted);
        EXPECT_TRUE(Edit(20).empty());
    }
}

TEST_F(MoveTest, FramesDontWaitForTheModel)
{
    Load(BoxWithGroup());
    for (const Vector3d& taken : {Vector3d(3, 1, -0.005), Vector3d(2.005, 2.005, -0.005)}) {
        Carry(taken, taken - Vector3d(0, 0, 1), [&] {
            Wheel(3);
            left().tracked = true;
            MoveTo(taken, 0);
            EXPECT_TRUE(FramesGoOnWhileTheModelIsBusy(5));
        });
        left().tracked = false;
        EXPECT_FALSE(Edit().empty());
    }
}

TEST_F(MoveTest, ManyCopiesOfALargeGroupBlinkAsBoxes)
{
    constexpr int SIDE = 40, COPIES = 100; // squares
    constexpr size_t MOST = 200000;        // triangles
    peers::ModelWriter writer;
    writer.clear_values = {0, 0, 1, 0};
    auto& top = writer.AddDefinition("top").content;
    auto& tiles = writer.AddDefinition("tiles");
    for (double x = 0; x < SIDE; ++x)
        for (double y = 0; y < SIDE; ++y)
            tiles.content.AddPolygon(
                {{{x, y, 0}, {x, y + 1, 0}, {x + 1, y + 1, 0}, {x + 1, y, 0}}});
    top.next_id = 7;
    top.AddGroup(tiles.id, peers::Placement::At({0, 0, 0}, 0, 0.05));
    Load(writer.Finish());
    selection().SetSelection({7}, {});
    Carry({0.525, 0, 0.525}, {0.525, 1, 0.525}, [&] { Wheel(COPIES); });
    ASSERT_FALSE(Edit().empty());
    SettledFrames(3); // what was carried is gone
    size_t triangles = 0;
    for (const auto& holder : Root().object->Below<MeshHolder>())
        if (holder->mesh)
            for (const SubMesh& part : holder->mesh->sub_meshes)
                if (part.topology == Topology::Triangles)
                    triangles += part.indices.size() / 3;
    EXPECT_GT(triangles, MOST / 2);
    EXPECT_LE(triangles, MOST);
}
