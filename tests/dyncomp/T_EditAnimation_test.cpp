// What a hand shows, and what the desktop is told of it.

#include "dyncomp/AnimationTest.h"
#include "dyncomp/T_EditAnimation.h"
#include "geometry/GeomBkgndThread.h"
#include "tools/framework/TextOnController.h"

using namespace engine;

namespace {

// The fixture loads one block of half size and plays the hand's part in Show, which hands back the
// edits that the desktop receives. The tests choose places, and read index and amount from that
// answer.
class EditAnimation : public AnimationTest {
protected:
    void Prepare(T_Animation& tool) override
    {
        AnimationTest::Prepare(tool);
        tool.editAnimationTool = Resource<T_EditAnimation>("Animation/Edit");
    }
    void SetUp() override
    {
        AnimationTest::SetUp();
        Instantiate(Resource<TextOnController>("TextOnController"));
        Load(peers::MakeBlocks({{.at = {1, 2, 1}, .size = 0.5}}));
    }
    // Clicks at the first place, goes along the others, and clicks at the last. From the block's
    // origin.
    std::vector<peers::Json> Show(const std::vector<Vector3d>& places, int block = 0)
    {
        const Vector3d origin = Find(block)->matrix().MultiplyPoint({});
        // The block is selected just long enough for the menu to offer its entry; the selection is
        // cleared before the hand goes on.
        selection().AddToSelection(Find(block));
        Hold(origin);
        for (const PopupMenuItem& item : tool->ToolMenuCommands(Hand()))
            if (item.text == "add animation...")
                item.on_click(0);
        selection().ClearSelection();
        // The first click happens at the first place, so the change is measured from there and not
        // from the block's origin.
        Hold(origin + places.at(0));
        Click();
        for (const Vector3d& place : places)
            Hold(origin + place, 2);
        Click();
        return Edit(60);
    }
    // On the ring about the vertical axis.
    static std::vector<Vector3d> Around(double from, double to)
    {
        std::vector<Vector3d> places;
        // 21 places in even steps: from 45 to 315 each step is 13.5 degrees, so the sense of
        // turning stays clear beyond half a turn.
        for (int i = 0; i <= 20; ++i) {
            const double angle = glm::radians(from + (to - from) * i / 20);
            // 0 degrees lies on +z and 90 on +x.
            places.emplace_back(0.115 * std::sin(angle), 0, 0.115 * std::cos(angle));
        }
        return places;
    }
};

} // namespace

TEST_F(EditAnimation, SpeaksOfTheDesktopsAxes)
{
    constexpr double FOOT = 0.3048, ASIDE = 0.4; // so far out there are no rings
    // Amounts are inches and degrees: 0.3048 / 0.0254 gives 12. Index 0 follows x, 1 follows z and
    // 2 the height. Index 5 is the turn about the vertical, counted against the angle in Around,
    // so 45 to 135 gives -90.
    const struct {
        const char* what;
        std::vector<Vector3d> places;
        int varindex;
        double amount;
    } cases[] = {
        {"to the right", {{0, ASIDE, 0}, {FOOT, ASIDE, 0}}, 0, 12},
        {"to the front", {{0, ASIDE, 0}, {0, ASIDE, -FOOT}}, 1, -12},
        {"up, and a little aside", {{0, ASIDE, 0}, {0.03, ASIDE + FOOT, 0.02}}, 2, 12},
        {"a quarter turn", Around(45, 135), 5, -90},
        {"the other way", Around(45, -45), 5, 90},
        {"three quarters", Around(45, 315), 5, -270},
    };
    for (const auto& one : cases) {
        const auto edit = Show(one.places);
        ASSERT_EQ(edit.size(), 2u) << one.what;
        EXPECT_EQ(edit[0]["group_id"], 41) << one.what;
        EXPECT_EQ(edit[0]["varindex"], one.varindex) << one.what;
        EXPECT_NEAR(edit[0]["amount"].get<double>(), one.amount, 0.2) << one.what;
    }
    // Two equal places make no change, so not even one edit may go out.
    EXPECT_TRUE(Show({{0, ASIDE, 0}, {0, ASIDE, 0}}).empty()) << "nothing was shown";
}

TEST_F(EditAnimation, SpeaksOfTheAxesOfTheOpenedGroup)
{
    Load(peers::MakeBlocks({{.at = {1, 2, 1}, .size = 0.5}, {.at = {3, 2, 0}, .inside = 0}}));
    const Matrix4x4d quarter =
        Matrix4x4d::GetTranslationRotationMatrix({}, Quaterniond::AngleAxis(90, Vector3d::up));
    const Group around = Find(0);
    // The outer block gets a quarter turn, so a move along the world's -z must come back as index
    // 0, the group's own x.
    around->gdef->original_matrix = around->gdef->original_matrix * quarter;
    around->UpdateMatrix();
    Root().geometry->bkgnd_thread->RNativeOpenGroup(around);
    ASSERT_TRUE(FramesUntil([&] { return Find(0)->is_active_self(); }));
    SettledFrames(3);
    const auto move = Show({{0, 0.4, 0}, {0, 0.4, -0.3}}, 1);
    ASSERT_GE(move.size(), 2u);
    // The edits of the move are the last two; whatever came before them is passed over.
    const peers::Json& edit = move.at(move.size() - 2);
    EXPECT_EQ(edit["varindex"], 0);
    // 0.3 / 0.0254 is about 11.8 inches, and the outer group's scale of one half doubles that to
    // 23.6.
    EXPECT_NEAR(edit["amount"].get<double>(), 2 * 0.3 / 0.0254, 0.2) << "it is half as large";
    EXPECT_FALSE(Show(Around(45, 135), 1).empty()) << "it lies straight in its group";
}

// The desktop turns components about one axis only, and none that are mirrored.
TEST_F(EditAnimation, RefusesTurnsThatTheDesktopCannotStore)
{
    const Group group = Find(0);
    const Matrix4x4d straight = group->gdef->original_matrix;
    const struct {
        const char* what;
        Vector3d turned_about;
        double mirror;
        bool possible;
    } cases[] = {{"about its own axis", {0, 1, 0}, 1, true},
                 {"tilted", {1, 0, 0}, 1, false},
                 {"mirrored", {0, 1, 0}, -1, false}};
    for (const auto& one : cases) {
        // Each case starts again from the straight matrix, otherwise the turns of 30 degrees would
        // add up.
        group->gdef->original_matrix =
            straight *
            Matrix4x4d::GetTranslationRotationMatrix({},
                                                     Quaterniond::AngleAxis(30, one.turned_about)) *
            Matrix4x4d::GetTranslationScalingMatrix({}, {one.mirror, 1, 1});
        group->UpdateMatrix();
        EXPECT_EQ(!Show(Around(45, 135)).empty(), one.possible) << one.what;
    }
}
