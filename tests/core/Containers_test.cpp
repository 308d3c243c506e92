/*
 * Checks the containers and small list helpers against results worked out by hand, and the ordered
 * set also against a plain vector. Each test builds its own containers, so none depends on
 * another. The main concerns are order, what counts as a change, and what happens at or beyond the
 * ends.
 */
#include <random>

#include <gtest/gtest.h>

#include "core/CheckFinite.h"
#include "core/Lists.h"
#include "core/OrderedMap.h"
#include "core/Vector3Bag.h"
#include "core/VersionedList.h"

using engine::Vector3;

TEST(VersionedList, VersionChangesWithTheContents)
{
    VersionedList<int> list;
    const auto empty = list.Version();
    EXPECT_TRUE(empty);
    list.Clear();
    EXPECT_EQ(list.Version(), empty) << "clearing an empty list is no change";

    auto seen = empty;
    // Compares with the version seen last and then remembers the new one, so each call judges just
    // the step before it.
    auto expect_change = [&](const char* what) {
        EXPECT_NE(list.Version(), seen) << what;
        seen = list.Version();
        EXPECT_EQ(list.Version(), seen) << "reading is no change";
    };
    list.AddRange({1, 2, 3});
    expect_change("AddRange");
    list.Sort();
    expect_change("Sort, though nothing moved");
    list.Set(0, 5);
    expect_change("Set");
    list.RemoveAt(1);
    expect_change("RemoveAt");
    EXPECT_EQ(list.ToArray(), (std::vector{5, 3}));
    // Two entries from index 1 would need three in the list, but only 5 and 3 are left.
    EXPECT_THROW(list.RemoveRange(1, 2), std::out_of_range);
}

TEST(Vector3Bag, FindsWhatLiesWithinOneCell)
{
    Vector3Bag<char> bag;
    bag.Add({0, 0, 0}, 'A');
    bag.Add({0, 0, 0}, 'B');
    const std::vector both{'B', 'A'}, none{char{}};
    struct Case {
        Vector3 query;
        size_t found;
    };
    // Along an axis, 0.000009 still finds both values and 0.000011 finds none, on either side of
    // zero.
    for (auto [query, found] : {Case{{0.000009f, 0, 0}, 2}, Case{{-0.000009f, 0, 0}, 2},
                                Case{{0.000011f, 0, 0}, 0}, Case{{0, 0, -0.000011f}, 0}})
        EXPECT_EQ(bag.EnumValues(query).size(), found) << query.x << ' ' << query.z;
    EXPECT_EQ(bag.EnumValues({0, 0, 0}), both) << "the newest first";

    auto any = [](char) { return true; };
    EXPECT_FALSE(bag.Remove({1, 0, 0}, any));
    // Negative zero has to lead to the same place as zero. The predicate accepts everything, so
    // the newest value, 'B', goes first.
    EXPECT_TRUE(bag.Remove({0, -0.0f, 0}, any));
    EXPECT_EQ(bag.EnumValues({0, 0, 0}), std::vector{'A'});
}

TEST(Vector3Bag, TellsEachValueOnceWhereCellsMerge)
{
    Vector3Bag<int> bag;
    // Floats near 500 lie about 0.00003 apart, more than the 0.00001 or so that a query reaches. A
    // step to a neighbouring cell can thus round back to the same coordinate, and the value must
    // still be told once.
    bag.Add({500, 500, 500}, 1);
    EXPECT_EQ(bag.EnumValues({500, 500, 500}).size(), 1u);
}

TEST(Lists, AnswerBeyondTheirEnds)
{
    std::vector<int> list{1, 2};
    EXPECT_EQ(Pop(list), 2);
    EXPECT_EQ(GetValueOrDefault(list, 0), 1);
    EXPECT_EQ(GetValueOrDefault(list, 1), 0);
    // A negative index counts as missing too and gives the default that was passed.
    EXPECT_EQ(GetValueOrDefault(list, -1, 7), 7);
    EXPECT_EQ(Pop(list), 1);
    EXPECT_THROW(Pop(list), std::out_of_range);
}

TEST(CheckFinite, RefusesNanAndInfinity)
{
    const float nan = std::nanf(""), infinity = std::numeric_limits<float>::infinity();
    EXPECT_TRUE(CheckFinite::IsFinite(std::numeric_limits<double>::max()));
    EXPECT_FALSE(CheckFinite::IsFinite(-infinity));
    EXPECT_TRUE(CheckFinite::IsFinite(Vector3(1, 2, 3)));
    EXPECT_FALSE(CheckFinite::IsFinite(Vector3(1, 2, nan)));
    EXPECT_TRUE(CheckFinite::IsFinite(std::span<const float>()));
}

TEST(OrderedMap, KeepsTheOrderOfFirstInsertion)
{
    OrderedMap<std::string, int> map{{"b", 1}, {"c", 2}, {"a", 3}};
    map.erase("c");
    // Erased and inserted anew, "c" moves to the end, whereas assigning to "b" keeps its first
    // place: b5, a3, c4.
    map["c"] = 4;
    map.insert_or_assign("b", 5);
    const auto copy = map;
    map.clear();
    std::string order;
    for (const auto& [key, value] : copy)
        order += key + std::to_string(value);
    EXPECT_EQ(order, "b5a3c4");
    EXPECT_EQ(copy.at("c"), 4);
    EXPECT_THROW(copy.at("d"), std::out_of_range);

    OrderedSet<int> set{3, 1, 2};
    EXPECT_FALSE(set.insert(1));
    const auto moved = std::move(set);
    EXPECT_EQ(std::vector<int>(moved.begin(), moved.end()), (std::vector{3, 1, 2}));
    EXPECT_TRUE(moved.contains(2));
}

TEST(OrderedSet, AgreesWithAListWhileEntriesComeAndGo)
{
    struct Crowded { // many share a hash
        // The 200 possible keys share 25 hashes, eight keys each, so lookups and erasures must
        // cope with collisions.
        size_t operator()(int key) const { return size_t(key / 8); }
    };
    // The fixed seed gives the same sequence in every run, so a failure can be repeated.
    std::mt19937 random(1);
    OrderedSet<int, Crowded> set;
    std::vector<int> list;
    for (int step = 0; step < 20'000; ++step) {
        const int key = int(random() % 200);
        const auto listed = std::find(list.begin(), list.end(), key);
        ASSERT_EQ(set.contains(key), listed != list.end());
        // Inserts in three of four steps during even thousands and in one of four during odd ones,
        // so that the set fills up and empties by turns.
        if (step / 1000 % 2 ? random() % 4 == 0 : random() % 4 != 0) {
            ASSERT_EQ(set.insert(key), listed == list.end());
            if (listed == list.end())
                list.push_back(key);
        } else {
            ASSERT_EQ(set.erase(key), size_t(listed != list.end()));
            std::erase(list, key);
        }
        // Compares the order as well as the contents, after every step.
        ASSERT_TRUE(std::equal(set.begin(), set.end(), list.begin(), list.end()));
    }
}
