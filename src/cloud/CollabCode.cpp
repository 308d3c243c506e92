#include "cloud/CollabCode.h"

#include "core/MessageBox.h"
#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "core/Trimmed.h"
#include "engine/platform/Text.h"
#include "link/NetworkConn.h"
#include "standalone/StandaloneHandler.h"
#include "vrui/KeyboardVRInput.h"
#include "vrui/MessageBoxDialog.h"

using namespace engine;

ENGINE_COMPONENT(CollabCode)
ENGINE_COMPONENT(CollabNote)

namespace {
constexpr const char* LAST_CODE = "unity_collaboration_code";
}

// ── Texts ──

std::string CollabCode::WrapMessage(const std::string& msg)
{
    constexpr size_t LONG = 50, LAST_BREAK = 45, FIRST_BREAK = 16; // UTF-16 units
    std::u16string text = ToUtf16(Trimmed(msg));
    for (size_t begin = 0; begin < text.size();) {
        const size_t end = std::min(text.find(u'\n', begin), text.size());
        const size_t blank = end - begin < LONG ? text.npos : text.rfind(u' ', begin + LAST_BREAK);
        if (blank != text.npos && blank >= begin + FIRST_BREAK) {
            text[blank] = u'\n';
            begin = blank + 1;
        } else {
            begin = end + 1;
        }
    }
    return ToUtf8(text);
}

CollabCode::Typed CollabCode::Grouped(const Typed& typed)
{
    constexpr int GROUP = 3, GROUPS = 3;
    const std::u16string from = ToUtf16(typed.text);
    std::u16string to;
    int caret = 0, letters = 0;
    for (size_t i = 0; i <= from.size(); ++i) {
        if (int(i) == typed.caret)
            caret = int(to.size());
        if (i == from.size() || from[i] == u' ')
            continue;
        to += from[i];
        if (++letters % GROUP == 0 && letters < GROUP * GROUPS)
            to += u' ';
    }
    return {ToUtf8(to), caret};
}

// ── Life ──

void CollabCode::OnCreated()
{
    codeInputField->on_changed.Add([panel = Ref(this)](const std::string&) {
        if (panel)
            panel->EnterText();
    });
    codeInputField->Set(
        CollabSession::ValidCode(MessageBox::ReadRegistry(LAST_CODE, "")).value_or(""));
    const bool joined = bool(SceneLoader::Get<NetworkConn>()->IsConnectedCollaboratively());
    if (joined && !onlyIdle.empty())
        ShowConnecting(true, "loading the model...");
}

void CollabCode::OnEnabled()
{
    Offer<ICodePanel>(this);
    errorPanel->SetActive(false);
    StartTask(this, SelectCode(this));
}
void CollabCode::OnDisabled()
{
    TakeBack<ICodePanel>(this);
}

Task CollabCode::SelectCode(Ref<CollabCode> panel)
{
    panel->EnterText();
    co_await EndOfFrame(); // the dialog chooses a field of its own first
    co_await NextFixedStep();
    Select(panel->codeInputField->object);
    panel->codeInputField->Focus(true);
    co_await NextFrame();
    panel->codeInputField->SelectAll(); // typing replaces the old code
    panel->EnterText();
}

// ── The person ──

void CollabCode::EnterText()
{
    constexpr float WHOLE = 0.2f, UNFINISHED = 0.6f; // grey
    errorPanel->SetActive(false);
    InputField& field = *codeInputField;
    const auto [start, stop] = KeyboardVRInput::GetBounds(field);
    if (start == stop) {
        const Typed grouped = Grouped({field.Value(), start});
        field.SetSilently(grouped.text);
        KeyboardVRInput::SetBounds(field, grouped.caret, grouped.caret);
    }
    const float grey = CollabSession::ValidCode(field.Value()) ? WHOLE : UNFINISHED;
    goButtonText->color = {grey, grey, grey, 1};
}

void CollabCode::GoClicked()
{
    if (!CollabSession::ValidCode(codeInputField->Value()))
        return Join({}); // which says what a code is
    StandaloneHandler::SaveAndLeave([panel = Ref(this)] {
        if (panel)
            panel->Join({});
    });
}

void CollabCode::Join(const CollabSession::Entrance& entrance)
{
    CollabSession::Stop();
    errorPanel->SetActive(false);
    ShowConnecting(false);
    const auto code = CollabSession::ValidCode(codeInputField->Value());
    if (!code)
        return DisplayError("Use 'Send to VR for collaborative editing' in SketchUp on the host; "
                            "copy the 9-digit code here.");
    std::string digits = *code;
    std::erase(digits, ' ');
    MessageBox::WriteRegistry(LAST_CODE, digits);
    // A session that this press has stopped may still have something to say.
    auto with_panel = [panel = Ref(this), attempt = ++last_attempt](auto act) {
        return [=](const auto&... text) {
            if (panel && panel->last_attempt == attempt)
                act(*panel, text...);
        };
    };
    CollabSession::Listener listener;
    listener.on_connection_progress = with_panel(
        [](CollabCode& p, const std::string& text) { p.DisplayConnectionProgress(text); });
    listener.on_error =
        with_panel([](CollabCode& p, const std::string& text) { p.DisplayError(text); });
    listener.done_starting_up = with_panel([](CollabCode& p) { p.DoneStartingUp(); });
    CollabSession::Start(*code, std::move(listener), entrance);
    ShowConnecting(true, "connecting...");
}

void CollabCode::JoinWithCode(const std::string& code)
{
    const auto valid = CollabSession::ValidCode(code);
    codeInputField->Set(valid.value_or(code));
    EnterText();
    if (valid)
        Join({.muted = true});
}

void CollabCode::HintInPopupDialogShowing()
{
    errorPanel->SetActive(false);
}

void CollabCode::OnPressedEnter(Ref<InputField>)
{
    if (goButtonText->object->Active())
        GoClicked();
}

// ── The session ──

void CollabCode::ShowConnecting(bool connecting, const std::string& progress)
{
    goButtonText->object->SetActive(!connecting);
    waitIcon->SetActive(connecting);
    connectingText->text = progress;
    if (connectingPanel)
        connectingPanel->SetActive(connecting);
    for (auto& object : onlyIdle)
        object->SetActive(!connecting);
}

void CollabCode::DisplayConnectionProgress(const std::string& msg)
{
    connectingText->text = msg;
}

void CollabCode::DisplayError(const std::string& msg)
{
    connectingText->text = "";
    if (connectingPanel)
        connectingPanel->SetActive(false);
    errorText->text = WrapMessage(msg);
    errorPanel->SetActive(true);
    codeInputField->SelectAll(); // the next digit begins another code
}

void CollabCode::DoneStartingUp()
{
    ShowConnecting(false);
}

void CollabNote::OnCreated()
{
    constexpr float LOWER = 0.15f; // metres
    const auto place = MessageBoxDialog::BeforeHead()->transform;
    place->SetPosition(place->Position() - Vector3(0, LOWER, 0));
    object->Get<PopupDialog>()->ShowDialog({.in_front_of = place});
}
