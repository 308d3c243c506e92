/*
 * Checks a read-write lock that its holder may take again. Short-lived threads probe what others
 * could get at a given moment, since the holder itself would be let in. Further tests cover
 * misuse, which throws, the preference for a waiting writer over new readers, and LetReadersIn, by
 * which a writer lets readers pass between two steps. The threaded tests share a plain counter, so
 * a failure to exclude shows up as a wrong sum or a data race.
 */
#include "core/RecursiveRwLock.h"

#include <atomic>
#include <shared_mutex>
#include <thread>

#include <gtest/gtest.h>

namespace {

// What another thread gets at this moment.
bool OthersMayRead(RecursiveRwLock& lock)
{
    bool got = false;
    std::thread([&] {
        // Holds belong to a thread, so the probe must release the lock before its thread ends.
        got = lock.try_lock_shared();
        if (got)
            lock.unlock_shared();
    }).join();
    return got;
}

bool OthersMayWrite(RecursiveRwLock& lock)
{
    bool got = false;
    std::thread([&] {
        got = lock.try_lock();
        if (got)
            lock.unlock();
    }).join();
    return got;
}

} // namespace

TEST(RecursiveRwLock, MayBeTakenAgainByItsHolder)
{
    RecursiveRwLock lock;
    {
        std::unique_lock writing(lock);
        // A writer may read as well, and even write again inside that. Others stay out until the
        // outermost hold ends.
        std::shared_lock reading(lock);
        std::unique_lock writing_again(lock);
        EXPECT_FALSE(OthersMayRead(lock));
    }
    EXPECT_TRUE(OthersMayWrite(lock));

    std::shared_lock reading(lock);
    std::shared_lock reading_again(lock);
    EXPECT_TRUE(OthersMayRead(lock));
    // Going from reading to writing is refused: the writer would wait for all readers to leave,
    // itself included.
    EXPECT_THROW(lock.lock(), std::logic_error) << "it would wait for itself";
    EXPECT_THROW(lock.try_lock(), std::logic_error);
    reading.unlock();
    // One of the two read holds is left, which is enough to keep writers out.
    EXPECT_FALSE(OthersMayWrite(lock));
    reading_again.unlock();
    EXPECT_TRUE(OthersMayWrite(lock));
    EXPECT_THROW(lock.unlock_shared(), std::logic_error);
    EXPECT_THROW(lock.unlock(), std::logic_error);
}

TEST(RecursiveRwLock, WaitingWriterHoldsBackNewReadersOnly)
{
    RecursiveRwLock lock;
    lock.lock_shared();
    std::thread writer([&] {
        lock.lock();
        lock.unlock();
    });
    // Probes succeed as long as only this reader holds the lock; the first refusal shows that the
    // writer has queued up.
    while (OthersMayRead(lock)) // until the writer waits
        std::this_thread::yield();
    // This thread already reads, so it must get in despite the waiting writer. Otherwise each
    // would wait for the other.
    EXPECT_TRUE(lock.try_lock_shared());
    lock.lock_shared();
    // Three releases match the first lock, the try and the second lock. Only after the last can
    // the writer go on.
    for (int i = 0; i < 3; ++i)
        lock.unlock_shared();
    writer.join();
    EXPECT_TRUE(OthersMayRead(lock));
}

TEST(RecursiveRwLock, WritersExcludeEveryoneElse)
{
    RecursiveRwLock lock;
    int guarded = 0; // the thread checker watches it
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&, i] {
            for (int round = 0; round < 2000; ++round) {
                if (i == 0) {
                    std::unique_lock writing(lock);
                    ++guarded;
                } else {
                    std::shared_lock reading(lock);
                    EXPECT_LE(guarded, 2000);
                }
            }
        });
    for (auto& thread : threads)
        thread.join();
    EXPECT_EQ(guarded, 2000);
}

TEST(RecursiveRwLock, LetsWaitingReadersInBetweenTwoStepsOfAWriter)
{
    RecursiveRwLock lock;
    std::atomic<int> got_in = 0;
    std::vector<std::thread> readers;
    // Taken before the readers start, so they can get in only through LetReadersIn.
    std::unique_lock writing(lock);
    for (int i = 0; i < 4; i++)
        readers.emplace_back([&] {
            std::shared_lock reading(lock);
            ++got_in;
        });
    while (got_in < 4) // for ever, unless they get in
        lock.LetReadersIn();
    EXPECT_FALSE(OthersMayRead(lock)) << "the writer goes on";
    // Safe to join while still writing, because all four have had their turn by now.
    for (auto& reader : readers)
        reader.join();
}

TEST(RecursiveRwLock, SeveralWritersAndReadersTakeTurns)
{
    RecursiveRwLock lock;
    int guarded = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 6; ++i)
        threads.emplace_back([&, i] {
            for (int round = 0; round < 1000; ++round)
                if (i < 2) {
                    std::unique_lock writing(lock);
                    ++guarded;
                    // Others may enter here, writers' guarded data must therefore be consistent
                    // before the call.
                    lock.LetReadersIn();
                    ++guarded;
                } else if (i == 2) {
                    // The try may fail at any time, so this thread checks only when it got the
                    // lock.
                    if (std::unique_lock writing(lock, std::try_to_lock); writing)
                        EXPECT_LE(guarded, 4000);
                } else {
                    std::shared_lock reading(lock);
                    // Must succeed even if a writer has begun to wait since the first hold.
                    std::shared_lock again(lock);
                    EXPECT_LE(guarded, 4000);
                }
        });
    for (auto& thread : threads)
        thread.join();
    // Two writers, 1000 rounds, two steps each.
    EXPECT_EQ(guarded, 4000);
}
