#include "tools/transform/T_MoveFreehand.h"

#include "tools/snapping/FakeSectionPlane.h"
#include "tools/transform/TransformTest.h"

using namespace engine;
using peers::Json;

namespace {

// With a cube as a group; its lowest corner as the desktop counts, Z up.
peers::Model BoxAndGroup(peers::Point corner, double size, int extension = 280000)
{
    peers::BoxLook look;
    look.groups = {{corner, size}};
    look.extension = extension;
    return peers::MakeBox(look);
}

class FreehandTest : public TransformTest<T_MoveFreehand> {
protected:
    void Prepare(T_MoveFreehand& freehand) override
    {
        freehand.moveMat = freehand.copyMat = freehand.blackMat = freehand.outlineSnappingMat =
            freehand.rotScaleThinMat = selection().looks.defaultMaterial;
        freehand.groupsMoveMeshPrefab = freehand.groupsCopyMeshPrefab = GroupCopy();
        freehand.copyIcon = freehand.rotateIcon = freehand.rotateAnimIcon =
            selection().crossPointerPrefab;
    }
    void Turn(Quaternion rotation, int index = 1)
    {
        manager->objects[index]->transform->SetRotation(rotation);
    }
    static Json Move(const std::vector<Json>& edit)
    {
        for (const Json& record : edit)
            if (record["cmd"] == "edit_move")
                return record;
        return {};
    }
    static std::vector<double> Shifted(double x, double y, double z) // a matrix that only moves
    {
        return {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, x, y, z, 1};
    }
};

} // namespace

TEST_F(FreehandTest, AGroupGoesAndTurnsWithTheHand)
{
    Load(BoxAndGroup({2, 0, 0}, 0.5));
    Hold({2.25, 0.505, 0.25});
    EXPECT_EQ(Hint(), "freehand move group");
    Trigger(true);
    SettledFrames(2);
    Turn(glm::angleAxis(glm::half_pi<float>(), Vector3(0, 1, 0)));
    Hold({2.25, 1.505, 0.25}, 60);
    Trigger(false);
    const auto edit = Edit();
    ASSERT_EQ(edit.size(), 3u);
    EXPECT_EQ(edit[0], (Json{{"cmd", "edit_pick_group"}, {"id", 41}}));
    EXPECT_EQ(edit[2]["op_name"], "Move freehand");
    // What lay at the far edge of the top lies at its side now.
    const auto delta = Numbers(edit[1]["delta"]);
    ASSERT_EQ(delta.size(), 16u);
    EXPECT_NEAR(delta[0], 0, 1e-5);
    EXPECT_NEAR(std::abs(delta[1]), 1, 1e-5);
    EXPECT_NEAR(delta[14], 39.37, 0.001);
}

TEST_F(FreehandTest, ACornerMovesAloneAndTheHintSaysSo)
{
    Load(BoxAndGroup({2, 0, 0}, 0.5));
    selection().SetSelection({41}, {});
    Hold({0.3, 1, 0.4});
    EXPECT_EQ(Hint(), "freehand move selection from face");
    Hold({0, 1, 0});
    EXPECT_EQ(Hint(), "freehand move vertex");
}

TEST_F(FreehandTest, ATurnStaysWhicheverWayItEnds)
{
    peers::BoxLook look;
    look.groups = {{{2, 0, 0}, 0.5}, {{2, 2, 0}, 0.5}}; // two can't fall
    for (const bool by_asking_for_a_fall : {false, true}) {
        Load(peers::MakeBox(look));
        selection().SetSelection({41, 42}, {});
        Carry({2.25, 0.505, 0.25}, {2.25, 0.605, 0.25}, [&] {
            left().tracked = true;
            MoveTo({2.505, 0.35, 0.25}, 0);
            SettledFrames(5);
            EXPECT_EQ(ToolDriver::CurrentHints(Hand(0)).hint, "rotate");
            Trigger(true, 0);
            SettledFrames(3);
            MoveTo({2.25, 0.35, 0.505}, 0);
            SettledFrames(5);
            if (by_asking_for_a_fall)
                tool->MoveScrollWheel(Hand(), false);
            else
                left().tracked = false;
            SettledFrames(5);
        });
        Trigger(false, 0);
        left().tracked = false;
        const auto delta = Numbers(Move(Edit())["delta"]);
        ASSERT_EQ(delta.size(), 16u);
        EXPECT_LT(delta[0], 0.9);
    }
}

