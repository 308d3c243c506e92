/*
 * Gathers the edges of faces in a hash table, then sorts them into those that are always drawn and
 * candidates that carry the two numbers of a test on the view direction. Start must come first, as
 * it makes the table. A full build then adds the edges of faces and ends with Finish; a partial
 * one first names the edges concerned and ends with Renew. Each edge is stored with its greater
 * end first, so that faces on both sides meet at one entry.
 */
#include "render/ProfileBuilder.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <tuple>

#include "core/BBox.h"

using namespace engine;

namespace {

// Serves both as an angle in radians and as a distance between unit vectors; for small angles
// these agree.
constexpr float ANGLE_EPSILON = 3e-5f;

bool Less(Vector3 a, Vector3 b)
{
    return std::tie(a.x, a.y, a.z) < std::tie(b.x, b.y, b.z);
}

float SignedAngle(Vector3 a, Vector3 b, Vector3 axis)
{
    // Expects unit vectors at right angles to the axis, which may have any length but 0. With a =
    // x and axis = z, side is -y: b = -y gives +90 degrees and b = y gives -90.
    Vector3 side = glm::cross(a, axis);
    return std::atan2(glm::dot(b, side) / glm::length(side), glm::dot(a, b));
}

// Along an edge, in two dimensions. The kernel that selects outlines projects in the same way.
struct Projection {
    explicit Projection(Vector3 e) : e(e)
    {
        Vector3 size = glm::abs(e);
        dominant = size.x > size.y && size.x > size.z ? 0 : size.y > size.z ? 1 : 2;
    }
    Vector2 operator()(Vector3 v) const
    {
        // Slides v along the edge until its dominant coordinate is 0 and keeps the other two. With
        // e = (0, 0, 2), v = (1, 3, 4) becomes (1, 3). Dividing by the largest component of e
        // avoids a division by 0 unless e itself is zero.
        v -= e * (v[dominant] / e[dominant]);
        return {v[(dominant + 1) % 3], v[(dominant + 2) % 3]};
    }
    Vector3 e;
    int dominant;
};

Vector2 UnitOrZero(Vector2 v)
{
    float length = glm::length(v);
    return length > 1e-5f ? v / length : Vector2(0);
}

} // namespace

uint32_t ProfileBuilder::Hash(const Edge& edge)
{
    uint64_t hash = 0;
    for (Vector3 v : {edge.v1, edge.v2})
        for (int i = 0; i < 3; ++i) // + 0: both zeros are equal
            hash = (hash ^ std::bit_cast<uint32_t>(v[i] + 0.0f)) * 0x9E3779B97F4A7C15u,
            hash ^= hash >> 32;
    return uint32_t(hash);
}

// Of the edge, or where it belongs.
ProfileBuilder::Place& ProfileBuilder::Find(const Edge& edge, uint32_t hash)
{
    // The mask needs a power of two, which 32 and its doublings are. The probing ends because Info
    // keeps at least half of the places empty.
    const size_t mask = places.size() - 1;
    for (size_t i = hash & mask;; i = (i + 1) & mask) {
        Place& place = places[i];
        if (place.edge == NOWHERE || (place.hash == hash && edges[place.edge].first == edge))
            return place;
    }
}

void ProfileBuilder::DoublePlaces()
{
    const std::vector<Place> old = std::move(places);
    places.assign(2 * old.size(), {0, NOWHERE});
    const size_t mask = places.size() - 1;
    // Only the places move, by their stored hashes; the indexes into edges stay right.
    for (Place place : old) {
        if (place.edge == NOWHERE)
            continue;
        size_t i = place.hash & mask;
        while (places[i].edge != NOWHERE)
            i = (i + 1) & mask;
        places[i] = place;
    }
}

void ProfileBuilder::Start()
{
    constexpr size_t OF_A_BOX = 32;
    edges.clear();
    places.assign(OF_A_BOX, {0, NOWHERE});
    only_named = false;
}

