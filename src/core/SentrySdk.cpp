#include "core/SentrySdk.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <ctime>
#include <fstream>
#include <memory>
#include <mutex>
#include <optional>
#include <random>
#include <stdexcept>

#include "core/BkgndThread.h"
#include "core/RunState.h"
#include "core/SceneLoader.h"
#include "core/SentryRecords.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "engine/gpu/Camera.h"
#include "engine/gpu/GpuDevice.h"
#include "engine/platform/Device.h"
#include "engine/platform/Files.h"
#include "engine/platform/Json.h"
#include "engine/platform/Net.h"
#include "engine/platform/Preferences.h"
#include "engine/platform/Text.h"

using namespace engine;

namespace {

constexpr size_t MAX_BREADCRUMBS = 100;
constexpr float WAIT_BETWEEN_SENDS = 1, EXPONENTIAL_INCREASE = 2;

std::atomic<bool> keeps_breadcrumbs = false; // only while there is someone to report to

struct Reporter {
    // Set before anything is reported, and never changed.
    std::optional<Sentry::Dsn> dsn;
    std::string version, client;
    Sentry::SentryExceptionEvent common; // what every report says

    std::mutex lock; // guards all that follows
    std::array<Sentry::Breadcrumb, MAX_BREADCRUMBS> breadcrumbs;
    size_t last_breadcrumb_pos = 0; // where the next one goes
    size_t no_breadcrumbs = 0;
    std::string last_sent_error_message;
    bool busy_sending = false; // a report is being sent, or its pause runs, or sending has failed
    float next_wait = WAIT_BETWEEN_SENDS; // after the next report; only its thread uses it

    uint64_t listener = 0;
    bool initialized = false;

