#pragma once
// The settings page with the people of the session: who is muted, who may edit, and how to call
// them over. A line tells what the session says of a person, so what one asks for shows once the
// session has confirmed it. Main thread.

#include "cloud/IMultiPlayerNetworking.h"
#include "cloud/MultiPlayer.h"
#include "vrui/ListLine.h"
#include "vrui/MaskVerticalLazyList.h"
#include "vrui/PageDlg.h"

class PersonLine : public engine::Component { // what a line has besides its ListLine
public:
    engine::Ref<ListLine> line;
    engine::Ref<engine::Graphic> swatch;
    engine::Ref<GraphicWithClick> knob;                        // of the microphone
    engine::Ref<engine::SceneObject> muted, speaking, unknown; // one of them shows on the knob
    engine::Ref<engine::Toggle> editing;
};

class SettingsCollaborators : public PageDlg {
public:
    static constexpr int LID_MYSELF = -1;
    enum LineFlags {
        LFLAG_MIKE_MUTE = MultiPlayer::FLAG_MUTE,
        LFLAG_MIKE_KNOWN = MultiPlayer::FLAG_KNOWN,
        LFLAG_READONLY = MultiPlayer::FLAG_READONLY,
        LFLAG_READONLY_ALLOWED = MultiPlayer::FLAG_READONLY_ALLOWED,
        LFLAG_IS_AVATAR_SHOWN = 32,
    };
    struct Line {
        int id = LID_MYSELF; // else that of the player
        engine::Color color;
        std::string name;
        int flags = 0;

        bool operator==(const Line& other) const;
        bool Has(LineFlags flag) const { return flags & flag; }
    };

    // ── Set in the template ──
    engine::Ref<MaskVerticalLazyList> list;
    engine::Ref<PersonLine> collaboratorItemPrefab; // a sample
    engine::Ref<engine::Button> globalKnob;         // the menu for all others
    engine::Ref<engine::SceneObject> textMissing;   // while nobody is listed

    static std::string RichTextEscape(std::string_view name); // shows as it is, markup included

    void ConfigureAvatar(); // opens the dialog for how others see me
    void PreparePanel() override;
    void OnStart() override;
    void OnEnabled() override;
    void OnDisabled() override;

private:
    bool BuildLines(); // true: somebody has changed
    void PreparePanelWithBuiltLines();
    void RefreshIfChanged();
    engine::Task Watch(); // for as long as the page shows

    void FillLine(PersonLine& row, const Line& line);
    void FillMicrophone(PersonLine& row, const Line& line);
    void FillEditing(PersonLine& row, const Line& line) const;
    void MuteClick(engine::Ref<engine::SceneObject> knob, const Line& line);

    void ShowGlobalMenu();
    // Does it to all others when the menu has gone. None if there is no session any more.
    void ToEverybodyElse(std::function<void(IMultiPlayerNetworking&)> act);
    // The knob vanishes meanwhile: its state isn't known until the session has answered.
    void DelayedRefresh(engine::Ref<engine::SceneObject> knob = {});
    engine::Task RefreshSoon(engine::Ref<engine::SceneObject> knob);

    std::vector<Line> lines;
    bool is_collab_editing = false; // else a cloud model, which nobody edits
    engine::TaskHandle coro_delayed_refresh;
    uint64_t people_changed = 0;
};
BOOST_DESCRIBE_STRUCT(PersonLine, (engine::Component),
                      (line, swatch, knob, muted, speaking, unknown, editing))
BOOST_DESCRIBE_STRUCT(SettingsCollaborators, (PageDlg),
                      (list, collaboratorItemPrefab, globalKnob, textMissing))
