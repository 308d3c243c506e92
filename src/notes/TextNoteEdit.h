#pragma once
// The dialog in which one types a label's text. It stands where the label does, and grows with its
// text. The tools rest meanwhile. Main thread.

#include "engine/ui/Controls.h"
#include "notes/TextNoteDisplay.h"
#include "vrui/KeyboardManager.h"

class TextNoteEdit : public engine::Component, public IPressedEnter {
public:
    // ── Set in the template ──
    engine::Ref<engine::InputField> inputField;
    engine::Ref<engine::Transform> articulation; // leans back when it stands high

    static void Start(Controller& ctrl, TextNoteDisplay& display);

    void ClickOK();
    void ClickCancel();
    void OnPressedEnter(engine::Ref<engine::InputField> field) override; // twice: OK
    void OnDestroyed() override;

private:
    void ShowLabel(bool on) const;
    TextLabel label;
};

// Makes a panel as high as a text below it needs.
class TextNoteEditText : public engine::Component, public engine::SelfSizing {
public:
    engine::Ref<engine::Text> text;
    engine::Vector2 minimumSize{0}, margins{0}; // canvas units
    void SizeAlong(int axis) override;
};

BOOST_DESCRIBE_STRUCT(TextNoteEdit, (engine::Component), (inputField, articulation))
BOOST_DESCRIBE_STRUCT(TextNoteEditText, (engine::Component), (text, minimumSize, margins))