TEST_F(FreehandTest, AClickTurnsUntilTheNextOneAlsoWhatWasScaled)
{
    auto click = [&] {
        Trigger(true, 0);
        SettledFrames(2);
        Trigger(false, 0);
        SettledFrames(2);
    };
    Load(BoxAndGroup({2, 0, 0}, 0.5));
    const Vector3d hand{2.25, 0.505, 0.25};
    Carry(hand, hand, [&] {
        left().tracked = true;
        MoveTo(hand + Vector3d(0.255, -0.25, 0), 0);
        SettledFrames(5);
        Trigger(true, 0);
        SettledFrames(2);
        MoveTo(hand + Vector3d(0.505, -0.5, 0), 0); // twice as large
        SettledFrames(2);
        Trigger(false, 0);
        SettledFrames(3);
        click();
        MoveTo(hand + Vector3d(0, -0.5, 0.505), 0);
        SettledFrames(3);
        click();
        MoveTo(hand + Vector3d(-1, -0.4, 0), 0);
        SettledFrames(3);
    });
    left().tracked = false;
    const auto delta = Numbers(Move(Edit())["delta"]);
    ASSERT_EQ(delta.size(), 16u);
    const Vector3d first_axis(delta[0], delta[1], delta[2]);
    EXPECT_NEAR(first_axis.magnitude(), 2, 0.05);
    EXPECT_NEAR(first_axis.normalized().x, 2 / 3.0, 0.05) << "by the shortest way";
}

TEST_F(FreehandTest, ATurnKeepsTheSizeUnlessTheHandsMeanIt)
{
    const Vector3d hand{2.25, 0.505, 0.25}, corner{2.5, 0, 0.5}, arm = corner - hand;
    const Vector3d turned{arm.z, arm.y, -arm.x};
    for (const auto& [stretch, size] : {std::pair(0.5, 0.5),
                                        {0.8, 0.8},
                                        {0.81, 0.83},
                                        {0.89, 1.0},
                                        {0.91, 1.0},
                                        {1.09, 1.0},
                                        {1.11, 1.0},
                                        {1.19, 1.17},
                                        {1.2, 1.2},
                                        {2.0, 2.0}}) {
        SCOPED_TRACE(stretch);
        Load(BoxAndGroup({2, 0, 0}, 0.5));
        Carry(hand, hand, [&] {
            left().tracked = true;
            MoveTo(corner, 0);
            SettledFrames(5);
            Trigger(true, 0);
            SettledFrames(2);
            MoveTo(hand + turned * stretch, 0);
            SettledFrames(5);
        });
        Trigger(false, 0);
        left().tracked = false;
        const auto delta = Numbers(Move(Edit())["delta"]);
        ASSERT_EQ(delta.size(), 16u);
        EXPECT_NEAR(Vector3d(delta[0], delta[1], delta[2]).magnitude(), size, 0.02);
    }
}

TEST_F(FreehandTest, WhatLiesLevelWithAGroupIsMarked)
{
    auto band = [] { return GlobalProperties().Get<Vector4>("HighVisGravity3"); };
    Load(BoxAndGroup({2, 0, 0}, 0.5));
    Hold({2.25, 0.505, 0.25});
    EXPECT_EQ(band(), Vector4(100, -50.5f, 2, 0));
    Trigger(true);
    SettledFrames(2);
    Hold({2.25, 0.75, 0.25});
    EXPECT_EQ(band(), Vector4(20, -15, 2, 0));
    Hold({5, 3, 5}, 60);
    Trigger(false);
    SettledFrames(3);
    EXPECT_EQ(band(), Vector4(0)) << "there is no group any more";
}

TEST_F(FreehandTest, FramesDontWaitForTheModel)
{
    Load(BoxAndGroup({2, 0, 0}, 0.5));
    Carry({2.25, 0.505, 0.25}, {2.25, 0.605, 0.25}, [&] {
        left().tracked = true;
        MoveTo({2.505, 0.35, 0.25}, 0);
        EXPECT_TRUE(FramesGoOnWhileTheModelIsBusy(5));
    });
    EXPECT_FALSE(Edit().empty());
}

