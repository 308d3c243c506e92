#include <thread>

#include "engine/frame/Log.h"
#include "vrui/ConsoleViewer.h"
#include "vrui/Dialog.h"
#include "vrui/DialogsTest.h"
#include "vrui/GrabbableObject.h"
#include "vrui/KeyboardVRInput.h"
#include "vrui/Menu.h"

using namespace engine;

namespace {

// Logs while it comes to life, as anything may.
struct Chatty : Component {
    void OnCreated() override { Log::Info("I am a new line"); }
};

BOOST_DESCRIBE_STRUCT(Chatty, (Component), ())
ENGINE_COMPONENT(Chatty)

class WorldDialogsTest : public DialogsTest {
protected:
    WorldDialogsTest()
    {
        watching = Camera::before_cull.Add([this](Camera& camera) {
            redraws += camera.culling_mask == 1u << Dialog::RENDER_layer;
        });
    }
    ~WorldDialogsTest() override { Camera::before_cull.Remove(watching); }

    Ref<Dialog> AddConsole(float lines)
    {
        auto console = Instantiate(Resource<SceneObject>("PelmoraUI/Log Console"));
        auto dialog = console->Below<Dialog>()[0];
        auto viewport = dialog->transform->Find("Viewport").As<RectTransform>();
        const float line =
            dialog->transform->Find("Item Prefab").As<RectTransform>()->Area().height;
        viewport->SetAnchors({0, 0}, {1, 0});
        viewport->SetOffsets({0, 0}, {0, lines * line});
        Frames(3);
        return dialog;
    }
    static std::vector<std::string> Lines(Ref<Dialog> console) // from the top
    {
        std::vector<std::pair<float, std::string>> found;
        auto viewport = console->transform->Find("Viewport");
        for (auto& line : viewport->Children())
            found.emplace_back(-line->Position().y, line->Find("Text")->object->Get<Text>()->text);
        std::ranges::sort(found);
        std::vector<std::string> texts;
        for (auto& [y, text] : found)
            texts.push_back(text);
        return texts;
    }

    int redraws = 0;
    uint64_t watching;
};

} // namespace

TEST_F(WorldDialogsTest, IsDrawnOnRequestAndWhenThePictureIsLost)
{
    auto dialog = AddConsole(10);
    redraws = 0;
    Frames(100);
    EXPECT_EQ(redraws, 0);
    dialog->ScheduleRendering();
    dialog->ScheduleRendering();
    Frames();
    EXPECT_EQ(redraws, 1);
    dialog->object->SetActive(false);
    dialog->ScheduleRendering();
    Frames(2);
    EXPECT_EQ(redraws, 1);
    dialog->object->SetActive(true);
    Frames(2);
    EXPECT_EQ(redraws, 2);

    auto eye = dialog->transform->Find("Ortho Camera")->object->Get<Camera>();
    eye->target->Discard();
    Frames(80); // looked at once a second
    EXPECT_EQ(redraws, 3);
}

TEST_F(WorldDialogsTest, ListsTheNewestLinesOfAllThreads)
{
    constexpr int THREADS = 4, EACH = 250;
    auto console = AddConsole(10);
    std::vector<std::thread> threads;
    for (int t = 0; t < THREADS; ++t)
        threads.push_back(StartThread("logs", [t] {
            for (int i = 0; i < EACH; ++i)
                Log::Info(std::to_string(t) + " " + std::to_string(1000 + i));
        }));
    for (auto& thread : threads)
        thread.join();
    redraws = 0;
    Frames(2);
    EXPECT_EQ(redraws, 1);
    auto lines = Lines(console);
    ASSERT_EQ(lines.size(), 10u);
    for (size_t i = 0; i < lines.size(); ++i)
        for (size_t j = 0; j < i; ++j) // the same thread's in their order
            EXPECT_TRUE(lines[i][0] != lines[j][0] || lines[j] < lines[i]);
    EXPECT_TRUE(lines.back().ends_with("1249"));

    Log::Warning("From here\n\xff\xfe");
    Frames(1);
    lines = Lines(console);
    EXPECT_EQ(lines.size(), 10u);
    EXPECT_TRUE(lines.back().starts_with("From here "));
    DestroyNow(console->object);
    Log::Info("Nobody lists this");
    Frames(1);
}

TEST_F(WorldDialogsTest, ALineThatLogsWhileItIsMadeMakesNoFurtherLine)
{
    auto console = AddConsole(10);
    console->transform->Find("Item Prefab")->object->Add<Chatty>();
    StartThread("logs", [] { Log::Info("Hello"); }).join();
    Frames(3);
    EXPECT_EQ(Lines(console), std::vector<std::string>{"Hello"});
}

