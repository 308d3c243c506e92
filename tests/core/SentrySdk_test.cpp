#include "core/SentrySdk.h"

#include <thread>

#include "core/BkgndThread.h"
#include "core/RunTest.h"
#include "core/SentryRecords.h"
#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "engine/gpu/Gl.h"
#include "engine/platform/Json.h"
#include "engine/platform/Net.h"

using namespace engine;

namespace {

// Takes reports as the real receiver does: one request, one answer.
class Receiver {
public:
    struct Request {
        std::string head;
        JsonValue report;
    };

    std::string Endpoint() const
    {
        return "http://public:secret@127.0.0.1:" + std::to_string(listener.Port()) + "/some/42";
    }
    // Waits for the next report; none: none came in ten real seconds.
    std::optional<Request> Next()
    {
        for (int i = 0; i < 10'000; ++i) {
            if (auto socket = listener.Accept())
                return Serve(*socket);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        return std::nullopt;
    }
    std::string answer = "HTTP/1.1 200 OK\r\nContent-Length: 2\r\n\r\nok";

private:
    Request Serve(TcpSocket& socket)
    {
        std::string got;
        size_t head = got.npos, length = 0;
        while (head == got.npos || got.size() < head + length) {
            std::array<uint8_t, 4096> bytes;
            const int count = socket.Receive(bytes);
            if (count <= 0)
                throw std::runtime_error("the request ends early");
            got.append(bytes.begin(), bytes.begin() + count);
            if (head != got.npos || got.find("\r\n\r\n") == got.npos)
                continue;
            head = got.find("\r\n\r\n") + 4;
            length = std::stoul(got.substr(got.find("Content-Length: ") + 16));
        }
        socket.SendAll({reinterpret_cast<const uint8_t*>(answer.data()), answer.size()});
        return {got.substr(0, head), ParseJson(got.substr(head))};
    }

    TcpListener listener{0};
};

struct Complaining { // when everything ends
    ~Complaining() { Log::Error("at the very end"); }
};
RunState<Complaining> complaining;

class SentrySdkTest : public RunTest {
protected:
    ~SentrySdkTest() override { Log::Unlisten(token); }

