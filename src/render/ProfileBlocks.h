#pragma once
// The profile edges of all placed groups, in two lists: those that are always drawn, and candidates
// of which each camera draws some. Only the geometry thread changes them; the main thread reads
// when it brings the GPU up to date.

#include <atomic>
#include <functional>
#include <mutex>
#include <vector>

#include "render/DenseList.h"
#include "render/GpuLayouts.h"

class ProfileBlocks {
public:
    struct EdgesBlock { // of one group
        std::vector<ProfileEdge> static_edges;
        std::vector<ProfileCandidate> dynamic_edges;
    };

    int Register(const EdgesBlock& block); // returns a number from 1 on
    void Unregister(int number);
    // Takes out what `goes` says yes to, asked with an edge's first end and the way to its second,
    // and adds `found`.
    using Question = std::function<bool(engine::Vector3 v1, engine::Vector3 v2_minus_v1)>;
    void Renew(int number, const Question& goes, const EdgesBlock& found);

    // Calls `read` with both lists. False: they are being changed.
    template <class F>
    bool TryRead(F read)
    {
        std::unique_lock hold(lock, std::try_to_lock);
        if (hold)
            read(static_edges, dynamic_edges);
        return bool(hold);
    }

    std::atomic<bool> changed = false; // since the main thread last read

private:
    struct Block {
        std::vector<int> static_ids, dynamic_ids;
    };
    std::vector<Block> blocks;
    std::vector<int> free_numbers;

    std::mutex lock; // for the lists
    DenseList<ProfileEdge> static_edges;
    DenseList<ProfileCandidate> dynamic_edges;

    void Add(Block& block, const EdgesBlock& edges);
    void Remove(const std::vector<int>& static_ids, const std::vector<int>& dynamic_ids);
};
