#pragma once
// Point clouds as a desktop stores them: an octree of files, of which "cloud.js" describes the
// others.

#include <functional>
#include <map>
#include <string>

#include "peers/Frames.h"

namespace peers {

// A file by its name in the cloud's folder; empty when there is none. Any thread.
using CloudFiles = std::function<Bytes(const std::string& name)>;
CloudFiles CloudFolder(const std::string& folder);

using StoredCloud = std::map<std::string, Bytes>;
CloudFiles Served(StoredCloud files);

// Dots on the faces of the town, in their colours. A node keeps one for each cell of a grid of 64 x
// 64 x 64 in its cube and hands the others down.
StoredCloud MakeCloud(int points);

struct CloudPoint { // whole steps from the lowest corner of its node's cube; Z up
    uint32_t x, y, z;
    uint32_t rgb;
};
Bytes PointFile(const std::vector<CloudPoint>& points);

} // namespace peers
