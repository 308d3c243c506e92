// What faces answer about themselves, in their definition's coordinates.

#include "geometry/FaceDefinition.h"
#include "geometry/Tolerance.h"

using engine::Vector2;
using engine::Vector3;
using Loop = FaceDefinition::Loop;

namespace {

// Calls with the start index, the start and the end of each edge, the closing one first, until an
// answer is false.
template <class F>
bool EachEdge(const Loop& loop, F&& callback)
{
    const size_t length = loop.Length();
    // A triangle gives the starts 2, 0, 1. In an empty loop length - 1 wraps round, but the
    // condition fails before it is used.
    for (size_t i = 0, start = length - 1; i < length; start = i++)
        if (!callback(start, loop[start], loop[i]))
            return false;
    return true;
}

// Hands over the loop as well, because the index counts within that loop and flags must be looked
// up there. False means that a callback stopped the walk, which the searches below turn into
// "found".
template <class F>
bool EachEdge(const FaceDefinition& face, F&& callback)
{
    if (!EachEdge(face.loop, [&](auto... edge) { return callback(face.loop, edge...); }))
        return false;
    for (auto& hole : face.holes)
        if (!EachEdge(hole, [&](auto... edge) { return callback(hole, edge...); }))
            return false;
    return true;
}

// Compares exactly, without a tolerance. 1: same direction; -1: opposite; 0: not this edge.
int Orientation(const SymEdge& edge, const Vector3d& start, const Vector3d& end)
{
    if (start == edge.v1 && end == edge.v2)
        return 1;
    if (start == edge.v2 && end == edge.v1)
        return -1;
    return 0;
}

// Positive if b lies counterclockwise from a, negative if clockwise, 0 if both are on one line
// through the origin.
float Cross(Vector2 a, Vector2 b)
{
    return a.x * b.y - b.x * a.y;
}

} // namespace

// ── Loops ──

void Loop::ForEachEdge(OnEdge callback, bool ignore_hidden_edges) const
{
    EachEdge(*this, [&](size_t i, const Vector3d& start, const Vector3d& end) {
        // The flags of an edge are kept at its start corner, hence the index i.
        if (!ignore_hidden_edges || !EdgeHidden(i))
            callback({start, end});
        return true;
    });
}

std::vector<SymEdge> Loop::EnumEdges() const
{
    std::vector<SymEdge> edges;
    ForEachEdge([&](const SymEdge& edge) { edges.push_back(edge); }, false);
    return edges;
}

// The cross product of the edges before and after the corner vanishes when they are parallel. It
// also does when one of them has no length, so a repeated corner counts as flat, and so does one
// where the loop turns straight back.
bool Loop::IsFlatAngle(size_t i) const
{
    const size_t length = _vertices.size();
    const Vector3d& previous = _vertices[i == 0 ? length - 1 : i - 1];
    const Vector3d& current = _vertices[i];
    const Vector3d& next = _vertices[i == length - 1 ? 0 : i + 1];
    return Vector3d::Cross(next - current, current - previous).sqrMagnitude() < POINT_EPSILON2;
}

// ── Vertices and edges ──

void FaceDefinition::ForEachVertex(OnVertex callback) const
{
    ForEachLoop([&](const Loop& loop) {
        for (auto& vertex : loop)
            callback(vertex);
    });
}

void FaceDefinition::ForEachEdge(OnEdge callback, bool ignore_hidden_edges) const
{
    ForEachLoop([&](const Loop& loop) { loop.ForEachEdge(callback, ignore_hidden_edges); });
}

void FaceDefinition::ForEachChain(OnChain callback) const
{
    // Loops don't repeat their first corner at the end; `true` makes ForEachVertexAndEdge add the
    // closing edge.
    ForEachLoop([&](const Loop& loop) { callback(loop.Vertices(), true); });
}

std::vector<SymEdge> FaceDefinition::EnumEdges(bool ignore_hidden_edges) const
{
    std::vector<SymEdge> edges;
    ForEachEdge([&](const SymEdge& edge) { edges.push_back(edge); }, ignore_hidden_edges);
    return edges;
}

std::vector<SymEdge> FaceDefinition::EnumHiddenEdges() const
{
    std::vector<SymEdge> edges;
    EachEdge(*this, [&](const Loop& loop, size_t i, auto& start, auto& end) {
        if (loop.EdgeHidden(i))
            edges.push_back({start, end});
        return true;
    });
    return edges;
}

std::vector<FaceDefinition::VertexTriplet> FaceDefinition::EnumBiDirVertexTriplets() const
{
    std::vector<VertexTriplet> triplets;
    ForEachLoop([&](const Loop& loop) {
        const size_t length = loop.Length();
        // The corner in the middle is i - 1: with four corners, i = 0 gives 2, 3, 0. Adding length
        // first keeps the unsigned index from going below zero.
        for (size_t i = 0; i < length; i++) {
            const Vector3d &a = loop[(i + length - 2) % length],
                           &b = loop[(i + length - 1) % length];
            triplets.push_back({a, b, loop[i]});
            triplets.push_back({loop[i], b, a});
        }
    });
    return triplets;
}

