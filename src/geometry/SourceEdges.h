#pragma once
// Where the edges of one entity stream stand, found by their id and walked in their order. Ids
// mostly run on from each other, so a plain table finds them; if they don't, a hash does.

#include <cstddef>
#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

class SourceEdges {
public:
    struct Place { // there are millions: what the edge looks like is read again in the stream
        size_t rawpos;
        int id;
        bool may_stand_alone;
        bool in_face; // atomic while faces are read
    };

    // So many places, in the order of the stream. Each is set once, by any thread; none: it is left
    // out.
    void Resize(size_t new_count);
    void Set(size_t i, const std::optional<Place>& edge)
    {
        edges[i] = edge.value_or(Place{LEFT_OUT, 0, false, false});
    }
    // After that. Of edges with the same id the last one counts, at the place of the first.
    void Index();

    // ── After that, on any thread ──

    const Place* Find(int64_t id) const; // null when missing
    void UseInFace(const Place& edge)
    {
        // The headset's library has no std::atomic_ref, and places are copied.
        __atomic_store_n(&edges[&edge - edges.get()].in_face, true, __ATOMIC_RELAXED);
    }
    template <class F>
    void ForEachAlone(F see) const
    {
        for (size_t i = 0; i < count; i++)
            if (edges[i].may_stand_alone && !edges[i].in_face)
                see(edges[i]);
    }

private:
    static constexpr size_t LEFT_OUT = std::numeric_limits<size_t>::max();

    std::unique_ptr<Place[]> edges; // not cleared, for there are millions
    size_t count = 0;
    int64_t first_id = 0;
    std::vector<int> table; // place in `edges` + 1, by id - first_id
    std::unordered_map<int64_t, int> scattered;
};
