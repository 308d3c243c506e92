#pragma once
// The person, as the desktop link sees them: head, hands, and the message boxes before them. The
// rooms of hands and dialogs implement and offer this (core/Offered.h). Main thread.

#include <functional>
#include <string>
#include <vector>

#include "engine/scene/SceneObject.h"

struct UserHand {
    engine::Ref<engine::Transform> transform; // of the controller
    engine::Vector3 hotspot{0};               // its tip, in the controller's frame
    // As the device layer numbers them: 1 HTCVive, 2 OculusTouch, 4 Knuckles, 8 PicoNeo3, 99 Other
    int model = 99;
    int index = 0;        // 0 left, 1 right
    bool tracked = false; // with some confidence
    // What is pressed now
    bool trigger = false, touchpad = false, grip = false, menu = false;
};

struct MessageBoxRequest {
    std::string title;
    bool is_red = false;
    std::string text;
    // The hand that answered; -1: none
    std::function<void(int hand, bool yes)> click_yes_no;
    std::function<void(int hand)> click_ok;
    std::function<void()> click_cancel; // none: Cancel only closes the box
    bool force_non_modal = false;
    std::string force_ok_text_with_cancel; // empty: as the callbacks say
    engine::Ref<engine::SceneObject> in_front_of;
    float extra_wide = 0;
};

class IUserSide {
public:
    virtual ~IUserSide() = default;

    virtual engine::Ref<engine::Transform> Head() const = 0;
    virtual std::vector<UserHand> Hands() const = 0; // left, right

    virtual void OpenMessageBox(const MessageBoxRequest& box) = 0; // before the head
    virtual bool IsMessageBoxVisible() const = 0;
    // Shows, where a hand presses in vain, that the first dialog wants to be touched.
    virtual void ShowTouchDialogHint(bool show) = 0;
    // What a new model, or a lost or new connection, changes in the open settings.
    virtual void RefreshSettingsDialog() = 0;
    virtual void RefreshSettingsAfterModelUpdate() = 0; // if they show something of the model
    virtual void CloseCloudModelDialog() = 0;
    // Opens it without a way to close it, unless it is open or another model comes.
    virtual void AutoShowCloudModel() = 0;
};

// The head, also while nobody offers a user side.
engine::Ref<engine::Transform> UserHead();
