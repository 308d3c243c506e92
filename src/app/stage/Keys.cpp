// key: the keyboard of a program without a headset.

#include "app/stage/Command.h"
#include "engine/gpu/Window.h"

using namespace engine;

namespace {

const bool KEY = AddCommand("key", [](Arguments& arguments, JsonWriter&) {
    const std::string key = arguments.NeededText("key");
    const std::optional<bool> down = arguments.Truth("down");
    arguments.Finish();
    if (key.empty() || !down)
        throw std::invalid_argument("\"key\" and \"down\" are needed");
    Window::Feed({.kind = *down ? WindowInput::KeyDown : WindowInput::KeyUp, .key = key});
});

} // namespace
