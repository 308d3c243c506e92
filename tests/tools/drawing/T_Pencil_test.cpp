/*
 * Draws lines with a simulated hand and checks the hints, the sent edges and whether the chain of
 * lines goes on. A press or click starts a line at the point the hand snaps to, and the next click
 * or the release ends it and sends the edit. The desktop is played by a peer, which can answer
 * with messages such as found_faces. Other tests look at what surrounds the drawing: overlays, a
 * model that is busy or replaced, blinking copies and the other hand.
 */
#include "tools/drawing/T_Pencil.h"

#include <future>

#include "link/ExecuteOp.h"
#include "tools/drawing/DrawingTest.h"
#include "tools/framework/ToolDriver.h"
#include "wire/KApplyGeometry.h"

using namespace engine;
using peers::Json;

ENGINE_SCENE("Scene 1", BuildSnapTestScene)

namespace {

class PencilTest : public DrawingTest<T_Pencil> {
protected:
    // The flag is static, so an answer received in an earlier test would otherwise still be set
    // here.
    PencilTest() { T_Pencil::got_msg_found_faces() = false; }
    void Prepare(T_Pencil& pencil) override
    {
        pencil.pencilActivePrefab = selection().tinySpherePrefab;
    }
};

// Compares the first added edge, in inches and with the height third. A failed ASSERT leaves just
// this function, and the calling test goes on.
void ExpectEdge(const std::vector<Json>& edit, std::array<double, 3> v1, std::array<double, 3> v2)
{
    const auto edge = std::find_if(edit.begin(), edit.end(), [](const Json& record) {
        return record["cmd"] == "edit_add_edge";
    });
    ASSERT_NE(edge, edit.end());
    for (size_t i = 0; i < 3; ++i) {
        EXPECT_NEAR((*edge)["v1"][i].get<double>(), v1[i], 1e-9) << i;
        EXPECT_NEAR((*edge)["v2"][i].get<double>(), v2[i], 1e-9) << i;
    }
}

} // namespace

TEST_F(PencilTest, ALineReachesTheDesktop)
{
    Load(peers::MakeBox());
    Hold({0.3, -0.008, -0.006});
    EXPECT_EQ(Hint(), "line from edge");
    // The hand is 7 mm from the corner, and the line must start at the corner itself.
    Hold({0.005, 0.003, -0.004});
    EXPECT_EQ(Hint(), "line from vertex");
    Trigger(true);
    SettledFrames(2);
    EXPECT_EQ(Hint(), "stop drawing");
    // The end is snapped as well: 503 mm becomes 500 mm, or 19.685 inches, and the few millimetres
    // off the axis are dropped.
    Hold({-0.503, 0.002, 0.001}, 60);
    EXPECT_EQ(Hint(), "draw line");
    Trigger(false);
    const auto edit = Edit();
    ASSERT_FALSE(edit.empty());
    ExpectEdge(edit, {0, 0, 0}, {-19.68503937007874, 0, 0});
    EXPECT_EQ(edit.back().dump(), R"({"cmd":"apply","op_name":"Line","selected":0})");
}

TEST_F(PencilTest, AThousandEdgesUnderTheHandAreDrawnTogether)
{
    auto load_disc = [&](int corners) {
        peers::ModelWriter writer;
        writer.clear_values = {0, 0, 1, 0};
        peers::Loop border;
        for (int i = 0; i < corners; ++i) {
            const double angle = 2 * std::numbers::pi * i / corners;
            // Corner 0 is at (1, 0) whatever the number of corners, and the other place lies
            // inside the square of four corners too. So both discs are touched alike, and the
            // numbers of overlays can be compared.
            border.push_back({std::cos(angle), std::sin(angle), 0});
        }
        writer.AddDefinition("disc").content.AddPolygon({border});
        Load(writer.Finish());
    };
    auto overlays_at = [&](const Vector3d& place, const std::string& hint) {
        Hold(place, 5);
        EXPECT_EQ(Hint(), hint);
        return OverlayDrawing::GetOverlays()->EnumActiveOverlays().size();
    };
    load_disc(4);
    const size_t face = overlays_at({0.5, 0.004, 0.2}, "line from face"),
                 corner = overlays_at({1, 0.004, 0}, "line from vertex");
    load_disc(1000);
    EXPECT_EQ(overlays_at({0.5, 0.004, 0.2}, "line from face"), face);
    EXPECT_EQ(overlays_at({1, 0.004, 0}, "line from vertex"), corner);
}

