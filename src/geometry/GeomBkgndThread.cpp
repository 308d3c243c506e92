// The queue of requests and the cycle of updates. Requests on placed groups: PlacedRequests.cpp.

#include "geometry/GeomBkgndThread.h"

#include "core/Offered.h"
#include "core/SceneLoader.h"
#include "engine/platform/Numbers.h"
#include "geometry/GeomBkgndThreadState.h"
#include "geometry/Geometry.h"
#include "geometry/ILoadingScreen.h"
#include "geometry/IModelFeed.h"
#include "geometry/SourceMaterial.h"

using engine::Guarded;

GeomBkgndThread::GeomBkgndThread(Geometry& geometry, BVH& bvh_tree)
    : geometry(geometry), state(std::make_unique<State>(*this, bvh_tree))
{
    state->srcmaterials = std::make_shared<MaterialTable>(MaterialTable{geometry.default_material});
}

GeomBkgndThread::~GeomBkgndThread() = default;

// ── Threads ──

void GeomBkgndThread::Start()
{
    auto owner = geometry.shared_from_this();
    state->threads_running = 2;
    // RShutdown waits for these and holds the geometry meanwhile. It wakes up for posted actions
    // only.
    auto ended = [this] {
        state->threads_running--;
        SceneLoader::OneShotEvent([] {});
    };
    BkgndThread::Start("geometry", [this, owner, ended]() mutable {
        while (auto request = state->update_requests.BlockDequeue())
            Guarded([&] {
                std::unique_lock hold(geometry.updates_rwlock, std::defer_lock);
                if (request->run_with_lock)
                    hold.lock();
                request->func();
            });
        owner.reset();
        ended();
    });
    state->index.Start(owner, ended);
}

void GeomBkgndThread::RShutdown()
{
    shutdown = true;
    {
        std::lock_guard hold(state->order);
        if (!state->last_request_queued)
            state->update_requests.Enqueue({[this] { state->update_requests.Close(); }, false});
        state->last_request_queued = true;
    }
    state->index.Finish();
    while (state->threads_running > 0)
        SceneLoader::WaitForAndRunOneShotEvents();
}

void GeomBkgndThread::PushRequest(std::function<void()> func, bool run_with_lock)
{
    TryPushRequest(std::move(func), run_with_lock);
}

bool GeomBkgndThread::TryPushRequest(std::function<void()> func, bool run_with_lock)
{
    std::lock_guard hold(state->order);
    if (state->last_request_queued)
        return false;
    state->update_requests.Enqueue({std::move(func), run_with_lock});
    state->latest_update_colliders = nullptr;
    return true;
}

bool GeomBkgndThread::RWaitForSync(std::function<void()> callback)
{
    return TryPushRequest(std::move(callback), false);
}

void GeomBkgndThread::RDoLaterInMainThread(const std::shared_ptr<GeomBkgndThread>& bkgnd_thread,
                                           std::function<void()> callback)
{
    if (!bkgnd_thread ||
        !bkgnd_thread->RWaitForSync([callback] { SceneLoader::OneShotEvent(callback); }))
        SceneLoader::OneShotEvent(std::move(callback));
}

std::function<bool()> GeomBkgndThread::RUpdateColliders()
{
    std::lock_guard hold(state->order);
    if (!state->latest_update_colliders) {
        auto started = std::make_shared<std::atomic<bool>>(false);
        if (!state->last_request_queued)
            state->update_requests.Enqueue({[this, started] {
                                                *started = true;
                                                geometry.huge_sketch->Th_PrepareMeshCollidersData();
                                            },
                                            false});
        state->latest_update_colliders = std::move(started);
    }
    return [started = state->latest_update_colliders] { return started->load(); };
}

// ── Updates ──

bool GeomBkgndThread::UpdateIsOpen() const
{
    return state->in_progress;
}

void GeomBkgndThread::SetInProgress()
{
    if (std::exchange(state->in_progress, true))
        engine::Log::Warning("GeomBkgndThread.in_progress is already true! Maybe due to a crash in "
                             "the previous StartUpdate/Flush cycle?");
}

void GeomBkgndThread::RStartUpdate(std::optional<std::vector<int>> id_list,
                                   std::optional<std::vector<double>> path_group_id,
                                   std::optional<Visibility> visibility_outside_current,
                                   std::optional<MaterialTable> srcmaterials)
{
    std::optional<std::vector<int>> path;
    if (path_group_id) {
        path.emplace();
        for (double id : *path_group_id)
            path->push_back(engine::CheckedInt(id));
    }
    if (srcmaterials)
        state->srcmaterials = std::make_shared<MaterialTable>(std::move(*srcmaterials));
    SetInProgress();
    PushRequest(
        [this, id_list = std::move(id_list), path = std::move(path), visibility_outside_current] {
            state->walk.StartUpdate(id_list, path, visibility_outside_current);
        },
        true);
}

void GeomBkgndThread::RSetEntities(int cdef_id, RawBytes rawdata,
                                   std::vector<Vector3d> bounds_estimate, int flags,
                                   std::string name, std::vector<QDynComp> dyncomps)
{
    PushBuild({cdef_id, std::move(rawdata), std::move(bounds_estimate), flags, std::move(name),
               std::move(dyncomps)});
}

void GeomBkgndThread::RAddEntities(int cdef_id, RawBytes rawdata,
                                   std::vector<Vector3d> bounds_estimate, std::string name,
                                   std::vector<QDynComp> dyncomps)
{
    PushBuild({cdef_id, std::move(rawdata), std::move(bounds_estimate), std::nullopt,
               std::move(name), std::move(dyncomps)});
}

