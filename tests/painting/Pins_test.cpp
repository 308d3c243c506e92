// Three pins move, turn and skew the texture of a face: 0.5 × 0.25 m, upright at z = 0.

#include "content/OverlayIds.h"
#include "painting/PaintingTest.h"

using namespace engine;

ENGINE_SCENE("Scene 1", BuildSnapTestScene)

namespace {

class Pins : public PaintingTest {
protected:
    std::vector<PopupMenuItem> MenuAt(Vector3d place) // where the hand points ahead, at +Z
    {
        Hold(place);
        return tool->ToolMenuCommands(Hand());
    }
    void LoadAndOpenGroup(const peers::SamplesLook& look)
    {
        Load(peers::MakeSamples(look));
        Geometry& geometry = *Root().geometry;
        geometry.bkgnd_thread->RNativeOpenGroup(geometry.topggeom->children.at(0));
        ASSERT_TRUE(FramesUntil([&] { return geometry.current_ggeom() != geometry.topggeom; }));
        SettledFrames(3);
    }
    void TakePins(Vector3d place)
    {
        const auto menu = MenuAt(place);
        ASSERT_EQ(menu.at(0).text, "texture position...");
        ASSERT_TRUE(menu.at(0).on_click);
        menu.at(0).on_click(0);
        SettledFrames(3);
        ASSERT_TRUE(InUse());
    }
    void Drag(Vector3d from, Vector3d to)
    {
        Hold(from);
        Trigger(true);
        SettledFrames(2);
        Hold(to);
        Trigger(false);
        SettledFrames(2);
    }
    void ExpectPins(const std::array<Vector3, 3>& places)
    {
        const int ids[] = {OV_PIN_MOVE, OV_PIN_TURN, OV_PIN_SKEW};
        for (size_t i = 0; i < 3; ++i) {
            std::vector<Vector3> found;
            for (auto& pointer : FindAll<O_Pointer>())
                if (pointer->overlay_id == ids[i] && pointer->object->Active())
                    found.push_back(pointer->transform->Position());
            ASSERT_EQ(found.size(), 1u) << "pin " << i;
            EXPECT_LT(glm::distance(found[0], places[i]), 1e-3f)
                << "pin " << i << " is at " << found[0].x << " " << found[0].y << " " << found[0].z;
        }
    }
    // What the edit says of the texture, as the desktop counts.
    std::vector<double> MovedTo()
    {
        std::vector<double> places;
        for (const auto& record : Edit())
            if (record.at("cmd") == "edit_setuv") {
                EXPECT_EQ(record.at("id"), 23);
                EXPECT_EQ(record.at("front"), 1);
                places = record.at("v_list").get<std::vector<double>>();
            } else if (record.at("cmd") == "apply") {
                EXPECT_EQ(record.at("op_name"), "Texture position");
            }
        return places;
    }
    void ExpectEdit(const std::vector<double>& places)
    {
        EXPECT_THAT(MovedTo(), testing::Pointwise(testing::DoubleNear(1e-3), places));
    }
    const std::vector<double> MOVED{27.559055, 0,         15.748031, 47.244094, 0,
                                    15.748031, 27.559055, 0,         25.590551};
};

} // namespace

TEST_F(Pins, StandAtTheCornersOfATileAndMoveIt)
{
    Load(peers::MakeSamples());
    const Vector3d away{0.6, 0.3, -1};
    TakePins(away);
    ExpectPins({{{0.5f, 0.25f, 0}, {1, 0.25f, 0}, {0.5f, 0.5f, 0}}});
    Drag({0.5, 0.25, 0}, {0.7, 0.4, 0});
    ExpectPins({{{0.7f, 0.4f, 0}, {1.2f, 0.4f, 0}, {0.7f, 0.65f, 0}}});
    Hold(away);
    Click();
    ExpectEdit(MOVED);
    EXPECT_FALSE(InUse());
}

TEST_F(Pins, ObeyTheHandThatPressesHoweverNearTheOtherOneIs)
{
    Load(peers::MakeSamples());
    const Vector3d away{0.6, 0.3, -1};
    TakePins(away);
    MoveTo({1, 0.25, 0}, 0);
    Drag({0.51, 0.25, 0}, {0.71, 0.4, 0});
    ExpectPins({{{0.7f, 0.4f, 0}, {1.2f, 0.4f, 0}, {0.7f, 0.65f, 0}}});
    MoveTo({0.7, 0.4, 0}, 0);
    Hold(away);
    Click();
    ExpectEdit(MOVED);
}

TEST_F(Pins, StandAtTheCornersInAnOpenedGroupToo)
{
    LoadAndOpenGroup({.in_group = true});
    const Vector3d away{3.2, 0.6, -1};
    TakePins(away);
    ExpectPins({{{3, 0.5f, 0}, {4, 0.5f, 0}, {3, 1, 0}}});
    Drag({3, 0.5, 0}, {3.4, 0.8, 0});
    Hold(away);
    Click();
    ExpectEdit(MOVED);
}

// Single precision has steps of a millimetre there.
TEST_F(Pins, LeaveATextureItsSizeTenKilometresAway)
{
    constexpr double FAR = 10'000;
    LoadAndOpenGroup({.in_group = true, .group_x = FAR});
    const Vector3d away{FAR + 1.2, 0.6, -1};
    TakePins(away);
    Drag({FAR + 1, 0.5, 0}, {FAR + 1.4, 0.8, 0});
    Hold(away);
    Click();
    const std::vector<double> moved = MovedTo();
    ASSERT_EQ(moved.size(), MOVED.size());
    EXPECT_NEAR(moved.at(3) - moved.at(0), MOVED.at(3) - MOVED.at(0), 1e-3);
    EXPECT_NEAR(moved.at(8) - moved.at(2), MOVED.at(8) - MOVED.at(2), 1e-3);
}

TEST_F(Pins, TurnAndStretchTheTextureAsAWholeButLeaveItAnArea)
{
    Load(peers::MakeSamples());
    TakePins({0.6, 0.3, -1});
    Drag({1, 0.25, 0}, {0.5, 1.25, 0});
    ExpectPins({{{0.5f, 0.25f, 0}, {0.5f, 1.25f, 0}, {0, 0.25f, 0}}});
    Drag({0.5, 1.25, 0}, {0.5, -0.75, 0}); // half round: it isn't mirrored
    ExpectPins({{{0.5f, 0.25f, 0}, {0.5f, -0.75f, 0}, {1, 0.25f, 0}}});
    Drag({1, 0.25, 0}, {0.5, 0.25, 0}); // onto the first one
    ExpectPins({{{0.5f, 0.25f, 0}, {0.5f, -0.75f, 0}, {1, 0.25f, 0}}});
}

TEST_F(Pins, MoveTheSameFaceWhenAnAnswerComesMeanwhile)
{
    Load(peers::MakeSamples());
    const Vector3d away{0.6, 0.3, -1};
    TakePins(away);
    peer.SendModel(peers::MakeSamples(), {}, {}, true);
    peer.Flush();
    SettledFrames(30);
    Drag({0.5, 0.25, 0}, {0.7, 0.4, 0});
    Hold(away);
    Click();
    ExpectEdit(MOVED);
}

TEST_F(Pins, GoWithTheNextPressWhenTheDesktopHasGone)
{
    Load(peers::MakeSamples());
    TakePins({0.6, 0.3, -1});
    Drag({0.5, 0.25, 0}, {0.7, 0.4, 0});
    peer.Close();
    ASSERT_TRUE(FramesUntil([&] { return !Hub().IsConnectedForEdits(); }));
    Click();
    EXPECT_FALSE(InUse());
}
