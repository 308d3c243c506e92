/*
 * Serves a cloud's files from memory and notes which paths were pinged and which were read, so a
 * test can check what was asked for and in what order. DataOf wraps such a reader, or none, in a
 * fixed description. On top of that, trees are grown by hand with AddChild and walked with
 * ForEachNode.
 */
#pragma once
// Clouds from memory, and nodes made by hand.

#include <atomic>
#include <functional>

#include <gmock/gmock.h>

#include "core/RunTest.h"
#include "peers/PointCloud.h"
#include "pointcloud/CloudLoader.h"

class FilesInMemory : public IPointCloudReader { // any thread
public:
    explicit FilesInMemory(peers::StoredCloud files) : files(std::move(files)) {}

    // The path is noted first, so reads that throw or find nothing are listed too. A missing file
    // gives empty bytes.
    RawBytes ReadAllBytes(const std::string& path, bool ping_only) override
    {
        std::lock_guard hold(lock);
        (ping_only ? pings : reads).push_back(path);
        if (ping_only)
            return {};
        if (path == broken)
            throw std::runtime_error(path + " can't be read");
        auto found = files.find(path);
        return found == files.end() ? RawBytes() : RawBytes(found->second);
    }
    void WhenArrived(const std::string& path, std::function<void()> then) override
    {
        // The lock is free again before then runs, so then may call this reader itself.
        ReadAllBytes(path, true);
        then();
    }
    void GotData(const std::string&, const std::string&, const RawBytes&) override {}
    void Close() override {}
    std::string Name() const override { return "FilesInMemory"; }

    const peers::StoredCloud files;
    // Set it before other threads read, as the lock doesn't cover the assignment.
    std::string broken; // this one throws
    std::vector<std::string> Reads() const
    {
        std::lock_guard hold(lock);
        return reads;
    }
    std::vector<std::string> Pings() const
    {
        std::lock_guard hold(lock);
        return pings;
    }

private:
    mutable std::mutex lock; // guards both
    std::vector<std::string> pings, reads;
};

inline std::shared_ptr<PointCloudMetaData> DataOf(std::shared_ptr<IPointCloudReader> reader)
{
    auto data = std::make_shared<PointCloudMetaData>();
    data->octreeDir = "data";
    data->boundingBox = data->tightBoundingBox = {0, 0, 0, 8, 8, 8};
    data->pointAttributes = {"POSITION_CARTESIAN", "COLOR_PACKED"};
    data->scale = 0.001;
    data->hierarchyStepSize = 5;
    data->cloudReader = std::move(reader);
    return data;
}

// The digit k, 0 to 7, is added to the parent's name. The parent owns the child, and one already
// in that place is destroyed.
inline Node& AddChild(Node& parent, int k)
{
    auto& child = parent.children[size_t(k)];
    child =
        std::make_unique<Node>(parent.name + char('0' + k), parent.metaData,
                               CloudLoader::calculateBoundingBox(parent.boundingBox, k), &parent);
    return *child;
}

inline NodePoints Points(size_t count)
{
    return {std::vector<engine::Vector3>(count), std::vector<std::array<uint8_t, 4>>(count)};
}

inline void ForEachNode(Node& node, const std::function<void(Node&)>& see)
{
    see(node);
    for (const auto& child : node.children)
        if (child)
            ForEachNode(*child, see);
}
