#pragma once
// The picture on the tool's icon: a ball of dots, of which four of the eight parts are left.

#include "engine/gpu/Mesh.h"

class PointCloudIcon : public engine::Component {
public:
    void OnStart() override; // gives its object's MeshHolder the ball, which all icons share
};
BOOST_DESCRIBE_STRUCT(PointCloudIcon, (engine::Component), ())