TEST_F(FreehandTest, TheSectionPlaneIsCarriedAndNothingIsSent)
{
    const FakeSectionPlane plane(AffineSpace::Plane::horizontal());
    Load(peers::MakeBox());
    for (const bool accepted : {true, false}) {
        *plane.moves = {};
        Hold({3, 0, 0});
        EXPECT_EQ(Hint(), "move section plane");
        Trigger(true);
        SettledFrames(2);
        EXPECT_EQ(tool->GetStatToolName(), "T_MoveFreehandSectionPlane");
        tool->MoveScrollWheel(Hand(), false); // it can't fall
        Hold({3, 0.5, 0}, 60);
        EXPECT_NEAR(plane.moves->placed.m13, 0.5, 1e-6);
        if (!accepted)
            tool->Cancel();
        Trigger(false);
        SettledFrames(2);
        EXPECT_EQ(plane.moves->accepted, accepted);
        EXPECT_EQ(plane.moves->cancelled, !accepted);
        EXPECT_TRUE(Edit(20).empty());
    }
}

TEST_F(FreehandTest, ATiltedGroupIsSetDownFlush)
{
    for (const bool rescale : {false, true}) {
        tool->SetRescaleAllowed(rescale);
        Load(BoxAndGroup({0.3, 0.3, 1.5}, 0.4));
        Turn({1, 0, 0, 0});
        Hold({0.5, 1.905, 0.5});
        Trigger(true);
        SettledFrames(2);
        Turn(glm::angleAxis(glm::radians(3.0f), Vector3(0, 0, 1)));
        Hold({0.5, 1.412, 0.5}, 60); // its lower side is some 7 mm above the box
        Trigger(false);
        const auto delta = Numbers(Move(Edit())["delta"]);
        ASSERT_EQ(delta.size(), 16u);
        if (rescale) {
            EXPECT_GT(std::abs(delta[2]), 0.05);
        } else {
            EXPECT_NEAR(delta[2], 0, 1e-5);
            EXPECT_NEAR(delta[14], -0.5 / 0.0254, 0.001);
        }
    }
    tool->SetRescaleAllowed(true);
}

TEST_F(FreehandTest, ItComesToRestWhereItFalls)
{
    Load(BoxAndGroup({0.3, 0.3, 2}, 0.4));
    selection().SetSelection({41}, {});
    Hold({-1, 1, -1});
    tool->MoveScrollWheel(Hand(), false);
    const auto edit = Edit(1000);
    ASSERT_EQ(edit.empty(), false);
    EXPECT_EQ(edit.back(), (Json{{"cmd", "apply"}, {"op_name", "Move freehand"}, {"selected", 1}}));
    // Straight down, and neither turned nor askew.
    ExpectNear(Numbers(Move(edit)["delta"]), {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, -39.37, 1},
               0.001);
    EXPECT_FALSE(InUse());
}

TEST_F(FreehandTest, ASmallThingLandsToo)
{
    Load(BoxAndGroup({0.3, 0.3, 1.25}, 0.4));
    PlaceModel(0.02f); // 8 mm large, and 5 mm above the box
    selection().SetSelection({41}, {});
    Hold({-1, 1, -1});
    tool->MoveScrollWheel(Hand(), false);
    const auto edit = Edit(1000);
    ASSERT_EQ(edit.empty(), false);
    EXPECT_NEAR(Numbers(Move(edit)["delta"]).at(14), -0.25 / 0.0254, 0.01);
}

TEST_F(FreehandTest, WhatIsHeldAskewStandsFlatOnceItHasFallen)
{
    Load(BoxAndGroup({0.3, 0.3, 1.2}, 0.4));
    Hold({0.5, 1.605, 0.5});
    Trigger(true);
    SettledFrames(2);
    Turn(glm::angleAxis(glm::radians(4.0f), Vector3(0, 0, 1)));
    Frames(60);
    tool->MoveScrollWheel(Hand(), false);
    const auto edit = Edit(1000);
    Trigger(false);
    ASSERT_EQ(edit.empty(), false);
    const auto delta = Numbers(Move(edit)["delta"]);
    EXPECT_NEAR(delta.at(10), 1, 1e-6);
    EXPECT_NEAR(delta.at(14), -7.874, 0.001);
}

TEST_F(FreehandTest, ACopyThatCantLeaveItsOriginalComesToRest)
{
    Load(BoxAndGroup({0.3, 0.3, 2}, 0.4));
    selection().SetSelection({41}, {});
    tool->MoveScrollWheel(Hand(), true);
    Hold({-1, 1, -1});
    tool->MoveScrollWheel(Hand(), false);
    const auto edit = Edit(1000);
    ASSERT_EQ(edit.empty(), false);
    ExpectNear(Numbers(Move(edit)["delta"]), {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1},
               0.001);
}

