// A hand's question, among few colliders and among many.
#include "engine/physics/Physics.h"

#include <random>

#include <benchmark/benchmark.h>

using namespace engine;

namespace {

// As many boxes of 20 cm as asked for, evenly spread: a larger world, not a denser one.
Ref<SceneObject> World(int boxes)
{
    auto root = SceneObject::Create("World");
    auto side = static_cast<float>(std::cbrt(boxes)) * 0.5f;
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(-side / 2, side / 2);
    for (int i = 0; i < boxes; ++i) {
        auto box = SceneObject::Create("Box", root->transform);
        Vector3 position{place(random), place(random), place(random)};
        box->transform->SetLocalPosition(position);
        box->Add<BoxCollider>()->size = Vector3(0.2f);
    }
    Physics::OverlapSphere({0, 0, 0}, 1, ~0u); // sorts them all
    return root;
}

void SphereOverlap(benchmark::State& state)
{
    auto root = World(static_cast<int>(state.range(0)));
    std::mt19937 random(2);
    std::uniform_real_distribution<float> place(-1, 1);
    for (auto _ : state) {
        Vector3 hand{place(random), place(random), place(random)};
        benchmark::DoNotOptimize(Physics::OverlapSphere(hand, 0.02f, ~0u, true));
    }
    DestroyNow(root);
}
BENCHMARK(SphereOverlap)->Arg(100)->Arg(100000);

// With a hand that moves between the questions, as it does every frame.
void SphereOverlapWhileAHandMoves(benchmark::State& state)
{
    auto root = World(static_cast<int>(state.range(0)));
    auto hand = SceneObject::Create("Hand");
    hand->Add<SphereCollider>()->radius = 0.01f;
    std::mt19937 random(2);
    std::uniform_real_distribution<float> place(-1, 1);
    for (auto _ : state) {
        Vector3 where{place(random), place(random), place(random)};
        hand->transform->SetPosition(where);
        benchmark::DoNotOptimize(Physics::OverlapSphere(where, 0.02f, ~0u, true));
    }
    DestroyNow(root);
    DestroyNow(hand);
}
BENCHMARK(SphereOverlapWhileAHandMoves)->Arg(100)->Arg(100000);

void BuildTree(benchmark::State& state) // of a million triangles, on a background thread in earnest
{
    auto points = std::make_shared<std::vector<Vector3>>();
    auto triangles = std::make_shared<std::vector<uint32_t>>();
    for (uint32_t i = 0; i < 1000000; ++i) {
        float x = static_cast<float>(i % 1000), z = static_cast<float>(i / 1000);
        for (auto corner : {Vector3(x, 0, z), Vector3(x + 1, 0, z), Vector3(x, 0, z + 1)}) {
            triangles->push_back(static_cast<uint32_t>(points->size()));
            points->push_back(corner);
        }
    }
    for (auto _ : state)
        benchmark::DoNotOptimize(CollisionTree::Build(points, triangles));
}
BENCHMARK(BuildTree)->Unit(benchmark::kMillisecond);

} // namespace
