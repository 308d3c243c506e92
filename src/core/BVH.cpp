#include "core/BVH.h"

#include <algorithm>
#include <cmath>
#include <exception>
#include <limits>
#include <numeric>
#include <stdexcept>
#include <thread>

#include "core/HeapQ.h"

// Reading and changing nodes
//
// A search reads what belongs together (the six sides of a box, both children) between two looks at
// `changes`, and begins again if the writer was there meanwhile. All loads and stores in between
// are atomic with acquire and release, so that neither look can slip to the other side of them.
// Nobody takes a lock, so searches don't slow each other down.

namespace {

constexpr auto RELAXED = std::memory_order_relaxed;
constexpr auto ACQUIRE = std::memory_order_acquire;
constexpr auto RELEASE = std::memory_order_release;

// How much taller than its sibling a subtree may be. Sorted input would otherwise make a list.
constexpr int MAX_OVERHANG = 26;

template <class Read>
auto ReadConsistently(const std::atomic<std::uint32_t>& changes, Read read)
{
    for (int tries = 1;; ++tries) {
        const std::uint32_t before = changes.load(ACQUIRE);
        auto result = read();
        if (before % 2 == 0 && changes.load(RELAXED) == before)
            return result;
        if (tries % 64 == 0) // the writer lost its processor in the middle
            std::this_thread::yield();
    }
}

template <class Write>
void Change(std::atomic<std::uint32_t>& changes, Write write)
{
    const std::uint32_t before = changes.load(RELAXED);
    changes.store(before + 1, RELAXED);
    write();
    changes.store(before + 2, RELEASE);
}

// The order is a template parameter: one that is known only at run time costs as much as the
// strongest.
template <std::memory_order order>
BBox LoadBox(const std::array<std::atomic<float>, 6>& box)
{
    return {{box[0].load(order), box[1].load(order), box[2].load(order)},
            {box[3].load(order), box[4].load(order), box[5].load(order)}};
}

template <std::memory_order order>
void StoreBox(std::array<std::atomic<float>, 6>& to, const BBox& box)
{
    for (int i = 0; i < 3; ++i) {
        to[i].store(box.min[i], order);
        to[i + 3].store(box.max[i], order);
    }
}

bool IsFinite(engine::Vector3 v)
{
    return std::isfinite(v.x) && std::isfinite(v.y) && std::isfinite(v.z);
}

// Half the surface, in proportion to which a box is met by searches.
float SA(engine::Vector3 size)
{
    return size.y * size.z + size.x * (size.y + size.z);
}

// As engine::NearlyEqual counts; inline, since insertion asks at every level.
bool NearlyEqual(const BBox& a, const BBox& b)
{
    const engine::Vector3 min = a.min - b.min, max = a.max - b.max;
    return glm::dot(min, min) < 9.9999994e-11f && glm::dot(max, max) < 9.9999994e-11f;
}

float SumOfSides(engine::Vector3 size)
{
    return size.x + size.y + size.z;
}

} // namespace

BVHNodeBase::BVHNodeBase(const BBox& box) : in_tree()
{
    StoreBox<RELAXED>(this->box, box);
}

BVHNodeBase::~BVHNodeBase()
{
    if (IsLeaf())
        in_tree.~shared_ptr();
}

BBox BVHNodeBase::bbox() const
{
    return ReadConsistently(changes, [this] { return LoadBox<ACQUIRE>(box); });
}

void BVHNodeBase::SetBBox(const BBox& box)
{
    Change(changes, [&] { StoreBox<RELEASE>(this->box, box); });
}

// An inner node. Both children are always there.
class BVHNode final : public BVHNodeBase {
public:
    BVHNode(BVHNodeBase* left, BVHNodeBase* right, BVHNode* parent)
        : BVHNodeBase(BBox::Union(Box(left), Box(right)))
    {
        in_tree.~shared_ptr();
        new (&children) std::array<std::atomic<BVHNodeBase*>, 2>;
        children[0].store(left, RELAXED);
        children[1].store(right, RELAXED);
        height.store(1 + std::max(Height(left), Height(right)), RELAXED);
        bvh_parent = parent;
    }

    struct Children {
        BVHNodeBase *left, *right;
    };
    Children VolatileRead() const
    { // any thread: a matching pair
        return ReadConsistently(changes, [this] {
            return Children{children[0].load(ACQUIRE), children[1].load(ACQUIRE)};
        });
    }

