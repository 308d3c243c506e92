/*
 * Holds one record for the whole run: the model list as its JSON file stores it, the relay
 * session, the time of the last model choice, and the events that tell dialogs of changes.
 * Models() loads the file on demand; StartSession goes through it for the device key, so wherever
 * a session exists the list does too. A session reports back through StopSession and
 * UpdateModelList and hands itself over; a report from one that has been replaced is dropped. The
 * record changes first and the event comes after, so listeners read the new state.
 */
#include "cloud/CloudIdentity.h"

#include <filesystem>
#include <fstream>
#include <system_error>

#include <unistd.h>

#include "cloud/CloudNetworking.h"
#include "cloud/CloudSession.h"
#include "cloud/CollabSession.h"
#include "cloud/MultiPlayer.h"
#include "core/MessageBox.h"
#include "core/Published.h"
#include "core/SceneLoader.h"
#include "engine/platform/Preferences.h"
#include "link/NetworkConn.h"

using namespace engine;

namespace {

constexpr const char* USER_NAME = "unity_user_name";
constexpr float BETWEEN_RESTARTS = 2; // seconds, at least

struct Identity {
    std::optional<ModelList> model_list; // none: not loaded yet
    Published<std::string> short_id;     // the same as in the list, for other threads
    std::optional<std::string> user_name;
    std::shared_ptr<CloudSession> session;
    Timed::Time last_reconnect_attempt = Timed::Time::NegativeInfinity;
    std::optional<Timed::Time> model_chosen; // until its loading fails
    Event<> session_changed, models_changed, connection_error;
    Event<const std::string&> cloud_model_ended;
};
RunState<Identity> identity;

// Nobody can guess it: each letter is a byte of the system's secure source.
std::string NewDeviceKey()
{
    constexpr size_t LENGTH = 32;
    // 256 / 26 * 26 is 234, so bytes 0 to 233 give each letter nine times. The 22 bytes from 234
    // on would give A to V a tenth time; they are dropped and another byte is drawn.
    constexpr int LETTERS = 26, FAIR = 256 / LETTERS * LETTERS; // from there on "A" would come more
    std::string key;
    while (key.size() < LENGTH) {
        uint8_t byte = 0;
        if (getentropy(&byte, 1) != 0)
            throw std::system_error(errno, std::system_category(), "no secure random numbers");
        if (byte < FAIR)
            key += char('A' + byte % LETTERS);
    }
    return key;
}

// Whoever has the key has the account: nobody else on this machine may read it.
void SaveModelList()
{
    namespace fs = std::filesystem;
    const Path file = CloudIdentity::ModelListFilename(), fresh = file.string() + ".new";
    const std::string text = ToJson(*identity->model_list);
    Guarded([&] {
        // A file left by a broken-off run would keep its own access rights, so the stream below
        // makes a new one.
        fs::remove(fresh);
        std::ofstream out(fresh, std::ios::binary);
        fs::permissions(fresh, fs::perms::owner_read | fs::perms::owner_write);
        out << text;
        out.close();
        // close() has flushed, so a full disk shows here at the latest. The throw skips
        // ReplaceFile, and the old list stays.
        if (!out)
            throw fs::filesystem_error("can't save the cloud's models", fresh,
                                       std::make_error_code(std::errc::io_error));
        ReplaceFile(fresh, file);
    });
}

void SetShortId(const std::string& id)
{
    identity->model_list->unique_short_id = id;
    identity->short_id.Set(std::string(id));
}

// Leaves the device key and the short code alone, so a list from the relay can't replace them. An
// empty account name becomes none, so readers need to test the optional alone.
void CopyModelList(const ModelList& from)
{
    ModelList& list = *identity->model_list;
    list.demo_models = from.demo_models;
    list.account_models = from.account_models;
    list.account_name = from.account_name;
    if (list.account_name && list.account_name->empty())
        list.account_name.reset();
}

} // namespace

// ── The identity ──

