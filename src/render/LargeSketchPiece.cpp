#include "render/LargeSketchPiece.h"

#include "engine/platform/ByteReader.h"
#include "render/BigMesh.h"

using namespace engine;

// ── Writing ──

namespace {

void Put(std::vector<uint8_t>& out, const void* data, size_t size)
{
    const auto* first = static_cast<const uint8_t*>(data);
    out.insert(out.end(), first, first + size);
}

template <class T>
void PutBlock(std::vector<uint8_t>& out, int32_t tag, const std::vector<T>& items)
{
    auto count = int32_t(items.size());
    Put(out, &tag, sizeof tag);
    Put(out, &count, sizeof count);
    Put(out, items.data(), items.size() * sizeof(T));
}

} // namespace

void LargeSketchPiece::DumpVisibleFaces(std::vector<uint8_t>& out) const
{
    PutBlock(out, FMT_POSITIONS, positions);
    PutBlock(out, FMT_NORMALS, normals);
    if (hsmat->texture)
        PutBlock(out, FMT_UV3, uvqs);
    PutBlock(out, FMT_TRIANGLES, triangles);
    constexpr int32_t END = 0;
    Put(out, &END, sizeof END);
}

std::vector<LargeSketchPiece> ExtractAllMeshInformation(const MeshInfo& mesh,
                                                        std::span<const Vector3> normals)
{
    const AddRemoveFaces& faces = *mesh.faces;
    std::vector<LargeSketchPiece> pieces;
    std::unordered_map<const HSMaterial*, size_t> places;
    auto add = [&](const std::shared_ptr<HSMaterial>& material, const PackedTriangle& t,
                   bool front) {
        auto [place, is_new] = places.try_emplace(material.get(), pieces.size());
        if (is_new)
            pieces.emplace_back(material);
        LargeSketchPiece& piece = pieces[place->second];
        auto vertex = [&](int v) {
            return piece.Vertex(front ? v : ~v, [&] {
                const Vector3x2 uvqs = faces.GetTexCoords(v);
                return std::tuple(faces.GetVertexPos(v), front ? normals[v] : -normals[v],
                                  front ? uvqs.front_uvq : uvqs.back_uvq);
            });
        };
        int a = vertex(t.v1), b = vertex(t.v2), c = vertex(t.v3);
        front ? piece.AddTriangle(a, b, c) : piece.AddTriangle(a, c, b);
    };
    for (int i = 0; i < faces.GetBaseTriangles(); ++i) {
        PackedTriangle t = faces.GetTriangle(i);
        if (t.IsEmpty())
            continue;
        const auto& pair = mesh.material_pairs[faces.GetCompactVertex(t.v1).packed &
                                               VertexWord::MATERIALPAIR_MASK];
        if (!pair || !pair->IsAssigned())
            continue;
        add(pair->hsmat1, t, true);
        add(pair->hsmat2, t, false);
    }
    return pieces;
}

// ── Reading ──

namespace {

class MeshReader {
public:
    explicit MeshReader(ByteReader& in) : in(in) {}

    Owned<Mesh> Read()
    {
        while (int32_t tag = in.Read<int32_t>())
            ReadBlock(tag);
        if (positions.empty() || triangles.empty())
            return {};
        auto fits = [&](const auto& list) {
            return list.empty() || list.size() == positions.size();
        };
        auto beyond = [&](uint32_t index) { return index >= positions.size(); };
        if (!fits(normals) || !fits(uv) || triangles.size() % 3 != 0 ||
            std::any_of(triangles.begin(), triangles.end(), beyond))
            throw InvalidDataException();

        Owned<Mesh> mesh(Mesh::Create());
        mesh->vertices = std::move(positions);
        mesh->normals = std::move(normals);
        mesh->uv = std::move(uv);
        mesh->sub_meshes = {{Topology::Triangles, std::move(triangles)}};
        mesh->ComputeBounds();
        mesh->Changed();
        return mesh;
    }

private:
    void ReadBlock(int32_t tag)
    {
        int32_t count = in.Read<int32_t>();
        switch (tag & 0xFF) {
        case 1:
            Items<float>(count);
            break; // of no use yet
        case 2: {
            auto items = Items<Vector2>(count);
            if (tag == LargeSketchPiece::FMT_UV2)
                SetUv(items);
            break;
        }
        case 3: {
            auto items = Items<Vector3>(count);
            if (tag == LargeSketchPiece::FMT_POSITIONS)
                positions = std::move(items);
            else if (tag == LargeSketchPiece::FMT_NORMALS)
                normals = std::move(items);
            else if (tag == LargeSketchPiece::FMT_UV3)
                SetUv(items);
            break;
        }
        case 16: {
            auto items = Items<uint32_t>(count);
            if (tag == LargeSketchPiece::FMT_TRIANGLES)
                triangles = std::move(items);
            break;
        }
        default:
            throw InvalidDataException();
        }
    }

    template <class T>
    std::vector<T> Items(int32_t count)
    {
        std::vector<T> items(in.CheckCount(count, sizeof(T)));
        auto bytes = in.ReadBytes(items.size() * sizeof(T));
        if (!items.empty())
            std::memcpy(static_cast<void*>(items.data()), bytes.data(), bytes.size());
        return items;
    }

    template <class V>
    void SetUv(const std::vector<V>& items)
    {
        uv.clear();
        for (const V& item : items) {
            Vector4 padded(0);
            for (int i = 0; i < V::length(); ++i)
                padded[i] = item[i];
            uv.push_back(padded);
        }
    }

    ByteReader& in;
    std::vector<Vector3> positions, normals;
    std::vector<Vector4> uv;
    std::vector<uint32_t> triangles;
};

} // namespace

Owned<Mesh> LoadLargeSketchMesh(std::span<const uint8_t>& bytes)
{
    ByteReader in(bytes);
    try {
        Owned<Mesh> mesh = MeshReader(in).Read();
        bytes = bytes.last(in.Left());
        return mesh;
    } catch (const BadRecord&) {
        throw InvalidDataException();
    }
}
