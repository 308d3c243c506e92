// The dialogs of this room, and what all dialogs share.

#include "content/vrui/Parts.h"
#include "vrui/DialogInput.h"
#include "vrui/InProgress.h"
#include "vrui/MessageBoxDialog.h"
#include "vrui/MuteIndicator.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/PopupDialogsContainer.h"
#include "vrui/RoundedPicture.h"
#include "vrui/UserSide.h"

using namespace engine;
using namespace parts;

static void Paint(Material& m, Color color)
{
    m.Set("_Color", color);
    m.Set("_Fogged", 0.0f); // as little as the texts on it
}
ENGINE_MATERIAL("Dialogs/Panel", "Unlit", [](Material& m) { Paint(m, PANEL); })
ENGINE_MATERIAL("Dialogs/Panel Transparent", "UnlitTransparent", [](Material& m) {
    Paint(m, {PANEL.r, PANEL.g, PANEL.b, 0.3f});
    m.queue = 2900; // before all canvases
})
ENGINE_MATERIAL("Dialogs/Title", "Unlit", [](Material& m) { Paint(m, parts::TITLE); })
ENGINE_MATERIAL("Dialogs/Title Touched", "Unlit",
                [](Material& m) { Paint(m, {0.42f, 0.43f, 0.46f, 1}); })
ENGINE_MATERIAL("Dialogs/Title Dragged", "Unlit", [](Material& m) { Paint(m, MAIN); })

// Signs that are white where their texture is red.
ENGINE_MATERIAL("Dialogs/Drawing", "CanvasDrawing", [](Material&) {})

namespace {
// In a colour that nothing else has, with a rim that parts it from blue buttons.
Ref<Texture> CursorPicture()
{
    constexpr int SIDE = 64;
    constexpr float EDGE_AT = 31, RIM_AT = 22;
    Image image{SIDE, SIDE};
    for (int i = 0; i < SIDE * SIDE; ++i) {
        const Vector2 from_middle = Vector2(i % SIDE, i / SIDE) + 0.5f - SIDE / 2.0f;
        const float away = glm::length(from_middle);
        const float rim = std::clamp(away - RIM_AT, 0.0f, 1.0f);
        const float cover = std::clamp(EDGE_AT - away, 0.0f, 1.0f);
        for (float part : {0.95f, 0.33f, 0.08f})
            image.pixels.push_back(uint8_t(255 * glm::mix(part, 1.0f, rim)));
        image.pixels.push_back(uint8_t(255 * cover));
    }
    auto picture = Texture::Create(image);
    picture->wrap_u = picture->wrap_v = Wrap::Clamp;
    return picture;
}
} // namespace
// A dot under the hand's tip. It takes no hits.
ENGINE_TEMPLATE("Dialogs/Cursor", [](SceneObject& root) {
    root.tag = "PopupCursor";
    auto front = RectTransform::Create("Front", root.transform)->transform.As<RectTransform>();
    auto picture = InMiddle(front, {30, 30})->object->Add<RawPicture>();
    picture->texture = CursorPicture();
    picture->raycast_target = false;
})

// Stands at the left edge of what it explains, and reads from there to the left.
ENGINE_TEMPLATE("Dialogs/Hint", [](SceneObject& root) {
    auto panel = RectTransform::Create("Bubble", root.transform)->transform.As<RectTransform>();
    panel->object->Add<Canvas>()->sorting_order = 20000; // over the rest of the dialog
    auto bubble = InMiddle(AddRect(panel, "Panel"), {200, 46}, {-118, 0});
    AddBubble(bubble, "Hint", {1, 0.5f});
    bubble->object->Get<FitToText>()->longest_line = 1000; // many hints bring their own line ends
})

// ── The message box ──

