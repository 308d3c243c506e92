#include "tools/overlays/LabelsApart.h"

#include <limits>

using namespace engine;

namespace {

constexpr float GAP = 0.004f; // metres between labels, where the one that moves stands

using Outline = std::array<Vector2, 4>; // as the eyes see it

Vector2 Direction(Vector2 v)
{
    const float length = glm::length(v);
    return length < 1e-6f ? Vector2(0) : v / length;
}

// The best way that leads `moving` out of the other one: a short one, and rather along its words,
// since these run along the line that they measure. Zero: they are apart.
Vector2 WayOut(const Outline& moving, const Outline& other)
{
    constexpr float ALONG_IS_SHORTER = 0.5f;
    const Vector2 words = Direction(moving[1] - moving[0]);
    float best = std::numeric_limits<float>::infinity();
    Vector2 way(0);
    for (const Outline* sides : {&moving, &other})
        for (size_t i = 0; i < 2; ++i) { // opposite sides run alike
            const Vector2 side = Direction((*sides)[i + 1] - (*sides)[i]), across(-side.y, side.x);
            if (side == Vector2(0))
                continue;
            auto reach = [&](const Outline& outline) {
                float from = std::numeric_limits<float>::infinity(), to = -from;
                for (const Vector2& corner : outline) {
                    from = std::min(from, glm::dot(corner, across));
                    to = std::max(to, glm::dot(corner, across));
                }
                return std::pair(from, to);
            };
            const auto [from, to] = reach(moving);
            const auto [other_from, other_to] = reach(other);
            const float forwards = other_to + GAP - from, backwards = to + GAP - other_from;
            if (forwards <= 0 || backwards <= 0)
                return Vector2(0);
            const float effort = std::min(forwards, backwards) *
                                 (1 - ALONG_IS_SHORTER * std::abs(glm::dot(across, words)));
            if (effort < best) {
                best = effort;
                way = across * (forwards < backwards ? forwards : -backwards);
            }
        }
    return way;
}

} // namespace

LabelsApart::Cone LabelsApart::ConeRound(const Corners& label, Vector3 head)
{
    const Vector3 middle = (label[0] + label[2]) * 0.5f, way = middle - head;
    const float distance = std::max(glm::length(way), 1e-3f);
    return {way / distance, glm::distance(label[0], middle) / distance};
}

Vector3 LabelsApart::Place(const Corners& label, Vector3 head)
{
    constexpr int TRIES = 4;     // out of one label it may get into the next
    constexpr size_t MOST = 200; // of more than that nobody reads one
    const Vector3 middle = (label[0] + label[2]) * 0.5f;
    const Quaternion view = Look(middle - head);
    const float distance = glm::distance(middle, head);
    // On a plane through the label's middle; false: behind the head.
    auto see = [&](const Corners& corners, Outline& outline) {
        for (size_t i = 0; i < 4; ++i) {
            const Vector3 at = glm::conjugate(view) * (corners[i] - head);
            if (at.z < 1e-3f)
                return false;
            outline[i] = Vector2(at) * (distance / at.z);
        }
        return true;
    };

    const Cone cone = ConeRound(label, head);
    Vector2 moved(0);
    // Whether the other label, at twice its size, may reach this one.
    auto near = [&](const Cone& there) {
        const float spread = cone.spread + (glm::length(moved) + GAP) / distance + 2 * there.spread;
        return glm::distance(cone.direction, there.direction) < 2 * spread;
    };
    Outline own, other;
    auto move = [&](Vector2 way) {
        for (Vector2& corner : own)
            corner += way;
        moved += way;
    };
    if (placed.size() < MOST && see(label, own))
        for (int i = 0; i < TRIES; ++i) {
            const Vector2 before = moved;
            for (const Placed& one : placed) {
                if (!near(one.cone) || !see(one.corners, other))
                    continue;
                move(WayOut(own, other));
                const Vector2 own_middle = (own[0] + own[2]) * 0.5f,
                              other_middle = (other[0] + other[2]) * 0.5f;
                for (Vector2& corner : other)
                    corner += corner - other_middle;
                move(WayOut({own_middle, own_middle, own_middle, own_middle}, other));
            }
            if (moved == before)
                break;
        }
    const Vector3 way = view * Vector3(moved, 0);
    Placed& own_place = placed.emplace_back(label, Cone{});
    for (Vector3& corner : own_place.corners)
        corner += way;
    own_place.cone = ConeRound(own_place.corners, head);
    return way;
}
