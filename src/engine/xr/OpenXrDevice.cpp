// What a headset goes through from the start to the end of the program, and what the program does
// about it.

#include <algorithm>
#include <cmath>
#include <deque>

#include "engine/frame/Drive.h"
#include "engine/frame/Frame.h"
#include "engine/frame/Steps.h"
#include "engine/gpu/Gl.h"
#include "engine/xr/OpenXrParts.h"

namespace engine {

namespace {

using openxr::Runtime, openxr::Session;

class OpenXrDevice;
OpenXrDevice* in_use = nullptr;

class OpenXrDevice : public Device {
public:
    explicit OpenXrDevice(bool even_simulated) : even_simulated(even_simulated)
    {
        Connect();
        Log::Info("The picture is in the headset: " + runtime->headset);
        Display::eyes.resize(2);
        Display::seen = false; // until somebody looks
        Frame::pace = [this] { return Pace(); };
        quitting = Frame::on_quit.Add([this] { Disconnect(); });
        in_use = this;
    }
    ~OpenXrDevice() override
    {
        in_use = nullptr;
        Frame::on_quit.Remove(quitting);
        Frame::pace = nullptr;
        Disconnect();
        Display::eyes.clear();
        Display::seen = true;
    }

    // The program has been built for a headset, which may come back.
    bool Present() const override { return true; }
    void Latch() override;
    HeadState Head() override { return session ? session->Head() : HeadState(); }
    HandState Hand(int index) override
    {
        return session ? session->hands->states.at(index) : HandState();
    }
    void Pulse(int hand, float strength, float seconds) override
    {
        if (session && focused)
            session->hands->Pulse(hand, strength, seconds);
    }
    std::vector<Vector3> Boundary() override
    {
        if (!session)
            return {};
        if (!boundary)
            boundary = session->Boundary();
        return *boundary;
    }
    void SetBlend(Blend mode) override { wanted_blend = mode; }
    Blend CurrentBlend() const override
    {
        // Glasses that add their light to the room's show it, too.
        return ChosenBlend() == XR_ENVIRONMENT_BLEND_MODE_OPAQUE ? Blend::Opaque : Blend::Alpha;
    }
    TargetInfo EyeTarget() const override
    {
        return {.width = width,
                .height = height,
                .depth_bits = 24,
                .samples = Gpu().samples,
                .srgb = true};
    }
    float EyeScale() const override { return 1; }

    void EndFrame()
    {
        if (session)
            session->EndFrame(ChosenBlend());
    }

private:
    double Pace();
    void Connect();
    void Disconnect();
    void CollectEvents();
    void TakeEvents();
    void Enter(XrSessionState state);
    void Lose();
    void SetFocused(bool on)
    {
        if (on)
            boundary.reset(); // the person may have drawn it meanwhile
        if (std::exchange(focused, on) != on)
            Frame::on_focus(on);
    }
    void SetPaused(bool on)
    {
        if (std::exchange(paused, on) != on)
            Frame::on_pause(on);
    }
    XrEnvironmentBlendMode ChosenBlend() const;

    const bool even_simulated;
    std::unique_ptr<Runtime> runtime; // none while the headset is lost
    std::unique_ptr<Session> session;
    int width = 0, height = 0;
    Event<>::Token quitting = 0;

