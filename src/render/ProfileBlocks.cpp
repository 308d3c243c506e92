#include "render/ProfileBlocks.h"

int ProfileBlocks::Register(EdgesBlock block)
{
    std::lock_guard hold(lock);
    int number;
    if (!free_numbers.empty()) {
        number = free_numbers.back();
        free_numbers.pop_back();
        blocks[number - 1] = std::move(block);
    } else {
        blocks.push_back(std::move(block));
        number = int(blocks.size());
    }
    changed = true;
    return number;
}

void ProfileBlocks::Unregister(int number)
{
    std::lock_guard hold(lock);
    blocks.at(number - 1) = {};
    free_numbers.push_back(number);
    changed = true;
}
