#pragma once
// Where the edges of one entity stream stand, found by their id and walked in their order. Ids
// mostly run on from each other, so a plain table finds them; if they don't, a hash does.

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "core/HugePages.h"

class SourceEdges {
public:
    struct Place { // there are millions: what the edge looks like is read again in the stream
        std::size_t rawpos;
        int id;
        bool may_stand_alone;
    };

    // Room for so many. Memory that isn't written to costs nothing.
    void Reserve(std::size_t count) { ReserveLarge(edges, count); }
    void Add(const Place& edge) { edges.push_back(edge); }
    // After the last Add. Of edges with the same id the last one counts, at the place of the first.
    void Index();

    // ── After that, on any thread ──

    const Place* Find(std::int64_t id) const; // null when missing
    void UseInFace(const Place& edge)
    {
        in_face[&edge - edges.data()].store(true, std::memory_order_relaxed);
    }
    template <class F>
    void ForEachAlone(F see) const
    {
        for (std::size_t i = 0; i < edges.size(); i++)
            if (edges[i].may_stand_alone && !in_face[i])
                see(edges[i]);
    }

private:
    std::vector<Place> edges;
    std::vector<std::atomic<bool>> in_face; // by place in `edges`
    std::int64_t first_id = 0;
    std::vector<int> table; // place in `edges` + 1, by id - first_id
    std::unordered_map<std::int64_t, int> scattered;
};
