#include "core/BVH.h"

#include <random>
#include <thread>

#include <gtest/gtest.h>

using engine::Vector3;

namespace {

struct Leaf : BVHNodeBase {
    int number;
    std::shared_ptr<int> alive;

    Leaf(int number, const BBox& box, std::shared_ptr<int> alive = nullptr)
        : BVHNodeBase(box), number(number), alive(std::move(alive))
    {
    }
};

int Number(const BVHNodeBase& leaf)
{
    return static_cast<const Leaf&>(leaf).number;
}
int Number(const BVH::Child& leaf)
{
    return leaf.As<Leaf>().number;
}

std::shared_ptr<Leaf> CubeAt(int number, Vector3 at, float size = 0.005f)
{
    return std::make_shared<Leaf>(number, BBox(at, at + size));
}

auto DistanceTo(Vector3 point, int* asked = nullptr)
{
    return [=](const BVH::Child& node, float) {
        if (asked)
            ++*asked;
        return node.bbox().SqrDistance(point);
    };
}

std::vector<int> AllLeaves(const BVH& tree)
{
    std::vector<int> numbers;
    tree.LocateSelect([&](const BVH::Child& node) {
        if (node.IsLeaf())
            numbers.push_back(Number(node));
        return true;
    });
    std::sort(numbers.begin(), numbers.end());
    return numbers;
}

constexpr float FAR = std::numeric_limits<float>::infinity();

} // namespace

TEST(BVH, StaysFlatWhateverTheOrder)
{
    struct Case {
        const char* what;
        Vector3 size;
        std::function<Vector3(int)> place;
        int max_height = 75, count = 20000;
    };
    for (const Case& c : {
             Case{"side by side", Vector3(0.005f), [](int i) { return Vector3(i * 0.005f, 0, 0); },
                  60, 100000},
             Case{"from right to left", Vector3(0.005f),
                  [](int i) { return Vector3(i * -0.005f, 0, 0); }},
             Case{
                 "edges in a row", {0.005f, 0, 0}, [](int i) { return Vector3(i * 0.005f, 0, 0); }},
             Case{"all at one place", Vector3(0.005f), [](int) { return Vector3(1); }},
             Case{"points at one place", Vector3(0), [](int) { return Vector3(1); }},
             Case{"a wall, row by row", Vector3(0.005f),
                  [](int i) { return Vector3(i % 300 * 0.005f, i / 300 * 0.005f, 0); }},
             Case{"ever farther apart", Vector3(0.005f),
                  [](int i) { return Vector3(std::pow(1.0005f, float(i)), 0, 0); }},
         }) {
        BVH tree;
        for (int i = 0; i < c.count; ++i) {
            const Vector3 at = c.place(i);
            tree.AddObject(std::make_shared<Leaf>(i, BBox(at, at + c.size)));
        }
        EXPECT_LE(tree.Height(), c.max_height) << c.what;
        if (c.place(0) == c.place(1))
            continue;
        int asked = 0;
        auto found = tree.Locate(FAR, DistanceTo(c.place(c.count / 3) + c.size / 2.0f, &asked));
        EXPECT_EQ(Number(*found), c.count / 3) << c.what;
        EXPECT_LT(asked, 100) << c.what;
    }
}

TEST(BVH, AgreesWithAskingEachLeaf)
{
    std::mt19937 random(1);
    auto number = [&](int limit) { return static_cast<int>(random() % limit); };
    auto point = [&] { return Vector3(number(1000), number(1000), number(1000)) * 0.01f; };
    BVH tree;
    std::vector<std::shared_ptr<Leaf>> leaves;
    for (int step = 0; step < 5000; ++step) {
        if (step == 500 || step == 2500) { // more than are there: a balanced tree of their own
            const int first = static_cast<int>(leaves.size()), count = step == 500 ? 1200 : 3000;
            for (int i = 0; i < count; ++i)
                leaves.push_back(
                    std::make_shared<Leaf>(10 * step + i, BBox::Union(point(), point())));
            BVH::ObjectsAdder(tree).AddObjects(count, [&](int i) { return leaves[first + i]; });
        } else if (!leaves.empty() && number(5) < 2) {
            const int i = number(leaves.size());
            tree.RemoveObject(*leaves[i]);
            tree.RemoveObject(*leaves[i]); // a second time changes nothing
            leaves.erase(leaves.begin() + i);
        } else {
            leaves.push_back(std::make_shared<Leaf>(step, BBox::Union(point(), point())));
            tree.AddObject(leaves.back());
        }
        if (step % 50)
            continue;
        const Vector3 p = point() * 2.0f;
        auto found = tree.Locate(FAR, DistanceTo(p));
        float nearest = FAR;
        std::vector<int> numbers;
        for (const auto& leaf : leaves) {
            nearest = std::min(nearest, leaf->bbox().SqrDistance(p));
            numbers.push_back(leaf->number);
        }
        std::sort(numbers.begin(), numbers.end());
        ASSERT_EQ(found ? found->bbox().SqrDistance(p) : FAR, nearest);
        ASSERT_EQ(AllLeaves(tree), numbers);
    }
}

