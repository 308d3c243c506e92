/*
 * Lists the people of the session and turns clicks on a row into requests to it. BuildLines takes
 * a snapshot of everybody into `lines` and tells whether it differs from the last one; an event
 * and a timer both ask it, so the panel isn't prepared again for nothing. Rows are filled from
 * copies of these lines, and their handlers look the session up anew at a click, as it may have
 * ended since. What is asked of all others goes through ToEverybodyElse, which waits for the menu
 * to go.
 */
#include "cloud/SettingsCollaborators.h"

#include "cloud/ConfigAvatar.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "navigation/IRally.h"
#include "navigation/T_Teleport.h"
#include "vrui/PopupDialogCanvas.h"
#include "vrui/PopupDialogsContainer.h"

using namespace engine;

ENGINE_COMPONENT(PersonLine)
ENGINE_COMPONENT(SettingsCollaborators)

namespace {

const std::string GREY = "<color=\"#777\">", END_OF_COLOR = "</color>";

using Line = SettingsCollaborators::Line;

Line LineOf(int id, const MultiPlayer::PlayerSettings& person, bool avatar_shown)
{
    // The page's own bit joins those of the session in one number, so that one comparison covers
    // both: flags 5 with a shown avatar become 37. No flag of MultiPlayer may use the bit 32.
    const int shown = avatar_shown ? SettingsCollaborators::LFLAG_IS_AVATAR_SHOWN : 0;
    return {id, person.avatar_color, person.user_name, person.flags | shown};
}

std::vector<Line> LinesOf(const MultiPlayer& people)
{
    std::vector<Line> lines{
        LineOf(SettingsCollaborators::LID_MYSELF, MultiPlayer::MySettings(), true)};
    for (const auto& [id, player] : people.EnumOtherPlayers())
        lines.push_back(LineOf(id, player, player.IsAvatarShown()));
    return lines;
}

std::string LabelOf(const Line& line)
{
    // The name is escaped before the color tags are put around it; escaping the finished label
    // would spoil these tags as well.
    const std::string name = SettingsCollaborators::RichTextEscape(line.name);
    if (line.id == SettingsCollaborators::LID_MYSELF)
        return name + "  " + GREY + "you" + END_OF_COLOR;
    return line.Has(SettingsCollaborators::LFLAG_IS_AVATAR_SHOWN) ? name
                                                                  : GREY + name + END_OF_COLOR;
}

Color HalfwayToGrey(Color color)
{
    // The mean of the color and an opaque middle grey: pure red (1, 0, 0, 1) becomes (0.75, 0.25,
    // 0.25, 1).
    return {(color.r + 0.5f) / 2, (color.g + 0.5f) / 2, (color.b + 0.5f) / 2, (color.a + 1) / 2};
}

const char* MicrophoneHint(const Line& line)
{
    // Asked first, because the mute bit isn't to be relied on while the state is unknown.
    if (!line.Has(SettingsCollaborators::LFLAG_MIKE_KNOWN))
        return "This person's microphone\nstatus is unknown. He may be\nusing an older version of "
               "Quorvane";
    const bool muted = line.Has(SettingsCollaborators::LFLAG_MIKE_MUTE);
    if (line.id == SettingsCollaborators::LID_MYSELF)
        return muted ? "You are muted.\nClick here to unmute yourself"
                     : "You are not muted.\nClick here to mute yourself";
    return muted ? "This person is muted.\nClick here to unmute him/her"
                 : "This person is not muted.\nClick here to mute him/her";
}

const char* EditingHint(const Line& line)
{
    if (!line.Has(SettingsCollaborators::LFLAG_READONLY_ALLOWED))
        return "This person cannot be prevented\nfrom editing the model. He may be\nusing an older "
               "version of Quorvane";
    if (line.id == SettingsCollaborators::LID_MYSELF)
        return "Click here to turn off/on\nediting for yourself";
    return "Click here to turn off/on editing for\nthis person. Useful for guiding people.\nONLY "
           "TO AVOID ACCIDENTS! This person\ncan turn editing back on by clicking\non the same "
           "button for himself";
}

// `value` says that the person may edit, while both calls take the opposite, that editing is off.
// Switching the toggle on for myself thus ends in DisableEditing(false).
void EditClick(bool value, const Line& line)
{
    auto* session = CurrentSession();
    if (!session || !session->IsCollaborative() || !session->GetMultiPlayer())
        return;
    if (line.id == SettingsCollaborators::LID_MYSELF)
        MultiPlayer::DisableEditing(!value);
    else
        session->ViewOnlyButtonClicked(line.id, !value);
}

} // namespace

