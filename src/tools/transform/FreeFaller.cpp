#include "tools/transform/FreeFaller.h"

#include "core/MeshMaker.h"
#include "core/ObjectHelpers.h"
#include "core/SceneLoader.h"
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
            LetGo();
        }
    } else {
        steps_asleep = body->Asleep() ? steps_asleep + 1 : 0;
    }
}

void FreeFaller::LetGo()
{
    constexpr float NO_TURN2 = 1e-10f;
    body->kinematic = false;
    body->SetAngularVelocity(thrown.angular_velocity);
    Vector3 velocity = thrown.velocity;
    // So that the point in the hand, not the centre, leaves as the hand moved.
    if (glm::dot(thrown.angular_velocity, thrown.angular_velocity) >= NO_TURN2)
        velocity -= glm::cross(thrown.angular_velocity, thrown.position - body->CenterOfMass());
    body->SetVelocity(velocity);
    body->Wake();
}

Matrix4x4 FreeFaller::Stop()
{
    const Transform& place = *transform;
    const Matrix4x4 matrix = glm::translate(Matrix4x4(1), place.LocalPosition()) *
                             glm::mat4_cast(place.LocalRotation()) *
                             glm::scale(Matrix4x4(1), place.LocalScale());
    DestroyNow(body);
    DestroyNow(collider);
    DestroyNow(Ref<FreeFaller>(this));
    return matrix;
}
