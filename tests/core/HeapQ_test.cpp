/*
 * Checks the order in which a heap gives out its values, for different keys and for equal ones.
 */
#include "core/HeapQ.h"

#include <gtest/gtest.h>

TEST(HeapQ, HandsOutTheSmallestKeyFirst)
{
    HeapQ<char> heap;
    EXPECT_EQ(heap.PushPop(3, 'x'), 'x');
    heap.Push(3, 'c');
    heap.Push(1, 'a');
    heap.Push(2, 'b');
    EXPECT_EQ(heap.PushPop(0, 'x'), 'x');
    // A new key equal to the smallest comes straight back and leaves the heap as it was; key 5
    // goes in and pushes out 'a', whose key is 1.
    EXPECT_EQ(heap.PushPop(1, 'x'), 'x');
    EXPECT_EQ(heap.PushPop(5, 'd'), 'a');
    EXPECT_EQ(heap.FirstKey(), 2);
    std::string order;
    while (!heap.Empty())
        order += heap.Pop();
    EXPECT_EQ(order, "bcd");
    EXPECT_THROW(heap.Pop(), std::out_of_range);
    EXPECT_THROW(heap.FirstKey(), std::out_of_range);
}

// Saved files list components in this order, so it must never change.
TEST(HeapQ, EqualKeysLeaveInTheHeapsOwnOrder)
{
    HeapQ<int> heap;
    for (int i = 0; i < 10; ++i)
        heap.Push(1, i);
    std::vector<int> order;
    while (!heap.Empty())
        order.push_back(heap.Pop());
    EXPECT_EQ(order, (std::vector{0, 2, 6, 9, 8, 5, 7, 4, 1, 3}));
}
