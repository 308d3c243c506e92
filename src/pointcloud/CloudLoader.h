#pragma once
// Reads a cloud from its files: "cloud.js" says how the others are to be read, hierarchy files
// (".hrc") which nodes there are, and point files (".bin") hold the points of one node each. Any
// thread but the main one, since all of it waits for the desktop.

#include "pointcloud/IPointCloudReader.h"
#include "pointcloud/Node.h"

struct CloudLoader {
    static constexpr size_t MAX_NODES = 1'000'000; // half a gigabyte
    static constexpr int MAX_LEVELS = 50;

    static PointCloudMetaData LoadMetaData(std::shared_ptr<IPointCloudReader> reader,
                                           bool moveToOrigin);
    // The whole tree, without points. BadRecord beyond the limits above.
    static std::shared_ptr<Node> LoadHierarchyOnly(std::shared_ptr<const PointCloudMetaData> data);

    // Asks for its file, and doesn't wait: IPointCloudReader::WhenArrived.
    static void WhenPointsArrive(const Node& node, std::function<void()> then);
    // Without a file the node has no points. std::logic_error when it already shows.
    static void LoadPointsForNode(Node& node);

    static std::string PathOf(const Node& node, std::string_view ending);
    // That of child 0 to 7 in its parent's cube.
    static BoundingBox calculateBoundingBox(const BoundingBox& parent, int index);
    static NodePoints Unpack(const RawBytes& file, const PointCloudMetaData& data,
                             uint32_t listed_points);
};
