#include "render/Slivers.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <utility>

using namespace engine;

namespace {

constexpr int NONE = -1; // on the outline

int Next(int corner)
{
    return corner % 3 == 2 ? corner - 2 : corner + 1;
}

// A side is known by the corner at which it begins, a place in the triangulation.
class Diagonals {
public:
    Diagonals(FaceTriangulation& face, Vector3 up, std::span<const TriangulatorTess::Loop> loops)
        : corners(face.triangulation), points(face.v_list), up(up), twins(corners.size(), NONE)
    {
        std::vector<std::pair<uint64_t, int>> sides;
        sides.reserve(corners.size() + face.v_map.size());
        auto add = [&](int a, int b, int corner) {
            const auto [from, to] = std::minmax(a, b);
            sides.emplace_back(uint64_t(from) << 32 | uint32_t(to), corner);
        };
        for (int i = 0; i < int(corners.size()); ++i)
            add(corners[i], corners[Next(i)], i);
        // An edge may also run into the face and back, with triangles on both of its sides.
        const int* corner = face.v_map.data();
        for (const auto& loop : loops) {
            for (size_t i = 0; i < loop.size(); ++i)
                add(corner[i], corner[(i + 1) % loop.size()], NONE);
            corner += loop.size();
        }
        std::sort(sides.begin(), sides.end());
        for (size_t i = 0, end; i < sides.size(); i = end) {
            for (end = i + 1; end < sides.size() && sides[end].first == sides[i].first;)
                ++end;
            if (end == i + 2 && sides[i].second != NONE &&
                corners[sides[i].second] != corners[sides[i + 1].second])
                Join(sides[i].second, sides[i + 1].second);
        }
    }

    void Turn()
    {
        std::vector<int> to_look_at(corners.size());
        std::iota(to_look_at.begin(), to_look_at.end(), 0);
        // Each turn makes the smallest angles larger, so this ends. Rounding might prevent it.
        for (size_t turns = 10 * corners.size(); turns > 0 && !to_look_at.empty();) {
            const int side = to_look_at.back();
            to_look_at.pop_back();
            if (!IsTooLong(side))
                continue;
            --turns;
            const int other = twins[side];
            Turn(side, other);
            for (int around : {side, Next(Next(side)), other, Next(Next(other))})
                to_look_at.push_back(around);
        }
    }

private:
    std::vector<int>& corners;
    const std::vector<Vector3>& points;
    const Vector3 up;       // where the triangles face
    std::vector<int> twins; // the same side, seen from the other triangle

    Vector3 At(int corner) const { return points[corners[corner]]; }
    void Join(int side, int twin)
    {
        twins[side] = twin;
        if (twin != NONE)
            twins[twin] = side;
    }

    struct Angle {
        double sine, cosine; // times the same number
    };
    Angle Opposite(int side) const
    {
        const Vector3 tip = At(Next(Next(side)));
        const Vector3 a = At(side) - tip, b = At(Next(side)) - tip;
        return {double(glm::dot(up, glm::cross(a, b))), double(glm::dot(a, b))};
    }
    // The angles opposite to it make more than half a turn: the other diagonal is better.
    bool IsTooLong(int side) const
    {
        if (twins[side] == NONE)
            return false;
        constexpr double CLEARLY = 1e-5;
        const Angle a = Opposite(side), b = Opposite(twins[side]);
        const double sine = a.sine * b.cosine + a.cosine * b.sine;
        return a.sine + b.sine > 0 &&
               sine < -CLEARLY * (std::abs(a.sine) + std::abs(a.cosine)) *
                          (std::abs(b.sine) + std::abs(b.cosine)) &&
               MayTurn(side);
    }
    // In very thin faces rounding may say so of triangles whose other diagonal lies outside.
    bool MayTurn(int side) const
    {
        const Vector3 a = At(side), b = At(Next(side)), c = At(Next(Next(side))),
                      d = At(Next(Next(twins[side])));
        return glm::dot(up, glm::cross(d - a, c - a)) > 0 &&
               glm::dot(up, glm::cross(c - b, d - b)) > 0;
    }

    // a, b, c and b, a, d become a, d, c and b, c, d.
    void Turn(int ab, int ba)
    {
        const int bc = Next(ab), ad = Next(ba), beyond_bc = twins[bc], beyond_ad = twins[ad];
        const int c = corners[Next(bc)], d = corners[Next(ad)];
        corners[bc] = d;
        corners[ad] = c;
        Join(ab, beyond_ad);
        Join(ba, beyond_bc);
        Join(bc, ad);
    }
};

} // namespace

// A face that is about as wide in all directions, such as the end of a cylinder, gets one more
// point, in its middle, from which all its triangles spread. False: it is no such face.
static bool SpreadFromMiddle(FaceTriangulation& face, Vector3 up)
{
    constexpr size_t FEWEST_CORNERS = 6;
    const size_t corners = face.v_map.size();
    if (corners < FEWEST_CORNERS || face.v_list.size() != corners ||
        face.triangulation.size() != 3 * (corners - 2))
        return false;
    Vector3 middle(0);
    for (Vector3 corner : face.v_list)
        middle += corner / float(corners);

    std::vector<int> spread;
    bool reversed = false;
    for (size_t i = 0; i < corners; ++i) {
        const int from = face.v_map[i], to = face.v_map[(i + 1) % corners];
        const Vector3 a = face.v_list[from], b = face.v_list[to], side = b - a;
        const float height = glm::dot(up, glm::cross(side, middle - a));
        if (i == 0)
            reversed = height < 0;
        // From both ends of each side the middle lies at 45 degrees at least.
        const float most = std::max(glm::dot(side, middle - a), glm::dot(side, b - middle));
        if (!((reversed ? -height : height) >= most))
            return false;
        spread.insert(spread.end(), {reversed ? to : from, reversed ? from : to, int(corners)});
    }
    face.v_list.push_back(middle);
    face.triangulation = std::move(spread);
    return true;
}

static bool IsFlat(Vector3 a, Vector3 b, Vector3 c)
{
    constexpr float FLAT = 0.15f; // height by length
    const Vector3 ab = b - a, ac = c - a, bc = c - b, turn = glm::cross(ab, ac);
    const float longest = std::max({glm::dot(ab, ab), glm::dot(ac, ac), glm::dot(bc, bc)});
    return glm::dot(turn, turn) < FLAT * FLAT * longest * longest;
}

void AvoidSlivers(FaceTriangulation& face, const Vector3d& normal,
                  std::span<const TriangulatorTess::Loop> loops, bool may_add_point)
{
    const Vector3 up(-normal); // one triangle can't tell: rounding turns thin ones either way
    if (may_add_point && SpreadFromMiddle(face, up))
        return;
    for (size_t i = 0; i < face.triangulation.size(); i += 3) {
        auto corner = [&](int j) { return face.v_list[face.triangulation[i + j]]; };
        if (IsFlat(corner(0), corner(1), corner(2)))
            return Diagonals(face, up, loops).Turn();
    }
}
