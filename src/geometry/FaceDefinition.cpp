// What a face is made of, its own plane, and how it moves. What it answers: FaceQueries.cpp.

#include "geometry/FaceDefinition.h"

#include <cstdlib>
#include <limits>
#include <stdexcept>

#include "core/CheckFinite.h"

using engine::Vector2;
using engine::Vector3;
using Loop = FaceDefinition::Loop;

namespace {

// Takes from v its part along n. n need not have length 1, since n·n divides its length out: v =
// (3, 4, 0) and n = (0, 2, 0) give 8 / 4 = 2, so v - 2n = (3, 0, 0). An n of practically no length
// has no direction, and v comes back unchanged rather than divided by zero.
Vector3 WithoutPartAlong(Vector3 v, Vector3 n)
{
    const float n2 = glm::dot(n, n);
    return n2 < std::numeric_limits<float>::min() ? v : v - n * (glm::dot(n, v) / n2);
}

// Both callers pass the same `reverse` to the loops, so the normal and the running direction of
// the corners turn together.
AffineSpace::Plane TransformPlane(const AffineSpace::Plane& plane, const Matrix4x4d& transform,
                                  bool reverse)
{
    auto moved = plane.Transform(transform)->GrowRandomlyToPlane();
    return reverse ? moved.Reverse() : moved;
}

} // namespace

// ── Loops ──

Loop::Loop(std::span<const Vector3d> vertices, std::span<const uint16_t> edges_hidden,
           std::span<const uint32_t> normals)
    : _vertices(vertices)
{
    if ((!edges_hidden.empty() && edges_hidden.size() != vertices.size()) ||
        (!normals.empty() && normals.size() != vertices.size()))
        throw std::invalid_argument("a loop needs one flag and one normal for each vertex");
    // Without flags the array stays unset, which is what HasCustomEdgeFlags tests and EdgeFlags
    // reads as 0.
    if (!edges_hidden.empty())
        _edges_hidden = SharedArray(edges_hidden);
    if (!normals.empty())
        _normals = SharedArray(normals);
}

// The copy shares vertices and normals with the source; its flags get an array of their own, so
// the source keeps its flags. Unlike in the constructor, an empty span doesn't mean "no flags"
// here: it throws unless the loop is empty too.
Loop Loop::LoopWithUpdatedHiddenFlags(const Loop& source,
                                      std::span<const uint16_t> new_hidden_flags)
{
    if (new_hidden_flags.size() != source._vertices.size())
        throw std::invalid_argument("a loop needs one flag for each vertex");
    Loop loop = source;
    loop._edges_hidden = SharedArray(new_hidden_flags);
    return loop;
}

std::vector<uint16_t> Loop::EdgeFlagsCopy() const
{
    if (!_edges_hidden)
        return std::vector<uint16_t>(_vertices.size());
    return {_edges_hidden.begin(), _edges_hidden.end()};
}

// Ask HasCustomNormals first: the array is read without a test. 0 can stand for "none" because
// PackNormal sets the tag bit in whatever it returns.
std::optional<Vector3> Loop::CustomNormal(size_t i) const
{
    if (_normals[i] == 0)
        return std::nullopt;
    return NonZeroUnpackNormal(_normals[i]);
}

// X and Z as parts of the sum of all three lengths, and the sign of Y: the third follows from them.
uint32_t Loop::PackNormal(Vector3 normal)
{
    // Scales the vector so that its lengths add up to 16380; the input needs no unit length, but
    // must be finite. (0.6, -0.8, 0) has total 1.4 and s = 11700, so x = 7020, z = 0 and the sign
    // bit is set; unpacking finds y = -(16380 - 7020) = -9360, the same direction. A zero vector
    // packs as (0, 1, 0), as the lower limit on total prevents a division by zero.
    const float total = std::abs(normal.x) + std::abs(normal.y) + std::abs(normal.z);
    const float s = _abs_total / std::max(total, 1e-8f);
    const int x = static_cast<int>(std::nearbyint(double(normal.x * s)));
    const int z = static_cast<int>(std::nearbyint(double(normal.z * s)));
    // x is raised by 16384 to be positive in the low 15 bits. z keeps its sign in the top 15 bits,
    // where unpacking gets it back with a signed shift.
    return 1u << NORMAL_TAG_SHIFT | (normal.y < 0 ? 1u << NORMAL_ZSIGN_SHIFT : 0) |
           (unsigned(x + _pdiff) & NORMAL_PU_MASK) | unsigned(z) << NORMAL_PV_MASK_SHIFT;
}

// Undoes PackNormal up to rounding. 0 must be sorted out before, as CustomNormal does: it would
// come out as x = -16384, y = -4 and not as "none".
Vector3 Loop::NonZeroUnpackNormal(uint32_t packed_normal)
{
    const int x = int(packed_normal & NORMAL_PU_MASK) - _pdiff;
    const int z = static_cast<int32_t>(packed_normal) >> NORMAL_PV_MASK_SHIFT;
    const int y = _abs_total - std::abs(x) - std::abs(z);
    return engine::Normalized(Vector3(x, packed_normal >> NORMAL_ZSIGN_SHIFT & 1 ? -y : y, z));
}

