/*
 * Tells faces and edges apart by the flag set at construction, which makes the static casts valid
 * without a runtime type check, and gathers vertices and edges into lists through the virtual
 * visitors, hidden edges included.
 */
#include "geometry/FaceEdgeDefinition.h"

#include "geometry/FaceDefinition.h"

const FaceDefinition* FaceEdgeDefinition::IfFace() const
{
    return is_face ? static_cast<const FaceDefinition*>(this) : nullptr;
}

const EdgeDefinition* FaceEdgeDefinition::IfEdge() const
{
    return is_face ? nullptr : static_cast<const EdgeDefinition*>(this);
}

std::vector<Vector3d> FaceEdgeDefinition::EnumVertices() const
{
    std::vector<Vector3d> vertices;
    ForEachVertex([&](const Vector3d& vertex) { vertices.push_back(vertex); });
    return vertices;
}

std::vector<SymEdge> FaceEdgeDefinition::EnumEdges() const
{
    std::vector<SymEdge> edges;
    ForEachEdge([&](const SymEdge& edge) { edges.push_back(edge); }, false);
    return edges;
}
