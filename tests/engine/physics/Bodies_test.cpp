/*
 * Lets rigid bodies fall, rest, sleep and be carried, and checks where they end up. Tests build
 * their scene under root with Object, AddFloor and AddBox, then advance it with frame steps of
 * 1/72 s. Gravity and the table of colliding layers belong to Physics rather than to a scene, so
 * the fixture switches on FALLING against MODEL before a test and puts the settings back after it.
 */
#include <gtest/gtest.h>

#include "engine/frame/Frame.h"
#include "engine/physics/Physics.h"

using namespace engine;

namespace {

constexpr int FALLING = 12, MODEL = 10;

void ExpectNear(Vector3 a, Vector3 b, float most)
{
    EXPECT_LT(glm::distance(a, b), most) << a.x << " " << a.y << " " << a.z;
}

class Bodies : public testing::Test {
protected:
    Bodies()
    {
        Physics::Collide(FALLING, MODEL, true);
        root = SceneObject::Create("Root");
    }
    ~Bodies() override
    {
        DestroyNow(root);
        Frame::Step(0);
        Physics::Collide(FALLING, MODEL, false);
        Physics::Collide(FALLING, FALLING, false);
        Physics::gravity = {0, -9.81f, 0};
    }
    Ref<SceneObject> Object(Vector3 position, int layer)
    {
        auto object = SceneObject::Create("Object", root->transform);
        object->transform->SetPosition(position);
        object->layer = layer;
        return object;
    }
    // A flat model face of 10 m by 10 m.
    void AddFloor(bool upwards)
    {
        auto floor = Object({0, 0, 0}, MODEL)->Add<MeshCollider>();
        std::vector<Vector3> corners{{-5, 0, -5}, {5, 0, -5}, {5, 0, 5}, {-5, 0, 5}};
        std::vector<uint32_t> triangles{0, 2, 1, 0, 3, 2};
        // Reversing the whole list also reverses the winding of each triangle: 0, 3, 2 becomes 2,
        // 3, 0, which shows the other way.
        if (!upwards)
            std::ranges::reverse(triangles);
        floor->tree = CollisionTree::Build(std::make_shared<std::vector<Vector3>>(corners),
                                           std::make_shared<std::vector<uint32_t>>(triangles));
    }
    Ref<RigidBody> AddBox(Vector3 position, Vector3 size)
    {
        auto object = Object(position, FALLING);
        object->Add<BoxCollider>()->size = size;
        return object->Add<RigidBody>();
    }
    // A result below most proves that the body sleeps, while a result equal to most may mean that
    // time ran out. The default is 1080 frames, or 15 s, and a body already asleep gives 0.
    int FramesUntilAsleep(Ref<RigidBody> body, int most = 72 * 15)
    {
        int frames = 0;
        for (; frames < most && !body->Asleep(); ++frames)
            Frame::Step(1.0 / 72);
        return frames;
    }
    Ref<SceneObject> root;
};

} // namespace

TEST_F(Bodies, ABoxThrownOntoAFloorComesToRestAndSleeps)
{
    for (bool upwards : {true, false})
        for (float up : {1.0f, -1.0f}) { // from above, and with gravity turned, from below
            SCOPED_TRACE(testing::Message() << upwards << " " << up);
            // For up = -1 gravity is +9.81, and the box starts at y = -1.5 with a speed of +3, so
            // it meets the face from beneath. With both windings that makes four rounds.
            Physics::gravity = {0, -9.81f * up, 0};
            AddFloor(upwards);
            auto body = AddBox({0, 1.5f * up, 0}, {0.4f, 0.2f, 0.3f});
            body->SetVelocity({1, -3 * up, 0.5f});
            body->SetAngularVelocity({1, 2, 3});
            EXPECT_LT(FramesUntilAsleep(body), 72 * 10);
            auto position = body->transform->Position();
            // On one of its sides.
            float height = std::abs(position.y), nearest = INFINITY;
            // These are half the box's edges of 0.2, 0.3 and 0.4. A box lying flat has its centre
            // at one of these heights, while one balanced on an edge or corner would match none.
            for (float half : {0.1f, 0.15f, 0.2f})
                nearest = std::min(nearest, std::abs(height - half));
            EXPECT_LT(nearest, 0.005f) << position.y;
            EXPECT_GT(position.y * up, 0);
            Frame::Step(1.0 / 72);
            // Compared exactly, because a sleeping body must not creep at all.
            EXPECT_EQ(body->transform->Position(), position);
            // Root lives through all four rounds, so the floor and box of this one have to go
            // before the next.
            for (auto child : root->transform->Children())
                DestroyNow(child->object);
        }
}

TEST_F(Bodies, NothingSmallAndFastStepsThroughAFace)
{
    AddFloor(true);
    // At 60 m/s a box moves 0.83 m in a frame but is only 1 cm thick, so looking at its place once
    // a frame would miss the face.
    for (float speed : {5.0f, 20.0f, 60.0f}) {
        auto body = AddBox({0, 2, 0}, {0.05f, 0.01f, 0.05f});
        body->SetVelocity({0, -speed, 0});
        body->SetAngularVelocity({9, 0, 4});
        EXPECT_LT(FramesUntilAsleep(body), 72 * 15);
        EXPECT_GT(body->transform->Position().y, 0) << speed;
    }
}

