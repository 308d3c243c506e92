#include "tools/selecting/SelectionSearch.h"

#include <unordered_set>

#include "core/MyVector3Extension.h"

using namespace engine;

// ── Boxes ──

Matrix4x4 TrAxes::Model2Ref_Matrix3x3() const
{
    Matrix4x4 matrix(1);
    for (int axis = 0; axis < 3; ++axis)
        matrix[axis] = Vector4(Vector3(Model2Ref(Vector3d::FromAxis(axis))), 0);
    return matrix;
}

bool SelectionBox::Contains(const Vector3d& p) const
{
    return min_ref.x <= p.x && p.x <= max_ref.x && min_ref.y <= p.y && p.y <= max_ref.y &&
           min_ref.z <= p.z && p.z <= max_ref.z;
}

Vector3d SelectionBox::Corner(int k) const
{
    return axes.Ref2Model({k & 1 ? min_ref.x : max_ref.x, k & 2 ? min_ref.y : max_ref.y,
                           k & 4 ? min_ref.z : max_ref.z});
}

BBox SelectionBox::AroundIt() const
{
    BBoxBuilder builder;
    for (int k = 0; k < 8; ++k)
        builder.Add(Vector3(Corner(k)));
    // Corners are rounded where the axes are turned, and again to single precision.
    const BBox box = builder.GetBBox();
    const Vector3 largest = glm::max(glm::abs(box.min), glm::abs(box.max));
    constexpr float ROUNDING = 1e-6f;
    return builder.GetBBox(largest * ROUNDING);
}

bool SelectionSearch::SegmentTouchesBox(const Vector3d& v1, const Vector3d& v2, const Vector3d& min,
                                        const Vector3d& max)
{
    bool crosses = false;
    // How far each end is outside the plane of one side; the plane is crossed at `t` of the way.
    auto outside = [&](double a, double b, int axis) {
        if (a <= 0 && b <= 0)
            return std::optional<bool>();
        if (a >= 0 && b >= 0)
            return std::optional(false);
        crosses = true;
        const Vector3d at = v1 + (v2 - v1) * (a / (a - b));
        for (const int other : {(axis + 1) % 3, (axis + 2) % 3})
            if (at[other] < min[other] || at[other] > max[other])
                return std::optional<bool>();
        return std::optional(true);
    };
    for (int axis = 0; axis < 3; ++axis)
        if (auto answer = outside(min[axis] - v1[axis], min[axis] - v2[axis], axis))
            return *answer;
    for (int axis = 0; axis < 3; ++axis)
        if (auto answer = outside(v1[axis] - max[axis], v2[axis] - max[axis], axis))
            return *answer;
    return !crosses; // both ends inside
}

// ── Searches ──

namespace {

// One side of a face, or an edge: where it lies in the model and along the axes.
struct Corner {
    Vector3d in_model, ref;
};

class Placing {
public:
    Placing(const GroupGeometry& group, const TrAxes& axes) : group(group), axes(axes) {}
    Corner operator()(const Vector3d& v) const
    {
        const Vector3d in_model = group.is_identity() ? v : group.matrix().MultiplyPoint(v);
        return {in_model, axes.Model2Ref(in_model)};
    }

private:
    const GroupGeometry& group;
    const TrAxes& axes;
};

// Shows every side of every loop, each loop's closing one first, until the callback returns true.
template <class F>
bool AnySide(const FaceDefinition& face, const Placing& place, std::vector<Corner>& corners, F see)
{
    bool found = false;
    face.ForEachLoop([&](const FaceDefinition::Loop& loop) {
        corners.clear();
        for (const Vector3d& vertex : loop)
            corners.push_back(place(vertex));
        for (size_t i = 0; i < corners.size() && !found; ++i)
            found = see(corners[i == 0 ? corners.size() - 1 : i - 1], corners[i]);
        return !found;
    });
    return found;
}

// A box inside a large face touches none of its edges.
bool BoxIsInsidePolygon(const FaceGeometry& face, const SelectionBox& box)
{
    const AffineSpace::Plane& plane = face.GetLocalPlane();
    for (const int k : {3, 1, 2, 0}) { // the corners with the highest z
        const Vector3d p1 = box.Corner(k), p2 = box.Corner(7 - k);
        const double a = plane.SignedDistanceToPoint(p1), b = plane.SignedDistanceToPoint(p2);
        if (a * b < 0)
            return face.PointInsideFace(p1 + (p2 - p1) * (a / (a - b)));
    }
    return false;
}

// Of groups that are found somewhere below the opened one: its own children on the way there. Each
// group is looked at once, however many faces it has.
class ChildrenOnTheWay {
public:
    explicit ChildrenOnTheWay(const GroupGeometry& opened) : opened(opened) {}
    bool Has(const GroupGeometry& group) // then nothing in it can add more
    {
        return &group == last || (seen.contains(&group) && (last = &group));
    }
    void Add(std::shared_ptr<GroupGeometry> group)
    {
        while (group && seen.insert(group.get()).second) {
            auto parent = group->Parent();
            if (parent.get() == &opened)
                children.insert(group);
            group = parent.get() == &opened ? nullptr : parent;
        }
    }
    PickedItems::GroupSet children;

private:
    const GroupGeometry& opened;
    std::unordered_set<const GroupGeometry*> seen; // under the access they stay
    const GroupGeometry* last = nullptr;           // neighbours are often of one group
};

} // namespace

