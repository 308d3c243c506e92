#include <csignal>
#include <cstdlib>
#include <fstream>

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/sha.h>
#include <sys/wait.h>
#include <unistd.h>

#include "engine/TestFolder.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Steps.h"
#include "engine/platform/Net.h"

using namespace engine;

namespace {

constexpr uint32_t LOOPBACK = 0x7F000001;

std::span<const uint8_t> Bytes(std::string_view text)
{
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// Reads until what came holds this text; returns all of it.
std::string ReadUntil(TcpSocket& socket, std::string_view end)
{
    std::string all;
    uint8_t buffer[4096];
    while (all.find(end) == std::string::npos) {
        int count = socket.Receive(buffer);
        if (count <= 0)
            break;
        all.append(buffer, buffer + count);
    }
    return all;
}

// Serves one connection after the other until it ends.
class Server {
public:
    explicit Server(std::function<void(TcpSocket&)> serve)
        : thread(StartThread("server", [this, serve] {
              while (!stop) {
                  if (auto socket = listener.Accept())
                      serve(*socket);
                  else
                      usleep(1000);
              }
          }))
    {
    }
    ~Server()
    {
        stop = true;
        thread.join();
    }
    std::string At(std::string path, std::string scheme = "http") const
    {
        return scheme + "://127.0.0.1:" + std::to_string(listener.Port()) + path;
    }

private:
    std::atomic<bool> stop = false;
    TcpListener listener{0};
    std::thread thread;
};

std::string Answer(std::string status, std::string body, std::string more = {})
{
    return "HTTP/1.1 " + status + "\r\nContent-Length: " + std::to_string(body.size()) +
           "\r\nConnection: close\r\n" + more + "\r\n" + body;
}

struct End : testing::Environment { // the program's, which joins all threads
    void TearDown() override { RunHooks(Hook::Threads); }
};
const auto END = testing::AddGlobalTestEnvironment(new End);

std::string Text(const HttpReply& reply)
{
    return {reply.body.begin(), reply.body.end()};
}

} // namespace

TEST(Http, BringsBodyStatusAndError)
{
    std::string asked;
    Server server([&](TcpSocket& socket) {
        asked = ReadUntil(socket, "\r\n\r\n");
        if (asked.starts_with("POST"))
            while (asked.find("a=1&b=2") == std::string::npos)
                asked += ReadUntil(socket, "b=2");
        if (asked.find(" /moved") != std::string::npos)
            socket.SendAll(Bytes(Answer("302 Found", "not this", "Location: /there\r\n")));
        else if (asked.find(" /missing") != std::string::npos)
            socket.SendAll(Bytes(Answer("404 Not Found", "sorry")));
        else if (asked.find(" /file") != std::string::npos)
            socket.SendAll(Bytes(Answer("302 Found", "", "Location: file:///etc/passwd\r\n")));
        else if (asked.find(" /cut") != std::string::npos)
            socket.SendAll(Bytes("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf"));
        else
            socket.SendAll(Bytes(Answer("200 OK", "hello")));
    });
    auto reply = Fetch({server.At("/x?key=1"), {{"X-Key", "value"}, {"X-Empty", ""}}});
    EXPECT_EQ(reply.status, 200);
    EXPECT_EQ(Text(reply), "hello");
    EXPECT_EQ(reply.error, "");
    EXPECT_NE(asked.find("X-Key: value\r\n"), std::string::npos);
    EXPECT_NE(asked.find("X-Empty:"), std::string::npos);

    reply = Fetch({server.At("/post"), {}, "a=1&b=2"});
    EXPECT_EQ(reply.status, 200);
    EXPECT_TRUE(asked.starts_with("POST /post "));

    EXPECT_EQ(Text(Fetch({server.At("/moved")})), "hello");
    reply = Fetch({server.At("/missing")});
    EXPECT_EQ(reply.status, 404);
    EXPECT_EQ(reply.error, "HTTP/1.1 404 Not Found");
    EXPECT_EQ(Text(reply), "sorry");
    for (auto bad : {server.At("/file"), server.At("/cut"), std::string("file:///etc/passwd"),
                     std::string("http://127.0.0.1:1/"), std::string("nothing")}) {
        reply = Fetch({bad});
        EXPECT_NE(reply.error, "") << bad;
        EXPECT_TRUE(reply.body.empty()) << bad;
    }
    EXPECT_EQ(Text(Fetch({server.At("/"), {}, {}, 5})), "hello");
    reply = Fetch({server.At("/"), {}, {}, 4});
    EXPECT_EQ(reply.error, "the answer is too long");
    EXPECT_TRUE(reply.body.empty());
    EXPECT_THROW(Fetch({server.At("/"), {{"X", "a\r\nY: b"}}}), std::invalid_argument);
}

TEST(Http, GivesUpWhenTimeIsOver)
{
    Server server([](TcpSocket& socket) { ReadUntil(socket, "never"); });
    auto start = std::chrono::steady_clock::now();
    auto reply = Fetch({server.At("/")}, 0.2);
    EXPECT_NE(reply.error, "");
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
}

TEST(Http, TasksWaitForSeveralTransfersAtOnce)
{
    std::atomic<bool> fast_is_there = false;
    Server slow([&](TcpSocket& socket) {
        ReadUntil(socket, "\r\n\r\n");
        while (!fast_is_there)
            usleep(1000);
        socket.SendAll(Bytes(Answer("200 OK", "slow")));
    });
    Server fast([](TcpSocket& socket) {
        ReadUntil(socket, "\r\n\r\n");
        socket.SendAll(Bytes(Answer("200 OK", "fast")));
    });
    std::string order;
    auto host = SceneObject::Create("Host")->Add<Component>();
    auto fetch = [](std::string url, std::string* order) -> Task {
        HttpReply reply;
        HttpRequest request{url};
        co_await Transfer(request, reply);
        *order += Text(reply) + " ";
    };
    StartTask(host, fetch(slow.At("/"), &order));
    StartTask(host, fetch(fast.At("/"), &order));
    auto stopped = StartTask(host, fetch(slow.At("/"), &order));
    StopTask(stopped); // its answer has nowhere to go
    for (int i = 0; i < 2000 && order.size() < 10; ++i) {
        Frame::Step(0);
        usleep(1000);
        fast_is_there = !order.empty();
    }
    EXPECT_EQ(order, "fast slow ");
    DestroyNow(host->object);
}

TEST(Http, TasksGiveUpWhenTheProgramsTimeIsOver)
{
    Server server([](TcpSocket& socket) { ReadUntil(socket, "never"); });
    std::string error;
    auto host = SceneObject::Create("Host")->Add<Component>();
    auto fetch = [](std::string url, std::string* error) -> Task {
        HttpReply reply;
        HttpRequest request{url};
        co_await Transfer(request, reply, 30);
        *error = reply.error;
    };
    StartTask(host, fetch(server.At("/"), &error));
    Frame::Step(29);
    Frame::Step(0);
    EXPECT_EQ(error, "");
    Frame::Step(1);
    EXPECT_NE(error, "");
    DestroyNow(host->object);
}

TEST(Http, EncodesForms)
{
    EXPECT_EQ(FormEncoded("a b&ä=1/~"), "a+b%26%C3%A4%3D1%2F%7E");
}

// ── WebSockets ──

namespace {

// What a browser's partner does, reduced to short messages.
struct Partner {
    TcpSocket& socket;
    std::string request;

