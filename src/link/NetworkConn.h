#pragma once
// The hub of the program: whatever shows a model, it comes through here. Once a fixed step it
// accepts a desktop that knocks and hands each record received to whoever owns its command. It says
// whether edits can be sent, and sends them. A newer connection always takes the place of an older
// one, with its first record. What is in a model is changed only by who has begun it.
//
// Main thread, unless it says otherwise.

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/frame/Event.h"
#include "engine/frame/Task.h"
#include "link/ActivityDetector.h"
#include "link/AfterUpdate.h"
#include "link/ICloudSide.h"
#include "link/IUserSide.h"
#include "link/InboundCommands.h"
#include "link/MessageBoxes.h"
#include "link/StatEvent.h"
#include "model/Model.h"
#include "wire/KBase.h"

class GeomBkgndThread;
class IBinaryConnection;
class IStandaloneHandler;
class LocalThreadConnection;
namespace engine {
class TcpListener;
}

struct KMyWindow : KBase { // the first record of the writer
    std::string cmd = "my_window";
    int64_t hwnd = 0;
    int quorvane_version = 0;
};
struct KRefreshCDef : KBase { // "send this definition again"
    std::string cmd = "refresh_cdef";
    int id = 0;
};

class NetworkConn : public engine::Component {
public:
    // ── Set in the template ──
    engine::Ref<engine::SceneObject> cloudNetworkingPrefab, multiPlayerPrefab, ghostHeadset,
        ghostController, o_geometry;

    // ── Where the model comes from ──
    bool IsStandaloneEditing() const { return standalone_handler != nullptr; }
    const std::shared_ptr<IStandaloneHandler>& StandaloneHandler() const // none: not editing here
    {
        return standalone_handler;
    }
    bool EditsAreDisabled() const;
    bool IsConnectedForEdits() const;
    bool IsConnectedRemotely() const;
    bool IsViewingCloudModel() const { return cloud_conn != nullptr; }
    std::shared_ptr<ISession> IsConnectedCollaboratively() const; // none: no session
    bool IsConnectedMultiplayer() const;                          // others can be seen
    int NativeGroupClientId() const;                              // mine in a session, else 0
    bool RealLocalConnection() const;
    bool HardwareTooOld() const { return false; }

    // ── What the desktop can do ──
    enum SupportFlags {
        ESF_OPEN_SKETCHUP_GROUP = 1,
        ESF_EDIT_NATIVE_GROUP = 2,
        ESF_SKETCHUP_ON_MACOSX = 4,
        ESF_NO_FIX_BBOX = 8,
        ESF_MATERIAL_EXTRA = 16,
        ESF_EDIT_PBR = 32,
    };
    int64_t sketchup_version = 0; // of the modeller
    int64_t ruby_version = 0;     // of its extension: 260001 for "26.0.1"
    int extra_support_flags = 0;
    bool CouldOpenSketchupGroups() const { return extra_support_flags & ESF_OPEN_SKETCHUP_GROUP; }
    bool CouldOpenGroupsNatively() const { return extra_support_flags & ESF_EDIT_NATIVE_GROUP; }
    bool DontFixBoundingBoxAfterLoad() const { return extra_support_flags & ESF_NO_FIX_BBOX; }
    bool CanEditMaterialPBR() const { return extra_support_flags & ESF_EDIT_PBR; }
    bool OpenGroupsNatively() const;
    // False when the extension is too old; then a box says so, unless `show_version` is empty.
    bool CheckRubyVersion(int64_t req_ruby_version, const std::string& show_version);

    // Whether whoever takes the edits can do this one: the headset's own engine can't do all. For
    // what people could press; it then says why it is grey.
    bool CanExecute(const KBase& operation) const;
    static constexpr const char* NOT_LOCALLY =
        "This is not implemented so far\nwhen editing locally";

    // ── Sending ──
    // False: nothing was sent. `report_errors`: the person reads why at the controller.
    bool ExecuteOperations(const RecordList& descriptions, bool report_errors);
    bool ExecuteDirectOperation(Record op); // never to the headset's own engine
    // Any thread may call it; bound to the connection of now. False: that one has gone, and nothing
    // was sent. Without a record it only tells that.
    std::function<bool(Record)> GetThreadedOperationExecuter() const;
    void CloudExecuteOperations(const RecordList& operations);
    void SendPositionUpdate();

    // The folders of materials on the desktop, each time that it names them.
    static engine::Event<const std::vector<std::string>&>& MaterialFolders();

    // ── Connections ──
    void AcceptedCloudConnection(std::shared_ptr<IBinaryConnection> local_binary_conn,
                                 std::shared_ptr<ICloudConnection> cloud_conn,
                                 bool early_message_mode);
    void ShutdownConn();
    bool ShutdownConnOver(const IBinaryConnection& carrier); // false: another one is up, or none
    void LoadRemoteModel(RemoteModel remote);
    std::string cloud_base_url;
    // Until the next model. None: the person has deleted the open file, and nothing may write it
    // again.
    void SetStandaloneHandler(std::shared_ptr<IStandaloneHandler> handler);

    // ── Records ──
    void ProcessIncomingLocalCommand(const std::shared_ptr<LocalThreadConnection>& local_conn,
                                     const QCommand& command, bool is_standalone);
    // One record of a local model file. BadRecord once another model has taken the file's place.
    void ProcessLoadingCommandFromStandalone(const QCommand& command);
    // The file can't be read on: what it has brought is shown, and nothing waits for the rest. Does
    // nothing once another model has taken its place.
    void EndBrokenLoad();

