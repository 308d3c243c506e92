// head, hand, boundary: the scripted headset.

#include "app/stage/Command.h"
#include "engine/xr/ScriptedDevice.h"

using namespace engine;

namespace {

ScriptedDevice& TheScript()
{
    if (auto* device = dynamic_cast<ScriptedDevice*>(&TheDevice()))
        return *device;
    throw std::runtime_error("there is no scripted headset: the setting xr is another");
}

std::optional<Quaternion> Rotation(Arguments& arguments)
{
    auto degrees = arguments.Vector("rotation");
    return degrees ? std::optional(Euler(*degrees)) : std::nullopt;
}

const bool HEAD = AddCommand("head", [](Arguments& arguments, JsonWriter&) {
    HeadChange change;
    change.position = arguments.Vector("position");
    change.rotation = Rotation(arguments);
    change.tracked = arguments.Truth("tracked");
    arguments.Finish();
    TheScript().Change(change);
});

const bool HAND = AddCommand("hand", [](Arguments& arguments, JsonWriter&) {
    auto name = arguments.NeededText("hand");
    if (name != "left" && name != "right")
        throw std::invalid_argument("there is no hand \"" + name + "\", only left and right");
    HandChange change;
    change.position = arguments.Vector("position");
    change.rotation = Rotation(arguments);
    change.tracked = arguments.Truth("tracked");
    if (auto trigger = arguments.Number("trigger", 0, 1))
        change.trigger = float(*trigger);
    change.trigger_button = arguments.Truth("trigger_button");
    change.grip = arguments.Truth("grip");
    change.primary = arguments.Truth("primary");
    change.secondary = arguments.Truth("secondary");
    change.stick = arguments.Pair("stick");
    if (auto touch = arguments.Find("touch"); touch && touch->IsNull())
        change.touch.emplace(std::nullopt); // a device that doesn't sense it
    else if (touch)
        change.touch = arguments.Truth("touch");
    change.velocity = arguments.Vector("velocity");
    change.angular_velocity = arguments.Vector("angular_velocity");
    arguments.Finish();
    TheScript().Change(name == "left" ? 0 : 1, change);
});

const bool BOUNDARY = AddCommand("boundary", [](Arguments& arguments, JsonWriter&) {
    std::vector<Vector3> corners;
    for (auto& corner : arguments.Pairs("points"))
        corners.emplace_back(corner.x, 0, corner.y);
    arguments.Finish();
    TheScript().SetBoundary(corners);
});

} // namespace
