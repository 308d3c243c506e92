#include "geometry/FreeLater.h"

#include <vector>

void FreeLater(std::shared_ptr<const void> owned)
{
    if (!owned)
        return;
    thread_local std::vector<std::shared_ptr<const void>>* waiting = nullptr;
    if (waiting) {
        waiting->push_back(std::move(owned));
        return;
    }
    std::vector<std::shared_ptr<const void>> mine;
    waiting = &mine;
    owned.reset();
    while (!mine.empty()) {
        owned = std::move(mine.back());
        mine.pop_back();
        owned.reset();
    }
    waiting = nullptr;
}
