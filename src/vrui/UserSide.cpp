#include "vrui/UserSide.h"

#include "core/Offered.h"
#include "vrui/Controller.h"
#include "vrui/InProgress.h"
#include "vrui/MessageBoxDialog.h"
#include "vrui/Pelmora.h"
#include "vrui/SettingsDialog.h"

using namespace engine;

ENGINE_COMPONENT(UserSide)
ENGINE_COMPONENT(TouchDialogHint)

void UserSide::OnCreated()
{
    Offer<IUserSide>(this);
}
void UserSide::OnStart()
{
    Pelmora::_EnsureStarted(); // hands, or keyboard and mouse, work from the first scene on
}
void UserSide::OnDestroyed()
{
    TakeBack<IUserSide>(this);
}

Ref<Transform> UserSide::Head() const
{
    return Pelmora::GetHeadTransform();
}

std::vector<UserHand> UserSide::Hands() const
{
    std::vector<UserHand> hands;
    for (auto& ctrl : Pelmora::GetControllers()) {
        if (!ctrl)
            continue;
        UserHand hand;
        hand.transform = ctrl->transform;
        if (auto hotspot = ctrl->Hotspot())
            hand.hotspot = ctrl->transform->PointToLocal(hotspot->Position());
        hand.model = int(ctrl->controllerModel());
        hand.index = ctrl->index();
        hand.tracked = ctrl->isTrackingWithSomeConfidence();
        hand.trigger = ctrl->triggerPressed();
        hand.touchpad = ctrl->touchpadPressed();
        hand.grip = ctrl->gripPressed();
        hand.menu = ctrl->menuPressed();
        hands.push_back(hand);
    }
    return hands;
}

void UserSide::OpenMessageBox(const MessageBoxRequest& request)
{
    MessageBoxDialog::Box box;
    box.title = request.title;
    box.title_color = request.is_red ? MessageBoxDialog::RED : MessageBoxDialog::BLACK;
    box.text = request.text;
    box.in_front_of = request.in_front_of;
    auto number = [](Ref<Controller> ctrl) { return ctrl ? ctrl->index() : -1; };
    if (request.click_yes_no)
        box.click_yes_no = [number, answer = request.click_yes_no](Ref<Controller> ctrl, bool yes) {
            answer(number(ctrl), yes);
        };
    if (request.click_ok)
        box.click_ok = [number, answer = request.click_ok](Ref<Controller> ctrl) {
            answer(number(ctrl));
        };
    box.click_cancel = request.click_cancel;
    box.force_non_modal = request.force_non_modal;
    box.force_ok_text_with_cancel = request.force_ok_text_with_cancel;
    box.extra_wide = request.extra_wide;
    MessageBoxDialog::OpenInToolbar(box);
}

bool UserSide::IsMessageBoxVisible() const
{
    return MessageBoxDialog::IsMessageBoxVisible();
}

void UserSide::ShowTouchDialogHint(bool show)
{
    Destroy(std::exchange(touch_dialog_hint, nullptr));
    if (!show)
        return;
    touch_dialog_hint = SceneObject::Create("Touch Dialog Hint");
    touch_dialog_hint->Add<TouchDialogHint>();
}

void UserSide::RefreshSettingsDialog()
{
    SettingsDialog::RefreshCurrentPage();
}
void UserSide::RefreshSettingsAfterModelUpdate()
{
    SettingsDialog::RefreshCurrentPageAfterModelUpdate();
}
void UserSide::CloseCloudModelDialog()
{
    if (auto dialogs = Offered<IConnectionDialogs>())
        dialogs->CloseCloudModelDialog();
}
void UserSide::AutoShowCloudModel()
{
    if (auto dialogs = Offered<IConnectionDialogs>())
        dialogs->AutoShowCloudModel();
}

void TouchDialogHint::OnStart()
{
    auto& tracker = Controller::GlobalTracker(Ref<Component>(this));
    auto if_there_is_one = [](ControllerEvent& pressed, void (*show)()) {
        pressed.Add([show](Controller&) {
            if (!FindAll<PopupDialog>().empty())
                show();
        });
    };
    if_there_is_one(tracker.onTriggerDown, InProgress::TouchDialogIndicator);
    if_there_is_one(tracker.onTouchPressDown, InProgress::TouchDialogWithTrigger);
}
void TouchDialogHint::OnDestroyed()
{
    InProgress::TouchDialogIndicatorDone();
}
