/*
 * Decodes a triangle mesh from the raw bytes of an entity into faces. The constructor reads the
 * table of fields first, since the offsets it collects there decide how the vertices and the two
 * material indices behind them are found. ForEachTriangle then reads corners, edge flags, normals
 * and texture coordinates through those offsets and hands each finished face to the callback.
 * Without a position field the constructor stops early and the vertex count stays 0.
 */
#include "geometry/ImportedMesh.h"

#include "core/CheckFinite.h"
#include "geometry/SourceMaterial.h"
#include "geometry/UVFrom3PointsBuilder.h"
#include "wire/QCommand.h"

using engine::Vector3;
using Loop = FaceDefinition::Loop;

ImportedMesh::ImportedMesh(const QEntity& qent, MaterialOfIndex material) : qent(qent)
{
    int offset = 0;
    // A tag of 0 ends the table, and offset then stands just behind it. The sizes add up to
    // offsets: P 24, E 1, N 4 put the position at 0, the edge byte at 24 and the normal at 25, in
    // vertices of 29 bytes.
    while (const int tag = qent.ExtractRawByte(offset++)) {
        const int size = qent.ExtractRawByte(offset++);
        if (tag == 'P' && size == 24)
            position = vertex_size;
        else if (tag == 'E' && size == 1)
            edge = vertex_size;
        else if (tag == 'T' && size == 8)
            texcoords = vertex_size;
        else if (tag == 'B' && size == 8)
            texcoords_back = vertex_size;
        else if (tag == 'N' && size == 4)
            normal = vertex_size;
        vertex_size += size; // of unknown fields too
    }
    if (!HasPositions())
        return;
    vertex_count = qent.ExtractRawInt(offset);
    first_vertex = offset + 4;
    // The last 8 bytes are the two material indices. 64 bits keep a huge count from overflowing
    // the product before it is compared.
    const int64_t bytes_left = int64_t{qent.num_entries} * 8 - first_vertex - 8;
    if (vertex_count < 0 || int64_t{vertex_count} * vertex_size > bytes_left)
        throw engine::BadRecord("a mesh has fewer vertices than it says");
    const int materials = Offset(vertex_count);
    front = material(qent.ExtractRawInt(materials));
    back = material(qent.ExtractRawInt(materials + 4));
    if (!front->has_texture && !back->has_texture)
        texcoords = texcoords_back = -1;
}

Vector3d ImportedMesh::Position(int vertex) const
{
    const Vector3d p = qent.ExtractRawVec3d(Offset(vertex) + position);
    return Vector3d{p.x, p.z, p.y} * QCommand::SCALE;
}

bool ImportedMesh::IsFinite() const
{
    for (int i = 0; i < vertex_count; i++)
        if (!CheckFinite::IsFinite(static_cast<Vector3>(Position(i))))
            return false;
    return true;
}

void ImportedMesh::ForEachTriangle(
    const std::function<void(std::shared_ptr<FaceDefinition>)>& callback) const
{
    for (int first = 0; first + 2 < vertex_count; first += 3) {
        const std::array corners{Position(first), Position(first + 1), Position(first + 2)};
        const auto& [a, b, c] = corners;
        // Position swaps y and z, which mirrors the triangle, so c comes before b here. Corners
        // (0,0,0), (1,0,0), (0,1,0) in the stream become (0,0,0), (1,0,0), (0,0,1) before scaling,
        // and the product points along +y, the stream's z.
        const Vector3d across = Vector3d::Cross(c - a, b - a);
        const Vector3d n = across.normalized();
        if (!CheckFinite::IsFinite(n))
            continue;

        std::array<uint16_t, 3> flags;
        std::array<uint32_t, 3> normals;
        for (int i = 0; i < 3; i++) {
            const int vertex = Offset(first + i);
            // Without an edge field no edge is drawn.
            const bool drawn = edge >= 0 && qent.ExtractRawByte(vertex + edge) & 1;
            flags[i] = drawn ? 0 : Loop::EDGE_NOT_DRAWN;
            if (normal >= 0)
                normals[i] =
                    Loop::ImportPackedNormalFromRhino(qent.ExtractRawUInt(vertex + normal));
        }
        auto face = std::make_shared<FaceDefinition>(
            qent.id,
            Loop(corners, flags,
                 normal >= 0 ? std::span<const uint32_t>(normals) : std::span<const uint32_t>()),
            std::vector<Loop>(), AffineSpace::Plane::FromPointAndNormal(a, n), front, back);

        if (texcoords >= 0) {
            UVFrom3PointsBuilder mapping(a, b, c, n);
            auto compute = [&](int field) {
                auto at = [&](int i) { return qent.ExtractRawVec2(Offset(first + i) + field); };
                const engine::Vector2 uv0 = at(0), uv1 = at(1), uv2 = at(2);
                mapping.ComputeUVs(uv0, uv1, uv2);
            };
            // The front's list must be taken before the back's coordinates replace the mapping. A
            // back without its own field shares the front's.
            compute(texcoords);
            if (front->has_texture)
                face->uv1 = std::make_shared<FaceUV>(mapping.GetUVList(*front));
            if (back->has_texture) {
                if (texcoords_back >= 0)
                    compute(texcoords_back);
                face->uv2 = std::make_shared<FaceUV>(mapping.GetUVList(*back));
            }
        }
        callback(std::move(face));
    }
}
