#include "content/vrui/Parts.h"
#include "engine/gpu/Window.h"
#include "engine/physics/Physics.h"
#include "vrui/DialogInput.h"
#include "vrui/DialogsTest.h"
#include "vrui/HtmlToRichText.h"
#include "vrui/PageDlg.h"
#include "vrui/PopupDialogsContainer.h"

using namespace engine;

namespace {

class Widgets : public DialogsTest {
protected:
    Widgets() : panel(Open(true)) {}
    static Ref<RectTransform> Open(bool modal)
    {
        auto root = SceneObject::Create("Sample");
        root->SetActive(false);
        root->transform->SetLocalPosition({0, 1.3f, 0.5f});
        auto opened = parts::BeginDialog(*root, {600, 400}, {.modal = modal});
        root->SetActive(true);
        root->Get<PopupDialog>()->ShowDialog({});
        return opened;
    }
    static void ClickByMouse(Vector3 place)
    {
        const auto camera = Camera::Main();
        Vector2 pixel = camera->ToPixel(place);
        pixel.y = float(camera->PixelHeight()) - pixel.y;
        Window::Feed({.kind = WindowInput::MouseDown, .pixel = pixel});
        Window::Feed({.kind = WindowInput::MouseUp, .pixel = pixel});
        Frames(2);
    }
    Ref<RectTransform> panel;
};

} // namespace

TEST_F(Widgets, ASliderShowsItsValueOnlyWhileItCanBeMoved)
{
    auto whole = parts::AddSlider(panel, "Slider", "Size", 1, 3, 1.5f);
    parts::InMiddle(whole->transform.As<RectTransform>(), {500, 100});
    whole->getShortText = [&] { return std::to_string(int(whole->value() * 10)); };
    std::vector<float> told;
    whole->onValueChanged.Add([&](float value) { told.push_back(value); });
    Frames(2);
    EXPECT_EQ(whole->defaultRtr->AnchorMin(), Vector2(0.25f, 0));
    EXPECT_FALSE(whole->bulleGameObject->ActiveSelf());

    const Vector3 middle = Middle(whole->slider->object);
    TipAt(middle);
    Frames(2);
    EXPECT_EQ(whole->bulleText->text, "15");
    Trigger(true);
    Frames(2);
    EXPECT_NEAR(whole->value(), 2, 0.01f);
    TipAt(middle + Vector3(1, 0.2f, 0)); // far outside
    Frames(2);
    Trigger(false);
    Frames(2);
    EXPECT_EQ(told.back(), 3);
    EXPECT_EQ(whole->bulleText->text, "30");

    whole->slider->interactable = false;
    whole->slider->max = whole->slider->min; // the mark stands in the middle
    whole->UpdateSubcomponents();
    EXPECT_EQ(whole->defaultRtr->AnchorMin(), Vector2(0.5f, 0));
    EXPECT_NEAR(whole->labelText->color.a, 0.45f, 1e-4f);
    EXPECT_FALSE(whole->fillImage->Enabled());
    TipAt(middle);
    Frames(2);
    EXPECT_FALSE(whole->bulleGameObject->ActiveSelf());
}

TEST_F(Widgets, EverythingFollowsANewSizeInTheSameFrame)
{
    panel->SetLocalScale(Vector3(0.001f));
    int moved = 0;
    panel->object->Get<PopupDialogCanvas>()->onMovedOrResized = [&] { ++moved; };
    auto inner = parts::AddRect(panel, "Inner");
    auto outer = parts::InMiddle(parts::AddRect(panel, "Outer"), {100, 100});
    auto parent_size = inner->object->Add<UpdateParentSize>();
    parent_size->parentRtr = outer;
    parent_size->extraWidth = 20;

    panel->SetSize(0, 800);
    auto box = panel->object->Get<BoxCollider>();
    ASSERT_TRUE(box);
    ExpectNear(box->size, {860, 460, 210}, 0.1f);
    EXPECT_EQ(panel->Find("Panel")->LocalScale().x, 798);
    EXPECT_EQ(outer->Area().width, 820);
    EXPECT_EQ(moved, 1);
    panel->SetSize(0, 800.2f);
    EXPECT_EQ(outer->Area().width, 820); // too little to matter
}

