#include "tools/transform/MovedGroups.h"

#include "geometry/Geometry.h"
#include "model/Model.h"

using namespace engine;

namespace {

// Of all copies that blink as meshes: a hundred copies of a large group would take gigabytes.
constexpr size_t MOST_TRIANGLES = 200000;

std::vector<Ref<MeshHolder>> Meshes(const SceneObject& copy)
{
    std::vector<Ref<MeshHolder>> found;
    for (auto& holder : copy.Below<MeshHolder>(true))
        if (holder->mesh)
            found.push_back(holder);
    return found;
}
size_t CountTriangles(const std::vector<Ref<MeshHolder>>& meshes)
{
    size_t indices = 0;
    for (const auto& holder : meshes)
        for (const SubMesh& part : holder->mesh->sub_meshes)
            if (part.topology == Topology::Triangles)
                indices += part.indices.size();
    return indices / 3;
}

} // namespace

MovedGroups::MovedGroups(std::vector<std::shared_ptr<GroupGeometry>> moved)
    : groups(std::move(moved))
{
    const auto geometry = ToolBase::model().geometry;
    if (groups.empty() || !geometry)
        return;
    auto access = geometry->WaitReadAccess();
    for (const auto& group : groups)
        boxes.emplace_back(access->ComputeBounds(*group->gdef->cdef),
                           group->GetRotatedGDefMatrix());
}

void MovedGroups::Show(Ref<MeshHolder> mesh_template, const ToolBase::Transfer& how)
{
    copies.clear();
    stretched = {};
    if (groups.empty())
        return;
    if (auto copy = ToolBase::TransferTemporarilyAllContent(groups, mesh_template, how))
        copies.emplace_back(copy);
}

Ref<SceneObject> MovedGroups::FirstCopy() const
{
    return copies.empty() ? Ref<SceneObject>() : copies.front().Get();
}

void MovedGroups::Place(size_t number, const Matrix4x4d& matrix)
{
    const Ref<SceneObject> first = FirstCopy();
    if (!first)
        return;
    if (number == copies.size() + 1 && !Meshes(*first).empty()) // which arrive some frames later
        copies.emplace_back(Instantiate(first, first->transform->Parent()));
    if (number > copies.size())
        return;
    Transform& place = *copies[number - 1].Get()->transform;
    place.SetLocalPosition(matrix.ExtractPosition());
    place.SetLocalRotation(matrix.ExtractRotation());
    place.SetLocalScale(matrix.ExtractScale());
}

void MovedGroups::EndCopies(size_t count)
{
    count = std::max<size_t>(count, 1); // the others are made from the first one
    if (copies.size() > count)
        copies.erase(copies.begin() + ptrdiff_t(count), copies.end());
}

void MovedGroups::Stretch(Vector3 position, Quaternion frame, Vector3 factors)
{
    const Ref<SceneObject> copy = FirstCopy();
    if (!copy)
        return;
    if (!stretched) {
        stretched = Owned(SceneObject::Create("Stretched", copy->transform->Parent()));
        copy->transform->SetParent(stretched->transform, Keep::Local);
    }
    copy->transform->SetLocalRotation(glm::conjugate(frame));
    stretched->transform->SetLocalPosition(position);
    stretched->transform->SetLocalRotation(frame);
    stretched->transform->SetLocalScale(factors);
}

void MovedGroups::AddBoxes(O_InstancedEdgesBase& edges, const Matrix4x4d& matrix) const
{
    const Matrix4x4 placed(matrix);
    for (const NotAlignedBounds& box : boxes)
        ToolBase::OverlayBoxEdges(edges, NotAlignedBounds(box, placed));
}

void MovedGroups::OverlayLeaving() const
{
    if (boxes.empty())
        return;
    AddBoxes(*ToolBase::ManyLines(SelectionAssets::Current().looks.defaultMaterial,
                                  ToolBase::THIN_LINE, true),
             Matrix4x4d::identity);
}

void MovedGroups::OverlayArriving(size_t number, const Matrix4x4d& matrix) const
{
    if (boxes.empty())
        return;
    const Ref<SceneObject> first = FirstCopy();
    const auto meshes = first ? Meshes(*first) : std::vector<Ref<MeshHolder>>();
    if (meshes.empty() || (number > 1 && number * CountTriangles(meshes) > MOST_TRIANGLES)) {
        AddBoxes(*ToolBase::ManyLines(SelectionAssets::Current().looks.defaultMaterial), matrix);
        return;
    }
    const Matrix4x4 placed(matrix);
    for (const auto& holder : meshes) {
        Mesh& blinking = ToolBase::OverlayMesh({});
        blinking.vertices = holder->mesh->vertices;
        for (Vector3& vertex : blinking.vertices)
            vertex = Vector3(placed * Vector4(vertex, 1));
        blinking.normals = holder->mesh->normals;
        blinking.sub_meshes = holder->mesh->sub_meshes;
        blinking.ComputeBounds();
        blinking.Changed();
    }
}