TEST_F(FreehandTest, ACopyFallsToo)
{
    Load(BoxAndGroup({2, 0.3, 0}, 0.4));
    selection().SetSelection({41}, {});
    tool->MoveScrollWheel(Hand(), true);
    Hold({2.2, 0.405, 0.5});
    Trigger(true);
    SettledFrames(2);
    Hold({0.5, 1.905, 0.5}, 60);
    tool->MoveScrollWheel(Hand(), false);
    const auto edit = Edit(1000);
    ASSERT_EQ(edit.empty(), false);
    EXPECT_EQ(edit.back(), (Json{{"cmd", "apply"}, {"op_name", "Copy freehand"}, {"selected", 1}}));
    EXPECT_EQ(Move(edit)["copy"], 1);
    EXPECT_NEAR(Numbers(Move(edit)["delta"]).at(14), 39.37, 0.2);
    Trigger(false);
    SettledFrames(2);
    EXPECT_FALSE(InUse());
}

TEST_F(FreehandTest, AfterAFallItStaysHiddenUntilTheAnswer)
{
    Load(BoxAndGroup({0.3, 0.3, 2}, 0.4));
    auto& toolbox = *SceneLoader::Get<ToolSelectionUI>();
    toolbox.ChangeSelectedTool(Hand(), *toolbox.grayedTools.at(0)); // an editing tool shows it
    selection().SetSelection({41}, {});
    Hold({-1, 1, -1});
    tool->MoveScrollWheel(Hand(), false);
    ASSERT_FALSE(Edit(1000).empty());
    SettledFrames(20);
    EXPECT_EQ(HiddenInGroups(), 6);
    EXPECT_FALSE(SnappingTool::GetSelectionOverlays()) << "it would show at its old place";
    peer.Send({{{"cmd", "cancelwait"}, {"id", 0}}, {}}); // the desktop may have changed nothing
    EXPECT_TRUE(FramesUntil([&] { return HiddenInGroups() == 0; }));
    SettledFrames(3);
    EXPECT_TRUE(SnappingTool::GetSelectionOverlays());
}

TEST_F(FreehandTest, PastTheModelItFallsForNothing)
{
    Load(BoxAndGroup({3, 0.3, 2}, 0.4));
    selection().SetSelection({41}, {});
    Hold({-1, 1, -1});
    tool->MoveScrollWheel(Hand(), false);
    SettledFrames(5);
    ASSERT_TRUE(InUse());
    EXPECT_TRUE(FramesUntil([&] { return !InUse(); }));
    EXPECT_TRUE(Edit(30).empty());
}

TEST_F(FreehandTest, NothingStaysWhenTheHandOrTheModelGoes)
{
    const auto model = BoxAndGroup({0.3, 0.3, 1.2}, 0.4);
    const auto upwards = Physics::gravity = -Physics::gravity; // it never lands
    for (const bool falls : {false, true})
        for (const bool new_model : {false, true}) {
            if (falls && !new_model)
                continue; // a fall needs no hand
            SCOPED_TRACE(falls ? "while it falls" : new_model ? "new model" : "hand lost");
            Load(model);
            selection().SetSelection({41}, {});
            Hold({0.5, 1.605, 0.5});
            Trigger(true);
            SettledFrames(2);
            Hold({0.5, 2, 0.5}, 60);
            if (falls) {
                tool->MoveScrollWheel(Hand(), false);
                ASSERT_TRUE(FramesUntil([] { return LiveCount<RigidBody>() > 0; }));
            }
            ASSERT_EQ(HiddenInGroups(), 6);
            if (new_model)
                Load(model);
            else
                right().tracked = false;
            SettledFrames(5);
            EXPECT_FALSE(InUse());
            EXPECT_EQ(HiddenInGroups(), 0);
            EXPECT_EQ(LiveCount<RigidBody>(), 0);
            EXPECT_TRUE(Edit(20).empty());
            Trigger(false);
            right().tracked = true;
            SettledFrames(2);
        }
    Physics::gravity = -upwards;
}

TEST_F(FreehandTest, AFallNeedsNoHand)
{
    Load(BoxAndGroup({0.3, 0.3, 2}, 0.4));
    selection().SetSelection({41}, {});
    Hold({-1, 1, -1});
    tool->MoveScrollWheel(Hand(), false);
    ASSERT_TRUE(FramesUntil([] { return LiveCount<RigidBody>() > 0; }));
    right().tracked = false;
    EXPECT_FALSE(Edit(1000).empty());
}