TEST_F(PencilTest, AlignmentsWithTouchedPointsAddUp)
{
    for (bool rests : {true, false}) {
        Load(peers::MakeBox());
        // Resting at x = -0.617 makes that a touched point. The end then takes its x from there,
        // -24.29 inches; without the rest the hand at -0.613 is rounded to -0.61 m.
        if (rests)
            Hold({-0.617, 0, -0.8}, 30);
        Hold({0, 0, 0});
        Trigger(true);
        SettledFrames(2);
        Hold({-0.613, 0.004, 0.002}, 60);
        Trigger(false);
        ExpectEdge(Edit(), {0, 0, 0}, {rests ? -24.291338582677167 : -24.015748031496063, 0, 0});
        // The line ended in the open, so the chain may still be going and would run into the next
        // round.
        tool->Cancel();
    }
}

TEST_F(PencilTest, AClickOnTheSameSpotEndsTheChain)
{
    Load(peers::MakeBox());
    Hold({0.012, 0.008, -0.009}); // snaps away from the hand
    Click();
    EXPECT_TRUE(InUse());
    // The hand is now 26 mm from the corner but 9 mm from where it clicked, and that must still
    // count as the same spot.
    Hold({0.02, 0.012, -0.012});
    EXPECT_EQ(Hint(), "stop drawing");
    Click();
    EXPECT_FALSE(InUse());
    EXPECT_TRUE(Edit(30).empty());
}

TEST_F(PencilTest, ADoubleClickOnAFaceEndsTheChainBeforeTheDesktopHasAnswered)
{
    Load(peers::MakeBox());
    Hold({0.3, 1.004, 0.3});
    Click();
    Hold({0.6, 1.004, 0.4});
    Click();
    EXPECT_FALSE(Edit().empty());
    // The peer hasn't sent found_faces, so the chain is still open when the second click comes,
    // about 10 mm from the last one.
    EXPECT_TRUE(InUse());
    Hold({0.609, 1.006, 0.403}); // a hand trembles
    Click();
    EXPECT_FALSE(InUse());
    EXPECT_TRUE(Edit(30).empty());
}

TEST_F(PencilTest, AHandAtRestDrawsWhenItsPersonTeleports)
{
    Load(peers::MakeBox());
    Hold({-0.5, 0.6, -0.4});
    Click();
    EXPECT_EQ(Hint(), "stop drawing");
    // The model moves and the hand doesn't. The line must follow the hand's new place in the model
    // even so.
    ToolBase::model().transform->SetPosition({0, 0, -5});
    SettledFrames(4);
    EXPECT_EQ(Hint(), "draw line");
}

TEST_F(PencilTest, ALineAlongAnEdgeEndsTheChainAndOneIntoTheOpenGoesOn)
{
    Load(peers::MakeBox());
    Hold({0, 0, 0});
    Click();
    Hold({1, 0, 0});
    Click();
    ExpectEdge(Edit(), {0, 0, 0}, {39.37007874015748, 0, 0});
    EXPECT_FALSE(InUse());

    // The line before ran along an edge of the box and ended the chain. This one ends in the open,
    // so the chain goes on until the desktop reports found faces.
    Hold({0, 0, 0});
    Click();
    Hold({-0.5, 0, 0});
    Click();
    ExpectEdge(Edit(), {0, 0, 0}, {-19.68503937007874, 0, 0});
    EXPECT_TRUE(InUse());
    Hold({-0.5, 0.3, 0});
    EXPECT_EQ(Hint().substr(0, 16), "continue drawing");
    peer.Send({{{"cmd", "found_faces"}}, {}});
    EXPECT_TRUE(FramesUntil([&] { return !InUse(); }));
}

TEST_F(PencilTest, ATypedLengthHolds)
{
    Load(peers::MakeBox());
    Hold({0, 0, 0});
    Click();
    Hold({-0.5, 0, 0});
    Type("set length...", "2");
    // The hand gives the direction from now on, not the length: at -0.3 m the line still ends at
    // -2 m.
    Hold({-0.3, 0, 0});
    Click();
    ExpectEdge(Edit(), {0, 0, 0}, {-78.74015748031496, 0, 0});
}

