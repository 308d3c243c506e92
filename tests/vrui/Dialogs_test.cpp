#include <gmock/gmock.h>

#include "content/vrui/Parts.h"
#include "engine/frame/Log.h"
#include "vrui/DialogRenderer.h"
#include "vrui/DialogsTest.h"
#include "vrui/InProgress.h"
#include "vrui/MessageBoxDialog.h"
#include "vrui/MuteIndicator.h"
#include "vrui/PopupDialogsContainer.h"
#include "vrui/UserSide.h"

using namespace engine;
using parts::AtTop;

namespace {

// Sums up what the thumb scrolls.
struct Scrolled : Component, PointerHandler {
    Vector2 sum{0};
    bool Handles(PointerEvent kind) const override { return kind == PointerEvent::Scroll; }
    void On(PointerEvent, Pointer& pointer) override { sum += pointer.scroll; }
};
BOOST_DESCRIBE_STRUCT(Scrolled, (Component), ())
ENGINE_COMPONENT(Scrolled)

class Dialogs : public DialogsTest {
protected:
    // An open dialog with a panel that takes hits, its middle at (0, 1.3, 0.5).
    Ref<RectTransform> Panel(Vector2 size = {600, 400}, bool modal = true)
    {
        auto root = SceneObject::Create("Sample");
        root->SetActive(false);
        root->transform->SetLocalPosition({0, 1.3f, 0.5f});
        auto panel = parts::BeginDialog(*root, size, {.modal = modal});
        parts::AddRect(panel, "Back")->object->Add<RectGraphic>();
        root->SetActive(true);
        root->Get<PopupDialog>()->ShowDialog({});
        Frames(2);
        return panel;
    }
    Ref<PopupDialogCanvas> Canvas(Ref<RectTransform> panel)
    {
        return panel->object->Get<PopupDialogCanvas>();
    }
};

} // namespace

// ── Placing ──

TEST_F(Dialogs, AMessageBoxOpensBeforeTheHead)
{
    struct Case {
        Vector3 head, look, middle;
    } cases[] = {
        {{0, 1.7f, 0}, {0, 0, 1}, {0, 1.55f, 0.47f}},
        {{0, 0.65f, 0}, {0, 0, 1}, {0, 0.65f, 0.47f}},              // raised into reach
        {{0, 1.7f, 0}, {0, -1, 0}, {0, 1.456f, 0.4605f}},           // straight down
        {{0, 1.7f, 0}, {0, -0.985f, 0.174f}, {0, 1.456f, 0.4605f}}, // 80° down
    };
    for (auto& c : cases) {
        const Vector3 up = c.look.y < -0.99f ? Vector3(0, 0, 1) : Vector3(0, 1, 0);
        device->Change(HeadChange{.position = c.head, .rotation = Look(c.look, up)});
        Frames(2);
        MessageBoxDialog::OpenInToolbar({.title = "Hello", .text = "First line"});
        Frames(2);
        ExpectNear(OpenCanvas()->transform->Position(), c.middle, 5e-4f);
    }
}

TEST_F(Dialogs, AMessageBoxIsNotHiddenByAnOpenDialog)
{
    struct Case {
        float height; // of the open dialog, which is nearer to the eyes
        std::string text;
        Vector3 middle;
    } cases[] = {
        {1.5f, "", {0, 1.5817f, 0.3707f}},
        {1.35f, "", {0, 1.55f, 0.47f}},                         // below the box
        {1.35f, std::string(4000, 'x'), {0, 1.5804f, 0.3748f}}, // reaches behind it
    };
    auto other = Panel({1500, 1000}, false);
    for (auto& c : cases) {
        other->SetPosition({0, c.height, 0.4f});
        MessageBoxDialog::OpenInToolbar({.title = "Hello", .text = c.text});
        Frames(2);
        ExpectNear(OpenCanvas()->transform->Position(), c.middle, 5e-4f);
    }
}