    ~Reporter()
    {
        keeps_breadcrumbs = false;
        if (!listener)
            return;
        Log::Unlisten(listener);
        BkgndThread::EndAll(); // another state may have complained while it went
    }
};
RunState<Reporter> reporter;

// "2019-05-01T10:12:04"
std::string DateText(std::chrono::system_clock::time_point date)
{
    const std::time_t seconds =
        std::chrono::system_clock::to_time_t(std::chrono::floor<std::chrono::seconds>(date));
    std::tm parts;
    gmtime_r(&seconds, &parts);
    char text[40];
    std::strftime(text, sizeof(text), "%Y-%m-%dT%H:%M:%S", &parts);
    return text;
}

std::string Milliseconds(std::chrono::system_clock::time_point date)
{
    using namespace std::chrono;
    const auto rest = duration_cast<milliseconds>(date - floor<seconds>(date)).count();
    const std::string digits = std::to_string(1000 + rest);
    return "." + digits.substr(1);
}

std::string RandomId()
{
    std::random_device random;
    std::string id;
    for (int i = 0; i < 32; ++i)
        id += "0123456789abcdef"[random() % 16];
    return id;
}

// ── Which lines make a report ──

bool IsMemoryError(const std::string& text)
{
    // The last two: what C++ throws, and what the engine does when the graphics driver refuses.
    for (const char* start : {"OutOfMemory", "Out of memory", "Could not allocate memory",
                              "bad_alloc", "OutOfGpuMemory"})
        if (text.starts_with(start))
            return true;
    return false;
}

bool IsHarmless(const std::string& text, const std::string& stack)
{
    for (const char* start :
         {"Screen position out of view frustum (screen pos ",
          "DrawMeshInstanced does not support the shader",
          "Exception: No compatible VR headset detected",
          "FMOD failed to initialize the output device", "<RI.Hid> Failed to create device file",
          "Texture has out of range width / height", "Failed to start microphone capture",
          "Starting microphone failed: ", "Timeout initializing microphone",
          "Couldn't acquire device ID for device name", "ThreadAbortException",
          "Failed to initialize Insight Passthrough."})
        if (text.starts_with(start))
            return true;
    auto in = [](const std::string& whole, const char* part) {
        return whole.find(part) != whole.npos;
    };
    return in(text, "DSoundClient: Network is unreachable") ||
           in(text, "Oculus overlay keyboard is disabled, add 'oculus.software.overlay_keyboard' "
                    "feature") ||
           (in(stack, "OVRHaptics.Process ()") &&
            in(stack, "System.Runtime.InteropServices.Marshal.Copy ("));
}

// ── One report ──

Path MemoryErrorMark()
{
    return DataFolder() / "memoryerror.txt";
}

void SignalMemoryError()
{
    std::ofstream mark(MemoryErrorMark()); // if that fails too, the next start just says nothing
    SceneLoader::OneShotEvent([] { Frame::Quit(); });
}

std::vector<Sentry::Breadcrumb> LastBreadcrumbs(Reporter& state)
{
    std::lock_guard hold(state.lock);
    std::vector<Sentry::Breadcrumb> last;
    for (size_t i = state.no_breadcrumbs; i > 0; --i)
        last.push_back(
            state.breadcrumbs[(state.last_breadcrumb_pos + MAX_BREADCRUMBS - i) % MAX_BREADCRUMBS]);
    return last;
}

void Send(const Reporter& state, const std::string& json)
{
    HttpRequest request;
    request.url = state.dsn->callUri;
    request.headers = {{"X-Sentry-Auth", "Sentry sentry_version=5,sentry_client=" + state.client +
                                             "/0.1,sentry_timestamp=" + DateText(Clock::Date()) +
                                             ",sentry_key=" + state.dsn->publicKey +
                                             ",sentry_secret=" + state.dsn->secretKey}};
    request.post = json;
    const auto reply = Fetch(request, SentrySdk::send_limit);
    if (!reply.error.empty())
        throw std::runtime_error(reply.error);
    Log::Info("Reported to Sentry: " + std::string(reply.body.begin(), reply.body.end()));
}

void Report(Reporter& state, const std::string& condition, const std::string& stack)
{
    auto event = state.common;
    const size_t colon = condition.find(':');
    Sentry::ExceptionSpec exception;
    exception.type = condition.substr(0, colon);
    if (colon != condition.npos) {
        const size_t value = condition.find_first_not_of(" \t", colon + 1);
        exception.value = value == condition.npos ? "" : condition.substr(value);
    }
    exception.stacktrace.frames = Sentry::ParseStackTrace(stack);
    event.breadcrumbs = LastBreadcrumbs(state);
    event.event_id = RandomId();
    event.message = exception.type;
    event.timestamp = DateText(Clock::Date());
    event.exception.values = {std::move(exception)};
    Send(state, ToJson(event));
}

void HandleLog(Reporter& state, const LogLine& line)
{
    if (line.level < LogLevel::Error)
        return;
    if (IsMemoryError(line.text)) {
        SignalMemoryError();
        return;
    }
    if (!state.dsn || IsHarmless(line.text, line.stack))
        return;
    std::string condition = line.text;
    if (line.level != LogLevel::Exception)
        condition = (line.level == LogLevel::Error ? "Error: " : "Assert: ") + line.text;
    {
        std::lock_guard hold(state.lock);
        if (std::exchange(state.busy_sending, true))
            return;
        state.last_sent_error_message = condition;
    }
    BkgndThread::Start("error report", [&state, condition, stack = line.stack] {
        try {
            Report(state, condition, stack);
        } catch (const std::exception& failure) {
            Log::Warning(std::string("SentrySdk: ") +
                         failure.what()); // and nothing more in this run
            return;
        }
        BkgndThread::Pause(state.next_wait);
        state.next_wait *= EXPONENTIAL_INCREASE;
        std::lock_guard hold(state.lock);
        state.busy_sending = false;
    });
}

// ── What every report says ──

Sentry::Context CollectContext(bool send_device_name)
{
    const auto& facts = Facts();
    Sentry::Context context;
    context.os.name = facts.system;
    if (send_device_name)
        context.device.name = facts.name;
    if (facts.model != "n/a" && facts.model != "System Product Name (System manufacturer)")
        context.device.model = facts.model;
    context.device.cpu_description = facts.processor;
    context.device.battery_level = facts.battery * 100;
    context.device.battery_status = facts.battery_state;
    context.device.memory_size = facts.memory;
    context.device.device_type = facts.type;
    if (facts.orientation.starts_with("Portrait"))
        context.device.orientation = "portrait";
    else if (facts.orientation.starts_with("Landscape"))
        context.device.orientation = "landscape";
    const auto since_start = std::chrono::duration<double>(Clock::Now());
    context.app.app_start_time =
        DateText(Clock::Date() -
                 std::chrono::duration_cast<std::chrono::system_clock::duration>(since_start)) +
        "Z";
    // A start without graphics fails elsewhere, and then this is what has to report it.
    Guarded([&] {
        const auto& gpu = Gpu();
        context.gpu.name = gpu.name;
        context.gpu.vendor_name = gpu.vendor;
        context.gpu.version = gpu.version;
        const auto& device = DescribeGpu();
        context.gpu.api_type = device.api;
        context.gpu.id = device.id;
        context.gpu.vendor_id = device.vendor_id;
        context.gpu.memory_size = device.memory;
        context.gpu.npot_support = "Full"; // in OpenGL ES since version 3
    });
#ifdef NDEBUG
    context.app.build_type = "release";
#else
    context.app.build_type = "debug";
#endif
    return context;
}

} // namespace

