#include "tools/framework/PopupDialogTool.h"

#include "content/vrui/Parts.h"
#include "tools/framework/ToolDriver.h"
#include "tools/framework/ToolRoom.h"
#include "tools/framework/ToolSelectionUI.h"
#include "vrui/DialogsTest.h"

using namespace engine;

namespace {

// A dialog beside a model: the tool driver brings it the hands.
class DialogTool : public DialogsTest {
protected:
    DialogTool()
    {
        auto toolbox = SceneObject::Create("Toolbox")->Add<ToolSelectionUI>();
        SceneLoader::Register(toolbox);
        OfferToolRoom();
        SceneLoader::Get<Model>()->SetupEmptyModel({{0, 0, 0}, {1, 1, 1}}, 0, false, false, "");
        ToolDriver::ActivateOverlays();

        auto root = SceneObject::Create("Sample");
        root->SetActive(false);
        root->transform->SetLocalPosition({0, 1.3f, 0.5f});
        panel = parts::BeginDialog(*root, {600, 400});
        button = parts::AddButton(panel, "Button", "Press");
        parts::InMiddle(button->transform.As<RectTransform>(), {200, 80});
        button->on_click.Add([this] { ++clicks; });
        root->SetActive(true);
        root->Get<PopupDialog>()->ShowDialog({});
        TipAt({0.5f, 1.3f, 0.5f});
        Frames(3);
    }

    Ref<RectTransform> panel;
    Ref<Button> button;
    int clicks = 0;
};

} // namespace

TEST_F(DialogTool, HoverPressAndReleaseGiveOneClick)
{
    ASSERT_TRUE(panel->object->Get<PopupDialogTool>());
    EXPECT_FALSE(ToolDriver::ControllersUpdateWasSuspended());
    TipAt(Middle(button->object));
    Frames(2);
    EXPECT_EQ(button->State(), ControlState::Highlighted);
    Trigger(true);
    Frames(2);
    EXPECT_EQ(button->State(), ControlState::Pressed);
    EXPECT_EQ(clicks, 0);
    Trigger(false);
    Frames(2);
    EXPECT_EQ(clicks, 1);
    EXPECT_FALSE(ToolBase::CurrentlyUsingSomeTool());

    TipAt({0.5f, 1.3f, 0.5f});
    Frames();
    EXPECT_EQ(button->State(), ControlState::Highlighted);
    Frames();
    EXPECT_EQ(button->State(), ControlState::Normal);
}

TEST_F(DialogTool, TheHandThatGrippedLastCarriesIt)
{
    auto tool = panel->object->Get<PopupDialogTool>();
    TipAt(Middle(button->object), 0);
    TipAt(Middle(button->object));
    Change({.grip = true}, 0);
    Change({.grip = true});
    Frames(2);
    EXPECT_TRUE(tool->LocalToolGripDown(Hand(1)));
    EXPECT_TRUE(tool->LocalToolGripDown(Hand(0)));
    TipAt({0, 1.5f, 0.5f}, 0);
    TipAt({0.3f, 1.3f, 0.5f}, 1);
    Frames(2);
    ExpectNear(panel->Position(), {0, 1.5f, 0.5f});
    Change({.grip = false}, 0);
    Frames(2);
    TipAt({0, 1, 0.5f}, 0);
    Frames(2);
    ExpectNear(panel->Position(), {0, 1.5f, 0.5f});
}
