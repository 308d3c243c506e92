// The dialog in which people choose how others see them.

#include "cloud/ConfigAvatar.h"
#include "cloud/VRModelChoice.h"
#include "content/cloud/Avatars.h"
#include "content/vrui/Parts.h"
#include "vrui/IColorWheel.h"
#include "vrui/PopupDialogCanvas.h"

using namespace engine;
using namespace parts;

namespace {

constexpr float WHEEL = 610, FIGURE = 460; // units
constexpr float STANDS_OUT = 120;          // the wheel, over the keys, for eyes above the dialog
constexpr float HEIGHT = ROW + BETWEEN_ROWS + WHEEL + STANDS_OUT;

// Stands before the panel and looks out of it.
Ref<Transform> AddPreview(Ref<RectTransform> place)
{
    constexpr float SMALLER = 0.155f, EYES = 290, BEFORE = 190; // of a person; units
    auto person = SceneObject::Create("Person", place);
    person->transform->SetLocalPosition({0, EYES, -BEFORE});
    person->transform->SetLocalRotation(Euler({0, 155, 0}));
    person->transform->SetLocalScale(Vector3(SMALLER / UNIT));
    AddHead(person->transform);
    auto body = SceneObject::Create("Body", person->transform);
    AddBodyShapes(body->transform);
    return body->transform;
}

} // namespace

ENGINE_TEMPLATE("Cloud/Avatar", [](SceneObject& root) {
    const float page_height = HEIGHT + GAP + KEYBOARD.y;
    auto panel =
        BeginDialog(root, {KEYBOARD.x + 2 * MARGIN, TITLE_HEIGHT + 2 * MARGIN + page_height});
    auto dialog = root.Add<ConfigAvatar>();
    AddCloseButton(AddTitleBar(panel, "How others see you"));
    auto page = Page(panel);

    AddKeyboard(AtBottom(AddRect(page, "Keys"), 0, KEYBOARD.y));

    auto choices = AtTop(AddRect(page, "Choices"), 0, HEIGHT, 0, FIGURE + GAP);
    Rows rows(choices);
    auto name = rows.Next();
    dialog->knob = AddKnob(name, "Menu");
    dialog->nameInputField =
        AddInputField(Fill(AddRect(name, "Name"), 0, 0, ROW + GAP), "Name", "your name...");
    panel->object->Get<PopupDialogCanvas>()->initialSelection = dialog->nameInputField;
    auto preview = AtTop(AddRect(page, "Preview"), 0, HEIGHT, KEYBOARD.x - FIGURE);
    dialog->bodyAttach = AddPreview(preview);
    std::vector<std::string> shapes;
    for (auto& choice : VRModelChoice::GetModelChoices(*dialog->bodyAttach))
        shapes.push_back(choice->description);
    // Its list opens over the keys: nothing stands out of the dialog there.
    dialog->avatarDropdown =
        AddDropdown(AtBottom(AddRect(preview, "Shapes"), 0, ROW), "Shape", "Shape", shapes);
    if (auto wheel = Resource<SceneObject>(IColorWheel::TEMPLATE))
        dialog->avatarColorWheel =
            Instantiate(wheel, AtBottom(AddRect(choices, "Colour"), STANDS_OUT, WHEEL));
})
static const bool AVATAR = AddDialog("Cloud/Avatar");
