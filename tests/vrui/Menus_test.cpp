/*
 * Opens popup menus for the right hand or at an anchor and works them with scripted buttons,
 * checking which action runs, when the menu closes and where it stands. The opening button, the
 * trigger and the tip's place interact, so the order of press, show, move and release is what many
 * of these tests are about. Frames between the steps let the menu see them as separate events. Two
 * tests offer a made-up model sight to influence the placing.
 */
#include <gmock/gmock.h>

#include "engine/frame/Log.h"
#include "vrui/DialogWidgets.h"
#include "vrui/DialogsTest.h"
#include "vrui/IModelSight.h"

using namespace engine;
using Item = PopupMenuItem;

namespace {

class Menus : public DialogsTest {
protected:
    Menus()
    {
        TipAt({0, 1.3f, 0.5f});
        Frames(2);
    }
    void Show(const std::vector<Item>& items, bool track_trigger = false)
    {
        // The menu belongs to controller 1, the right hand. Tests that need another number of
        // frames or other arguments call ShowPopup themselves.
        PopupMenu::ShowPopup(Controller::GetController(1), items, 0, track_trigger);
        Frames(3);
    }
    static bool IsOpen() { return !FindAll<PopupMenu>().empty(); }
    // Moves the secondary button, which these tests hold while a menu opens.
    void Menu(bool down) { Change({.secondary = down}); }
};

} // namespace

TEST_F(Menus, AColumnIsChosenByItsNumber)
{
    int chosen = -1;
    bool was_open = true;
    auto choose = [&](int column) { chosen = column, was_open = FindAll<PopupMenu>().empty(); };
    Show({Item("Rows", Item::ECheckbox::Centered, {}),
          Item({"one", "two", "✓three"}, choose, "How many")},
         true);
    auto three = ButtonWith("three"); // without its mark
    const Color normal = three->Get<Button>()->target->Shown();
    // The marked column has a colour of its own, without red and with a green of 0.55.
    EXPECT_NEAR(normal.g, 0.55f, 1e-4f);
    EXPECT_EQ(normal.r, 0);

    // The title shares the hint of its row.
    auto title = ButtonWith("Rows")->Get<HintInPopupDialog>();
    ASSERT_TRUE(title && title->delegateTo);
    EXPECT_EQ(title->delegateTo->hint, "How many");

    Click(three);
    // Columns count from zero, so the third one reports 2.
    EXPECT_EQ(chosen, 2);
    Frames();
    EXPECT_FALSE(IsOpen());
}

TEST_F(Menus, ColumnsKeepTheirTextsApart)
{
    // The length is given because the text contains a zero byte, at which a plain literal would
    // end. The name must still make one button and not be split there.
    const std::string name("a\0b", 3);
    int chosen = -1;
    Show({Item({name, "", "c"}, [&](int column) { chosen = column; })}, true);
    EXPECT_EQ(FindAll<Button>().size(), 2u); // one for the name, none for the empty text
    Click(ButtonWith("c"));
    EXPECT_EQ(chosen, 1); // the empty one shifts those behind it
}

TEST_F(Menus, OnlyLinesWithAnActionCanBePressed)
{
    std::string done;
    // ActionIf with false yields no action, so "Never" gets a button that can't be pressed, while
    // CheckedIf concerns the mark and leaves the action alone.
    Show({Item("Off", {}), Item::separator(),
          Item("Shown", Item::CheckedIf(true), [&] { done = "shown"; }),
          Item("Never", Item::ECheckbox::None, Item::ActionIf(false, [&] { done = "never"; }))});
    // A line without an action swallows the click: the menu stays and nothing runs.
    Click(ButtonWith("Off"));
    EXPECT_TRUE(IsOpen());
    EXPECT_EQ(done, "");
    EXPECT_FALSE(ButtonWith("Never")->Get<Button>()->interactable);
    Click(ButtonWith("Shown"));
    EXPECT_EQ(done, "shown");
}

TEST_F(Menus, AnEmptyMenuSuspendsNothing)
{
    PopupMenu::ShowPopup(Controller::GetController(1), {});
    Frames(2);
    EXPECT_FALSE(IsOpen());
    // No request may reach the tools, since no menu would be there to end it.
    EXPECT_TRUE(tools.asked.empty());
}

TEST_F(Menus, TheButtonThatOpenedItClicksWhereItIsReleased)
{
    std::string done;
    const std::vector<Item> items{Item("First", [&] { done = "first"; }),
                                  Item("Second", [&] { done = "second"; })};
    // The button goes down before the menu exists and is still held when it appears, so its
    // release over a line counts as the choice.
    Menu(true);
    Frames(2);
    Show(items);
    TipAt(Middle(ButtonWith("Second")));
    Frames(3);
    Menu(false);
    Frames(4);
    EXPECT_EQ(done, "second");
    EXPECT_FALSE(IsOpen());

    // A tap leaves it open above the hand.
    done.clear();
    tools.over = true;
    // This time the hand doesn't move between press and release, so the release chooses nothing
    // and the menu waits for another press.
    TipAt({0, 1.3f, 0.5f});
    Frames(2);
    Menu(true);
    Frames(2);
    PopupMenu::ShowPopup(Controller::GetController(1), items);
    Frames(6);
    Menu(false);
    Frames(4);
    EXPECT_TRUE(IsOpen());
    EXPECT_EQ(done, "");
    Menu(true); // a second one closes it, where no line can be meant
    Frames(4);
    EXPECT_EQ(done, "");
    EXPECT_FALSE(IsOpen());
    Menu(false);
    Frames(2);
    tools.over = false;

    // Released beside the menu, without ever having been inside: it closes, nothing is done.
    done.clear();
    TipAt({0, 1.3f, 0.5f});
    Frames(2);
    Menu(true);
    Frames(2);
    PopupMenu::ShowPopup(Controller::GetController(1), items);
    // 60 cm to the side while the button is held. Unlike the tap, this release closes the menu.
    TipAt({0.6f, 1.3f, 0.5f});
    Frames(3);
    EXPECT_TRUE(IsOpen());
    Menu(false);
    Frames(3);
    EXPECT_EQ(done, "");
    EXPECT_FALSE(IsOpen());
}

