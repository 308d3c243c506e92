#include "geometry/SourceEdges.h"

#include <algorithm>

#include "core/HugePages.h"

void SourceEdges::Resize(size_t new_count)
{
    edges = std::make_unique_for_overwrite<Place[]>(new_count);
    UseHugePages(edges.get(), new_count * sizeof(Place));
    count = new_count;
}

void SourceEdges::Index()
{
    count = std::remove_if(edges.get(), edges.get() + count,
                           [](const Place& edge) { return edge.rawpos == LEFT_OUT; }) -
            edges.get();
    if (count == 0)
        return;
    auto [lowest, highest] = std::minmax_element(edges.get(), edges.get() + count,
                                                 [](auto& a, auto& b) { return a.id < b.id; });
    first_id = lowest->id;
    const int64_t range = int64_t{highest->id} - first_id + 1;
    if (range < int64_t(count) * 4 + 1024) {
        ReserveLarge(table, range);
        table.resize(range);
    }

    size_t kept = 0;
    for (size_t i = 0; i < count; i++) {
        int& place = table.empty() ? scattered[edges[i].id] : table[edges[i].id - first_id];
        if (place == 0) {
            edges[kept] = edges[i];
            place = static_cast<int>(++kept);
        } else {
            edges[place - 1] = edges[i];
        }
    }
    count = kept;
}

const SourceEdges::Place* SourceEdges::Find(int64_t id) const
{
    int place = 0;
    if (!table.empty()) {
        if (id >= first_id && id - first_id < int64_t(table.size()))
            place = table[id - first_id];
    } else if (auto found = scattered.find(id); found != scattered.end()) {
        place = found->second;
    }
    return place == 0 ? nullptr : &edges[place - 1];
}
