/*
 * Keeps the content and placements of one definition, and changes its coordinate frame when a
 * group is opened or closed natively. Opening and closing note the frame before and after and pass
 * both to the drawn places of faces, edges and texts, to the subgroups inside and to the
 * placements outside; rendered matrices and kept boxes follow last. The search for placements goes
 * through the living definitions once, and its result is shared by way of the cache.
 */
#include "geometry/ComponentDefinition.h"

#include "geometry/FreeLater.h"
#include "geometry/Geometry.h"
#include "geometry/NativeTransform.h"
#include "geometry/TextDefinition.h"

ComponentDefinition::ComponentDefinition() = default;

ComponentDefinition::~ComponentDefinition()
{
    // The move leaves the map with empty pointers, so its own destruction releases no subgroup
    // here.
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
    // The definition is getting a placement, perhaps a further one, so what was known about its
    // being placed once no longer holds.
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
    // With fewer than two points the estimate is gone, but the box made from an earlier one stays.
    if (bounds_estimate.size() < 2)
        return;
    external_cdef_bounds =
        engine::Bounds::FromMinMax(static_cast<engine::Vector3>(bounds_estimate[0]),
                                   static_cast<engine::Vector3>(bounds_estimate[1]));
    d_external_cdef_bounds = bounds_estimate;
}

// ── Frames ──

NativeFrame ComponentDefinition::ContentFrame() const
{
    const auto native = native_transform;
    return native ? NativeFrame{native->transform, native->inverse} : NativeFrame();
}

const ComponentDefinition::NativeCache::Placements&
ComponentDefinition::NativeCache::PlacementsOf(const ComponentDefinition& cdef,
                                               const Geometry& geometry)
{
    if (!cache) {
        // Filled once and not refreshed, so one cache fits one operation in which no placement
        // comes or goes.
        cache.emplace();
        for (auto& parent : geometry.Th_EnumLivingComponentDefinitions())
            for (auto& [id, gdef] : parent->subgroups())
                (*cache)[gdef->cdef.get()].push_back({gdef, parent});
    }
    return (*cache)[&cdef];
}

void ComponentDefinition::Th_NativeTransformCDef(const std::shared_ptr<GroupGeometry>& owner_ggeom,
                                                 const std::optional<Matrix4x4d>& transform_open,
                                                 NativeCache& nc)
{
    if (!transform_open && !native_transform)
        return;
    // Has to be taken before native_transform is replaced, or `from` and `to` would be the same.
    const NativeFrame from = ContentFrame();
    if (transform_open) {
        auto opened = std::make_shared<NativeTransform>();
        opened->owner = owner_ggeom;
        // The inverse is multiplied in the opposite order, as the inverse of A * B is B's inverse
        // times A's. With no frame before, the two are simply the given matrix and its inverse.
        opened->Update(*transform_open * from.transform,
                       from.inverse * Matrix4x4d::Inverse(*transform_open));
        native_transform = std::move(opened);
    } else {
        native_transform.reset();
    }
    const NativeFrame to = ContentFrame();

    for (auto& fedef : FacesEdges())
        drawn_places.Move(fedef, from, to);
    for (auto& tdef : text_definitions)
        drawn_places.Move(tdef, from, to);
    drawn_places.ForgetFreed();
    for (auto& [id, gdef] : _subgroups) {
        const NativeFrame inner = gdef->cdef->ContentFrame();
        // Here the outer frame changes and the inner one stays; for the placements of this
        // definition, below, it is the other way round.
        gdef->Reframe({from, inner}, {to, inner});
    }
    if (auto geometry = owner_ggeom->geometry.lock()) {
        const auto& placements = nc.PlacementsOf(*this, *geometry);
        auto& own = owner_ggeom->gdef;
        bool found_own = false;
        for (auto& [gdef, around] : placements) {
            found_own = found_own || gdef == own;
            const NativeFrame outer = around->ContentFrame();
            gdef->Reframe({outer, from}, {outer, to});
        }
        // One that has been replaced in its parent may come back by an undo.
        if (!found_own) {
            const auto parent = owner_ggeom->Parent();
            const NativeFrame outer = parent ? parent->gdef->cdef->ContentFrame() : NativeFrame();
            own->Reframe({outer, from}, {outer, to});
        }
    }
    for (auto& ggeom : rendered_groups.All())
        ggeom->UpdateMatrix();
    ClearGlobalBounds();
    ClearThisLevelBounds();
}

void ComponentDefinition::Th_ExchangeOwnFrame(const Matrix4x4d& transform,
                                              const Matrix4x4d& inverse, OtherOwnFrame& other,
                                              const Geometry& geometry)
{
    std::vector<std::shared_ptr<GroupDefinition>> touched;
    for (auto& [id, gdef] : _subgroups)
        touched.push_back(gdef);
    NativeCache cache;
    for (auto& placement : cache.PlacementsOf(*this, geometry))
        touched.push_back(placement.gdef);
    // The drawn state is taken out while the old frame is still in force, so `before` describes
    // that one.
    OtherOwnFrame before{std::move(drawn_places), {}};
    for (auto& gdef : touched)
        if (auto drawn = gdef->TakeDrawn())
            before.placements.emplace_back(gdef, *drawn);

    // Needs a native_transform to be set. A copy is changed, so whoever still holds the old one
    // sees no difference.
    auto changed = std::make_shared<NativeTransform>(*native_transform);
    changed->Update(transform, inverse);
    native_transform = std::move(changed);

    drawn_places = std::move(other.drawn_places);
    for (auto& [gdef, drawn] : other.placements)
        if (auto alive = gdef.lock())
            alive->SetDrawn(drawn);
    // Now `other` holds the way back: a second call with the old matrices and this same object
    // brings the former state in again.
    other = std::move(before);
}
