// What readers ask about a model's content and its index.

#include "geometry/AbstractGeometry.h"
#include "geometry/Geometry.h"
#include "geometry/Tolerance.h"
#include "geometry/WithSubgroups.h"

using engine::Vector3;

// ── Content ──

std::shared_ptr<GroupGeometry> Geometry::ReadAccess::CurrentGroup() const
{
    return _geometry.current_ggeom();
}

std::shared_ptr<ComponentDefinition> Geometry::ReadAccess::CurrentCDef() const
{
    return CurrentGroup()->gdef->cdef;
}

std::shared_ptr<ComponentDefinition> Geometry::ReadAccess::TryGetCDefFromId(int id) const
{
    return _geometry.Th_GetComponentDefinition(id);
}

int Geometry::ReadAccess::CountTotalCDefs() const
{
    return static_cast<int>(_geometry.component_definitions.size());
}

std::vector<std::shared_ptr<FaceDefinition>>
Geometry::ReadAccess::FindCurrentFacesWithIds(const std::unordered_set<int>& ids) const
{
    std::vector<std::shared_ptr<FaceDefinition>> faces;
    for (auto& fedef : CurrentCDef()->FacesEdges())
        if (fedef->IfFace() && ids.contains(fedef->entity_id))
            faces.push_back(std::static_pointer_cast<FaceDefinition>(fedef));
    return faces;
}

std::vector<std::shared_ptr<ComponentDefinition>>
Geometry::ReadAccess::ComponentsAlwaysFacingCamera() const
{
    std::vector<std::shared_ptr<ComponentDefinition>> components;
    for (int id : _geometry.component_definitions_always_facing_camera)
        if (auto cdef = _geometry.Th_GetComponentDefinition(id))
            components.push_back(std::move(cdef));
    return components;
}

bool Geometry::ReadAccess::CurrentPathContainsCDefId(int id) const
{
    for (auto ggeom = CurrentGroup(); ggeom; ggeom = ggeom->Parent())
        if (ggeom->gdef->cdef->cdef_id == id)
            return true;
    return false;
}

// ── Boxes ──

bool Geometry::ReadAccess::TryComputeThisLevelBounds(ComponentDefinition& cdef,
                                                     BoundsBuilder& builder) const
{
    builder = {};
    if (auto known = cdef.ThisLevelBounds()) {
        builder.Add(*known);
        return true;
    }
    if (!cdef.face_edge_definitions)
        return false;
    for (auto& fedef : cdef.FacesEdges())
        fedef->AddBounds(builder);
    cdef.KeepThisLevelBounds(builder.GetBounds());
    return true;
}

namespace {
struct Boxes {
    using Total = engine::Bounds;
    const Geometry::ReadAccess& access;

    static std::optional<Total> Known(const ComponentDefinition& cdef)
    {
        return cdef.GlobalBounds();
    }
    std::optional<BoundsBuilder> Own(ComponentDefinition& cdef) const
    {
        BoundsBuilder builder;
        if (!access.TryComputeThisLevelBounds(cdef, builder))
            return std::nullopt;
        return builder;
    }
    static void Add(BoundsBuilder& sum, const Total& inner, const GroupDefinition& placed)
    {
        sum.Add(NotAlignedBounds(inner, placed.original_matrix));
    }
    static Total Finish(const BoundsBuilder& sum) { return sum.GetBounds(); }
    static void Keep(ComponentDefinition& cdef, const Total& total)
    {
        cdef.KeepGlobalBounds(total);
    }
};
} // namespace
engine::Bounds Geometry::ReadAccess::ComputeBounds(ComponentDefinition& cdef) const
{
    return WithSubgroups(cdef, Boxes{*this});
}

engine::Bounds
Geometry::ReadAccess::GetLocalBoundsTransformed(ComponentDefinition& cdef,
                                                const engine::Matrix4x4& matrix) const
{
    BoundsBuilder builder;
    for (auto& [id, gdef] : cdef.subgroups())
        builder.Add(NotAlignedBounds(ComputeBounds(*gdef->cdef),
                                     matrix * engine::Matrix4x4(gdef->original_matrix)));
    for (auto& fedef : cdef.FacesEdges())
        fedef->ForEachVertex([&](const Vector3d& vertex) {
            builder.Add(Vector3(matrix * engine::Vector4(static_cast<Vector3>(vertex), 1)));
        });
    return builder.GetBounds();
}

