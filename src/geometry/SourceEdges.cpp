#include "geometry/SourceEdges.h"

#include <algorithm>

void SourceEdges::Index()
{
    if (edges.empty())
        return;
    auto [lowest, highest] = std::minmax_element(edges.begin(), edges.end(),
                                                 [](auto& a, auto& b) { return a.id < b.id; });
    first_id = lowest->id;
    const std::int64_t range = std::int64_t{highest->id} - first_id + 1;
    if (range < std::int64_t(edges.size()) * 4 + 1024) {
        ReserveLarge(table, range);
        table.resize(range);
    }

    std::size_t kept = 0;
    for (std::size_t i = 0; i < edges.size(); i++) {
        int& place = table.empty() ? scattered[edges[i].id] : table[edges[i].id - first_id];
        if (place == 0) {
            edges[kept] = edges[i];
            place = static_cast<int>(++kept);
        } else {
            edges[place - 1] = edges[i];
        }
    }
    edges.resize(kept, edges.front());
    in_face = std::vector<std::atomic<bool>>(kept);
}

const SourceEdges::Place* SourceEdges::Find(std::int64_t id) const
{
    int place = 0;
    if (!table.empty()) {
        if (id >= first_id && id - first_id < std::int64_t(table.size()))
            place = table[id - first_id];
    } else if (auto found = scattered.find(id); found != scattered.end()) {
        place = found->second;
    }
    return place == 0 ? nullptr : &edges[place - 1];
}