bool SettingsCollaborators::Line::operator==(const Line& other) const
{
    // A squared distance of 1e-10 is a distance of 0.00001. A color channel that goes from 0.5 to
    // 0.500001 doesn't count as a change and doesn't rebuild the list.
    constexpr float SAME = 1e-10f; // squared
    const Vector4 change(color.r - other.color.r, color.g - other.color.g, color.b - other.color.b,
                         color.a - other.color.a);
    return id == other.id && flags == other.flags && name == other.name &&
           glm::dot(change, change) < SAME;
}

std::string SettingsCollaborators::RichTextEscape(std::string_view name)
{
    std::string escaped;
    for (const char letter : name) {
        escaped += letter;
        // An empty pair of tags right after each "<" keeps it from opening a tag with the letters
        // that follow: "<b>" becomes "<<i></i>b>", which shows as "<b>".
        if (letter == '<')
            escaped += "<i></i>";
    }
    return escaped;
}

// ── The lines ──

void SettingsCollaborators::OnStart()
{
    globalKnob->on_click.Add([page = Ref(this)] {
        if (page)
            page->ShowGlobalMenu();
    });
}

void SettingsCollaborators::OnEnabled()
{
    // people_changed has room for one subscription. A second OnEnabled without OnDisabled in
    // between would overwrite it, and the first could no longer be removed.
    people_changed = MultiPlayer::PeopleChanged().Add([page = Ref(this)] {
        if (page)
            page->RefreshIfChanged();
    });
    StartTask(Ref<Component>(this), Watch());
}
void SettingsCollaborators::OnDisabled()
{
    MultiPlayer::PeopleChanged().Remove(people_changed);
}

Task SettingsCollaborators::Watch()
{
    constexpr double PAUSE = 0.33; // seconds
    while (true) {
        // The timer finds what changes without the event, after about a third of a second.
        co_await Seconds(PAUSE);
        RefreshIfChanged();
    }
}

bool SettingsCollaborators::BuildLines()
{
    auto* session = CurrentSession();
    const auto people = session ? session->GetMultiPlayer() : Ref<MultiPlayer>();
    std::vector<Line> now = people ? LinesOf(*people) : std::vector<Line>();
    const bool editing = people && session->IsCollaborative();
    // Compared before the move, which takes the contents of `now` away. The mode counts too, since
    // it decides whether the editing toggles show at all.
    const bool changed = now != lines || editing != is_collab_editing;
    lines = std::move(now);
    is_collab_editing = editing;
    return changed;
}

void SettingsCollaborators::RefreshIfChanged()
{
    if (BuildLines())
        PreparePanelAfterMouseUp();
}

void SettingsCollaborators::PreparePanel()
{
    // The result doesn't matter here: the panel has to be filled even if nobody has changed since
    // the last snapshot.
    BuildLines();
    PreparePanelWithBuiltLines();
}

void SettingsCollaborators::PreparePanelWithBuiltLines()
{
    textMissing->SetActive(lines.empty());
    globalKnob->object->SetActive(!lines.empty());
    list->ClearItemsList();
    // The callback holds a copy of its line, not a reference, because the next BuildLines replaces
    // the whole of `lines`.
    for (const Line& line : lines)
        list->AddLine<PersonLine>(collaboratorItemPrefab,
                                  [page = Ref(this), line](PersonLine& row) {
                                      if (page)
                                          page->FillLine(row, line);
                                  });
}

