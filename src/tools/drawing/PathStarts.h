#pragma once
// From which edges of the opened group a shape can be swept along a path: those that lead away from
// it. They are found in the background. What it costs follows the shape, not the model.
//
// Points are in the model's coordinates.

#include "core/AffineSubspace.h"
#include "core/BkgndThread.h"
#include "core/OrderedMap.h"
#include "geometry/FaceDefinition.h"
#include "geometry/Geometry.h"

class PathStarts {
public:
    struct Item { // of the shape
        // A copy, since the model may change meanwhile; none: it is an edge.
        std::shared_ptr<const FaceDefinition> face;
        SymEdge edge;

        bool Holds(const Vector3d& p) const;
        BBox GetBBox() const { return face ? face->GetBBox() : edge.GetBBox(); }
    };
    struct Shape {
        std::vector<Item> items;
        Subspace subspace; // the smallest that holds all corners
    };
    using Found = std::shared_ptr<const PathStarts>;
    using Search = BkgndThread::Compute<Found>;

    static Search Start(std::shared_ptr<Geometry> geometry, std::shared_ptr<const Shape> shape);

    bool IsEmpty() const { return edges.empty(); }
    // The edge, turned so that it leaves the shape; none: it doesn't.
    std::optional<SymEdge> LeavingShape(const SymEdge& edge) const;
    template <class F>
    void ForEachEdge(F&& see) const
    {
        for (const auto& [edge, ends] : edges)
            see(edge);
    }

private:
    void AddThoseAt(const Item& item, const AffineSubspace& shape,
                    const Geometry::BVHAccess& access, const Search& search);

    struct Ends { // that lie on the shape, while the edge leads away from there
        bool v1 = false, v2 = false;
    };
    OrderedMap<SymEdge, Ends> edges;
};
