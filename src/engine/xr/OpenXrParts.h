#pragma once
// What the sources OpenXr*.cpp share; nobody else sees OpenXR's own headers.
//
//     Runtime    the program's link to the headset's software; needs no GPU yet
//     Session    places, pictures and frames
//     Hands      poses, buttons, pulses
//
// A call that fails is logged once for each result, and the next frame runs. Only the constructors
// throw: NoHeadset.

#include <EGL/egl.h>
#include <EGL/eglext.h>

#define XR_USE_GRAPHICS_API_OPENGL_ES
#define XR_USE_PLATFORM_EGL
#include <openxr/openxr.h>
#include <openxr/openxr_platform.h>

#include "engine/xr/OpenXr.h"

namespace engine::openxr {

// OpenXR looks along -Z, the program along +Z.
inline Vector3 ToRoom(const XrVector3f& v)
{
    return {v.x, v.y, -v.z};
}
inline Quaternion ToRoom(const XrQuaternionf& q)
{
    return {q.w, -q.x, -q.y, q.z};
}

class Runtime {
public:
    explicit Runtime(bool even_simulated);
    ~Runtime();
    Runtime(const Runtime&) = delete;

    bool Ok(XrResult result, const char* call); // also notices when the headset is lost
    void Need(XrResult result, const char* call) const;
    XrPath Path(const std::string& text);

    XrInstance instance = XR_NULL_HANDLE;
    XrSystemId system = XR_NULL_SYSTEM_ID;
    std::string headset; // its name
    int width = 0, height = 0;
    std::vector<XrEnvironmentBlendMode> blends; // the best first
    bool knows_pico = false;
    bool lost = false;

private:
    void FindSystem(bool even_simulated);
};

class Hands {
public:
    Hands(Runtime& runtime, XrSession session);
    // As they are at that time in that space. Not held, nobody has them.
    void Latch(XrSpace room, XrTime time, bool held);
    void Pulse(int hand, float strength, float seconds);
    std::array<HandState, 2> states;

private:
    struct Hand {
        XrPath path = XR_NULL_PATH;
        XrSpace grip = XR_NULL_HANDLE, aim = XR_NULL_HANDLE;
    };
    XrAction Make(XrActionType type, const char* name, const char* shown);
    void Suggest();
    HandState Read(const Hand& hand, const HandState& last, XrSpace room, XrTime time);
    std::optional<XrPosef> Locate(XrSpace what, XrSpace room, XrTime time);

    Runtime& runtime;
    XrSession session;
    XrActionSet set = XR_NULL_HANDLE;
    XrAction trigger, squeeze, stick, primary, secondary, grip, aim, pulse;
    std::array<Hand, 2> hands;
};

class Session {
public:
    explicit Session(Runtime& runtime); // uses the GPU
    ~Session();
    Session(const Session&) = delete;

    void Begin();
    void End();
    bool Running() const { return running; }

    // Waits until the next picture is due, and gives the time at which it will be seen.
    std::optional<XrTime> BeginFrame();
    void EndFrame(XrEnvironmentBlendMode blend);
    bool Wanted() const { return wanted; } // somebody looks at this frame
    XrTime Time() const { return time; }

    void Latch(); // head and eyes; when the headset can't tell, they stay
    const HeadState& Head() const { return head; }
    std::vector<Vector3> Boundary();
    XrSpace Room() const { return room; }

private:
    struct Picture {
        XrSwapchain swapchain = XR_NULL_HANDLE;
        std::vector<uint32_t> textures;
        std::optional<uint32_t> acquired; // and not yet released: the texture's number
        bool ready = false;               // to be drawn to
        bool taken = false;               // in this frame
    };
    void MakeSpaces();
    void MakePicture(Picture& picture);
    void Take(int eye);

    Runtime& runtime;
    XrSession session = XR_NULL_HANDLE;
    XrSpace room = XR_NULL_HANDLE, view = XR_NULL_HANDLE;
    bool has_stage = false;
    std::array<Picture, 2> pictures;
    uint32_t framebuffer = 0;

    bool running = false, waited = false, begun = false, wanted = false, located = false;
    XrTime time = 0;
    HeadState head;
    std::array<XrView, 2> views{};

public:
    std::unique_ptr<Hands> hands;
};

} // namespace engine::openxr
