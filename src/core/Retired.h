#pragma once
// Frees what was taken out of a structure that other threads search without a lock, as soon as no
// search can be in it any more. A search costs two stores to a place of its own thread, so any
// number of threads search side by side.

#include <cstdint>
#include <deque>

// Open while its thread searches; may be nested.
class SearchSection {
public:
    SearchSection();
    ~SearchSection();
    SearchSection(const SearchSection&) = delete;
    SearchSection& operator=(const SearchSection&) = delete;
};

// What one structure has taken out. Belongs to the thread that changes the structure.
class Retired {
public:
    using Free = void (*)(void* thing);

    Retired() = default;
    Retired(const Retired&) = delete;
    Retired& operator=(const Retired&) = delete;
    ~Retired(); // frees the rest: no search may be running in the structure

    void Add(void* thing, Free free) { things.push_back({thing, free, 0}); } // no longer reachable
    void Collect();                                                          // frees what it can

private:
    struct Thing {
        void* thing;
        Free free;
        uint64_t era; // searches that began later can't reach it; 0: not known yet
    };
    std::deque<Thing> things;
};
