/*
 * Checks two queues between threads. TwoEndedQueue passes items in order from many producers to
 * one consumer, who takes them over in batches; BoundedSizeQueue makes a producer wait while the
 * queued sizes exceed a limit. Calls that may block run on a thread of their own through Call, so
 * a test can see that they wait, release them and collect the result. Closing must wake whoever
 * waits and let go of what is queued.
 */
#include <future>
#include <thread>

#include <gtest/gtest.h>

#include "core/BoundedSizeQueue.h"
#include "core/TwoEndedQueue.h"

namespace {

struct Measured : IBoundedSizeQueueMeasurable {
    explicit Measured(int64_t size) : size(size) {}
    int64_t SizeEstimate() const override { return size; }
    // Atomic because a test changes it while a producer's thread is inside the queue.
    std::atomic<int64_t> size;
};
using Item = std::shared_ptr<Measured>;

// A call on a thread of its own, and whether it has returned. A test that hangs here has failed.
template <class F>
class Call {
public:
    explicit Call(F call) : result(std::async(std::launch::async, std::move(call))) {}
    // True if the call is still running after 50 ms, so each check that expects waiting costs that
    // long.
    bool Waits() const { return result.wait_for(std::chrono::milliseconds(50)) != READY; }
    // The future gives its result once, so call this a single time.
    auto Get() { return result.get(); }

private:
    static constexpr auto READY = std::future_status::ready;
    mutable std::future<std::invoke_result_t<F>> result;
};

} // namespace

TEST(TwoEndedQueue, KeepsTheOrderAcrossBatches)
{
    TwoEndedQueue<int> queue;
    EXPECT_EQ(queue.TryPeek(), nullptr);
    for (int item : {1, 2, 3})
        queue.Enqueue(item);
    EXPECT_EQ(queue.BlockDequeue(), 1);
    // Arrives while 2 and 3 of the earlier batch are still unread, and must come after them.
    queue.Enqueue(4);
    EXPECT_EQ(*queue.TryPeek(), 2);
    for (int item : {2, 3, 4})
        EXPECT_EQ(queue.BlockDequeue(), item);
    EXPECT_EQ(queue.TryPeek(), nullptr);
}

TEST(TwoEndedQueue, CarriesFromManyThreadsToOne)
{
    constexpr int PRODUCERS = 4, EACH = 5000;
    TwoEndedQueue<std::pair<int, int>> queue;
    std::vector<std::thread> producers;
    for (int producer = 0; producer < PRODUCERS; ++producer)
        producers.emplace_back([&queue, producer] {
            for (int i = 0; i < EACH; ++i)
                queue.Enqueue({producer, i});
        });
    std::array<int, PRODUCERS> next{};
    for (int i = 0; i < PRODUCERS * EACH; ++i) {
        const auto [producer, number] = queue.BlockDequeue().value();
        // Order is promised per producer only, so each has its own counter.
        ASSERT_EQ(number, next[producer]++);
    }
    for (auto& producer : producers)
        producer.join();
}

TEST(TwoEndedQueue, CloseWakesTheConsumerAndFreesWhatIsQueued)
{
    TwoEndedQueue<std::shared_ptr<int>> queue;
    Call consumer([&] { return queue.BlockDequeue(); });
    EXPECT_TRUE(consumer.Waits());
    queue.Close();
    EXPECT_EQ(consumer.Get(), std::nullopt);

    TwoEndedQueue<std::shared_ptr<int>> full;
    const auto taken = std::make_shared<int>(1), queued = std::make_shared<int>(2);
    full.Enqueue(taken);
    full.TryPeek(); // now it is the consumer's
    full.Enqueue(queued);
    full.Close();
    // Only the test's own pointer is left: Close itself freed the item that the consumer had not
    // taken over.
    EXPECT_EQ(queued.use_count(), 1);
    EXPECT_EQ(taken.use_count(), 2) << "another thread must not free the consumer's batch";
    // The consumer's own next call frees its batch. The item in it is dropped, not delivered.
    EXPECT_EQ(full.BlockDequeue(), std::nullopt);
    EXPECT_EQ(taken.use_count(), 1);
    EXPECT_FALSE(full.Enqueue(queued));
    EXPECT_EQ(queued.use_count(), 1);
}

TEST(TwoEndedQueue, FreesOutsideItsLock)
{
    // What is queued may own something that uses the queue once more when it ends.
    struct Last {
        TwoEndedQueue<std::shared_ptr<Last>>& queue;
        ~Last() { queue.Enqueue(nullptr); }
    };
    TwoEndedQueue<std::shared_ptr<Last>> queue;
    // The temporary Last ends with this statement and enqueues a null as well, so two items are
    // waiting when the queue closes.
    queue.Enqueue(std::make_shared<Last>(Last{queue}));
    // Were the item freed under the lock, its destructor would wait in Enqueue for the lock its
    // own thread holds, and Get would never return.
    Call closing([&] { queue.Close(); });
    closing.Get();
}

TEST(BoundedSizeQueue, HoldsTheProducerBackWhileMoreThanTheLimitIsQueued)
{
    BoundedSizeQueue<Item> queue(100);
    // Two times 50 just reaches the limit of 100, which does not yet block.
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(queue.LockEnqueue(std::make_shared<Measured>(50)));
    // The item goes in first and the caller waits afterwards: 170 are queued, then 120, and at 70
    // the call returns.
    Call producer([&] { return queue.LockEnqueue(std::make_shared<Measured>(70)); });
    EXPECT_TRUE(producer.Waits());
    queue.LockNonBlockingDequeue(); // 120 left
    EXPECT_TRUE(producer.Waits());
    queue.LockNonBlockingDequeue();
    EXPECT_TRUE(producer.Get());
    EXPECT_EQ(queue.LockNonBlockingDequeue().value()->SizeEstimate(), 70);
    EXPECT_EQ(queue.LockNonBlockingDequeue(), std::nullopt);
}

TEST(BoundedSizeQueue, CountsAnItemWithTheSizeItCameWith)
{
    BoundedSizeQueue<Item> queue(100);
    const auto item = std::make_shared<Measured>(150);
    Call producer([&] { return queue.LockEnqueue(item); });
    EXPECT_TRUE(producer.Waits());
    // The queue must take off the 150 it added. Taking off 10 would leave 140 counted in an empty
    // queue and the producer waiting for ever.
    item->size = 10;
    EXPECT_EQ(queue.LockNonBlockingDequeue(), item);
    EXPECT_TRUE(producer.Get());
}

TEST(BoundedSizeQueue, CloseWakesTheProducer)
{
    BoundedSizeQueue<Item> queue(100);
    Call producer([&] { return queue.LockEnqueue(std::make_shared<Measured>(150)); });
    EXPECT_TRUE(producer.Waits());
    queue.Close();
    // False although the item had gone in: the closed queue has dropped it.
    EXPECT_FALSE(producer.Get());
    EXPECT_FALSE(queue.LockEnqueue(std::make_shared<Measured>(1)));
    EXPECT_EQ(queue.LockNonBlockingDequeue(), std::nullopt);
}
