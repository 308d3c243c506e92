#pragma once
// Makes what shows the points of a node, and takes it away again.

#include "pointcloud/Node.h"

// How far apart the points are that show in each eighth of a node, its children's included; in
// metres, by the numbers of the children. 0: not known.
using Spacings = std::array<float, 8>;

class MeshConfiguration : public engine::Component { // main thread
public:
    virtual int GetMaximumPointsPerMesh() const = 0;
    virtual engine::Ref<engine::SceneObject>
    CreateDisplayObject(const std::string& name, const NodePoints& points,
                        const BoundingBox& boundingBox, engine::Ref<engine::Transform> parent) = 0;
    // Dots that are near grow so far that a surface shows no gaps.
    virtual void SetSpacings(engine::SceneObject& display_object, const Spacings& spacings) = 0;
    virtual void RemoveDisplayObject(engine::Ref<engine::SceneObject> display_object) = 0;
};
BOOST_DESCRIBE_STRUCT(MeshConfiguration, (engine::Component), ())
