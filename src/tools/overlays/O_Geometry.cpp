/*
 * Rebuilds a recorded mesh in two stages: Read parses and checks the record into plain vectors,
 * then DeserializeOverlay derives texture coordinates and hands mesh and materials to the object's
 * components. A bad record therefore throws before what is shown has changed. InitResources has to
 * run first, because it finds the components that the other methods write to.
 */
#include "tools/overlays/O_Geometry.h"

#include "engine/platform/ByteReader.h"
#include "tools/overlays/SelectionAssets.h"

using namespace engine;

ENGINE_COMPONENT(O_Geometry)

namespace {

constexpr float TILES = 3; // of the texture, in a metre

// A direction within the face, so that its texture lies flat.
Vector3 Along(Vector3 normal)
{
    // Both candidates are perpendicular to the normal. The second would vanish for a vertical
    // normal, so (0, 1, 0) takes the first and gives (1, 0, 0).
    return Normalized(std::abs(normal.y) > std::abs(normal.x) + std::abs(normal.z)
                          ? Vector3(normal.y, -normal.x, 0)
                          : Vector3(normal.z, 0, -normal.x));
}

struct Content {
    std::vector<Vector3> vertices, normals;
    std::vector<SubMesh> parts;
    std::vector<Ref<Material>> materials;
};

Content Read(IDeserialization& deser)
{
    Content content;
    content.vertices.resize(size_t(deser.CheckVectors(deser.NextInt())));
    for (Vector3& vertex : content.vertices)
        vertex = deser.NextVector3();
    if (deser.NextInt() != int(content.vertices.size()))
        throw BadRecord("a recorded mesh without a normal for each vertex");
    content.normals.resize(size_t(deser.CheckVectors(int(content.vertices.size()))));
    for (Vector3& normal : content.normals)
        normal = deser.NextVector3();

    for (int parts = deser.NextInt(); parts > 0; --parts) {
        const Color color = deser.NextColor();
        SubMesh part;
        part.topology = RecordedTopology(deser.NextInt());
        for (int count = deser.NextInt(); count > 0; --count) {
            const int index = deser.NextInt();
            // The sign is tested before the cast, which would turn a negative index into a huge
            // one.
            if (index < 0 || size_t(index) >= content.vertices.size())
                throw BadRecord("a recorded mesh with an index beyond its vertices");
            part.indices.push_back(uint32_t(index));
        }
        // Materials and parts grow together, so each part finds its material at the same position.
        content.materials.push_back(part.topology == Topology::Triangles
                                        ? SelectionAssets::GetMaterialReplay(color)
                                        : SelectionAssets::GetUnlitMaterial(color));
        content.parts.push_back(std::move(part));
    }
    return content;
}

} // namespace

void O_Geometry::InitResources()
{
    mesh_renderer = object->Get<Renderer>();
    mesh_filter = object->Get<MeshHolder>();
}

void O_Geometry::FreeResources()
{
    // The component lets go of the mesh before its owner releases it.
    mesh_filter->mesh = nullptr;
    mesh = {};
}

void O_Geometry::SerializeOverlay(ISerialization&)
{
    throw std::logic_error("should not need to serialize O_Geometry any more");
}

void O_Geometry::DeserializeOverlay(IDeserialization& deser, Vector3)
{
    Content content = Read(deser);
    auto made = Owned(Mesh::Create(object->name));
    Mesh& m = *made.Get();
    for (size_t i = 0; i < content.vertices.size(); ++i) {
        const Vector3 vertex = content.vertices[i], normal = content.normals[i];
        const Vector3 along = Along(normal);
        // With normal (0, 1, 0) the axes are x and -z, so a vertex at (0.5, 0, 0.2) gets (1.5,
        // -0.6). Neighbouring faces with the same normal continue one pattern.
        m.uv.emplace_back(TILES * glm::dot(vertex, along),
                          TILES * glm::dot(vertex, glm::cross(normal, along)), 0, 0);
    }
    m.vertices = std::move(content.vertices);
    m.normals = std::move(content.normals);
    m.sub_meshes = std::move(content.parts);
    m.ComputeBounds();
    m.Changed();
    mesh_renderer->materials = std::move(content.materials);
    // The component gets the new mesh before the assignment below releases the old one.
    mesh_filter->mesh = made.Get();
    mesh = std::move(made);
}

Topology RecordedTopology(int number)
{
    const auto topology = Topology(number);
    switch (topology) {
    case Topology::Triangles:
    case Topology::Quads:
    case Topology::Lines:
    case Topology::LineStrip:
    case Topology::Points:
        return topology;
    }
    // Reached by numbers that match no case, since the cast above accepts them unchecked.
    throw BadRecord("a mesh of an unknown topology");
}
