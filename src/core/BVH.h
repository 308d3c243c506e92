#pragma once
// The spatial index: a tree of boxes whose leaves are the callers' own objects. One thread changes
// it while any number of others search. It answers which leaf is nearest, and shows all leaves
// below the boxes that a search selects.

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "core/BBox.h"
#include "core/FunctionRef.h"
#include "core/Retired.h"

class BVH;
class BVHNode;

// Whatever hangs in a tree: a leaf, or one of the tree's own boxes.
class BVHPart {
    friend BVH;
    friend BVHNode;
    BVHNode* bvh_parent = nullptr; // the writer's; none outside of trees
};

// A leaf. Derive yours from it and hold them by std::shared_ptr: a tree shares in owning its
// leaves, and keeps a removed one until no search can be in it.
class BVHNodeBase : public BVHPart {
public:
    BVHNodeBase(const BVHNodeBase&) = delete;
    BVHNodeBase& operator=(const BVHNodeBase&) = delete;

    const BBox& bbox() const { return box; }
    void SetBBox(const BBox& new_box) { box = new_box; } // only while it is in no tree

protected:
    explicit BVHNodeBase(const BBox& box = {}) : box(box) {}
    ~BVHNodeBase() = default;

private:
    friend BVH;

    BBox box;
    uint16_t insertions = 0;              // that searches may still know of
    std::shared_ptr<BVHNodeBase> in_tree; // itself, until the last search is out of it
};

class BVH {
public:
    BVH();
    ~BVH(); // no search may be running
    BVH(const BVH&) = delete;
    BVH& operator=(const BVH&) = delete;

    // ── One thread at a time ──

    // std::invalid_argument when the box isn't finite: it would spoil all boxes above it.
    void AddObject(std::shared_ptr<BVHNodeBase> new_object);
    void RemoveObject(BVHNodeBase& old_object); // nothing happens if it isn't in the tree
    void PendingRemoveObject(std::shared_ptr<BVHNodeBase> old_object)
    {
        pending_removes.push_back(std::move(old_object));
    }
    void FlushPendingRemoves();
    int Height() const; // of the longest branch: 0 for a single leaf, -1 for an empty tree

    // Inserts many leaves: in a scattered order, since a sorted one makes a poor tree; or, if they
    // are most of the tree from now on, as a balanced one of their own.
    class ObjectsAdder {
    public:
        explicit ObjectsAdder(BVH& tree) : tree(tree) {}
        // Asks for each leaf from 0 to count - 1 once; none is skipped. All must be different.
        void AddObjects(int count, FunctionRef<std::shared_ptr<BVHNodeBase>(int)> getter);

    private:
        void AddScattered(int count, FunctionRef<std::shared_ptr<BVHNodeBase>(int)> getter);

        BVH& tree;
        std::vector<int> _ao_rng;
    };

    // ── Any thread, also while the tree changes ──
    // A search may miss what is being inserted, and find what is being removed.

    // What searches are asked about: a leaf, or a box around all leaves below. The box above knows
    // its kind and place, so that one which is only rejected is never fetched from memory.
    class Child {
    public:
        const BBox& bbox() const { return box; }
        bool IsLeaf() const { return height == 0; }

        // Only of a leaf; the second one to keep it for later.
        template <class Leaf>
        Leaf& As() const
        {
            return static_cast<Leaf&>(static_cast<BVHNodeBase&>(*part));
        }
        template <class Leaf = BVHNodeBase>
        std::shared_ptr<Leaf> Shared() const
        {
            return std::static_pointer_cast<Leaf>(As<BVHNodeBase>().in_tree);
        }

    private:
        friend BVH;
        friend BVHNode;
        BBox box;
        BVHPart* part = nullptr; // none: there is no such child
        int height = 0;          // of the subtree
    };

    std::optional<BBox> GetBounds() const; // none for an empty tree

    // The leaf with the smallest distance below distance_max. The locator returns a leaf's true
    // distance, and for other nodes at most that of the nearest leaf below, usually the distance to
    // the box. It may stop computing once it knows that the result exceeds current_distance_max.
    using DistanceToNode = FunctionRef<float(const Child& node, float current_distance_max)>;
    std::shared_ptr<BVHNodeBase> Locate(float distance_max, DistanceToNode locator) const;

    // Shows the locator both children of each node that it says yes to, beginning at the root. Its
    // answer about a leaf doesn't matter. One that returns std::nullopt ends the search.
    using SelectNode = FunctionRef<std::optional<bool>(const Child& node)>;
    void LocateSelect(SelectNode locator) const;

private:
    Child Enter(std::shared_ptr<BVHNodeBase> new_object);
    static Child AsChild(BVHNodeBase& leaf);
    void Pair(const Child& sibling, const Child& subtree);
    struct Centered { // small, for a million are moved about
        engine::Vector3 center;
        int order; // decides between equal ones
        BVHNodeBase* leaf;
    };
    static Child Balanced(std::span<Centered> leaves);
    Child FindSibling(const BBox& box);
    void UpdateBounds(BVHNode* node);
    BVHNode* Lift(BVHNode* node);
    static void Release(BVHNodeBase* leaf);
    bool _NextRandomBit() { return Random(2) != 0; }
    int Random(int limit);

    const std::unique_ptr<BVHNode> top; // above the root, which is its only child
    size_t leaves = 0;
    BVHNode* most_recent_node = nullptr; // where the last leaf went; the next one is often near
    std::vector<std::shared_ptr<BVHNodeBase>> pending_removes;
    Retired retired;
    uint64_t random = 0; // starts alike: the same input gives the same tree
};
