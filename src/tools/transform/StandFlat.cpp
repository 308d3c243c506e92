#include "tools/transform/StandFlat.h"

#include <algorithm>

#include "core/Quaterniond.h"
#include "engine/physics/Physics.h"
#include "model/GeomColliders.h"

using namespace engine;

namespace {

constexpr float NEAR = 0.003f;  // metres: whatever is farther off is meant
constexpr float ASKEW = 0.005f; // radians; the same
constexpr float TURNED = 0.02f; // radians about the upright; tilted things turn when they land

struct Surface {
    Vector3 point, normal;
    float Above(Vector3 place) const { return glm::dot(place - point, normal); }
};

class Standing {
public:
    Standing(Transform& body, std::span<const Vector3> corners, Vector3 centre)
        : body(body), corners(corners), centre(body.PointToLocal(centre))
    {
        Place();
    }

    bool FindSurface()
    {
        const float lowest = glm::dot(Lowest({0, 1, 0}), Vector3(0, 1, 0));
        if (LookBelow(Centre(), Centre().y - lowest + NEAR))
            return true;
        for (const Vector3& corner : placed) // it may bridge a gap
            if (corner.y < lowest + NEAR && LookBelow(corner + Vector3(0, NEAR, 0), 2 * NEAR))
                return true;
        return false;
    }
    void LieOnIt()
    {
        if (const auto side = LowerSide())
            Turn(
                Quaternion(Quaterniond::FromToRotation(Vector3d(*side), Vector3d(surface.normal))));
    }
    // As far as the surface leaves it free.
    void GoBack(const LetGo& let_go)
    {
        const Quaternion turned = body.Rotation() * glm::conjugate(let_go.rotation);
        const float about = glm::dot(Vector3(turned.x, turned.y, turned.z), surface.normal);
        const float angle = 2 * std::atan2(about, turned.w);
        if (std::abs(std::remainder(angle, glm::two_pi<float>())) < TURNED)
            Turn(glm::angleAxis(-angle, surface.normal));
        const Vector3 off = let_go.centre - Centre(), level{off.x, 0, off.z};
        if (glm::length(level) < NEAR)
            Move(level);
        Move(-surface.normal * surface.Above(Lowest(surface.normal)));
    }

private:
    Vector3 Centre() const { return body.PointToWorld(centre); }
    void Place()
    {
        placed.clear();
        for (const Vector3& corner : corners)
            placed.push_back(body.PointToWorld(corner));
    }
    void Turn(Quaternion turn) // about its centre
    {
        const Vector3 stays = Centre();
        body.SetRotation(glm::normalize(turn * body.Rotation()));
        Move(stays - Centre());
    }
    void Move(Vector3 way)
    {
        body.SetPosition(body.Position() + way);
        Place();
    }
    Vector3 Lowest(Vector3 up) const
    {
        return *std::ranges::min_element(
            placed, {}, [&](const Vector3& corner) { return glm::dot(corner, up); });
    }
    bool LookBelow(Vector3 from, float depth)
    {
        const auto hit =
            Physics::Raycast({from, {0, -1, 0}}, depth, 1u << GeomColliders::LARGESKETCHMESH_LAYER);
        if (!hit)
            return false;
        surface = {hit->point, hit->normal};
        return std::abs(surface.Above(Lowest(surface.normal))) < NEAR;
    }
    // Its normal, upwards; none: less than a side touches the surface, or it isn't nearly parallel.
    std::optional<Vector3> LowerSide() const
    {
        std::vector<Vector3> touching;
        std::ranges::copy_if(placed, std::back_inserter(touching), [&](const Vector3& corner) {
            return std::abs(surface.Above(corner)) < NEAR;
        });
        if (touching.empty())
            return std::nullopt;
        auto farthest = [&](auto distance) {
            return *std::ranges::max_element(touching, {}, distance);
        };
        const Vector3 a = touching[0],
                      b = farthest([&](const Vector3&p) { return glm::distance(p, a); }),
                      c = farthest(
                          [&](const Vector3&p) { return glm::length(glm::cross(p - a, b - a)); });
        Vector3 normal = glm::cross(b - a, c - a);
        if (!(glm::length(normal) > NEAR * glm::distance(a, b)))
            return std::nullopt; // an edge
        normal = glm::normalize(normal);
        if (glm::dot(normal, surface.normal) < 0)
            normal = -normal;
        if (glm::length(glm::cross(normal, surface.normal)) > ASKEW)
            return std::nullopt;
        return normal;
    }

    Transform& body;
    std::span<const Vector3> corners;
    Vector3 centre; // in the body's coordinates
    std::vector<Vector3> placed;
    Surface surface;
};

} // namespace

void StandFlat(Transform& body, std::span<const Vector3> corners, Vector3 centre,
               const LetGo& let_go)
{
    if (corners.empty())
        return;
    Standing standing(body, corners, centre);
    if (!standing.FindSurface())
        return;
    standing.LieOnIt();
    standing.GoBack(let_go);
}