SelectionSearch::ChildBounds SelectionSearch::BoundsOfChildren(const Geometry::BVHAccess& access,
                                                               const TrAxes& axes)
{
    ChildBounds children;
    const Matrix4x4 to_ref = axes.Model2Ref_Matrix3x3();
    for (const auto& child : access.read_access.CurrentGroup()->children)
        children.push_back(
            {child, access.read_access.GetLocalBoundsTransformed(
                        *child->gdef->cdef, to_ref * Matrix4x4(child->GetRotatedGDefMatrix()))});
    return children;
}

PickedItems SelectionSearch::SelectByWindow(const Geometry::BVHAccess& access,
                                            const SelectionBox& box, const ChildBounds& children)
{
    PickedItems found;
    const BBox around = box.AroundIt();
    std::vector<Corner> corners;
    access.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (!node.IsLeaf())
            return node.bbox().Touches(around);
        AbstractGeometry& geometry = AsGeometry(node);
        const GroupGeometry& group = *geometry.group_geom;
        if (geometry.IsHidden() || !group.is_active_self())
            return false;
        const Placing place(group, box.axes);
        bool all_edges_of_face = true;
        auto see = [&](const Corner& a, const Corner& b) {
            if (box.Contains(a.ref) && box.Contains(b.ref))
                found.edges.insert({a.in_model, b.in_model});
            else
                all_edges_of_face = false;
            return false;
        };
        if (const EdgeDefinition* edge = geometry.Definition().IfEdge()) {
            see(place(edge->v1), place(edge->v2));
            return false;
        }
        const auto& face = static_cast<const FaceGeometry&>(geometry).fdef;
        AnySide(*face, place, corners, see);
        if (all_edges_of_face)
            found.faces.insert(face);
        return false;
    });
    for (const GroupWithBounds& child : children)
        if (box.Contains(Vector3d(child.bounds_ref.Min())) &&
            box.Contains(Vector3d(child.bounds_ref.Max())))
            found.groups.insert(child.group);
    return found;
}

PickedItems SelectionSearch::SelectByTouch(const Geometry::BVHAccess& access,
                                           const SelectionBox& box)
{
    PickedItems found;
    const auto opened = access.read_access.CurrentGroup();
    ChildrenOnTheWay groups(*opened);
    const BBox around = box.AroundIt();
    std::vector<Corner> corners;
    access.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (!node.IsLeaf())
            return node.bbox().Touches(around);
        AbstractGeometry& geometry = AsGeometry(node);
        const auto& group = geometry.group_geom;
        if (groups.Has(*group) || geometry.IsHidden() || !group->is_active_rec())
            return false;
        const bool in_opened_group = group->is_active_self();
        const Placing place(*group, box.axes);
        bool touched = false;
        auto see = [&](const Corner& a, const Corner& b) {
            if (!SegmentTouchesBox(a.ref, b.ref, box.min_ref, box.max_ref))
                return false;
            touched = true;
            if (in_opened_group)
                found.edges.insert({a.in_model, b.in_model});
            return !in_opened_group; // one is enough for a group
        };
        if (const EdgeDefinition* edge = geometry.Definition().IfEdge()) {
            see(place(edge->v1), place(edge->v2));
        } else {
            const auto& face = static_cast<const FaceGeometry&>(geometry);
            AnySide(*face.fdef, place, corners, see);
            touched = touched || BoxIsInsidePolygon(face, box);
            if (touched && in_opened_group)
                found.faces.insert(face.fdef);
        }
        if (touched && !in_opened_group)
            groups.Add(group);
        return false;
    });
    found.groups = std::move(groups.children);
    return found;
}

PickedItems SelectionSearch::SelectByBubble(const Geometry::BVHAccess& access, Vector3 center,
                                            float radius)
{
    PickedItems found;
    const auto opened = access.read_access.CurrentGroup();
    ChildrenOnTheWay groups(*opened);
    const float radius2 = radius * radius;
    access.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (!node.IsLeaf())
            return node.bbox().SqrDistance(center) < radius2;
        AbstractGeometry& geometry = AsGeometry(node);
        const auto& group = geometry.group_geom;
        if (groups.Has(*group) || geometry.IsHidden() || !group->is_active_rec() ||
            geometry.SqrDistanceToPoint(center) >= radius2)
            return false;
        if (!group->is_active_self()) {
            groups.Add(group);
            return false;
        }
        const FaceEdgeDefinition& definition = geometry.Definition();
        if (definition.IfFace())
            found.faces.insert(static_cast<const FaceGeometry&>(geometry).fdef);
        definition.ForEachEdge(
            [&](const SymEdge& edge) {
                if (!definition.IfFace() ||
                    MyVector3Extension::SqrDistanceFromPointToSegment(center, Vector3(edge.v1),
                                                                      Vector3(edge.v2)) < radius2)
                    found.edges.insert(edge);
            },
            false);
        return false;
    });
    found.groups = std::move(groups.children);
    return found;
}
