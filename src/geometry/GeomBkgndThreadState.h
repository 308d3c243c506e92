#pragma once
// What the geometry thread keeps to itself and its own sources.

#include <mutex>
#include <random>

#include "core/TwoEndedQueue.h"
#include "geometry/EdgeColorSlots.h"
#include "geometry/GeomBkgndThread.h"
#include "geometry/GroupWalk.h"
#include "geometry/ReadingAhead.h"
#include "geometry/SpatialIndexThread.h"

struct GeomBkgndThread::State {
    State(GeomBkgndThread& thread, BVH& bvh_tree)
        : reading_ahead(thread), index(thread.geometry, bvh_tree), walk(thread, index),
          edge_colors(thread.geometry)
    {
    }

    struct PendingRequest {
        std::function<void()> func;
        bool run_with_lock;
    };
    TwoEndedQueue<PendingRequest> update_requests;
    std::mutex order; // guards what decides whether and where a request is queued:
    bool last_request_queued = false;
    std::shared_ptr<std::atomic<bool>> latest_update_colliders; // may still be shared
    std::atomic<int> threads_running = 0;

    // ── Main thread ──
    bool in_progress = false; // a cycle is open
    bool outlines = false;
    std::shared_ptr<const MaterialTable> srcmaterials; // that the next records mean
    std::optional<engine::Vector3> pending_reorient_component_instances;

    ReadingAhead reading_ahead;

    // ── Geometry thread ──
    SpatialIndexThread index;
    GroupWalk walk;
    EdgeColorSlots edge_colors;
    std::array<std::vector<std::weak_ptr<GroupGeometry>>, 128> animated_groups;
    std::minstd_rand random_counter_meshes{1};

    // Since the model began.
    std::atomic<int64_t> stat_fgeoms = 0, stat_egeoms = 0, stat_ggeoms = 0;
    std::atomic<int64_t> stat_gdefs = 0, stat_fdefs = 0, stat_edefs = 0, stat_gdefbytes = 0;
};
