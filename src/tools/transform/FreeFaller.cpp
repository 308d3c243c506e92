#include "tools/transform/FreeFaller.h"

#include "core/MeshMaker.h"
#include "core/ObjectHelpers.h"
#include "core/SceneLoader.h"
#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"
#include "model/GeomColliders.h"
#include "model/Model.h"

using namespace engine;

ENGINE_COMPONENT(FreeFaller)

Ref<FreeFaller> FreeFaller::Drop(SceneObject& copy, const Throw& thrown)
{
    constexpr float DEPTHS_BELOW = 3.5f; // heights of the model
    std::vector<Vector3> points;
    for (const auto& holder : copy.Below<MeshHolder>(true)) {
        if (!holder->mesh)
            return {};
        const Matrix4x4 to_copy =
            copy.transform->WorldToLocal() * holder->transform->LocalToWorld();
        for (const Vector3& vertex : holder->mesh->vertices)
            points.emplace_back(to_copy * Vector4(vertex, 1));
    }
    Physics::Collide(GeomColliders::FREEFALLING_LAYER, GeomColliders::LARGESKETCHMESH_LAYER, true);
    const TemporarilyInactive inactive{Ref<SceneObject>(&copy)};
    Ref<FreeFaller> faller = copy.Add<FreeFaller>();
    if (!points.empty()) {
        faller->hull = Owned<Mesh>(MeshMaker::InflatedFromSetOfPoints(std::move(points)));
        faller->collider = copy.Add<MeshCollider>();
        faller->collider->convex = true;
        faller->collider->mesh = faller->hull.Get();
        faller->body = copy.Add<RigidBody>();
        faller->body->kinematic = true; // until the model's colliders are those of now
    }
    copy.layer = GeomColliders::FREEFALLING_LAYER;
    const Bounds bounds = SceneLoader::Get<Model>()->GetWorldBoundsIncludingY0();
    faller->lowest = bounds.center.y - bounds.extents.y * (1 + 2 * DEPTHS_BELOW);
    faller->thrown = thrown;
    faller->colliders_are_ready = GeomColliders::MakeCollidersUpdateCheck();
    return faller;
}

bool FreeFaller::IsTooFarDown() const
{
    return body && body->CenterOfMass().y < lowest;
}

void FreeFaller::OnFixedStep()
{
    if (!body) {
        ++steps_asleep;
    } else if (colliders_are_ready) {
        if (colliders_are_ready()) {
            colliders_are_ready = nullptr;
            BeginFalling();
        }
    } else {
        steps_asleep = body->Asleep() ? steps_asleep + 1 : 0;
        SettleWhereItTouches();
        NoteWhereItIs();
    }
}

void FreeFaller::BeginFalling()
{
    constexpr float NO_TURN2 = 1e-10f;
    let_go = lingers = {body->CenterOfMass(), transform->Rotation()};
    body->kinematic = false;
    body->SetAngularVelocity(thrown.angular_velocity);
    Vector3 velocity = thrown.velocity;
    // So that the point in the hand, not the centre, leaves as the hand moved.
    if (glm::dot(thrown.angular_velocity, thrown.angular_velocity) >= NO_TURN2)
        velocity -= glm::cross(thrown.angular_velocity, thrown.position - body->CenterOfMass());
    last_velocity = velocity;
    body->SetVelocity(velocity);
    body->Wake();
}

// Hands hold things a little askew. They would roll off what they fall on.
void FreeFaller::SettleWhereItTouches()
{
    constexpr float PUSHED = 0.1f;     // metres a second
    constexpr float ANGULAR_DRAG = 15; // the part of its turn that it loses in a second
    const Vector3 velocity = body->Velocity();
    const Vector3 falling = last_velocity + Physics::gravity * Frame::FIXED_STEP;
    if (glm::distance(velocity, falling) > PUSHED)
        body->angular_drag = ANGULAR_DRAG;
    last_velocity = velocity;
}

void FreeFaller::NoteWhereItIs()
{
    if (IsNear(lingers)) {
        ++steps_in_place;
    } else {
        steps_in_place = 0;
        lingers = {body->CenterOfMass(), transform->Rotation()};
    }
}

bool FreeFaller::IsNear(const LetGo& place) const
{
    constexpr float NEAR = 0.01f;        // metres
    constexpr float OF_ITS_SIZE = 0.1f;  // of what is so small that this is less
    constexpr float SAME_TURN = 0.9997f; // the cosine of half of 3°
    const float size = 2 * glm::length(transform->VectorToWorld(hull->bounds.extents));
    return glm::distance(body->CenterOfMass(), place.centre) < std::min(NEAR, OF_ITS_SIZE * size) &&
           std::abs(glm::dot(transform->Rotation(), place.rotation)) > SAME_TURN;
}

Matrix4x4 FreeFaller::Stop()
{
    if (body && IsAtRest()) {
        if (steps_asleep == 0 && IsNear(let_go)) { // it can't fall from there
            transform->SetRotation(let_go.rotation);
            transform->SetPosition(transform->Position() + let_go.centre - body->CenterOfMass());
        } else {
            StandFlat(*transform, hull->vertices, body->CenterOfMass(), let_go);
        }
    }
    const Transform& place = *transform;
    const Matrix4x4 matrix = glm::translate(Matrix4x4(1), place.LocalPosition()) *
                             glm::mat4_cast(place.LocalRotation()) *
                             glm::scale(Matrix4x4(1), place.LocalScale());
    DestroyNow(body);
    DestroyNow(collider);
    DestroyNow(Ref<FreeFaller>(this));
    return matrix;
}