TEST_F(WorldDialogsTest, AHandPicksALineOfAMenu)
{
    TipAt({0, 1.3f, 0.4f});
    Frames(2);
    Menu menu;
    std::string picked;
    for (const char* line : {"One", "Two", "Three"})
        menu.Add(line, [&picked, line] { picked += line; });
    auto dialog = menu.MakePopup(Hand());
    ASSERT_TRUE(dialog);
    EXPECT_EQ(dialog->transform.As<RectTransform>()->Area().height, 62);
    Frames(3);
    redraws = 0;
    Click(ButtonWith("Two"));
    EXPECT_EQ(picked, "Two");
    EXPECT_GT(redraws, 0); // the touched line lights up
    Frames(2);
    EXPECT_FALSE(dialog);

    TipAt({0, 1.3f, 0.4f});
    Frames(1);
    dialog = menu.MakePopup(Hand());
    Frames(2);
    EXPECT_FALSE(menu.MakePopup(Hand())); // asked again: closed
    Frames(2);
    EXPECT_FALSE(dialog);

    dialog = menu.MakePopup(Hand()); // a click beside it closes it, too
    Frames(2);
    TipAt({1, 1, 0.4f});
    Frames(2);
    Trigger(true);
    Frames(2);
    EXPECT_TRUE(dialog);
    Trigger(false);
    Frames(3);
    EXPECT_FALSE(dialog);
    EXPECT_EQ(picked, "Two");
}

TEST_F(WorldDialogsTest, AMenuMadeWhereAnotherOneWasIsNotTakenForIt)
{
    std::optional<Menu> menu;
    for (int i = 0; i < 2; ++i) {
        menu.emplace().Add("One", [] {});
        EXPECT_TRUE(menu->MakePopup(Hand()));
        Frames(1);
    }
}

TEST_F(WorldDialogsTest, BindsWidgetsByTheirNames)
{
    auto root = RectTransform::Create("Dialog", {});
    root->Add<Canvas>();
    auto dialog = root->Add<Dialog>();
    auto add = [&](const char* name) { return RectTransform::Create(name, root->transform); };
    add("Size")->Add<Slider>();
    add("Label")->Add<Text>();
    add("On")->Add<Toggle>();
    add("Kind")->Add<Dropdown>();
    add("Plain");

    std::vector<float> heard;
    dialog->Set<float>("Size", 0.5f, [&](float now) { heard.push_back(now); });
    root->transform->Find("Size")->object->Get<Slider>()->Set(0.25f);
    EXPECT_EQ(heard, std::vector{0.25f}); // not the value that came with the listener
    EXPECT_EQ(dialog->Get<float>("Size"), 0.25f);
    dialog->Set<std::string>("Label", "Hello");
    EXPECT_EQ(dialog->Get<std::string>("Label"), "Hello");
    dialog->SetChoices("Kind", {"a", "b"});
    dialog->Set("Kind", 1);
    EXPECT_EQ(dialog->Get<int>("Kind"), 1);
    EXPECT_THROW(dialog->Get<int>("On"), std::bad_variant_access);
    EXPECT_THROW(dialog->SetChoices("On", {}), std::logic_error);
    EXPECT_THROW(dialog->Set<std::string>("Label", "", [](std::string) {}), std::logic_error);
    EXPECT_THROW(dialog->Get<int>("Plain"), std::logic_error);
    EXPECT_THROW(dialog->Get<int>("Missing"), std::runtime_error);
    DestroyNow(root);
}

TEST_F(WorldDialogsTest, AHandThrowsWhatItHolds)
{
    auto ball = SceneObject::Create("Ball");
    ball->transform->SetPosition({0, 1, 0.5f});
    ball->Add<SphereCollider>()->radius = 0.1f;
    ball->Add<MeshHolder>()->mesh = Resource<Mesh>("Sphere");
    ball->Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Red")};
    auto body = ball->Add<RigidBody>();
    body->gravity = false;
    ball->Add<GrabbableObject>();
    TipAt({0, 1, 0.45f});
    Frames(2);
    EXPECT_TRUE(ball->transform->Find("Outline"));
    Trigger(true);
    Frames(1);
    EXPECT_TRUE(body->kinematic);
    for (int i = 1; i <= 10; ++i) {
        TipAt({float(i) / 64, 1, 0.45f});
        Frames(1, 1.0 / 64);
    }
    EXPECT_NEAR(ball->transform->Position().x, 10.0f / 64, 1e-4f);
    EXPECT_NEAR(ball->transform->Position().z, 0.5f, 1e-4f);
    Trigger(false);
    TipAt({11.0f / 64, 1, 0.45f});
    Frames(1, 1.0 / 64);
    EXPECT_FALSE(body->kinematic);
    EXPECT_NEAR(body->Velocity().x, 1, 0.01f);
    Frames(30);
    EXPECT_GT(ball->transform->Position().x, 0.4f);
    EXPECT_FALSE(ball->transform->Find("Outline"));
    DestroyNow(ball);
}

