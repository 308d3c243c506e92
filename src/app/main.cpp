// quorvane: the program on a desktop computer or a headset.

#include <atomic>
#include <csignal>
#include <ctime>
#include <iostream>

#include "app/Demo.h"
#include "app/FirstLook.h"
#include "app/Start.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Window.h"
#include "engine/xr/Xr.h"

using namespace engine;

namespace {

// Only marks the end: the frame that runs is finished, and everything is saved. When a headset's
// software hangs, that frame never ends: whoever asks again after a while ends the program at once.
void AskToEnd(int signal)
{
    constexpr std::time_t PATIENCE = 5; // seconds; one who closes a terminal sends several signals
    static std::atomic<std::time_t> asked = 0;
    const std::time_t now = std::time(nullptr);
    if (asked == 0)
        asked = now;
    if (now - asked >= PATIENCE) {
        std::signal(signal, SIG_DFL);
        std::raise(signal);
    }
    Frame::Quit();
}

constexpr const char* DEMO_PICTURE = "quorvane.png";
constexpr const char* HELP = R"(quorvane [ARGUMENT...]
  --demo               plays a desktop with a small town
  --port NUMBER        where desktops connect; 17352 when left out
  --data FOLDER        what the program keeps for itself
  --documents FOLDER   models, pictures and the like
  --set KEY=VALUE      a setting of this run; an option to keep if its name begins with "unity_"
)";

} // namespace

int main(int count, char** values)
{
    // The second comes when somebody closes the terminal; the log may then have nobody left to
    // read it.
    for (int signal : {SIGINT, SIGHUP, SIGTERM})
        if (std::signal(signal, AskToEnd) == SIG_IGN)
            std::signal(signal, SIG_IGN); // as nohup wants it
    std::signal(SIGPIPE, SIG_IGN);
    try {
        std::vector<std::string> arguments(values + 1, values + count);
        if (std::erase(arguments, "--help") > 0) {
            std::cout << HELP;
            return 0;
        }
        bool demo = std::erase(arguments, "--demo") > 0;
        StartOptions options = ReadArguments(arguments);
        options.window = true;
        options.settings.insert(options.settings.begin(), {"xr", "auto"}); // later ones count
        options.listen_early = demo;
        Program program(options);
        std::optional<DemoDesktop> desktop;
        if (demo)
            desktop.emplace(program.Port());
        const bool in_headset = TheDevice().Present();
        if (demo && !Window::IsOpen() && !in_headset) {
            if (SaveDemoPicture(DEMO_PICTURE))
                std::cout << "There is no display. The picture is in " << DEMO_PICTURE << ".\n";
        } else {
            const FirstLook first_look(demo);
            Frame::Run();
        }
        return 0;
    } catch (const std::exception& error) {
        std::cerr << "quorvane: " << error.what() << "\n";
        return 1;
    }
}
