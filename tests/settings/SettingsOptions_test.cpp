// What the options page shows, stores and refuses.

#include "core/MessageBox.h"
#include "settings/SettingsOptions.h"
#include "tools/snapping/SnapTest.h"
#include "vrui/SettingsDialog.h"

using namespace engine;

namespace {

class OptionsTest : public SnapTest {
protected:
    void SetUp() override
    {
        SnapTest::SetUp();
        Offer<IUserSide>(&rooms); // in place of the scene's own
    }
    void Open()
    {
        SettingsDialog::Open(Hand(), SettingsPage::Options);
        Frames(3);
        page = SettingsDialog::GetPage<SettingsOptions>();
        ASSERT_TRUE(page);
    }
    static std::string Stored(const char* key) // once lazy writes are done
    {
        return MessageBox::ReadRegistry(key, "nothing");
    }

    Ref<SettingsOptions> page;
};

} // namespace

TEST_F(OptionsTest, TheSnappingDistanceGoesInLargerStepsFrom30MillimetresOn)
{
    MessageBox::WriteRegistry("unity_snapscale", "22");
    Open();
    EXPECT_EQ(page->snapSlider->value(), 10);
    for (auto [value, mm] : {std::pair(14, 30), {15, 35}, {0, 2}, {28, 100}}) {
        page->snapSlider->SetValue(float(value));
        EXPECT_EQ(GetSnapScaleMm(), mm);
        page->PreparePanel();
        EXPECT_EQ(page->snapSlider->value(), float(value));
    }
    Frames(25);
    EXPECT_EQ(Stored("unity_snapscale"), "100");
}

TEST_F(OptionsTest, ShowsTheNextLargerTurnThatItOffers)
{
    Open();
    for (auto [angle, entry] : {std::pair(20, 2), {60, 0}, {0, 5}, {1, 4}, {200, 0}}) {
        Options::Current().joystick_turn_angle.Set(angle);
        page->PreparePanel();
        EXPECT_EQ(page->toolboxTurnAngle->Value(), entry) << angle;
    }
    page->toolboxTurnAngle->Set(1);
    EXPECT_EQ(GetJoystickTurnAngleOption(), 45);
}

TEST_F(OptionsTest, WallsOpenOnlyToThoseWhoMoveContinuously)
{
    SettingsOptions::SetContinuousMovementOptionFlags(0);
    Open();
    EXPECT_FALSE(page->toolboxWalkThroughWalls->interactable);
    page->toolboxContinuousMovement->Set(true);
    Frames(2);
    EXPECT_TRUE(page->toolboxWalkThroughWalls->interactable);
    page->toolboxWalkThroughWalls->Set(true);
    Frames(25);
    EXPECT_EQ(Stored("unity_continuous_movement"), "3");
}

TEST_F(OptionsTest, GroupsStaySharedWithADesktopThatKnowsNoOtherWay)
{
    Open();
    Hub().extra_support_flags = NetworkConn::ESF_OPEN_SKETCHUP_GROUP;
    page->openGroupsNatively->Set(1);
    Frames(5);
    ASSERT_EQ(rooms.boxes.size(), 1u);
    EXPECT_EQ(rooms.boxes[0].title, "Cannot set to 'local'");
    EXPECT_EQ(page->openGroupsNatively->Value(), 0);
    EXPECT_FALSE(GetOpenGroupsNativelyOption());
}

TEST_F(OptionsTest, AGroupThatIsOpenOnlyHereMustBeClosedBeforeGroupsAreShared)
{
    Load(BoxWithGroup());
    Hub().extra_support_flags =
        NetworkConn::ESF_OPEN_SKETCHUP_GROUP | NetworkConn::ESF_EDIT_NATIVE_GROUP;
    Open();
    page->openGroupsNatively->Set(1);
    EXPECT_TRUE(GetOpenGroupsNativelyOption());
    auto& geometry = *Root().geometry;
    geometry.bkgnd_thread->RNativeOpenGroup(geometry.topggeom->children.at(0));
    ASSERT_TRUE(FramesUntil([&] { return !geometry.CurrentGroupIsTopLevel(); }));

    page->openGroupsNatively->Set(0);
    Frames(5);
    ASSERT_EQ(rooms.boxes.size(), 1u);
    EXPECT_TRUE(rooms.boxes[0].is_red);
    EXPECT_EQ(rooms.boxes[0].text,
              "There is 1 group or component currently opened in Quorvane and not in Sketchup.  "
              "You must close it first.");
    EXPECT_EQ(page->openGroupsNatively->Value(), 1);
    EXPECT_TRUE(GetOpenGroupsNativelyOption());
}

TEST_F(OptionsTest, TheAdviceOnMovingComesOnceAndIsRememberedWhenAnswered)
{
    SceneObject::Create("Advice")->Add<MovementAdvice>();
    rooms.boxes.clear();
    EXPECT_TRUE(GetContinuousMovementOption());
    EXPECT_FALSE(GetWalkThroughWallsOption());
    Frames(5);
    ASSERT_EQ(rooms.boxes.size(), 1u);
    EXPECT_EQ(rooms.boxes[0].force_ok_text_with_cancel, "Got it!");
    Frames(25);
    EXPECT_EQ(Stored("unity_continuous_movement"), "nothing");
    const auto& box = rooms.boxes[0];
    const std::function<void()> answers[] = {[&] { box.click_ok(1); }, box.click_cancel};
    for (const auto& answer : answers) {
        MessageBox::WriteRegistry("unity_continuous_movement", "");
        answer();
        Frames(25);
        EXPECT_EQ(Stored("unity_continuous_movement"), "1");
    }
}