    bool focused = false, paused = false;
    std::optional<XrTime> last_picture;   // when the last frame's was to be seen
    std::deque<XrEventDataBuffer> events; // not yet taken
    std::optional<XrTime> recentered;     // the room's middle is another one from then on
    // None: to be asked for. Whoever needs one asks in each frame while there is none, and some
    // runtimes complain each time.
    std::optional<std::vector<Vector3>> boundary;
    double next_attempt = 0;
    Blend wanted_blend = Blend::Opaque;
    mutable bool blend_refused = false;
};

constexpr double BETWEEN_ATTEMPTS = 5; // to find a lost headset; seconds

// After the cameras, whatever became of them.
const bool ENDS = AddHook(
    Hook::Cameras,
    [] {
        if (in_use)
            in_use->EndFrame();
    },
    20);

void OpenXrDevice::Connect()
{
    runtime = std::make_unique<Runtime>(even_simulated);
    try {
        session = std::make_unique<Session>(*runtime);
    } catch (...) {
        runtime.reset();
        throw;
    }
    width = runtime->width;
    height = runtime->height;
}

void OpenXrDevice::Disconnect()
{
    for (Eye& eye : Display::eyes)
        eye.take = nullptr;
    session.reset();
    runtime.reset();
    Display::seen = false;
    last_picture.reset();
    recentered.reset();
    boundary.reset();
    events.clear();
}

// ── Between two frames ──

double OpenXrDevice::Pace()
{
    EndFrame(); // of one that never ran
    TakeEvents();
    if (runtime && runtime->lost)
        Lose();
    if (!runtime && Clock::FrameTime() >= next_attempt) {
        next_attempt = Clock::FrameTime() + BETWEEN_ATTEMPTS;
        try {
            Connect();
            Log::Info("The headset is back.");
        } catch (const NoHeadset&) {
            // Nor was it there the last time.
        }
    }
    std::optional<XrTime> picture;
    if (session && session->Running())
        picture = session->BeginFrame();
    Display::seen = picture && session->Wanted();
    const auto last = std::exchange(last_picture, picture);
    // Times at which pictures are seen lie evenly, those of waking don't.
    if (picture && last)
        return std::max(double(*picture - *last) * 1e-9, 0.0);
    if (!picture && inner::ClockRuns())
        Clock::Sleep(std::clamp<double>(Clock::FrameTime() + Frame::FIXED_STEP - Clock::Now(), 0,
                                        Frame::FIXED_STEP));
    return std::max(Clock::Now() - Clock::FrameTime(), 0.0);
}

void OpenXrDevice::CollectEvents()
{
    while (runtime && !runtime->lost) {
        XrEventDataBuffer event{XR_TYPE_EVENT_DATA_BUFFER};
        const XrResult result = xrPollEvent(runtime->instance, &event);
        if (!runtime->Ok(result, "xrPollEvent") || result == XR_EVENT_UNAVAILABLE)
            return;
        if (event.type == XR_TYPE_EVENT_DATA_REFERENCE_SPACE_CHANGE_PENDING) {
            recentered =
                reinterpret_cast<const XrEventDataReferenceSpaceChangePending&>(event).changeTime;
            boundary.reset();
        } else {
            events.push_back(event);
        }
    }
}

// Only here: pausing and losing the focus save the person's work, which may take a while.
void OpenXrDevice::TakeEvents()
{
    CollectEvents();
    while (runtime && !runtime->lost && !events.empty()) {
        const XrEventDataBuffer event = events.front();
        events.pop_front();
        if (event.type == XR_TYPE_EVENT_DATA_SESSION_STATE_CHANGED)
            Enter(reinterpret_cast<const XrEventDataSessionStateChanged&>(event).state);
        else if (event.type == XR_TYPE_EVENT_DATA_INSTANCE_LOSS_PENDING)
            runtime->lost = true;
    }
}

void OpenXrDevice::Enter(XrSessionState state)
{
    // Anything but this: the person is elsewhere, though perhaps still looking.
    SetFocused(state == XR_SESSION_STATE_FOCUSED);
    switch (state) {
    case XR_SESSION_STATE_READY:
        session->Begin();
        SetPaused(false);
        break;
    case XR_SESSION_STATE_STOPPING:
        session->End();
        SetPaused(true);
        break;
    case XR_SESSION_STATE_EXITING:
        Frame::Quit();
        break;
    case XR_SESSION_STATE_LOSS_PENDING:
        runtime->lost = true;
        break;
    default:
        break;
    }
}

void OpenXrDevice::Lose()
{
    Log::Warning("The headset is lost. The program goes on, and looks for it every 5 seconds.");
    Disconnect();
    next_attempt = Clock::FrameTime() + BETWEEN_ATTEMPTS;
    SetFocused(false);
    SetPaused(true);
}

// ── Within a frame ──

void OpenXrDevice::Latch()
{
    if (!session)
        return;
    session->Latch();
    if (last_picture)
        session->hands->Latch(session->Room(), session->Time(), focused);
    else
        session->hands->states = {};
    // The room may have turned just now. A hand that jumps with it would draw a line across it.
    CollectEvents();
    if (recentered && last_picture && *last_picture >= *recentered) {
        recentered.reset();
        session->hands->states = {};
    }
    // What is made for one camera, such as shadows in corners, fits both eyes then.
    const Eye& eye = Display::eyes[0];
    if (auto camera = Camera::Main(); camera && eye.take)
        camera->field_of_view = glm::degrees(2 * std::atan((eye.up - eye.down) / 2));
}

XrEnvironmentBlendMode OpenXrDevice::ChosenBlend() const
{
    const auto wanted = wanted_blend == Blend::Alpha ? XR_ENVIRONMENT_BLEND_MODE_ALPHA_BLEND
                                                     : XR_ENVIRONMENT_BLEND_MODE_OPAQUE;
    if (!runtime || std::ranges::find(runtime->blends, wanted) != runtime->blends.end())
        return wanted;
    if (!std::exchange(blend_refused, true))
        Log::Info(wanted_blend == Blend::Alpha
                      ? "This headset can't show the real room behind the model."
                      : "This headset always shows the real room.");
    return runtime->blends.front();
}

} // namespace

std::unique_ptr<Device> MakeOpenXrDevice(bool even_simulated)
{
    const bool had_context = gl::IsUsed();
    try {
        return std::make_unique<OpenXrDevice>(even_simulated);
    } catch (const NoHeadset&) {
        if (!had_context)
            gl::GiveBack();
        throw;
    }
}

} // namespace engine
