#include "core/BVH.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <exception>
#include <limits>
#include <numeric>
#include <stdexcept>
#include <thread>

#include "core/HeapQ.h"
#include "core/HugePages.h"
#include "core/Pieces.h"

// Reading and changing nodes
//
// A search reads both children of a node, with their boxes, between two looks at `changes`, and
// begins again if the writer was there meanwhile. All loads and stores in between are atomic with
// acquire and release, so that neither look can slip to the other side of them. Nobody takes a
// lock, so searches don't slow each other down.

namespace {

constexpr auto RELAXED = std::memory_order_relaxed;
constexpr auto ACQUIRE = std::memory_order_acquire;
constexpr auto RELEASE = std::memory_order_release;

// How much taller than its sibling a subtree may be. Sorted input would otherwise make a list.
constexpr int MAX_OVERHANG = 26;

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

// One of the tree's own boxes. It knows those of its children, and its parent knows its own.
class BVHNode final : public BVHPart {
public:
    using Child = BVH::Child;

    BVHNode() = default;
    static BVHNode* New(const Child& left, const Child& right)
    {
        const bool in_pieces = Pieces::Take(sizeof(BVHNode));
        return new (Pieces::Allocate(sizeof(BVHNode), in_pieces)) BVHNode(left, right, in_pieces);
    }
    static void Free(void* node) { Pieces::Free(node, static_cast<BVHNode*>(node)->in_pieces); }

    struct Children {
        Child left, right;
    };
    Children VolatileRead() const
    { // any thread: a matching pair
        for (int tries = 1;; ++tries) {
            const uint32_t before = changes.load(ACQUIRE);
            const Children children{Load<ACQUIRE>(0), Load<ACQUIRE>(1)};
            if (before % 2 == 0 && changes.load(RELAXED) == before)
                return children;
            if (tries % 64 == 0) // the writer lost its processor in the middle
                std::this_thread::yield();
        }
    }

    // Lets its memory come while the search does something else.
    void Prefetch() const
    {
        __builtin_prefetch(this);
        __builtin_prefetch(&parts);
    }

    // The writer's view.
    Children Own() const { return {Load<RELAXED>(0), Load<RELAXED>(1)}; }
    int Overhang() const { return std::abs(heights[0].load(RELAXED) - heights[1].load(RELAXED)); }
    Child AsChild()
    {
        const auto [left, right] = Own();
        Child child;
        child.box = BBox::Union(left.box, right.box);
        child.part = this;
        child.height = 1 + std::max(left.height, right.height);
        return child;
    }
    Child InParent() const { return bvh_parent->Load<RELAXED>(bvh_parent->SideOf(this)); }

    // Puts the new child, complete with all below it, where searches find it.
    void Replace(const BVHPart* old_child, const Child& new_child)
    {
        const int side = SideOf(old_child);
        const uint32_t before = changes.load(RELAXED);
        changes.store(before + 1, RELAXED);
        Store<RELEASE>(side, new_child);
        changes.store(before + 2, RELEASE);
        if (new_child.part)
            new_child.part->bvh_parent = this;
    }

private:
    BVHNode(const Child& left, const Child& right, bool in_pieces) : in_pieces(in_pieces)
    {
        Store<RELAXED>(0, left);
        Store<RELAXED>(1, right);
        left.part->bvh_parent = right.part->bvh_parent = this;
    }

    int SideOf(const BVHPart* child) const { return parts[0].load(RELAXED) == child ? 0 : 1; }

    // The order is a template parameter: one that is known only at run time costs as much as the
    // strongest.
    template <std::memory_order order>
    Child Load(int side) const
    {
        const auto& box = boxes[side];
        Child child;
        child.box = {{box[0].load(order), box[1].load(order), box[2].load(order)},
                     {box[3].load(order), box[4].load(order), box[5].load(order)}};
        child.part = parts[side].load(order);
        child.height = heights[side].load(order);
        return child;
    }
    template <std::memory_order order>
    void Store(int side, const Child& child)
    {
        for (int i = 0; i < 3; ++i) {
            boxes[side][i].store(child.box.min[i], order);
            boxes[side][i + 3].store(child.box.max[i], order);
        }
        parts[side].store(child.part, order);
        heights[side].store(uint16_t(child.height), order);
    }