// ── The keyboard in the air ──

namespace {

class AirKeyboardTest : public WorldDialogsTest {
protected:
    AirKeyboardTest()
    {
        auto root = RectTransform::Create("Dialog", {});
        root->transform->SetPosition({0, 1.4f, 0.6f});
        root->transform->SetLocalScale(Vector3(1 / 400.0f));
        root->Add<Canvas>();
        auto dialog = root->Add<Dialog>();
        dialog->alreadyPositioned = true;
        auto place = RectTransform::Create("Field", root->transform);
        field = place->Add<InputField>();
        field->label = RectTransform::Create("Text", place->transform)->Add<Text>();
    }
    // Keyboard keys are far smaller than the hand.
    void Touch(const char* name)
    {
        auto keys = FindAll<KeyboardClicker>().at(0);
        for (auto& button : keys->object->Below<Button>())
            if (button->object->name == name) {
                TipAt(Middle(button->object));
                Frames(2);
                return;
            }
        FAIL() << name;
    }
    void Thumb(bool touches, bool presses)
    {
        Change({.primary = touches, .secondary = presses});
        Frames(1);
    }
    Ref<InputField> field;
};

} // namespace

TEST_F(AirKeyboardTest, ATouchTypesALetterAndAClickItsCapital)
{
    Frames(3);
    TipAt({0, 1, 0}); // the hand must be there before its first touch
    Frames(2);
    Touch("S16");
    Thumb(true, false);
    EXPECT_EQ(field->Value(), "q");
    EXPECT_EQ(field->anchor, 0); // still to be confirmed
    EXPECT_EQ(field->caret, 1);
    Thumb(false, false);
    EXPECT_EQ(field->anchor, 1);
    Thumb(true, false);
    Thumb(true, true);
    EXPECT_EQ(field->Value(), "qQ");
    Thumb(false, false);
    Touch("S14");
    Thumb(true, false);
    Thumb(false, false);
    EXPECT_EQ(field->Value(), "q");
    Touch("S17");
    Thumb(true, false);
    EXPECT_EQ(field->Value(), "qw");
    Touch("S1"); // slides away: confirmed
    EXPECT_EQ(field->anchor, 2);
    Thumb(false, false);
    Thumb(true, false); // Esc
    EXPECT_EQ(field->Value(), "");
}

TEST_F(AirKeyboardTest, AccentsJoinTheNextLetter)
{
    Frames(2);
    auto keyboard = Instantiate(Resource<SceneObject>("PelmoraUI/Keyboard"));
    keyboard->transform->SetPosition({2, 1.2f, 0.5f});
    auto keys = keyboard->Get<KeyboardClicker>();
    keys->layout = [](int code, bool shift, bool altgr, int next, bool next_shift) -> std::string {
        if (code != 40 || altgr || shift)
            return KeyLayout::GetCharsFromKeys(code, shift, altgr);
        if (next == 18)
            return next_shift ? "É" : "é";
        return next < 0 ? "[DEAD_KEY]´"
                        : "´" + KeyLayout::GetCharsFromKeys(next, next_shift, false);
    };
    std::string typed, preview;
    keys->onKeyboardTyping.Add([&](KeyboardClicker::EKeyState state, std::string key) {
        if (state == KeyboardClicker::EKeyState::Preview)
            preview = key;
        else if (state == KeyboardClicker::EKeyState::Confirm)
            typed += preview;
    });
    Frames(2);
    auto tap = [&](const char* name) {
        for (auto& button : keyboard->Below<Button>())
            if (button->object->name == name)
                TipAt(Middle(button->object));
        Frames(2);
        Thumb(true, false);
        Thumb(false, false);
    };
    tap("S40");
    tap("S18"); // é
    tap("S40");
    tap("S19"); // no such letter: both
    tap("S18");
    EXPECT_EQ(typed, "é´re");
    DestroyNow(keyboard);
}
