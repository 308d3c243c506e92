#pragma once
// What the desktop link sees of the person: head, hands, message boxes, and the first screen.

#include "engine/scene/Template.h"
#include "link/IUserSide.h"

// The dialogs of upper rooms that a lost or new connection changes, or the Escape key. They offer
// this (core/Offered.h); without them there is no such dialog to change.
class IConnectionDialogs {
public:
    virtual ~IConnectionDialogs() = default;
    virtual void CloseCloudModelDialog() = 0;
    virtual void AutoShowCloudModel() = 0;
    virtual void OpenFirstScreen() = 0; // before the camera, for who has no hands
};

class UserSide : public engine::Component, public IUserSide {
public:
    engine::Ref<engine::Transform> Head() const override;
    std::vector<UserHand> Hands() const override;
    void OpenMessageBox(const MessageBoxRequest& box) override;
    bool IsMessageBoxVisible() const override;
    void ShowTouchDialogHint(bool show) override;
    void RefreshSettingsDialog() override;
    void RefreshSettingsAfterModelUpdate() override;
    void CloseCloudModelDialog() override;
    void AutoShowCloudModel() override;

    void OnCreated() override;
    void OnStart() override;
    void OnDestroyed() override;

private:
    engine::Ref<engine::SceneObject> touch_dialog_hint;
};
BOOST_DESCRIBE_STRUCT(UserSide, (engine::Component), ())

// While no dialog has been touched: a press that nothing takes shows what to do.
class TouchDialogHint : public engine::Component {
public:
    void OnStart() override;
    void OnDestroyed() override;
};
BOOST_DESCRIBE_STRUCT(TouchDialogHint, (engine::Component), ())
