#pragma once
// The GPU's side of one big mesh: what its uploads go to. Main thread.

#include "engine/gpu/MeshParts.h"
#include "render/Uploads.h"

class ComputeBuffersUVQ final : public IMeshBuffers {
public:
    struct Buffers {
        engine::Owned<engine::GpuBuffer> vertices;  // faces: CompactVertex; edges: EdgeSegment
        engine::Owned<engine::GpuBuffer> normals;   // faces
        engine::Owned<engine::GpuBuffer> Qs;        // edges: colour and animation, two a word
        engine::Owned<engine::GpuBuffer> texcoords; // faces: Vector3x2; none: no textures
        engine::Owned<engine::GpuBuffer> triangles; // faces: indices, then border bytes
    };
    const Buffers& Shown() const { return shown; }
    engine::Owned<engine::Mesh> mesh; // draws the faces; made by the renderer

    int vertex_count = 0; // faces: that were written; behind them lies anything
    // Faces: byte offset of the border bytes in `triangles`; edges: how many there are.
    int edges_count_or_borders_offset = 0;
    int triangle_count = 0;    // that are drawn
    engine::MeshParts at_rest; // where they are; of edges, with one index for each
    std::vector<int> moving;   // those of these parts in which something moves

    void AllocateVertices(int capacity) override;
    void AllocateTexCoords(int capacity) override;
    void AllocateTriangles(int capacity) override;
    void AllocateEdges(int capacity) override;
    bool HasMemory() override;
    void Write(MeshBuffer buffer, size_t first_byte, std::span<const uint8_t> bytes) override;
    void SetTriangles(const std::vector<MeshRun>& runs) override;
    void SetEdges(const std::vector<MeshRun>& runs) override;
    void Show() override;

private:
    engine::GpuBuffer& At(MeshBuffer buffer) const;
    int TakeParts(const std::vector<MeshRun>& runs, int indices_each); // returns how many in all

    Buffers shown, coming; // coming: those that aren't none take the place of the others at Show
    int coming_vertex_count = 0, coming_borders_offset = 0;
};
