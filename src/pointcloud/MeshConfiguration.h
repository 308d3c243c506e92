#pragma once
// Makes what shows the points of a node, and takes it away again.

#include "pointcloud/Node.h"

class MeshConfiguration : public engine::Component { // main thread
public:
    virtual int GetMaximumPointsPerMesh() const = 0;
    virtual engine::Ref<engine::SceneObject>
    CreateDisplayObject(const std::string& name, const NodePoints& points,
                        const BoundingBox& boundingBox, engine::Ref<engine::Transform> parent) = 0;
    virtual void RemoveDisplayObject(engine::Ref<engine::SceneObject> display_object) = 0;
};
BOOST_DESCRIBE_STRUCT(MeshConfiguration, (engine::Component), ())
