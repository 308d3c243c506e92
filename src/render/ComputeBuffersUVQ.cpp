/*
 * Builds a mesh in a second set of GPU buffers while the first set goes on being drawn. The
 * Allocate methods make coming buffers, Write fills the newest buffer of a kind, and Show moves
 * the coming ones over and binds them to the mesh. A kind that wasn't allocated anew is written in
 * place, straight into what is shown. SetTriangles and SetEdges set the drawn ranges separately
 * and don't wait for Show.
 */
#include "render/ComputeBuffersUVQ.h"

#include "engine/gpu/Memory.h"
#include "render/GpuLayouts.h"

using namespace engine;

namespace {

// One that was never shown goes first: a large model may not fit in three times.
void Renew(Owned<GpuBuffer>& buffer, int count, int stride, unsigned uses)
{
    buffer = {};
    buffer = Owned<GpuBuffer>(GpuBuffer::Create(count, stride, uses | UNCLEARED));
}

void Exchange(Owned<GpuBuffer>& shown, Owned<GpuBuffer>& coming)
{
    if (coming.Get())
        shown = std::exchange(coming, {});
}

} // namespace

void ComputeBuffersUVQ::AllocateVertices(int capacity)
{
    Renew(coming.vertices, capacity, sizeof(CompactVertex), STORAGE);
    Renew(coming.normals, capacity, 4, STORAGE);
    // New vertices start without textures, so AllocateTexCoords has to come after this call, or
    // its buffer is dropped here.
    coming.texcoords = {};
    coming_vertex_count = 0;
}

void ComputeBuffersUVQ::AllocateTexCoords(int capacity)
{
    Renew(coming.texcoords, capacity, sizeof(Vector3x2), VERTEX);
}

void ComputeBuffersUVQ::AllocateTriangles(int capacity)
{
    // Three index words a triangle, then one border byte for each, rounded up to whole words: 10
    // triangles need 30 + 3 = 33 words, with the borders from byte 120.
    Renew(coming.triangles, 3 * capacity + ((capacity + 3) >> 2), 4, INDEX | STORAGE);
    coming_borders_offset = 12 * capacity;
}

void ComputeBuffersUVQ::AllocateEdges(int capacity)
{
    Renew(coming.vertices, capacity, sizeof(EdgeSegment), STORAGE);
    // Rounded up, so that an odd last edge has its half word: 5 edges take 3 words.
    Renew(coming.Qs, (capacity + 1) / 2, 4, STORAGE);
}

bool ComputeBuffersUVQ::HasMemory()
{
    bool all = true;
    for (const auto* buffer :
         {&coming.vertices, &coming.normals, &coming.Qs, &coming.texcoords, &coming.triangles})
        if (buffer->Get())
            all &= engine::HasMemory(*buffer->Get());
    return all;
}

GpuBuffer& ComputeBuffersUVQ::At(MeshBuffer buffer) const
{
    auto newest = [](const Owned<GpuBuffer>& shown, const Owned<GpuBuffer>& coming) -> GpuBuffer& {
        return *(coming.Get() ? coming : shown).Get();
    };
    switch (buffer) {
    case MeshBuffer::Vertices:
        return newest(shown.vertices, coming.vertices);
    case MeshBuffer::Normals:
        return newest(shown.normals, coming.normals);
    case MeshBuffer::TexCoords:
        return newest(shown.texcoords, coming.texcoords);
    case MeshBuffer::Triangles:
        return newest(shown.triangles, coming.triangles);
    case MeshBuffer::EdgeWords:
        break;
    }
    return newest(shown.Qs, coming.Qs);
}

void ComputeBuffersUVQ::Write(MeshBuffer buffer, size_t first_byte, std::span<const uint8_t> bytes)
{
    GpuBuffer& target = At(buffer);
    const int stride = target.Stride(), first = int(first_byte / stride),
              count = int(bytes.size() / stride);
    target.Write(bytes.data(), first, count);
    if (buffer == MeshBuffer::Vertices)
        coming_vertex_count = std::max(coming_vertex_count, first + count);
}

int ComputeBuffersUVQ::TakeParts(const std::vector<MeshRun>& runs, int indices_each)
{
    std::vector<MeshPart> parts;
    moving.clear();
    int count = 0;
    for (const MeshRun& run : runs) {
        // An empty run makes no part but keeps its place in the buffer. With three indices each,
        // runs of 2, 3 (empty) and 4 give parts at indices 0 and 15, and a count of 9.
        const int first = std::exchange(count, count + run.count);
        if (run.empty)
            continue;
        if (run.moves)
            moving.push_back(int(parts.size()));
        parts.push_back({indices_each * first, indices_each * run.count, Bounds(run.bounds)});
    }
    at_rest = std::make_shared<const std::vector<MeshPart>>(std::move(parts));
    return count;
}

void ComputeBuffersUVQ::SetTriangles(const std::vector<MeshRun>& runs)
{
    triangle_count = TakeParts(runs, 3);
    mesh->SetRange(0, 3 * triangle_count);
}

void ComputeBuffersUVQ::SetEdges(const std::vector<MeshRun>& runs)
{
    edges_count_or_borders_offset = TakeParts(runs, 1);
}

void ComputeBuffersUVQ::Show()
{
    const bool other_mesh =
        coming.vertices.Get() || coming.texcoords.Get() || coming.triangles.Get();
    // Has to come before the exchange, which empties coming.vertices. Otherwise new vertices
    // without textures would keep the old texture coordinates.
    if (coming.vertices.Get())
        shown.texcoords = {};
    Exchange(shown.vertices, coming.vertices);
    Exchange(shown.normals, coming.normals);
    Exchange(shown.Qs, coming.Qs);
    vertex_count = coming_vertex_count;
    // Only new triangles move the border bytes. For edges the same field holds the count from
    // SetEdges, which has to survive.
    if (coming.triangles.Get())
        edges_count_or_borders_offset = coming_borders_offset;
    Exchange(shown.texcoords, coming.texcoords);
    Exchange(shown.triangles, coming.triangles);
    if (!other_mesh || !shown.triangles.Get())
        return;
    if (shown.texcoords.Get())
        mesh->UseBuffers(shown.texcoords.Get(), {3, 3}, shown.triangles.Get());
    else
        mesh->UseBuffers({}, {}, shown.triangles.Get());
}
