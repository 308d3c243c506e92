#include "tools/transform/T_Move.h"

#include "engine/scene/Template.h"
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
