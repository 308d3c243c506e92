// picture: draws the main camera once more, as things stand after the last frame.

#include "app/stage/Command.h"
#include "engine/gpu/Camera.h"
#include "engine/platform/Files.h"

using namespace engine;

namespace {

struct From { // its place: the head stays
    Camera::Viewpoint place;
    float field_of_view = 60;
};

std::optional<From> ReadFrom(Arguments& arguments)
{
    auto value = arguments.Find("from");
    if (!value)
        return {};
    if (value->Is() != JsonValue::Kind::Object)
        throw std::invalid_argument("\"from\" must be an object with position and rotation");
    Arguments inside(*value);
    From from;
    from.place.position = inside.Vector("position").value_or(Vector3(0));
    from.place.rotation = Euler(inside.Vector("rotation").value_or(Vector3(0)));
    from.field_of_view = float(inside.Number("fov", 1, 179).value_or(60));
    inside.Finish();
    return from;
}

class Borrowed { // the camera, with another target and perhaps another place, until the picture is
                 // drawn
public:
    Borrowed(Ref<Camera> camera, int width, int height, const std::optional<From>& from)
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

const bool PICTURE = AddCommand("picture", [](Arguments& arguments, JsonWriter&) {
    Path file = arguments.NeededText("file");
    Vector2 size = arguments.Pair("size").value_or(Vector2(960, 720));
    auto from = ReadFrom(arguments);
    arguments.Finish();
    if (!(size.x >= 1 && size.y >= 1 && size.x <= 8192 && size.y <= 8192) ||
        size != glm::floor(size))
        throw std::invalid_argument("\"size\" must be two whole numbers up to 8192");
    if (!std::filesystem::is_directory(std::filesystem::absolute(file).parent_path()))
        throw std::runtime_error("there is no folder for " + file.string());
    auto camera = Camera::Main();
    if (!camera)
        throw std::runtime_error("there is no main camera");
    SaveFile(file, EncodePng(Borrowed(camera, int(size.x), int(size.y), from).Draw()));
});

} // namespace
