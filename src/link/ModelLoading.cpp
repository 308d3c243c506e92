// The road of a model: from "clearmodel" to the moment when it stands in the picture, and the work
// that must wait while the geometry thread rebuilds it.

#include "core/CheckFinite.h"
#include "core/Offered.h"
#include "core/Options.h"
#include "core/SceneLoader.h"
#include "engine/platform/Numbers.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/Geometry.h"
#include "link/CreateBase.h"
#include "link/ExecuteOp.h"
#include "link/ICloudSide.h"
#include "link/ISelectionSide.h"
#include "link/IStandaloneHandler.h"
#include "link/IToolSide.h"
#include "link/ModelSource.h"
#include "link/NetworkConn.h"
#include "link/SplashScreen.h"
#include "link/WaitAnimation.h"
#include "model/DisplayOptions.h"
#include "model/INavigationSide.h"
#include "model/SceneNames.h"
#include "render/CustomSceneData.h"
#include "render/Materials.h"
#include "render/VSM_Quorvane.h"
#include "render/VideoMaterials.h"
#include "render/ZozeRevezu.h"

using namespace engine;

namespace {

double Value(const QCommand& record, size_t index) // 0 when it isn't there
{
    return index < record.v.size() ? record.v[index] : 0;
}

int64_t VersionNumber(double value)
{
    return CheckFinite::IsFinite(value) && std::abs(value) < 9e15 ? static_cast<int64_t>(value) : 0;
}

// Whoever had to allow it has gone, and without the toolbox people can open nothing else.
void AllowMovingAndTheToolbox(Model& model)
{
    std::vector<double> allowed(model.allowed_actions.begin(), model.allowed_actions.end());
    for (int action : {Model::AA_TELEPORTING, Model::AA_MOVE_ROTATE, Model::AA_EDITING})
        allowed.at(size_t(action)) = 1;
    model.SetConfig("allowed_actions", allowed, {}, false);
}

void PostRefreshOfSettings(void (IUserSide::*refresh)())
{
    SceneLoader::OneShotEvent([refresh] {
        if (auto user = Offered<IUserSide>())
            ((*user).*refresh)();
    });
}

} // namespace

GeomBkgndThread& NetworkConn::Thread() const
{
    if (!model->geometry)
        throw BadRecord("a change of a model, but there is none");
    return *model->geometry->bkgnd_thread;
}