void SettingsCollaborators::FillLine(PersonLine& row, const Line& line)
{
    row.line->words->text = LabelOf(line);
    row.swatch->color = line.Has(LFLAG_IS_AVATAR_SHOWN) ? line.color : HalfwayToGrey(line.color);
    FillMicrophone(row, line);
    FillEditing(row, line);
}

void SettingsCollaborators::FillMicrophone(PersonLine& row, const Line& line)
{
    // Exactly one of the three pictures shows. The mute bit has no effect while the state is
    // unknown.
    const bool known = line.Has(LFLAG_MIKE_KNOWN), muted = line.Has(LFLAG_MIKE_MUTE);
    row.muted->SetActive(known && muted);
    row.speaking->SetActive(known && !muted);
    row.unknown->SetActive(!known);
    const auto knob = row.knob;
    knob->object->Get<HintInPopupDialog>()->hint = MicrophoneHint(line);
    // A knob of unknown state has its hint, but gets no handlers here, so there is nothing to
    // click.
    if (!known)
        return;
    // Makes a handler that sets the opacity of the knob: full while the pointer is on it, none
    // once it has left.
    auto light = [knob](float alpha) { return [knob, alpha] { knob->color.a = alpha; }; };
    knob->onPointerEnter = light(1);
    knob->onPointerExit = light(0);
    knob->onPointerDown = [page = Ref(this), knob, line] {
        if (page)
            page->MuteClick(knob->object, line);
    };
}

void SettingsCollaborators::FillEditing(PersonLine& row, const Line& line) const
{
    Toggle& editing = *row.editing;
    editing.object->SetActive(is_collab_editing);
    editing.interactable = line.Has(LFLAG_READONLY_ALLOWED);
    editing.object->Get<HintInPopupDialog>()->hint = EditingHint(line);
    // Somebody who can't be prevented from editing counts as one who can edit: the toggle then
    // shows as on and can't be operated.
    const bool can_edit = !editing.interactable || !line.Has(LFLAG_READONLY);
    editing.Connect(can_edit, [line](bool value) { EditClick(value, line); });
}

void SettingsCollaborators::MuteClick(Ref<SceneObject> knob, const Line& line)
{
    auto* session = CurrentSession();
    const auto people = session ? session->GetMultiPlayer() : Ref<MultiPlayer>();
    if (!people)
        return;
    // Both requests ask for the opposite of what the line showed, but one takes "send" and the
    // other "muted". For a muted line that is SendVoiceData(true) for myself and
    // MuteButtonClicked(id, false) for another person.
    const bool was_muted = line.Has(LFLAG_MIKE_MUTE);
    if (line.id == LID_MYSELF)
        return people->SendVoiceData(was_muted); // which changes my line
    session->MuteButtonClicked(line.id, !was_muted);
    DelayedRefresh(knob);
}

void SettingsCollaborators::DelayedRefresh(Ref<SceneObject> knob)
{
    // One refresh at most is pending, and a further click starts the wait again: clicks at 0 and 1
    // seconds lead to one refresh at about 3 seconds.
    StopTask(coro_delayed_refresh);
    coro_delayed_refresh = StartTask(Ref<Component>(this), RefreshSoon(knob));
}
Task SettingsCollaborators::RefreshSoon(Ref<SceneObject> knob)
{
    constexpr double ANSWERED = 2; // seconds
    // MuteClick gets here from the knob's own pointer handler, so the knob is switched off a frame
    // later, when that handler has returned.
    co_await NextFrame();
    if (knob)
        knob->SetActive(false);
    co_await Seconds(ANSWERED);
    // Not RefreshIfChanged: if no answer has come, the lines are the same as before, yet the panel
    // must be prepared for the knob to come back.
    PreparePanelAfterMouseUp();
}

