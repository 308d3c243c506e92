#include <gmock/gmock.h>

#include "engine/frame/Log.h"
#include "vrui/DialogRenderer.h"
#include "vrui/DialogWidgets.h"
#include "vrui/DialogsTest.h"
#include "vrui/InProgress.h"
#include "vrui/MessageBoxDialog.h"
#include "vrui/PopupDialogsContainer.h"

using namespace engine;

namespace {

struct Bubble { // what a dialog must have in it, wherever its type comes from
    static void Check(Ref<SceneObject> root)
    {
        SCOPED_TRACE(root->name);
        EXPECT_TRUE(root->Get<PopupDialog>());
        auto canvases = root->Below<PopupDialogCanvas>(true);
        ASSERT_EQ(canvases.size(), 1u);
        auto panel = canvases[0]->transform.As<RectTransform>();
        EXPECT_EQ(panel->Pivot(), Vector2(0.5f));
        EXPECT_NEAR(panel->WorldScale().x, 0.00024f, 0.00002f);
        EXPECT_EQ(panel->object->Get<Canvas>()->pixels_per_unit, 1);
        EXPECT_FALSE(panel->object->Get<Picture>()); // the panel is a cube behind the buttons
        auto cursor = canvases[0]->cursorPrefab;
        ASSERT_TRUE(cursor);
        EXPECT_EQ(cursor->tag, "PopupCursor");
        EXPECT_TRUE(cursor->transform->Find("Front")->object->Get<RawPicture>());
        for (auto& graphic : cursor->Below<Graphic>(true))
            EXPECT_FALSE(graphic->raycast_target);
    }
};

int Errors(const std::function<void()>& run)
{
    int errors = 0;
    const uint64_t token = Log::Listen([&](const LogLine& line) {
        if (line.level == LogLevel::Error || line.level == LogLevel::Exception) {
            ++errors;
            ADD_FAILURE() << line.text;
        }
    });
    run();
    Log::Unlisten(token);
    return errors;
}

} // namespace

TEST_F(DialogsTest, EveryDialogHasWhatHandsNeed)
{
    auto container = SceneLoader::Get<PopupDialogsContainer>();
    ASSERT_FALSE(container->dialogPrefabs.empty());
    for (auto& dialog : container->dialogPrefabs) {
        ASSERT_TRUE(dialog);
        Bubble::Check(dialog->object);
    }
    Bubble::Check(Resource<SceneObject>("Dialogs/PopupMenu"));
    EXPECT_NE(container->defaultPanelMat, container->transparentPanelMat);
    EXPECT_EQ(container->bullePrefab->Below<Text>(true).size(), 1u);
    for (auto& graphic : container->bullePrefab->Below<Graphic>(true))
        EXPECT_FALSE(graphic->raycast_target);
    auto notes = SceneLoader::Get<InProgress>();
    for (auto& icon : notes->inProgressPrefabs) {
        EXPECT_FALSE(icon->Below<Picture>(true).empty());
        EXPECT_FALSE(icon->Below<Text>(true).empty());
    }
    EXPECT_TRUE(notes->touchDialogPrefab && notes->useTriggerPrefab);

    // A field that a template left empty shows in all of its references.
    for (auto path : {"Dialogs/MessageBoxDialog", "Dialogs/PopupMenu"})
        for (auto& component : Resource<SceneObject>(path)->GetAll<Component>())
            ForEachReference(*component, [&](Ref<Object> reference) { EXPECT_TRUE(reference); });
    auto box = Resource<MessageBoxDialog>("Dialogs/MessageBoxDialog");
    EXPECT_TRUE(box->titleCube && box->titleText && box->contentText && box->OKButton &&
                box->YesNoCancelButtons && box->OKCancelButtons);
    auto lines = Resource<PopupMenu>("Dialogs/PopupMenu")->textPrefab->transform;
    for (auto child : {"Bullet", "Empty Box", "Image"})
        EXPECT_FALSE(lines->Find(child)->object->ActiveSelf()) << child;
}

TEST_F(DialogsTest, BusyHandsLogNoError)
{
    auto work = [&] {
        for (int round = 0; round < 10; ++round) {
            if (round % 2)
                PopupMenu::ShowPopup(
                    Controller::GetController(0),
                    {PopupMenuItem("Line", [] {}, "Hint"), PopupMenuItem({"1", "✓2"}, [](int) {})});
            else
                MessageBoxDialog::OpenInToolbar(
                    {.title = "Round", .text = "Text", .click_ok = [](engine::Ref<Controller>) {}});
            Frames(2);
            const Vector3 middle = Middle(OpenCanvas()->object);
            for (int i = 0; i < 98; ++i) { // circles over the dialog, with all buttons in turn
                const float turn = float(i) * 0.2f;
                const Vector3 way(std::cos(turn), std::sin(turn) * 0.3f, 0);
                TipAt(middle + way * 0.11f, 0);
                TipAt(middle - way * 0.09f, 1);
                Trigger(i % 13 > 8, 0);
                Trigger(i % 17 > 8, 1);
                Change({.grip = i % 41 > 34, .stick = Vector2(way)}, i % 2);
                Frames();
            }
            Trigger(false, 0);
            Trigger(false, 1);
            Change({.grip = false}, 0);
            Change({.grip = false}, 1);
            Frames(2);
        }
    };
    EXPECT_EQ(Errors(work), 0);
}
