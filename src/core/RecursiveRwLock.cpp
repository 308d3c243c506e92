/*
 * Lets readers in by an atomic count while no writer is about, and by a mutex and a condition
 * variable otherwise. Each thread lists the locks it reads, so that nested reading touches
 * neither. A writer sets CLOSED, which sends new readers to the mutex, and waits until the count
 * is zero; the last reader to leave wakes it. Reading within writing is counted apart and never
 * enters the list.
 */
#include "core/RecursiveRwLock.h"

#include <algorithm>
#include <stdexcept>
#include <utility>
#include <vector>

// ── What this thread reads ──

namespace {

struct Reading {
    const RecursiveRwLock* lock;
    int depth;
};
thread_local std::vector<Reading> readings; // two at most, as a rule

// The pointer goes into the vector, so it holds only until the next push or pop.
Reading* Mine(const RecursiveRwLock* lock)
{
    auto found = std::find_if(readings.begin(), readings.end(),
                              [lock](const Reading& reading) { return reading.lock == lock; });
    return found == readings.end() ? nullptr : &*found;
}

} // namespace

bool RecursiveRwLock::HeldForReading() const
{
    return Mine(this) || HeldForWriting();
}

// ── Readers ──

bool RecursiveRwLock::TryEnter()
{
    uint32_t now = readers.load(std::memory_order_relaxed);
    // A failed exchange loads `now` again, so CLOSED is checked anew before each try.
    while (!(now & CLOSED))
        if (readers.compare_exchange_weak(now, now + 1, std::memory_order_acquire))
            return true;
    return false;
}

void RecursiveRwLock::lock_shared()
{
    // Nested reading goes ahead even when CLOSED is set. If it waited for a writer, that writer
    // would be waiting for this very thread.
    if (auto* mine = Mine(this)) {
        ++mine->depth;
        return;
    }
    readings.reserve(readings.size() + 1); // so that nothing can fail once the lock is taken
    if (!TryEnter()) {
        std::unique_lock hold(inner);
        if (WritesAlready()) {
            ++read_in_write_depth;
            return;
        }
        auto may_start = [this] { return write_depth == 0 && waiting_writers == 0; };
        if (!may_start()) {
            // If LetReadersIn runs during the wait, admissions moves on from `since`, and this
            // reader may pass although writers wait. It has then been moved from waiting_readers
            // to admitted_readers, so it must leave that count instead.
            const unsigned since = admissions;
            ++waiting_readers;
            changed.wait(hold,
                         [&] { return may_start() || (write_depth == 0 && admissions != since); });
            --(admissions == since ? waiting_readers : admitted_readers);
        }
        // Still under the mutex, so no writer can see the reader gone from admitted_readers but
        // not yet in `readers`.
        ++readers;
    }
    readings.push_back({this, 1});
}

bool RecursiveRwLock::try_lock_shared()
{
    if (auto* mine = Mine(this)) {
        ++mine->depth;
        return true;
    }
    readings.reserve(readings.size() + 1);
    if (TryEnter()) {
        readings.push_back({this, 1});
        return true;
    }
    std::lock_guard hold(inner);
    if (!WritesAlready())
        return false;
    ++read_in_write_depth;
    return true;
}

void RecursiveRwLock::unlock_shared()
{
    if (auto* mine = Mine(this)) {
        if (--mine->depth > 0)
            return;
        *mine = readings.back();
        readings.pop_back();
        // fetch_sub gives the count before: CLOSED + 1 means the last reader left while a writer
        // waits. Without the mutex below, the notification could fall between that writer's check
        // and its sleep, and be lost.
        if (readers.fetch_sub(1, std::memory_order_release) != CLOSED + 1)
            return;
        { // A writer is either asleep by now or will still look.
            std::lock_guard hold(inner);
        }
        changed.notify_all();
        return;
    }
    std::lock_guard hold(inner);
    if (!WritesAlready() || read_in_write_depth == 0)
        throw std::logic_error("RecursiveRwLock: unlocked by a thread that doesn't read");
    --read_in_write_depth;
}

// ── Writers ──

bool RecursiveRwLock::WritesAlready() const
{
    return write_depth > 0 && writer == std::this_thread::get_id();
}

bool RecursiveRwLock::HeldForWriting() const
{
    std::lock_guard hold(inner);
    return WritesAlready();
}

void RecursiveRwLock::StartWriting()
{
    writer = std::this_thread::get_id();
    write_depth = 1;
}

void RecursiveRwLock::lock()
{
    std::unique_lock hold(inner);
    if (WritesAlready()) {
        ++write_depth;
        return;
    }
    if (Mine(this))
        throw std::logic_error("RecursiveRwLock: writing within reading");
    // The count holds back readers that reach the mutex, CLOSED those that would come in by the
    // atomic alone.
    ++waiting_writers;
    readers |= CLOSED;
    changed.wait(hold, [this] { return MayWrite(); });
    --waiting_writers;
    StartWriting();
}

bool RecursiveRwLock::try_lock()
{
    std::lock_guard hold(inner);
    if (WritesAlready()) {
        ++write_depth;
        return true;
    }
    if (Mine(this))
        throw std::logic_error("RecursiveRwLock: writing within reading");
    if (write_depth > 0)
        return false;
    uint32_t now = readers;
    // Only the number of readers matters here. CLOSED may be set already for a waiting writer,
    // which this call then overtakes.
    do
        if (now & ~CLOSED)
            return false;
    while (!readers.compare_exchange_weak(now, CLOSED));
    StartWriting();
    return true;
}

void RecursiveRwLock::unlock()
{
    std::unique_lock hold(inner);
    if (!WritesAlready())
        throw std::logic_error("RecursiveRwLock: unlocked by a thread that doesn't write");
    if (write_depth == 1 && read_in_write_depth > 0)
        throw std::logic_error("RecursiveRwLock: writing ended before the reading within it");
    if (--write_depth > 0)
        return;
    writer = {};
    // With writers waiting, CLOSED stays, so that new readers can't slip in ahead of them.
    if (waiting_writers == 0)
        readers &= ~CLOSED;
    hold.unlock();
    changed.notify_all();
}

void RecursiveRwLock::LetReadersIn()
{
    std::unique_lock hold(inner);
    if (!WritesAlready() || write_depth > 1 || read_in_write_depth > 0)
        throw std::logic_error("RecursiveRwLock: only a writer that holds it once lets readers in");
    if (waiting_readers == 0)
        return;
    // With three waiting, admitted_readers grows by 3. Readers that come later see the new
    // admissions as their `since` and stay out. Another writer may also get its turn before this
    // one resumes, so the guarded data must be fit to read and may have changed afterwards.
    admitted_readers += std::exchange(waiting_readers, 0); // those of another writer may still wait
    ++admissions;
    write_depth = 0;
    writer = {};
    ++waiting_writers;
    changed.notify_all();
    changed.wait(hold, [this] { return admitted_readers == 0 && MayWrite(); });
    --waiting_writers;
    StartWriting();
}