void SettingsCollaborators::ConfigureAvatar()
{
    PopupDialogsContainer::OpenDialog<ConfigAvatar>(
        {.ctrl = PopupDialogCanvas::most_recent_ctrl(), .in_front_of = InFrontOf()});
}

// ── All others ──

void SettingsCollaborators::ToEverybodyElse(std::function<void(IMultiPlayerNetworking&)> act)
{
    // The session is looked up when the event runs, not when the item is chosen. The request goes
    // out even if the page has gone by then; only the refresh needs a running page.
    SceneLoader::OneShotEvent([page = Ref(this), act = std::move(act)] {
        if (auto* session = CurrentSession())
            act(*session);
        if (page && page->Running())
            page->DelayedRefresh();
    });
}

void SettingsCollaborators::ShowGlobalMenu()
{
    using Item = PopupMenuItem;
    constexpr Color ACTIVE{0.75f, 0, 0, 1};
    constexpr int EVERYBODY_ELSE = IMultiPlayerNetworking::EVERYBODY_ELSE;
    auto mute = [page = Ref(this)](bool muted) {
        return [page, muted] {
            if (page)
                page->ToEverybodyElse([muted](IMultiPlayerNetworking& session) {
                    session.MuteButtonClicked(EVERYBODY_ELSE, muted);
                });
        };
    };
    // `this` is used only while the menu is being put together, within this call. The action runs
    // later and so goes by `page`, which it tests first.
    auto view_only = [page = Ref(this), this](const char* text, bool on, const char* hint) {
        auto act = [page, on] {
            if (page)
                page->ToEverybodyElse([on](IMultiPlayerNetworking& session) {
                    // Asked again, because is_collab_editing dates from the last snapshot and
                    // another session may have begun since.
                    if (session.IsCollaborative())
                        session.ViewOnlyButtonClicked(EVERYBODY_ELSE, on);
                });
        };
        return Item(text, Item::ActionIf(is_collab_editing, act),
                    is_collab_editing ? hint : "Cloud models are always view-only");
    };
    // IRally is looked up only once the menu has gone, as with the requests to everybody else.
    auto rally = [] { SceneLoader::OneShotEvent([] { Offered<IRally>()->RallyToMe(); }); };
    std::vector<Item> menu{
        Item("mute everybody else", mute(true),
             "Sets the default microphone state to 'muted'.\nEverybody else connected now is "
             "muted, as well\nas anyone who joins later. This does not prevent\nthem from manually "
             "un-muting themselves.\nCompatibility note: this does not work with\npeople running "
             "older versions of Quorvane."),
        Item("unmute everybody else", mute(false),
             "Unmute everybody else now,\nand remove the automatic mute on\npeople who join "
             "later."),
        view_only("make everybody else 'view-only'", true,
                  "Sets the default state to 'view-only'.  Everybody\nelse connected now is made "
                  "view-only, as well\nas anyone who joins later. This does not prevent\nthem from "
                  "granting themselves edit permissions again.\nCompatibility note: this does not "
                  "work with\npeople running older versions of Quorvane."),
        view_only("make everybody else 'can-edit'", false,
                  "Restore the default state to 'can-edit'.\nRemoves the automatic 'view-only' "
                  "applied on\neverybody else and people who join later."),
        Item::separator(),
        Item("“rally”: teleport everybody to me", ToolBase::FindTool<T_Teleport>()->rallySprite,
             ACTIVE, rally,
             "Force everybody else to\nteleport to my location.\nNote: for best results, "
             "everybody\nmust use Quorvane version 19 or more."),
        Item(
            "automatic “rally” after I teleport", Item::CheckedIf(Offered<IRally>()->AutoRally()),
            [] { Offered<IRally>()->ToggleAutoRally(); },
            "When you use the teleporter, everybody\nautomatically follows.")};
    StartTask(Ref<Component>(this), ShowMenuCoroutine(std::move(menu), false));
}