Loop Loop::TemporaryTransformedLoop(const Loop& loop, const Matrix4x4d& transform, bool fix_normals,
                                    bool reverse)
{
    const size_t length = loop._vertices.size();
    // Where corner i lands: with four corners turned round, 0 goes to 3 and 1 to 2. Vertices and
    // normals both go through it, so they stay together.
    auto place = [&](size_t i) { return reverse ? length - 1 - i : i; };

    std::vector<Vector3d> vertices(length);
    for (size_t i = 0; i < length; i++)
        vertices[place(i)] = transform.MultiplyPoint(loop[i]);

    // Starts without normals: unless fix_normals is set, the result has none, even if the loop had
    // them.
    Loop result;
    result._vertices = SharedArray<Vector3d>(vertices);
    result._edges_hidden = loop._edges_hidden;
    if (reverse && loop._edges_hidden) {
        // The edge that now starts at k was edge length - 2 - k, run backwards.
        std::vector<uint16_t> flags(length);
        // With four corners, k = 0 takes the flags of edge 2 and k = 3 those of edge 3, the
        // closing one. Adding 2 * length keeps the unsigned index from falling below zero at the
        // last k.
        for (size_t k = 0; k < length; k++)
            flags[k] = loop._edges_hidden[(2 * length - 2 - k) % length];
        result._edges_hidden = SharedArray<uint16_t>(flags);
    }
    if (fix_normals && loop._normals) {
        std::vector<uint32_t> normals(length);
        // By the rows of the inverse: so they stay upright where the surface is stretched.
        const Matrix4x4d back = Matrix4x4d::Inverse(transform);
        const Vector3d x{back.m00, back.m01, back.m02}, y{back.m10, back.m11, back.m12},
            z{back.m20, back.m21, back.m22};
        // Stretching x by 2 makes the inverse's first row (0.5, 0, 0), so a normal (0.6, 0.8, 0)
        // becomes (0.3, 0.8, 0), leaning less towards x. Its length is no matter, as PackNormal
        // scales it.
        for (size_t i = 0; i < length; i++)
            if (auto normal = loop.CustomNormal(i)) {
                const Vector3 moved(x * normal->x + y * normal->y + z * normal->z);
                // A result that isn't finite, or is shorter than 1e-5, leaves the 0 the array
                // began with: that corner then has no normal of its own.
                if (CheckFinite::IsFinite(moved) && glm::dot(moved, moved) >= 1e-10f)
                    normals[place(i)] = PackNormal(moved);
            }
        result._normals = SharedArray<uint32_t>(normals);
    }
    return result;
}

// ── Faces ──

FaceDefinition::FaceDefinition(int entity_id, Loop loop, std::vector<Loop> holes,
                               AffineSpace::Plane plane, std::shared_ptr<SourceMaterial> mat1,
                               std::shared_ptr<SourceMaterial> mat2)
    : FaceEdgeDefinition(entity_id, true), loop(std::move(loop)), holes(std::move(holes)),
      plane(plane), mat1(std::move(mat1)), mat2(std::move(mat2))
{
    // Needs the plane and an outer loop of at least one corner, both in place by now.
    ComputeOrthoXY();
}

// Builds the frame from the line between corner 0 and the middle corner, laid into the plane. The
// normal must have length 1, or ortho_y won't.
void FaceDefinition::ComputeOrthoXY()
{
    const auto n = static_cast<Vector3>(plane.normal);
    auto v = static_cast<Vector3>(loop[loop.Length() / 2] - loop[0]);
    v = WithoutPartAlong(v, n);
    // The two corners coincide, or lie along the normal. Any direction in the plane will do then,
    // so it starts from an axis that can't be parallel to the normal: Y if the normal is less than
    // 0.5 along it, otherwise X.
    if (glm::dot(v, v) < 1e-7f)
        v = WithoutPartAlong(std::abs(n.y) < 0.5f ? Vector3(0, 1, 0) : Vector3(1, 0, 0), n);
    ortho_x = engine::Normalized(v);
    ortho_y = glm::cross(n, ortho_x);
}

// The overload for a single point doesn't level anything, so its y may differ from this one's by
// up to 1e-6 at the middle corner.
std::vector<Vector2> FaceDefinition::ReduceOnPlane(const Loop& points) const
{
    std::vector<Vector2> reduced;
    reduced.reserve(points.Length());
    for (auto& point : points)
        reduced.push_back(ReduceOnPlane(static_cast<Vector3>(point)));
    // The first axis runs through these two, so they must not differ across it by a rounding error.
    if (reduced.size() >= 2 && std::abs(reduced[0].y - reduced[reduced.size() / 2].y) < 1e-6f)
        reduced[reduced.size() / 2].y = reduced[0].y;
    return reduced;
}