bool FaceDefinition::ContainsVertex(const Vector3d& vertex) const
{
    auto in = [&](const Loop& loop) {
        return std::find(loop.begin(), loop.end(), vertex) != loop.end();
    };
    return in(loop) || std::any_of(holes.begin(), holes.end(), in);
}

bool FaceDefinition::ContainsVertex(const BBox& bbox) const
{
    auto in = [&](const Loop& loop) {
        return std::any_of(loop.begin(), loop.end(), [&](const Vector3d& vertex) {
            return bbox.Contains(static_cast<Vector3>(vertex));
        });
    };
    return in(loop) || std::any_of(holes.begin(), holes.end(), in);
}

// The first match decides, in the order of EachEdge, so the closing edge of the outer loop is
// tried first. If nothing matches, `found` still holds the 0 of the last edge.
int FaceDefinition::ContainsEdgeOrientation(const SymEdge& edge) const
{
    int found = 0;
    EachEdge(*this, [&](const Loop&, size_t, auto& start, auto& end) {
        found = Orientation(edge, start, end);
        return found == 0;
    });
    return found;
}

int FaceDefinition::ContainsHiddenEdgeOrientation(const SymEdge& edge) const
{
    int found = 0;
    EachEdge(*this, [&](const Loop& loop, size_t i, auto& start, auto& end) {
        // A drawn edge counts as no match, so the search goes on and can still find a hidden edge
        // with the same ends in another loop.
        found = loop.EdgeHidden(i) ? Orientation(edge, start, end) : 0;
        return found == 0;
    });
    return found;
}

bool FaceDefinition::ContainsApproxEdge(const SymEdge& edge) const
{
    // The callback answers true to go on, so a match ends the walk and the result is negated.
    return !EachEdge(*this, [&](const Loop&, size_t, auto& start, auto& end) {
        return !EndsWithin({start, end}, edge, POINT_EPSILON2);
    });
}

bool FaceDefinition::ContainsApproxExtensionOfEdge(const SymEdge& edge) const
{
    return !EachEdge(*this, [&](const Loop&, size_t, auto& start, auto& end) {
        return !IsPieceOf(edge, {start, end});
    });
}

bool FaceDefinition::EdgeIsPartOfCurve(const SymEdge& edge) const
{
    bool curve = false;
    EachEdge(*this, [&](const Loop& loop, size_t i, auto& start, auto& end) {
        // A loop without flags is passed over, so that a later loop with the same edge can decide.
        if (!loop.HasCustomEdgeFlags() || !Orientation(edge, start, end))
            return true;
        curve = loop.EdgePartOfCurve(i);
        return false;
    });
    return curve;
}

bool FaceDefinition::EdgeIsSmooth(const SymEdge& edge) const
{
    bool smooth = false;
    EachEdge(*this, [&](const Loop& loop, size_t i, auto& start, auto& end) {
        // The smooth flag has a meaning only where corners have normals: in a loop without them it
        // is ignored, even if it is set.
        if (!loop.HasCustomNormals() || !Orientation(edge, start, end))
            return true;
        smooth = loop.EdgeSmooth(i);
        return false;
    });
    return smooth;
}

bool FaceDefinition::AnyEdgeIsHidden() const
{
    return !EachEdge(*this,
                     [](const Loop& loop, size_t i, auto&, auto&) { return !loop.EdgeHidden(i); });
}

bool FaceDefinition::ContainsHiddenEdge(const std::optional<SymEdge>& edge) const
{
    // Either direction will do, so -1 counts as well as 1.
    return edge ? ContainsHiddenEdgeOrientation(*edge) != 0 : AnyEdgeIsHidden();
}

// ── Shape ──

bool FaceDefinition::PointInsideFace(Vector3 point) const
{
    // The mesh replaces the loops altogether: holes aren't asked about here.
    if (custom_mesh)
        return PointInsideCustomMesh(point);
    return PointInsidePolygon(point, loop) &&
           std::none_of(holes.begin(), holes.end(),
                        [&](const Loop& hole) { return PointInsidePolygon(point, hole); });
}

// Counts how often the loop winds round the point: each edge that crosses the line through it, on
// the side of smaller x, adds its direction.
bool FaceDefinition::PointInsidePolygon(Vector3 point, const Loop& loop) const
{
    if (loop.Length() == 0)
        return false;
    const Vector2 p = ReduceOnPlane(point);
    Vector2 previous = ReduceOnPlane(static_cast<Vector3>(loop[0]));
    int windings = 0;
    // Goes backwards from corner 0 over the last one down to 0 again, so each edge is met once, in
    // reverse. That changes the sign of the count, but only zero or not matters.
    for (int n = loop.Length() - 1; n >= 0; n--) {
        const Vector2 current = ReduceOnPlane(static_cast<Vector3>(loop[n]));
        // A corner level with the point counts as not below it, so a crossing at a corner isn't
        // counted twice, and level edges drop out before the division. In a square from (0, 0) to
        // (4, 4), the point (1, 2) lies beyond the crossing at x = 0 but not the one at x = 4,
        // which leaves 1: inside. For (5, 2) both count, 1 and -1, which cancel out: outside.
        if ((previous.y < p.y) != (current.y < p.y) &&
            p.x >
                current.x + (previous.x - current.x) * (p.y - current.y) / (previous.y - current.y))
            windings += current.y < previous.y ? -1 : 1;
        previous = current;
    }
    return windings != 0;
}

