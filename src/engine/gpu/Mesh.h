#pragma once
// Meshes and the components that draw them.

#include <array>
#include <vector>

#include "engine/gpu/Shader.h"
#include "engine/scene/SceneObject.h"

namespace engine {

enum class Topology {
    Triangles = 0,
    Quads = 2,
    Lines = 3,
    LineStrip = 4,
    Points = 5
}; // these numbers travel on the wire
struct SubMesh {
    Topology topology = Topology::Triangles;
    std::vector<uint32_t> indices;
};
struct BoneWeights {
    std::array<int, 4> bones{};
    Vector4 weights{0};
};
class Mesh : public Object {
public:
    static Ref<Mesh> Create(std::string name = {});
    std::vector<Vector3> vertices, normals;
    std::vector<std::array<uint8_t, 4>> colors;
    std::vector<Vector4> uv; // 2 to 4 of its values used
    std::vector<BoneWeights> bones;
    std::vector<Matrix4x4> bind_poses;
    std::vector<SubMesh> sub_meshes;
    Bounds bounds;
    void Changed();
    void VerticesChanged(); // say so after writing; the latter leaves the index lists alone
    void ComputeBounds();
    void ComputeNormals();
    void UseBuffers(Ref<GpuBuffer> vertices, std::vector<int> floats,
                    Ref<GpuBuffer> indices); // instead of the lists: texture coordinates 0, 1, …
    void SetRange(int first_index, int index_count); // what sub-mesh 0 draws of them
};
class MeshHolder : public Component {
public:
    Ref<Mesh> mesh;
};
class Renderer : public Component {
public:
    std::vector<Ref<Material>>
        materials; // more than sub-meshes: each further one draws the last sub-mesh again
    void SetBlock(const Properties& block,
                  int slot = -1); // copied; -1: all slots; an empty one clears
    bool receive_shadows = true, light_probes = true;
    Bounds WorldBounds() const;
};
class MeshRenderer : public Renderer {}; // draws its object's MeshHolder
class SkinnedRenderer : public Renderer {
public:
    Ref<Mesh> mesh;
    std::vector<Ref<Transform>> bones;
};
class LineRenderer : public Renderer { // a strip that faces the camera; uv 0..1 along and across
public:
    Vector3 start{0}, end{0};
    float start_width = 0.01f, end_width = 0.01f;
    Color start_color, end_color;
};

} // namespace engine
