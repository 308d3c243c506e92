#include "app/Demo.h"

#include <chrono>
#include <csignal>
#include <stdexcept>

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>

#include "app/FirstLook.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/platform/Files.h"

using namespace engine;

namespace {

constexpr double LONGEST_LOAD = 120; // seconds of real time
constexpr int BOX_FADES = 90;        // frames after the load, until nothing stands around the model

} // namespace

DemoDesktop::DemoDesktop(int port)
{
    Path program =
        std::filesystem::read_symlink("/proc/self/exe").replace_filename("quorvane-peer");
    std::string name = program.string(), number = std::to_string(port);
    char* arguments[] = {name.data(),
                         const_cast<char*>("--port"),
                         number.data(),
                         const_cast<char*>("--model"),
                         const_cast<char*>("town"),
                         nullptr};
    posix_spawn_file_actions_t files; // it prints what it receives, which nobody wants to read here
    posix_spawn_file_actions_init(&files);
    posix_spawn_file_actions_addopen(&files, 1, "/dev/null", O_WRONLY, 0);
    int error = posix_spawn(&process, name.c_str(), &files, nullptr, arguments, environ);
    posix_spawn_file_actions_destroy(&files);
    if (error != 0)
        throw std::runtime_error("the demo needs " + name + ": " + std::strerror(error));
}
DemoDesktop::~DemoDesktop()
{
    kill(process, SIGTERM);
    waitpid(process, nullptr, 0);
}

bool SaveDemoPicture(const char* file)
{
    auto start = std::chrono::steady_clock::now();
    inner::SettleFrames(10);
    for (int frames_after = 0; frames_after < BOX_FADES; frames_after += ModelIsThere()) {
        if (std::chrono::steady_clock::now() - start > std::chrono::duration<double>(LONGEST_LOAD))
            throw std::runtime_error("the demo's model hasn't arrived");
        Frame::Step(1 / 72.0);
        if (!Frame::Running())
            return false;
        Clock::Sleep(0.002); // the desktop needs time of its own
    }
    constexpr int WIDTH = 1280, HEIGHT = 800;
    const auto from = WholeModelInView(40, float(WIDTH) / HEIGHT);
    SaveFile(file, EncodePng(DrawSnapshot(WIDTH, HEIGHT, from)));
    return true;
}
