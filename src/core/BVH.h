#pragma once
// The spatial index: a tree of boxes whose leaves are the callers' own objects. One thread changes
// it while any number of others search. It answers which leaf is nearest, and shows all leaves
// below the boxes that a search selects.

#include <array>
#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "core/BBox.h"
#include "core/Retired.h"

class BVH;
class BVHLeaf;
class BVHNode;

// What searches are asked about: a leaf, or the box around all leaves below an inner node.
class BVHNodeBase {
public:
    BVHNodeBase(const BVHNodeBase&) = delete;
    BVHNodeBase& operator=(const BVHNodeBase&) = delete;

    BBox bbox() const; // any thread
    bool IsLeaf() const { return !inner; }
    BVHLeaf* AsLeaf(); // none for an inner node
    const BVHLeaf* AsLeaf() const;

private:
    friend BVH;
    friend BVHLeaf;
    friend BVHNode;
    BVHNodeBase(const BBox& box, bool inner);
    ~BVHNodeBase() = default;

    // Lets searches notice that the writer was at work while they read, and read again.
    template <class Read>
    auto Consistent(Read read) const;
    template <class Write>
    void Change(Write write);
    void WriteBox(const BBox& box);
    BBox OwnBox() const; // the writer's thread

    std::array<std::atomic<float>, 6> box;
    std::atomic<std::uint32_t> changes = 0; // odd during a change
    const bool inner;
    std::uint16_t height = 0;      // of the subtree, 0 for a leaf. The writer's, as is
    BVHNode* bvh_parent = nullptr; // this: none for the root, and for what isn't in the tree
};

// Derive your leaves from this, and hold them by std::shared_ptr. A tree shares in owning its
// leaves, and keeps a removed one until no search can be in it.
class BVHLeaf : public BVHNodeBase {
public:
    // Within a locator: the leaf to keep, for after the search.
    std::shared_ptr<BVHLeaf> Shared() const { return in_tree; }

protected:
    explicit BVHLeaf(const BBox& box = {}) : BVHNodeBase(box, false) {}
    ~BVHLeaf() = default;
    void SetBBox(const BBox& box) { WriteBox(box); } // only while it is in no tree

private:
    friend BVH;
    std::shared_ptr<BVHLeaf> in_tree; // itself, until the last search is out of it
    std::uint32_t removals = 0;       // of which searches may not know yet
    bool linked = false;
};

class BVH {
public:
    BVH() = default;
    ~BVH(); // no search may be running
    BVH(const BVH&) = delete;
    BVH& operator=(const BVH&) = delete;

    // ---- One thread at a time

    // std::invalid_argument when the box isn't finite: it would spoil all boxes above it.
    void AddObject(std::shared_ptr<BVHLeaf> new_object);
    void RemoveObject(BVHLeaf& old_object); // nothing happens if it isn't in the tree
    void PendingRemoveObject(std::shared_ptr<BVHLeaf> old_object)
    {
        pending_removes.push_back(std::move(old_object));
    }
    void FlushPendingRemoves();
    int Height() const; // of the longest branch: 0 for a single leaf, -1 for an empty tree

    // Inserts many leaves in a scattered order, since a sorted one makes a poor tree.
    class ObjectsAdder {
    public:
        explicit ObjectsAdder(BVH& tree) : tree(tree) {}
        // Asks for the leaves 0 to count - 1, once for each; none is skipped.
        void AddObjects(int count, const std::function<std::shared_ptr<BVHLeaf>(int)>& getter);

    private:
        BVH& tree;
        std::vector<int> _ao_rng;
    };

    // ---- Any thread, also while the tree changes
    // A search may miss what is being inserted, and find what is being removed.

    std::optional<BBox> GetBounds() const; // none for an empty tree

    // The leaf with the smallest distance below distance_max. The locator returns a leaf's true
    // distance, and for an inner node at most that of the nearest leaf below, usually the distance
    // to its box. It may stop computing once it knows that the result is beyond
    // current_distance_max.
    using DistanceToNode = std::function<float(BVHNodeBase& node, float current_distance_max)>;
    std::shared_ptr<BVHLeaf> Locate(float distance_max, const DistanceToNode& locator) const;

    // Shows the locator both children of each inner node that it says yes to, beginning at the
    // root. A locator that returns an optional ends the search with std::nullopt.
    using SelectNode = std::function<std::optional<bool>(BVHNodeBase& node)>;
    void LocateSelect(const SelectNode& locator) const;

private:
    void UpdateBounds(BVHNode* node);
    BVHNode* Lift(BVHNode* node);
    void Replace(BVHNode* parent, BVHNodeBase* old_child, BVHNodeBase* new_child);
    BVHNodeBase* FindSibling(const BBox& box);
    std::uint32_t Random(std::uint32_t limit);
    bool _NextRandomBit();
    static void FreeNode(void* node);
    static void FreeLeaf(void* leaf);

    std::atomic<BVHNodeBase*> root = nullptr;
    BVHNode* most_recent_node = nullptr; // where the last leaf went; the next is often near
    std::vector<std::shared_ptr<BVHLeaf>> pending_removes;
    Retired retired;
    std::uint64_t random_state = 0; // always the same start: the same input gives the same tree
    std::uint64_t random_bits = 0;
    int random_bits_left = 0;
};