TEST_F(FreehandTest, APressCatchesWhatFallsAndTheSameHandLetsGo)
{
    left().tracked = true;
    for (const int hand : {1, 0}) {
        SCOPED_TRACE(hand);
        Load(BoxAndGroup({3, 0.3, 2}, 0.4));
        selection().SetSelection({41}, {});
        MoveTo({-1, 1, -1}, 0);
        Hold({3.2, 1.5, 0.5});
        tool->MoveScrollWheel(Hand(), false);
        SettledFrames(40);
        ASSERT_TRUE(InUse());
        Trigger(true, hand);
        SettledFrames(3);
        Trigger(false, hand);
        SettledFrames(200);
        EXPECT_TRUE(InUse());
        EXPECT_TRUE(Edit(30).empty());
        Trigger(true, hand);
        SettledFrames(2);
        Trigger(false, hand);
        EXPECT_FALSE(Edit().empty());
        EXPECT_FALSE(InUse());
    }
}

TEST_F(FreehandTest, MovesCancelsAndFallsLeaveNothingBehind)
{
    constexpr int ROUNDS = 6;
    auto live = [] {
        return std::array{LiveCount<SceneObject>(), LiveCount<Mesh>(), LiveCount<Material>(),
                          LiveCount<MeshCollider>(), LiveCount<RigidBody>()};
    };
    auto answer = [&] {
        peer.Send({{{"cmd", "cancelwait"}, {"id", 0}}, {}});
        EXPECT_TRUE(FramesUntil([&] { return HiddenInGroups() == 0; }));
    };
    Load(BoxAndGroup({0.3, 0.3, 1.2}, 0.4));
    selection().SetSelection({41}, {});
    std::array<int, 5> before{};
    for (int i = 0; i < ROUNDS; ++i) {
        Carry({0.5, 1.605, 0.5}, {0.5, 1.905, 0.5});
        EXPECT_FALSE(Edit().empty());
        answer();
        Carry({0.5, 1.605, 0.5}, {0.5, 1.905, 0.5}, [&] { tool->Cancel(); });
        SettledFrames(2);
        tool->MoveScrollWheel(Hand(), false);
        EXPECT_FALSE(Edit(1000).empty());
        answer();
        if (i == ROUNDS / 2)
            before = live();
    }
    // The last answer may still be on its way.
    EXPECT_TRUE(FramesUntil([&] { return std::ranges::equal(live(), before, std::less_equal()); }));
}

TEST_F(FreehandTest, AChainOfCopiesPicksAsTheDesktopUnderstands)
{
    for (const auto& [extension, pick] : {std::pair(249999, "edit_pick_last_copied_entities"),
                                          std::pair(260001, "edit_pick_group")}) {
        Load(BoxAndGroup({2, 0, 0}, 0.5, extension));
        tool->SwitchToToolOnController(Hand());
        tool->MoveScrollWheel(Hand(), true);
        Carry({2.25, 0.505, 0.25}, {2.25, 0.505, 1.25});
        EXPECT_EQ(Edit().at(0)["cmd"], "edit_pick_group");
        for (double z : {2.25, 3.25}) {
            Hold({2.25, 0.505, z});
            Click();
            const auto edit = Edit();
            ASSERT_FALSE(edit.empty());
            EXPECT_EQ(edit[0]["cmd"], pick);
            EXPECT_EQ(edit.back()["op_name"], "Copy freehand");
        }
        tool->Cancel();
        SettledFrames(2);
    }
}

TEST_F(FreehandTest, AChainOfCopiesEndsWhereTheLastOneWasPlaced)
{
    Load(BoxAndGroup({2, 0, 0}, 0.5));
    tool->MoveScrollWheel(Hand(), true);
    Hold({2.25, 0.505, 0.25});
    EXPECT_EQ(Hint(), "freehand copy group");
    Carry({2.25, 0.505, 0.25}, {2.25, 0.505, 1.25});
    EXPECT_FALSE(Edit().empty());
    SettledFrames(2);
    EXPECT_EQ(Hint(), "done");

    Hold({2.25, 0.505, 2.25});
    EXPECT_EQ(Hint(), "copy");
    Trigger(true);
    EXPECT_FALSE(Edit().empty());
    SettledFrames(60); // a long press, which isn't another one
    Trigger(false);
    SettledFrames(2);
    EXPECT_TRUE(InUse());
    Hold({2.26, 0.505, 2.24});
    Click();
    EXPECT_FALSE(InUse());
    EXPECT_TRUE(Edit(20).empty());
}