TEST(BVH, FindsTheNearestLeafBehindAFartherBox)
{
    // A locator that knows more than boxes: the first leaf lies far away inside its box.
    BVH tree;
    for (int i = 0; i < 3; ++i)
        tree.AddObject(CubeAt(i, {i, 0, 0}));
    auto locator = [](const BVH::Child& node, float) {
        return node.IsLeaf() ? (Number(node) == 0 ? 9.0f : Number(node))
                             : node.bbox().SqrDistance(Vector3(0));
    };
    EXPECT_EQ(Number(*tree.Locate(FAR, locator)), 1);
    EXPECT_EQ(tree.Locate(1, locator), nullptr); // strictly nearer
}

TEST(BVH, SearchesOfOneLeafAndOfNone)
{
    BVH tree;
    auto asked_about = [&] {
        int count = 0;
        tree.LocateSelect([&](const BVH::Child&) { return ++count, true; });
        return count;
    };
    EXPECT_EQ(tree.Locate(FAR, DistanceTo({})), nullptr);
    EXPECT_EQ(asked_about(), 0);
    EXPECT_FALSE(tree.GetBounds());

    auto a = CubeAt(1, {1, 0, 0}, 1), b = CubeAt(2, {5, 0, 0}, 1);
    tree.AddObject(a);
    EXPECT_EQ(tree.Locate(1, DistanceTo({})), nullptr);
    EXPECT_EQ(tree.Locate(1.1f, DistanceTo({})), a);
    EXPECT_EQ(asked_about(), 1);
    tree.AddObject(b);
    EXPECT_EQ(tree.GetBounds(), BBox({1, 0, 0}, {6, 1, 1}));
    tree.RemoveObject(*a);
    EXPECT_EQ(tree.GetBounds(), b->bbox());
    tree.PendingRemoveObject(b);
    EXPECT_TRUE(tree.GetBounds());
    tree.FlushPendingRemoves();
    EXPECT_FALSE(tree.GetBounds());
}

TEST(BVH, ALocatorCanEndTheSearch)
{
    BVH tree;
    for (int i = 0; i < 100; ++i)
        tree.AddObject(CubeAt(i, {i, 0, 0}));
    int asked = 0;
    tree.LocateSelect([&](const BVH::Child&) -> std::optional<bool> {
        if (++asked == 5)
            return std::nullopt;
        return true;
    });
    EXPECT_EQ(asked, 5);
}

TEST(BVH, RefusesBoxesThatAreNotFinite)
{
    BVH tree;
    tree.AddObject(CubeAt(0, {}));
    for (float bad : {std::nanf(""), FAR, -FAR})
        EXPECT_THROW(tree.AddObject(CubeAt(1, {0, bad, 0})), std::invalid_argument);
    EXPECT_EQ(AllLeaves(tree), std::vector{0});
}

