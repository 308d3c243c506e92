#pragma once
// The root of one loaded model: its definitions, the tree of its placed groups, and the spatial
// index of its faces and edges. Each new model gets a new one.
//
// Others read it through two handles, which hold the read locks for as long as they live:
//
//     if (auto access = geometry->TryReadAccess())       // per frame: never waits, skip the frame
//         Draw(access->ComputeBounds(*access->CurrentCDef()));
//     auto access = geometry->WaitBVHAccess();           // presses, background jobs
//     auto nearest = access->Locate(radius, distance_to);
//
// A handle ends on the thread that took it, and while the geometry exists. The lock of the index is
// taken before the one of the content.

#include <atomic>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <unordered_set>
#include <vector>

#include "core/BVH.h"
#include "core/OrderedMap.h"
#include "core/OrderedSet.h"
#include "core/Published.h"
#include "core/RecursiveRwLock.h"
#include "geometry/ComponentDefinition.h"
#include "geometry/GroupGeometry.h"

class GeomBkgndThread;
class IModelFeed;
struct QCommand;
struct QNoteLine;

// What the local editing engine keeps beside a model that it edits itself.
class ICGeometry {
public:
    virtual ~ICGeometry() = default;
    virtual void Dispose() = 0; // its undo steps are cancelled
    // While the model loads, after the material table and the note display have their part.
    virtual void MaterialLoaded(const QCommand& command) {}
    virtual void TextureLoaded(const QCommand& command) {}
    virtual void LoadedNotes(const std::vector<QNoteLine>& note_lines) {}
};

class Geometry : public std::enable_shared_from_this<Geometry> {
public:
    const std::shared_ptr<IModelFeed> huge_sketch; // feeds this model's renderer
    const std::shared_ptr<SourceMaterial> default_material;
    std::shared_ptr<GroupGeometry> topggeom; // the model itself
    std::shared_ptr<GeomBkgndThread> bkgnd_thread;
    std::shared_ptr<ICGeometry> cgeometry; // only of a local model

    std::atomic<bool> textures_complete = false; // all has come
    std::atomic<bool> broken_off = false;        // the rest never comes
    bool WaitsForMore() const { return !textures_complete && !broken_off; }
    std::atomic<bool> any_text_note = false;
    std::atomic<bool> overflow_edge_colors = false; // more colours of edges than the renderer has
    const bool tutorial;

    // ── Life, main thread ──

    // Starts both threads. RShutdown must end them before the last owner lets go.
    static std::shared_ptr<Geometry> Create(std::shared_ptr<IModelFeed> huge_sketch,
                                            std::shared_ptr<SourceMaterial> default_material,
                                            bool tutorial = false);
    // After RShutdown. A background thread frees the content as soon as nobody reads it.
    void Dispose();
    ~Geometry();

    // The geometry of the current model, for WaitGeometryLock. The model's root sets it.
    static void SetCurrent(const std::shared_ptr<Geometry>& geometry);

    // ── Handles ──

    class ReadAccess {
    public:
        explicit ReadAccess(Geometry& geometry) : _geometry(geometry) {} // whoever holds the lock

        std::shared_ptr<GroupGeometry> CurrentGroup() const; // the opened one
        std::shared_ptr<ComponentDefinition> CurrentCDef() const;
        std::shared_ptr<ComponentDefinition> TryGetCDefFromId(int id) const; // none when missing
        int CountTotalCDefs() const;
        std::vector<std::shared_ptr<FaceDefinition>>
        FindCurrentFacesWithIds(const std::unordered_set<int>& ids) const;
        std::vector<std::shared_ptr<ComponentDefinition>> ComponentsAlwaysFacingCamera() const;
        bool CurrentPathContainsCDefId(int id) const; // the opened group or one around it

        // Boxes in the definition's own coordinates. Kept until the content changes.
        bool TryComputeThisLevelBounds(ComponentDefinition& cdef, BoundsBuilder& builder) const;
        engine::Bounds ComputeBounds(ComponentDefinition& cdef) const; // with all subgroups
        engine::Bounds GetLocalBoundsTransformed(ComponentDefinition& cdef,
                                                 const engine::Matrix4x4& matrix) const;

    private:
        Geometry& _geometry;
    };

    class BVHAccess {
    public:
        explicit BVHAccess(Geometry& geometry)
            : read_access(geometry), _geometry(geometry), _bvh_tree(geometry.bvh_tree)
        {
        }
        const ReadAccess read_access;

        // As the same operations of BVH; AsGeometry tells what a leaf is.
        std::shared_ptr<AbstractGeometry> Locate(float distance_max,
                                                 BVH::DistanceToNode locator) const;
        void LocateSelect(BVH::SelectNode locator) const { _bvh_tree.LocateSelect(locator); }
        const BVH& bvh_tree() const { return _bvh_tree; }
        engine::Bounds GetBoundsOrZero() const;
        // More than those that touch a point: test them again. Of the opened group only.
        std::vector<std::shared_ptr<FaceEdgeDefinition>>
        AllCurrentFacesAndEdgesNear(const std::vector<Vector3d>& near_points) const;
        // Of the opened group, in either direction, ends within 3 mm. `edge` becomes the stored
        // one.
        bool TryFindExactEdge(SymEdge& edge) const;

