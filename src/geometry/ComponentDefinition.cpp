#include "geometry/ComponentDefinition.h"

#include "geometry/FreeLater.h"
#include "geometry/Geometry.h"
#include "geometry/NativeTransform.h"
#include "geometry/TextDefinition.h"

ComponentDefinition::ComponentDefinition() = default;

ComponentDefinition::~ComponentDefinition()
{
    for (auto& [id, gdef] : _subgroups)
        FreeLater(std::move(gdef));
}

const char* ComponentDefinition::Kind() const
{
    return is_image ? "image" : is_component_instance ? "component" : "group";
}

const FaceEdgeList& ComponentDefinition::FacesEdges() const
{
    static const FaceEdgeList none;
    return face_edge_definitions ? *face_edge_definitions : none;
}

std::shared_ptr<GroupDefinition> ComponentDefinition::Subgroup(int group_id) const
{
    auto found = _subgroups.find(group_id);
    return found == _subgroups.end() ? nullptr : found->second;
}

void ComponentDefinition::AddSubgroup(std::shared_ptr<GroupDefinition> gdef)
{
    gdef->cdef->known_unique = false;
    const int id = gdef->group_id;
    _subgroups.insert_or_assign(id, std::move(gdef));
}

void ComponentDefinition::RemoveSubgroup(const GroupDefinition& gdef)
{
    _subgroups.erase(gdef.group_id);
}

bool ComponentDefinition::IsCompletelyEmpty() const
{
    return FacesEdges().empty() && _subgroups.empty() && text_definitions.empty();
}

void ComponentDefinition::Th_SetExternalCDefBounds(const std::vector<Vector3d>& bounds_estimate)
{
    d_external_cdef_bounds.clear();
    if (bounds_estimate.size() < 2)
        return;
    external_cdef_bounds =
        engine::Bounds::FromMinMax(static_cast<engine::Vector3>(bounds_estimate[0]),
                                   static_cast<engine::Vector3>(bounds_estimate[1]));
    d_external_cdef_bounds = bounds_estimate;
}

const ComponentDefinition::NativeCache::Placements&
ComponentDefinition::NativeCache::PlacementsOf(const ComponentDefinition& cdef,
                                               const Geometry& geometry)
{
    if (!cache) {
        cache.emplace();
        for (auto& parent : geometry.Th_EnumAllComponentDefinitions())
            for (auto& [id, gdef] : parent->subgroups())
                (*cache)[gdef->cdef.get()].push_back(gdef);
    }
    return (*cache)[&cdef];
}

void ComponentDefinition::Th_NativeTransformCDef(const std::shared_ptr<GroupGeometry>& owner_ggeom,
                                                 const std::optional<Matrix4x4d>& transform_open,
                                                 NativeCache& nc)
{
    Matrix4x4d step, step_inverse;
    if (transform_open) {
        step = *transform_open;
        step_inverse = Matrix4x4d::Inverse(step);
        const NativeTransform before = native_transform ? *native_transform : NativeTransform();
        auto opened = std::make_shared<NativeTransform>();
        opened->owner = owner_ggeom;
        opened->Update(step * before.transform, before.inverse * step_inverse);
        native_transform = std::move(opened);
    } else {
        if (!native_transform)
            return;
        step = native_transform->inverse;
        step_inverse = native_transform->transform;
        native_transform.reset();
    }

    const bool reverse = step.NegativeDet();
    for (auto& fedef : FacesEdges())
        fedef->TransformFaceEdge(step, step_inverse, reverse);
    for (auto& tdef : text_definitions)
        tdef->TransformText(step);
    for (auto& [id, gdef] : _subgroups)
        gdef->TransformGroup(step, step_inverse);
    if (auto geometry = owner_ggeom->geometry.lock()) {
        const auto& placements = nc.PlacementsOf(*this, *geometry);
        for (auto& gdef : placements)
            gdef->InverseTransformGroup(step, step_inverse);
        // One that has been replaced in its parent may come back by an undo.
        if (auto& own = owner_ggeom->gdef;
            std::find(placements.begin(), placements.end(), own) == placements.end())
            own->InverseTransformGroup(step, step_inverse);
    }
    for (auto& ggeom : rendered_groups.All())
        ggeom->UpdateMatrix();
    ClearGlobalBounds();
    ClearThisLevelBounds();
}
