/*
 * Checks places, turns and scales in a tree of transforms against results worked out separately.
 * Random chains are compared with matrix products in double precision, while the other tests use
 * small trees whose numbers can be followed by hand. They cover changes of parent, a scale of
 * zero, the order of siblings and the search by path. Each test ends its own root objects, and
 * whatever hangs below goes with them.
 */
#include <random>

#include <glm/gtc/matrix_transform.hpp>
#include <gtest/gtest.h>

#include "engine/scene/SceneObject.h"

using namespace engine;

namespace {

struct Places {
    // A fixed seed, so each run tries the same chains.
    std::mt19937 random{7};
    float Number(float low, float high)
    {
        // Goes from low up to high in 100'000 steps. Between -5 and 5, a remainder of 50'000 gives
        // 0.
        return low + (high - low) * float(random() % 100'000) / 100'000;
    }
    Vector3 Vector(float low, float high)
    {
        return {Number(low, high), Number(low, high), Number(low, high)};
    }
    Vector3 Scale() // uneven, with mirrors
    {
        // Sizes stay between 0.5 and 2 before the sign is chosen. A scale near zero would leave no
        // usable way back for PointToLocal.
        Vector3 scale = Vector(0.5f, 2);
        for (int i = 0; i < 3; i++)
            if (random() % 4 == 0)
                scale[i] = -scale[i];
        return scale;
    }
};
// The largest error of any entry, relative for large values and absolute for small ones. Where 100
// is expected, being off by 0.001 counts as about 0.00001.
double Difference(const Matrix4x4& a, const glm::dmat4& b)
{
    double most = 0;
    for (int c = 0; c < 4; c++)
        for (int r = 0; r < 4; r++)
            most = std::max(most, std::abs(a[c][r] - b[c][r]) / (1 + std::abs(b[c][r])));
    return most;
}

TEST(Transform, ChainsAgreeWithPlainMatrixProducts)
{
    Places places;
    for (int round = 0; round < 1000; round++) {
        glm::dmat4 product(1);
        std::vector<Ref<Transform>> chain;
        for (int i = 0; i < 5; i++) {
            auto t = SceneObject::Create("t", chain.empty() ? nullptr : chain.back())->transform;
            Vector3 position = places.Vector(-5, 5), scale = places.Scale();
            Quaternion turn = Euler(places.Vector(0, 360));
            t->SetLocalPosition(position);
            t->SetLocalRotation(turn);
            t->SetLocalScale(scale);
            chain.push_back(t);
            // A point is scaled first, then turned, then moved, as the factors work from right to
            // left. The parent's product stands on the left, so it applies last.
            product = product * glm::translate(glm::dmat4(1), glm::dvec3(position)) *
                      glm::mat4_cast(glm::dquat(turn)) *
                      glm::scale(glm::dmat4(1), glm::dvec3(scale));
        }
        auto leaf = chain.back();
        ASSERT_LT(Difference(leaf->LocalToWorld(), product), 1e-5);
        Vector3 point = places.Vector(-1, 1);
        ASSERT_LT(glm::length(leaf->PointToLocal(leaf->PointToWorld(point)) - point), 1e-2f);
        // A change at the top shows in the next read below, and a place set in the world holds.
        chain[0]->SetLocalPosition(chain[0]->LocalPosition() + Vector3(1, 0, 0));
        // The top of the chain has no parent, so its move happens in world axes and goes in front
        // of the whole product.
        product = glm::translate(glm::dmat4(1), glm::dvec3(1, 0, 0)) * product;
        ASSERT_LT(Difference(leaf->LocalToWorld(), product), 1e-5);
        leaf->SetPosition({1, 2, 3});
        ASSERT_LT(glm::length(leaf->Position() - Vector3(1, 2, 3)), 1e-3f);
        DestroyNow(chain[0]->object);
    }
}

TEST(Transform, ChangingParentsKeepsThePlaceAsked)
{
    auto a = SceneObject::Create("a")->transform, b = SceneObject::Create("b")->transform;
    a->SetLocalPosition({1, 2, 3});
    a->SetLocalRotation(Euler({0, 90, 0}));
    a->SetLocalScale(Vector3(2));
    b->SetLocalPosition({4, 0, 0});
    // Without a second argument the place in the world is kept. The parent is scaled by 2, so b
    // must get a local scale of 0.5 to look the same.
    b->SetParent(a);
    EXPECT_LT(glm::length(b->Position() - Vector3(4, 0, 0)), 1e-5f);
    EXPECT_LT(glm::length(b->LocalScale() - Vector3(0.5f)), 1e-6f);
    EXPECT_LT(AngleDegrees(b->Rotation(), {1, 0, 0, 0}), 1e-3f);
    b->SetParent(nullptr);
    // Leaving the parent turns the 0.5 back into 1, as 0.5 * 2 = 1.
    EXPECT_LT(glm::length(b->LocalScale() - Vector3(1)), 1e-6f);
    b->SetLocalPosition({4, 0, 0});
    b->SetParent(a, Keep::Local);
    EXPECT_EQ(b->LocalPosition(), Vector3(4, 0, 0));
    // Scaled by 2, (4, 0, 0) becomes (8, 0, 0); the turn makes it (0, 0, -8), and adding (1, 2, 3)
    // gives (1, 2, -5).
    EXPECT_LT(glm::length(b->Position() - Vector3(1, 2, -5)), 1e-5f); // +90° about Y turns +X to -Z
    // b is below a already, so this would close a ring.
    EXPECT_THROW(a->SetParent(b), std::logic_error);
    DestroyNow(a->object);
    EXPECT_FALSE(b);
}

TEST(Transform, AFlattenedParentGivesNoInfinities)
{
    auto a = SceneObject::Create("a")->transform, b = SceneObject::Create("b", a)->transform;
    a->SetLocalScale({1, 0, 1});
    b->SetPosition({1, 2, 3});
    // With a height of 0 no local y could reach 2, and dividing would give infinity. That axis
    // gets 0 instead, and the others keep their places.
    EXPECT_EQ(b->LocalPosition(), Vector3(1, 0, 3));
    a->SetLocalScale(Vector3(1));
    EXPECT_EQ(b->Position(), Vector3(1, 0, 3));
    DestroyNow(a->object);
}

TEST(Transform, SiblingsAndPaths)
{
    auto root = SceneObject::Create("root")->transform;
    for (const char* name : {"a", "b", "c"})
        SceneObject::Create(name, root);
    // Makes root/b/b/x, with the same name at two levels, so a path has to be followed step by
    // step.
    auto deep = SceneObject::Create("x", SceneObject::Create("b", root->Child(1))->transform);
    auto names = [&] {
        std::string all;
        for (auto& child : root->Children())
            all += child->object->name;
        return all;
    };
    // -1 stands for the last place: abc becomes bca. Moving a to index 1 then gives bac.
    root->Child(0)->SetSiblingIndex(-1);
    EXPECT_EQ(names(), "bca");
    root->Find("a")->SetSiblingIndex(1);
    EXPECT_EQ(names(), "bac");
    EXPECT_EQ(root->Find("c")->SiblingIndex(), 2);
    EXPECT_EQ(root->Find("b/b/x"), deep->transform);
    // Each part of a path must be a direct child of the one before, and x is two levels below the
    // first b.
    EXPECT_EQ(root->Find("b/x"), nullptr);
    EXPECT_EQ(SceneObject::Find("root/b/b"), deep->transform->Parent()->object);
    EXPECT_EQ(SceneObject::Find("/root/b"), root->Child(0)->object);
    // A leading slash starts at the roots, and b isn't one.
    EXPECT_EQ(SceneObject::Find("/b"), nullptr);
    // After the moves the first child is the b above x, so x is switched off through its ancestor.
    // The search through scenes passes it over, the one from a transform doesn't.
    root->Child(0)->object->SetActive(false);
    EXPECT_EQ(SceneObject::Find("x"), nullptr);
    EXPECT_EQ(root->Find("b/b/x"), deep->transform); // active or not
    DestroyNow(root->object);
}

} // namespace
