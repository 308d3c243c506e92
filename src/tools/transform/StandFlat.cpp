/*
 * Sets a body that was let go flat on what lies below it, and takes back small shifts and turns
 * that it made since. FindSurface() chooses a plane with rays straight down, LieOnIt() turns the
 * body's lower side parallel to it, and GoBack() corrects the turn about the normal, the level
 * position and at last the height. The steps must run in this order, as each uses the plane or the
 * pose left by the one before. The world has Y up; only the hull works with Z up.
 */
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

// The sides of a body that look down: on the one below its centre it can stand. Z is up.
class LowerHull {
public:
    explicit LowerHull(std::vector<Vector3> points) : points(std::move(points)) {}

    std::optional<Vector3> SideBelow(Vector3 centre) const // its normal, upwards
    {
        constexpr int MOST_SIDES = 100; // on the way there
        // The lowest point and the one with the flattest way up from it form a first edge of the
        // lower hull. Points straight above the lowest count as infinitely steep; if there are no
        // others, Beyond() finds no side and the result is none.
        Vector3 a = *std::ranges::min_element(points, {}, &Vector3::z);
        Vector3 b = *std::ranges::min_element(points, {}, [&](const Vector3& point) {
            const float way = glm::distance(Vector2(a), Vector2(point));
            return way > SAME ? (point.z - a.z) / way : STEEP;
        });
        std::optional<Vector3> c = Beyond(a, b, centre);
        for (int i = 0; c && i < MOST_SIDES; ++i) {
            // Seen from above, the centre lies outside the triangle if a side parts it from the
            // opposite corner. With a (0, 0), b (1, 0), c (0, 1) and centre (1, 1) that is side
            // b-c; c then replaces a, and the search goes on across that side.
            const bool beyond_ac = Lies(a, *c, centre) * Lies(a, *c, b) < 0,
                       beyond_bc = Lies(b, *c, centre) * Lies(b, *c, a) < 0;
            if (!beyond_ac && !beyond_bc) {
                const Vector3 normal = glm::normalize(glm::cross(b - a, *c - a));
                return normal.z < 0 ? -normal : normal;
            }
            (beyond_ac ? b : a) = *c;
            c = Beyond(a, b, centre);
        }
        return std::nullopt;
    }

private:
    static constexpr float SAME = 1e-4f; // metres
    static constexpr float STEEP = std::numeric_limits<float>::infinity();

    // How far beside the line, seen from above; the sign tells on which side.
    static float Lies(Vector3 a, Vector3 b, Vector3 place)
    {
        const Vector2 along = Vector2(b) - Vector2(a), way = Vector2(place) - Vector2(a);
        const float length = glm::length(along);
        return length > 0 ? (along.x * way.y - along.y * way.x) / length : 0;
    }
    // The third corner of the side that has this edge and lies towards the centre.
    std::optional<Vector3> Beyond(Vector3 a, Vector3 b, Vector3 centre) const
    {
        const float towards = Lies(a, b, centre) < 0 ? -1.0f : 1.0f;
        const Vector2 along = Vector2(b) - Vector2(a);
        const float rises = (b.z - a.z) / glm::dot(along, along);
        float flattest = STEEP;
        std::optional<Vector3> found;
        for (const Vector3& point : points) {
            const float way = towards * Lies(a, b, point);
            if (!(way > SAME))
                continue;
            const float edge = a.z + rises * glm::dot(along, Vector2(point) - Vector2(a));
            // The smallest rise per metre from the edge gives a plane with no point below it on
            // that side. Of two points 0.1 m above a level edge, 1 m and 2 m aside, the slopes are
            // 0.1 and 0.05, so the second is taken.
            if (const float slope = (point.z - edge) / way; slope < flattest) {
                flattest = slope;
                found = point;
            }
        }
        return found;
    }

    std::vector<Vector3> points;
};

class Standing {
public:
    // The corners are in the body's coordinates and must outlive this object, while the centre
    // comes in the world's and is converted here.
    Standing(Transform& body, std::span<const Vector3> corners, Vector3 centre)
        : body(body), corners(corners), centre(body.PointToLocal(centre))
    {
        Place();
    }

    void FindSurface()
    {
        constexpr size_t MOST_LOOKS = 1000;
        constexpr Vector3 UP(0, 1, 0);
        const Vector3 lowest = Lowest(UP);
        if (LookBelow(Centre(), Centre().y - lowest.y + NEAR))
            return;
        // The step keeps the number of rays below a thousand: 5000 corners are taken in steps of
        // 6, which makes 834.
        for (size_t i = 0; i < placed.size(); i += 1 + placed.size() / MOST_LOOKS)
            if (placed[i].y < lowest.y + NEAR && LookBelow(placed[i] + NEAR * UP, 2 * NEAR))
                return;         // it bridges a gap
        // Also replaces a plane that LookBelow() stored although it then answered false.
        surface = {lowest, UP}; // it lies on posts, say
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
        // The part of the rotation that goes about the normal. A quaternion and its negative mean
        // the same rotation, so no turn may come out as a full one; the remainder below makes that
        // 0.
        const float angle = 2 * std::atan2(about, turned.w);
        if (std::abs(std::remainder(angle, glm::two_pi<float>())) < TURNED)
            Turn(glm::angleAxis(-angle, surface.normal));
        const Vector3 off = let_go.centre - Centre(), level{off.x, 0, off.z};
        if (glm::length(level) < NEAR)
            Move(level);
        // Comes last, since the turn and the level shift can change the height over a sloping
        // surface. A body that hovers goes down, one that has sunk in goes up.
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
        // SetRotation() alone would leave the placed corners out of date; Move() also renews them.
        Move(stays - Centre());
    }
    void Move(Vector3 way)
    {
        body.SetPosition(body.Position() + way);
        Place();
    }
    Vector3 Lowest(Vector3 up) const
    {
        // Needs at least one corner, which StandFlat() makes sure of by returning early.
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
        // A hit counts only if its plane, extended under the whole body, passes within 3 mm of the
        // body's lowest corner.
        return std::abs(surface.Above(Lowest(surface.normal))) < NEAR;
    }
    // Its normal, upwards; none: it isn't nearly parallel to the surface.
    std::optional<Vector3> LowerSide() const
    {
        const Quaternion up_is_z(
            Quaterniond::FromToRotation(Vector3d(surface.normal), Vector3d::forward));
        auto from_above = [&](Vector3 place) { return up_is_z * (place - surface.point); };
        std::vector<Vector3> points;
        for (const Vector3& corner : placed)
            points.push_back(from_above(corner));
        const auto side = LowerHull(std::move(points)).SideBelow(from_above(Centre()));
        if (!side || side->z < std::cos(ASKEW))
            return std::nullopt;
        return glm::conjugate(up_is_z) * *side;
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
    standing.FindSurface();
    standing.LieOnIt();
    standing.GoBack(let_go);
}