    // The writer's view.
    Children Own() const { return {children[0].load(RELAXED), children[1].load(RELAXED)}; }
    static BBox Box(const BVHNodeBase* node) { return LoadBox<RELAXED>(node->box); }
    static int Height(const BVHNodeBase* node) { return node->height.load(RELAXED); }
    void SetHeight(int value) { height.store(value, RELAXED); }
};
static_assert(sizeof(BVHNode) <= 56); // with the allocator's word, 64 bytes for each leaf

// ---- Changing the tree

void BVH::AddObject(std::shared_ptr<BVHNodeBase> new_object)
{
    BVHNodeBase* leaf = Enter(std::move(new_object));
    if (root.load(RELAXED))
        Pair(FindSibling(BVHNode::Box(leaf)), leaf);
    else
        root.store(leaf, RELEASE);
}

// Whoever gets it back puts it into the tree.
BVHNodeBase* BVH::Enter(std::shared_ptr<BVHNodeBase> new_object)
{
    BVHNodeBase* leaf = new_object.get();
    const BBox box = BVHNode::Box(leaf);
    if (!IsFinite(box.min) || !IsFinite(box.max))
        throw std::invalid_argument("the index takes no box that isn't finite: " + box.ToString());
    if (leaf->bvh_parent || leaf == root.load(RELAXED))
        throw std::logic_error("the leaf is in a tree already");
    while (leaf->insertions == std::numeric_limits<std::uint16_t>::max()) {
        retired.Collect(); // an old search holds them all up
        std::this_thread::yield();
    }
    if (leaf->insertions++ == 0)
        leaf->in_tree = std::move(new_object);
    ++leaves;
    return leaf;
}

void BVH::Pair(BVHNodeBase* sibling, BVHNodeBase* subtree)
{
    BVHNode* parent = most_recent_node = sibling->bvh_parent;
    auto* node = new BVHNode(sibling, subtree, parent);
    sibling->bvh_parent = subtree->bvh_parent = node;
    Link(parent, sibling, node);
    if (std::abs(BVHNode::Height(sibling) - BVHNode::Height(subtree)) > MAX_OVERHANG)
        node = Lift(node);
    UpdateBounds(node->bvh_parent);
    retired.Collect();
}

// Half of the leaves on either side of each split, so it is no deeper than the logarithm of their
// number.
BVHNodeBase* BVH::Balanced(std::span<Centered> leaves)
{
    if (leaves.size() == 1)
        return leaves.front().leaf;
    BBoxBuilder centers;
    for (const Centered& leaf : leaves)
        centers.Add(leaf.center);
    const engine::Vector3 size = centers.GetBBox().max - centers.GetBBox().min;
    const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
    const std::size_t half = leaves.size() / 2;
    std::nth_element(leaves.begin(), leaves.begin() + half, leaves.end(),
                     [axis](const Centered& a, const Centered& b) {
                         return a.center[axis] != b.center[axis] ? a.center[axis] < b.center[axis]
                                                                 : a.order < b.order;
                     });
    BVHNodeBase *left = Balanced(leaves.first(half)), *right = Balanced(leaves.subspan(half));
    auto* node = new BVHNode(left, right, nullptr);
    left->bvh_parent = right->bvh_parent = node;
    return node;
}

// The node to pair a new leaf with.
BVHNodeBase* BVH::FindSibling(const BBox& box)
{
    BVHNodeBase* node = most_recent_node ? most_recent_node : root.load(RELAXED);
    while (node->bvh_parent && !BVHNode::Box(node).Contains(box))
        node = node->bvh_parent;

    const float own_cost = SA(box.max - box.min);
    while (!node->IsLeaf()) {
        auto [left, right] = static_cast<BVHNode*>(node)->Own();
        const BBox left_box = BVHNode::Box(left), right_box = BVHNode::Box(right);
        const bool in_left = left_box.Contains(box), in_right = right_box.Contains(box);
        bool go_left;
        if (in_left || in_right) {
            go_left = in_left && in_right ? !_NextRandomBit() : in_left;
        } else {
            const engine::Vector3 left_size = left_box.max - left_box.min,
                                  right_size = right_box.max - right_box.min,
                                  left_grown = BBox::SizeOfUnion(left_box, box),
                                  right_grown = BBox::SizeOfUnion(right_box, box);
            const float cost_left = SA(right_size) + SA(left_grown),
                        cost_right = SA(left_size) + SA(right_grown);
            if (own_cost + SA(BBox::SizeOfUnion(left_box, right_box)) <
                0.3f * std::min(cost_left, cost_right))
                break;
            if (cost_left != cost_right) {
                go_left = cost_left < cost_right;
            } else { // flat boxes have no surface; lengths still tell them apart
                const float sides_left = SumOfSides(right_size) + SumOfSides(left_grown),
                            sides_right = SumOfSides(left_size) + SumOfSides(right_grown);
                go_left = sides_left != sides_right ? sides_left < sides_right : _NextRandomBit();
            }
        }
        node = go_left ? left : right;
    }
    return node;
}

