#include "render/ComputeBuffersUVQ.h"

#include "render/GpuLayouts.h"

using namespace engine;

namespace {

// The old buffer goes first: a large model may not fit in twice.
void Renew(Owned<GpuBuffer>& buffer, int count, int stride, unsigned uses)
{
    buffer = {};
    buffer = Owned<GpuBuffer>(GpuBuffer::Create(count, stride, uses));
}

} // namespace

void ComputeBuffersUVQ::AllocateVertices(int capacity)
{
    Renew(MCompactVertices, capacity, sizeof(CompactVertex), STORAGE);
    Renew(MNormals, capacity, 4, STORAGE);
    Renew(texcoords, capacity, sizeof(Vector3x2), VERTEX);
    back_offset = capacity;
    ConnectMesh();
}

void ComputeBuffersUVQ::AllocateTriangles(int capacity)
{
    Renew(triangles, 3 * capacity + ((capacity + 3) >> 2), 4, INDEX | STORAGE);
    edges_count_or_borders_offset = 12 * capacity;
    ConnectMesh();
}

void ComputeBuffersUVQ::AllocateEdges(int capacity)
{
    Renew(MCompactVertices, capacity, sizeof(EdgeSegment), STORAGE);
    Renew(Qs, (capacity + 1) / 2, 4, STORAGE);
}

void ComputeBuffersUVQ::ConnectMesh()
{
    if (texcoords.Get() && triangles.Get())
        mesh->UseBuffers(texcoords.Get(), {3, 3}, triangles.Get());
}

GpuBuffer& ComputeBuffersUVQ::At(MeshBuffer buffer) const
{
    switch (buffer) {
    case MeshBuffer::Vertices:
        return *MCompactVertices.Get();
    case MeshBuffer::Normals:
        return *MNormals.Get();
    case MeshBuffer::TexCoords:
        return *texcoords.Get();
    case MeshBuffer::Triangles:
        return *triangles.Get();
    case MeshBuffer::EdgeWords:
        break;
    }
    return *Qs.Get();
}

void ComputeBuffersUVQ::Write(MeshBuffer buffer, std::size_t first_byte,
                              std::span<const std::uint8_t> bytes)
{
    GpuBuffer& target = At(buffer);
    int stride = target.Stride();
    target.Write(bytes.data(), int(first_byte / stride), int(bytes.size() / stride));
}

void ComputeBuffersUVQ::SetTriangleCount(int count)
{
    triangle_count = count;
    mesh->SetRange(0, 3 * count);
}
