#pragma once
// Where the edges of one entity stream stand, found by their id and walked in their order. Ids
// mostly run on from each other, so a plain table finds them; if they don't, a hash does.

#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <vector>

class SourceEdges {
public:
    struct Place { // there are millions: what the edge looks like is read again in the stream
        std::size_t rawpos;
        int id;
        bool used; // in a face, or not to be shown by itself
    };

    // Room for so many. Memory that isn't written to costs nothing.
    void Reserve(std::size_t count) { edges.reserve(count); }
    void Add(const Place& edge) { edges.push_back(edge); }
    // After the last Add. Of edges with the same id the last one counts, at the place of the first.
    void Index();
    Place* Find(std::int64_t id); // null when missing
    const std::vector<Place>& All() const { return edges; }

private:
    std::vector<Place> edges;
    std::int64_t first_id = 0;
    std::vector<int> table; // place in `edges` + 1, by id - first_id
    std::unordered_map<std::int64_t, int> scattered;
};
