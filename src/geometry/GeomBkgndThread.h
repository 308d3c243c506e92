#pragma once
// The geometry thread of one model: the only one that changes its content. Others ask it through
// the R… methods, which queue a request and return at once. All requests run in the order of the
// calls. A second thread keeps the spatial index in step.
//
// An update is one cycle: RStartUpdate says which definitions will come, RSetEntities and
// RAddEntities bring them, RFlush shows the result. Between them the user sees the old content.
//
// R… methods belong to the main thread, Th_… methods to the geometry thread.

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/scene/Object.h"
#include "geometry/GroupGeometry.h"
#include "wire/RawBytes.h"

class BVH;
class ComponentDefinition;
class DefinitionBuilder;
struct DefinitionRecord;
class FaceEdgeDefinition;
class GroupWalk;
class SpatialIndexThread;
struct MaterialUpdates;
struct QDynComp;
namespace engine {
class MeshHolder;
}

class GeomBkgndThread : public std::enable_shared_from_this<GeomBkgndThread> {
public:
    using Visibility = GroupGeometry::Visibility;
    using MaterialTable = std::vector<std::shared_ptr<SourceMaterial>>; // the default one first

    Geometry& geometry;

    // Called at the end of each flush, on the geometry thread with the write lock held: only post.
    std::function<void(const std::string& msg, bool orient_anim_only)> progress;
    // Asks the desktop to send a definition again; likewise.
    std::function<void(const std::shared_ptr<ComponentDefinition>& cdef)> refresh_cdef;
    // Main thread: flushes whose end the link hasn't dealt with there. Those that only turn or
    // animate things don't count.
    int ends_to_come = 0;

    // ── Updates ──

    // `path_group_id`: the ids of the groups that are open on the desktop, from the model down.
    // What isn't given stays as it was. Without `id_list` only the cycle's state is made anew.
    // BadRecord, with nothing begun, when the path isn't made of whole numbers.
    void RStartUpdate(std::optional<std::vector<int>> id_list,
                      std::optional<std::vector<double>> path_group_id = {},
                      std::optional<Visibility> visibility_outside_current = {},
                      std::optional<MaterialTable> srcmaterials = {});
    void RSetEntities(int cdef_id, RawBytes rawdata, std::vector<Vector3d> bounds_estimate,
                      int flags, std::string name, std::vector<QDynComp> dyncomps);
    void RAddEntities(int cdef_id, RawBytes rawdata, std::vector<Vector3d> bounds_estimate,
                      std::string name, std::vector<QDynComp> dyncomps);
    void RFlush(bool orient_anim_only);
    void RRemoveCDefs(std::vector<int> id_list);
    void RClearGeometry();
    // Which of the model's layers show, by index. A cycle must follow.
    void RSetLayersForCloud(std::vector<bool> visible_layers);

    // ── Groups and materials ──

    // `report_too_cramped` runs on the main thread if the group is squashed too flat to be opened.
    void RNativeOpenGroup(std::shared_ptr<GroupGeometry> new_ggeom,
                          std::function<void()> report_too_cramped = {});
    void RNativeCloseGroup(int close_levels);
    void RApplyMaterialReplacements(std::shared_ptr<MaterialUpdates> matupdates);
    // They take a good part of a load, so they are only worked out while they show.
    void RShowOutlines(bool on);
    // Turns components that always face the user towards a point of the model. Waits for an open
    // cycle; the newest point wins.
    void RReorientComponentInstances(engine::Vector3 towards);

    // ── For tools ──

    void RHideTemporarily(AbstractGeometryList geoms);
    void RUnhideAll();
    void FlushPendingBVHTreeRemoves(); // any thread
    // The whole subtree goes from one animation number to another.
    void RSetAnimation(std::shared_ptr<GroupGeometry> root_ggeom, uint8_t old_anim,
                       uint8_t new_anim);
    void RCancelAnimations(int old_anim);
    // Copies faces and edges into a mesh of their own: sub-mesh 0 triangles, 1 lines. The action
    // runs on the main thread just before, also when the copying failed or the holder is gone.
    void RExtractToNewMesh(AbstractGeometryList geoms, engine::Ref<engine::MeshHolder> mf,
                           std::function<void()> back_in_main_thread);
    // Prepares collider data. Calls in a row share one request. The answer: whether it has begun.
    std::function<bool()> RUpdateColliders();

    // ── Behind all that was queued before ──

    // On the geometry thread, without the write lock. False, and nothing runs, after RShutdown.
    bool RWaitForSync(std::function<void()> callback);
    // On the main thread; in every case, also without a geometry thread.
    static void RDoLaterInMainThread(const std::shared_ptr<GeomBkgndThread>& bkgnd_thread,
                                     std::function<void()> callback);
    // Ends both threads. Runs posted actions while it waits, since a request may need one.
    void RShutdown();
    bool IsShutdown() const { return shutdown; }
    bool UpdateIsOpen() const; // main thread: an update has begun, and its end hasn't been queued

    void EmitModelStats(); // seven counters since the model began

    // ── Geometry thread, for the renderer's feed and the local editing engine ──

    uint8_t Th_GetEdgeColorIndex(const std::shared_ptr<SourceMaterial>& srcmat);
    unsigned counter_ggeoms = 0; // for choosing depth offsets

    // Both take the write lock themselves; call them from RWaitForSync.
    // `remove_indices`, ascending: which of the first `old_size` members of the old list are gone;
    // the others begin the new one, in their order. 0: nothing is known about the old list.
    void Th_SetFacesEdges(
        const std::shared_ptr<ComponentDefinition>& cdef,
        std::vector<std::shared_ptr<FaceEdgeDefinition>> fedefs,
        std::optional<std::vector<std::shared_ptr<GroupDefinition>>> opt_new_subgroups = {},
        int old_size = 0, std::vector<int> remove_indices = {});
    // Finds the group by its path if it has been replaced since. Throws, with nothing changed, when
    // the path leads nowhere or a placement on it can't be inverted.
    void Th_ChangeNativeOpenedGroup(const std::shared_ptr<GroupGeometry>& new_ggeom);

    // ── Made and started by Geometry::Create ──

    GeomBkgndThread(Geometry& geometry, BVH& bvh_tree);
    ~GeomBkgndThread();
    void Start();
    void PushRequest(std::function<void()> func, bool run_with_lock);

private:
    friend class DefinitionBuilder;
    friend class GroupWalk;
    struct State;

    void SetInProgress();
    bool TryPushRequest(std::function<void()> func, bool run_with_lock); // false after RShutdown
    void PushBuild(DefinitionRecord record);
    std::unique_ptr<DefinitionBuilder> Th_Read(const DefinitionRecord& record);
    void MarkPendingReorient(engine::Vector3 towards);
    void Th_RemoveAndRecreate();

    std::atomic<bool> shutdown = false;
    std::unique_ptr<State> state;
};
