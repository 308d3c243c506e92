/*
 * Switches a PassthroughMeshObj on and off and moves its object, judging by the middle pixel of a
 * drawn picture whether the red cube is seen.
 */
#include "render/PassthroughMeshObj.h"
#include "render/RenderedModel.h"

using namespace engine;

TEST_F(RenderedModel, APassthroughMeshShowsWhileItIsEnabledAndFollowsItsObject)
{
    auto window = SceneObject::Create("Window", root->transform);
    window->transform->SetPosition({0, 0, 2});
    window->Add<MeshHolder>()->mesh = Resource<Mesh>("Cube");
    auto shown = window->Add<PassthroughMeshObj>();
    shown->material = engine::Material::Create(Resource<Shader>("Unlit"));
    shown->material->Set("_Color", Color{1, 0, 0, 1});
    shown->SetEnabled(false);
    // Looks straight ahead from the origin, so the cube covers the middle pixel at x = 0 and is
    // out of sight at x = 9.
    auto red = [&] {
        LookFrom({0, 0, 0}, {0, 0, 0});
        Draw();
        return At(256, 256).r > 200 && At(256, 256).b < 50;
    };
    EXPECT_FALSE(red());
    shown->SetEnabled(true);
    EXPECT_TRUE(red());
    window->transform->SetPosition({9, 0, 2});
    Frame::Step(2);
    EXPECT_FALSE(red());
    shown->SetEnabled(false);
    window->transform->SetPosition({0, 0, 2});
    Frame::Step(2);
    Frame::Step(2);
    EXPECT_FALSE(red()); // a hidden one doesn't come back
    DestroyNow(shown->material);
}
