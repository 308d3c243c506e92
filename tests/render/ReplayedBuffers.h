/*
 * Plays the GPU side of a mesh for tests. The Allocate methods size plain arrays, Write copies
 * byte ranges into them and throws if one runs over the end, and SetTriangles and SetEdges record
 * which runs are shown. A test calls Flush to let an IAdder drive these calls, then reads back
 * single triangles, border bytes or edge words.
 */
#pragma once
// Takes a big mesh's uploads into plain arrays, with every range checked.

#include <stdexcept>

#include "render/GpuLayouts.h"
#include "render/IAdder.h"

class ReplayedBuffers : public IMeshBuffers {
public:
    int vertex_capacity = 0, triangle_capacity = 0, edge_capacity = 0;
    // -1 means that no count has been set yet, unlike 0, which means that nothing is shown.
    int triangle_count = -1, edge_count = -1;
    std::vector<CompactVertex> vertices;
    std::vector<uint32_t> normals;
    std::vector<Vector3x2> texcoords;
    std::vector<uint32_t> index_words; // triangles, then border bytes
    std::vector<EdgeSegment> edges;
    std::vector<uint32_t> edge_words;
    std::vector<MeshRun> runs;
    size_t bytes_written = 0;

    bool nonempty = false;
    BBox bounds;
    void Flush(IAdder& adder) { adder.MainThreadFlush(*this, nonempty, bounds); }

    PackedTriangle Triangle(int i) const
    {
        return reinterpret_cast<const PackedTriangle*>(index_words.data())[i];
    }
    int DrawnTriangles() const // that have a size
    {
        int count = 0;
        for (int i = 0; i < triangle_count; ++i)
            count += !Triangle(i).IsEmpty();
        return count;
    }
    uint8_t Border(int i) const
    {
        return reinterpret_cast<const uint8_t*>(index_words.data())[triangle_capacity * 12 + i];
    }
    uint16_t EdgeWord(int i) const
    {
        return reinterpret_cast<const uint16_t*>(edge_words.data())[i];
    }

    void AllocateVertices(int capacity) override
    {
        vertex_capacity = capacity;
        vertices.assign(capacity, {});
        normals.assign(capacity, 0);
        // AllocateTexCoords therefore has to come after this call; without it, writing any
        // TexCoords bytes throws.
        texcoords.clear();
    }
    void AllocateTexCoords(int capacity) override { texcoords.assign(capacity, {}); }
    void AllocateTriangles(int capacity) override
    {
        triangle_capacity = capacity;
        // Three index words for each triangle, then one border byte each, rounded up to whole
        // words: 5 triangles take 15 + 2 = 17. The filler makes places that were not written stand
        // out.
        index_words.assign(3 * capacity + ((capacity + 3) >> 2), 0xDDDDDDDD);
    }
    void AllocateEdges(int capacity) override
    {
        edge_capacity = capacity;
        edges.assign(capacity, {});
        // Two 16-bit edge words share an element, so 5 edges take 3.
        edge_words.assign((capacity + 1) / 2, 0xDDDDDDDD);
    }
    bool HasMemory() override { return true; }
    void Write(MeshBuffer buffer, size_t first, std::span<const uint8_t> bytes) override
    {
        auto copy = [&](auto& target) {
            if (first + bytes.size() > target.size() * sizeof(target[0]))
                throw std::out_of_range("written beyond the buffer");
            std::copy(bytes.begin(), bytes.end(),
                      reinterpret_cast<uint8_t*>(target.data()) + first);
        };
        bytes_written += bytes.size();
        switch (buffer) {
        case MeshBuffer::Vertices:
            // Edge segments arrive as Vertices too, so a nonzero edge_capacity decides which array
            // is meant.
            return edge_capacity ? copy(edges) : copy(vertices);
        case MeshBuffer::Normals:
            return copy(normals);
        case MeshBuffer::TexCoords:
            return copy(texcoords);
        case MeshBuffer::Triangles:
            return copy(index_words);
        case MeshBuffer::EdgeWords:
            return copy(edge_words);
        }
    }
    void SetTriangles(const std::vector<MeshRun>& shown) override { triangle_count = Take(shown); }
    void SetEdges(const std::vector<MeshRun>& shown) override { edge_count = Take(shown); }
    void Show() override {}

private:
    // Triangles and edges share runs, so it holds those of the latest call only.
    int Take(const std::vector<MeshRun>& shown)
    {
        runs = shown;
        int count = 0;
        for (const MeshRun& run : shown)
            count += run.count;
        return count;
    }
};