TEST_F(Dialogs, AMessageBoxComesToWhoeverPressesElsewhereAndDoesNotSeeIt)
{
    const Vector3 aside{0.3f, 1.5f, 0.4f};
    auto press = [&] {
        Trigger(true);
        Frames(2);
        Trigger(false);
        Frames(2);
    };
    for (bool hands_work_on : {false, true}) {
        device->Change(HeadChange{.rotation = Quaternion(1, 0, 0, 0)});
        Frames(2);
        MessageBoxDialog::OpenInToolbar({.title = "Hello", .force_non_modal = hands_work_on});
        Frames(2);
        OpenCanvas()->transform->SetPosition(aside); // carried by a hand
        TipAt({0.3f, 1.2f, -0.3f});
        Frames(2);
        press();
        device->Change(HeadChange{.rotation = Euler({0, 180, 0})});
        Frames(200);
        ExpectNear(OpenCanvas()->transform->Position(), aside);
        press();
        ExpectNear(OpenCanvas()->transform->Position(), {0, 1.55f, -0.47f}, 5e-4f);
    }
}

TEST_F(Dialogs, OpensAtTheHand)
{
    TipAt({0, 1.3f, 0.5f});
    Frames(2);
    auto hand = Controller::GetController(1);
    auto dialog = PopupDialogsContainer::OpenDialog<MessageBoxDialog>({.ctrl = hand});
    ExpectNear(dialog->transform->Position(), {0, 1.2896f, 0.5171f});
    dialog = PopupDialogsContainer::OpenDialog<MessageBoxDialog>({.ctrl = hand, .move_closer = 1});
    ExpectNear(dialog->transform->Position(), {0, 1.3453f, 0.4253f});
}

TEST_F(Dialogs, WithoutATemplateNothingOpens)
{
    try {
        PopupDialogsContainer::OpenDialog<Scrolled>({});
        FAIL();
    } catch (const std::exception& failure) {
        EXPECT_THAT(failure.what(), testing::EndsWith("does not contain Scrolled"));
    }
}

// ── Modality ──

TEST_F(Dialogs, ToolsRestWhileAModalDialogIsOpen)
{
    MessageBoxDialog::OpenInToolbar({.title = "One"});
    auto panel = Panel(); // closes the box
    Frames();
    EXPECT_FALSE(MessageBoxDialog::IsMessageBoxVisible());
    EXPECT_EQ(PopupDialog::temporary_dialog()->object->name, "Sample");
    Canvas(panel)->CloseDialog();
    Frames(2);
    EXPECT_THAT(tools.asked, testing::ElementsAre("suspend", "restore", "suspend", "restore"));

    tools.asked.clear();
    MessageBoxDialog::OpenInToolbar({.title = "Two", .force_non_modal = true});
    EXPECT_FALSE(PopupDialog::temporary_dialog());
    MessageBoxDialog::OpenInToolbar({.title = "Three"}); // replaces it at once
    MessageBoxDialog::OpenInToolbar({.title = "Four"});
    EXPECT_THAT(tools.asked, testing::ElementsAre("suspend", "restore", "suspend"));
    EXPECT_EQ(FindAll<MessageBoxDialog>().size(), 1u);
}

TEST_F(Dialogs, CloseWhenTheFirstModelArrives)
{
    auto panel = Panel({600, 400}, false);
    Frames(3);
    EXPECT_TRUE(panel);
    SceneLoader::Get<Model>()->SetupEmptyModel({{0, 0, 0}, {1, 1, 1}}, 0, false, false, "");
    Frames(3);
    EXPECT_FALSE(panel);
}

// ── Message boxes ──

TEST_F(Dialogs, ABoxAnswersWhenItIsGone)
{
    struct Case {
        std::string press, answer;
        bool yes_no;
    } cases[] = {{"Yes", "yes", true},
                 {"No", "no", true},
                 {"Cancel", "cancel", true},
                 {"Go on", "ok", false},
                 {"Cancel", "cancel", false}};
    for (auto& c : cases) {
        std::string answer;
        auto note = [&](std::string text) {
            answer += MessageBoxDialog::IsMessageBoxVisible() ? "still open" : text;
        };
        MessageBoxDialog::Box box{.title = "Question", .text = "Really?"};
        if (c.yes_no)
            box.click_yes_no = [&](Ref<Controller>, bool yes) { note(yes ? "yes" : "no"); };
        else
            box.click_ok = [&](Ref<Controller> ctrl) { note(ctrl->index() == 1 ? "ok" : "left"); };
        box.click_cancel = [&] { note("cancel"); };
        box.force_ok_text_with_cancel = "Go on";
        MessageBoxDialog::OpenInToolbar(box);
        Frames(2);
        Click(ButtonWith(c.press));
        Frames(2);
        EXPECT_EQ(answer, c.answer) << c.press;
        EXPECT_FALSE(MessageBoxDialog::IsMessageBoxVisible());
    }
}

