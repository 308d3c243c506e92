#pragma once
// The profile edges of all placed groups, a block for each group. The geometry thread registers and
// unregisters; the main thread reads when it brings the GPU up to date.

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "render/GpuLayouts.h"

class ProfileBlocks {
public:
    struct EdgesBlock {
        std::vector<ProfileEdge> static_edges;
        std::vector<ProfileCandidate> dynamic_edges;
    };

    int Register(EdgesBlock block); // returns a number from 1 on
    void Unregister(int number);
    template <class F>
    void Change(int number, F change)
    {
        std::lock_guard hold(lock);
        change(blocks.at(number - 1));
        changed = true;
    }

    template <class F>
    void ForEach(F see) const
    {
        std::lock_guard hold(lock);
        for (const EdgesBlock& block : blocks)
            see(block);
    }

    std::atomic<bool> changed = false; // since the main thread last read

private:
    mutable std::mutex lock;
    std::vector<EdgesBlock> blocks;
    std::vector<int> free_numbers;
};