bool FaceDefinition::PointInsideCustomMesh(Vector3 point) const
{
    const Vector2 p = ReduceOnPlane(point);
    auto& corners = custom_mesh->triangles;
    // Corner numbers start from 1 and may carry the minus that marks an edge, so the sign goes
    // before 1 is taken off. Taking p off puts the point at the origin.
    auto from_point = [&](size_t corner) {
        return ReduceOnPlane(custom_mesh->points[std::abs(corners[corner]) - 1]) - p;
    };
    for (size_t i = corners.size() / 3; i-- > 0;) {
        const Vector2 p0 = from_point(3 * i), p1 = from_point(3 * i + 1),
                      p2 = from_point(3 * i + 2);
        // The point is inside if it lies on the same side of the three edges, whichever way the
        // triangle runs; on an edge counts as inside.
        const float d = Cross(p0, p1), e = Cross(p2, p0);
        if (d * e < 0)
            continue;
        const float f = Cross(p1, p2);
        // Both products are needed. On the line of p0 and p1 but beyond its ends, d is 0 and e and
        // f differ in sign: only f * e shows that it is outside.
        if (d * f >= 0 && f * e >= 0)
            return true;
    }
    return false;
}

Vector3d FaceDefinition::Center() const
{
    Vector3d sum;
    int corners = 0;
    for (int i = 0; i < loop.Length(); i++)
        if (!loop.IsFlatAngle(i)) {
            sum += loop[i];
            corners++;
        }
    // With nothing but flat corners there is no mean to take, and the first corner stands in. The
    // loop must not be empty.
    return corners == 0 ? loop[0] : sum / corners;
}

// Sides need not be equal: a rectangle passes too, as its corners are equally far from the centre.
// Flat corners are left out, as in Center.
bool FaceDefinition::IsSemiregularPolygon() const
{
    if (!holes.empty())
        return false;
    const Vector3d center = Center();
    double reference = 0;
    int corners = 0;
    for (int i = 0; i < loop.Length(); i++) {
        if (loop.IsFlatAngle(i))
            continue;
        const double distance2 = Vector3d::Distance2(center, loop[i]);
        // The first real corner sets the measure. The tolerance applies to squared distances, so
        // it gets stricter in metres as the polygon grows.
        if (corners++ == 0)
            reference = distance2;
        else if (std::abs(distance2 - reference) > POINT_EPSILON2)
            return false;
    }
    return corners > 2;
}

// Adds up twice the signed area between each edge and the ox axis. A 4 by 2 rectangle on the axes
// gets 16 from its upper side and 0 from the others, halved to 8. The absolute value makes the
// loop's direction irrelevant. ox and oy must be perpendicular and of length 1.
double FaceDefinition::LoopLocalArea(const Loop& loop, const Vector3d& ox, const Vector3d& oy)
{
    double sum = 0;
    EachEdge(loop, [&](size_t, const Vector3d& a, const Vector3d& b) {
        sum += (Vector3d::Dot(a, ox) - Vector3d::Dot(b, ox)) *
               (Vector3d::Dot(a, oy) + Vector3d::Dot(b, oy));
        return true;
    });
    return std::abs(sum * 0.5);
}

double FaceDefinition::FaceArea() const
{
    const Vector3d& n = plane.normal;
    // Double axes, not the float frame of the face. Both candidates are perpendicular to n; the
    // choice avoids one of no length: for n = (0, 0, 1) the first would be zero, the second gives
    // (1, 0, 0).
    const Vector3d ox =
        (std::abs(n.y) >= 0.5 ? Vector3d{n.y, -n.x, 0} : Vector3d{n.z, 0, -n.x}).normalized();
    const Vector3d oy = Vector3d::Cross(n, ox);
    double area = LoopLocalArea(loop, ox, oy);
    // Holes count as positive areas whichever way they run, so each is taken off in full; they are
    // expected to lie inside the outer loop and apart from one another.
    for (auto& hole : holes)
        area -= LoopLocalArea(hole, ox, oy);
    return area;
}

// The outer loop alone sets the bounds; points of a custom mesh are not looked at.
void FaceDefinition::AddBounds(BoundsBuilder& builder) const
{
    for (auto& vertex : loop)
        builder.Add(static_cast<Vector3>(vertex));
}

// Grows the box it is given, so the caller must start it off.
void FaceDefinition::AddBounds(Vector3d& min, Vector3d& max) const
{
    for (auto& vertex : loop)
        GrowBox(min, max, vertex);
}

// Corners are rounded to float before they are added, unlike in the overload with double limits.
BBox FaceDefinition::GetBBox() const
{
    BBoxBuilder builder;
    for (auto& vertex : loop)
        builder.Add(static_cast<Vector3>(vertex));
    return builder.GetBBox();
}