void NetworkConn::FillLoadingSlots()
{
    Fill("clearmodel", [](NetworkConn& hub, const Inbound& in) {
        hub.ClearModel(in);
        if (in.local_conn && hub.HasBegunTheModel(in.local_conn))
            for (const QCommand& option : in.local_conn->TakeOptions())
                Guarded([&] { hub.SetConfig(option); });
    });
    Fill("materials", [](NetworkConn& hub, const Inbound& in) {
        const Matrix4x4d edit_transform = QCommand::Matrix(in.record.transform);
        hub.model->SetEditTransform(edit_transform);
        hub.model->materials->SetNames(in.record.names);
    });
    Fill("material", [](NetworkConn& hub, const Inbound& in) {
        hub.model->materials->ImportMaterial(in.record);
        if (hub.model->geometry && hub.model->geometry->cgeometry)
            hub.model->geometry->cgeometry->MaterialLoaded(in.record);
    });
    Fill("texture", [](NetworkConn& hub, const Inbound& in) {
        hub.model->materials->ImportTexture(in.record);
        if (hub.model->geometry && hub.model->geometry->cgeometry)
            hub.model->geometry->cgeometry->TextureLoaded(in.record);
        SceneLoader::Get<SplashScreen>()->ProgressReceiveTexture();
    });
    Fill("pbrmat", [](NetworkConn& hub, const Inbound& in) {
        hub.model->materials->ImportPBRMaterial(in.record);
    });
    Fill("material_video", [](NetworkConn&, const Inbound& in) {
        SceneLoader::Get<VideoMaterials>()->ImportMaterialVideo(in.record);
    });
    Fill("custom_scene_data", [](NetworkConn&, const Inbound& in) {
        SceneLoader::Get<CustomSceneData>()->SetCustomSceneData(in.record.name, in.record.rawdata);
    });
    Fill("select_mat", [](NetworkConn& hub, const Inbound& in) {
        hub.model->materials->TryReplaceMaterialByName(in.record.name);
    });
    Fill("start_update", [](NetworkConn& hub, const Inbound& in) { hub.StartUpdate(in.record); });
    Fill("setentities", [](NetworkConn& hub, const Inbound& in) {
        const QCommand& record = in.record;
        hub.Thread().RSetEntities(record.id, record.rawdata, QCommand::Vec3dList(record.transform),
                                  CheckedInt(Value(record, 0)), record.name, record.dyncomp);
        SceneLoader::Get<SplashScreen>()->ProgressReceiveCDef();
    });
    Fill("addentities", [](NetworkConn& hub, const Inbound& in) {
        const QCommand& record = in.record;
        hub.Thread().RAddEntities(record.id, record.rawdata, QCommand::Vec3dList(record.transform),
                                  record.name, record.dyncomp);
    });
    Fill("remove_cdefs",
         [](NetworkConn& hub, const Inbound& in) { hub.Thread().RRemoveCDefs(in.record.id_list); });
    Fill("modelcomplete", [](NetworkConn& hub, const Inbound& in) {
        const int num_textures = CheckedInt(Value(in.record, 0));
        hub.Flush(false);
        SceneLoader::Get<SplashScreen>()->CompleteReceivedAllCDefs(num_textures);
    });
    Fill("updatecomplete", [](NetworkConn& hub, const Inbound&) { hub.Flush(false); });
    Fill("auto_transform_cdefs_done", [](NetworkConn& hub, const Inbound& in) {
        hub.Thread().RStartUpdate(std::vector<int>{}, in.record.v);
        hub.Flush(false);
    });
    Fill("texturescomplete", [](NetworkConn& hub, const Inbound& in) { hub.TexturesComplete(in); });
    Fill("cancelwait",
         [](NetworkConn& hub, const Inbound& in) { hub.CmdCancelWait(in.record.id); });
    Fill("selection", [](NetworkConn& hub, const Inbound& in) {
        if (!hub.OpenGroupsNatively())
            hub.Selection(in.record);
    });
    Fill("selection_client", [](NetworkConn& hub, const Inbound& in) {
        if (hub.OpenGroupsNatively() && in.record.undone_ops == hub.NativeGroupClientId())
            hub.Selection(in.record);
    });
}

// ── A new model ──

void NetworkConn::ClearModel(const Inbound& in)
{
    const QCommand& record = in.record;
    const std::string id = record.history.empty() ? "" : record.history[0];
    if (!id.empty() && id == temporary_model_id) {
        // The desktop sends the temporary model again that is already shown.
        Thread().RClearGeometry();
        comes_anew = true;
        model->geometry->broken_off = false;
        model_source->conn.Set(in.local_conn);
        return;
    }
    NewModel begun;
    begun.min_max = QCommand::Vec3dList(record.transform);
    for (const Vector3d& point : begun.min_max)
        if (!CheckFinite::IsFinite(point))
            begun.min_max.clear();
    if (begun.min_max.size() < 2 || !CheckFinite::IsFinite(std::span<const double>(record.v))) {
        engine::Log::Warning("A model without bounds was refused");
        return;
    }
    begun.num_cdef_estimates = ToInt(Value(record, 0));
    begun.tutorial = Value(record, 1) != 0;
    begun.sketchup_version = VersionNumber(Value(record, 2));
    begun.initial_scale = static_cast<float>(Value(record, 3));
    begun.extra_support_flags = ToInt(Value(record, 4));
    begun.ruby_version = record.id;
    CmdClearModel(in.local_conn, std::move(begun), in.is_standalone);
    temporary_model_id = id;
    initial_model_stat_event.Rearm();
}

