#pragma once
// The message box: a title, a text, and one of three rows of buttons.

#include <functional>
#include <string>

#include "engine/gpu/Mesh.h"
#include "engine/ui/Text.h"
#include "vrui/MaskVerticalLazyList.h"
#include "vrui/PopupDialog.h"

class MessageBoxDialog : public engine::Component {
public:
    static constexpr engine::Color BLACK{0.34f, 0.34f, 0.34f, 1}; // the title of ordinary boxes
    static constexpr engine::Color RED{0.6f, 0, 0, 1};            // and of errors

    // ── Set in the template ──
    engine::Ref<engine::MeshRenderer> titleCube;
    engine::Ref<engine::Text> titleText, contentText; // the latter a sample for the content
    engine::Ref<MaskVerticalLazyList> content;
    engine::Ref<engine::SceneObject> OKButton, YesNoCancelButtons, OKCancelButtons; // the rows

    struct Box {
        engine::Ref<Controller> ctrl; // the hand near which it opens
        std::string title;
        engine::Color title_color = BLACK;
        std::string text;
        engine::Ref<engine::SceneObject> in_front_of;
        // The answer comes in a later frame, when the box is gone, and may open another one. It has
        // no hand when the desktop's mouse gave it.
        std::function<void(engine::Ref<Controller> ctrl, bool yes)> click_yes_no;
        std::function<void(engine::Ref<Controller> ctrl)> click_ok; // OK and Cancel
        std::function<void()> click_cancel;                         // none: it only closes the box
        bool force_non_modal = false;
        std::string force_ok_text_with_cancel; // empty: "OK"
        bool rich_text = false;
        float extra_wide = 0; // canvas units
    };
    static void OpenMessageBoxDialog(const Box& box);
    // Without a hand, as plain text: before `in_front_of`, or before the head.
    static void OpenInToolbar(Box box);
    static bool IsMessageBoxVisible();
    // Where dialogs open that no hand has asked for. It is there for a second.
    static engine::Ref<engine::SceneObject> BeforeHead();

    void ClickButtonYes() { ClickButtonYesNo(true); }
    void ClickButtonNo() { ClickButtonYesNo(false); }
    void ClickButtonCancel();

private:
    void ClickButtonYesNo(bool yes);
    void Fill(const Box& box);
    std::function<void(engine::Ref<Controller>, bool)> click_yes_no;
    std::function<void()> click_cancel;
    engine::Owned<engine::Material> title_material;
};
BOOST_DESCRIBE_STRUCT(MessageBoxDialog, (engine::Component),
                      (titleCube, titleText, contentText, content, OKButton, YesNoCancelButtons,
                       OKCancelButtons))