TEST_F(Bodies, CollideOnlyWhereItIsSwitchedOn)
{
    Physics::Collide(FALLING, MODEL, false);
    AddFloor(true);
    auto body = AddBox({0, 1, 0}, Vector3(0.2f));
    for (int i = 0; i < 72; ++i)
        Frame::Step(1.0 / 72);
    // One second of free fall covers about 4.9 m, which takes the box from 1 to about -3.9, far
    // below the floor.
    EXPECT_LT(body->transform->Position().y, -3);
    EXPECT_NEAR(body->Velocity().y, -9.81f, 0.1f);
}

TEST_F(Bodies, AHullFallsAsOne)
{
    AddFloor(true);
    auto object = Object({0, 1, 0}, FALLING);
    object->transform->SetLocalScale({2, 1, 1});
    auto mesh = Mesh::Create("Wedge");
    mesh->vertices = {{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {1, 0, 1}, {0, 1, 0}, {0, 1, 1}};
    object->SetActive(false); // a body enters the world whole
    auto collider = object->Add<MeshCollider>();
    collider->mesh = mesh;
    collider->convex = true;
    auto body = object->Add<RigidBody>();
    body->kinematic = true;
    object->SetActive(true);
    // The wedge's cross-section has its centroid at (1/3, 1/3). The scale doubles x to 2/3, and
    // the object's place adds 1 to y.
    ExpectNear(body->CenterOfMass(), {2 / 3.0f, 1 + 1 / 3.0f, 0.5f}, 1e-3f);
    Frame::Step(1.0 / 72);
    // Gravity must not move a kinematic body.
    ExpectNear(object->transform->Position(), {0, 1, 0}, 1e-6f);

    // What is thrown leaves with the speed of the point that was held.
    body->kinematic = false;
    body->SetAngularVelocity({0, 1, 0});
    Vector3 held(0, 1, 0);
    // The spin has to be set first. As the body was at rest, VelocityAt gives just what the spin
    // adds at the held point, and taking that off leaves (0, 2, 0) there.
    body->SetVelocity(Vector3(0, 2, 0) - body->VelocityAt(held));
    ExpectNear(body->VelocityAt(held), {0, 2, 0}, 1e-5f);
    EXPECT_LT(FramesUntilAsleep(body), 72 * 15);
    // The object's place is a corner of the wedge, so it may come to lie on the floor itself, at
    // height 0.
    EXPECT_GT(body->transform->Position().y, -0.01f);
    DestroyNow(mesh);
}

TEST_F(Bodies, GoWithAParentThatMoves)
{
    AddFloor(true);
    auto carrier = Object({0, 0, 0}, 0);
    auto body = AddBox({0, 0.11f, 0}, Vector3(0.2f));
    body->transform->SetParent(carrier->transform);
    FramesUntilAsleep(body);
    carrier->transform->SetPosition({2, 1, 0});
    // The resting box, its centre at 0.1, is taken along by the carrier's move of (2, 1, 0) before
    // any step has run.
    ExpectNear(body->transform->Position(), {2, 1.1f, 0}, 0.01f);
    Frame::Step(1.0 / 72);
    EXPECT_FALSE(body->Asleep());
    FramesUntilAsleep(body);
    ExpectNear(body->transform->Position(), {2, 0.1f, 0}, 0.01f);
    // It has fallen back to 0.1 in the world, and the carrier is at height 1, so the local height
    // is 0.1 - 1 = -0.9.
    ExpectNear(body->transform->LocalPosition(), {0, -0.9f, 0}, 0.01f);
}

TEST_F(Bodies, RestOnEachOtherAndPassThroughTriggers)
{
    Physics::Collide(FALLING, FALLING, true);
    AddFloor(true);
    auto trigger = Object({0, 1, 0}, MODEL)->Add<BoxCollider>();
    trigger->trigger = true;
    auto lower = AddBox({0, 0.11f, 0}, Vector3(0.2f));
    auto upper = AddBox({0.02f, 1.5f, 0}, Vector3(0.2f));
    FramesUntilAsleep(upper);
    EXPECT_TRUE(upper->Asleep());
    // The lower box's top is at 0.2, and half of the upper box adds 0.1. Had the trigger stopped
    // it, it would lie far higher.
    EXPECT_NEAR(upper->transform->Position().y, 0.3f, 0.01f);
    lower->SetVelocity({4, 0, 0}); // pulled away from below
    FramesUntilAsleep(lower);
    FramesUntilAsleep(upper);
    EXPECT_NEAR(upper->transform->Position().y, 0.1f, 0.01f);
}

TEST_F(Bodies, ABodyThatIsRemovedLeavesItsColliderStanding)
{
    AddFloor(true);
    auto body = AddBox({0, 2, 0}, Vector3(0.2f));
    Frame::Step(1.0 / 72);
    auto object = body->object;
    // Destroys the component alone; the object keeps its box collider, which must neither fall any
    // further nor vanish from queries.
    DestroyNow(body);
    auto place = object->transform->Position();
    for (int i = 0; i < 10; ++i)
        Frame::Step(1.0 / 72);
    EXPECT_EQ(object->transform->Position(), place);
    EXPECT_EQ(Physics::OverlapSphere(place, 0.05f, ~0u).size(), 1u);
}
