/*
 * Checks the order in which the queues hand out elements and what they do when empty or asked for
 * something they lack. The heap is run through thousands of random steps next to a plain list that
 * repeats each one, and the rest are short fixed cases.
 */
#include <algorithm>
#include <random>

#include <gmock/gmock.h>

#include "pointcloud/PriorityQueue.h"
#include "pointcloud/Queues.h"

using testing::ElementsAre;

TEST(HeapPriorityQueue, HandsOutTheHighestOfWhatIsLeft)
{
    // Without a seed the sequence is the same in every run, so a failure can be repeated.
    std::mt19937 random;
    HeapPriorityQueue<double, int> queue;
    std::vector<std::pair<double, int>> expected; // what is in it
    auto highest = [&] { return std::ranges::max(expected).first; };
    for (int i = 0; i < 5000; ++i) {
        const double priority = double(random() % 1000) / 10;
        // Half the cases add and half take away, so the queue stays small and also runs empty at
        // times.
        switch (random() % 4) {
        case 0:
        case 1:
            queue.Enqueue(i, priority);
            expected.emplace_back(priority, i);
            break;
        case 2:
            if (!expected.empty()) {
                // A copy, because the entry itself is erased below. Elements are unique, so just
                // one pair goes.
                const auto gone = expected[random() % expected.size()];
                if (random() % 2)
                    queue.Remove(gone.second);
                else
                    queue.Remove(gone.second, gone.first);
                std::erase(expected, gone);
            }
            break;
        case 3:
            if (!expected.empty()) {
                EXPECT_EQ(queue.MaxPriority(), highest());
                const auto [element, taken] = queue.DequeueWithPriority();
                // Priorities can be equal, and which of the equals comes first is left open. Only
                // the priority is compared, and then the pair must have been in the list.
                EXPECT_EQ(taken, highest());
                EXPECT_EQ(std::erase(expected, std::pair(taken, element)), 1u);
            }
        }
        ASSERT_EQ(queue.Count(), expected.size());
    }
}

TEST(HeapPriorityQueue, IsReadInOrderAndStaysAsItIs)
{
    HeapPriorityQueue<int, char> queue;
    EXPECT_THROW(queue.Dequeue(), std::out_of_range);
    for (const auto& [element, priority] : {std::pair('c', 3), {'a', 1}, {'b', 2}})
        queue.Enqueue(element, priority);
    std::string read;
    auto each = queue.GetEnumerator();
    EXPECT_THROW(each.Current(), std::out_of_range);
    while (each.MoveNext())
        read += each.Current();
    each.Reset();
    each.MoveNext();
    // "cba" from the full pass, then "c" again after the reset. The count shows that reading took
    // nothing out.
    EXPECT_EQ(read + each.Current(), "cbac");
    EXPECT_EQ(queue.Count(), 3u);
}

TEST(RandomAccessQueue, LetsElementsGoFromItsMiddle)
{
    RandomAccessQueue<int> queue;
    EXPECT_THROW(queue.Dequeue(), std::out_of_range);
    for (const int i : {1, 2, 3})
        queue.Enqueue(i);
    queue.Remove(2);
    EXPECT_THROW(queue.Remove(2), std::invalid_argument);
    EXPECT_EQ(queue.Dequeue(), 1);
    EXPECT_EQ(queue.Dequeue(), 3);
    EXPECT_TRUE(queue.IsEmpty());
}

TEST(ThreadSafeQueue, HandsOutTheOldest)
{
    ThreadSafeQueue<int> queue;
    queue.Enqueue(1);
    queue.Enqueue(2);
    EXPECT_THAT(queue.Snapshot(), ElementsAre(1, 2));
    EXPECT_EQ(queue.Dequeue(), 1);
    // Empty is an ordinary answer for TryDequeue but an error for Dequeue.
    EXPECT_EQ(queue.TryDequeue(), 2);
    EXPECT_EQ(queue.TryDequeue(), std::nullopt);
    EXPECT_THROW(queue.Dequeue(), std::out_of_range);
}
