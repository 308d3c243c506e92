#pragma once
// The edges of one entity stream, found by their id and walked in their order. Ids mostly run on
// from each other, so a plain table finds them; if they don't, a hash does.

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "core/Vector3d.h"

struct SourceEdge {
    int id;
    Vector3d pos1, pos2;
    std::int64_t extra_flag = 0;
    std::uint32_t normal1 = 0, normal2 = 0; // packed; of a smooth one
    bool hidden = false, soft = false, smooth = false;
    bool used_in_face = false; // or not to be shown by itself
};

class SourceEdges {
public:
    // Room for so many. Memory that isn't written to costs nothing.
    void Reserve(std::size_t count) { edges.reserve(count); }
    void Add(const SourceEdge& edge) { edges.push_back(edge); }
    // After the last Add. Of edges with the same id the last one counts, at the place of the first.
    void Index();
    SourceEdge* Find(std::int64_t id); // null when missing
    std::vector<SourceEdge>& All() { return edges; }

private:
    std::vector<SourceEdge> edges;
    std::int64_t first_id = 0;
    std::vector<int> table; // place in `edges` + 1, by id - first_id
    std::unordered_map<std::int64_t, int> scattered;
};
