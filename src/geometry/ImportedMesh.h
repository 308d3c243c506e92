#pragma once
// An imported mesh in an entity stream: a list of vertices that describes its own layout. Every
// three are a triangle, which becomes a face of its own.

#include <functional>

#include "core/FunctionRef.h"
#include "geometry/FaceDefinition.h"
#include "wire/QEntity.h"

class ImportedMesh {
public:
    // BadRecord when the entity is shorter than it says. The entity must outlive this.
    using MaterialOfIndex = FunctionRef<std::shared_ptr<SourceMaterial>(int)>;
    ImportedMesh(const QEntity& qent, MaterialOfIndex material);
    bool HasPositions() const { return position >= 0; }
    bool IsFinite() const;
    int TriangleCount() const { return vertex_count / 3; }
    // Triangles without area are left out.
    void
    ForEachTriangle(const std::function<void(std::shared_ptr<FaceDefinition>)>& callback) const;

private:
    Vector3d Position(int vertex) const;
    int Offset(int vertex) const { return first_vertex + vertex * vertex_size; }

    const QEntity& qent;
    int vertex_size = 0, vertex_count = 0, first_vertex = 0;
    // Where each field stands in a vertex; -1: it doesn't.
    int position = -1, edge = -1, texcoords = -1, texcoords_back = -1, normal = -1;
    std::shared_ptr<SourceMaterial> front, back;
};
