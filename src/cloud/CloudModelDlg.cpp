/*
 * Draws the state that CloudIdentity keeps and turns clicks into calls to it. RefreshDialog
 * rebuilds the whole page from the model list, while RefreshSessionBtn draws the relay link; both
 * also run from CloudIdentity's events, so a click handler that changes the link needn't redraw
 * it. On the account page OnFrame starts a request for a short code whenever none is running and
 * the last one has expired, and the task writes its result back into the dialog. Callbacks that
 * may outlast the dialog hold a Ref to it and test that before use.
 */
#include "cloud/CloudModelDlg.h"

#include "cloud/AvatarPreference.h"
#include "cloud/CloudSession.h"
#include "cloud/HandFeatures.h"
#include "cloud/InflatedStream.h"
#include "cloud/T_PlaceWarehouseModel.h"
#include "core/MessageBox.h"
#include "core/SceneLoader.h"
#include "engine/platform/Net.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Preferences.h"
#include "standalone/StandaloneHandler.h"
#include "vrui/MessageBoxDialog.h"
#include "vrui/PopupDialogCanvas.h"

using namespace engine;

ENGINE_COMPONENT(ModelLine)
ENGINE_COMPONENT(CloudModelDlg)

namespace {

constexpr const char* PAGE = "unity_cloud_model_dlg_page";

// The account is behind the device's key: it goes to the server of the settings alone, whatever
// another one a desktop may have named.
HttpRequest AccountRequest(const std::string& action)
{
    const std::string url = Settings::Get("cloud_base_url") + "/checkout/oculus/" + action + "/";
    Log::Info(url); // never with the key
    // The time makes each address another one, so that no cache answers. In steps of 100 ns since
    // 1601.
    using Ticks = std::chrono::duration<int64_t, std::ratio<1, 10'000'000>>;
    // These are 134,774 days of 86,400 seconds. The first moment of 1970 thus counts as
    // 116,444,736,000,000,000 ticks, which fits well into 64 bits.
    constexpr std::chrono::seconds FROM_1601_TO_1970{11'644'473'600};
    const Ticks now =
        std::chrono::duration_cast<Ticks>(Clock::Date().time_since_epoch()) + FROM_1601_TO_1970;
    // 1 << 20 is 1,048,576.
    constexpr size_t LONGEST = 1 << 20; // bytes of an answer
    HttpRequest request;
    request.longest_answer = LONGEST;
    // The key becomes part of the address here, after the log line above. Models() loads the
    // identity first if nobody has yet.
    request.url = url + CloudIdentity::Models().device_key + "?t=" + std::to_string(now.count());
    return request;
}
constexpr double ANSWER_WITHIN = 30; // seconds

struct RegisterResult {
    std::string short_id;
};
// Without a `result`, ShortIdIn gives an empty string, just as for an answer that can't be parsed.
struct RegisterAnswer {
    std::optional<RegisterResult> result;
};
BOOST_DESCRIBE_STRUCT(RegisterResult, (), (short_id))
BOOST_DESCRIBE_STRUCT(RegisterAnswer, (), (result))

std::string FailureOf(const HttpReply& reply) // for people; empty: there was none
{
    const bool has_server = !Settings::Get("cloud_base_url").empty();
    // The condition is "no error, or a server is set": then the error goes out as it is, even if
    // empty. A failure without a server address gets the text that says so instead.
    return reply.error.empty() || has_server ? reply.error : RecordChannel::NO_SERVER;
}

std::string ShortIdIn(const HttpReply& reply) // empty: there is none
{
    try {
        RegisterAnswer answer;
        FromJson({reinterpret_cast<const char*>(reply.body.data()), reply.body.size()}, answer);
        return answer.result ? answer.result->short_id : "";
    } catch (const std::exception& failure) {
        Log::Warning("no answer about an account: " + std::string(failure.what()));
        return "";
    }
}

// Empty if the cache doesn't know the model; a partial download shows the size it has reached.
std::string CachedText(const ModelDesc& model)
{
    const auto cached = CloudCache::Find(model.hash);
    if (!cached)
        return "";
    return cached->complete ? "cached "
                            : "got so far " + T_PlaceWarehouseModel::GetModelSizeHint(cached->size);
}

} // namespace

// ── Life ──

Ref<CloudModelDlg> CloudModelDlg::Open(const DialogPlace& place)
{
    auto dialog = PopupDialogsContainer::OpenDialog<CloudModelDlg>(place);
    dialog->Begin();
    return dialog;
}
Ref<CloudModelDlg> CloudModelDlg::Current()
{
    return PopupDialogsContainer::GetDialog<CloudModelDlg>();
}

void CloudModelDlg::Begin()
{
    CloudIdentity::Load();
    // Until people choose: demo models come from a server, files can be begun without one.
    const int first_page = CloudSession::Server().empty() ? OnHeadset : Demo;
    // A first page that nobody chose isn't stored, so it goes on following whether a server is
    // set. SetCurrentPage stores a number once people change pages.
    current_page = ParseInt(MessageBox::ReadRegistry(PAGE, "")).value_or(first_page);
    RefreshDialog();
    Listen();
    // A desktop that works through the link keeps it. Without a server only people start one.
    const auto session = CloudIdentity::Session();
    // A link in another state, even one that is still waiting for a desktop, is replaced by a new
    // one below.
    const bool in_use = session && session->State() == CloudSession::SessionState::DirectCloud;
    if (!in_use && !CloudSession::Server().empty())
        CloudIdentity::StartSession();
    // Needed although the listeners are in place: if no link was started above, no event has drawn
    // the button yet.
    RefreshSessionBtn();
    UpdateCustomUserName();
    UpdateHandTrackingFeatures();
}

void CloudModelDlg::Listen()
{
    // Wraps an action on the dialog as a listener without arguments that does nothing once the
    // dialog is gone.
    auto with_dialog = [dialog = Ref(this)](auto act) {
        return [dialog, act] {
            if (dialog)
                act(*dialog);
        };
    };
    // OnDestroyed removes these by position, so the order here and the indices there must stay the
    // same. One more listener also needs a larger array and its own Remove.
    listeners = {CloudIdentity::SessionChanged().Add(
                     with_dialog([](CloudModelDlg& d) { d.RefreshSessionBtn(); })),
                 CloudIdentity::ModelsChanged().Add(
                     with_dialog([](CloudModelDlg& d) { d.RefreshDialog(); })),
                 CloudIdentity::ConnectionError().Add(with_dialog([](CloudModelDlg& d) {
                     d.ShowStatus(CloudSession::Server().empty() ? RecordChannel::NO_SERVER
                                                                 : "Connection error");
                 }))};
}
void CloudModelDlg::OnDestroyed()
{
    CloudIdentity::SessionChanged().Remove(listeners[0]);
    CloudIdentity::ModelsChanged().Remove(listeners[1]);
    CloudIdentity::ConnectionError().Remove(listeners[2]);
}

// ── Pages ──

void CloudModelDlg::SetCurrentPage(int page_num)
{
    if (page_num != current_page)
        MessageBox::WriteRegistry(PAGE, std::to_string(page_num));
    current_page = page_num;
    RefreshDialog();
}

void CloudModelDlg::ShowStatus(const std::string& text)
{
    statusBarText->text = text;
}

void CloudModelDlg::RefreshStatusBar()
{
    const auto& account = CloudIdentity::Models().account_name;
    ShowStatus(current_page == Collaborate ? "Enter 9-digits code from SketchUp"
               : account                   ? "Connected to account '" + *account + "'"
                                           : "");
}

void CloudModelDlg::RefreshDialog()
{
    const ModelList& models = CloudIdentity::Models();
    const bool has_list =
        current_page == Demo || current_page == Account || current_page == OnHeadset;
    // Models without an account name still count as a list to show; the pairing panel comes when
    // both are missing.
    const bool to_be_linked =
        current_page == Account && !models.account_name && models.account_models.empty();
    // Writes over whatever ShowStatus has put up. A caller with a message must therefore refresh
    // first and show it afterwards. It also has to come before AddFiles below, which may report a
    // folder it can't read.
    RefreshStatusBar();
    // The page number is compared and not used as an index, so an unknown one from the registry
    // leaves each button clickable and no page marked. pageMark needs at least as many entries as
    // pageButtons.
    for (int page = 0; page < int(pageButtons.size()); ++page) {
        pageButtons[size_t(page)]->interactable = page != current_page;
        pageMark[size_t(page)]->SetActive(page == current_page);
    }
    collabCodePanel->object->SetActive(current_page == Collaborate);
    localFilesPanel->object->SetActive(current_page == OnHeadset);
    shortCodePanel->SetActive(to_be_linked);
    listPlace->object->SetActive(has_list && !to_be_linked);
    // The files page has a panel above its list, so the list's top edge moves down by its height:
    // with the default of 80 the upper offset is -80. Other pages set it back to 0.
    listPlace->SetOffsets(listPlace->OffsetMin(),
                          {0, current_page == OnHeadset ? -headerHeight : 0});
    // The Add functions below append, so without this each refresh would repeat the lines.
    list->ClearItemsList();
    emptyText->text = "";
    if (current_page == Demo) {
        AddModels(models.demo_models);
        // Set even if there are models; whether it shows is decided at the end, by the number of
        // lines.
        emptyText->text =
            CloudSession::Server().empty()
                ? RecordChannel::NO_SERVER
                : "No demo models yet.\nThey come as soon as the cloud can be reached.";
    } else if (to_be_linked) {
        ShowShortCode();
    } else if (current_page == Account) {
        if (models.account_name)
            AddAccountLine(*models.account_name);
        AddModels(models.account_models);
        emptyText->text =
            "This account has no models yet.\nUpload one from your desktop: 'Upload file "
            "to cloud' in the 'Quorvane' menu.";
    } else if (current_page == OnHeadset) {
        AddFiles();
        emptyText->text =
            "There are no files on this headset yet.\nPress the button above to make a new one.";
    }
    // The account's own line is no model. With a named account and no models the list has one
    // line, 1 <= 1, and counts as empty; one model makes it two lines, and the bar shows.
    const int no_model = current_page == Account && models.account_name ? 1 : 0;
    const bool is_empty = list->ItemsCount() <= no_model;
    emptyText->object->SetActive(is_empty);
    listView->bar->object->SetActive(!is_empty);
}

void CloudModelDlg::FillLine(ModelLine& line, int index, const std::string& name,
                             const std::string& small, std::function<void()> click)
{
    constexpr Color LIT{0.7f, 0.85f, 1, 1};
    // Lines alternate in opacity, 0.4 for the first and 0.6 for the second, so that neighbours can
    // be told apart.
    const float shade = index % 2 ? 0.6f : 0.4f;
    line.line->SetColors({0.76f, 0.82f, 0.89f, shade}, LIT);
    line.line->words->text = name;
    line.line->onPointerDown = std::move(click);
    // Has to be set before it is measured for `room`.
    line.cached->text = small;
    // The name ends before the small text.
    const float room = small.empty() ? 0 : line.cached->Preferred(Vector2(1e6f)).x + 24;
    // The huge width keeps the small text from wrapping while it is measured. If it is 100 wide,
    // `room` is 124 and the name's right edge moves left by that much. This starts from the
    // present offset, so filling the same line twice would narrow the name twice.
    auto words = line.line->words->transform.As<RectTransform>();
    words->SetOffsets(words->OffsetMin(), words->OffsetMax() - Vector2(room, 0));
}

void CloudModelDlg::AddModels(const std::vector<ModelDesc>& models)
{
    // Each line's function takes its number and a copy of the model when it is made. It therefore
    // doesn't depend on when the list calls it, nor on CloudIdentity's vector, which an update may
    // replace.
    int index = 0;
    for (const ModelDesc& model : models)
        list->AddLine<ModelLine>(
            modelDescPrefab, [dialog = Ref(this), model, index = index++](ModelLine& line) {
                dialog->FillLine(line, index, model.name, CachedText(model), [dialog, model] {
                    if (dialog)
                        dialog->ClickOpenCloudModel(model, false);
                });
            });
}

void CloudModelDlg::AddFiles()
{
    std::vector<LocalFileDesc> files;
    try {
        files = localFilesPanel->FindLocalFiles();
    } catch (const std::filesystem::filesystem_error& failure) {
        // Takes the place of the status that RefreshStatusBar has just written; no lines are
        // added.
        return ShowStatus("cannot access '$" + failure.path1().string() + "'");
    }
    int index = 0;
    // Each description moves into its line's function, as `files` isn't read again. The click gets
    // its own copy, because the menu needs it later.
    for (LocalFileDesc& file : files)
        list->AddLine<ModelLine>(modelDescPrefab, [dialog = Ref(this), file = std::move(file),
                                                   index = index++,
                                                   now = Clock::Date()](ModelLine& line) {
            dialog->FillLine(line, index, file.Name(), file.GetSmallText(now), [dialog, file] {
                if (dialog)
                    dialog->localFilesPanel->ShowLocalFileMenu(file);
            });
        });
}

// ── Models in the cloud ──

void CloudModelDlg::ClickOpenCloudModel(const ModelDesc& model, bool confirmed)
{
    const std::string large = Settings::Get("large_demo_model");
    // The warning comes for the one model that the settings name, and not at all if they name
    // none. "Continue" calls this method again with `confirmed` set, which skips the question.
    if (!confirmed && !large.empty() && model.hash == large) {
        MessageBoxDialog::Box box;
        box.title = "Large Model";
        box.title_color = MessageBoxDialog::RED;
        box.text = "Warning: this model does not consistently render at full performance. It "
                   "renders at 40 to 72 images per second depending on headset, settings, and view "
                   "angle.\n\nIt is provided for the purpose of showing what you can expect for "
                   "your similarly-sized models; this one is 1.05 million edges.\n\nPlease do not "
                   "continue if lower performance is a problem!";
        box.in_front_of = InFrontOf()->object;
        box.force_ok_text_with_cancel = "Continue";
        box.click_ok = [dialog = Ref(this), model](Ref<Controller>) {
            if (dialog)
                dialog->ClickOpenCloudModel(model, true);
        };
        return MessageBoxDialog::OpenMessageBoxDialog(box);
    }
    // Opening the model doesn't need the dialog, so it stands outside the test; closing does. The
    // model is a copy, since the line that held it goes with the dialog.
    StandaloneHandler::SaveAndLeave([dialog = Ref(this), model] {
        CloudIdentity::OpenCloudModel(model);
        if (dialog)
            dialog->object->Get<PopupDialog>()->DoCloseDialog();
    });
}

// ── The account ──

void CloudModelDlg::AddAccountLine(const std::string& name)
{
    list->AddLine<ModelLine>(accountDescPrefab, [dialog = Ref(this), name](ModelLine& line) {
        line.line->words->text = name;
        line.knob->onPointerDown = [dialog] {
            if (dialog)
                dialog->ShowMenu();
        };
    });
}

void CloudModelDlg::ShowMenu()
{
    // The menu item just queues an event, so logging out doesn't run inside the menu's callback.
    // The dialog may close in between, hence the test in the inner function.
    auto log_out = [dialog = Ref(this)] {
        SceneLoader::OneShotEvent([dialog] {
            if (dialog)
                dialog->DisconnectNowFromAccount();
        });
    };
    StartTask(this,
              ShowMenuCoroutine({{"log out", log_out, "Disconnect from this account."}}, false));
}

void CloudModelDlg::DisconnectNowFromAccount()
{
    constexpr double NO_CODE = 20; // seconds, at most: until the cloud has answered
    // Raises ModelsChanged, but leaves the device key in place for the request in DoDisconnect.
    CloudIdentity::ForgetAccount();
    RefreshDialog();
    // After the refresh, which would wipe it out.
    ShowStatus("Disconnecting...");
    // Holds OnFrame back, or it would ask for a new code while the cloud may still have the old
    // account. After 20 s it asks even if the transfer, which may take 30 s, is still running.
    short_code_expiry = Timed::time() + NO_CODE;
    StartTask(this, DoDisconnect(this));
}

Task CloudModelDlg::DoDisconnect(Ref<CloudModelDlg> dialog)
{
    HttpReply reply;
    // Request and reply live in the coroutine's frame, so they last through the wait below.
    const HttpRequest unlink = AccountRequest("unassociate");
    co_await Transfer(unlink, reply, ANSWER_WITHIN);
    // Whether the unlinking worked or failed, OnFrame may now ask for a code again.
    dialog->short_code_expiry = Timed::Time::NegativeInfinity;
    if (dialog->current_page == Account)
        dialog->ShowStatus(FailureOf(reply));
}

// Asks for a code while the account page is open and no account is named. The expiry starts at
// negative infinity, so the first request goes out at once; later ones follow when the code has
// expired.
void CloudModelDlg::OnFrame()
{
    if (current_page != Account || CloudIdentity::Models().account_name || is_fetching ||
        short_code_expiry > Timed::time())
        return;
    is_fetching = true;
    StartTask(this, DoFetchShortCode(this, ++last_request));
}

void CloudModelDlg::RefreshClicked()
{
    // Doesn't stop a request that is under way. OnFrame starts another with a higher number, and
    // the older one then drops its answer. On other pages the new request waits until the account
    // page opens.
    short_code_expiry = Timed::Time::NegativeInfinity;
    is_fetching = false;
    if (!CloudIdentity::Session())
        CloudIdentity::StartSession();
}

Task CloudModelDlg::DoFetchShortCode(Ref<CloudModelDlg> dialog, int request)
{
    constexpr double SHOWN_FOR = 300; // seconds
    dialog->ShowStatus("Fetching code...");
    HttpReply reply;
    const HttpRequest ask = AccountRequest("register");
    co_await Transfer(ask, reply, ANSWER_WITHIN);
    // A newer request now owns is_fetching and the code, so this one must change neither.
    if (dialog->last_request != request)
        co_return;
    dialog->is_fetching = false;
    // Set after a failure too, or OnFrame would repeat a failing request again and again. The next
    // try comes after 300 s or with RefreshClicked.
    dialog->short_code_expiry = Timed::time() + SHOWN_FOR;
    dialog->short_code = reply.error.empty() ? ShortIdIn(reply) : "";
    // The code is kept all the same, and ShowShortCode displays it when the person returns to the
    // page.
    if (dialog->current_page != Account) // the person reads about something else now
        co_return;
    // Draws the new code by way of ShowShortCode. It also resets the status, so the result is
    // written after it.
    dialog->RefreshDialog();
    dialog->ShowStatus(!reply.error.empty()         ? FailureOf(reply)
                       : dialog->short_code.empty() ? "Failed to get code"
                                                    : "");
}

void CloudModelDlg::ShowShortCode()
{
    shortCodeAdvice->object->SetActive(!short_code.empty());
    shortCodeText->text = short_code;
}

// ── The live link ──

void CloudModelDlg::SBtnClick()
{
    // No redraw here: starting and ending both raise SessionChanged, and the listener calls
    // RefreshSessionBtn.
    if (CloudIdentity::Session())
        CloudIdentity::EndSession();
    else
        CloudIdentity::StartSession();
}

void CloudModelDlg::RefreshSessionBtn()
{
    const auto session = CloudIdentity::Session();
    sessionBtnText->text = session ? "stop" : "connect";
    if (!session) {
        // Without a link the last known code still shows, but in a dull colour; dashes stand in if
        // there has been none.
        const std::string& known = CloudIdentity::Models().unique_short_id;
        sessionCodeText->text = known.empty() ? "------" : "<color=#605050>" + known + "</color>";
        sessionStateText->text = "stopped";
        return;
    }
    using State = CloudSession::SessionState;
    const State state = session->State();
    // A new link has no code until the relay has given it one.
    sessionCodeText->text = session->Code().empty() ? " ..." : session->Code();
    // The last text covers each state other than the first two, DirectCloud among them, so a state
    // added later would read as connected.
    sessionStateText->text = state == State::Connecting  ? "getting a code..."
                             : state == State::Connected ? "waiting for your desktop"
                                                         : "connected to your desktop";
}

// ── Name and hands ──

std::string CloudModelDlg::NameForOthers() // empty: none was chosen
{
    // A stored avatar counts as a choice too, even if no name was typed.
    const bool chosen =
        !CloudIdentity::UserName().empty() || AvatarPreference::TryLoadFromRegistry();
    return chosen ? MultiPlayer::MyUserName() : "";
}

void CloudModelDlg::UpdateCustomUserName()
{
    const std::string name = NameForOthers();
    customUserNameText->text = name.empty() ? "(unset, Quest ID shown)" : name;
}

void CloudModelDlg::SetNameClick()
{
    // The name is stored even if the dialog has closed while the keypad was open; just the redraw
    // needs it.
    auto set = [dialog = Ref(this)](const std::string& name) {
        CloudIdentity::SetUserName(name);
        if (dialog)
            dialog->UpdateCustomUserName();
    };
    StartTask(this, ShowTextKeypadCoroutine(PopupDialogCanvas::most_recent_ctrl(), "Set your name",
                                            NameForOthers(), set));
}

void CloudModelDlg::UpdateHandTrackingFeatures()
{
    handTrackingEnableText->text = HandFeatures::Summary();
}
void CloudModelDlg::HandTrackingBtnClick()
{
    StartTask(this, ShowMenuCoroutine(HandFeatures::MenuItems(), false));
}

// ── Help ──

void CloudModelDlg::ShowMoreInfo(const std::string& title, const std::string& text)
{
    MessageBoxDialog::Box box;
    box.title = title;
    box.text = "This is for communicating with SketchUp on a PC/Mac.";
    // The hint about the extension, with its address, appears if the settings name a page.
    if (const std::string page = Settings::Get("download_page"); !page.empty())
        box.text += "  Install the Quorvane extension:\n" + page;
    box.text += "\n\n" + text;
    box.in_front_of = InFrontOf()->object;
    MessageBoxDialog::OpenInToolbar(box);
}

void CloudModelDlg::ClickMoreInfo1()
{
    const std::string site = Settings::Get("cloud_site");
    // The sentence is put together around the site: without one it reads "you need an account and
    // then pick", with no gap left.
    ShowMoreInfo(
        "Browse models from your account",
        "This tab lets you view the models that you have uploaded from SketchUp to our "
        "servers. To do that, you need an account" +
            (site.empty() ? "" : " on " + site) +
            " and then pick 'Upload file to cloud' in SketchUp's 'Quorvane' menu.\n\nNote: "
            "no account is needed to connect 'live' from SketchUp (look for the 6-digits "
            "code at the top of the dialog box behind, and copy it in SketchUp 'Send to VR "
            "on Quest/Pico') nor for collaborative editing sessions (see the 'Collaborate' "
            "tab).");
}

void CloudModelDlg::ClickMoreInfo2()
{
    ShowMoreInfo("Collaborative editing",
                 "This tab is for collaborative editing sessions. Start them in SketchUp's "
                 "'Quorvane' menu, 'Collaborative editing'.\n\nCollaborative editing also works "
                 "with just one headset, but in that case you can also use the 'Send to VR on "
                 "Quest/Pico' command instead and copy the 6-digits code at the top of the dialog "
                 "box behind.");
}
