#include "tools/drawing/PathStarts.h"

#include "geometry/AbstractGeometry.h"

using namespace engine;

namespace {

constexpr double EPSILON = AffineSubspace::EPSILON;

bool LeadsAway(const AffineSubspace& shape, const Vector3d& from, const Vector3d& to)
{
    if (shape.Dimension() == 3)
        return Vector3d::Distance2(from, to) >= EPSILON * EPSILON;
    return shape.Contains(from) && !shape.Contains(to);
}

} // namespace

bool PathStarts::Item::Holds(const Vector3d& p) const
{
    if (!face)
        return p.IsBetweenPoints(edge.v1, edge.v2, EPSILON);
    return face->plane.Contains(p) && (face->ContainsVertex(p) || face->PointInsideFace(p));
}

PathStarts::Search PathStarts::Start(std::shared_ptr<Geometry> geometry,
                                     std::shared_ptr<const Shape> shape)
{
    constexpr size_t AT_A_STRETCH = 100; // then updates get in between
    return Search(
        [geometry = std::move(geometry), shape = std::move(shape)](const Search& search) -> Found {
            auto found = std::make_shared<PathStarts>();
            const auto& items = shape->items;
            for (size_t i = 0; i < items.size() && !search.Interrupted();) {
                auto access = geometry->WaitBVHAccess();
                for (const size_t end = std::min(items.size(), i + AT_A_STRETCH); i < end; ++i)
                    found->AddThoseAt(items[i], *shape->subspace, *access, search);
            }
            return found;
        });
}

void PathStarts::AddThoseAt(const Item& item, const AffineSubspace& shape,
                            const Geometry::BVHAccess& access, const Search& search)
{
    BBox box = item.GetBBox();
    box.Inflate(Vector3(1e-4f)); // above the rounding of boxes
    const auto group = access.read_access.CurrentGroup();
    auto starts = [&](const Vector3d& from, const Vector3d& to) {
        return LeadsAway(shape, from, to) && item.Holds(from);
    };
    auto see = [&](const SymEdge& edge) {
        const bool at_v1 = starts(edge.v1, edge.v2), at_v2 = starts(edge.v2, edge.v1);
        if (!at_v1 && !at_v2)
            return;
        auto& [known, ends] = *edges.emplace(edge).first;
        const bool turned = known.v1 != edge.v1;
        ends.v1 |= turned ? at_v2 : at_v1;
        ends.v2 |= turned ? at_v1 : at_v2;
    };
    access.LocateSelect([&](const BVH::Child& node) -> std::optional<bool> {
        if (search.Interrupted())
            return std::nullopt;
        const bool near = node.bbox().Touches(box);
        if (near && node.IsLeaf() && AsGeometry(node).group_geom == group)
            AsGeometry(node).Definition().ForEachEdge(see, false);
        return near;
    });
}

std::optional<SymEdge> PathStarts::LeavingShape(const SymEdge& edge) const
{
    const auto found = edges.find(edge);
    if (found == edges.end())
        return std::nullopt;
    const auto& [known, ends] = *found;
    const bool turned = known.v1 != edge.v1;
    return (turned ? ends.v2 : ends.v1) ? edge : edge.Reverse();
}