TEST_F(Menus, APressBesideItClosesIt)
{
    Show({Item("Line", [] {})});
    TipAt({0.6f, 1.3f, 0.5f});
    Frames(2);
    Trigger(true);
    Frames(3);
    // The press alone doesn't close it; the release does.
    EXPECT_TRUE(IsOpen());
    Trigger(false);
    Frames(3);
    EXPECT_FALSE(IsOpen());

    Show({Item("Line", [] {})});
    Change({.primary = true}); // the toolbox opens in its place
    Frames(3);
    EXPECT_FALSE(IsOpen());
}

TEST_F(Menus, ATriggerThatWasHeldBeforeClosesNothing)
{
    // The press belongs to something that began before the menu, so its release beside the menu
    // must not close it. A new press and release at the same place does.
    Trigger(true); // in the middle of a drag
    Frames(2);
    Menu(true);
    Frames(2);
    Show({Item("Line", [] {})});
    TipAt({0, 1.31f, 0.5f}); // a hand never rests
    Menu(false);
    Frames(3);
    TipAt({0.6f, 1.3f, 0.5f});
    Frames(2);
    Trigger(false);
    Frames(3);
    EXPECT_TRUE(IsOpen());
    Trigger(true);
    Frames(2);
    Trigger(false);
    Frames(3);
    EXPECT_FALSE(IsOpen());
}

TEST_F(Menus, StandsWithItsFirstLineAtThePlace)
{
    auto anchor = SceneObject::Create("Anchor");
    anchor->transform->SetPosition({0, 1.2f, 1});
    const std::vector<Item> items(9, Item("Line", [] {}));
    PopupMenu::ShowPopup({}, items, 0, true, anchor->transform, true);
    Frames(2);
    auto canvas = OpenCanvas()->transform.As<RectTransform>();
    // The middle of the upper edge is 1.6 cm above the anchor and 4 cm nearer along z. With nine
    // lines, a menu centred on the anchor would reach much higher.
    ExpectNear(canvas->PointToWorld({0, canvas->Area().height / 2, 0}), {0, 1.216f, 0.96f});
}

TEST_F(Menus, StaysWhereItStandsAwayFromTheHandThatTappedForIt)
{
    struct : IModelSight { // a wall right behind the hand
        // Not one direction is free, so the placing can't find a spot in full view.
        float FreeWay(Vector3, Vector3) const override { return 0; }
    } model;
    Offer<IModelSight>(&model);
    TipAt({0, 0.9f, 0.4f});
    Frames(2);
    Menu(true);
    Frames(2);
    PopupMenu::ShowPopup(Controller::GetController(1), std::vector<Item>(9, Item("Line", [] {})));
    Frames(2);
    // If the menu covered the hand, releasing the button could choose a line. Being clear of it,
    // the tap leaves the menu open.
    EXPECT_FALSE(OpenCanvas()->IsInBounds(*Controller::GetController(1)));
    Menu(false);
    Frames(4);
    EXPECT_TRUE(IsOpen());
    TakeBack<IModelSight>(&model);
}

TEST_F(Menus, AWallDoesNotHideWhatAHandOpensAtIt)
{
    struct : IModelSight { // facing the head, and a step on which one looks down
        // The wall stands at z = 0.5; the step has its front at z = 0.45 and its top at y = 1.33.
        float FreeWay(Vector3 from, Vector3 to) const override
        {
            float free = 1;
            if (to.z > 0.5f)
                free = std::min(free, (0.5f - from.z) / (to.z - from.z));
            if (to.y < 1.33f && to.z > 0.45f)
                free = std::min(free, std::max((from.y - 1.33f) / (from.y - to.y),
                                               (0.45f - from.z) / (to.z - from.z)));
            return free;
        }
    } model;
    Offer<IModelSight>(&model);
    const Vector3 head = Camera::Main()->transform->Position();
    for (const float height : {1.3f, 0.9f, 0.6f}) { // of the hand
        // 1 cm before the step's front, at heights from just below its top to far beneath it.
        TipAt({0, height, 0.44f});
        Frames(2);
        Show(std::vector<Item>(9, Item("Line", [] {})));
        auto canvas = OpenCanvas()->transform.As<RectTransform>();
        // The 21 points run up the left edge from the lower to the upper corner, and each must be
        // wholly visible from the head.
        const Rect area = canvas->Area();
        for (int i = 0; i <= 20; ++i)
            EXPECT_EQ(model.FreeWay(head, canvas->PointToWorld(
                                              {area.x, area.y + area.height * float(i) / 20, 0})),
                      1)
                << "at " << i << "/20 of its height, the hand at " << height;
    }
    TakeBack<IModelSight>(&model);
}
