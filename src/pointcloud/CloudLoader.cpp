#include "pointcloud/CloudLoader.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <deque>
#include <unordered_set>

#include "engine/frame/Log.h"
#include "engine/platform/ByteReader.h"

using namespace engine;

PointCloudMetaData CloudLoader::LoadMetaData(std::shared_ptr<IPointCloudReader> reader,
                                             bool moveToOrigin)
{
    const RawBytes file = reader->ReadAllBytes("cloud.js", false);
    if (file.empty())
        throw BadRecord("The point cloud has no \"cloud.js\"");
    auto data = PointCloudMetaData::ReadFromJson(
        {reinterpret_cast<const char*>(file.data()), file.size()}, moveToOrigin);
    data.cloudReader = std::move(reader);
    return data;
}

std::string CloudLoader::PathOf(const Node& node, std::string_view ending)
{
    const size_t step = size_t(node.metaData->hierarchyStepSize);
    std::string path = node.metaData->octreeDir + "/r/";
    for (size_t at = 0; at + step <= node.name.size(); at += step)
        path += node.name.substr(at, step) + "/";
    return path + "r" + node.name + std::string(ending);
}

// ── The tree ──

namespace {

// Reads level by level: all files of one level are on their way before the first is awaited.
class HierarchyReader {
public:
    void ReadAll(Node& root)
    {
        std::vector<Node*> level{&root};
        asked.insert(&root);
        while (!level.empty()) {
            for (const Node* node : level)
                Read(*node, true);
            std::vector<Node*> next;
            for (Node* node : level)
                Describe(*node, Read(*node, false), next);
            level = std::move(next);
        }
        if (missing > 0)
            Log::Warning("The point cloud's tree is incomplete: files without content: " +
                         std::to_string(missing));
    }

private:
    static RawBytes Read(const Node& node, bool ping_only)
    {
        return node.metaData->cloudReader->ReadAllBytes(CloudLoader::PathOf(node, ".hrc"),
                                                        ping_only);
    }

    // A file lists nodes breadth first, from the one whose name it bears: five bytes each, which
    // children there are and how many points. The parents of its deepest nodes have files of their
    // own, which go on from there. They describe their first node again.
    void Describe(Node& first, const RawBytes& file, std::vector<Node*>& next)
    {
        constexpr size_t RECORD = 5;
        if (file.size() < RECORD)
            ++missing;
        std::deque<Node*> nodes{&first};
        for (size_t at = 0; at + RECORD <= file.size() && !nodes.empty(); at += RECORD) {
            Node& node = *nodes.front();
            nodes.pop_front();
            std::memcpy(&node.listed_points, file.data() + at + 1, sizeof node.listed_points);
            for (int k = 0; k < 8; ++k)
                if (file.data()[at] >> k & 1)
                    nodes.push_back(&Child(node, k));
        }
        for (Node* deepest : nodes)
            if (deepest->parent && asked.insert(deepest->parent).second)
                next.push_back(deepest->parent);
    }

    Node& Child(Node& parent, int k)
    {
        auto& child = parent.children[size_t(k)];
        if (child)
            return *child;
        if (++count > CloudLoader::MAX_NODES)
            throw BadRecord("The point cloud has too many nodes");
        if (parent.GetLevel() >= CloudLoader::MAX_LEVELS)
            throw BadRecord("The point cloud's tree is too deep");
        child = std::make_unique<Node>(parent.name + char('0' + k), parent.metaData,
                                       CloudLoader::calculateBoundingBox(parent.boundingBox, k),
                                       &parent);
        return *child;
    }

    size_t count = 1, missing = 0;
    std::unordered_set<const Node*> asked; // no file is read twice: a broken one would never end
};

} // namespace

BoundingBox CloudLoader::calculateBoundingBox(const BoundingBox& parent, int index)
{
    const Vector3d half = parent.Size() / 2;
    BoundingBox child = parent;
    auto halve = [&](int bit, double& low, double& high, double size) {
        if (index & bit)
            low += size;
        else
            high -= size;
    };
    halve(4, child.lx, child.ux, half.x);
    halve(2, child.lz, child.uz, half.z);
    halve(1, child.ly, child.uy, half.y);
    return child;
}

std::shared_ptr<Node> CloudLoader::LoadHierarchyOnly(std::shared_ptr<const PointCloudMetaData> data)
{
    const BoundingBox cube = data->boundingBox;
    auto root = std::make_shared<Node>("", std::move(data), cube);
    HierarchyReader().ReadAll(*root);
    return root;
}

// ── Points ──

namespace {

constexpr size_t USUAL_RECORD = 16;

// Other attributes may follow position and colour. Nothing says how long they are, but the tree
// says how many points the file holds.
size_t RecordSize(size_t file_size, const PointCloudMetaData& data, uint32_t listed_points)
{
    auto is_known = [](const std::string& name) {
        return name == "POSITION_CARTESIAN" || name == "COLOR_PACKED";
    };
    if (std::ranges::all_of(data.pointAttributes, is_known) || listed_points == 0 ||
        file_size % listed_points != 0)
        return USUAL_RECORD;
    return std::max(file_size / listed_points, USUAL_RECORD);
}

// Of bytes that follow each other in each record, or none.
const uint8_t* Find(const std::string& attribute, const RawBytes& file,
                    const PointCloudMetaData& data)
{
    size_t offset = 0;
    for (const std::string& name : data.pointAttributes) {
        if (name == attribute)
            return file.data() + offset;
        offset += name == "POSITION_CARTESIAN" ? 12 : name == "COLOR_PACKED" ? 3 : 0;
    }
    return nullptr;
}

inline uint32_t Word(const uint8_t* at)
{
    uint32_t word;
    std::memcpy(&word, at, sizeof word);
    return word;
}

} // namespace

NodePoints CloudLoader::Unpack(const RawBytes& file, const PointCloudMetaData& data,
                               uint32_t listed_points)
{
    static_assert(std::endian::native == std::endian::little);
    const size_t record = RecordSize(file.size(), data, listed_points);
    const size_t count = file.size() / record;
    NodePoints points;
    points.verticesToStore.resize(count);
    points.colorsToStore.resize(count);
    const uint8_t* position = Find("POSITION_CARTESIAN", file, data);
    const uint8_t* color = Find("COLOR_PACKED", file, data);
    const double scale = data.scale;
    Vector3* vertex = points.verticesToStore.data();
    auto* shown = points.colorsToStore.data();
    for (size_t i = 0; i < count; ++i, ++vertex, ++shown) {
        if (position) {
            vertex->x = float(Word(position) * scale);
            vertex->y = float(Word(position + 8) * scale);
            vertex->z = float(Word(position + 4) * scale);
            position += record;
        }
        if (color) {
            constexpr uint32_t OPAQUE = 0xff000000; // in place of a byte without a meaning
            const uint32_t packed = Word(color) | OPAQUE;
            std::memcpy(shown, &packed, sizeof packed);
            color += record;
        }
    }
    return points;
}

void CloudLoader::WhenPointsArrive(const Node& node, std::function<void()> then)
{
    node.metaData->cloudReader->WhenArrived(PathOf(node, ".bin"), std::move(then));
}

void CloudLoader::LoadPointsForNode(Node& node)
{
    const RawBytes file = node.metaData->cloudReader->ReadAllBytes(PathOf(node, ".bin"), false);
    NodePoints points = Unpack(file, *node.metaData, node.listed_points);
    std::lock_guard hold(node.lock);
    node.SetPoints(std::move(points));
}