    explicit Partner(TcpSocket& socket) : socket(socket), request(ReadUntil(socket, "\r\n\r\n"))
    {
        auto at = request.find("Sec-WebSocket-Key: ") + 19;
        auto key = request.substr(at, 24) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
        uint8_t digest[20], text[40];
        SHA1(reinterpret_cast<const uint8_t*>(key.data()), key.size(), digest);
        EVP_EncodeBlock(text, digest, 20);
        socket.SendAll(Bytes("HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\n"
                             "Connection: Upgrade\r\nSec-WebSocket-Accept: " +
                             std::string(reinterpret_cast<char*>(text)) + "\r\n\r\n"));
    }
    bool Take(uint8_t* into, int count)
    {
        for (int done = 0; done < count;) {
            int got = socket.Receive({into + done, static_cast<size_t>(count - done)});
            if (got <= 0)
                return false;
            done += got;
        }
        return true;
    }
    // The kind in front: 1 text, 2 binary, 8 close; empty at the end.
    std::string Receive()
    {
        uint8_t head[2], more[2], mask[4], body[65536];
        if (!Take(head, 2))
            return {};
        int length = head[1] & 127;
        if (length == 126) {
            Take(more, 2);
            length = more[0] << 8 | more[1];
        }
        Take(mask, 4);
        Take(body, length);
        for (int i = 0; i < length; ++i)
            body[i] ^= mask[i % 4];
        return std::to_string(head[0] & 15) + std::string(body, body + length);
    }
    void Send(int kind, std::string text)
    {
        socket.SendAll(Bytes(std::string{char(0x80 | kind), char(text.size())} + text));
    }
};

// Writes down all that happens on the socket's thread.
struct Diary {
    std::mutex lock;
    std::string text;
    void Add(std::string what)
    {
        std::lock_guard guard(lock);
        text += what + ";";
    }
    std::string Wait(std::string_view end)
    {
        for (int i = 0; i < 5000; ++i) {
            {
                std::lock_guard guard(lock);
                if (text.ends_with(end))
                    return text;
            }
            usleep(1000);
        }
        return text + " (waited in vain for " + std::string(end) + ")";
    }
};

std::shared_ptr<Diary> Listen(WebSocketClient& client)
{
    auto diary = std::make_shared<Diary>();
    client.on_open = [diary] { diary->Add("open"); };
    client.on_message = [diary](std::span<const uint8_t> bytes, bool is_text) {
        diary->Add((is_text ? "text " : "binary ") + std::string(bytes.begin(), bytes.end()));
        if (bytes.size() == 4)
            throw std::runtime_error("four is bad");
    };
    client.on_error = [diary](std::string error) { diary->Add("error"); };
    client.on_close = [diary] { diary->Add("close"); };
    return diary;
}

} // namespace

TEST(WebSocket, KeepsTheOrderAndClosesPolitely)
{
    std::string heard, request;
    Server server([&](TcpSocket& socket) {
        Partner partner(socket);
        request = partner.request;
        for (std::string last = "?"; !last.empty() && last[0] != '8';)
            heard += (last = partner.Receive()) + ";";
        partner.Send(8, "");
    });
    WebSocketClient client;
    auto diary = Listen(client);
    client.Send(Bytes("before"), true); // not connected: nothing
    client.Connect(server.At("/d1?devid=7", "ws"));
    EXPECT_THROW(client.Connect(server.At("/", "ws")), std::logic_error);
    client.Send(Bytes("one"), true); // queued until it is open
    client.Send(Bytes("two"), false);
    EXPECT_TRUE(client.SendLast("three", 5));
    client.Send(Bytes("four"), true);
    client.Close();
    client.Send(Bytes("late"), true);
    EXPECT_EQ(diary->Wait("close;"), "open;close;");
    EXPECT_FALSE(client.SendLast("later", 1));
    EXPECT_TRUE(request.starts_with("GET /d1?devid=7 HTTP/1.1\r\n"));
    EXPECT_EQ(heard, "1one;2two;1three;1four;8\x03\xe8;"); // status 1000
}

TEST(WebSocket, KeepsTheOrderOfWhatItsHandlersAndOthersSend)
{
    std::string heard;
    Server server([&](TcpSocket& socket) {
        Partner partner(socket);
        for (int i = 0; i < 2; ++i)
            heard += partner.Receive() + ";";
        partner.Send(8, "");
    });
    WebSocketClient client;
    auto diary = Listen(client);
    client.on_open = [&] {
        client.Send(Bytes("first"), true);
        std::thread([&] { client.Send(Bytes("second"), true); }).join();
    };
    client.Connect(server.At("/", "ws"));
    diary->Wait("close;");
    EXPECT_EQ(heard, "1first;1second;");
}

TEST(WebSocket, TellsHowItEnded)
{
    struct Case {
        const char* name;
        std::function<void(Partner&)> serve;
        std::string diary;
    };
    const Case cases[]{
        {"the server closes",
         [](Partner& partner) {
             partner.Send(1, "hi");
             partner.Send(2, "there");
             partner.Send(1, ""); // nobody wants that
             partner.Send(8, "\x03\xe8");
             partner.Receive();
         },
         "open;text hi;binary there;close;"},
        {"the line breaks", [](Partner& partner) { partner.Send(1, "hi"); },
         "open;text hi;error;close;"},
        {"a handler fails",
         [](Partner& partner) {
             partner.Send(1, "four");
             partner.Receive();
             partner.Send(8, "");
         },
         "open;text four;error;close;"},
        {"what comes is nonsense",
         [](Partner& partner) { partner.socket.SendAll(Bytes("\xff\xff")); }, "open;error;close;"},
    };
    for (const auto& one : cases) {
        Server server([&](TcpSocket& socket) {
            Partner partner(socket);
            one.serve(partner);
        });
        WebSocketClient client;
        auto diary = Listen(client);
        client.Connect(server.At("/", "ws"));
        EXPECT_EQ(diary->Wait("close;"), one.diary) << one.name;
    }
    WebSocketClient nowhere, refused;
    auto diary = Listen(nowhere);
    nowhere.Connect("ws://127.0.0.1:1/");
    EXPECT_EQ(diary->Wait("close;"), "error;close;");
    Server plain([](TcpSocket& socket) {
        ReadUntil(socket, "\r\n\r\n");
        socket.SendAll(Bytes(Answer("404 Not Found", "")));
    });
    diary = Listen(refused);
    refused.Connect(plain.At("/", "ws"));
    EXPECT_EQ(diary->Wait("close;"), "error;close;");
    EXPECT_THROW(WebSocketClient().Connect("http://127.0.0.1/"), std::invalid_argument);
}

TEST(WebSocket, EndsWhileTheOtherSideIsSilent)
{
    std::atomic<bool> over = false;
    Server server([&](TcpSocket& socket) {
        Partner partner(socket);
        while (!over)
            usleep(1000); // reads nothing, answers nothing
    });
    std::shared_ptr<Diary> diary;
    {
        WebSocketClient client;
        diary = Listen(client);
        client.Connect(server.At("/", "ws"));
        diary->Wait("open;");
        for (int i = 0; i < 200; ++i) // more than the line takes
            client.Send(std::vector<uint8_t>(1 << 16), false);
        EXPECT_FALSE(client.SendLast("last", 0.1));
    }
    RunHooks(Hook::Threads); // the end of the program waits for nobody
    EXPECT_EQ(diary->Wait("close;"), "open;close;");
    over = true;
}

TEST(WebSocket, AsksForTheCertificate)
{
    TestFolder folder;
    auto path = [&](std::string name) { return (folder.path / name).string(); };
    auto make = [&](std::string name, std::string host) {
        return std::system(("openssl req -x509 -newkey rsa:2048 -nodes -days 2 -subj /CN=" + host +
                            " -addext subjectAltName=DNS:" + host + " -keyout " +
                            path(name + ".key") + " -out " + path(name + ".pem") + " 2>/dev/null")
                               .c_str()) == 0;
    };
    if (!make("trusted", "localhost") || !make("named", "example.org") ||
        !make("other", "localhost"))
        GTEST_SKIP() << "there is no openssl program";
    std::ofstream(path("known.pem"))
        << std::ifstream(path("trusted.pem")).rdbuf() << std::ifstream(path("named.pem")).rdbuf();
    setenv("SSL_CERT_FILE", path("known.pem").c_str(), 1);
    for (auto [name, good] : {std::pair("trusted", true), {"named", false}, {"other", false}}) {
        uint16_t port = TcpListener(0).Port();
        pid_t server = fork();
        if (server == 0) {
            for (int stream : {0, 1, 2})
                close(stream);
            execlp("openssl", "openssl", "s_server", "-www", "-quiet", "-port",
                   std::to_string(port).c_str(), "-cert", path(std::string(name) + ".pem").c_str(),
                   "-key", path(std::string(name) + ".key").c_str(), nullptr);
            _exit(1);
        }
        for (int i = 0; i < 1000 && !TcpSocket::Connect({LOOPBACK, port}); ++i)
            usleep(5000);
        WebSocketClient client;
        auto diary = Listen(client);
        std::string error;
        client.on_error = [&error, diary](std::string text) { error = text; };
        client.Connect("wss://localhost:" + std::to_string(port) + "/");
        EXPECT_EQ(diary->Wait("close;"), "close;");
        // The good one gets as far as the question for a WebSocket, which this server declines.
        EXPECT_EQ(error.find("certificate") == std::string::npos, good) << name << ": " << error;
        EXPECT_NE(error, "");
        auto reply = Fetch({"https://localhost:" + std::to_string(port) + "/"}, 5);
        EXPECT_NE(reply.error, "") << name; // the system's list knows none of them
        kill(server, SIGKILL);
        waitpid(server, nullptr, 0);
    }
    unsetenv("SSL_CERT_FILE");
}