TEST_F(Widgets, AHintStandsAtItsElement)
{
    auto button = parts::AddButton(panel, "Button", "Save");
    parts::InMiddle(button->transform.As<RectTransform>(), {200, 80});
    auto hint = parts::AddHint(button->object, "Stores all of it");
    TipAt(Middle(button->object));
    Frames(90); // hints wait a moment
    auto shows = [](const std::string& words) {
        for (auto& text : FindAll<Text>())
            if (text->text == words)
                return true;
        return false;
    };
    EXPECT_TRUE(shows("Stores all of it"));
    TipAt({1, 1, 0});
    Frames(3);
    EXPECT_FALSE(shows("Stores all of it"));

    hint->override_hint = "Nothing to store";
    auto bubble = hint->CreateHint(Hand());
    EXPECT_TRUE(shows("Nothing to store"));
    EXPECT_NEAR(bubble->transform->WorldScale().x, HintInPopupDialog::SCALE, 1e-7f);

    hint->override_hint =
        "We recommend PC VR for faster\nand better-looking results, or none at all.";
    auto words = hint->CreateHint(Hand())->Below<Text>().front();
    Frames();
    EXPECT_GE(words->transform.As<RectTransform>()->Area().width,
              Measure(words->text, words->style).x);

    // A list doesn't cut off what stands beside its lines.
    auto list = parts::AddRect(panel, "List");
    list->object->Add<Mask>();
    auto line = parts::AddRect(list, "Line");
    bubble = parts::AddHint(line->object, "All of it")->CreateHint(Hand());
    EXPECT_TRUE(bubble->Above<Mask>().empty());
}

TEST_F(Widgets, AListLineSaysTheWordsThatItCutsOff)
{
    auto list = parts::AddScrollList(panel, "List");
    auto line = parts::AddListLine(list, "Line");
    line->object->SetActive(true);
    const std::string cut = "Ground floor with the load-bearing walls and all openings, <north>";
    const struct {
        std::string words, said_of_it, hint;
    } cases[] = {
        {"Roof", "", ""},
        {cut, "", HtmlToRichText::Escape(cut)},
        {"Roof", "", ""}, // the same line, with other words
        {"Roof", "Not now", "Not now"},
        {cut, "Not now", HtmlToRichText::Escape(cut) + "\nNot now"},
    };
    for (const auto& [words, said_of_it, hint] : cases) {
        line->words->text = words;
        if (!said_of_it.empty())
            line->object->Get<HintInPopupDialog>()->hint = said_of_it;
        TipAt(Middle(line->object));
        Frames(90); // hints wait a moment
        const auto bubble = SceneObject::Find("Hint");
        EXPECT_EQ(bubble ? bubble->Below<Text>().at(0)->text : "", hint);
        TipAt({1, 1, 0});
        Frames(3);
    }
}

TEST_F(Widgets, TheMouseWorksOnlyWhileItMay)
{
    auto button = parts::AddButton(panel, "Button", "Save");
    int clicks = 0;
    button->on_click.Add([&] { ++clicks; });
    auto module = SceneObject::Create("Mouse")->Add<PopupVRInputModule>();
    Frames();
    ClickByMouse(Middle(button->object));
    EXPECT_EQ(clicks, 0);
    module->enableRealMouseWhenGameObjectAlive = SceneObject::Create("Headset is put down");
    ClickByMouse(Middle(button->object));
    EXPECT_EQ(clicks, 1);
}

TEST_F(Widgets, WithoutHandsTheMouseOpensAKeypadAndTheKeyboardTypesThere)
{
    auto module = SceneObject::Create("Mouse")->Add<PopupVRInputModule>();
    module->enableRealMouseWhenGameObjectAlive = module->object;
    DestroyNow(panel->Parent()->object);
    panel = Open(false);
    auto dialog = panel->object->Add<PopulationDlg>();
    auto button = parts::AddButton(panel, "Button", "Name");
    int clicks = 0;
    std::string entered;
    button->on_click.Add([&] {
        ++clicks;
        StartTask(dialog, dialog->ShowTextKeypadCoroutine(
                              {}, "Name", "", [&](const std::string& text) { entered = text; }));
    });
    Frames(6);
    ClickByMouse(Middle(button->object));
    Frames(6);
    ClickByMouse(Middle(button->object)); // the keypad is before it now
    EXPECT_EQ(clicks, 1);

    ClickByMouse(Middle(ButtonWith("q")));
    Window::Feed({.kind = WindowInput::Typed, .text = "Zoë"});
    for (const char* key : {"backspace", "return"})
        Window::Feed({.kind = WindowInput::KeyDown, .key = key});
    Frames(2);
    EXPECT_EQ(entered, "qZo");

    ClickByMouse(Middle(button->object));
    Frames(6);
    EXPECT_TRUE(PopupDialogsContainer::GetDialog<TextKeypad>());
    Window::Feed({.kind = WindowInput::KeyUp, .key = "escape"});
    Frames(2);
    EXPECT_FALSE(PopupDialogsContainer::GetDialog<TextKeypad>());
    EXPECT_TRUE(button) << "one dialog at a time";
}
