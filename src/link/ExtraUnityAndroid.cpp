#include "link/ExtraUnityAndroid.h"

#include <algorithm>
#include <array>
#include <map>
#include <string_view>

#include "core/BkgndThread.h"
#include "core/Offered.h"
#include "core/Timed.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Log.h"
#include "link/ICloudSide.h"

using namespace engine;

BOOST_DESCRIBE_STRUCT(ExtraUnityAndroid, (), (cloudOpenCmdPrefab))
ENGINE_COMPONENT(ExtraUnityAndroid)

namespace {

constexpr std::string_view REQUEST = "QUORVAN?", REPLY = "QUORVAN!";
constexpr uint32_t GROUP = 224u << 24 | 166;                                        // 224.0.0.166
constexpr double BETWEEN_SCANS = 3.3, BETWEEN_LOOKS = 0.02, AFTER_A_FAILURE = 1.28; // seconds
constexpr double LONGEST_WAIT = 0.5; // the end of the program waits for it

std::string Dotted(uint32_t ip)
{
    std::string text = Address{ip, 0}.Text();
    return text.substr(0, text.find(':'));
}

// The discovery thread's own: nobody else touches its sockets.
class PingAnswerer {
public:
    PingAnswerer(uint16_t port, uint16_t multicast_port)
        : main(Address{0, port}), multicast_port(multicast_port)
    {
    }

    bool AnswerWhatComes(double within) // false: nothing did
    {
        std::vector<UdpSocket*> sockets{&main};
        for (auto& [ip, socket] : clients)
            sockets.push_back(&socket);
        const auto ready = UdpSocket::Wait(sockets, within);
        for (UdpSocket* socket : ready)
            Answer(*socket);
        return !ready.empty();
    }

    void ScanIfDue()
    {
        if (Timed::realtimeSinceStartup() < next_scan)
            return;
        UpdateNetworkInterfaces();
        next_scan = Timed::realtimeSinceStartup() + BETWEEN_SCANS;
    }

private:
    void Answer(UdpSocket& socket)
    {
        std::array<uint8_t, 32> bytes;
        Address from;
        const int count = socket.Receive(bytes, from);
        if (count <= 0)
            return;
        const bool valid = count >= static_cast<int>(REQUEST.size()) &&
                           std::equal(REQUEST.begin(), REQUEST.end(), bytes.begin());
        std::string numbers;
        for (int i = 0; i < count; i++)
            numbers += (i ? ", " : "") + std::to_string(bytes[static_cast<size_t>(i)]);
        Log::Info("Received UDP request (valid=" + std::string(valid ? "True" : "False") + " on " +
                  socket.Local().Text() + " from " + from.Text() + "): " + numbers);
        if (!valid)
            return;
        std::string reply(REPLY);
        if (auto cloud = Offered<ICloudSide>())
            reply += cloud->GetUniqueShortId();
        socket.Send({reinterpret_cast<const uint8_t*>(reply.data()), reply.size()}, from);
    }

    void UpdateNetworkInterfaces()
    {
        const std::vector<uint32_t> active = LocalAddresses();
        std::erase_if(clients, [&](const auto& client) {
            const bool gone = std::find(active.begin(), active.end(), client.first) == active.end();
            if (gone)
                Log::Info("no longer listening to interface " + Dotted(client.first));
            return gone;
        });
        for (uint32_t ip : active) {
            if (clients.contains(ip))
                continue;
            try {
                clients.emplace(ip, UdpSocket(Address{ip, multicast_port}, GROUP));
                Log::Info("listening to active interface " + Dotted(ip));
            } catch (const std::system_error&) {
                // Maybe at the next scan.
            }
        }
    }

    UdpSocket main;
    const uint16_t multicast_port;
    std::map<uint32_t, UdpSocket> clients; // by the address of their interface
    double next_scan = -1;
};

void AnswerPings(uint16_t port, uint16_t multicast_port)
{
    PingAnswerer answerer(port, multicast_port);
    double pause = 0;
    while (BkgndThread::Pause(pause)) {
        // While the clock is driven, only a pause ends with the program.
        const bool runs = inner::ClockRuns();
        try {
            answerer.ScanIfDue();
            const bool any = answerer.AnswerWhatComes(runs ? LONGEST_WAIT : 0);
            pause = any || runs ? 0 : BETWEEN_LOOKS;
        } catch (const std::system_error& failure) {
            Log::Warning("discovery: " + std::string(failure.what()));
            pause = AFTER_A_FAILURE;
        }
    }
}

} // namespace

std::unique_ptr<TcpListener> ExtraUnityAndroid::StartListeningOnPort(uint16_t port,
                                                                     uint16_t multicast_port)
{
    auto listener = std::make_unique<TcpListener>(port);
    BkgndThread::Start("discovery", [port, multicast_port] { AnswerPings(port, multicast_port); });
    return listener;
}