    private:
        Geometry& _geometry;
        const BVH& _bvh_tree;
    };

    // Tests as false when a Try… found the lock taken.
    class [[nodiscard]] ReadHandle {
    public:
        explicit operator bool() const { return updates.owns_lock(); }
        const ReadAccess* operator->() const { return &access; }
        const ReadAccess& operator*() const { return access; }

    private:
        friend class Geometry;
        ReadHandle(Geometry& geometry, std::shared_lock<RecursiveRwLock> updates)
            : access(geometry), updates(std::move(updates))
        {
        }
        ReadAccess access;
        std::shared_lock<RecursiveRwLock> updates;
    };
    class [[nodiscard]] BVHHandle {
    public:
        explicit operator bool() const { return updates.owns_lock(); }
        const BVHAccess* operator->() const { return &access; }
        const BVHAccess& operator*() const { return access; }

    private:
        friend class Geometry;
        BVHHandle(Geometry& geometry, std::shared_lock<RecursiveRwLock> bvhtree,
                  std::shared_lock<RecursiveRwLock> updates)
            : access(geometry), bvhtree(std::move(bvhtree)), updates(std::move(updates))
        {
        }
        BVHAccess access;
        std::shared_lock<RecursiveRwLock> bvhtree;
        std::shared_lock<RecursiveRwLock> updates; // goes first
    };

    ReadHandle WaitReadAccess() { return {*this, std::shared_lock(updates_rwlock)}; }
    ReadHandle TryReadAccess()
    {
        return {*this, std::shared_lock(updates_rwlock, std::try_to_lock)};
    }
    BVHHandle WaitBVHAccess();
    BVHHandle TryBVHAccess();

    // Keeps the current model from changing while its file is renamed or deleted. Without a model
    // it holds nothing.
    class [[nodiscard]] GeomLock {
    public:
        GeomLock() = default;
        explicit GeomLock(std::shared_ptr<Geometry> geometry)
            : geometry(std::move(geometry)), updates(this->geometry->updates_rwlock)
        {
        }

    private:
        std::shared_ptr<Geometry> geometry;
        std::shared_lock<RecursiveRwLock> updates;
    };
    static GeomLock WaitGeometryLock();

    // ── The opened group, main thread, without a lock ──

    std::shared_ptr<GroupGeometry> current_ggeom() const { return *_current_ggeom.Get(); }
    bool CurrentGroupIsTopLevel() const { return current_ggeom() == topggeom; }
    bool CurrentGroupIsMoreThanOneLevelDeep() const;
    bool CurrentGroupIsComponent() const;

    // ── Edges, main thread ──

    void UpdateEdgeStyle(); // hands the rendering and edge settings to the renderer
    void WarnIfOverflowEdgeColors();

    // ── Geometry thread, under the write lock ──

    RecursiveRwLock bvhtree_rwlock; // the index; before the next one
    RecursiveRwLock updates_rwlock; // the content
    BVH bvh_tree;                   // its leaves are AbstractGeometry

    // The stored definition, or a new one with this build flag. Without an id: always new, not
    // stored.
    std::shared_ptr<ComponentDefinition> Th_FindComponentDefinitionFromId(std::optional<int> id,
                                                                          IdentityToken build_flag);
    bool Th_TryAddComponentDefinition(const std::shared_ptr<ComponentDefinition>& cdef);
    std::shared_ptr<ComponentDefinition> Th_GetComponentDefinition(int cdef_id) const;
    void Th_RemoveComponentDefinitionId(int id);
    std::vector<std::shared_ptr<ComponentDefinition>> Th_EnumAllComponentDefinitions() const;
    // Also those that only an undo step holds. They come back as they are.
    OrderedSet<std::shared_ptr<ComponentDefinition>> Th_EnumLivingComponentDefinitions() const;
    void Th_ClearGeometry();
    void Th_SetCDefFlags(ComponentDefinition& cdef, uint8_t value);
    void Th_ChangeCurrentGroup(const std::shared_ptr<GroupGeometry>& new_ggeom);

private:
    Geometry(std::shared_ptr<IModelFeed> huge_sketch,
             std::shared_ptr<SourceMaterial> default_material, bool tutorial);
    void TakeApart();
    void RememberMade(const std::shared_ptr<ComponentDefinition>& cdef);

    OrderedMap<int, std::shared_ptr<ComponentDefinition>> component_definitions;
    OrderedSet<int> component_definitions_always_facing_camera;
    // Also those that have left the table: an undo step may hold them, and definitions placed in a
    // ring keep each other alive. One that has come back is there twice.
    std::vector<std::weak_ptr<ComponentDefinition>> made_definitions;
    Published<std::shared_ptr<GroupGeometry>> _current_ggeom;
    bool overflow_edge_colors_reported = false;
};
