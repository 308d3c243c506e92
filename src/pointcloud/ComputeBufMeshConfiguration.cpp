#include "pointcloud/ComputeBufMeshConfiguration.h"

#include <algorithm>
#include <numeric>

#include "engine/scene/Template.h"

using namespace engine;

ENGINE_COMPONENT(BoundingBoxComponent)
ENGINE_COMPONENT(ComputeBufMeshConfiguration)

void ComputeBufMeshConfiguration::OnStart()
{
    LoadShaders();
}

void ComputeBufMeshConfiguration::LoadShaders()
{
    material = Owned(Material::Create(Resource<Shader>("Custom/PointShader")));
    material->Set("_PointSize", std::max(pointRadius, 1.0f));
    pointRadius = 0;
}

// ── Objects that show nodes ──

Ref<SceneObject> ComputeBufMeshConfiguration::CreateDisplayObject(const std::string& name,
                                                                  const NodePoints& points,
                                                                  const BoundingBox& boundingBox,
                                                                  Ref<Transform> parent)
{
    auto display = SceneObject::Create(name, parent);
    display->transform->SetLocalPosition(Vector3(boundingBox.Min()));
    if (pointRadius > 0) {
        auto renderer = display->Add<CustomRenderer>();
        renderer->SetData(points, boundingBox, {material.Get(), pointRadius});
        if (!insns.All().empty() || !insns.PointsAreVisibleByDefault())
            renderer->UpdateAllPoints(insns);
    } else {
        AddMesh(*display, points, boundingBox);
    }
    return display;
}

void ComputeBufMeshConfiguration::AddMesh(SceneObject& display, const NodePoints& points,
                                          const BoundingBox& box)
{
    auto component = display.Add<BoundingBoxComponent>();
    component->boundingBox = box;
    component->num_vertices = points.verticesToStore.size();
    if (component->num_vertices == 0)
        return;
    component->mesh = Owned(Mesh::Create(display.name));
    component->mesh->vertices = points.verticesToStore;
    component->mesh->colors = points.colorsToStore;
    component->mesh->sub_meshes = {{Topology::Points, {}}};
    component->mesh->ComputeBounds();
    component->mesh->Changed();
    display.Add<MeshHolder>()->mesh = component->mesh.Get();
    auto renderer = display.Add<MeshRenderer>();
    renderer->materials = {material.Get()};
    renderer->receive_shadows = false;
    UpdatePointMeshIndices(*component);
}

void ComputeBufMeshConfiguration::SetSpacings(SceneObject& display_object, const Spacings& spacings)
{
    if (auto renderer = display_object.Get<CustomRenderer>())
        renderer->SetSpacings(spacings);
    auto component = display_object.Get<BoundingBoxComponent>();
    if (!component || !component->mesh.Get() || component->spacings == spacings)
        return;
    component->spacings = spacings;
    Properties block;
    DescribeSpacings(block, spacings, component->boundingBox);
    display_object.Get<MeshRenderer>()->SetBlock(block);
}

void ComputeBufMeshConfiguration::RemoveDisplayObject(Ref<SceneObject> display_object)
{
    Destroy(display_object); // its components own what is on the GPU
}

// ── Hiding ──

void ComputeBufMeshConfiguration::UpdatePointMeshIndices(BoundingBoxComponent& component) const
{
    if (!component.mesh.Get())
        return;
    const Bounds bounds = component.boundingBox.GetBoundsObject();
    ShowInsns::Relevant relevant = insns.For(bounds);
    auto& boxes = relevant.newest_first;
    while (!boxes.empty() && boxes.back().visible == relevant.visible_by_default)
        boxes.pop_back(); // nothing older could say otherwise

    auto renderer = component.object->Get<MeshRenderer>();
    renderer->SetEnabled(relevant.visible_by_default || !boxes.empty());
    if (!renderer->Enabled())
        return;
    const size_t all = component.num_vertices;
    if (boxes.empty() && component.num_vertices_shown == all)
        return;

    std::vector<uint32_t> indices;
    indices.reserve(all);
    if (boxes.empty()) {
        indices.resize(all);
        std::iota(indices.begin(), indices.end(), 0);
    } else {
        struct CheckerInsn {
            NotAlignedBounds::ContainsPointChecker chk;
            bool visible;
        };
        std::vector<CheckerInsn> checkers;
        for (const ShowInsn& insn : boxes)
            checkers.push_back(
                {NotAlignedBounds(insn.nabounds, -bounds.Min()).GetContainsPointChecker(),
                 insn.visible});
        const auto& vertices = component.mesh->vertices;
        for (uint32_t i = 0; i < all; ++i) {
            auto decides = std::ranges::find_if(
                checkers, [&](const CheckerInsn& insn) { return insn.chk(vertices[i]); });
            if (decides != checkers.end() ? decides->visible : relevant.visible_by_default)
                indices.push_back(i);
        }
        if (indices.size() == all && component.num_vertices_shown == all)
            return;
    }
    component.num_vertices_shown = indices.size();
    renderer->SetEnabled(!indices.empty());
    auto& drawn = component.mesh->sub_meshes.at(0).indices;
    drawn = std::move(indices);
    component.mesh->SetRange(0, int(drawn.size())); // the points themselves stay on the GPU
}

void ComputeBufMeshConfiguration::HidePointsInBounds(const NotAlignedBounds& box)
{
    const std::vector<NotAlignedBounds> changed = insns.Hide(box);
    if (changed.empty())
        return;
    for (const auto& renderer : object->Below<CustomRenderer>())
        if (changed.size() > 1 && changed.back().Intersects(renderer->Box()))
            renderer->UpdateAllPoints(insns);
        else
            renderer->HidePointsInBounds(box);
    for (const NotAlignedBounds& one : changed)
        UpdateMeshesLater(&one);
}

void ComputeBufMeshConfiguration::ShowAllPoints()
{
    insns.ShowAll();
    UpdateEverywhere();
}

void ComputeBufMeshConfiguration::InvertAllPoints()
{
    insns.Invert();
    UpdateEverywhere();
}

void ComputeBufMeshConfiguration::UpdateEverywhere()
{
    for (const auto& renderer : object->Below<CustomRenderer>())
        renderer->UpdateAllPoints(insns);
    UpdateMeshesLater(nullptr);
}

void ComputeBufMeshConfiguration::UpdateMeshesLater(const NotAlignedBounds* box)
{
    for (const auto& component : object->Below<BoundingBoxComponent>()) {
        if (component->update_pending ||
            (box && !box->Intersects(component->boundingBox.GetBoundsObject())))
            continue;
        component->update_pending = true;
        pending.push_back(component);
    }
}

void ComputeBufMeshConfiguration::OnFrame()
{
    constexpr int IN_ONE_FRAME = 32;
    for (int updated = 0; updated < IN_ONE_FRAME && !pending.empty();) {
        const auto component = pending.back();
        pending.pop_back();
        if (!component)
            continue;
        component->update_pending = false;
        UpdatePointMeshIndices(*component);
        ++updated;
    }
}
