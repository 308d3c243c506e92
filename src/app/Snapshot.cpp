#include "app/Snapshot.h"

#include <stdexcept>

using namespace engine;

namespace {

class Borrowed { // the camera, with another target and perhaps another place
public:
    Borrowed(Ref<Camera> camera, int width, int height, const std::optional<SnapshotFrom>& from)
        : camera(camera), old_target(camera->target), old_field(camera->field_of_view)
    {
        camera->target = RenderTexture::Create({.width = width,
                                                .height = height,
                                                .depth_bits = 24,
                                                .samples = std::max(Gpu().samples, 1),
                                                .srgb = true});
        if (from) {
            camera->viewpoint = from->place;
            camera->field_of_view = from->field_of_view;
        }
    }
    ~Borrowed()
    {
        Destroy(camera->target);
        camera->target = old_target;
        camera->field_of_view = old_field;
        camera->viewpoint.reset();
    }
    Borrowed(const Borrowed&) = delete;
    Image Draw()
    {
        camera->Render();
        return ReadTexture(camera->target, Format::RGBA32);
    }

private:
    Ref<Camera> camera;
    Ref<RenderTexture> old_target;
    float old_field;
};

} // namespace

Image DrawSnapshot(int width, int height, const std::optional<SnapshotFrom>& from)
{
    auto camera = Camera::Main();
    if (!camera)
        throw std::runtime_error("there is no main camera");
    return Borrowed(camera, width, height, from).Draw();
}