void SentrySdk::Initialize(const std::string& endpoint, const std::string& version,
                           bool send_device_name)
{
    if (std::exchange(reporter->initialized, true)) {
        Log::Error("Can only call SentrySdk.Initialize() once");
        return;
    }
    if (!endpoint.empty()) {
        try {
            reporter->dsn.emplace(endpoint);
        } catch (const std::invalid_argument& failure) {
            Log::Warning(std::string("Errors won't be reported: ") + failure.what());
        }
    }
    if (reporter->dsn) {
        reporter->client = Settings::Get("report_client", "quorvane");
        auto& common = reporter->common;
        common.level = "error";
        common.platform = Settings::Get("report_platform", "native");
        common.release = version;
        common.contexts = CollectContext(send_device_name);
        common.sdk = {reporter->client, "0.0.3"};
        common.user.email = Settings::Get("report_email", "user@example.com");
        common.tags.deviceUniqueIdentifier = Facts().id;
        common.extra = {"1", Facts().orientation};
        keeps_breadcrumbs = true;
    }
    // Without an endpoint too: running out of memory has to leave its mark.
    reporter->listener =
        Log::Listen([state = &*reporter](const LogLine& line) { HandleLog(*state, line); });
}

void SentrySdk::AddBreadcrumb(std::string message)
{
    if (!keeps_breadcrumbs)
        return;
    const auto now = Clock::Date();
    Sentry::Breadcrumb breadcrumb{DateText(now) + Milliseconds(now), std::move(message)};
    std::lock_guard hold(reporter->lock);
    std::swap(reporter->breadcrumbs[reporter->last_breadcrumb_pos], breadcrumb);
    reporter->last_breadcrumb_pos = (reporter->last_breadcrumb_pos + 1) % MAX_BREADCRUMBS;
    reporter->no_breadcrumbs = std::min(reporter->no_breadcrumbs + 1, MAX_BREADCRUMBS);
}

bool SentrySdk::CheckLastTimeWasMemoryError()
{
    std::error_code failure; // a mark that can't be removed warns again, which does no harm
    const bool marked = std::filesystem::exists(MemoryErrorMark(), failure);
    std::filesystem::remove(MemoryErrorMark(), failure);
    return marked;
}

std::string SentrySdk::LastSentErrorMessage()
{
    std::lock_guard hold(reporter->lock);
    return reporter->last_sent_error_message;
}

void SentrySdk::ClearLastSentErrorMessage()
{
    std::lock_guard hold(reporter->lock);
    reporter->last_sent_error_message.clear();
}
