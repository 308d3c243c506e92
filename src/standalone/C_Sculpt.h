#pragma once
// Shapes a region: new edges divide the surface as it stands, then many corners move at once.

#include "standalone/C_MoveBase.h"

class C_Sculpt : public C_MoveBase {
public:
    C_Sculpt() : C_MoveBase("C_Sculpt") {}
    // For each vertex where it stands, and where it goes.
    void AddVerticesAndTargets(std::vector<Vector3d> vertices_and_targets);
    // For each edge two of these vertices. The second as ~j: the edge isn't drawn, and smooth.
    void AddEdges(std::vector<int> new_edges) { edges = std::move(new_edges); }
    void UpdateGeometry(ContentEdit& cedit); // leaves nothing selected

private:
    VertexMoves vertex_moves;
    std::vector<Vector3d> vertices_and_targets;
    std::vector<int> edges;
};