void NetworkConn::CmdClearModel(const std::shared_ptr<LocalThreadConnection>& from, NewModel begun,
                                bool is_standalone)
{
    temporary_model_id.clear();
    // Since it connected, its edits have waited; they were made in the model that ends here.
    if (from)
        from->ForgetWaitingEdits();
    // What was deferred for the old model's sake; edits and options still count.
    _latest_selection_command.reset();
    after_update.Forget(DU_SELECTION);
    after_update.Forget(DU_STARTPOINTCLOUD);
    after_update.Forget(DU_PLACE);
    RemoveInitialTouchHint();
    if (auto cloud = Offered<ICloudSide>(); cloud && !cloud_conn)
        cloud->RemoveCloudNetworking();
    if (auto navigation = Offered<INavigationSide>())
        navigation->ClearAllTeleports();
    model->SavePositionInExistingModel();
    if (standalone_handler)
        standalone_handler->IssueAutoSave(); // runs before the old geometry's thread ends
    standalone_handler = nullptr;
    sketchup_version = begun.sketchup_version;
    ruby_version = begun.ruby_version;
    extra_support_flags = begun.extra_support_flags;
    constexpr int GROUP_FLAGS = ESF_OPEN_SKETCHUP_GROUP | ESF_EDIT_NATIVE_GROUP;
    if (cloud_conn)
        extra_support_flags = (extra_support_flags & ~GROUP_FLAGS) | ESF_EDIT_NATIVE_GROUP;
    if (!(extra_support_flags & GROUP_FLAGS))
        extra_support_flags |= ESF_OPEN_SKETCHUP_GROUP;
    const auto filename = cloud_conn ? cloud_conn->TryGetRemoteFilename() : std::nullopt;

    model_is_updating = update_is_open = true;
    comes_anew = false;
    KeepLinkAlive();
    // First, since ends of updates of the old model may still come while it is shut down.
    model_source = std::make_shared<ModelSource>();
    model_source->conn.Set(from);
    model->SetupEmptyModel(std::move(begun.min_max), begun.initial_scale, begun.tutorial,
                           is_standalone, filename.value_or(""));
    if (auto tools = Offered<IToolSide>())
        tools->StartCustomizing();
    SceneLoader::Get<SplashScreen>()->ShowSplashScreen(begun.num_cdef_estimates,
                                                       from ? from->mp_session().get() : nullptr);
    SceneLoader::Get<CustomSceneData>()->ClearCustomSceneData();
    DisplayOptions::AdjustDisplayQuality();

    auto& thread = *model->geometry->bkgnd_thread;
    thread.progress = [hub = Ref<NetworkConn>(this), source = model_source](const std::string&,
                                                                            bool orient_anim_only) {
        SceneLoader::OneShotEvent([=] {
            if (hub)
                hub->UpdateEnded(source, orient_anim_only);
        });
    };
    thread.refresh_cdef = [source =
                               model_source](const std::shared_ptr<ComponentDefinition>& cdef) {
        auto conn = *source->conn.Get();
        if (!cdef->cdef_id || !conn)
            return;
        auto refresh = NewRecord<KRefreshCDef>();
        refresh->id = *cdef->cdef_id;
        conn->SendObj(refresh);
    };
    if (is_standalone)
        standalone_geometry = model->geometry;
    ExecuteOp::RemoveBlinkingGameObjects(0);
    model_load_time = 0;
    model_load_start_time = Timed::time();
}

void NetworkConn::ProcessLoadingCommandFromStandalone(const QCommand& command)
{
    if (command.cmd != "clearmodel" &&
        (!model->geometry || standalone_geometry.lock() != model->geometry))
        throw BadRecord("another model was opened while this file was being read");
    ProcessIncomingLocalCommand(nullptr, command, true);
}

// ── Its content ──

bool NetworkConn::HasBegunTheModel(const std::shared_ptr<LocalThreadConnection>& from) const
{
    return !model_source || *model_source->conn.Get() == from;
}

void NetworkConn::StartUpdate(const QCommand& record)
{
    const Matrix4x4d axes = QCommand::Matrix(record.transform);
    Thread();
    model->SetAxesTransform(axes);
    model->SetUndoHistory(record.history, record.undone_ops);
    model->StartUpdate(record.id_list, record.v, model->materials->GetAllModelMaterials());
    model_is_updating = update_is_open = true;
    KeepLinkAlive();
}

void NetworkConn::Flush(bool orient_anim_only)
{
    Thread().RFlush(orient_anim_only);
    update_is_open = comes_anew = false;
}

