#pragma once
// Elements without gaps, so that the GPU draws exactly the first N of them: what goes is replaced
// by the last one. Each is known by an id, which it keeps. The list notes in which of its parts
// something has changed, for only these must be sent.

#include <limits>

#include "render/PagedList.h"

template <class... Columns>
class DenseList {
public:
    int Add(const Columns&... values) // ids start at 1, and are used again
    {
        int id = free_id;
        if (id != 0) {
            free_id = places[id];
        } else {
            id = int(places.size());
            places.push_back(OUTSIDE);
        }
        PutBack(id, values...);
        return id;
    }
    void Remove(int id)
    {
        if (IsInside(id))
            TakeOut(id);
        places[id] = free_id;
        free_id = id;
    }

    // For a while, in which the id stays its own.
    void TakeOut(int id)
    {
        const int i = places[id], last = items.Count() - 1;
        items.BlockMoveLeft(last, i, 1);
        places[items.template Item<ID>(i)] = i;
        places[id] = OUTSIDE;
        items.SetCountToLowerValue(last);
        if (i != last)
            changed[i / PART] = true;
    }
    void PutBack(int id, const Columns&... values)
    {
        const int i = items.Append();
        Set(i, std::index_sequence_for<Columns...>(), values...);
        items.template Item<ID>(i) = id;
        places[id] = i;
        if (int(changed.size()) <= i / PART)
            changed.resize(i / PART + 1);
        changed[i / PART] = true;
    }
    bool IsInside(int id) const { return places[id] != OUTSIDE; }

    template <int C>
    const auto& Get(int id) const
    {
        return items.template Item<C>(places[id]);
    }
    template <int C>
    auto& Change(int id)
    {
        changed[places[id] / PART] = true;
        return items.template Item<C>(places[id]);
    }

    const PagedList<Columns..., int>& Items() const { return items; }
    struct Run { // of elements in one page
        int first, count;
        int Page() const { return first >> PAGE_SHIFT; }
    };
    std::vector<Run> TakeChanged() // since the last call; what lay behind the end is left out
    {
        std::vector<Run> runs;
        const int end = items.Count();
        for (int first = 0; first < end; first += PART) {
            if (!changed[first / PART])
                continue;
            if (runs.empty() || runs.back().first + runs.back().count < first ||
                runs.back().Page() != first >> PAGE_SHIFT)
                runs.push_back({first, 0});
            runs.back().count += std::min(PART, end - first);
        }
        changed.assign((end + PART - 1) / PART, false);
        return runs;
    }
    void ChangeAll() { changed.assign(changed.size(), true); } // as TakeChanged will see it

private:
    static constexpr int ID = sizeof...(Columns);
    static constexpr int PART = 256; // elements; a page has many
    static constexpr int OUTSIDE = std::numeric_limits<int>::min();

    PagedList<Columns..., int> items; // the last column: their ids
    std::vector<int> places{0};       // by id; of a free one, the next free id
    int free_id = 0;                  // 0: none
    std::vector<bool> changed;        // by part

    template <size_t... C>
    void Set(int i, std::index_sequence<C...>, const Columns&... values)
    {
        ((items.template Item<C>(i) = values), ...);
    }
};