// Puts the new child, complete with all below it, where searches find it.
void BVH::Link(BVHNode* parent, BVHNodeBase* old_child, BVHNodeBase* new_child)
{
    if (!parent) {
        root.store(new_child, RELEASE);
        return;
    }
    const int side = parent->Own().left == old_child ? 0 : 1;
    Change(parent->changes, [&] { parent->children[side].store(new_child, RELEASE); });
}

// Refits boxes and heights from the node upwards, as far as anything changes.
void BVH::UpdateBounds(BVHNode* node)
{
    bool box_changes = true;
    for (bool height_changes = true; node && (box_changes || height_changes);
         node = node->bvh_parent) {
        auto [left, right] = node->Own();
        if (std::abs(BVHNode::Height(left) - BVHNode::Height(right)) > MAX_OVERHANG) {
            node = Lift(node);
            box_changes = height_changes = true;
            continue;
        }
        if (box_changes) {
            const BBox old_box = BVHNode::Box(node),
                       box = BBox::Union(BVHNode::Box(left), BVHNode::Box(right));
            box_changes = !NearlyEqual(box, old_box);
            if (box_changes)
                node->SetBBox(box);
        }
        const int height = 1 + std::max(BVHNode::Height(left), BVHNode::Height(right));
        height_changes = height != BVHNode::Height(node);
        node->SetHeight(height);
    }
}

// ((a b) c) becomes (a (b c)), where a is the tallest of the three. Searches in the old nodes
// finish there; returns the new upper one.
BVHNode* BVH::Lift(BVHNode* node)
{
    auto [tall, c] = node->Own();
    if (BVHNode::Height(tall) < BVHNode::Height(c))
        std::swap(tall, c);
    auto [a, b] = static_cast<BVHNode*>(tall)->Own();
    if (BVHNode::Height(a) < BVHNode::Height(b))
        std::swap(a, b);

    auto* lower = new BVHNode(b, c, nullptr);
    auto* upper = new BVHNode(a, lower, node->bvh_parent);
    lower->bvh_parent = a->bvh_parent = upper;
    b->bvh_parent = c->bvh_parent = lower;
    Link(upper->bvh_parent, node, upper);

    most_recent_node = nullptr; // may be one of the two
    for (BVHNodeBase* old : {static_cast<BVHNodeBase*>(node), tall})
        retired.Add(old, [](void* old) { delete static_cast<BVHNode*>(old); });
    return upper;
}

void BVH::RemoveObject(BVHNodeBase& old_object)
{
    BVHNodeBase* leaf = &old_object;
    BVHNode* parent = leaf->bvh_parent;
    if (!parent && leaf != root.load(RELAXED))
        return;
    --leaves;
    most_recent_node = nullptr;
    leaf->bvh_parent = nullptr;
    if (!parent) {
        root.store(nullptr, RELEASE);
    } else {
        auto [left, right] = parent->Own();
        BVHNodeBase* sibling = left == leaf ? right : left;
        BVHNode* grandparent = parent->bvh_parent;
        sibling->bvh_parent = grandparent;
        Link(grandparent, parent, sibling);
        UpdateBounds(grandparent);
        retired.Add(parent, [](void* parent) { delete static_cast<BVHNode*>(parent); });
    }
    retired.Add(leaf, [](void* leaf) { Release(static_cast<BVHNodeBase*>(leaf)); });
    retired.Collect();
}

void BVH::FlushPendingRemoves()
{
    for (const auto& leaf : std::exchange(pending_removes, {}))
        RemoveObject(*leaf);
}

// Called once for each insertion, when no search can know of it any more.
void BVH::Release(BVHNodeBase* leaf)
{
    if (--leaf->insertions == 0)
        std::exchange(leaf->in_tree, nullptr); // may be its end
}

BVH::~BVH()
{
    std::vector<BVHNodeBase*> rest;
    if (BVHNodeBase* node = root.load(RELAXED))
        rest.push_back(node);
    while (!rest.empty()) {
        BVHNodeBase* node = rest.back();
        rest.pop_back();
        node->bvh_parent = nullptr;
        if (node->IsLeaf()) {
            Release(node);
        } else {
            auto [left, right] = static_cast<BVHNode*>(node)->Own();
            rest.insert(rest.end(), {left, right});
            delete static_cast<BVHNode*>(node);
        }
    }
}