TEST_F(Dialogs, ABoxShowsPlainTextAndKeepsItsButtonsInReach)
{
    auto height = [&](std::string text, float extra_wide = 0) {
        MessageBoxDialog::OpenInToolbar(
            {.title = "Text", .text = std::move(text), .extra_wide = extra_wide});
        Frames(2);
        return OpenCanvas()->transform.As<RectTransform>()->Area().height;
    };
    const float line = height("<b>one</b>");
    EXPECT_FALSE(FindAll<MessageBoxDialog>().front()->contentText->style.rich);
    const std::string long_text = "A text that needs more than one line of an ordinary box, but "
                                  "fits into one when the box is wider.";
    const float lines = height(long_text);
    EXPECT_GT(lines, line + 30);
    EXPECT_LT(height(long_text, 1800), lines);
    std::string megabyte;
    while (megabyte.size() < 1 << 20)
        megabyte += "words without end ";
    const float highest = height(megabyte);
    EXPECT_LE(highest, line + 1000);
    EXPECT_GT(highest, line + 900);
}

TEST_F(Dialogs, TheThumbReadsALongMessageToItsEnd)
{
    std::string message;
    for (int i = 0; i < 60; ++i)
        message += "One more line\n";
    message += "The end";
    MessageBoxDialog::OpenInToolbar({.title = "Long", .text = message});
    Frames(2);
    Ref<Text> shown;
    for (auto& text : OpenCanvas()->object->Below<Text>())
        if (text->text == message)
            shown = text;
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown->Where().line_ends.back(), int(message.size()));
    auto the_end = [&] {
        const Rect line = shown->Where().lines.back();
        return shown->transform->PointToWorld({line.x, line.y, 0}).y;
    };
    const float buttons = Middle(ButtonWith("OK")).y;
    EXPECT_LT(the_end(), buttons);

    TipAt(Middle(OpenCanvas()->object));
    Change({.stick = Vector2(0, -1)});
    Frames(300);
    EXPECT_GT(the_end(), buttons);
}

TEST_F(Dialogs, AClickMayReplaceTheDialogItStandsIn)
{
    MessageBoxDialog::OpenInToolbar({.title = "One"});
    Frames(2);
    ButtonWith("OK")->Get<Button>()->on_click.Add(
        [] { MessageBoxDialog::OpenInToolbar({.title = "Two"}); });
    Click(ButtonWith("OK"));
    Frames(2);
    ASSERT_EQ(FindAll<MessageBoxDialog>().size(), 1u);
    EXPECT_EQ(FindAll<MessageBoxDialog>()[0]->titleText->text, "Two");
    EXPECT_TRUE(tools.suspended);
}

// ── Under the hands ──

TEST_F(Dialogs, APressClicksWhereverItIsReleasedInside)
{
    MessageBoxDialog::OpenInToolbar({.title = "Hello", .text = "First line"});
    Frames(2);
    auto ok = ButtonWith("OK");
    TipAt(Middle(ok));
    Frames();
    Trigger(true);
    Frames();
    TipAt(Middle(ok) + Vector3(0, 0.5f, 0)); // released outside: no click
    Frames();
    Trigger(false);
    Frames(2);
    EXPECT_TRUE(MessageBoxDialog::IsMessageBoxVisible());

    TipAt(Middle(ok));
    Frames();
    Trigger(true);
    Frames();
    TipAt(Middle(FindAll<MessageBoxDialog>().front()->contentText->object));
    Frames();
    Trigger(false);
    Frames(2);
    EXPECT_FALSE(MessageBoxDialog::IsMessageBoxVisible());
}

