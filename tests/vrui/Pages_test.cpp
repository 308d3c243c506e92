/*
 * Tests what dialog pages do inside a dialog: opening a keypad or menu in their place, emptying a
 * list, and being shown and refreshed by the settings. Two small pages that count their
 * preparations are registered with the settings at program start. The fixture opens a distance
 * keypad merely to have a canvas and adds a page to it.
 */
#include "content/vrui/SettingsPages.h"
#include "vrui/DialogsTest.h"
#include "vrui/DistanceKeypad.h"
#include "vrui/PageDlg.h"
#include "vrui/PopupDialogsContainer.h"
#include "vrui/PopupMenu.h"

using namespace engine;

class FirstPage : public PageDlg {
public:
    int prepared = 0;
    void PreparePanel() override { ++prepared; }
};
// Derives from the first page, so a search for FirstPage finds either kind and can read its count.
class SecondPage : public FirstPage {};
BOOST_DESCRIBE_STRUCT(FirstPage, (PageDlg), ())
BOOST_DESCRIBE_STRUCT(SecondPage, (FirstPage), ())
ENGINE_COMPONENT(FirstPage)
ENGINE_COMPONENT(SecondPage)

static const bool SECOND = AddSettingsPage(
    SettingsPage::Options, "Second", [](auto page) { page->object->template Add<SecondPage>(); });
static const bool FIRST = AddSettingsPage(
    SettingsPage::Tags, "First", [](auto page) { page->object->template Add<FirstPage>(); });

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
    // The keypad isn't there right after the start of the task; it takes some frames to open. By
    // then the page is gone, so its reference turns false.
    StartTask(page, page->ShowTextKeypadCoroutine(
                        &Hand(), "Name", "Sofa", [&](const std::string& text) { entered = text; }));
    EXPECT_FALSE(PopupDialogsContainer::GetDialog<TextKeypad>());
    Frames(6);
    auto keypad = PopupDialogsContainer::GetDialog<TextKeypad>();
    ASSERT_TRUE(keypad);
    EXPECT_EQ(keypad->titleText->text, "Name");
    EXPECT_FALSE(page);

    // The former page was destroyed with its dialog, so the menu needs a new one, placed on the
    // keypad's canvas.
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
    // Destroyed objects last until the frame has passed. Until then the content is moved far up,
    // where neither eye nor hand meets it, and the line goes along as a child.
    PopulationDlg::DestroyContent(*list->transform);
    EXPECT_GT(line->transform->Position().y, 10000);
    Frames(1);
    EXPECT_FALSE(line);
}

TEST_F(PagesTest, TheSettingsShowThePageThatIsAskedForAndLaterTheLastOne)
{
    // Each active page adds a number, so "Second 1" also proves that no other page shows.
    auto shown = [] { // title, and who prepared how often
        auto dialog = PopupDialogsContainer::GetDialog<SettingsDialog>();
        std::string text = dialog->titleText->text;
        for (auto& page : dialog->object->Below<FirstPage>()) // active ones
            text += " " + std::to_string(page->prepared);
        return text;
    };
    SettingsDialog::Open(Hand(), SettingsPage::Options);
    Frames(3);
    EXPECT_EQ(shown(), "Second 1");
    Click(ButtonWith("First"));
    Frames(2);
    EXPECT_EQ(shown(), "First 1");
    // Refreshing a page that isn't shown leaves the count at 1; refreshing the current one makes
    // it 2.
    SettingsDialog::RefreshPage<SecondPage>(); // doesn't show
    SettingsDialog::RefreshCurrentPage();
    Frames(1);
    EXPECT_EQ(shown(), "First 2");
    PopupDialogsContainer::CloseDialog<SettingsDialog>();
    // Without an open dialog this must do nothing. Opened again without a page, the settings
    // return to "First", and a count of 1 shows that the page was made anew.
    SettingsDialog::RefreshCurrentPage();
    SettingsDialog::Open(Hand());
    Frames(3);
    EXPECT_EQ(shown(), "First 1");
}
