// The program itself, in real time, with and without a headset.

#include <csignal>
#include <fstream>
#include <sstream>
#include <thread>

#include <arpa/inet.h>
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "Patience.h"
#include "engine/KeepPicture.h"
#include "headset/TestHeadset.h"

using namespace engine;

namespace {

// Binding to port 0 makes the system pick a free port, and getsockname tells which. The socket is
// closed again so that the program can bind that port itself.
int FreePort()
{
    sockaddr_in address{.sin_family = AF_INET};
    socklen_t size = sizeof address;
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    bind(socket, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    close(socket);
    return ntohs(address.sin_port);
}

// With the reading end closed, each write to the other end fails, as it does for a program whose
// terminal has gone.
int PipeWithoutReader()
{
    int ends[2];
    EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
    close(ends[0]);
    return ends[1];
}

// The program runs as a child process with its own port and folders. Tests watch it from outside,
// through its port, its output and its exit code. process is -1 whenever there is no child left to
// wait for.
class Quorvane { // the running program
public:
    Quorvane(const std::filesystem::path& folder, std::vector<std::string> more = {},
             bool somebody_reads = true)
        : output(folder / "output")
    {
        std::vector<std::string> arguments{
            PROGRAM,         "--port",      std::to_string(port), "--data",
            folder / "data", "--documents", folder / "documents"};
        arguments.insert(arguments.end(), more.begin(), more.end());
        // These pointers lead into the strings of arguments, so they are gathered only once that
        // list is complete. execv needs the null at the end.
        std::vector<char*> values;
        for (auto& argument : arguments)
            values.push_back(argument.data());
        values.push_back(nullptr);
        const int file = somebody_reads
                             ? open(output.c_str(), O_CREAT | O_TRUNC | O_WRONLY | O_CLOEXEC, 0600)
                             : PipeWithoutReader();
        process = fork();
        if (process == 0) {
            // The copies made by dup2 do not inherit O_CLOEXEC, so they stay open in the new
            // program while the original closes by itself.
            dup2(file, STDOUT_FILENO);
            dup2(file, STDERR_FILENO);
            execv(PROGRAM, values.data());
            // This is reached only if execv fails. _exit skips the exit handlers and buffers
            // copied from the test process, and Stop() then returns 127.
            _exit(127);
        }
        close(file);
    }
    ~Quorvane()
    {
        // The check matters: kill with -1 would signal every process that this user may signal.
        if (process > 0) {
            kill(process, SIGKILL);
            waitpid(process, nullptr, 0);
        }
    }
    bool Listens() const // it does so once its main scene runs
    {
        sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(uint16_t(port))};
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
        const bool ok = connect(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
        close(socket);
        return ok;
    }
    // The program must not have been waited for yet, as process is -1 afterwards.
    int Stop(int signal = SIGTERM)
    {
        kill(process, signal);
        return WaitForEnd();
    }
    int WaitForEnd()
    {
        int status = 0;
        // The id is forgotten here, so that the destructor does not signal a process that has
        // already been reaped. The wait itself has no time limit.
        waitpid(std::exchange(process, -1), &status, 0);
        // Death by a signal gives -1, so a result of 0 proves that the program handled the signal
        // and left by itself.
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }
    std::string Said() const
    {
        std::stringstream text;
        text << std::ifstream(output).rdbuf();
        return text.str();
    }

private:
    // Members are set up in this order before the constructor's body, which needs both the port
    // and the output path.
    const int port = FreePort();
    std::filesystem::path output;
    pid_t process = -1;
};

template <class Holds>
bool Within(Holds holds)
{
    // The condition is tried before the clock is read, so it gets at least one chance.
    const auto end = std::chrono::steady_clock::now() + PATIENCE;
    while (!holds()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return true;
}

std::string SaidWithAWindow(const std::filesystem::path& folder)
{
    setenv("SDL_VIDEODRIVER", "offscreen", true);
    Quorvane program(folder);
    // The child got its copy of the environment at the fork, within the constructor, so the
    // variable can go at once.
    unsetenv("SDL_VIDEODRIVER");
    EXPECT_TRUE(Within([&] { return program.Listens(); }));
    EXPECT_EQ(program.Stop(), 0);
    return program.Said();
}

using testing::HasSubstr, testing::Not;

} // namespace

TEST(Start, WithoutAHeadsetTheWindowOpens)
{
    {
        TestFolder folder;
        setenv("XR_RUNTIME_JSON", "/nowhere/runtime.json", true);
        const std::string said = SaidWithAWindow(folder.path);
        unsetenv("XR_RUNTIME_JSON");
        // The first letters are missing so that both "Headset" and "headset", or "Error" and
        // "error", are found.
        for (const char* word : {"There is no display", "eadset", "XR", "rror"})
            EXPECT_THAT(said, Not(HasSubstr(word)));
    }
    using Json = TestHeadset::Json;
    // Each script stops the headset's start for a different reason, and the log has to name that
    // reason while the window still opens.
    const std::pair<Json, const char*> cases[] = {
        {{{"present", false}}, "No headset: the OpenXR runtime finds none"},
        {{{"session", false}}, "No headset: the OpenXR runtime refuses xrCreateSession"},
        {{{"without", "XR_MNDX_egl_enable"}}, "No headset: the OpenXR runtime lacks XR_MNDX_egl"},
        {{{"system", "Some Simulated HMD"}}, "No headset: the OpenXR runtime only simulates one"},
    };
    for (const auto& [script, line] : cases) {
        TestHeadset headset(script);
        const std::string said = SaidWithAWindow(headset.folder.path);
        EXPECT_THAT(said, HasSubstr(line));
        EXPECT_THAT(said, Not(HasSubstr("There is no display")));
    }
}

TEST(Start, EndsProperlyWhenItsTerminalIsClosed)
{
    TestHeadset headset(TestHeadset::Json{{"real_time", true}});
    Quorvane program(headset.folder.path, {}, false);
    ASSERT_TRUE(Within([&] { return program.Listens(); }));
    // Writing to the closed pipe and the hangup could each kill the program by a signal, which
    // would give -1 here.
    EXPECT_EQ(program.Stop(SIGHUP), 0);
}

TEST(Start, TheDemoRunsInTheHeadsetUntilItIsStopped)
{
    TestHeadset headset(
        TestHeadset::Json{{"real_time", true}, {"head", {{"at", {0, 1.6, 0}}, {"turn", {0, 0}}}}});
    Quorvane program(headset.folder.path, {"--demo"});
    ASSERT_TRUE(Within([&] { return program.Said().find("Model loaded") != std::string::npos; }));
    auto run_on = [&](size_t frames) {
        // The count starts from the frames reported so far. After 100 of them, run_on(60) waits
        // for the 161st.
        frames += headset.Reported("frame").size();
        return Within([&] { return headset.Reported("frame").size() > frames; });
    };
    ASSERT_TRUE(run_on(60)); // until the loading screen has gone
    headset.Say({{"save", headset.NameFor("town")}});
    ASSERT_TRUE(run_on(2));
    EXPECT_EQ(program.Stop(), 0);
    EXPECT_THAT(program.Said(), HasSubstr("The picture is in the headset: Test headset"));
    for (const char* eye : {"left", "right"}) {
        const Image picture = headset.Saved("town", eye);
        KeepPicture(picture, std::string("town-") + eye);
        size_t green = 0; // the town's meadows, straight ahead; the hall has none
        for (size_t i = 0; i < picture.pixels.size(); i += 4)
            green += picture.pixels[i + 1] > picture.pixels[i] + 20 &&
                     picture.pixels[i + 1] > picture.pixels[i + 2] + 20;
        // Four bytes make a pixel, so this asks for more than a fiftieth of them: over 3520 in a
        // picture of 400 by 440.
        EXPECT_GT(green, picture.pixels.size() / 4 / 50) << eye;
    }
}

TEST(Start, TheHeadsetsOwnMenuEndsTheProgram)
{
    TestHeadset headset(TestHeadset::Json{{"real_time", true}});
    Quorvane program(headset.folder.path);
    ASSERT_TRUE(Within([&] { return program.Listens(); }));
    headset.Say({{"state", "exiting"}});
    // No signal is sent, so the headset's "exiting" state alone has to bring about the proper end.
    EXPECT_EQ(program.WaitForEnd(), 0);
}
