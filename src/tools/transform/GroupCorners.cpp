#include "tools/transform/GroupCorners.h"

#include <algorithm>

#include "tools/snapping/ClosestFinder.h"
#include "tools/snapping/Selection.h"

using engine::Vector3;

Vector3 GroupCorners::Corner(const NotAlignedBounds& box, int number)
{
    return box.center + (number & 1 ? box.dx : -box.dx) + (number & 2 ? box.dy : -box.dy) +
           (number & 4 ? box.dz : -box.dz);
}

GroupCorners::Held GroupCorners::Find(std::shared_ptr<Geometry> geometry, const Vector3d& from,
                                      const Vector3d& to)
{
    const auto& assets = SelectionAssets::Current();
    if (geometry)
        dispatcher.Schedule([found = found, geometry, to,
                             carried = NotAlignedBounds(box, Vector3(to - from)),
                             snap_factor = assets.correction_model_scale_ctrl] {
            // While the model changes, the last answer stays.
            if (auto access = geometry->TryBVHAccess())
                found->Set(Search(*access, carried, to, snap_factor));
        });
    Held held;
    const auto touches = found->Get(); // the search may publish others meanwhile
    for (const Touch& touch : *touches) {
        Subspace both = held.subspace;
        if (!AffineSubspace::TryIntersect(both, *touch.subspace) ||
            both->AbsoluteDistanceToPoint(to) >= assets.DistanceVertexMin() / 3)
            continue;
        held.subspace = both;
        held.corners |= 1 << touch.corner;
    }
    return held;
}

GroupCorners::Touches GroupCorners::Search(const Geometry::BVHAccess& access,
                                           const NotAlignedBounds& carried, const Vector3d& hand,
                                           double snap_factor)
{
    const double vertex_min = snap_factor * 0.05, edge_min = snap_factor / 30;
    Touches touches;
    for (int number = 0; number < 8; ++number) {
        const Vector3 corner = Corner(carried, number);
        const Vector3d place(corner);
        const auto near = ClosestFinder::SearchClosestGeometry(
            access, corner, SnapCodes::ACCEPT_ANYGROUP, snap_factor);
        if (!near)
            continue;
        const Matrix4x4d to_hand = Matrix4x4d::GetTranslationMatrix(hand - place);
        auto add = [&](double distance, const AffineSubspace& subspace) {
            touches.push_back({distance, subspace.Transform(to_hand), number});
        };
        const Subspace own = near->GetSubspace();
        add(std::sqrt(near->SqrDistanceToPoint(corner)), *own);
        Vector3d vertex;
        if (const double distance = near->ClosestVertex(place, vertex); distance < vertex_min)
            add(distance, SinglePoint(near->group_geom->matrix().MultiplyPoint(vertex)));
        SymEdge edge;
        if (own->Dimension() == 2)
            if (const double distance = near->ClosestEdge(place, edge);
                distance < edge_min && edge.v1 != edge.v2)
                add(distance, Line(edge.v1, (edge.v2 - edge.v1).normalized()));
    }
    std::stable_sort(touches.begin(), touches.end(),
                     [](const Touch& a, const Touch& b) { return a.distance < b.distance; });
    return touches;
}
