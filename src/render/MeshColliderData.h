#pragma once
// The visible triangles of one big mesh as colliders. The geometry thread cuts them into pieces and
// sorts each for searching, which takes the time; the main thread then only makes the objects. Of
// pieces that haven't changed, it keeps them.

#include <atomic>
#include <limits>
#include <memory>
#include <mutex>
#include <set>
#include <vector>

#include "engine/scene/SceneObject.h"

namespace engine {
class CollisionTree;
class MeshCollider;
} // namespace engine
class AddRemoveFaces;

class MeshColliderData {
public:
    enum EApplyResult { EMustTryAgain = 0, ENoChanges = 1, EModified = 2 };
    static constexpr int MOST_VERTICES = 65520; // of a piece

    struct Piece { // shared corners count once
        std::shared_ptr<const std::vector<engine::Vector3>> vertices;
        std::shared_ptr<const std::vector<uint32_t>> indices;
        std::shared_ptr<const engine::CollisionTree> tree; // of both; none: no triangle counts
        int source_triangle_end = 0; // behind the last page of triangles that went into it
        bool updated = false;        // since its collider was made
    };

    MeshColliderData();
    ~MeshColliderData();

    // ── Geometry thread ──
    void Th_TrianglesChanged(int from); // from that one on
    // They count now, or no longer do; all others stay where they are.
    void Th_TrianglesCameOrWent(int first, int count);
    void Th_Prepare(const AddRemoveFaces& faces);

    // ── Main thread ──
    // Never waits: while the other thread is at work, it must try again.
    EApplyResult Apply(engine::Ref<engine::SceneObject> meshCollidersPrefab,
                       engine::Ref<engine::Transform> base_transform);
    void Dispose(); // the objects go with the renderer's own

    const std::vector<Piece>& Pieces() const { return pieces; } // while both threads stand still

private:
    enum class EState { Idle, MustPrepare, ReadyToApply };

    std::mutex monitor; // guards the pieces and changes of the state
    std::atomic<EState> state = EState::Idle;
    std::atomic<bool> disposed = false;
    std::vector<Piece> pieces;
    // Geometry thread: the pieces hold the triangles below as they are, but for these pages.
    int valid_count_t = 0;
    std::set<int> changed_pages;

    std::vector<engine::Ref<engine::MeshCollider>> mcolliders; // main thread: by piece, may be none

    void BuildPieces(const AddRemoveFaces& faces);
};