void CloudIdentity::Load()
{
    if (IsLoaded())
        return;
    ModelList stored;
    try {
        const auto bytes = ReadFile(ModelListFilename());
        FromJson({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, stored);
    } catch (const std::exception&) {
        // Parsing may have filled some fields before it threw. With the key empty again, a new one
        // is made below.
        stored = {}; // the first start, or a damaged file
    }
    // Must exist before the calls below, which write through it.
    identity->model_list.emplace();
    CopyModelList(stored);
    identity->model_list->device_key = stored.device_key;
    SetShortId(stored.unique_short_id);
    if (stored.device_key.empty()) {
        identity->model_list->device_key = NewDeviceKey();
        SaveModelList();
    }
}

bool CloudIdentity::IsLoaded()
{
    return identity->model_list.has_value();
}
const ModelList& CloudIdentity::Models()
{
    Load();
    return *identity->model_list;
}
Path CloudIdentity::ModelListFilename()
{
    return DataFolder() / "cloudmodels.json";
}
std::string CloudIdentity::ShortId()
{
    const auto id = identity->short_id.Get();
    return id ? *id : "";
}

void CloudIdentity::InitializeUniqueShortId(const std::string& unique_short_id)
{
    if (Models().unique_short_id == unique_short_id)
        return;
    SetShortId(unique_short_id);
    SaveModelList();
}

// The device key stays, since the request that unlinks the account is still made with it.
void CloudIdentity::ForgetAccount()
{
    ModelList demos;
    demos.demo_models = Models().demo_models;
    CopyModelList(demos);
    SetShortId("");
    ModelsChanged()();
}

// ── The name ──

std::string CloudIdentity::UserName()
{
    if (!identity->user_name)
        identity->user_name = MessageBox::ReadRegistry(USER_NAME, "");
    return *identity->user_name;
}

void CloudIdentity::SetUserName(const std::string& name)
{
    identity->user_name = name;
    MessageBox::WriteRegistry(USER_NAME, name);
    MultiPlayer::TakeNewUserName();
}

// ── The relay link ──

std::shared_ptr<CloudSession> CloudIdentity::Session()
{
    return identity->session;
}

void CloudIdentity::StartSession()
{
    EndSession();
    identity->session = CloudSession::Create(Models().device_key);
    SessionChanged()();
}

void CloudIdentity::EndSession()
{
    // Taken out before Shutdown: should the old link call StopSession from there, it is no longer
    // the current one and starts no successor.
    if (auto old = std::exchange(identity->session, nullptr)) {
        old->Shutdown();
        SessionChanged()();
    }
}

void CloudIdentity::StopSession(const CloudSession& ended, bool try_to_reconnect)
{
    if (identity->session.get() != &ended)
        return;
    // This may drop the last owner, so `ended` isn't used from here on.
    identity->session = nullptr;
    SessionChanged()();
    if (!try_to_reconnect)
        return;
    // The lambda must capture nothing: it is gone at the end of this statement, while its
    // coroutine goes on.
    SceneLoader::StartCustomCoroutine([]() -> Task {
        constexpr double PAUSE = 0.1;
        co_await Seconds(PAUSE);
        // If the last attempt began 0.5 s ago, 1.5 s more are waited. Before the first attempt the
        // difference is endless, and nothing is added.
        const float since = Timed::time() - identity->last_reconnect_attempt;
        if (since < BETWEEN_RESTARTS)
            co_await Seconds(BETWEEN_RESTARTS - since);
        // Somebody may have started a link during the waits.
        if (identity->session)
            co_return;
        identity->last_reconnect_attempt = Timed::time();
        StartSession();
    }());
}

void CloudIdentity::UpdateModelList(const CloudSession& from, const ModelList& new_model_list)
{
    if (identity->session.get() != &from)
        return;
    CopyModelList(new_model_list);
    SaveModelList();
    ModelsChanged()();
}

// ── Cloud models ──

namespace {
// Some clouds greet and then say nothing. Whoever has waited long enough chooses anew.
Task GiveUpSilentModel(Timed::Time chosen)
{
    constexpr double PATIENCE = 30; // seconds
    co_await Seconds(PATIENCE);
    // The time of the choice serves as a token: after a newer choice it differs, and after
    // EndCloudModel there is none, so a stale wait ends nothing.
    if (identity->model_chosen == chosen && !SceneLoader::Get<Model>()->geometry)
        CloudIdentity::EndCloudModel("Connection error");
}
} // namespace

void CloudIdentity::OpenCloudModel(const ModelDesc& model)
{
    const std::string base = Settings::Get("cloud_base_url"); // a desktop may have named another
    const std::string url = base + "/m/" + model.hash;
    Log::Info("ClickOpenCloudModel: " + url);
    // Runs later, when `model` may be gone, so the strings are copied.
    SceneLoader::OneShotEvent([url, base, name = model.name] {
        if (CloudNetworking::IsValidRemoteModel(base, url)) {
            CollabSession::Stop(); // or one that hasn't begun yet would replace the model
            SceneLoader::Get<NetworkConn>()->LoadRemoteModel({url, base, name});
        } else {
            EndCloudModel(RecordChannel::NO_SERVER);
        }
    });
    identity->model_chosen = Timed::time();
    SceneLoader::StartCustomCoroutine(GiveUpSilentModel(*identity->model_chosen));
}

bool CloudIdentity::LoadingModelStarted()
{
    return identity->model_chosen.has_value();
}

void CloudIdentity::EndCloudModel(const std::string& why)
{
    // Reset before the event: a listener that opens another model at once sets a new time, which a
    // later reset would wipe out.
    identity->model_chosen.reset();
    identity->cloud_model_ended(why);
}

// ── News ──

Event<>& CloudIdentity::SessionChanged()
{
    return identity->session_changed;
}
Event<>& CloudIdentity::ModelsChanged()
{
    return identity->models_changed;
}
Event<>& CloudIdentity::ConnectionError()
{
    return identity->connection_error;
}
Event<const std::string&>& CloudIdentity::CloudModelEnded()
{
    return identity->cloud_model_ended;
}
