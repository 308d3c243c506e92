#pragma once
// Falling bodies, and what they bump into.

#include "engine/physics/World.h"

class btRigidBody;
class btCollisionShape;
class btCollisionObject;

namespace engine::inner {

// The nearest body on this object or above.
Ref<RigidBody> BodyAbove(SceneObject& object);

// A shape for Bullet, together with what it is made of.
struct Form {
    Form();
    ~Form();
    Form(Form&&);
    Form& operator=(Form&&);
    std::shared_ptr<const CollisionTree> tree;
    std::vector<std::unique_ptr<btCollisionShape>> parts; // the last one is the whole
};

// A collider that no falling body carries, while one is near.
struct StillObject {
    explicit StillObject(const Member& member);
    ~StillObject(); // leaves the simulation
    Form form;
    std::unique_ptr<btCollisionObject> object;
    uint64_t changes; // of the solid that it was made from
    int layer;
    uint64_t seen = 0; // the last step in which a body was near
};

struct Body {
    static Body& Of(const RigidBody& component) { return *component.body; }
    ~Body();
    void Release(); // leaves the simulation
    void PutDown(); // carries nothing any more

    Vector3 velocity{0}, angular_velocity{0};
    std::vector<Member*> carried;
    bool asleep = false;

    struct Part { // how a carried collider looked when the form was made
        const Member* member;
        uint64_t shape_changes;
        Matrix4x4 place; // in the body's object
    };
    std::vector<Part> parts;
    uint64_t parts_changes = 0;
    Vector3 scale{0};
    Point middle{0}; // centre of mass as the object sees it, turned but not scaled

    // Only while it falls:
    Form form;
    std::unique_ptr<btRigidBody> moving;
    uint64_t made_from = 0; // parts_changes at that time
    uint64_t version = 0;   // of the transform when the body wrote it
    Point center_before{0}; // of mass, before the last step
    float mass = 0;
    int layer = 0;
};

} // namespace engine::inner
