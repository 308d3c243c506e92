#include "vrui/ManualScreenFade.h"

#include "engine/frame/Frame.h"
#include "engine/scene/Template.h"

using namespace engine;

ManualScreenFade::ManualScreenFade()
{
    auto quad = SceneObject::Create("screen fade quad");
    quad->SetActive(false);
    quad->Add<MeshHolder>()->mesh = Resource<Mesh>("Quad");
    screen_fade_material = Owned(Resource<Material>("PelmoraUI/Manual Fade Material")->Copy());
    auto renderer = quad->Add<MeshRenderer>();
    renderer->materials = {screen_fade_material.Get()};
    screen_fade_transform = quad->transform;
    screen_fade_cmdbuf = Owned(CommandBuffer::Create("screen fade"));
}
ManualScreenFade::~ManualScreenFade()
{
    if (listening)
        Camera::before_cull.Remove(*listening);
}

void ManualScreenFade::FadeToColor(const std::vector<Ref<Camera>>& cameras, Color color, float time)
{
    screen_fade_transform->SetParent(cameras.front()->transform, Keep::Local);
    screen_fade_transform->SetLocalPosition({0, 0, 10});
    screen_fade_transform->SetLocalRotation({1, 0, 0, 0});
    screen_fade_transform->SetLocalScale(Vector3(100));
    screen_fade_src_color = shown;
    screen_fade_target_color = color;
    screen_fade_start_time = Timed::time();
    screen_fade_delay = time;
    if (!listening)
        listening = Camera::before_cull.Add([this](Camera& camera) { FadingPreCull(camera); });
    for (auto& camera : screen_fade_cameras) // those that no longer take part
        if (camera)
            camera->Detach(Stage::AfterTransparent, screen_fade_cmdbuf.Get());
    screen_fade_cameras = cameras;
}

void ManualScreenFade::FadingPreCull(Camera& camera)
{
    bool ours = std::any_of(screen_fade_cameras.begin(), screen_fade_cameras.end(),
                            [&](const Ref<Camera>& one) { return one.Id() == camera.Id(); });
    if (!ours || last_frame_count == Frame::Number())
        return;
    last_frame_count = Frame::Number();
    for (auto& one : screen_fade_cameras)
        if (one)
            one->Detach(Stage::AfterTransparent, screen_fade_cmdbuf.Get());
    float elapsed = Timed::time() - screen_fade_start_time;
    if (elapsed < screen_fade_delay) {
        float t = std::clamp(elapsed / screen_fade_delay, 0.0f, 1.0f);
        const Color &a = screen_fade_src_color, &b = screen_fade_target_color;
        shown = {a.r + (b.r - a.r) * t, a.g + (b.g - a.g) * t, a.b + (b.b - a.b) * t,
                 a.a + (b.a - a.a) * t};
    } else {
        shown = screen_fade_target_color;
        if (shown.a <= 0) {
            screen_fade_cameras.clear();
            Camera::before_cull.Remove(*listening);
            listening.reset();
            return;
        }
    }
    screen_fade_material->Set("_Color", shown);
    CommandBuffer& commands = *screen_fade_cmdbuf.Get();
    commands.Clear();
    commands.Draw(Resource<Mesh>("Quad"), 0, screen_fade_transform->LocalToWorld(),
                  screen_fade_material.Get(), 0);
    for (auto& one : screen_fade_cameras)
        if (one)
            one->Attach(Stage::AfterTransparent, screen_fade_cmdbuf.Get());
}
