#pragma once
// Parts of the scene that build or complete their mesh when they start.

#include <span>

#include "engine/gpu/Mesh.h"
#include "engine/scene/Template.h"

// A line along Z from 0 to 1: a strip without width, which its shader widens by uv.x.
class ReferentialAxis : public engine::Component {
public:
    void OnStart() override;
};

// Adds the outline of its mesh as lines, then goes. The mesh must be its own. Nothing in the
// program has one yet.
class AddEdgesToMesh : public engine::Component {
public:
    // The other two corners of corner i's triangle, as they follow it.
    static std::pair<uint32_t, uint32_t> EdgeIndices(std::span<const uint32_t> triangles, int i);
    void OnStart() override;
};

// Two planes that cross, with the line that they share.
class IntersectCmd : public engine::Component {
public:
    void OnStart() override;
};

BOOST_DESCRIBE_STRUCT(ReferentialAxis, (engine::Component), ())
BOOST_DESCRIBE_STRUCT(AddEdgesToMesh, (engine::Component), ())
BOOST_DESCRIBE_STRUCT(IntersectCmd, (engine::Component), ())
