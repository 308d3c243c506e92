#pragma once
// Who this headset is towards the cloud: its device key, its short code, the account it is linked
// to with its models, and the name that other people read. It lives as long as the program, and so
// does the relay link by which a desktop far away finds the headset. Dialogs show it and listen to
// its events.
//
// Main thread, except ShortId.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/Timed.h"
#include "engine/frame/Event.h"
#include "engine/platform/Files.h"
#include "engine/platform/Json.h"

class CloudSession;

struct ModelDesc { // a model in the cloud
    std::string name;
    std::string hash; // its token: the end of its address
};
struct ModelList { // the file "cloudmodels.json"
    std::vector<ModelDesc> demo_models;
    std::vector<ModelDesc> account_models;
    std::optional<std::string> account_name; // none: linked to no account
    std::string device_key;                  // a secret: never logged or shown
    std::string unique_short_id;             // empty: none yet
};
BOOST_DESCRIBE_STRUCT(ModelDesc, (), (name, hash))
BOOST_DESCRIBE_STRUCT(ModelList, (),
                      (demo_models, account_models, account_name, device_key, unique_short_id))

struct CloudIdentity {
    // ── The identity ──
    // Reads the file, or makes a new identity. Once a run; harmless later.
    static void Load();
    static bool IsLoaded();
    static const ModelList& Models();
    static engine::Path ModelListFilename();
    static std::string ShortId(); // any thread; empty: none, or not loaded yet
    static void InitializeUniqueShortId(const std::string& unique_short_id); // the relay gave it
    // Keeps the demo models alone, and forgets the short code. Unlinking is the caller's request.
    static void ForgetAccount();

    // ── The name; one's figure may have got another since (ConfigAvatar.h) ──
    static std::string UserName(); // empty: none was chosen
    static void SetUserName(const std::string& name);

    // ── The relay link ──
    static std::shared_ptr<CloudSession> Session(); // none: stopped
    static void StartSession();                     // anew, if there is one
    static void EndSession();                       // and no attempt to begin again
    // By a link that ends. With `try_to_reconnect` another one begins soon.
    static void StopSession(const CloudSession& ended, bool try_to_reconnect);
    static void UpdateModelList(const CloudSession& from, const ModelList& new_model_list);

    // ── Cloud models ──
    static void OpenCloudModel(const ModelDesc& model); // soon
    static bool LoadingModelStarted();                  // it may still come
    // By its channel, which has ended, or knows no such model. `why`: empty if the person knows.
    static void EndCloudModel(const std::string& why);

    // ── News for dialogs ──
    static engine::Event<>& SessionChanged();  // the relay link: begun, connected or ended
    static engine::Event<>& ModelsChanged();   // the lists, or the account
    static engine::Event<>& ConnectionError(); // of the relay link
    static engine::Event<const std::string&>& CloudModelEnded(); // why; a model that is there stays
};