TEST_F(Dialogs, AnElementIsEnteredOnceByTwoHands)
{
    auto panel = Panel();
    auto button = parts::AddButton(panel, "B", "B");
    parts::InMiddle(button->transform.As<RectTransform>(), {200, 80});
    TipAt(Middle(button->object), 0);
    TipAt(Middle(button->object) + Vector3(0.01f, 0, 0), 1);
    Frames(3);
    EXPECT_EQ(button->State(), ControlState::Highlighted);
    TipAt({1, 1, 0}, 0);
    Frames(3);
    EXPECT_EQ(button->State(), ControlState::Highlighted);
    TipAt({1, 1, 0}, 1);
    Frames(3);
    EXPECT_EQ(button->State(), ControlState::Normal);
}

TEST_F(Dialogs, ATipBesideAButtonStillHitsItUnlessSomethingIsThere)
{
    auto panel = Panel();
    auto add = [&](const char* name, float x) {
        auto rect = parts::InMiddle(parts::AddRect(panel, name), {100, 100}, {x, 0});
        rect->object->Add<RectGraphic>();
        return rect;
    };
    DestroyNow(panel->Find("Back")->object);
    add("Left", -100);
    add("Right", 20);
    struct Case {
        Vector2 at;
        std::string hit;
    } cases[] = {{{-100, 0}, "Left"}, {{-165, 0}, "Left"}, {{-52, 0}, "Left"},  {{-45, 0}, "Right"},
                 {{85, 0}, "Right"},  {{100, 0}, ""},      {{20, 63}, "Right"}, {{20, 68}, ""}};
    for (auto& c : cases) {
        TipAt(panel->PointToWorld(Vector3(c.at, 0)));
        Frames();
        Ref<SceneObject> hovering;
        Canvas(panel)->IsInBounds(Hand(), hovering);
        EXPECT_EQ(hovering ? hovering->name : "", c.hit) << c.at.x << " " << c.at.y;
    }
}

TEST_F(Dialogs, TheHandThatGrippedLastCarriesIt)
{
    auto panel = Panel();
    TipAt({0.06f, 1.3f, 0.5f});
    TipAt({-0.06f, 1.3f, 0.5f}, 0);
    Frames(2);
    Change({.grip = true});
    Frames();
    TipAt({0.06f, 1.4f, 0.5f}, 1, 90);
    Frames(2);
    ExpectNear(panel->Position(), {0.06f, 1.4f, 0.56f});
    EXPECT_LT(AngleDegrees(panel->Rotation(), Euler({0, 90, 0})), 0.1f);

    TipAt({0.06f, 1.4f, 0.6f}, 0); // over the dialog's new place
    Frames(2);
    Change({.grip = true}, 0);
    Frames(2);
    ExpectNear(panel->Position(), {0.06f, 1.4f, 0.56f});
    TipAt({0.06f, 1.5f, 0.6f}, 0);
    Frames(2);
    ExpectNear(panel->Position(), {0.06f, 1.5f, 0.56f});
}

TEST_F(Dialogs, TheStickScrollsAtEveryFrameRate)
{
    auto panel = Panel();
    auto scrolled = panel->Find("Back")->object->Add<Scrolled>();
    TipAt({0, 1.3f, 0.5f});
    Frames(2);
    for (int rate : {36, 90}) {
        scrolled->sum = Vector2(0);
        Change({.stick = Vector2(0, 1)});
        Frames(rate, 1.0 / rate);
        EXPECT_NEAR(scrolled->sum.y, 1350, 1) << rate;
    }
}

