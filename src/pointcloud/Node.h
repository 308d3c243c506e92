#pragma once
// A cloud as it is read from its files: a tree of cubes, each with the points that show it one step
// finer than its parent does. Axes are the system's own, Y up; lengths are metres of the model.

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "core/Vector3d.h"
#include "engine/scene/SceneObject.h"

class IPointCloudReader;

struct BoundingBox {
    double lx = 0, ly = 0, lz = 0; // lower corner
    double ux = 0, uy = 0, uz = 0; // upper corner

    BoundingBox() = default;
    BoundingBox(double lx, double ly, double lz, double ux, double uy, double uz)
        : lx(lx), ly(ly), lz(lz), ux(ux), uy(uy), uz(uz)
    {
    }
    BoundingBox(const Vector3d& min, const Vector3d& max)
        : BoundingBox(min.x, min.y, min.z, max.x, max.y, max.z)
    {
    }

    Vector3d Min() const { return {lx, ly, lz}; }
    Vector3d Max() const { return {ux, uy, uz}; }
    Vector3d Center() const { return (Min() + Max()) / 2; }
    Vector3d Size() const { return Max() - Min(); }
    double Radius() const { return Size().magnitude() / 2; }
    engine::Bounds GetBoundsObject() const; // in single precision

    void SwitchYZ();
    void MoveToOrigin(); // its centre
    void MoveAlong(const Vector3d& way);
    void Include(const BoundingBox& other);
    std::string ToString() const;
    bool operator==(const BoundingBox&) const = default;
};

// What "cloud.js" says.
struct PointCloudMetaData {
    std::string octreeDir;                    // from the cloud's folder
    BoundingBox boundingBox;                  // the root's cube
    BoundingBox tightBoundingBox;             // of the points themselves
    std::vector<std::string> pointAttributes; // of one point, in the order of its bytes
    double spacing = 0;        // between neighbours among the root's points; 0: not known
    double scale = 0;          // metres for each step of the stored whole numbers
    int hierarchyStepSize = 0; // digits of a node's name for each folder

    std::shared_ptr<IPointCloudReader> cloudReader;
    std::string cloudName = "cloud";

    // BadRecord says what is wrong with it.
    static PointCloudMetaData ReadFromJson(std::string_view json, bool moveToOrigin);
};

// 16 bytes each. Never changed once made, so that the picture can be built from it without a lock.
struct NodePoints {
    std::vector<engine::Vector3> verticesToStore;      // from the lower corner of the node's cube
    std::vector<std::array<uint8_t, 4>> colorsToStore; // red, green, blue, 255
    std::array<uint32_t, 8> eighths{};                 // how many lie where each child would be
};

// The tree itself doesn't change once it is read. A parent owns its children, and whoever holds the
// root holds them all.
class Node {
public:
    Node(std::string name, std::shared_ptr<const PointCloudMetaData> metaData,
         const BoundingBox& boundingBox, Node* parent = nullptr)
        : name(std::move(name)), metaData(std::move(metaData)), boundingBox(boundingBox),
          parent(parent)
    {
    }

    const std::string name; // the way from the root, one digit a level; empty for the root
    const std::shared_ptr<const PointCloudMetaData> metaData;
    const BoundingBox boundingBox;
    Node* const parent;
    std::array<std::unique_ptr<Node>, 8> children;
    uint32_t listed_points = 0; // says the hierarchy file

    std::array<uint64_t, 8> shown_below{}; // points, by child; the main thread's alone

    int GetLevel() const { return int(name.size()); }
    std::string ToString() const { return "Node: r" + name; }

    // ── What several threads share: all that follows needs the lock ──
    mutable std::mutex lock;
    int pointCount = -1;                      // -1: never loaded. Stays when the points are dropped
    std::shared_ptr<const NodePoints> points; // none: not loaded, or dropped
    std::vector<engine::Ref<engine::SceneObject>> displayObjects;
    bool loading = false; // waits for its file, or is being read
    bool offered = false; // on its way to the picture

    void SetPoints(NodePoints loaded); // std::logic_error when it shows, or when the lists differ
    void ForgetPoints() { points = nullptr; }
    bool HasPointsToRender() const { return points != nullptr; }
    bool HasDisplayObjects() const { return !displayObjects.empty(); }
};
