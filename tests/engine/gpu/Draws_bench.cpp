// What one ordinary object costs in a picture of a few pixels, and an empty picture of full size.

#include <benchmark/benchmark.h>

#include "engine/frame/Frame.h"
#include "engine/gpu/Camera.h"
#include "engine/scene/Template.h"

using namespace engine;

static void DrawObjects(benchmark::State& state)
{
    Ref<SceneObject> root = SceneObject::Create("Root");
    Ref<Camera> camera = SceneObject::Create("Camera", root->transform)->Add<Camera>();
    camera->transform->SetPosition({0, 0, -5});
    camera->target = RenderTexture::Create({.width = 8, .height = 8, .depth_bits = 24});
    // One material for all objects, so the loop doesn't measure changes of material.
    Ref<Material> material = Material::Create(Resource<Shader>("Lit"));
    for (int i = 0; i < state.range(0); i++) {
        Ref<SceneObject> object = SceneObject::Create("Object", root->transform);
        object->Add<MeshHolder>()->mesh = Resource<Mesh>("Quad");
        object->Add<MeshRenderer>()->materials = {material};
    }
    // Lets a frame pass before the timing, so that whatever new objects need at first stays out of
    // it.
    Frame::Step(0);
    for (auto _ : state)
        camera->Render();
    // Counts objects, not pictures: 1,000 objects in 10 iterations are 10,000 items.
    state.SetItemsProcessed(state.iterations() * state.range(0));
    // The target is no child of the root and has to be destroyed by itself.
    DestroyNow(camera->target);
    DestroyNow(root);
}
// One object shows the fixed cost of a picture; with a thousand, the cost of each object
// dominates.
BENCHMARK(DrawObjects)->Arg(1)->Arg(1000);

static void CullObjects(benchmark::State& state) // all of them behind the camera
{
    Ref<SceneObject> root = SceneObject::Create("Root");
    Ref<Camera> camera = SceneObject::Create("Camera", root->transform)->Add<Camera>();
    // The camera looks along +z by default. The objects are at z = 0, so from z = 5 none is in
    // view and the time goes into rejecting them.
    camera->transform->SetPosition({0, 0, 5});
    camera->target = RenderTexture::Create({.width = 8, .height = 8, .depth_bits = 24});
    Ref<Material> material = Material::Create(Resource<Shader>("Lit"));
    for (int i = 0; i < state.range(0); i++) {
        Ref<SceneObject> object = SceneObject::Create("Object", root->transform);
        object->Add<MeshHolder>()->mesh = Resource<Mesh>("Quad");
        object->Add<MeshRenderer>()->materials = {material};
    }
    Frame::Step(0);
    for (auto _ : state)
        camera->Render();
    state.SetItemsProcessed(state.iterations() * state.range(0));
    DestroyNow(camera->target);
    DestroyNow(root);
    Frame::Step(0);
}
BENCHMARK(CullObjects)->Arg(100'000);

static void EmptyPicture(benchmark::State& state)
{
    Ref<SceneObject> object = SceneObject::Create("Camera");
    Ref<Camera> camera = object->Add<Camera>();
    camera->target = RenderTexture::Create({.width = 1024,
                                            .height = 1024,
                                            .depth_bits = 24,
                                            .samples = int(state.range(0)),
                                            .srgb = true});
    for (auto _ : state) {
        camera->Render();
        // The pixels can be returned only when the GPU has finished, so the time includes the
        // drawing and not just its recording. Copying the pixels back is part of it too.
        ReadTexture(camera->target, Format::RGBA32);
    }
    DestroyNow(camera->target);
    DestroyNow(object);
}
// The difference between the two is what four samples cost.
BENCHMARK(EmptyPicture)->Arg(1)->Arg(4);
