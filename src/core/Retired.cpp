#include "core/Retired.h"

#include <algorithm>
#include <atomic>
#include <limits>

namespace {

// Counts on whenever something is retired.
constinit std::atomic<uint64_t> era = 1;

// One for each thread that searches. Never freed, but taken over by the next thread.
struct alignas(64) Searcher {
    std::atomic<uint64_t> since = 0; // the era in which its search began; 0: none is running
    std::atomic<bool> taken = true;
    int depth = 0;
    Searcher* next = nullptr;
};
constinit std::atomic<Searcher*> searchers = nullptr;

Searcher* ClaimSearcher()
{
    for (Searcher* s = searchers; s; s = s->next)
        if (bool free = false; s->taken.compare_exchange_strong(free, true))
            return s;
    auto* s = new Searcher;
    s->next = searchers;
    while (!searchers.compare_exchange_weak(s->next, s)) {
    }
    return s;
}

Searcher& OwnSearcher()
{
    struct Claim {
        Searcher* searcher = ClaimSearcher();
        ~Claim() { searcher->taken = false; }
    };
    thread_local Claim claim;
    return *claim.searcher;
}

} // namespace

// The two fences make sure that either the search finds a thing gone, or Collect finds the search.
SearchSection::SearchSection()
{
    Searcher& own = OwnSearcher();
    if (own.depth++ > 0)
        return;
    own.since.store(era.load(), std::memory_order_relaxed);
    std::atomic_thread_fence(std::memory_order_seq_cst);
}

SearchSection::~SearchSection()
{
    Searcher& own = OwnSearcher();
    if (--own.depth == 0)
        own.since.store(0, std::memory_order_release);
}

void Retired::Collect()
{
    if (things.empty())
        return;
    std::atomic_thread_fence(std::memory_order_seq_cst);
    if (things.back().era == 0) {
        const uint64_t now = era.fetch_add(1);
        for (auto thing = things.rbegin(); thing != things.rend() && thing->era == 0; ++thing)
            thing->era = now;
    }
    uint64_t oldest_search = std::numeric_limits<uint64_t>::max();
    for (Searcher* s = searchers; s; s = s->next)
        if (uint64_t since = s->since.load(std::memory_order_acquire))
            oldest_search = std::min(oldest_search, since);
    while (!things.empty() && things.front().era < oldest_search) {
        Thing thing = things.front();
        things.pop_front();
        thing.free(thing.thing);
    }
}

Retired::~Retired()
{
    for (const Thing& thing : things)
        thing.free(thing.thing);
}