    // ── A model load, and what must wait for its end ──
    std::optional<bool> model_is_updating; // none: no model yet
    float model_load_time = 0;             // seconds
    enum DoneUpdating {
        DU_FEEDBACK = 0,
        DU_SELECTION,
        DU_REUPDATE,
        DU_CHANGELAYERS,
        DU_STARTPOINTCLOUD,
        DU_PLACE,
        _DU_TOTAL,
    };
    // At once, or when the model is whole again; then only the newest action of a slot runs. Each
    // end of an update clears the selection, so what selects runs again until the last one.
    void DoWhenNotUpdating(DoneUpdating index, std::function<void()> act);
    struct NewModel {
        std::vector<Vector3d> min_max; // lowest and highest corner, then maybe the first place
        float initial_scale = 0;
        int num_cdef_estimates = 0;
        bool tutorial = false;
        int64_t sketchup_version = 0, ruby_version = 0;
        int extra_support_flags = 0;
    };
    void CmdClearModel(const std::shared_ptr<LocalThreadConnection>& local_conn, NewModel begun,
                       bool is_standalone);
    void CmdCancelWait(int command_id); // an edit is done; 0: all are
    // The desktop has sent its selection, which takes the place of what is selected until then.
    bool SelectionIsToCome() const { return _latest_selection_command.has_value(); }
    // The headset's own engine has changed this model: whatever shows or searches it must follow.
    void LocalEditApplied(const std::shared_ptr<Geometry>& geometry);
    void HideRestOfModelSettingChanged();
    void ChangeVisibleLayers();

    // ── Messages, any thread ──
    static void ShowMessageBox(MessageBoxRequest box);
    static void SetErrorTextOnController(const std::string& text);
    static void ReportGenericNetworkError();

    // Queues a save of a local model; the callback runs in every case. False: nothing to save.
    bool IssueAutoSave(std::function<void()> callback = {});
    void IssueAutoSaveAndSync();          // and waits for it; what is posted goes on meanwhile
    static void RemoveInitialTouchHint(); // for good

    static void Log(const std::string& msg); // numbered

    NetworkConn();
    ~NetworkConn() override;
    void OnCreated() override;
    void OnStart() override;
    void OnFixedStep() override;
    void OnLateFrame() override;
    void OnDestroyed() override;

private:
    // What the callbacks of a geometry thread share with the hub.
    struct ModelSource;

    static void Fill(const char* cmd, void (*handle)(NetworkConn&, const Inbound&));
    void FillOwnSlots();
    void FillLoadingSlots();
    void AcceptNewConnection();
    void HearNewcomers();
    void TakeOver(std::shared_ptr<LocalThreadConnection> desktop);
    void CloseConnections();
    void CloseForGood(); // also those that have said nothing yet
    // The link has ended: what it began must keep nobody waiting. True: that was cut short.
    bool EndWhatItsLinkBegan();
    bool EndUnfinishedModel(); // false: it was whole
    void KeepLinkAlive();
    std::string NumberOfLastLine() const;

    // Also true before the first model.
    bool HasBegunTheModel(const std::shared_ptr<LocalThreadConnection>& from) const;
    void ClearModel(const Inbound& in);
    void StartUpdate(const QCommand& record);
    void TexturesComplete(const Inbound& in);
    void Selection(const QCommand& record);
    void PushUpdateLatestSelection();
    void Layers(const QCommand& record);
    void ModelFilenameSave(const QCommand& record);
    void SetConfig(const QCommand& record);
    void Flush(bool orient_anim_only);
    void UpdateEnded(std::shared_ptr<ModelSource> source, bool orient_anim_only);
    void ModelIsNowLoaded(bool orient_anim_only);
    bool AnEndIsToCome() const; // that clears the selection
    void FirstPlacement();
    GeomBkgndThread& Thread() const; // BadRecord without a model

    engine::Task StartLogicAndPossiblyInitialDialogBox();
    engine::Task AutoSaveHandler();
    void SaveBeforeRest();
    void AtQuit();

    engine::Ref<Model> model;
    std::unique_ptr<engine::TcpListener> listener;
    std::vector<std::shared_ptr<LocalThreadConnection>> newcomers; // have said nothing yet
    std::shared_ptr<LocalThreadConnection> local_conn;
    std::shared_ptr<ICloudConnection> cloud_conn;
    std::shared_ptr<IStandaloneHandler> standalone_handler;

    AfterUpdate<_DU_TOTAL> after_update;
    StatEvent initial_model_stat_event;
    std::optional<Timed::Time> model_load_start_time;
    std::string temporary_model_id;
    std::shared_ptr<ModelSource> model_source;
    std::weak_ptr<Geometry> standalone_geometry; // begun by the local file that is being read
    bool update_is_open = false;                 // no flush has been queued for it yet
    bool comes_anew = false;                     // a temporary model, until that flush
    std::optional<QCommand> _latest_selection_command;
    ActivityDetector activity_detector;
    MessageBoxes message_boxes;
    bool sends_positions_itself = false; // no tools drive it
    uint64_t on_pause = 0, on_focus = 0, on_quit = 0, on_hide_rest = 0;
};
BOOST_DESCRIBE_STRUCT(NetworkConn, (engine::Component),
                      (cloudNetworkingPrefab, multiPlayerPrefab, ghostHeadset, ghostController,
                       o_geometry))
BOOST_DESCRIBE_STRUCT(KMyWindow, (KBase), (cmd, hwnd, quorvane_version))
BOOST_DESCRIBE_STRUCT(KRefreshCDef, (KBase), (cmd, id))
