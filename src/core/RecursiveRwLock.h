#pragma once
// Many readers or one writer, and whoever holds the lock may take it again: reading within reading,
// reading and writing within writing. Writing within reading throws, since it could only wait for
// itself. A waiting writer holds back new readers, but not those that read already.
//
// The names are those of the standard library, so that std::shared_lock and std::unique_lock guard
// it. Both must end on the thread that took them.

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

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
    struct Reader {
        std::thread::id thread;
        int depth;
    };
    Reader* FindMine();
    bool MayWrite() const;
    bool MayStartReading() const;
    void TakeForReading(Reader* mine);

    mutable std::mutex inner; // guards all that follows; held for a few instructions only
    std::condition_variable changed;
    std::vector<Reader> readers; // a handful at most
    std::thread::id writer;
    int write_depth = 0;
    int read_in_write_depth = 0;
    int waiting_writers = 0;
    int waiting_readers = 0;
    int admitted_readers = 0; // have waited, and go in before the writer that let them
    unsigned admissions = 0;
};
