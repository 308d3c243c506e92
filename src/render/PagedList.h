#pragma once
// Parallel columns of elements in pages of 8192. A page is what is sent to the GPU at a time.
// References to elements hold until then: growing never moves one.

#include <algorithm>
#include <array>
#include <memory>
#include <tuple>
#include <vector>

#include "render/SharedPage.h"

constexpr int PAGE_SHIFT = 13;
constexpr int PAGE_SIZE = 1 << PAGE_SHIFT;
constexpr int PAGE_MASK = PAGE_SIZE - 1;

template <class... Columns>
class PagedList {
public:
    struct Page {
        std::tuple<std::array<Columns, PAGE_SIZE>...> columns{};
        template <int C>
        auto& Column()
        {
            return std::get<C>(columns);
        }
        template <int C>
        const auto& Column() const
        {
            return std::get<C>(columns);
        }
    };

    int Count() const { return count; }
    int PageCount() const { return int(pages.size()); }
    const Page& PageAt(int page) const { return pages[page].Read(); }
    // A column of a page from an element on, as it is now, for any thread.
    template <int C>
    std::shared_ptr<const uint8_t> Share(int page, int from) const
    {
        return pages[page].Share(&PageAt(page).template Column<C>()[from]);
    }
    // Elements of that page in use: whole pages, but for the last one.
    int CountInPage(int page) const { return std::clamp(count - page * PAGE_SIZE, 0, PAGE_SIZE); }

    template <int C>
    auto& Item(int i)
    {
        return std::get<C>(pages[i >> PAGE_SHIFT].Write().columns)[i & PAGE_MASK];
    }
    template <int C>
    const auto& Item(int i) const
    {
        return std::get<C>(PageAt(i >> PAGE_SHIFT).columns)[i & PAGE_MASK];
    }

    // Makes room for one more element and returns its index; the slot keeps what it held. Sets
    // `new_page` when a page had to be made.
    int Append(bool& new_page)
    {
        new_page = count == PageCount() * PAGE_SIZE;
        if (new_page)
            pages.push_back(SharedPage<Page>::New());
        return count++;
    }
    int Append()
    {
        bool new_page;
        return Append(new_page);
    }

    void SetCountToLowerValue(int new_count)
    {
        count = new_count;
        pages.resize((new_count + PAGE_MASK) >> PAGE_SHIFT);
    }

    // Moves `n` elements of all columns from `from` down to `to`; returns the end of where they
    // went.
    int BlockMoveLeft(int from, int to, int n)
    {
        while (n > 0) {
            int length =
                std::min({n, PAGE_SIZE - (from & PAGE_MASK), PAGE_SIZE - (to & PAGE_MASK)});
            MoveRun(from, to, length, std::index_sequence_for<Columns...>());
            n -= length;
            from += length;
            to += length;
        }
        return to;
    }

private:
    int count = 0;
    std::vector<SharedPage<Page>> pages;

    template <size_t... C>
    void MoveRun(int from, int to, int length, std::index_sequence<C...>)
    {
        auto& target = pages[to >> PAGE_SHIFT].Write().columns; // which may be the same page
        const auto& source = PageAt(from >> PAGE_SHIFT).columns;
        int first = from & PAGE_MASK, start = to & PAGE_MASK;
        // Towards lower addresses, so a forward copy is right when both lie in one page.
        (std::copy_n(std::get<C>(source).begin() + first, length,
                     std::get<C>(target).begin() + start),
         ...);
    }
};