    std::atomic<uint32_t> changes = 0; // odd while a child changes: read them again
    std::array<std::atomic<uint16_t>, 2> heights{};
    std::array<std::array<std::atomic<float>, 6>, 2> boxes{};
    std::array<std::atomic<BVHPart*>, 2> parts{};
    const bool in_pieces = false;
};
static_assert(sizeof(BVHNode) <= 88); // there is nearly one for each leaf
static_assert(std::is_trivially_destructible_v<BVHNode>);

BVH::BVH() : top(std::make_unique<BVHNode>()) {}

// ── Changing the tree ──

void BVH::AddObject(std::shared_ptr<BVHNodeBase> new_object)
{
    const Child leaf = Enter(std::move(new_object));
    if (leaves > 1)
        Pair(FindSibling(leaf.box), leaf);
    else
        top->Replace(nullptr, leaf);
}

// Whoever gets it back puts it into the tree.
BVH::Child BVH::Enter(std::shared_ptr<BVHNodeBase> new_object)
{
    BVHNodeBase* object = new_object.get();
    const BBox& box = object->box;
    if (!IsFinite(box.min) || !IsFinite(box.max))
        throw std::invalid_argument("the index takes no box that isn't finite: " + box.ToString());
    if (object->bvh_parent)
        throw std::logic_error("the leaf is in a tree already");
    while (object->insertions == std::numeric_limits<uint16_t>::max()) {
        retired.Collect(); // an old search holds them all up
        std::this_thread::yield();
    }
    if (object->insertions++ == 0)
        object->in_tree = std::move(new_object);
    ++leaves;
    return AsChild(*object);
}

BVH::Child BVH::AsChild(BVHNodeBase& leaf)
{
    Child child;
    child.box = leaf.box;
    child.part = &leaf;
    return child;
}

void BVH::Pair(const Child& sibling, const Child& subtree)
{
    BVHNode* parent = most_recent_node = sibling.part->bvh_parent;
    auto* node = BVHNode::New(sibling, subtree);
    parent->Replace(sibling.part, node->AsChild());
    if (node->Overhang() > MAX_OVERHANG)
        node = Lift(node);
    UpdateBounds(node->bvh_parent);
    retired.Collect();
}

// Split in the middle of their longest extent, which takes one look at each leaf. Where that leaves
// most of them on one side, half go to either, so that no branch gets long.
BVH::Child BVH::Balanced(std::span<Centered> leaves)
{
    if (leaves.size() == 1)
        return AsChild(*leaves.front().leaf);
    BBoxBuilder centers;
    for (const Centered& leaf : leaves)
        centers.Add(leaf.center);
    const engine::Vector3 size = centers.GetBBox().max - centers.GetBBox().min;
    const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
    const float middle = centers.GetBBox().min[axis] + size[axis] / 2;
    const auto second = std::partition(leaves.begin(), leaves.end(), [=](const Centered& leaf) {
        return leaf.center[axis] < middle;
    });
    size_t split = second - leaves.begin();
    if (3 * std::min(split, leaves.size() - split) < leaves.size()) {
        split = leaves.size() / 2;
        std::nth_element(leaves.begin(), leaves.begin() + split, leaves.end(),
                         [axis](const Centered& a, const Centered& b) {
                             return a.center[axis] != b.center[axis]
                                        ? a.center[axis] < b.center[axis]
                                        : a.order < b.order;
                         });
    }
    const Child left = Balanced(leaves.first(split)), right = Balanced(leaves.subspan(split));
    return BVHNode::New(left, right)->AsChild();
}

// The node to pair a new leaf with.
BVH::Child BVH::FindSibling(const BBox& box)
{
    const BVHNode* start = most_recent_node;
    while (start && start->bvh_parent && !start->InParent().box.Contains(box))
        start = start->bvh_parent;
    Child node = start && start->bvh_parent ? start->InParent() : top->Own().left;

    const float own_cost = SA(box.max - box.min);
    while (!node.IsLeaf()) {
        const auto [left, right] = static_cast<BVHNode*>(node.part)->Own();
        const bool in_left = left.box.Contains(box), in_right = right.box.Contains(box);
        bool go_left;
        if (in_left || in_right) {
            go_left = in_left && in_right ? !_NextRandomBit() : in_left;
        } else {
            const engine::Vector3 left_size = left.box.max - left.box.min,
                                  right_size = right.box.max - right.box.min,
                                  left_grown = BBox::SizeOfUnion(left.box, box),
                                  right_grown = BBox::SizeOfUnion(right.box, box);
            const float cost_left = SA(right_size) + SA(left_grown),
                        cost_right = SA(left_size) + SA(right_grown);
            if (own_cost + SA(BBox::SizeOfUnion(left.box, right.box)) <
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

// Refits boxes and heights from the node upwards, as far as anything changes.
void BVH::UpdateBounds(BVHNode* node)
{
    for (; node->bvh_parent; node = node->bvh_parent) {
        if (node->Overhang() > MAX_OVERHANG) {
            node = Lift(node);
            continue;
        }
        const Child known = node->InParent();
        Child now = node->AsChild();
        if (NearlyEqual(now.box, known.box)) {
            if (now.height == known.height)
                return;
            now.box = known.box;
        }
        node->bvh_parent->Replace(node, now);
    }
}

// ((a b) c) becomes (a (b c)), where a is the tallest of the three. Searches in the old nodes
// finish there; returns the new upper one.
BVHNode* BVH::Lift(BVHNode* node)
{
    auto [tall, c] = node->Own();
    if (tall.height < c.height)
        std::swap(tall, c);
    auto* tall_node = static_cast<BVHNode*>(tall.part);
    auto [a, b] = tall_node->Own();
    if (a.height < b.height)
        std::swap(a, b);

    BVHNode* parent = node->bvh_parent;
    auto* lower = BVHNode::New(b, c);
    auto* upper = BVHNode::New(a, lower->AsChild());
    parent->Replace(node, upper->AsChild());

    most_recent_node = nullptr; // may be one of the two
    for (BVHNode* old : {node, tall_node})
        retired.Add(old, BVHNode::Free);
    return upper;
}

void BVH::RemoveObject(BVHNodeBase& old_object)
{
    BVHNode* parent = old_object.bvh_parent;
    if (!parent)
        return;
    --leaves;
    most_recent_node = nullptr;
    old_object.bvh_parent = nullptr;
    if (parent == top.get()) {
        parent->Replace(&old_object, {});
    } else {
        const auto [left, right] = parent->Own();
        BVHNode* grandparent = parent->bvh_parent;
        grandparent->Replace(parent, left.part == &old_object ? right : left);
        UpdateBounds(grandparent);
        retired.Add(parent, BVHNode::Free);
    }
    retired.Add(&old_object, [](void* leaf) { Release(static_cast<BVHNodeBase*>(leaf)); });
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
    std::vector<Child> rest{top->Own().left};
    while (!rest.empty()) {
        const Child node = rest.back();
        rest.pop_back();
        if (!node.part)
            continue; // the tree is empty
        node.part->bvh_parent = nullptr;
        if (node.IsLeaf()) {
            Release(&node.As<BVHNodeBase>());
        } else {
            auto* own = static_cast<BVHNode*>(node.part);
            const auto [left, right] = own->Own();
            rest.insert(rest.end(), {left, right});
            BVHNode::Free(own);
        }
    }
}

int BVH::Height() const
{
    const Child root = top->Own().left;
    return root.part ? root.height : -1;
}

int BVH::Random(int limit)
{
    // Splitmix: small, fast, and every bit is as good as the next.
    uint64_t r = random += 0x9E3779B97F4A7C15;
    r = (r ^ r >> 30) * 0xBF58476D1CE4E5B9;
    r = (r ^ r >> 27) * 0x94D049BB133111EB;
    return static_cast<int>((r >> 32) * static_cast<uint64_t>(limit) >> 32);
}

void BVH::ObjectsAdder::AddObjects(int count, FunctionRef<std::shared_ptr<BVHNodeBase>(int)> getter)
{
    // Each search goes into all trees that meet there. Since each is larger than all before it,
    // they stay few.
    constexpr int MANY = 1000, VERY_MANY = 10'000;
    if (count < MANY || size_t(count) < tree.leaves)
        return AddScattered(count, getter);

    Pieces::Use pieces(count > VERY_MANY);
    std::vector<Centered> entered;
    ReserveLarge(entered, count);
    std::exception_ptr refused; // costs only that leaf
    for (int i = 0; i < count; ++i)
        try {
            if (auto leaf = getter(i)) {
                BVHNodeBase* const object = leaf.get();
                tree.Enter(std::move(leaf));
                entered.push_back({object->box.Center(), i, object});
            }
        } catch (...) {
            refused = std::current_exception();
        }
    if (!entered.empty()) {
        const Child subtree = Balanced(entered), all = tree.top->Own().left;
        if (all.part)
            tree.Pair(all, subtree);
        else
            tree.top->Replace(nullptr, subtree);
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
    for (int64_t a = tree.Random(count);; a = (2 * a + 1) % count) {
        if (auto leaf = getter(_ao_rng[a]))
            tree.AddObject(std::move(leaf));
        if (--count == 0)
            return;
        _ao_rng[a] = _ao_rng[count];
    }
}

// ── Searching ──

std::optional<BBox> BVH::GetBounds() const
{
    const Child root = top->VolatileRead().left;
    return root.part ? std::optional(root.box) : std::nullopt;
}

std::shared_ptr<BVHNodeBase> BVH::Locate(float distance_max, DistanceToNode locator) const
{
    SearchSection searching;
    const Child root = top->VolatileRead().left;
    if (!root.part || (root.IsLeaf() && !(locator(root, distance_max) < distance_max)))
        return nullptr;
    BVHPart *node = root.part, *nearest = root.IsLeaf() ? node : nullptr;
    HeapQ<BVHPart*> nearest_first;
    // Each leaf that goes in is nearer than those before, so that only the last one can come out.
    while (node != nearest) {
        const auto children = static_cast<BVHNode*>(node)->VolatileRead();
        for (const Child* child : {&children.left, &children.right}) {
            const float distance = locator(*child, distance_max);
            if (!(distance < distance_max))
                continue;
            nearest_first.Push(distance, child->part);
            if (child->IsLeaf()) {
                distance_max = distance;
                nearest = child->part;
            } else {
                static_cast<BVHNode*>(child->part)->Prefetch();
            }
        }
        if (nearest_first.Empty())
            return nullptr;
        node = nearest_first.Pop();
    }
    return static_cast<BVHNodeBase*>(node)->in_tree;
}

void BVH::LocateSelect(SelectNode locator) const
{
    SearchSection searching;
    const Child root = top->VolatileRead().left;
    if (!root.part)
        return;
    if (root.IsLeaf()) {
        locator(root);
        return;
    }
    std::vector<BVHNode*> rest{static_cast<BVHNode*>(root.part)};
    while (!rest.empty()) {
        const auto [left, right] = rest.back()->VolatileRead();
        rest.pop_back();
        const std::optional<bool> enter_right = locator(right);
        if (!enter_right)
            return;
        const std::optional<bool> enter_left = locator(left);
        if (!enter_left)
            return;
        if (*enter_right && !right.IsLeaf()) {
            rest.push_back(static_cast<BVHNode*>(right.part));
            rest.back()->Prefetch();
        }
        if (*enter_left && !left.IsLeaf())
            rest.push_back(static_cast<BVHNode*>(left.part));
    }
}
