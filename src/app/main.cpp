// quorvane: the program on a desktop computer or a headset.

#include <csignal>
#include <iostream>

#include "app/Start.h"
#include "engine/frame/Frame.h"

int main(int count, char** values)
{
    // Only marks the end: the frame that runs is finished, and everything is saved.
    for (int signal : {SIGINT, SIGTERM})
        std::signal(signal, [](int) { engine::Frame::Quit(); });
    try {
        StartOptions options = ReadArguments({values + 1, values + count});
        options.window = true;
        Program program(options);
        engine::Frame::Run();
        return 0;
    } catch (const std::exception& error) {
        std::cerr << "quorvane: " << error.what() << "\n";
        return 1;
    }
}