// Start must be called before the next edge, since Find relies on a table that isn't empty.
void ProfileBuilder::Clear()
{
    places = {};
    edges = {};
}

// None: it isn't there, and shall not be.
ProfileBuilder::EdgeInfo* ProfileBuilder::Info(const Edge& edge, bool may_add)
{
    const uint32_t hash = Hash(edge);
    Place& place = Find(edge, hash);
    // Points into edges, so it holds only until the next entry is added.
    if (place.edge != NOWHERE)
        return &edges[place.edge].second;
    if (!may_add)
        return nullptr;
    place = {hash, int(edges.size())};
    edges.push_back({edge, {}});
    if (2 * edges.size() > places.size())
        DoublePlaces();
    return &edges.back().second;
}

void ProfileBuilder::Name(Vector3 v1, Vector3 v2)
{
    // Set even if the ends coincide. From now on AddEdge fills in only what Name has entered, so
    // all names must come before the faces.
    only_named = true;
    if (v1 != v2)
        Info(Less(v1, v2) ? Edge{v2, v1} : Edge{v1, v2}, true);
}

void ProfileBuilder::AddEdge(Vector3 v1, Vector3 v2, Vector3 n, uint32_t edge_anim_mat)
{
    if (v1 == v2)
        return;
    if (Less(v1, v2)) {
        std::swap(v1, v2);
        n = -n; // so that n x (v2 - v1) still points into the face
    }
    EdgeInfo* const known = Info({v1, v2}, !only_named);
    if (!known)
        return;
    EdgeInfo& info = *known;
    // This state is final: more faces can't make the fan narrower.
    if (info.angle == ANGLE_OVERFLOW)
        return;
    if (info.angle == NO_VECTOR) {
        // The first face decides edge_anim_mat; those of later faces are ignored.
        info = {n, Vector3(0), ONE_VECTOR, edge_anim_mat};
        return;
    }
    if (info.angle == ONE_VECTOR) {
        info.normal2 = n;
        info.angle = TWO_VECTORS;
        return;
    }
    // Keep the two outermost of the fan of faces.
    Vector3 d = v2 - v1;
    // The angle is worked out only when a third face arrives. After the swap, the turn from
    // normal1 to normal2 is positive.
    if (info.angle == TWO_VECTORS) {
        info.angle = SignedAngle(info.normal1, info.normal2, d);
        if (info.angle < 0) {
            std::swap(info.normal1, info.normal2);
            info.angle = -info.angle;
        }
    }
    // With a fan of 0.5, a face at 0.2 lies inside and changes nothing, one at 0.8 becomes normal2
    // and widens the fan to 0.8, and one at -0.3 becomes normal1 and widens it to 0.8 as well.
    float s = SignedAngle(info.normal1, n, d);
    if (s >= 0) {
        if (s <= info.angle)
            return;
        info.normal2 = n;
        info.angle = s;
    } else {
        info.normal1 = n;
        info.angle -= s;
    }
    if (info.angle >= std::numbers::pi_v<float> - ANGLE_EPSILON)
        info.angle = ANGLE_OVERFLOW;
}

