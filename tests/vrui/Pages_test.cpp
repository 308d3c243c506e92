#include "vrui/DialogsTest.h"
#include "vrui/DistanceKeypad.h"
#include "vrui/PageDlg.h"
#include "vrui/PopupDialogsContainer.h"
#include "vrui/PopupMenu.h"

using namespace engine;

namespace {

class PagesTest : public DialogsTest {
protected:
    PagesTest()
    {
        TipAt({0, 1.3f, 0.4f});
        Frames(2);
        DistanceKeypad::OpenKeypad(&Hand(), 0, 1, {});
        Frames(6);
        page = OpenCanvas()->object->Add<PopulationDlg>();
    }
    Ref<PopulationDlg> page;
};

} // namespace

// The keypad takes the place of the dialog that asked for it, and so ends the task that opened it.
TEST_F(PagesTest, OpensAKeypadAndAMenuInItsPlace)
{
    EXPECT_EQ(page->InFrontOf(), OpenCanvas()->transform);
    std::string entered;
    StartTask(page, page->ShowTextKeypadCoroutine(
                        &Hand(), "Name", "Sofa", [&](const std::string& text) { entered = text; }));
    EXPECT_FALSE(PopupDialogsContainer::GetDialog<TextKeypad>());
    Frames(6);
    auto keypad = PopupDialogsContainer::GetDialog<TextKeypad>();
    ASSERT_TRUE(keypad);
    EXPECT_EQ(keypad->titleText->text, "Name");
    EXPECT_FALSE(page);

    page = OpenCanvas()->object->Add<PopulationDlg>();
    int chosen = 0;
    StartTask(page, page->ShowMenuCoroutine({PopupMenuItem("First", [&] { ++chosen; })}, true));
    Frames(6);
    EXPECT_FALSE(page);
    Click(ButtonWith("First"));
    Frames(2);
    EXPECT_EQ(chosen, 1);
}

TEST_F(PagesTest, WhatItEmptiesIsNeitherSeenNorHit)
{
    auto list = RectTransform::Create("List", page->transform);
    const Ref<SceneObject> line = RectTransform::Create("Line", list->transform);
    PopulationDlg::DestroyContent(*list->transform);
    EXPECT_GT(line->transform->Position().y, 10000);
    Frames(1);
    EXPECT_FALSE(line);
}
