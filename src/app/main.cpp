// quorvane: the program on a desktop computer or a headset.

#include <csignal>
#include <iostream>

#include "app/Snapshot.h"
#include "app/Start.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Window.h"

using namespace engine;

namespace {

constexpr const char* DEMO_PICTURE = "quorvane.png";

// Where nobody can look, a picture shows what there would be to see.
void SaveDemo()
{
    for (int i = 0; i < 3; i++)
        Frame::Step(1 / 72.0);
    SaveFile(DEMO_PICTURE, EncodePng(DrawSnapshot(1280, 800)));
    std::cout << "There is no display. The picture is in " << DEMO_PICTURE << "." << std::endl;
}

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
        if (demo)
            options.scene = "Demo";
        Program program(options);
        if (demo && !Window::IsOpen())
            SaveDemo();
        else
            Frame::Run();
        return 0;
    } catch (const std::exception& error) {
        std::cerr << "quorvane: " << error.what() << "\n";
        return 1;
    }
}