ProfileBlocks::EdgesBlock ProfileBuilder::Collect() const
{
    ProfileBlocks::EdgesBlock block;
    for (const auto& [edge, info] : edges) {
        ProfileEdge always{edge.v1, edge.v2, info.edge_anim_mat};
        // NO_VECTOR is left by a named edge that no face has touched; skipping it here makes Renew
        // drop the old one for good.
        if (info.angle == ANGLE_OVERFLOW || info.angle == NO_VECTOR)
            continue;
        if (info.angle == ONE_VECTOR) {
            block.static_edges.push_back(always);
            continue;
        }
        Vector3 e = edge.v2 - edge.v1;
        Projection project(e);
        // The directions into the two faces.
        Vector2 a = UnitOrZero(project(glm::cross(info.normal1, e)));
        Vector2 b = UnitOrZero(project(glm::cross(info.normal2, e)));
        if (glm::dot(b - a, b - a) <= ANGLE_EPSILON * ANGLE_EPSILON) { // folded onto each other
            block.static_edges.push_back(always);
            continue;
        }
        if (glm::dot(b + a, b + a) <
            ANGLE_EPSILON * ANGLE_EPSILON) // one goes on where the other ends
            continue;

        // |E.y + alpha E.x| <= beta |E.x - alpha E.y| shall hold exactly in the double wedge
        // between the two faces: from there, both are seen from the same side.
        double v =
            (double(b.x) * a.x - double(b.y) * a.y) / (double(b.y) * a.x + double(b.x) * a.y);
        // Turned by the angle whose tangent is alpha, a and b must mirror each other, so that one
        // beta fits both. This asks for alpha * alpha - 2 * v * alpha - 1 = 0; v = 0.75 gives the
        // roots 2 and -0.5.
        double alphas[2];
        // v is infinite when its divisor is 0, so the limits of the two roots stand in: a huge one
        // and 0.
        if (std::abs(v) >= 0x1p40) {
            alphas[0] = v >= 0 ? 0x1p41 : -0x1p41;
            alphas[1] = 0;
        } else {
            double root = std::sqrt(v * v + 1);
            alphas[0] = v >= 0 ? v + root : -1 / (v - root); // their product is -1; this way both
            alphas[1] = v >= 0 ? -1 / (v + root) : v - root; // stay exact
        }
        Vector2 between = a + b;
        double alpha = 0, beta = 0, best = 0;
        // Both roots put a and b on the border of a double wedge, but the right one also holds the
        // direction halfway between them, where cull is negative. For a = (0.87, 0.5) and b =
        // (0.87, -0.5), alpha 0 with beta 0.58 wins.
        for (int i = 0; i < 2; ++i) {
            double try_beta = std::abs((b.y + alphas[i] * b.x) / (b.x - alphas[i] * b.y));
            double cull = std::abs(between.y + alphas[i] * between.x) -
                          try_beta * std::abs(between.x - alphas[i] * between.y);
            if (i == 0 || !(cull > best)) {
                alpha = alphas[i];
                beta = try_beta;
                best = cull;
            }
        }
        if (beta <= 0)
            block.static_edges.push_back(always);
        else
            block.dynamic_edges.push_back(
                {edge.v1, float(alpha), e, float(beta), info.edge_anim_mat});
    }
    return block;
}

void ProfileBuilder::Renew(ProfileBlocks& blocks, int number) const
{
    // Candidates don't hold their second end, but exactly this.
    struct Line {
        Vector3 v1, v2_minus_v1;
        bool operator<(const Line& other) const
        {
            return v1 != other.v1 ? Less(v1, other.v1) : Less(v2_minus_v1, other.v2_minus_v1);
        }
    };
    std::vector<Line> named;
    BBoxBuilder around;
    for (const auto& [edge, info] : edges) {
        named.push_back({edge.v1, edge.v2 - edge.v1});
        around.Add(edge.v1);
    }
    std::sort(named.begin(), named.end());
    // The box turns away edges that start elsewhere before the search. Exact comparison works
    // because both sides subtract the same ends in the same order.
    auto is_named = [&, box = around.GetBBox()](Vector3 v1, Vector3 v2_minus_v1) {
        return box.Contains(v1) &&
               std::binary_search(named.begin(), named.end(), Line{v1, v2_minus_v1});
    };
    blocks.Renew(number, is_named, Collect());
}

int ProfileBuilder::Finish(ProfileBlocks& blocks)
{
    ProfileBlocks::EdgesBlock block = Collect();
    // 0 tells the caller that nothing was registered.
    if (block.static_edges.empty() && block.dynamic_edges.empty())
        return 0;
    return blocks.Register(block);
}
