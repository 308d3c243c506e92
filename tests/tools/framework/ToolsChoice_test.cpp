// Which tools people switch off, from the stored text through the dialog and back.

#include <gmock/gmock.h>

#include "ToolTest.h"
#include "core/MessageBox.h"
#include "tools/framework/ToolsChoiceDialog.h"
#include "vrui/PopupDialogsContainer.h"

using namespace engine;

namespace {
std::string Stored()
{
    return MessageBox::ReadRegistry("unity_tools_disabled", "nothing");
}
} // namespace

TEST_F(ToolTest, TheFirstClickBeginsTheChoiceTheNextOnesMakeIt)
{
    auto dialog = PopupDialogsContainer::OpenDialog<ToolsChoiceDialog>({.ctrl = &Hand()});
    Frames(3);
    EXPECT_EQ(Stored(), "nothing");
    auto buttons = dialog->buttonsPanel->object->Below<Button>();
    ASSERT_EQ(buttons.size(), 1u);
    auto hint = buttons[0]->object->Get<HintInPopupDialog>();
    EXPECT_EQ(hint->hint, "Test Tool");
    for (const char* expected : {"1", "1;Test Tool", "1"}) {
        buttons[0]->on_click();
        EXPECT_EQ(Stored(), expected);
        EXPECT_EQ(hint->hint, std::string(expected) == "1" ? "Test Tool" : "Test Tool (OFF)");
    }
}

TEST_F(ToolTest, AnIconThatGetsItsLookWhenItShowsHasItInTheDialogToo)
{
    auto icon = tool->object->Get<GrayTool>();
    icon->submenuFrom = SceneObject::Create("Above", toolbox->transform)->Add<GrayTool>();
    icon->onActivate = [icon] { SceneObject::Create("Look", icon->transform); };
    auto dialog = PopupDialogsContainer::OpenDialog<ToolsChoiceDialog>({.ctrl = &Hand()});
    Frames(3);
    ASSERT_EQ(dialog->toolsPanel->ChildCount(), 1);
    EXPECT_TRUE(dialog->toolsPanel->Child(0)->Find("Look"));
}

TEST_F(ToolTest, AnyStoredTextCanBeRead)
{
    struct {
        const char* text;
        bool mode;
        std::set<std::string> names;
    } const cases[] = {{"", false, {}},
                       {"1;Eraser; Push Pull ", true, {"Eraser", "Push Pull"}},
                       {"what;;-;Scale", false, {"Scale"}},
                       {"0;Settings", false, {"Settings"}}};
    for (const auto& one : cases) {
        MessageBox::WriteRegistry("unity_tools_disabled", one.text);
        toolbox->custom_disabled_tools.clear();
        toolbox->custom_disabled_tools_mode = false;
        ToolsChoiceDialog::LoadDisabledTools(*toolbox);
        EXPECT_EQ(toolbox->custom_disabled_tools_mode, one.mode) << one.text;
        EXPECT_EQ(toolbox->custom_disabled_tools, one.names) << one.text;
    }
}
