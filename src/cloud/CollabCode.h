#pragma once
// The panel in which people type the nine digits of a session, with the keys for it: in the dialog
// of models, and in the note that shows when a desktop sends a code. It shows how far the joining
// is, and what went wrong. The session itself (CollabSession.h) outlives it.
//
// Main thread.

#include "cloud/CollabSession.h"
#include "engine/frame/Task.h"
#include "vrui/DialogWidgets.h"
#include "vrui/KeyboardManager.h"

class CollabCode : public engine::Component,
                   public ICodePanel,
                   public IHintInPopupDialogShowing,
                   public IPressedEnter {
public:
    // ── Set in the template ──
    engine::Ref<engine::InputField> codeInputField;
    engine::Ref<engine::Text> goButtonText;
    engine::Ref<engine::SceneObject> waitIcon, connectingPanel; // the second may be missing
    engine::Ref<engine::Text> connectingText;
    engine::Ref<engine::SceneObject> errorPanel;
    engine::Ref<engine::Text> errorText;
    // Of a panel that stands by itself: what is in the way while nothing is to be typed.
    std::vector<engine::Ref<engine::SceneObject>> onlyIdle;

    void JoinWithCode(const std::string& code) override; // a desktop sent it
    void EnterText();                                    // the field has changed
    void GoClicked();
    void HintInPopupDialogShowing() override;
    void OnPressedEnter(engine::Ref<engine::InputField> field) override;

    void DisplayConnectionProgress(const std::string& msg);
    void DisplayError(const std::string& msg);
    void DoneStartingUp();

    // Long lines break at a blank.
    static std::string WrapMessage(const std::string& msg);
    struct Typed {
        std::string text;
        int caret = 0; // UTF-16 units
    };
    // In groups of three, with the caret behind the same letter.
    static Typed Grouped(const Typed& typed);

    void OnCreated() override;
    void OnEnabled() override;
    void OnDisabled() override;

private:
    static engine::Task SelectCode(engine::Ref<CollabCode> panel);
    void Join(const CollabSession::Entrance& entrance);
    void ShowConnecting(bool connecting, const std::string& progress = "");
    int last_attempt = 0; // to join
};

class CollabNote : public engine::Component { // a dialog of its own with that panel
public:
    void OnCreated() override; // stands below the picture of a model that comes
};
BOOST_DESCRIBE_STRUCT(CollabNote, (engine::Component), ())
BOOST_DESCRIBE_STRUCT(CollabCode, (engine::Component),
                      (codeInputField, goButtonText, waitIcon, connectingPanel, connectingText,
                       errorPanel, errorText, onlyIdle))
