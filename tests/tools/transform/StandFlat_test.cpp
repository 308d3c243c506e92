#include "tools/transform/StandFlat.h"

#include "core/RunTest.h"

using namespace engine;

namespace {

class StandFlatTest : public RunTest {
protected:
    // A house: its floor, a doorstep that hangs 2 mm above the ground, and the ridge.
    const std::vector<Vector3> house{{-1, 0, -1}, {1, 0, -1},        {1, 0, 1},
                                     {-1, 0, 1},  {1.2f, 0.002f, 0}, {0, 2, 0}};
    const Vector3 middle{0, 0.7f, 0}; // of its weight

    // As the simulation has left it, from where it was let go a metre higher.
    Ref<Transform> Settled(Vector3 position, Quaternion rotation, Quaternion let_go)
    {
        auto body = SceneObject::Create("House");
        body->transform->SetPosition(position);
        body->transform->SetRotation(rotation);
        StandFlat(*body->transform, house, body->transform->PointToWorld(middle),
                  {middle + Vector3(0, 1, 0), let_go});
        return body->transform;
    }
    static Quaternion Turned(Vector3 degrees) { return Quaternion(glm::radians(degrees)); }
};

} // namespace

TEST_F(StandFlatTest, WhatIsAHairOffStandsFlatWhereItWasLetGo)
{
    auto body = Settled({0.001f, 0.0005f, -0.001f}, Turned({0.05f, 0.2f, -0.04f}), Turned({}));
    const Vector3 up = body->Up(), forward = body->Forward();
    EXPECT_NEAR(up.x, 0, 1e-6);
    EXPECT_NEAR(up.z, 0, 1e-6);
    EXPECT_NEAR(forward.x, 0, 1e-6);
    EXPECT_NEAR(body->Position().x, 0, 1e-6);
    EXPECT_NEAR(body->Position().z, 0, 1e-6);
}

TEST_F(StandFlatTest, WhatIsFartherOffWasMeant)
{
    const Quaternion leaning = Turned({0, 30, 2});
    auto body = Settled({0.5f, 0, 0}, leaning, Turned({}));
    EXPECT_GT(std::abs(glm::dot(body->Rotation(), leaning)), 1 - 1e-6f);
    EXPECT_NEAR(body->Position().x, 0.5, 1e-5);
}
