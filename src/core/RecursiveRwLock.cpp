#include "core/RecursiveRwLock.h"

#include <algorithm>
#include <stdexcept>
#include <utility>

RecursiveRwLock::Reader* RecursiveRwLock::FindMine()
{
    const auto me = std::this_thread::get_id();
    auto found = std::find_if(readers.begin(), readers.end(),
                              [me](const Reader& reader) { return reader.thread == me; });
    return found == readers.end() ? nullptr : &*found;
}

bool RecursiveRwLock::MayWrite() const
{
    return write_depth == 0 && readers.empty();
}

bool RecursiveRwLock::MayStartReading() const
{
    return write_depth == 0 && waiting_writers == 0;
}

void RecursiveRwLock::lock()
{
    std::unique_lock hold(inner);
    const auto me = std::this_thread::get_id();
    if (write_depth == 0 || writer != me) {
        if (FindMine())
            throw std::logic_error("RecursiveRwLock: writing within reading");
        ++waiting_writers;
        changed.wait(hold, [this] { return MayWrite(); });
        --waiting_writers;
        writer = me;
    }
    ++write_depth;
}

bool RecursiveRwLock::try_lock()
{
    std::lock_guard hold(inner);
    const auto me = std::this_thread::get_id();
    if (write_depth == 0 || writer != me) {
        if (FindMine())
            throw std::logic_error("RecursiveRwLock: writing within reading");
        if (!MayWrite())
            return false;
        writer = me;
    }
    ++write_depth;
    return true;
}

void RecursiveRwLock::unlock()
{
    std::unique_lock hold(inner);
    if (write_depth == 0 || writer != std::this_thread::get_id())
        throw std::logic_error("RecursiveRwLock: unlocked by a thread that doesn't write");
    if (write_depth == 1 && read_in_write_depth > 0)
        throw std::logic_error("RecursiveRwLock: writing ended before the reading within it");
    if (--write_depth > 0)
        return;
    writer = {};
    hold.unlock();
    changed.notify_all();
}

void RecursiveRwLock::LetReadersIn()
{
    std::unique_lock hold(inner);
    const auto me = std::this_thread::get_id();
    if (write_depth != 1 || writer != me || read_in_write_depth > 0)
        throw std::logic_error("RecursiveRwLock: only a writer that holds it once lets readers in");
    if (waiting_readers == 0)
        return;
    admitted_readers = std::exchange(waiting_readers, 0);
    ++admissions;
    write_depth = 0;
    writer = {};
    ++waiting_writers;
    changed.notify_all();
    changed.wait(hold, [this] { return admitted_readers == 0 && MayWrite(); });
    --waiting_writers;
    writer = me;
    write_depth = 1;
}

void RecursiveRwLock::TakeForReading(Reader* mine)
{
    if (mine)
        ++mine->depth;
    else
        readers.push_back({std::this_thread::get_id(), 1});
}

void RecursiveRwLock::lock_shared()
{
    std::unique_lock hold(inner);
    if (write_depth > 0 && writer == std::this_thread::get_id()) {
        ++read_in_write_depth;
        return;
    }
    if (!FindMine() && !MayStartReading()) {
        const unsigned since = admissions;
        ++waiting_readers;
        changed.wait(
            hold, [&] { return MayStartReading() || (write_depth == 0 && admissions != since); });
        --(admissions == since ? waiting_readers : admitted_readers);
    }
    TakeForReading(FindMine());
}

bool RecursiveRwLock::try_lock_shared()
{
    std::lock_guard hold(inner);
    if (write_depth > 0 && writer == std::this_thread::get_id()) {
        ++read_in_write_depth;
        return true;
    }
    auto* mine = FindMine();
    if (!mine && !MayStartReading())
        return false;
    TakeForReading(mine);
    return true;
}

void RecursiveRwLock::unlock_shared()
{
    std::unique_lock hold(inner);
    if (write_depth > 0 && writer == std::this_thread::get_id() && read_in_write_depth > 0) {
        --read_in_write_depth;
        return;
    }
    auto* mine = FindMine();
    if (!mine)
        throw std::logic_error("RecursiveRwLock: unlocked by a thread that doesn't read");
    if (--mine->depth > 0)
        return;
    *mine = readers.back();
    readers.pop_back();
    hold.unlock();
    changed.notify_all();
}

bool RecursiveRwLock::HeldForWriting() const
{
    std::lock_guard hold(inner);
    return write_depth > 0 && writer == std::this_thread::get_id();
}

bool RecursiveRwLock::HeldForReading() const
{
    std::lock_guard hold(inner);
    const auto me = std::this_thread::get_id();
    if (write_depth > 0)
        return writer == me;
    return std::any_of(readers.begin(), readers.end(),
                       [me](const Reader& reader) { return reader.thread == me; });
}