TEST(BVH, KeepsARemovedLeafUntilTheSearchesAreOver)
{
    auto alive = std::make_shared<int>();
    BVH tree;
    for (int i = 0; i < 3; ++i)
        tree.AddObject(std::make_shared<Leaf>(i, BBox(Vector3(i), Vector3(i + 1)), alive));
    EXPECT_EQ(alive.use_count(), 4);
    tree.LocateSelect([&](const BVH::Child& node) {
        if (node.IsLeaf()) {
            auto leaf = node.Shared<Leaf>();
            tree.RemoveObject(*leaf);
            leaf->SetBBox(BBox(Vector3(7), Vector3(8)));
            tree.AddObject(leaf);
            tree.RemoveObject(*leaf);
            EXPECT_EQ(Number(node), leaf->number);
        }
        EXPECT_EQ(alive.use_count(), 4);
        return true;
    });
    tree.AddObject(CubeAt(9, {}));
    tree.RemoveObject(*tree.Locate(FAR, DistanceTo({})));
    EXPECT_EQ(alive.use_count(), 1);
    {
        BVH other;
        other.AddObject(std::make_shared<Leaf>(0, BBox(), alive));
        other.AddObject(std::make_shared<Leaf>(1, BBox(), alive));
        EXPECT_EQ(alive.use_count(), 3);
    }
    EXPECT_EQ(alive.use_count(), 1);
}

TEST(BVH, AdderInsertsEachLeafOnce)
{
    BVH tree;
    BVH::ObjectsAdder adder(tree);
    std::vector<int> expected;
    for (int count : {1, 2, 5, 1000, 0, 7}) {
        adder.AddObjects(count, [&](int i) { return i == 3 ? nullptr : CubeAt(i, {i, 0, 0}); });
        for (int i = 0; i < count; ++i)
            if (i != 3)
                expected.push_back(i);
    }
    std::sort(expected.begin(), expected.end());
    EXPECT_EQ(AllLeaves(tree), expected);
    EXPECT_LT(tree.Height(), 20) << "most came at once";
}

TEST(BVH, AdderTakesLeavesThatShareAPlace)
{
    for (int at_each : {2, 3, 5, 3000}) {
        BVH tree;
        BVH::ObjectsAdder(tree).AddObjects(
            3000, [&](int i) { return CubeAt(i, {float(i / at_each), 0, 0}); });
        EXPECT_EQ(AllLeaves(tree).size(), 3000u) << at_each << " at each place";
        EXPECT_LE(tree.Height(), 20) << at_each << " at each place";
    }
}

TEST(BVH, SearchesSeeNoHalfChange)
{
    // Leaves below 1000 stay, the others come and go. Every fifth stands in a row, so that nodes
    // are lifted all the time.
    constexpr int STAYING = 1000;
    BVH tree;
    std::mt19937 random(2);
    auto place = [&](int i) {
        return i % 5 ? Vector3(random() % 1000, random() % 1000, random() % 1000) * 0.01f
                     : Vector3(i * 0.01f, 0, 0);
    };
    std::vector<Vector3> places;
    for (int i = 0; i < STAYING; ++i) {
        places.push_back(place(i));
        tree.AddObject(CubeAt(i, places.back()));
    }

    std::atomic<bool> done = false;
    std::atomic<int> searches = 0, wrong = 0;
    auto search = [&](unsigned seed) {
        std::mt19937 random(seed);
        while (!done) {
            int seen = 0;
            tree.LocateSelect([&](const BVH::Child& node) {
                const BBox box = node.bbox();
                if (node.IsLeaf())
                    seen += Number(node) < STAYING;
                if (!(box.min.x <= box.max.x) || (node.IsLeaf() && box.max.y - box.min.y > 0.006f))
                    ++wrong;
                return true;
            });
            const int i = random() % STAYING;
            auto found = tree.Locate(FAR, DistanceTo(places[i] + 0.0025f));
            if (seen != STAYING || !found || found->bbox().SqrDistance(places[i] + 0.0025f) > 0)
                ++wrong;
            ++searches;
        }
    };
    std::vector<std::thread> threads;
    for (unsigned seed = 0; seed < 3; ++seed)
        threads.emplace_back(search, seed);
    std::deque<std::shared_ptr<Leaf>> passing;
    for (int i = 0; i < 20000 || searches < 100; ++i) {
        passing.push_back(CubeAt(STAYING + i % 10000, place(i % 10000)));
        tree.AddObject(passing.back());
        if (passing.size() > 3000) {
            tree.RemoveObject(*passing.front());
            passing.pop_front();
        }
    }
    done = true;
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0);
}