void NetworkConn::TexturesComplete(const Inbound& in)
{
    // First of all: without it nothing is ever sent to the desktop, model or not.
    if (in.local_conn)
        in.local_conn->StopEarlyMessageMode();
    KeepLinkAlive();
    if (!HasBegunTheModel(in.local_conn))
        return;
    if (!model->geometry)
        throw BadRecord("textures of a model, but there is none");
    model->geometry->textures_complete = true;
    SceneLoader::Get<SplashScreen>()->CompleteReceivedAllTextures();
    MaterialFolders()(in.record.names);
}

Event<const std::vector<std::string>&>& NetworkConn::MaterialFolders()
{
    static RunState<Event<const std::vector<std::string>&>> named;
    return *named;
}

// ── The end of an update ──

void NetworkConn::UpdateEnded(std::shared_ptr<ModelSource> source, bool orient_anim_only)
{
    if (source != model_source)
        return; // another model has begun meanwhile
    if (model->huge_sketch->WaitingToFlush()) {
        SceneLoader::OneShotEvent([hub = Ref<NetworkConn>(this), source, orient_anim_only] {
            if (hub)
                hub->UpdateEnded(source, orient_anim_only);
        });
        return;
    }
    model->geometry->bkgnd_thread->ends_to_come -= !orient_anim_only;
    if (*source->conn.Get() == local_conn || !*source->conn.Get())
        ModelIsNowLoaded(orient_anim_only);
}

void NetworkConn::LocalEditApplied(const std::shared_ptr<Geometry>& geometry)
{
    if (!geometry || model->geometry != geometry || geometry->bkgnd_thread->IsShutdown())
        return; // another model has begun meanwhile
    model_is_updating = true;
    ++geometry->bkgnd_thread->ends_to_come;
    UpdateEnded(model_source, false);
}

void NetworkConn::ModelIsNowLoaded(bool orient_anim_only)
{
    model_is_updating = false;
    KeepLinkAlive();
    if (SceneLoader::Get<CreateBase>()->IsLoadingModel()) {
        SceneLoader::Get<WaitAnimation>()->HideWaitAnimation();
        SceneLoader::Get<CreateBase>()->DoneLoadingModel();
        if (auto tools = Offered<IToolSide>())
            tools->StartupActivate();
        SceneLoader::Get<SplashScreen>()->CompleteLoadingModel();
        model->frameAroundGroups = GetOptionGroupsFrame();
        SceneLoader::OneShotEvent(
            [hub = Ref<NetworkConn>(this), geometry = std::weak_ptr(model->geometry)] {
                if (hub && hub->model->geometry == geometry.lock())
                    hub->FirstPlacement();
            });
        initial_model_stat_event.Fire("model load");
        model->geometry->bkgnd_thread->EmitModelStats();
        if (model_load_start_time) {
            model_load_time = Timed::time() - *model_load_start_time;
            Log("Model loaded in " + NumberText(model_load_time) + " seconds");
            model_load_start_time.reset();
        }
        orient_anim_only = false;
        PostRefreshOfSettings(&IUserSide::RefreshSettingsDialog);
    } else if (!orient_anim_only) {
        model->WarehouseDisappearsIfHighlyOutOfBounds();
        PostRefreshOfSettings(&IUserSide::RefreshSettingsAfterModelUpdate);
    }
    model->ChangeHoleInGround();
    SceneLoader::Get<VSM_Quorvane>()->RecomputeIncremental();
    if (auto selection = Offered<ISelectionSide>())
        selection->UpdateComplete(orient_anim_only);
    if (!orient_anim_only)
        model->UpdateAxesAndEditTransform();
    after_update.RunAll(AnEndIsToCome() ? DU_SELECTION : _DU_TOTAL);
}

void NetworkConn::FirstPlacement()
{
    auto navigation = Offered<INavigationSide>();
    if (!navigation)
        return; // the model stands where its size put it
    using Teleports = INavigationSide::Teleports;
    if (model->initial_scale != 0) {
        navigation->SetTeleportsSinceLastClear(Teleports::Some);
        return;
    }
    const auto scenes = model->all_scenes;
    for (const Model::Scene& scene : scenes)
        if (IsAutomaticScene(scene.name) &&
            navigation->TeleportsSinceLastClear() == Teleports::NotYet)
            navigation->TeleportTo(scene);
    if (navigation->TeleportsSinceLastClear() != Teleports::NotYet)
        return;
    if (!DontFixBoundingBoxAfterLoad())
        navigation->TeleportBackToWarehouse();
    navigation->SetTeleportsSinceLastClear(Teleports::None);
}