TEST_F(Dialogs, ACornerComesToRestUnderAStillHand)
{
    for (float density : {1.0f, 4.0f}) {
        auto panel = Panel();
        panel->object->Get<::Canvas>()->pixels_per_unit = density;
        DialogRenderer::UpdateDialogRenderers(*Canvas(panel), true);
        auto handle = parts::AddResizeHandle(panel, {500, 300});
        Frames(2);
        const Rect start = panel->Area(); // maybe remembered from the last one
        const Vector3 corner = Middle(handle->object);
        TipAt(corner);
        Frames(2);
        Trigger(true);
        Frames();
        TipAt(corner + Vector3(0.012f, -0.024f, 0)); // 50 and 100 units
        Frames(40);
        EXPECT_NEAR(panel->Area().width, start.width + 100, 1) << density;
        EXPECT_NEAR(panel->Area().height, start.height + 200, 1) << density;
        TipAt({0, 1.3f, 0.5f});
        Frames(40);
        EXPECT_EQ(panel->Area().width, 500); // not below its smallest size
        Trigger(false);
        Frames();
        Canvas(panel)->CloseDialog();
        Frames(2);
    }
}

TEST_F(Dialogs, TooManyPixelsForTheDeviceAreThinnedOut)
{
    Gpu();
    const int before = std::exchange(Gpu().max_texture_size, 8192);
    auto panel = Panel({4000, 3000});
    panel->object->Get<::Canvas>()->pixels_per_unit = 10;
    DialogRenderer::UpdateDialogRenderers(*Canvas(panel), false);
    EXPECT_NEAR(panel->object->Get<::Canvas>()->pixels_per_unit, 1.0033f, 1e-4f);
    EXPECT_EQ(panel->object->Get<DialogRenderer>()->ortho_camera->PixelWidth(), 4013);
    Gpu().max_texture_size = before;
}

TEST_F(Dialogs, RestingHandsCostNothing)
{
    MessageBoxDialog::OpenInToolbar({.title = "Hello", .text = "First line"});
    Frames(2);
    TipAt(Middle(ButtonWith("OK")));
    TipAt(Middle(OpenCanvas()->object), 0);
    Frames(90);
    SceneObject::Find("FPSDisplay")->SetActive(false); // writes a new text each second
    Frames();
    TakeDrawCounters();
    const int objects = LiveCount<SceneObject>();
    const uint64_t last = SceneObject::Create("Last")->Id(); // another object paints no dialog anew
    Frames(100);
    EXPECT_EQ(TakeDrawCounters().uploaded, 0);
    EXPECT_EQ(LiveCount<SceneObject>(), objects + 1);
    EXPECT_EQ(SceneObject::Create("Next")->Id(), last + 2); // its transform has a number, too
}

// ── Notes at the hands ──

TEST_F(Dialogs, AnIconFadesAfterTheLastCall)
{
    TipAt({0, 1.3f, 0.5f});
    Frames(2);
    auto icons = [] { return FindAll<FadeOut>(); };
    for (int i = 0; i < 72; ++i) {
        InProgress::MARK(Hand());
        Frames();
        ASSERT_EQ(icons().size(), 1u);
    }
    auto image = icons()[0]->object->Below<Picture>().front();
    EXPECT_NEAR(image->color.a, 0.8f * parts::BUBBLE.a, 1e-3f);
    Frames(105, 0.01);
    EXPECT_NEAR(image->color.a, 0.3f * parts::BUBBLE.a, 0.03f);
    Frames(27, 0.01);
    EXPECT_TRUE(icons().empty());
}

TEST_F(Dialogs, APressInVainShowsWhatToDoUntilADialogIsTouched)
{
    auto user = Offered<IUserSide>();
    user->ShowTouchDialogHint(true);
    auto signs = [] { return FindAll<MuteIndicator>().size(); };
    auto press = [&] {
        Trigger(true);
        Frames(2);
        Trigger(false);
        Frames(2);
    };
    TipAt({0.5f, 1, 0.3f});
    Frames(2);
    press();
    EXPECT_EQ(signs(), 0u); // there is no dialog to touch
    MessageBoxDialog::OpenInToolbar({.title = "Hello"});
    Frames(2);
    press();
    press();
    EXPECT_EQ(signs(), 1u);
    Frames(4 * 72);
    EXPECT_EQ(signs(), 0u);
    press();
    user->ShowTouchDialogHint(false);
    Frames(2);
    EXPECT_EQ(signs(), 0u);
    press();
    EXPECT_EQ(signs(), 0u);
}