    std::atomic<int> infos = 0, warnings = 0;

private:
    uint64_t token = Log::Listen([this](const LogLine& line) {
        if (line.level == LogLevel::Info)
            ++infos;
        if (line.level == LogLevel::Warning)
            ++warnings;
    });
};

} // namespace

TEST_F(SentrySdkTest, AnErrorArrivesAsOneReport)
{
    Receiver receiver;
    SentrySdk::AddBreadcrumb("too early");
    SentrySdk::Initialize(receiver.Endpoint(), "280000", false);
    for (int i = 0; i < 150; ++i)
        SentrySdk::AddBreadcrumb("crumb " + std::to_string(i));
    Log::Warning("warnings stay at home");
    Log::Error("Texture has out of range width / height");
    Log::Error("broken \xff and \x01 control\nsecond line");
    Log::Error("dropped, since one is being sent");

    const auto request = receiver.Next();
    ASSERT_TRUE(request);
    EXPECT_TRUE(request->head.starts_with("POST /some/api/42/store/ HTTP")) << request->head;
    EXPECT_NE(request->head.find("sentry_key=public,sentry_secret=secret"), std::string::npos);
    EXPECT_EQ(request->head.find("form"), std::string::npos) << request->head;
    const auto& report = request->report;
    EXPECT_EQ(report.Object().front().first, "event_id");
    EXPECT_EQ(report.Object().back().first, "exception");
    EXPECT_EQ(report.At("event_id").Text().size(), 32u);
    EXPECT_EQ(report.At("message").Text(), "Error");
    EXPECT_EQ(report.At("release").Text(), "280000");
    EXPECT_EQ(report.At("contexts").At("device").At("name").Text(), "");
    const auto& exception = report.At("exception").At("values").List().at(0);
    EXPECT_NE(exception.At("value").Text().find("control\nsecond line"), std::string::npos);
    EXPECT_FALSE(exception.At("stacktrace").At("frames").List().empty());
    const auto& breadcrumbs = report.At("breadcrumbs").List();
    ASSERT_EQ(breadcrumbs.size(), 100u);
    EXPECT_EQ(breadcrumbs.front().At("message").Text(), "crumb 50");
    EXPECT_EQ(breadcrumbs.back().At("message").Text(), "crumb 149");
    EXPECT_EQ(SentrySdk::LastSentErrorMessage().find("dropped"), std::string::npos);
}

TEST_F(SentrySdkTest, PausesGrowAndAFailureEndsReporting)
{
    Receiver receiver;
    SentrySdk::Initialize(receiver.Endpoint(), "280000", true);
    auto pass = [](double seconds) {
        inner::AdvanceClock(seconds);
        inner::WaitUntilIdle(10);
    };
    int number = 0;
    auto arrives = [&] { // and has had its answer
        const std::string text = "error " + std::to_string(++number);
        Log::Error(text);
        if (SentrySdk::LastSentErrorMessage() != "Error: " + text)
            return false; // dropped at once
        const int answers = infos + warnings;
        const bool arrived = receiver.Next().has_value();
        while (infos + warnings == answers)
            std::this_thread::yield();
        inner::WaitUntilIdle(10);
        return arrived;
    };
    EXPECT_TRUE(arrives());
    pass(0.9);
    EXPECT_FALSE(arrives());
    pass(0.2);
    EXPECT_TRUE(arrives());
    pass(1.9);
    EXPECT_FALSE(arrives());
    pass(0.2);

    receiver.answer = "HTTP/1.1 500 No\r\nContent-Length: 0\r\n\r\n";
    EXPECT_TRUE(arrives());
    EXPECT_EQ(warnings, 1);
    pass(1000);
    EXPECT_FALSE(arrives());
}

TEST_F(SentrySdkTest, ServerThatNeverAnswersHoldsNobodyUpForLong)
{
    TcpListener mute(0);
    SentrySdk::send_limit = 0.1;
    SentrySdk::Initialize("http://public@127.0.0.1:" + std::to_string(mute.Port()) + "/42",
                          "280000", true);
    *complaining;
    EndRun(); // waits for the thread that sends
    EXPECT_EQ(warnings, 1);
    SentrySdk::send_limit = 10;
}

TEST_F(SentrySdkTest, WrongEndpointsWarnOnceAndTheStartGoesOn)
{
    struct Case {
        const char* endpoint;
        int warnings;
    };
    for (auto [endpoint, expected] :
         {Case{"", 0}, Case{"nonsense", 1}, Case{"http://host/42", 1}, Case{"http://:s@host/42", 1},
          Case{"http://key:s@host/", 1}, Case{"http://key:s@host", 1},
          Case{"http://key\r\nX: 1:s@host/42", 1}}) {
        warnings = 0;
        SentrySdk::Initialize(endpoint, "280000", true);
        Log::Error("nobody hears this");
        EXPECT_EQ(warnings, expected) << endpoint;
        EndRun();
    }
    EXPECT_EQ(Sentry::Dsn("https://key@host:8080/42").callUri, "https://host:8080/api/42/store/");
}

TEST_F(SentrySdkTest, RunningOutOfMemoryLeavesItsMarkWithoutAnEndpointToo)
{
    EXPECT_FALSE(SentrySdk::CheckLastTimeWasMemoryError());
    SentrySdk::Initialize("", "280000", true);
    Guarded([] { throw std::bad_alloc(); });
    EXPECT_TRUE(SentrySdk::CheckLastTimeWasMemoryError());
    EXPECT_FALSE(SentrySdk::CheckLastTimeWasMemoryError());
    Guarded([] { throw gl::OutOfGpuMemory("as the graphics driver says it"); });
    EXPECT_TRUE(SentrySdk::CheckLastTimeWasMemoryError());
}

TEST(ParseStackTrace, ReadsTheLinesOfTheLogInnermostLast)
{
    const auto frames = Sentry::ParseStackTrace(
        "Tool.Press (int, int) (at Assets/Tools/Tool.cs:42)\n"
        "(anonymous namespace)::Run(int) const (at src/core/SceneLoader.cpp:7)\n"
        "engine::Guarded() (at src/engine/frame/Log.h:34)\n"
        "std::thread::run()\n"
        "no brackets\n"
        "Odd() (at <0000>:0)\n"
        "Skipped() (at file:x)\n");
    struct Case {
        const char *function, *filename;
        int lineno;
        bool in_app;
    };
    const std::vector<Case> expected{
        {"Odd()", "", 0, true},
        {"std::thread::run()", "", -1, true},
        {"engine::Guarded()", "src/engine/frame/Log.h", 34, false},
        {"(anonymous namespace)::Run(int) const", "src/core/SceneLoader.cpp", 7, true},
        {"Tool.Press (int, int)", "Assets/Tools/Tool.cs", 42, true}};
    ASSERT_EQ(frames.size(), expected.size());
    for (size_t i = 0; i < frames.size(); ++i) {
        EXPECT_EQ(frames[i].function, expected[i].function);
        EXPECT_EQ(frames[i].filename, expected[i].filename);
        EXPECT_EQ(frames[i].lineno, expected[i].lineno);
        EXPECT_EQ(frames[i].in_app, expected[i].in_app) << expected[i].function;
    }
}