TEST_F(PencilTest, ATypedLengthStaysOnTheLockedLine)
{
    Load(peers::MakeBox());
    Hold({0, 0, 0});
    Click();
    Hold({-0.5, 0.004, 0.002});
    for (const PopupMenuItem& item : tool->ToolMenuCommands(Hand()))
        if (item.text == "lock direction to X axis")
            item.on_click(0);
    // This corner is straight above the start, so its foot on the locked line is the start itself
    // and gives no direction yet.
    Hold({0.004, 1.003, -0.002}); // at a corner beside the start
    EXPECT_EQ(Hint(), "draw line constrained on line");
    Type("set length...", "2");
    // The foot of this corner is at x = 1, so the 2 m go that way, although the hand was at -0.5
    // when the line was locked.
    Hold({1.004, 1.003, 0.996}); // at one beside the line
    EXPECT_EQ(Hint(), "draw line constrained on line");
    Click();
    ExpectEdge(Edit(), {0, 0, 0}, {78.74015748031496, 0, 0});
}

TEST_F(PencilTest, AHoverKeepsNothingOfTheOldModelWhileTheNextOneLoads)
{
    Load(peers::MakeBox());
    Hold({0.005, 0.003, -0.004});
    ASSERT_EQ(Hint(), "line from vertex");
    // A weak pointer, so that the test itself doesn't keep the face alive.
    const std::weak_ptr<AbstractGeometry> face =
        Root().geometry->WaitReadAccess()->CurrentGroup()->RenderedGeometries()->at(0);
    ASSERT_FALSE(face.expired());
    bool tools_are_off = false, old_one_is_there = false;
    const auto token = Model::Begins().Add([&] {
        // Noted at the moment the next model begins: by then the tools must be off and the thread
        // of the old geometry shut down, if the old geometry is still there.
        tools_are_off = !SceneLoader::Get<ToolSelectionUI>()->tools_activated;
        old_one_is_there = Root().geometry && Root().geometry->bkgnd_thread->IsShutdown();
    });
    peer.SendModel(peers::MakeSquare(), "start_update");
    EXPECT_TRUE(FramesUntil([&] { return face.expired(); }));
    EXPECT_TRUE(tools_are_off);
    EXPECT_TRUE(old_one_is_there);
    // The callback refers to local variables, so it has to go before they do.
    Model::Begins().Remove(token);
}

// Only the boxes round groups have blinking copies.
TEST_F(PencilTest, ASelectionThatGoesBlinksAsWhatGoes)
{
    Load(BoxWithGroup());
    auto& toolbox = *SceneLoader::Get<ToolSelectionUI>();
    toolbox.ChangeSelectedTool(Hand(), *toolbox.grayedTools.at(0)); // an editing tool shows it
    selection().EnsureSelection(PickAt({3, -0.008, -0.006}));
    SettledFrames(3);
    ASSERT_TRUE(SnappingTool::GetSelectionOverlays());
    const NativeTransform nat = ExecuteOp::GetNativeGroupTransform();
    for (auto [how, color] :
         {std::pair(ExecuteOp::BlinkSelected::Blink, "Overlays/Blink faces"),
          std::pair(ExecuteOp::BlinkSelected::ForRemoval, "Overlays/Blink removed faces")}) {
        auto edit = ExecuteOp::ExecuteOperations(nat, {KApplyGeometry::Named("Test")}, how);
        ASSERT_TRUE(edit);
        std::vector<Color> boxes;
        for (auto& faces : Root().object->Below<O_InstancedFaces>())
            if (faces->transform->Parent()->object->name == "Wait")
                boxes.push_back(OverlayDrawing::GetMaterialColor(faces->material));
        ASSERT_EQ(boxes.size(), 1u) << color;
        const Color wanted = OverlayDrawing::GetMaterialColor(Resource<Material>(color));
        EXPECT_EQ(boxes[0].r, wanted.r) << color;
        // Clears the copies of this round, so that the next one again finds a single box.
        ExecuteOp::RemoveBlinkingGameObjects(0);
    }
}