bool NetworkConn::EndWhatItsLinkBegan()
{
    if (!model_source || !*model_source->conn.Get())
        return false; // the model came from elsewhere
    model_source->conn.Set(nullptr);
    const bool cut_short = EndUnfinishedModel();
    CmdCancelWait(0); // nobody answers the edits that still blink
    return cut_short;
}

void NetworkConn::EndBrokenLoad()
{
    if (model->geometry && standalone_geometry.lock() == model->geometry)
        EndUnfinishedModel();
}

bool NetworkConn::EndUnfinishedModel()
{
    bool cut_short = false;
    if (comes_anew) // what is there is only a part now, and must not be saved as the whole
        model->geometry->textures_complete = false;
    if (update_is_open) {
        cut_short = true;
        Flush(false);
    }
    if (model->geometry && !model->geometry->textures_complete) {
        cut_short = true;
        model->geometry->broken_off = true;
        SceneLoader::Get<SplashScreen>()->CompleteReceivedAllCDefs(0);
        SceneLoader::Get<SplashScreen>()->CompleteReceivedAllTextures();
    }
    AllowMovingAndTheToolbox(*model);
    return cut_short;
}

// ── Work that waits ──

bool NetworkConn::AnEndIsToCome() const
{
    return update_is_open || (model->geometry && model->geometry->bkgnd_thread->ends_to_come > 0);
}

void NetworkConn::DoWhenNotUpdating(DoneUpdating index, std::function<void()> act)
{
    const bool waits = model_is_updating == true;
    if (waits || (index == DU_SELECTION && AnEndIsToCome()))
        after_update.Put(index, act);
    if (!waits)
        act();
}

void NetworkConn::CmdCancelWait(int command_id)
{
    after_update.Acknowledge(command_id);
    DoWhenNotUpdating(DU_FEEDBACK, [hub = Ref<NetworkConn>(this)] {
        ExecuteOp::RemoveBlinkingGameObjects(hub->after_update.TakeAcknowledged());
    });
}

void NetworkConn::HideRestOfModelSettingChanged()
{
    DoWhenNotUpdating(DU_REUPDATE, [hub = Ref<NetworkConn>(this)] {
        if (!hub->model->geometry)
            return;
        hub->model->StartUpdate({}, {}, {});
        hub->Flush(false);
    });
}

void NetworkConn::ChangeVisibleLayers()
{
    DoWhenNotUpdating(DU_CHANGELAYERS, [hub = Ref<NetworkConn>(this)] {
        if (!hub->model->cloud_layers || !hub->model->geometry)
            return;
        hub->Thread().RSetLayersForCloud(hub->model->VisibleLayers());
        hub->model->StartUpdate({}, {}, {});
        hub->Flush(true);
    });
}

void NetworkConn::Selection(const QCommand& record)
{
    const bool pending = _latest_selection_command.has_value();
    _latest_selection_command = record;
    if (!pending)
        PushUpdateLatestSelection();
}

void NetworkConn::PushUpdateLatestSelection()
{
    DoWhenNotUpdating(DU_SELECTION, [hub = Ref<NetworkConn>(this)] {
        const auto geometry = hub->model->geometry;
        if (!geometry) {
            hub->_latest_selection_command.reset();
            return;
        }
        std::optional<int> open_definition;
        if (auto access = geometry->TryReadAccess()) // SetSelection takes its own
            open_definition = access->CurrentCDef()->cdef_id;
        if (!open_definition) {
            SceneLoader::OneShotEvent([hub] {
                if (hub && hub->_latest_selection_command)
                    hub->PushUpdateLatestSelection();
            });
            return;
        }
        const auto record = hub->_latest_selection_command;
        if (!hub->AnEndIsToCome())
            hub->_latest_selection_command.reset();
        auto selection = Offered<ISelectionSide>();
        if (record && selection && open_definition == record->id)
            selection->SetSelection(record->id_list, QCommand::Vec3dList(record->v));
    });
}
