#include "vrui/MessageBoxDialog.h"

#include "core/SceneLoader.h"
#include "vrui/Controller.h"
#include "vrui/Pelmora.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/PopupDialogsContainer.h"
#include "vrui/Sight.h"

using namespace engine;

ENGINE_COMPONENT(MessageBoxDialog)

namespace {

constexpr float AHEAD = 0.51f, BELOW = 0.15f; // metres from the head
// Canvas units. Higher texts scroll; what is longer still ends in dots.
constexpr float HIGHEST_TEXT = 1000, LONGEST_TEXT = 20 * HIGHEST_TEXT;

} // namespace

Ref<SceneObject> MessageBoxDialog::BeforeHead()
{
    const auto head = Pelmora::GetHeadTransform();
    const Vector3 direction = LookDirection();
    auto anchor = SceneObject::Create("temp");
    anchor->transform->SetPosition(head->Position() + AHEAD * direction - Vector3(0, BELOW, 0));
    anchor->transform->SetRotation(Look(direction));
    Destroy(anchor, 1);
    return anchor;
}

void MessageBoxDialog::OpenMessageBoxDialog(const Box& box)
{
    const DialogPlace place{.ctrl = box.ctrl,
                            .in_front_of =
                                box.in_front_of ? box.in_front_of->transform : Ref<Transform>()};
    auto dialog = PopupDialogsContainer::OpenDialog<MessageBoxDialog>(place, box.force_non_modal);
    dialog->Fill(box);
    dialog->object->Get<PopupDialog>()->BringIntoSight();
}

void MessageBoxDialog::OpenInToolbar(Box box)
{
    box.ctrl = nullptr;
    box.rich_text = false;
    if (!box.in_front_of || !box.in_front_of->Active())
        box.in_front_of = BeforeHead();
    OpenMessageBoxDialog(box);
}

bool MessageBoxDialog::IsMessageBoxVisible()
{
    return bool(PopupDialogsContainer::GetDialog<MessageBoxDialog>());
}

void MessageBoxDialog::Fill(const Box& box)
{
    click_yes_no = box.click_yes_no;
    if (box.click_ok)
        click_yes_no = [click_ok = box.click_ok](Ref<Controller> ctrl, bool) { click_ok(ctrl); };
    click_cancel = box.click_cancel;

    // A copy of its own rather than a block: that would win over the looks of touched and held
    // bars.
    title_material = Owned<Material>(titleCube->materials.at(0)->Copy());
    title_material->Set("_Color", box.title_color);
    titleCube->materials[0] = title_material.Get();
    titleText->text = box.title;
    contentText->text = box.text;
    contentText->style.rich = box.rich_text;

    OKButton->SetActive(!click_yes_no);
    YesNoCancelButtons->SetActive(box.click_yes_no && !box.click_ok);
    OKCancelButtons->SetActive(bool(box.click_ok));
    if (!box.force_ok_text_with_cancel.empty())
        OKCancelButtons->Below<Text>(true).front()->text = box.force_ok_text_with_cancel;

    auto canvas = object->Below<PopupDialogCanvas>().front()->transform.As<RectTransform>();
    const Rect line = titleText->transform.As<RectTransform>()->Area();
    const float extra_wide = std::max(box.extra_wide, 0.0f);
    const float height = contentText->Preferred({line.width + extra_wide, LONGEST_TEXT}).y;
    contentText->transform.As<RectTransform>()->SetSize(1, height);
    content->AddLine<Text>(contentText, [](Text&) {});
    canvas->SetSize(0, canvas->Area().width + extra_wide);
    canvas->SetSize(1, canvas->Area().height + std::min(height, HIGHEST_TEXT) - line.height);
}

void MessageBoxDialog::ClickButtonYesNo(bool yes)
{
    SceneLoader::OneShotEvent(
        [answer = click_yes_no, ctrl = PopupDialogCanvas::most_recent_ctrl(), yes] {
            if (answer)
                answer(ctrl, yes);
        });
    object->Get<PopupDialog>()->DoCloseDialog();
}

void MessageBoxDialog::ClickButtonCancel()
{
    if (click_cancel)
        SceneLoader::OneShotEvent(click_cancel);
    object->Get<PopupDialog>()->DoCloseDialog();
}
