#pragma once
// Many readers or one writer, and whoever holds the lock may take it again: reading within reading,
// reading and writing within writing. Writing within reading throws, since it could only wait for
// itself. A waiting writer holds back new readers, but not those that read already.
//
// The names are those of the standard library, so that std::shared_lock and std::unique_lock guard
// it. Both must end on the thread that took them.

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>

class RecursiveRwLock {
public:
    void lock();
    bool try_lock();
    void unlock();
    // For a writer with much to do: whoever waits to read gets in, then the writer goes on. Locking
    // anew wouldn't do: the writer is there first.
    void LetReadersIn();
    void lock_shared();
    bool try_lock_shared(); // never waits
    void unlock_shared();

    bool HeldForWriting() const; // by this thread
    bool HeldForReading() const; // by this thread; true for its writer too

private:
    bool TryEnter();
    bool WritesAlready() const; // this thread
    bool NobodyReads() const { return (readers & ~CLOSED) == 0; }
    bool MayWrite() const { return write_depth == 0 && NobodyReads(); }
    void StartWriting();

    // How many threads read. As long as no writer holds the lock or waits for it, readers come and
    // go by this number alone; CLOSED sends them to the mutex.
    static constexpr uint32_t CLOSED = 1u << 31;
    std::atomic<uint32_t> readers = 0;

    mutable std::mutex inner; // guards all that follows; held for a few instructions only
    std::condition_variable changed;
    std::thread::id writer;
    int write_depth = 0;
    int read_in_write_depth = 0;
    int waiting_writers = 0;
    int waiting_readers = 0;
    int admitted_readers = 0; // have waited, and go in before the writer that let them
    unsigned admissions = 0;
};
