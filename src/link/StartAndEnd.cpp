// The life of the hub around a model: its start, message boxes one at a time, and the saves that
// must not be lost when the program pauses or ends.

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "core/SentrySdk.h"
#include "engine/frame/Frame.h"
#include "engine/platform/Net.h"
#include "engine/platform/Numbers.h"
#include "engine/platform/Preferences.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "link/ExtraUnityAndroid.h"
#include "link/IStandaloneHandler.h"
#include "link/IToolSide.h"
#include "link/LocalThreadConnection.h"
#include "link/NetworkConn.h"
#include "model/DisplayOptions.h"
#include "render/CustomWarehouse.h"
#include "render/SkyboxPicker.h"
#include "render/TableauChanger.h"
#include "render/VideoMaterials.h"

using namespace engine;

namespace {

// The multicast port is found by adding to the port in use: 17352 gives 17354, and a setting of
// 18000 gives 18002.
constexpr int DEFAULT_PORT = 17352, MULTICAST_PORT_BEHIND = 2;

// Moves only forward. Removed can also follow NeverShown directly, and then the hint does not
// appear at all.
enum class TouchHint { NeverShown, Shown, Removed };
struct FirstScreen {
    TouchHint touch_dialog_hint = TouchHint::NeverShown;
};
RunState<FirstScreen> first_screen;

constexpr const char* MEMORY_ERROR =
    "Quorvane was closed because of an \"out of memory\" situation.  The model you sent was likely "
    "too large for the hardware to handle.  If it contained many large textures, try to remove "
    "them "
    "from the Sketchup model first.  If its geometry is too complex, then even if it would load it "
    "would likely be too slow to render. Try to simplify the model by removing parts like highly "
    "detailed components.";

} // namespace

void NetworkConn::OnCreated()
{
    cloud_base_url = Settings::Get("cloud_base_url");
}

// Fills the command slots before the listener is queued, so that no desktop can be accepted while
// a command still lacks its handler. The callbacks hold a Ref and test it, because they can run
// after the hub has gone.
void NetworkConn::OnStart()
{
    model = SceneLoader::Get<Model>();
    FillOwnSlots();
    FillLoadingSlots();
    SceneLoader::OneShotEvent([hub = Ref<NetworkConn>(this)] {
        if (!hub)
            return;
        // A setting that is missing or is no number falls back to the default port.
        const int port = ParseInt(Settings::Get("port")).value_or(DEFAULT_PORT);
        try {
            hub->listener = ExtraUnityAndroid::StartListeningOnPort(
                static_cast<uint16_t>(port), static_cast<uint16_t>(port + MULTICAST_PORT_BEHIND));
        } catch (const std::system_error& failure) {
            // A port that can't be opened is not fatal: the hub goes on without a listener, and
            // models from other sources can still be shown.
            engine::Log::Warning("No desktop can connect: port " + std::to_string(port) + ": " +
                                 failure.code().message());
        }
    });
    SceneLoader::OneShotEvent([] { // once the person stands in the room
        SkyboxPicker::LoadFromRegistry();
        if (SkyboxPicker::AlwaysHideWarehouse())
            TableauChanger::UpdateTableau(TableauChanger::Outside);
        CustomWarehouse::LoadFromRegistry(false);
    });
    auto tools = Offered<IToolSide>();
    sends_positions_itself = !tools;
    if (tools)
        tools->SetSerializeHandler([hub = Ref<NetworkConn>(this)] {
            // model_is_updating has three states. Comparing with false also rules out the empty
            // one, so no position is sent before the first model or in the middle of an update; a
            // plain negation would let the empty state through.
            if (hub && hub->model_is_updating == false)
                hub->SendPositionUpdate();
        });
    StartTask(Ref<Component>(this), StartLogicAndPossiblyInitialDialogBox());

    auto save = [hub = Ref<NetworkConn>(this)] {
        if (hub)
            hub->SaveBeforeRest();
    };
    // The ids are kept because OnDestroyed needs them to unsubscribe; a handler added here needs
    // its removal there.
    on_pause = Frame::on_pause.Add([save](bool paused) {
        if (paused)
            save();
    });
    on_focus = Frame::on_focus.Add([save](bool focused) {
        if (!focused)
            save();
    });
    on_hide_rest = DisplayOptions::HideRestChanged().Add([hub = Ref<NetworkConn>(this)] {
        if (hub)
            hub->HideRestOfModelSettingChanged();
    });
    on_quit = Frame::on_quit.Add([hub = Ref<NetworkConn>(this)] {
        if (hub)
            hub->AtQuit();
    });
}

void NetworkConn::OnDestroyed()
{
    Frame::on_pause.Remove(on_pause);
    Frame::on_focus.Remove(on_focus);
    Frame::on_quit.Remove(on_quit);
    DisplayOptions::HideRestChanged().Remove(on_hide_rest);
    CloseForGood(); // or its threads would never end
}