// ── Index ──

namespace {

// Says whether a box holds one of many points, within a tolerance, without looking at most of them.
class PlacesInBoxes {
public:
    PlacesInBoxes(const std::vector<Vector3d>& places, float epsilon)
        : epsilon(epsilon), points(places.begin(), places.end())
    {
        Sort(0, points.size(), 0);
    }
    bool AnyIn(const BBox& box) const { return AnyIn(box, 0, points.size(), 0); }

private:
    // Each part has its middle point in the middle, and lies on both sides of it along one axis.
    void Sort(size_t first, size_t end, int axis)
    {
        if (end - first < 2)
            return;
        const size_t middle = (first + end) / 2;
        std::nth_element(points.begin() + first, points.begin() + middle, points.begin() + end,
                         [axis](const Vector3& a, const Vector3& b) { return a[axis] < b[axis]; });
        Sort(first, middle, (axis + 1) % 3);
        Sort(middle + 1, end, (axis + 1) % 3);
    }
    bool AnyIn(const BBox& box, size_t first, size_t end, int axis) const
    {
        if (first == end)
            return false;
        const size_t middle = (first + end) / 2;
        const PointFamily point(points[middle], epsilon);
        return box.TouchesAll(point) ||
               (box.min[axis] <= point.min_plus_epsilon[axis] &&
                AnyIn(box, first, middle, (axis + 1) % 3)) ||
               (point.max_minus_epsilon[axis] <= box.max[axis] &&
                AnyIn(box, middle + 1, end, (axis + 1) % 3));
    }

    const float epsilon;
    std::vector<Vector3> points;
};

} // namespace

std::shared_ptr<AbstractGeometry> Geometry::BVHAccess::Locate(float distance_max,
                                                              BVH::DistanceToNode locator) const
{
    return std::static_pointer_cast<AbstractGeometry>(_bvh_tree.Locate(distance_max, locator));
}

engine::Bounds Geometry::BVHAccess::GetBoundsOrZero() const
{
    auto bounds = _bvh_tree.GetBounds();
    return bounds ? static_cast<engine::Bounds>(*bounds) : engine::Bounds();
}

std::vector<std::shared_ptr<FaceEdgeDefinition>>
Geometry::BVHAccess::AllCurrentFacesAndEdgesNear(const std::vector<Vector3d>& near_points) const
{
    constexpr auto EPSILON = static_cast<float>(POINT_EPSILON);
    std::vector<std::shared_ptr<FaceEdgeDefinition>> found;
    if (near_points.empty())
        return found;
    const PlacesInBoxes places(near_points, EPSILON);

    _bvh_tree.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (node.IsLeaf()) {
            auto& geom = AsGeometry(node);
            if (geom.group_geom->is_active_self())
                found.push_back(geom.GetFaceEdgeDefinition());
            return false;
        }
        return places.AnyIn(node.bbox());
    });
    return found;
}

bool Geometry::BVHAccess::TryFindExactEdge(SymEdge& edge) const
{
    constexpr double CLOSE_ENOUGH2 = 1e-5; // about 3 mm: callers give points from single precision
    const PointFamily ends(static_cast<Vector3>(edge.v1), static_cast<Vector3>(edge.v2),
                           static_cast<float>(POINT_EPSILON));
    std::optional<SymEdge> found;
    _bvh_tree.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (!node.IsLeaf())
            return node.bbox().TouchesAll(ends);
        auto& geom = AsGeometry(node);
        if (!geom.group_geom->is_active_self())
            return false;
        geom.Definition().ForEachEdge(
            [&](const SymEdge& stored) {
                if (!found && EndsWithin(stored, edge, CLOSE_ENOUGH2))
                    found = stored;
            },
            false);
        if (found)
            return std::nullopt;
        return false;
    });
    if (found)
        edge = *found;
    return found.has_value();
}
