// Who asks for a host's name while no server answers that, and then wants to end.

#include <atomic>
#include <functional>
#include <string_view>
#include <thread>

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>
#include <unistd.h>

#include "engine/frame/Drive.h"
#include "engine/frame/Steps.h"
#include "engine/platform/Net.h"

using namespace engine;

namespace {

constexpr const char* SILENT = "silent.test";
// How many threads are inside the replaced lookup right now.
std::atomic<int> waiting = 0;
std::atomic<bool> answers = false;

// Polls for about five seconds at the least, then asks once more, so a change during the last
// sleep still counts.
bool WaitFor(const std::function<bool()>& done)
{
    for (int i = 0; i < 5000 && !done(); ++i)
        usleep(1000);
    return done();
}

} // namespace

// Takes the place of the system's in this program.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* wanted,
                           addrinfo** found)
{
    // RTLD_NEXT finds the definition behind this one; a plain call by name would end up here
    // again.
    static const auto system =
        reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    if (!host || std::string_view(host) != SILENT)
        return system(host, service, wanted, found);
    ++waiting;
    WaitFor([] { return answers.load(); });
    --waiting;
    return EAI_AGAIN;
}

TEST(SilentNames, TheEndOfTheProgramWaitsForNone)
{
    const std::string host = SILENT;
    std::thread datagrams;
    HttpReply reply;
    std::unique_ptr<WebSocketClient> web_socket;
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"datagrams",
         [&] {
             // This Connect holds up its caller during the lookup, so it gets a thread of its own.
             datagrams = std::thread(
                 [&] { EXPECT_THROW(UdpSocket(Address()).Connect(host, 1), std::runtime_error); });
         }},
        {"HTTP", [&] { Transfer({"http://" + host + "/"}, reply); }},
        {"a WebSocket", [&] {
             web_socket = std::make_unique<WebSocketClient>();
             web_socket->Connect("ws://" + host + "/");
         }}};
    for (const auto& [name, ask] : cases) {
        SCOPED_TRACE(name);
        ask();
        // The lookup must be under way before the program ends, or nothing would be tested.
        EXPECT_TRUE(WaitFor([] { return waiting == 1; }));
        inner::EndProgram();
        web_socket = nullptr;
        if (datagrams.joinable())
            datagrams.join();
        RunHooks(Hook::Threads);
        // The one who asked is gone by now, but the lookup still hangs: nobody waited for its
        // answer.
        EXPECT_EQ(waiting, 1) << "it has waited";
        answers = true;
        // The lookup has to leave before answers is reset, or it could miss the signal and disturb
        // the next case.
        EXPECT_TRUE(WaitFor([] { return waiting == 0; }));
        answers = false;
        inner::Restart();
    }
}