// The order matters: the save comes first, while the connections and the model are still up. The
// listener goes before the connections are closed, so that no new desktop can get in behind them.
void NetworkConn::AtQuit()
{
    SaveBeforeRest();
    if (model)
        model->SavePositionInExistingModel();
    listener.reset();
    CloseForGood();
    CustomWarehouse::RemoveOldFile();
    SceneLoader::Get<VideoMaterials>()->RemoveTempFiles();
}

// ── Starting ──

Task NetworkConn::StartLogicAndPossiblyInitialDialogBox()
{
    co_await NextFrame();
    co_await NextFrame();
    // After a memory error, the autosave, the touch hint and the cloud model all wait until the
    // person has closed this box, and a quarter of a second more.
    if (SentrySdk::CheckLastTimeWasMemoryError()) {
        MessageBoxes::Open({.title = "Memory Error", .is_red = true, .text = MEMORY_ERROR});
        co_await NextFrame();
        std::function<bool()> closed = [] { return !MessageBoxes::OneIsOpen(); };
        co_await Until(closed);
        co_await Seconds(0.25);
    }
    // Runs as a task of its own, since saving must go on after the loop below has ended with the
    // first model.
    StartTask(Ref<Component>(this), AutoSaveHandler());
    // Looks again every half second until there is a geometry. The user side is fetched anew in
    // each round because it may be offered later than this task starts; the hint is shown in one
    // round only, the cloud model is asked for in each.
    while (!model->geometry) {
        auto user = Offered<IUserSide>();
        if (user && first_screen->touch_dialog_hint == TouchHint::NeverShown) {
            first_screen->touch_dialog_hint = TouchHint::Shown;
            user->ShowTouchDialogHint(true);
        }
        if (user)
            user->AutoShowCloudModel();
        co_await Seconds(0.5);
    }
}

void NetworkConn::RemoveInitialTouchHint()
{
    auto user = Offered<IUserSide>();
    if (user && first_screen->touch_dialog_hint == TouchHint::Shown)
        user->ShowTouchDialogHint(false);
    // Set even if the hint was not on view, or the loop in the starting task could still bring it
    // up later.
    first_screen->touch_dialog_hint = TouchHint::Removed;
}

// ── Saving ──

bool NetworkConn::IssueAutoSave(std::function<void()> callback)
{
    const bool queued = standalone_handler && standalone_handler->IssueAutoSave();
    if (callback)
        GeomBkgndThread::RDoLaterInMainThread(
            model->geometry ? model->geometry->bkgnd_thread : nullptr, std::move(callback));
    return queued;
}

Task NetworkConn::AutoSaveHandler()
{
    for (;;) {
        // The minute counts from the end of the last save, not its start: one that takes 20
        // seconds puts the next at 80. Each round has its own flag, so a late callback from a
        // round that queued nothing can't end the wait of another.
        co_await Seconds(60);
        auto saved = std::make_shared<bool>(false);
        std::function<void()> callback = [saved] { *saved = true; };
        const bool queued = IssueAutoSave(callback);
        if (!queued)
            continue;
        std::function<bool()> done = [saved] { return *saved; };
        co_await Until(done);
    }
}

// The program may be ended right after this returns. A long save is no fault, so there is no time
// limit; a dead geometry thread is one, and ends the wait.
void NetworkConn::IssueAutoSaveAndSync()
{
    constexpr double LOOK_AGAIN = 0.25; // seconds of real time
    if (!model)
        return;
    auto saved = std::make_shared<bool>(false);
    // Held here because the events run below may put another model in its place, and the wait
    // concerns the thread of this one.
    const auto geometry = model->geometry;
    IssueAutoSave([saved] { *saved = true; });
    while (!*saved) {
        // The callback arrives as an event on this same thread, so a plain wait would block it for
        // ever. The thread is checked only after a quarter of a second without events, which lets
        // a callback that is already queued still run.
        const bool any = SceneLoader::WaitForAndRunOneShotEvents(LOOK_AGAIN);
        if (!any && geometry && geometry->bkgnd_thread->IsShutdown() && !*saved) {
            engine::Log::Error("The model may not be saved: its thread has ended");
            return;
        }
    }
}

// A desktop keeps its model itself. While a large one streams in, the wait would take many seconds.
void NetworkConn::SaveBeforeRest()
{
    if (IsStandaloneEditing())
        IssueAutoSaveAndSync();
}

// ── Messages ──

void NetworkConn::SetErrorTextOnController(const std::string& text)
{
    constexpr float SECONDS = 5;
    SceneLoader::OneShotEvent([text] {
        if (auto tools = Offered<IToolSide>())
            tools->SetTextOnController(text, SECONDS);
        else
            engine::Log::Warning("No controller can show \"" + text + "\"");
    });
}

void NetworkConn::ReportGenericNetworkError()
{
    SetErrorTextOnController("Network\nError");
}

void NetworkConn::ShowMessageBox(MessageBoxRequest box)
{
    SceneLoader::OneShotEvent([box = std::move(box)] {
        // The hub is looked up when the event runs, not on the thread of the caller. Its queue
        // then decides when the box appears.
        auto hub = SceneLoader::Get<NetworkConn>();
        hub->message_boxes.Add(hub, box);
    });
}
