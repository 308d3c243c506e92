#pragma once
// Meshes and the components that draw them.

#include <array>
#include <functional>
#include <vector>

#include <boost/describe/class.hpp>

#include "engine/gpu/Shader.h"
#include "engine/scene/SceneObject.h"

namespace engine {

enum class Topology { // these numbers travel on the wire
    Triangles = 0,
    Quads = 2,
    Lines = 3,
    LineStrip = 4,
    Points = 5
};
struct SubMesh {
    Topology topology = Topology::Triangles;
    std::vector<uint32_t> indices;
};
struct BoneWeights {
    std::array<int, 4> bones{};
    Vector4 weights{0};
};

struct MeshStore;
class Mesh : public Object { // built in: Cube, Quad, Sphere, one unit large
public:
    static Ref<Mesh> Create(std::string name = {});
    ~Mesh() override;
    std::vector<Vector3> vertices, normals;
    std::vector<std::array<uint8_t, 4>> colors; // red, green, blue, alpha in gamma space
    std::vector<Vector4> uv;                    // 2 to 4 of its values used
    std::vector<BoneWeights> bones;
    std::vector<Matrix4x4> bind_poses;
    std::vector<SubMesh> sub_meshes;
    Bounds bounds;
    // Say so after writing to the lists. The second leaves the index lists alone.
    void Changed();
    void VerticesChanged();
    void ComputeBounds();
    void ComputeNormals(); // smooth: each vertex gets the mean of its triangles, by their area
    // Instead of the lists: texture coordinates 0, 1, … of 1 to 4 floats each, indices of 2 or 4
    // bytes. The mesh then has one sub-mesh of triangles; `bounds` must be set by hand. Without
    // texture coordinates there are no vertices: the shader makes them from their numbers.
    void UseBuffers(Ref<GpuBuffer> vertices, std::vector<int> floats, Ref<GpuBuffer> indices);
    void SetRange(int first_index, int index_count); // what sub-mesh 0 draws of them

private:
    Mesh();
    friend struct GpuAccess;
    std::unique_ptr<MeshStore> store;
};

class MeshHolder : public Component {
public:
    Ref<Mesh> mesh;
};

class Renderer : public Component {
public:
    Renderer();
    ~Renderer() override;
    // More than sub-meshes: each further one draws the last sub-mesh again.
    std::vector<Ref<Material>> materials;
    // Copied; -1: all slots; an empty one clears. A slot's own block wins.
    void SetBlock(const Properties& block, int slot = -1);
    bool receive_shadows = true, light_probes = true;
    Bounds WorldBounds() const;

    // What it draws for a camera that sees its layer.
    struct Shape {
        Ref<Mesh> mesh;
        Matrix4x4 place{1};
        Bounds bounds;   // in the world
        int sorting = 0; // among transparent things of one queue: before the distance
    };
    virtual Shape ShapeFor(const Camera* camera) const { return {}; }

private:
    friend struct GpuAccess;
    std::vector<std::pair<int, Properties>> blocks;
};
BOOST_DESCRIBE_STRUCT(MeshHolder, (Component), (mesh))
BOOST_DESCRIBE_STRUCT(Renderer, (Component), (materials, receive_shadows, light_probes))
class MeshRenderer : public Renderer { // draws its object's MeshHolder
public:
    Shape ShapeFor(const Camera* camera) const override;

private:
    mutable Ref<MeshHolder> holder; // found once: objects are many, and each camera asks them all
};
class SkinnedRenderer : public Renderer {
public:
    Ref<Mesh> mesh;
    std::vector<Ref<Transform>> bones;
    Shape ShapeFor(const Camera* camera) const override;
};
class LineRenderer : public Renderer { // a strip that faces the camera; uv 0..1 along and across
public:
    Vector3 start{0}, end{0}; // in the world
    float start_width = 0.01f, end_width = 0.01f;
    Color start_color{1, 1, 1, 1}, end_color{1, 1, 1, 1};
    Shape ShapeFor(const Camera* camera) const override;

private:
    mutable Owned<Mesh> strip;
};
BOOST_DESCRIBE_STRUCT(MeshRenderer, (Renderer), ())
BOOST_DESCRIBE_STRUCT(SkinnedRenderer, (Renderer), (mesh, bones))
BOOST_DESCRIBE_STRUCT(LineRenderer, (Renderer),
                      (start, end, start_width, end_width, start_color, end_color))

Bounds Transformed(const Bounds& bounds, const Matrix4x4& matrix); // the box around the turned box

} // namespace engine