// None: it breaks off or contradicts itself.
std::unique_ptr<DefinitionBuilder> GeomBkgndThread::Th_Read(const DefinitionRecord& record)
{
    try {
        auto builder =
            std::make_unique<DefinitionBuilder>(*this, record, DefinitionBuilder::Turn::Now);
        builder->Read();
        return builder;
    } catch (const engine::BadRecord& bad) {
        engine::Log::Error("Definition " + std::to_string(record.cdef_id) + " \"" + record.name +
                           "\" stays as it is: " + bad.what());
        return nullptr;
    }
}

void GeomBkgndThread::PushBuild(DefinitionRecord given)
{
    given.materials = state->srcmaterials;
    const int id = given.cdef_id;
    auto definition = std::make_shared<ReadingAhead::Definition>(std::move(given));
    const bool ahead = ReadingAhead::Pays(definition->record);
    if (ahead)
        state->reading_ahead.Add(definition);
    PushRequest(
        [this, definition = std::move(definition), id, ahead]() mutable {
            if (shutdown)
                return;
            // Reading takes the longest by far and changes nothing, so nobody has to wait for it.
            std::unique_ptr<DefinitionBuilder> builder;
            if (ahead)
                builder = state->reading_ahead.Take(*definition);
            if (!builder)
                Guarded([&] { builder = Th_Read(definition->record); });
            std::unique_lock hold(geometry.updates_rwlock);
            if (shutdown)
                return;
            if (builder)
                Guarded([&] { builder->Apply(); });
            // First, since what follows needs as much memory again.
            builder.reset();
            definition.reset();
            // Also with its old content: its places may be waiting.
            if (auto cdef = geometry.Th_GetComponentDefinition(id))
                state->walk.ResumeWalking(cdef);
        },
        false);
}

void GeomBkgndThread::RFlush(bool orient_anim_only)
{
    state->in_progress = false;
    ends_to_come += !orient_anim_only;
    PushRequest(
        [this, orient_anim_only] {
            Guarded([&] { state->walk.Flush(); });
            if (progress)
                progress("Flush", orient_anim_only);
        },
        true);
}

void GeomBkgndThread::RRemoveCDefs(std::vector<int> id_list)
{
    PushRequest(
        [this, id_list = std::move(id_list)] {
            for (int id : id_list)
                geometry.Th_RemoveComponentDefinitionId(id);
        },
        true);
}

void GeomBkgndThread::RClearGeometry()
{
    PushRequest([this] { geometry.Th_ClearGeometry(); }, true);
}

void GeomBkgndThread::RShowOutlines(bool on)
{
    // Only this thread changes what they are made of, so readers needn't wait.
    if (std::exchange(state->outlines, on) != on)
        PushRequest([this, on] { state->walk.ShowOutlines(on); }, false);
}

void GeomBkgndThread::RSetLayersForCloud(std::vector<bool> visible_layers)
{
    PushRequest([this, visible_layers =
                           std::move(visible_layers)] { state->walk.ShowLayers(visible_layers); },
                true);
}

void GeomBkgndThread::EmitModelStats()
{
    auto screen = Offered<ILoadingScreen>();
    if (!screen)
        return;
    screen->PingCounter("geometry faces", state->stat_fgeoms);
    screen->PingCounter("geometry edges", state->stat_egeoms);
    screen->PingCounter("geometry groups", state->stat_ggeoms);
    screen->PingCounter("model groups", state->stat_gdefs);
    screen->PingCounter("model faces", state->stat_fdefs);
    screen->PingCounter("model edges", state->stat_edefs);
    screen->PingCounter("model group bytes", state->stat_gdefbytes);
}

// ── Materials ──

uint8_t GeomBkgndThread::Th_GetEdgeColorIndex(const std::shared_ptr<SourceMaterial>& srcmat)
{
    return state->edge_colors.Get(srcmat);
}

// ── Groups ──

void GeomBkgndThread::RNativeOpenGroup(std::shared_ptr<GroupGeometry> new_ggeom,
                                       std::function<void()> report_too_cramped)
{
    // A component that faces the user is opened as the desktop places it.
    RStartUpdate({});
    PushRequest([this, new_ggeom] { state->walk.ResetOrientations(*new_ggeom->gdef->cdef); }, true);
    RFlush(true);
    SetInProgress();
    PushRequest(
        [this, new_ggeom, report = std::move(report_too_cramped)] {
            state->walk.NativeOpenGroup(new_ggeom, report);
        },
        true);
    RFlush(false);
}

void GeomBkgndThread::RNativeCloseGroup(int close_levels)
{
    SetInProgress();
    PushRequest([this, close_levels] { state->walk.NativeCloseGroup(close_levels); }, true);
    RFlush(false);
}

void GeomBkgndThread::Th_SetFacesEdges(
    const std::shared_ptr<ComponentDefinition>& cdef,
    std::vector<std::shared_ptr<FaceEdgeDefinition>> fedefs,
    std::optional<std::vector<std::shared_ptr<GroupDefinition>>> opt_new_subgroups, int old_size,
    std::vector<int> remove_indices)
{
    std::unique_lock hold(geometry.updates_rwlock);
    state->walk.SetFacesEdges(cdef, std::move(fedefs), opt_new_subgroups, old_size,
                              std::move(remove_indices));
}

void GeomBkgndThread::Th_ChangeNativeOpenedGroup(const std::shared_ptr<GroupGeometry>& new_ggeom)
{
    std::unique_lock hold(geometry.updates_rwlock);
    state->walk.ChangeNativeOpenedGroup(new_ggeom);
}
