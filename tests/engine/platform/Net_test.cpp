/*
 * Lets real TCP and UDP sockets talk to each other on one machine and checks what both sides see.
 * The TCP tests follow a connection from listening to its end, and the takeover of a port that was
 * opened early. The UDP tests cover question and answer, waits that follow the engine's clock, and
 * multicast between two network namespaces. Threads and the network need a moment to act, so short
 * sleeps stand where a step relies on the other side having got there.
 */
#include "engine/platform/Net.h"

#include <csignal>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/platform/Preferences.h"

using namespace engine;

namespace {

// The first number of an address is in the highest byte: 0x7F is 127, so this is 127.0.0.1.
constexpr uint32_t LOOPBACK = 0x7F000001;

std::span<const uint8_t> Bytes(std::string_view text)
{
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

std::string ReceiveText(TcpSocket& socket)
{
    uint8_t buffer[100];
    int count = socket.Receive(buffer);
    // Zero or less from Receive means that the connection is over, and both become the same word
    // for the tests.
    return count <= 0 ? "ended" : std::string(buffer, buffer + count);
}

// The next datagram and who sent it, or nothing after some time.
std::string ReceiveText(UdpSocket& socket, Address& from, double seconds = 1)
{
    UdpSocket* const all[]{&socket};
    UdpSocket::Wait(all, seconds);
    uint8_t buffer[100];
    int count = socket.Receive(buffer, from);
    // Receive gives 0 when no datagram is there, which makes this an empty string.
    return {buffer, buffer + count};
}

} // namespace

TEST(Tcp, CarriesBytesUntilOneSideEnds)
{
    // Port 0 lets the system pick a free one, which Port() then tells.
    TcpListener listener(0);
    // Accept doesn't wait: without a connection it returns null at once.
    EXPECT_EQ(listener.Accept(), nullptr);
    auto client = TcpSocket::Connect({LOOPBACK, listener.Port()});
    ASSERT_TRUE(client);
    auto server = listener.Accept();
    ASSERT_TRUE(server);
    EXPECT_EQ(server->Remote().ip, LOOPBACK);
    EXPECT_EQ(client->Remote().Text(), "127.0.0.1:" + std::to_string(listener.Port()));
    EXPECT_TRUE(client->SendAll(Bytes("hello")));
    EXPECT_EQ(ReceiveText(*server), "hello");

    std::string last;
    auto reader = StartThread("reader", [&] { last = ReceiveText(*server); });
    // Time for the reader to get stuck in Receive, so that Shutdown has to wake a thread that is
    // already waiting.
    usleep(20000);
    server->Shutdown();
    reader.join();
    EXPECT_EQ(last, "ended");
    EXPECT_EQ(ReceiveText(*client), "ended");
    client->SendAll(Bytes("x")); // the first one may still leave
    // Time for the other end's refusal to come back; only after it does a further send fail.
    usleep(10000);
    EXPECT_FALSE(client->SendAll(Bytes("y"))); // and no signal ends the program
    uint16_t port = listener.Port();
    EXPECT_THROW(TcpListener second(port), std::system_error);
}

TEST(Tcp, TheFirstListenerTakesOverWhatListensAlready)
{
    // The port chosen here is also put into the settings, where other code can look it up.
    uint16_t port = TcpListener::OpenEarly(0);
    EXPECT_EQ(Settings::Get("port"), std::to_string(port));
    auto early_bird = TcpSocket::Connect({LOOPBACK, port});
    ASSERT_TRUE(early_bird);
    // Connection and bytes arrive before a TcpListener exists. They are found again below only
    // because the listener continues with the same open socket instead of opening a new one.
    early_bird->SendAll(Bytes("first"));
    TcpListener listener(port);
    EXPECT_EQ(listener.Port(), port);
    auto accepted = listener.Accept();
    ASSERT_TRUE(accepted);
    EXPECT_EQ(ReceiveText(*accepted), "first");
    // The takeover works once: the next listener on this port finds it in use.
    EXPECT_THROW(TcpListener second(port), std::system_error);
    UdpSocket datagrams({0, port}); // nobody else could take that one either
    EXPECT_EQ(datagrams.Local().port, port);
    EXPECT_THROW(UdpSocket second({0, port}), std::system_error);
}

TEST(Udp, AnswersWhoAsked)
{
    UdpSocket server({LOOPBACK, 0}), client({0, 0});
    Address from;
    uint8_t buffer[4];
    // Receive doesn't wait either, and 0 says that nothing has come.
    EXPECT_EQ(server.Receive(buffer, from), 0);
    // Connect looks up the name and fixes the target, so the client's Send needs no address, while
    // the server has to name the one it answers.
    client.Connect("localhost", server.Local().port);
    EXPECT_TRUE(client.Send(Bytes("question")));
    EXPECT_EQ(ReceiveText(server, from), "question");
    EXPECT_EQ(from.port, client.Local().port);
    EXPECT_TRUE(server.Send(Bytes("answer"), from));
    EXPECT_EQ(ReceiveText(client, from), "answer");
    UdpSocket* const both[]{&server, &client};
    // With 0 seconds Wait only looks. Both datagrams were read above, so no socket is ready.
    EXPECT_TRUE(UdpSocket::Wait(both, 0).empty());
    server.Send(Bytes("more"), client.Local());
    // Wait returns just the sockets that have something to read, not all that were passed.
    EXPECT_EQ(UdpSocket::Wait(both, 1), std::vector{&client});
    EXPECT_THROW(client.Connect("no.such.host.invalid", 1), std::runtime_error);
}

TEST(Udp, AWaitFollowsTheClock)
{
    // Time stands still between frames, so ten minutes pass as soon as someone says so, and a
    // thread that waits on the main thread's time isn't held up.
    UdpSocket socket({LOOPBACK, 0});
    std::atomic<bool> ended = false;
    auto waiter = StartThread("waiter", [&] {
        UdpSocket* const all[]{&socket};
        UdpSocket::Wait(all, 600);
        ended = true;
    });
    // Time for the waiter to enter Wait, so that the check below means something.
    usleep(50000);
    EXPECT_FALSE(ended);
    // One second past the 600 it waits for; without this step the join would hang.
    inner::AdvanceClock(601);
    waiter.join();
}

// Two machines with two networks between them, played by two network namespaces.
TEST(Udp, AMulticastRequestIsAnsweredFromTheInterfaceThatGotIt)
{
    constexpr uint32_t GROUP = 0xE00000A6;             // 224.0.0.166
    constexpr uint32_t NEAR[]{0x0A010001, 0x0A020001}; // 10.1.0.1, 10.2.0.1
    constexpr uint32_t FAR[]{0x0A010002, 0x0A020002};  // the other machine's
    // A failed EXPECT in a forked child would be noted only in the child's memory, so the child
    // sends its result through this pipe as text.
    int report[2];
    ASSERT_EQ(pipe(report), 0);
    pid_t child = fork(); // the program itself stays in its own network
    if (child == 0) {
        std::string result;
        // Runs a command only while nothing has failed. The first failure stays in result and
        // turns the test into a skip, as on a machine without the tools or the rights.
        auto run = [&](const std::string& command) {
            if (result.empty() && std::system((command + " 2>/dev/null").c_str()) != 0)
                result = "skip: " + command;
        };
        if (unshare(CLONE_NEWNET) != 0)
            result = "skip: no network of its own";
        pid_t other = result.empty() ? fork() : 0;
        // other is 0 in the second child, but also when no fork took place; the empty result tells
        // the two apart.
        if (other == 0 && result.empty()) {
            unshare(CLONE_NEWNET);
            // This process has nothing to do but live, since it keeps the second network in
            // existence until it is killed.
            pause();
        }
        usleep(50000); // until the other one has its network
        for (auto i : {"1", "2"}) {
            std::string n = i, inside = "nsenter -t " + std::to_string(other) + " -n ip ";
            run("ip link add near" + n + " type veth peer name far" + n);
            run("ip link set far" + n + " netns " + std::to_string(other));
            run("ip addr add 10." + n + ".0.1/24 dev near" + n);
            run("ip link set near" + n + " up");
            run(inside + "addr add 10." + n + ".0.2/24 dev far" + n);
            run(inside + "link set far" + n + " up");
        }
        if (result.empty()) {
            std::vector<uint32_t> addresses = LocalAddresses();
            // Only the set of addresses matters, and NEAR is in ascending order.
            std::ranges::sort(addresses);
            if (addresses != std::vector<uint32_t>(std::begin(NEAR), std::end(NEAR)))
                result += "wrong local addresses; ";
            // Same group and same port on both interfaces: each socket must hear only what arrives
            // on its own.
            UdpSocket first({NEAR[0], 17354}, GROUP), second({NEAR[1], 17354}, GROUP);
            UdpSocket again({NEAR[0], 17355}, GROUP); // another port doesn't disturb
            UdpSocket* const both[]{&first, &second};

            int own = open("/proc/self/ns/net", O_RDONLY);
            int others = open(("/proc/" + std::to_string(other) + "/ns/net").c_str(), O_RDONLY);
            for (int i : {0, 1}) {
                setns(others, CLONE_NEWNET);
                // A socket stays in the network it was created in. So this one belongs to the
                // other machine, though the thread returns right afterwards and uses it from here.
                UdpSocket asking({FAR[i], 0}, GROUP);
                setns(own, CLONE_NEWNET);
                if (!asking.Send(Bytes("who?"), Address{GROUP, 17354}))
                    result += "not sent; ";
                auto ready = UdpSocket::Wait(both, 2);
                // Exactly one socket may be ready, the one on the interface the question came in
                // by.
                if (ready != std::vector{both[i]}) {
                    result += "wrong socket " + std::to_string(ready.size()) + "; ";
                    continue;
                }
                Address from;
                if (ReceiveText(*ready[0], from) != "who?" || from.ip != FAR[i])
                    result += "wrong question from " + from.Text() + "; ";
                ready[0]->Send(Bytes("me"), from);
                // The question went to the group's address, yet the answer has to carry the
                // address of the interface and the port that was asked.
                if (ReceiveText(asking, from, 2) != "me" || from.ip != NEAR[i] ||
                    from.port != 17354)
                    result += "wrong answer from " + from.Text() + "; ";
                if (!UdpSocket::Wait(both, 0).empty())
                    result += "it came twice; ";
            }
        }
        // The check matters: kill with 0 would hit the whole process group, and with -1 every
        // process it may reach.
        if (other > 0)
            kill(other, SIGKILL);
        if (result.empty())
            result = "good";
        [[maybe_unused]] auto written = write(report[1], result.data(), result.size());
        // Leaves without the exit handlers and test summary that the child inherited from the
        // parent.
        _exit(0);
    }
    // While the parent held a writing end itself, read could never see the end of the pipe.
    close(report[1]);
    char text[500] = "";
    auto length = read(report[0], text, sizeof text - 1);
    close(report[0]);
    waitpid(child, nullptr, 0);
    // A failed read gives -1 and so an empty text, which fails the test below instead of passing
    // unnoticed.
    std::string result(text, std::max<ssize_t>(length, 0));
    if (result.starts_with("skip"))
        GTEST_SKIP() << result;
    EXPECT_EQ(result, "good");
}