// The two axes alone give a point in the parallel plane through the origin; the last term moves it
// onto n·p + d = 0. With n = (0, 0, 1) and d = -2 it adds (0, 0, 2). A point off the plane
// therefore comes back as its projection.
Vector3 FaceDefinition::UnreduceFromPlane(Vector2 point) const
{
    return ortho_x * point.x + ortho_y * point.y -
           static_cast<Vector3>(plane.normal) * static_cast<float>(plane.distance);
}

std::vector<Vector3> FaceDefinition::UnreduceFromPlane(std::span<const Vector2> points) const
{
    std::vector<Vector3> unreduced;
    unreduced.reserve(points.size());
    for (auto point : points)
        unreduced.push_back(UnreduceFromPlane(point));
    return unreduced;
}

// Custom normals are dropped and the depth offset stays 0; the materials are shared with fdef. The
// constructor works out a new frame.
std::shared_ptr<FaceDefinition>
FaceDefinition::TemporaryTransformedFace(const FaceDefinition& fdef, const Matrix4x4d& transform,
                                         bool reverse)
{
    std::vector<Loop> holes;
    for (auto& hole : fdef.holes)
        holes.push_back(Loop::TemporaryTransformedLoop(hole, transform, false, reverse));
    return std::make_shared<FaceDefinition>(
        0, Loop::TemporaryTransformedLoop(fdef.loop, transform, false, reverse), std::move(holes),
        TransformPlane(fdef.plane, transform, reverse), fdef.mat1, fdef.mat2);
}

// `inverse` must belong to `transform`: corners move by the one and the mapping by the other. The
// frame is computed after loop and plane, as it is made from both.
void FaceDefinition::TransformFaceEdge(const Matrix4x4d& transform, const Matrix4x4d& inverse,
                                       bool reverse)
{
    loop = Loop::TemporaryTransformedLoop(loop, transform, true, reverse);
    for (auto& hole : holes)
        hole = Loop::TemporaryTransformedLoop(hole, transform, true, reverse);
    plane = TransformPlane(plane, transform, reverse);
    ComputeOrthoXY();

    // Compared before uv1 is replaced, so that two sides with one array still share one
    // afterwards.
    const bool common = uv1 == uv2;
    uv1 = TransformUV(uv1, inverse);
    uv2 = common ? uv1 : TransformUV(uv2, inverse);

    if (custom_mesh) {
        for (auto& point : custom_mesh->points)
            point = static_cast<Vector3>(transform.MultiplyPoint(Vector3d(point)));
        if (reverse) {
            // The corners run the other way; the mark of an edge goes to the corner it now starts
            // at.
            auto with_sign_of = [](int corner, int marked) {
                return marked < 0 ? -std::abs(corner) : std::abs(corner);
            };
            auto& corners = custom_mesh->triangles;
            for (size_t i = 0; i + 2 < corners.size(); i += 3) {
                // All three are read before any is overwritten. (1, -2, 3), with the edge from 2
                // to 3 not drawn, becomes (-3, 2, 1): the mark is now on 3, where that edge
                // starts.
                const int t0 = corners[i], t1 = corners[i + 1], t2 = corners[i + 2];
                corners[i] = with_sign_of(t2, t1);
                corners[i + 1] = with_sign_of(t1, t0);
                corners[i + 2] = with_sign_of(t0, t2);
            }
        }
    }
    // Comes last, when loops, plane, frame and mesh have all moved.
    shape = IdentityToken::New();
}

FaceUV FaceDefinition::WithPosition(FaceUV uv)
{
    // Matches only if all three components are positive infinity; other values that aren't finite
    // pass through, and TransformUV then leaves the mapping alone.
    if (uv[0] == Vector3(std::numeric_limits<float>::infinity()))
        uv[0] = {0, 0, 1};
    return uv;
}

// A moved point must get the texture its old place had, so the old mapping is applied to the
// inverse. After a move by 2 along x, m03 is -2 and the origin becomes uv[0] - 2·uv[1]; at x = 5
// that gives uv[0] + 3·uv[1], as x = 3 did before. The result is a new array, since others may
// share the old one.
std::shared_ptr<const FaceUV> FaceDefinition::TransformUV(const std::shared_ptr<const FaceUV>& uv,
                                                          const Matrix4x4d& tr_inverse)
{
    if (!uv)
        return uv;
    const FaceUV placed = WithPosition(*uv);
    // Such a mapping can't be moved meaningfully, so the same array is handed back.
    for (auto& vector : placed)
        if (!CheckFinite::IsFinite(vector))
            return uv;

    const Vector3d origin(placed[0]), x(placed[1]), y(placed[2]), z(placed[3]);
    auto column = [&](double a, double b, double c, double d) {
        return static_cast<Vector3>(x * a + y * b + z * c + origin * d);
    };
    const auto& t = tr_inverse;
    return std::make_shared<FaceUV>(FaceUV{
        column(t.m03, t.m13, t.m23, t.m33),
        column(t.m00, t.m10, t.m20, t.m30),
        column(t.m01, t.m11, t.m21, t.m31),
        column(t.m02, t.m12, t.m22, t.m32),
    });
}