ENGINE_TEMPLATE("Dialogs/MessageBoxDialog", [](SceneObject& root) {
    constexpr float ABOVE_TEXT = 34, BELOW_TEXT = 40, BELOW_BUTTONS = 36;
    constexpr float HEIGHT =
        2 * TITLE_HEIGHT + ABOVE_TEXT + BELOW_TEXT + BUTTON_HEIGHT + BELOW_BUTTONS;
    auto panel = BeginDialog(root, {900, HEIGHT}, {.modal = true});
    root.Get<PopupDialog>()->isMessage = true;
    root.transform->SetLocalPosition({0, 1.4f, 0.8f}); // for boxes without hand and anchor
    auto bar = AddTitleBar(panel, "Title");
    auto box = root.Add<MessageBoxDialog>();
    box->titleCube = bar.cube;
    box->titleText = bar.text;

    auto between = Fill(AddRect(panel, "Text"), MARGIN, BELOW_BUTTONS + BUTTON_HEIGHT + BELOW_TEXT,
                        MARGIN - SCROLLBAR, TITLE_HEIGHT + ABOVE_TEXT);
    const ScrollList list = AddScrollList(between, "Scroll"); // its bar stands in the margin
    list.bar->object->SetActive(false);                       // until the text is too long
    box->content = list.lines;
    box->contentText = AddText(list.content, "Message", "Text");
    box->contentText->style.rich = false;
    box->contentText->style.dots = true;
    box->contentText->object->SetActive(false);

    auto row = [&](const char* name, float width) {
        auto rect = AddRect(panel, name);
        rect->SetAnchors({0.5f, 0}, {0.5f, 0});
        rect->SetOffsets({-width / 2, BELOW_BUTTONS}, {width / 2, BELOW_BUTTONS + BUTTON_HEIGHT});
        return rect;
    };
    auto button = [&](Ref<RectTransform> into, int k, int n, const char* label, ButtonLook look) {
        auto made = AddButton(into, label, label, look);
        InColumn(made->transform.As<RectTransform>(), k, n);
        return made;
    };
    auto yes = [](MessageBoxDialog& b) { b.ClickButtonYes(); };
    auto no = [](MessageBoxDialog& b) { b.ClickButtonNo(); };
    auto cancel = [](MessageBoxDialog& b) { b.ClickButtonCancel(); };
    auto close = [](PopupDialog& dialog) { dialog.DoCloseDialog(); };

    auto single = row("OKButton", 260);
    button(single, 0, 1, "OK", ButtonLook::Main)->on_click.Bind(root.Get<PopupDialog>(), close);
    auto answers = row("YesNoCancelButtons", 820);
    button(answers, 0, 3, "Yes", ButtonLook::Main)->on_click.Bind(box, yes);
    button(answers, 1, 3, "No", ButtonLook::Plain)->on_click.Bind(box, no);
    button(answers, 2, 3, "Cancel", ButtonLook::Plain)->on_click.Bind(box, cancel);
    auto choice = row("OKCancelButtons", 620);
    button(choice, 0, 2, "OK", ButtonLook::Main)->on_click.Bind(box, yes);
    button(choice, 1, 2, "Cancel", ButtonLook::Plain)->on_click.Bind(box, cancel);
    box->OKButton = single->object;
    box->YesNoCancelButtons = answers->object;
    box->OKCancelButtons = choice->object;
})

static const bool MESSAGE_BOX = AddDialog("Dialogs/MessageBoxDialog");

// ── Notes without a dialog ──

ENGINE_TEMPLATE("Dialogs/In Progress", [](SceneObject& root) {
    auto panel = RectTransform::Create("Canvas", root.transform)->transform.As<RectTransform>();
    InMiddle(panel, {370, 60});
    panel->SetLocalPosition({0, 0.05f, 0});
    panel->SetLocalScale(Vector3(UNIT));
    panel->object->Add<Canvas>();
    auto back = AddRect(panel, "Back")->object->Add<RoundedPicture>();
    back->color = BUBBLE;
    back->radius = 30;
    AddText(panel, "Text", "Not available here", TEXT_SIZE, Align::MiddleCenter,
            {1, 0.8f, 0.35f, 1});
    for (auto& graphic : root.Below<Graphic>())
        graphic->raycast_target = false;
})

namespace {
void BuildFirstScreenHint(SceneObject& root, const char* text)
{
    root.Add<MuteIndicator>();
    auto panel = RectTransform::Create("Canvas", root.transform)->transform.As<RectTransform>();
    panel->SetLocalScale(Vector3(1.5f * UNIT));
    panel->object->Add<Canvas>();
    AddBubble(InMiddle(AddRect(panel, "Panel"), {400, 60}), text, {0.5f, 0.5f});
}
} // namespace
ENGINE_TEMPLATE("Dialogs/Touch Dialog", [](SceneObject& root) {
    BuildFirstScreenHint(root, "Touch the dialog with your controller");
})
ENGINE_TEMPLATE("Dialogs/Use Trigger", [](SceneObject& root) {
    BuildFirstScreenHint(root, "Touch the dialog, then press the trigger");
})

ENGINE_ASSET("InProgress", [](InProgress& notes) {
    notes.inProgressPrefabs = {Resource<SceneObject>("Dialogs/In Progress")};
    notes.touchDialogPrefab = Resource<SceneObject>("Dialogs/Touch Dialog");
    notes.useTriggerPrefab = Resource<SceneObject>("Dialogs/Use Trigger");
})

// ── Shared ──

ENGINE_ASSET("PopupDialogsContainer", [](PopupDialogsContainer& container) {
    for (auto& path : DialogTemplates())
        container.dialogPrefabs.push_back(Resource<PopupDialog>(path));
    container.defaultPanelMat = Resource<Material>("Dialogs/Panel");
    container.transparentPanelMat = Resource<Material>("Dialogs/Panel Transparent");
    container.bullePrefab = Resource<SceneObject>("Dialogs/Hint");
})

ENGINE_TEMPLATE("Event System", [](SceneObject& root) { root.Add<PopupDialogInputModule>(); })
ENGINE_TEMPLATE("User Side", [](SceneObject& root) { root.Add<UserSide>(); })
