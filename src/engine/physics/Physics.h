#pragma once
// Colliders, falling bodies and spatial queries.

#include <memory>
#include <optional>
#include <vector>

#include "engine/gpu/Mesh.h"

namespace engine {

class CollisionTree {
public:
    static std::shared_ptr<const CollisionTree>
    Build(std::shared_ptr<const std::vector<Vector3>> points,
          std::shared_ptr<const std::vector<uint32_t>> triangles);
}; // any thread; keeps the lists, copies nothing
class Collider : public Component {
public:
    bool trigger = false;
    Bounds WorldBounds() const;
    Vector3 ClosestPoint(Vector3 world) const;
};
class BoxCollider : public Collider {
public:
    Vector3 center{0}, size{1};
};
class SphereCollider : public Collider {
public:
    Vector3 center{0};
    float radius = 0.5f;
};
class CapsuleCollider : public Collider {
public:
    Vector3 center{0};
    float radius = 0.5f, height = 2;
    int axis = 1;
};
class MeshCollider : public Collider {
public:
    Ref<Mesh> mesh;
    bool convex = false;
    std::shared_ptr<const CollisionTree> tree;
}; // convex: the hull of the vertices alone; tree: in place of a mesh
class RigidBody : public Component {
public:
    bool kinematic = false, gravity = true;
    float mass = 1, drag = 0, angular_drag = 0.05f;
    Vector3 Velocity() const;
    void SetVelocity(Vector3 v);
    Vector3 AngularVelocity() const;
    void SetAngularVelocity(Vector3 radians);
    Vector3 VelocityAt(Vector3 world_point) const;
    Vector3 CenterOfMass() const;
    bool Asleep() const;
    void Wake();
};
struct RayHit {
    Ref<Collider> collider;
    float distance = 0;
    Vector3 point{0}, normal{0};
};
struct Physics { // masks: bit n is layer n
    static std::optional<RayHit> Raycast(const Ray& ray, float length, uint32_t mask,
                                         bool triggers = false);
    static std::optional<RayHit> SphereCast(Vector3 center, float radius, Vector3 direction,
                                            float length, uint32_t mask);
    static std::optional<RayHit> CapsuleCast(Vector3 a, Vector3 b, float radius, Vector3 direction,
                                             float length, uint32_t mask);
    static std::vector<Ref<Collider>> OverlapSphere(Vector3 center, float radius, uint32_t mask,
                                                    bool triggers = false);
    static std::vector<Ref<Collider>> OverlapCapsule(Vector3 a, Vector3 b, float radius,
                                                     uint32_t mask);
    static void Collide(int layer, int other,
                        bool on); // between bodies; nothing collides until switched on
    static inline Vector3 gravity{0, -9.81f, 0};
};

} // namespace engine
