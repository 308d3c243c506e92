// quorvane: the program on a desktop computer or a headset.

#include <csignal>
#include <iostream>

#include "app/Demo.h"
#include "app/Start.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Window.h"

using namespace engine;

namespace {

constexpr const char* DEMO_PICTURE = "quorvane.png";

} // namespace

int main(int count, char** values)
{
    // Only marks the end: the frame that runs is finished, and everything is saved.
    for (int signal : {SIGINT, SIGTERM})
        std::signal(signal, [](int) { Frame::Quit(); });
    try {
        std::vector<std::string> arguments(values + 1, values + count);
        bool demo = std::erase(arguments, "--demo") > 0;
        StartOptions options = ReadArguments(arguments);
        options.window = true;
        options.listen_early = demo;
        Program program(options);
        std::optional<DemoDesktop> desktop;
        if (demo)
            desktop.emplace(program.Port());
        if (demo && !Window::IsOpen()) {
            if (SaveDemoPicture(DEMO_PICTURE))
                std::cout << "There is no display. The picture is in " << DEMO_PICTURE << ".\n";
        } else {
            Frame::Run();
        }
        return 0;
    } catch (const std::exception& error) {
        std::cerr << "quorvane: " << error.what() << "\n";
        return 1;
    }
}