TEST_F(PencilTest, ABusyModelKeepsNoFrameWaiting)
{
    Load(peers::MakeBox());
    Hold({1.005, 1.003, 0.996}); // no point on the axes
    ASSERT_EQ(Hint(), "line from vertex");
    std::promise<void> taken, free;
    // The thread takes the lock that a writer of the model holds. The promises make sure that it
    // has the lock before the frames run and keeps it until they are done. A frame that waited for
    // the model would hang here.
    std::thread writer([&] {
        std::unique_lock hold(Root().geometry->updates_rwlock);
        taken.set_value();
        free.get_future().wait();
    });
    taken.get_future().wait();
    for (int frame = 1; frame <= 72; ++frame) {
        SettledFrames(1);
        // The first two frames are left open. After that the hint must do without the model and
        // say just "line".
        if (frame >= 3)
            EXPECT_EQ(Hint(), "line") << frame;
    }
    // The thread has to be let go and joined before the test returns, since destroying a thread
    // that can still be joined ends the program. So the checks in the loop are EXPECT, which
    // doesn't return.
    free.set_value();
    writer.join();
    SettledFrames(2);
    EXPECT_EQ(Hint(), "line from vertex");
}

TEST_F(PencilTest, TheOtherHandLocksTheLineAndALaserFollowsIt)
{
    Load(peers::MakeBox());
    Hold({0, 0, 0});
    Click();
    Hold({-0.503, 0.004, 0.002});
    left().tracked = true;
    MoveTo({-0.08, 0.004, 0}, 0);
    SettledFrames(5);
    EXPECT_EQ(ToolDriver::CurrentHints(Hand(0)).hint, "lock alignment");
    Trigger(true, 0);
    SettledFrames(2);
    Trigger(false, 0);
    SettledFrames(2);
    manager->objects[1]->transform->SetRotation(Euler({45, -90, 0}));
    Hold({-0.9, 0.5, 0}, 5);
    EXPECT_EQ(Hint(), "draw line constrained on line");
    Click();
    const auto edit = Edit();
    ASSERT_GE(edit.size(), 2u);
    EXPECT_NEAR(edit[edit.size() - 2]["v2"][0].get<double>(), -55.118, 0.01);
}

TEST_F(PencilTest, ALineFromInsideAGroupStartsWhereItShows)
{
    Load(BoxWithGroup());
    Hold({3, -0.008, -0.006});
    EXPECT_EQ(Hint(), "line from group");
    Click();
    Hold({3, 0, -0.5});
    Click();
    // The numbers count from the origin of the model, where the group's edge shows at x = 3 m, and
    // not from that of the group.
    ExpectEdge(Edit(), {118.11023622047244, 0, 0}, {118.11023622047244, -19.68503937007874, 0});
}

TEST_F(PencilTest, AHandAtRestAndALineInTheMakingCreateNoObject)
{
    Load(peers::MakeBox());
    for (bool draws : {false, true}) {
        if (draws) {
            // The hand still rests on the corner from the first round, so the line starts there.
            Click();
            Hold({-0.5, 0, 0});
        } else {
            Hold({0, 0, 0}, 60);
        }
        const int before = LiveCount<SceneObject>();
        SettledFrames(100);
        EXPECT_EQ(LiveCount<SceneObject>(), before) << draws;
    }
}

TEST_F(PencilTest, TheDesktopsSelectionIsPickedAgainBeforeAnEdit)
{
    Load(peers::MakeBox());
    const double inches = 39.37007874015748;
    peer.Received();
    peer.Send({{{"cmd", "selection"},
                {"id", 0},
                {"id_list", {22, 99}},
                {"v", {0, 0, 0, inches, 0, 0, 0, 0, inches}}},
               {}});
    ASSERT_TRUE(FramesUntil([&] { return selection().HasSelection(); }));
    Frames(10);
    EXPECT_FALSE(peer.Wait({{"cmd", "selection"}}, 0.1)) << "what came doesn't go back";
    Hold({0, 0, 0});
    Click();
    Hold({-0.5, 0, 0});
    Click();
    std::string commands;
    for (const Json& record : Edit())
        commands += record["cmd"].get<std::string>() + " ";
    // Of the two ids and the edge that came, one face and one edge are picked again and saved as
    // the old selection before the new edge is added.
    EXPECT_EQ(commands,
              "edit_pick_face edit_pick_edge edit_save_old_selection edit_add_edge apply ");
}
