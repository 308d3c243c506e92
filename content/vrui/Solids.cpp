/*
 * Collects triangles from several shapes in shared arrays and turns them into one mesh. AddRing
 * makes a profile for AddTurned, which makes rings of points for AddSkin, and that one appends
 * vertices, normals, uv and indices. Finish comes after the last shape, because the mesh gets
 * copies of the arrays.
 */
#include "content/vrui/Solids.h"

#include "engine/scene/Template.h"

using namespace engine;

// Scale acts first, then rotation, then the shift. Without angles, scale 2 and a shift of 1 along
// X take x = 1 to 3.
Matrix4x4 Placed(Vector3 at, Vector3 angles, Vector3 scale)
{
    Matrix4x4 place = glm::mat4_cast(Euler(angles));
    for (int axis = 0; axis < 3; ++axis)
        place[axis] *= scale[axis];
    place[3] = Vector4(at, 1);
    return place;
}

// Joins each ring to the next with a band of triangles. The ends stay open unless their rings
// shrink to a point. There must be at least one ring, and all need as many points as the first,
// since the indices are computed from that count.
void Solids::AddSkin(const std::vector<std::vector<Vector3>>& sections)
{
    const auto first = uint32_t(vertices.size());
    const auto around = uint32_t(sections.at(0).size());
    Vector3 middle(0);
    for (auto& ring : sections)
        for (const Vector3& point : ring) {
            vertices.push_back(point);
            middle += point / float(around * sections.size());
        }
    std::vector<uint32_t> skin;
    for (uint32_t s = 0; s + 1 < sections.size(); ++s)
        for (uint32_t i = 0; i < around; ++i) {
            // The remainder closes the ring: with 4 points, the last one, i = 3, is joined to
            // point 0.
            const uint32_t a = first + s * around + i, b = first + s * around + (i + 1) % around;
            skin.insert(skin.end(), {a, b, a + around, b, b + around, a + around});
        }
    // Whichever way the rings run, the visible side is outside.
    float volume = 0;
    // Sums six times the signed volume of the tetrahedra from the middle to each triangle. It
    // works on placed points, so a mirroring scale is corrected too.
    for (size_t i = 0; i < skin.size(); i += 3)
        volume += glm::dot(vertices[skin[i]] - middle, glm::cross(vertices[skin[i + 1]] - middle,
                                                                  vertices[skin[i + 2]] - middle));
    if (volume < 0)
        for (size_t i = 0; i < skin.size(); i += 3)
            std::swap(skin[i + 1], skin[i + 2]);
    // Only the new vertices get a zero to sum onto; normals of earlier shapes stay.
    normals.resize(vertices.size(), Vector3(0));
    for (size_t i = 0; i < skin.size(); i += 3) {
        const Vector3 a = vertices[skin[i]];
        // Left at its full length, twice the triangle's area, so large triangles count more in the
        // smoothed normal.
        const Vector3 n = glm::cross(vertices[skin[i + 1]] - a, vertices[skin[i + 2]] - a);
        for (size_t corner = 0; corner < 3; ++corner)
            normals[skin[i + corner]] += n;
    }
    // A vertex with only triangles of no area has a zero sum, which normalize would turn into NaN;
    // it points up instead.
    for (size_t i = first; i < vertices.size(); ++i)
        normals[i] =
            glm::dot(normals[i], normals[i]) > 0 ? glm::normalize(normals[i]) : Vector3(0, 1, 0);
    // Existing entries keep their value, so `part` has to be set before the shape that it belongs
    // to.
    uv.resize(vertices.size(), Vector4(part, 0, 0, 0));
    indices.insert(indices.end(), skin.begin(), skin.end());
}

// In `line`, x is the distance from the Y axis and y the height. No corner is repeated at 360
// degrees, because AddSkin closes the ring.
void Solids::AddTurned(const std::vector<Vector2>& line, const Matrix4x4& place, int corners)
{
    std::vector<std::vector<Vector3>> sections;
    for (Vector2 at : line) {
        auto& ring = sections.emplace_back();
        for (int i = 0; i < corners; ++i) {
            const float turn = glm::radians(360.0f * float(i) / float(corners));
            const Vector3 point(at.x * std::cos(turn), at.y, at.x * std::sin(turn));
            ring.push_back(Vector3(place * Vector4(point, 1)));
        }
    }
    AddSkin(sections);
}

void Solids::AddRing(float radius, float thickness, const Matrix4x4& place)
{
    constexpr int STEPS = 12;
    std::vector<Vector2> line;
    // Step 12 comes back to step 0, since AddSkin doesn't join the last section to the first. That
    // makes 13 sections of 48 points, 624 vertices.
    for (int i = 0; i <= STEPS; ++i) {
        const float turn = glm::radians(360.0f * float(i) / STEPS);
        line.emplace_back(radius + thickness * std::cos(turn), thickness * std::sin(turn));
    }
    AddTurned(line, place, 48);
}

Ref<Mesh> Solids::Finish(const char* name)
{
    auto mesh = Mesh::Create(name);
    mesh->vertices = vertices;
    mesh->normals = normals;
    mesh->uv = uv;
    mesh->sub_meshes = {SubMesh{Topology::Triangles, indices}};
    mesh->ComputeBounds();
    mesh->Changed();
    return mesh;
}

// Position, angles and size are local to the parent, so a scaled parent scales the part as well.
Ref<SceneObject> AddPart(Ref<Transform> parent, const char* name, Ref<Mesh> mesh,
                         const char* material, Vector3 at, Vector3 size, Vector3 angles)
{
    auto part = SceneObject::Create(name, parent);
    part->transform->SetLocalPosition(at);
    part->transform->SetLocalRotation(Euler(angles));
    part->transform->SetLocalScale(size);
    part->Add<MeshHolder>()->mesh = mesh;
    part->Add<MeshRenderer>()->materials = {Resource<Material>(material)};
    return part;
}

// Reaches only the objects that exist at the call, so the parts have to be added first.
void PutOnLayer(SceneObject& root, int layer)
{
    for (auto& part : root.Below<Transform>(true))
        part->object->layer = layer;
}
