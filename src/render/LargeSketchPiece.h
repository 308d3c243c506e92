#pragma once
// A piece of the picture: one material's share of the model's faces as a plain mesh, and how such
// meshes are stored: blocks of a tag, a count and the items, little-endian, up to a tag of 0.

#include <cstdint>
#include <exception>
#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "engine/gpu/Mesh.h"

class AddRemoveFaces;
class HSMaterial;
struct MeshInfo;

class LargeSketchPiece {
public:
    // The low byte tells the size of an item.
    static constexpr int32_t FMT_POSITIONS = 0x103, FMT_NORMALS = 0x203, FMT_UV2 = 0x302,
                             FMT_UV3 = 0x303, FMT_TRIANGLES = 0x810;

    explicit LargeSketchPiece(std::shared_ptr<HSMaterial> hsmat) : hsmat(std::move(hsmat)) {}

    const std::shared_ptr<HSMaterial>& GetHSMaterial() const { return hsmat; }
    // Appends the piece in the stored format; texture coordinates only if the material has a
    // texture.
    void DumpVisibleFaces(std::vector<uint8_t>& out) const;

    // A vertex is stored once for each source index; returns its place here.
    template <class MakeVertex>
    int Vertex(int source_index, MakeVertex make)
    {
        auto [place, is_new] = vertex_map.try_emplace(source_index, int(positions.size()));
        if (is_new) {
            auto [position, normal, uvq] = make();
            positions.push_back(position);
            normals.push_back(normal);
            uvqs.push_back(uvq);
        }
        return place->second;
    }
    void AddTriangle(int v1, int v2, int v3) { triangles.insert(triangles.end(), {v1, v2, v3}); }

private:
    std::shared_ptr<HSMaterial> hsmat;
    std::vector<engine::Vector3> positions, normals, uvqs;
    std::vector<int32_t> triangles;
    std::unordered_map<int, int> vertex_map;
};

// One piece for each material of a big mesh, in the order of their first triangles. Each triangle
// is there twice, once for each side. `normals`: one for each vertex. The geometry thread must
// stand still.
std::vector<LargeSketchPiece> ExtractAllMeshInformation(const MeshInfo& mesh,
                                                        std::span<const engine::Vector3> normals);

class InvalidDataException : public std::exception {
public:
    const char* what() const noexcept override { return "a stored mesh is damaged"; }
};

// Reads one mesh and takes it off the front of `bytes`. None: it has no positions or no triangles.
// Throws InvalidDataException when it is damaged, and leaves no mesh behind.
engine::Owned<engine::Mesh> LoadLargeSketchMesh(std::span<const uint8_t>& bytes);
