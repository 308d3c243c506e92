#pragma once
// Turns a face of the model, a planar outline with holes, into triangles. Each triangulator works
// on its own; one is used by one thread at a time and keeps its memory from face to face.

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "core/Vector3d.h"

struct FaceTriangulation {
    std::vector<int> v_map;         // for each corner of the loops, in order, its place in v_list
    std::vector<int> triangulation; // three places in v_list for each triangle
    std::vector<engine::Vector3> v_list;
};

class TriangulatorTess {
public:
    TriangulatorTess();
    ~TriangulatorTess();
    TriangulatorTess(TriangulatorTess&&) noexcept;

    // The outline first, then the holes; inside is what an odd number of loops surrounds. For each
    // triangle a, b, c, (b-a)x(c-a) points against the face's unit normal. None, and a warning in
    // the log, for a face without area.
    using Loop = std::span<const Vector3d>;
    std::optional<FaceTriangulation> TriangulateFace(const Vector3d& normal,
                                                     std::span<const Loop> loops);

private:
    struct Tessellator;
    std::unique_ptr<Tessellator> tess;
};