int BVH::Height() const
{
    const BVHNodeBase* node = root.load(RELAXED);
    return node ? BVHNode::Height(node) : -1;
}

int BVH::Random(int limit)
{
    // Splitmix: small, fast, and every bit is as good as the next.
    std::uint64_t r = random += 0x9E3779B97F4A7C15;
    r = (r ^ r >> 30) * 0xBF58476D1CE4E5B9;
    r = (r ^ r >> 27) * 0x94D049BB133111EB;
    return static_cast<int>((r >> 32) * static_cast<std::uint64_t>(limit) >> 32);
}

void BVH::ObjectsAdder::AddObjects(int count, FunctionRef<std::shared_ptr<BVHNodeBase>(int)> getter)
{
    // Each search goes into all trees that meet there. Since each is larger than all before it,
    // they stay few.
    constexpr int MANY = 1000;
    if (count < MANY || std::size_t(count) < tree.leaves)
        return AddScattered(count, getter);

    std::vector<Centered> entered;
    entered.reserve(count);
    std::exception_ptr refused; // costs only that leaf
    for (int i = 0; i < count; ++i)
        try {
            if (auto leaf = getter(i)) {
                const engine::Vector3 center = BVHNode::Box(leaf.get()).Center();
                entered.push_back({center, i, tree.Enter(std::move(leaf))});
            }
        } catch (...) {
            refused = std::current_exception();
        }
    if (!entered.empty()) {
        BVHNodeBase* subtree = Balanced(entered);
        if (BVHNodeBase* all = tree.root.load(RELAXED))
            tree.Pair(all, subtree);
        else
            tree.root.store(subtree, RELEASE);
    }
    if (refused)
        std::rethrow_exception(refused);
}

void BVH::ObjectsAdder::AddScattered(int count,
                                     FunctionRef<std::shared_ptr<BVHNodeBase>(int)> getter)
{
    if (count < 1)
        return;
    _ao_rng.resize(count);
    std::iota(_ao_rng.begin(), _ao_rng.end(), 0);
    for (std::int64_t a = tree.Random(count);; a = (2 * a + 1) % count) {
        if (auto leaf = getter(_ao_rng[a]))
            tree.AddObject(std::move(leaf));
        if (--count == 0)
            return;
        _ao_rng[a] = _ao_rng[count];
    }
}

// ---- Searching

std::optional<BBox> BVH::GetBounds() const
{
    SearchSection searching;
    const BVHNodeBase* node = root.load(ACQUIRE);
    return node ? std::optional(node->bbox()) : std::nullopt;
}

std::shared_ptr<BVHNodeBase> BVH::Locate(float distance_max, DistanceToNode locator) const
{
    SearchSection searching;
    BVHNodeBase* node = root.load(ACQUIRE);
    if (!node || (node->IsLeaf() && !(locator(*node, distance_max) < distance_max)))
        return nullptr;
    HeapQ<BVHNodeBase*> nearest_first;
    while (!node->IsLeaf()) {
        auto [left, right] = static_cast<BVHNode*>(node)->VolatileRead();
        for (BVHNodeBase* child : {left, right}) {
            const float distance = locator(*child, distance_max);
            if (!(distance < distance_max))
                continue;
            nearest_first.Push(distance, child);
            if (child->IsLeaf())
                distance_max = distance;
        }
        if (nearest_first.Empty())
            return nullptr;
        node = nearest_first.Pop();
    }
    return node->Shared();
}

void BVH::LocateSelect(SelectNode locator) const
{
    SearchSection searching;
    BVHNodeBase* node = root.load(ACQUIRE);
    if (!node)
        return;
    if (node->IsLeaf()) {
        locator(*node);
        return;
    }
    std::vector<BVHNodeBase*> rest{node};
    while (!rest.empty()) {
        node = rest.back();
        rest.pop_back();
        auto [left, right] = static_cast<BVHNode*>(node)->VolatileRead();
        const std::optional<bool> enter_right = locator(*right);
        if (!enter_right)
            return;
        const std::optional<bool> enter_left = locator(*left);
        if (!enter_left)
            return;
        if (*enter_right && !right->IsLeaf())
            rest.push_back(right);
        if (*enter_left && !left->IsLeaf())
            rest.push_back(left);
    }
}
