#pragma once
// An edge as a value: two ends, kept in their order. Equality and hash ignore the direction.

#include "core/BBox.h"
#include "core/Vector3d.h"

struct SymEdge {
    Vector3d v1, v2;

    SymEdge Reverse() const { return {v2, v1}; }
    BBox GetBBox() const { return BBox::Union(engine::Vector3(v1), engine::Vector3(v2)); }

    // Exact.
    bool operator==(const SymEdge& other) const
    {
        return (v1 == other.v1 && v2 == other.v2) || (v1 == other.v2 && v2 == other.v1);
    }
};

template <>
struct std::hash<SymEdge> {
    size_t operator()(const SymEdge& edge) const noexcept
    {
        return std::hash<Vector3d>()(edge.v1) + std::hash<Vector3d>()(edge.v2);
    }
};
