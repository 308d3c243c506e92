#pragma once
// Colliders, falling bodies and spatial queries.
//
// Every query sees transforms, sizes and flags as they are when it is asked: colliders that moved
// since are brought up to date first, and nothing else is touched. Mesh triangles are solid from
// both sides. Without a RigidBody on its object or above, a collider stands still.

#include <memory>
#include <optional>
#include <vector>

#include "engine/gpu/Mesh.h"

namespace engine {

namespace inner {
struct Solid;  // a collider's shape in the world
struct Member; // a collider's place among all others
struct Body;   // what moves a RigidBody
} // namespace inner

// The triangles of a large mesh, sorted for searching. Build it on a background thread: a million
// of them take over half a second. Any thread.
class CollisionTree {
public:
    // Keeps the lists, copies nothing. Three indices a triangle.
    static std::shared_ptr<const CollisionTree>
    Build(std::shared_ptr<const std::vector<Vector3>> points,
          std::shared_ptr<const std::vector<uint32_t>> triangles);
    ~CollisionTree();
    struct Data;
    const Data& Get() const { return *data; }

private:
    CollisionTree();
    std::unique_ptr<Data> data;
};

class Collider;
// A field that tells its collider when it is assigned. Read it like the value itself, its parts by
// an arrow: `box->size->x`.
template <class V>
class Watched {
public:
    Watched(Collider& owner, V value) : owner(owner), value(std::move(value)) {}
    Watched& operator=(V changed);
    Watched& operator=(const Watched& other) { return *this = other.value; }
    operator const V&() const { return value; }
    const V& Get() const { return value; }
    auto operator->() const
    {
        if constexpr (requires { value.operator->(); })
            return value;
        else
            return &value;
    }

private:
    Collider& owner;
    V value;
};

class Collider : public Component {
public:
    Collider();
    ~Collider() override;
    bool trigger = false; // found by queries that ask for triggers; bodies pass through
    Bounds WorldBounds() const;
    Vector3 ClosestPoint(Vector3 world) const; // the point itself when it is inside
    void OnEnabled() override;
    void OnDisabled() override;

protected:
    virtual void ShapeChanged();

private:
    template <class V>
    friend class Watched;
    friend struct inner::Member;
    virtual void Fill(inner::Solid& solid) const = 0;
    std::unique_ptr<inner::Member> member;
};
template <class V>
Watched<V>& Watched<V>::operator=(V changed)
{
    value = std::move(changed);
    owner.ShapeChanged();
    return *this;
}

class BoxCollider : public Collider {
public:
    Watched<Vector3> center{*this, Vector3(0)}, size{*this, Vector3(1)};

private:
    void Fill(inner::Solid& solid) const override;
};
class SphereCollider : public Collider {
public:
    Watched<Vector3> center{*this, Vector3(0)};
    Watched<float> radius{*this, 0.5f};

private:
    void Fill(inner::Solid& solid) const override;
};
class CapsuleCollider : public Collider {
public:
    Watched<Vector3> center{*this, Vector3(0)};
    Watched<float> radius{*this, 0.5f}, height{*this, 2.0f}; // with both caps
    Watched<int> axis{*this, 1};

private:
    void Fill(inner::Solid& solid) const override;
};
class MeshCollider : public Collider {
public:
    Watched<Ref<Mesh>> mesh{*this, {}}; // assign it again when the mesh has changed
    Watched<bool> convex{*this, false}; // the hull of the vertices alone, and solid
    Watched<std::shared_ptr<const CollisionTree>> tree{*this, {}}; // in place of a mesh

private:
    void Fill(inner::Solid& solid) const override;
    void ShapeChanged() override;
    mutable std::shared_ptr<const CollisionTree> built;
};

class RigidBody : public Component { // moves its object by all colliders on it and below it
public:
    RigidBody();
    ~RigidBody() override;
    bool kinematic = false, gravity = true;
    float mass = 1, drag = 0, angular_drag = 0.05f;
    Vector3 Velocity() const;    // of the centre of mass
    void SetVelocity(Vector3 v); // a kinematic body takes it up when it is let go
    Vector3 AngularVelocity() const;
    void SetAngularVelocity(Vector3 radians);
    Vector3 VelocityAt(Vector3 world_point) const;
    Vector3 CenterOfMass() const; // in the world
    bool Asleep() const;          // since the last fixed step
    void Wake();
    void OnEnabled() override;
    void OnDisabled() override;

private:
    friend struct inner::Body;
    std::unique_ptr<inner::Body> body;
};

struct RayHit {
    Ref<Collider> collider;
    float distance = 0;          // how far the ray or the shape travels
    Vector3 point{0}, normal{0}; // on the collider; the normal points against the cast
};
struct HalfSpace { // what lies on the normal's side of the point
    Vector3 point{0}, normal{0, 1, 0};
};
struct Physics { // masks: bit n is layer n
    // All three skip what the ray or the shape overlaps at its start: ask Overlap for that.
    static std::optional<RayHit> Raycast(const Ray& ray, float length, uint32_t mask,
                                         bool triggers = false);
    static std::optional<RayHit> SphereCast(Vector3 center, float radius, Vector3 direction,
                                            float length, uint32_t mask);
    // `within`: triangles of meshes end at its border, as if they were cut there.
    static std::optional<RayHit> CapsuleCast(Vector3 a, Vector3 b, float radius, Vector3 direction,
                                             float length, uint32_t mask,
                                             const std::optional<HalfSpace>& within = {});
    static std::vector<Ref<Collider>> OverlapSphere(Vector3 center, float radius, uint32_t mask,
                                                    bool triggers = false);
    static std::vector<Ref<Collider>> OverlapCapsule(Vector3 a, Vector3 b, float radius,
                                                     uint32_t mask,
                                                     const std::optional<HalfSpace>& within = {});
    // Between bodies, and between bodies and what stands still: nothing collides until switched on.
    static void Collide(int layer, int other, bool on);
    static inline Vector3 gravity{0, -9.81f, 0};
};

} // namespace engine
