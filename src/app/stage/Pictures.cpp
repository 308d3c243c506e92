// picture: draws the main camera once more, as things stand after the last frame.

#include "app/Snapshot.h"
#include "app/stage/Command.h"
#include "engine/platform/Files.h"

using namespace engine;

namespace {

std::optional<SnapshotFrom> ReadFrom(Arguments& arguments)
{
    auto value = arguments.Find("from");
    if (!value)
        return {};
    if (value->Is() != JsonValue::Kind::Object)
        throw std::invalid_argument("\"from\" must be an object with position and rotation");
    Arguments inside(*value);
    SnapshotFrom from;
    from.place.position = inside.Vector("position").value_or(Vector3(0));
    from.place.rotation = Euler(inside.Vector("rotation").value_or(Vector3(0)));
    from.field_of_view = float(inside.Number("fov", 1, 179).value_or(60));
    inside.Finish();
    return from;
}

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
    SaveFile(file, EncodePng(DrawSnapshot(int(size.x), int(size.y), from)));
});

} // namespace
