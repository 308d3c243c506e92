// An OpenXR runtime whose headset does what a script says. It behaves as real ones for Linux do,
// down to their oddities, but reports each call that comes at the wrong time or with wrong values.

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <deque>
#include <functional>
#include <optional>
#include <thread>

#include <png.h>

#include "headset/runtime/Bindings.h"
#include "headset/runtime/Negotiation.h"
#include "headset/runtime/Script.h"

using nlohmann::json;

namespace {

constexpr int WIDTH = 400, HEIGHT = 440;
constexpr XrTime FRAME_TIME = 1'000'000'000 / 72;
constexpr std::array<const char*, 2> HANDS{"left", "right"};

struct Swapchain {
    static constexpr int IMAGES = 3;
    std::array<GLuint, IMAGES> textures{};
    int next = 0, acquired = -1, last = -1; // last: released, what the compositor shows
    bool waited = false;
    int released_in = -1; // that frame
};
struct Space {
    XrReferenceSpaceType type = XR_REFERENCE_SPACE_TYPE_VIEW;
    Pose offset;
    XrAction action = XR_NULL_HANDLE;
    int hand = 0;
};
struct Action {
    XrActionType type;
    bool attached = false;
};

struct Session {
    bool attached = false, running = false, ended_one = false, synced = false;
    XrSessionState state = XR_SESSION_STATE_UNKNOWN;
    bool waited = false, begun = false;
    int frame = 0;
    XrTime time = 0;
    std::array<XrView, 2> views{}; // as last told
    XrTime views_time = 0;
    XrSpace views_space = XR_NULL_HANDLE;
    std::vector<double> bounds; // as last told
};

struct Runtime {
    Script script;
    bool instance = false, asked_graphics = false;
    std::optional<Session> session;
    int frame = 0; // over all sessions
    EGLDisplay display = EGL_NO_DISPLAY;
    EGLContext context = EGL_NO_CONTEXT;
    Pose origin; // of the room, in what the script's places count from
    std::deque<XrEventDataBuffer> events;
    std::vector<std::string> paths{""};
    std::map<uint64_t, Swapchain> swapchains;
    std::map<uint64_t, Space> spaces;
    std::map<uint64_t, Action> actions;
    std::map<std::string, std::vector<std::pair<XrAction, std::string>>> bindings; // by profile
    uint64_t last_handle = 100;
    std::set<std::string> extensions;
};
Runtime& The()
{
    static auto* runtime = new Runtime; // outlives instances
    return *runtime;
}

template <class Handle>
Handle As(uint64_t number)
{
    return reinterpret_cast<Handle>(number);
}
template <class Handle>
uint64_t Number(Handle handle)
{
    return reinterpret_cast<uint64_t>(handle);
}

XrResult Fault(XrResult result, const std::string& what)
{
    The().script.Report({{"fault", what}, {"frame", The().frame}});
    return result;
}

// ── Poses ──

XrPosef Out(const Pose& pose)
{
    const glm::quat turn(pose.turn);
    const glm::vec3 at(pose.at);
    return {{turn.x, turn.y, turn.z, turn.w}, {at.x, at.y, at.z}};
}
Pose In(const XrPosef& pose)
{
    return {{pose.position.x, pose.position.y, pose.position.z},
            {pose.orientation.w, pose.orientation.x, pose.orientation.y, pose.orientation.z}};
}

std::optional<std::string> Bound(XrAction action, int hand)
{
    for (const auto& [bound, path] : The().bindings[The().script.profile])
        if (bound == action && path.starts_with(std::string("/user/hand/") + HANDS[hand]))
            return path.substr(std::strlen("/user/hand/"));
    return std::nullopt;
}
bool Held(int hand) // by a person who looks at the program
{
    return The().session && The().session->state == XR_SESSION_STATE_FOCUSED &&
           The().session->synced && The().script.hands[hand].tracked;
}

std::optional<Pose> Place(const Space& space) // none: not tracked
{
    Runtime& r = The();
    if (space.action) {
        const auto path = Bound(space.action, space.hand);
        if (!path || !Held(space.hand))
            return std::nullopt;
        const Script::Hand& hand = r.script.hands[space.hand];
        return (path->ends_with("aim/pose") ? hand.aim : hand.grip) * space.offset;
    }
    if (space.type == XR_REFERENCE_SPACE_TYPE_VIEW)
        return r.script.head * space.offset;
    constexpr double SITTING = 1.6; // where the head was at first
    const Pose local{{0, space.type == XR_REFERENCE_SPACE_TYPE_LOCAL ? SITTING : 0, 0}};
    return r.origin * local * space.offset;
}

// ── States ──

template <class Event>
void Send(const Event& event)
{
    XrEventDataBuffer buffer{XR_TYPE_EVENT_DATA_BUFFER};
    std::memcpy(static_cast<void*>(&buffer), &event, sizeof event);
    The().events.push_back(buffer);
}

void Enter(XrSessionState state)
{
    Session& session = *The().session;
    session.state = state;
    XrEventDataSessionStateChanged event{XR_TYPE_EVENT_DATA_SESSION_STATE_CHANGED};
    event.session = As<XrSession>(1);
    event.state = state;
    event.time = session.time;
    Send(event);
}

void GoOn() // towards what the script wants
{
    Runtime& r = The();
    r.script.Read(r.frame + 1);
    if (!r.session)
        return;
    Session& session = *r.session;
    for (;;) {
        const XrSessionState before = session.state;
        const Level wanted = r.script.level;
        if (before == XR_SESSION_STATE_UNKNOWN)
            Enter(XR_SESSION_STATE_IDLE);
        else if (before == XR_SESSION_STATE_IDLE && r.script.exiting)
            Enter(XR_SESSION_STATE_EXITING);
        else if (before == XR_SESSION_STATE_IDLE && wanted > Level::Idle)
            Enter(XR_SESSION_STATE_READY);
        else if (before == XR_SESSION_STATE_READY && session.running && session.ended_one)
            Enter(XR_SESSION_STATE_SYNCHRONIZED);
        else if (before == XR_SESSION_STATE_SYNCHRONIZED && wanted > Level::Synchronized)
            Enter(XR_SESSION_STATE_VISIBLE);
        else if (before == XR_SESSION_STATE_SYNCHRONIZED && wanted < Level::Synchronized)
            Enter(XR_SESSION_STATE_STOPPING);
        else if (before == XR_SESSION_STATE_VISIBLE && wanted > Level::Visible)
            Enter(XR_SESSION_STATE_FOCUSED);
        else if (before == XR_SESSION_STATE_VISIBLE && wanted < Level::Visible)
            Enter(XR_SESSION_STATE_SYNCHRONIZED);
        else if (before == XR_SESSION_STATE_FOCUSED && wanted < Level::Focused)
            Enter(XR_SESSION_STATE_VISIBLE);
        else
            return;
    }
}

XrResult Alive(const std::string& call)
{
    if (The().script.fail == call) {
        if (call == "EndFrame")
            The().session->begun = false;
        return XR_ERROR_RUNTIME_FAILURE;
    }
    const std::string& lost = The().script.lost;
    if (lost == "instance")
        return XR_ERROR_INSTANCE_LOST;
    if (lost == "session" && The().session)
        return XR_ERROR_SESSION_LOST;
    return XR_SUCCESS;
}
#define MUST_LIVE                                                                                  \
    if (const XrResult alive = Alive(__func__); alive != XR_SUCCESS)                               \
    return alive

template <class Item, class Value>
XrResult List(const std::vector<Value>& values, uint32_t room, uint32_t* count, Item* items,
              const std::function<void(Item&, const Value&)>& fill)
{
    *count = uint32_t(values.size());
    if (room == 0)
        return XR_SUCCESS;
    if (room < values.size())
        return XR_ERROR_SIZE_INSUFFICIENT;
    for (size_t i = 0; i < values.size(); i++)
        fill(items[i], values[i]);
    return XR_SUCCESS;
}

// ── Instance and system ──

XrResult XRAPI_CALL Extensions(const char*, uint32_t room, uint32_t* count,
                               XrExtensionProperties* items)
{
    The().script.Read(0);
    std::vector<std::string> names{"XR_MNDX_egl_enable", "XR_KHR_opengl_es_enable",
                                   "XR_KHR_opengl_enable"};
    std::erase(names, The().script.without);
    return List<XrExtensionProperties, std::string>(
        names, room, count, items, [](XrExtensionProperties& item, const std::string& name) {
            std::strncpy(item.extensionName, name.c_str(), XR_MAX_EXTENSION_NAME_SIZE - 1);
            item.extensionVersion = 1;
        });
}

XrResult XRAPI_CALL CreateInstance(const XrInstanceCreateInfo* info, XrInstance* instance)
{
    Runtime& r = The();
    r.script.Read(r.frame + 1);
    if (!r.script.present)
        return XR_ERROR_RUNTIME_FAILURE; // what real ones say without a headset
    if (r.instance)
        return Fault(XR_ERROR_LIMIT_REACHED, "a second instance");
    r.instance = true;
    r.asked_graphics = false;
    r.script.lost.clear();
    r.events.clear();
    r.extensions = {info->enabledExtensionNames,
                    info->enabledExtensionNames + info->enabledExtensionCount};
    *instance = As<XrInstance>(2);
    return XR_SUCCESS;
}

XrResult XRAPI_CALL DestroySession(XrSession)
{
    Runtime& r = The();
    if (eglGetCurrentContext() != r.context)
        Fault(XR_SUCCESS, "the program's context isn't current when the session goes");
    for (auto& [handle, swapchain] : r.swapchains)
        glDeleteTextures(Swapchain::IMAGES, swapchain.textures.data());
    r.swapchains.clear();
    r.spaces.clear();
    r.session.reset();
    return XR_SUCCESS;
}

XrResult XRAPI_CALL DestroyInstance(XrInstance)
{
    Runtime& r = The();
    if (r.session)
        DestroySession(nullptr);
    r.actions.clear();
    r.bindings.clear();
    r.instance = false;
    return XR_SUCCESS;
}

XrResult XRAPI_CALL InstanceProperties(XrInstance, XrInstanceProperties* properties)
{
    properties->runtimeVersion = XR_MAKE_VERSION(1, 0, 0);
    std::strcpy(properties->runtimeName, "Test headset");
    return XR_SUCCESS;
}

XrResult XRAPI_CALL GetSystem(XrInstance, const XrSystemGetInfo* info, XrSystemId* system)
{
    if (info->formFactor != XR_FORM_FACTOR_HEAD_MOUNTED_DISPLAY)
        return XR_ERROR_FORM_FACTOR_UNSUPPORTED;
    *system = 1;
    return XR_SUCCESS;
}

XrResult XRAPI_CALL SystemProperties(XrInstance, XrSystemId id, XrSystemProperties* properties)
{
    properties->systemId = id;
    std::strncpy(properties->systemName, The().script.system.c_str(), XR_MAX_SYSTEM_NAME_SIZE - 1);
    properties->graphicsProperties = {4096, 4096, XR_MIN_COMPOSITION_LAYERS_SUPPORTED};
    properties->trackingProperties = {true, true};
    return XR_SUCCESS;
}

XrResult XRAPI_CALL PollEvent(XrInstance, XrEventDataBuffer* event)
{
    MUST_LIVE;
    Runtime& r = The();
    GoOn();
    if (r.events.empty())
        return XR_EVENT_UNAVAILABLE;
    *event = r.events.front();
    r.events.pop_front();
    return XR_SUCCESS;
}

XrResult XRAPI_CALL StringToPath(XrInstance, const char* text, XrPath* path)
{
    auto& paths = The().paths;
    const auto found = std::find(paths.begin(), paths.end(), text);
    *path = XrPath(found - paths.begin());
    if (found == paths.end())
        paths.emplace_back(text);
    return XR_SUCCESS;
}
XrResult XRAPI_CALL PathToString(XrInstance, XrPath path, uint32_t room, uint32_t* count,
                                 char* text)
{
    const std::string& found = The().paths.at(path);
    *count = uint32_t(found.size() + 1);
    if (room >= *count)
        std::strcpy(text, found.c_str());
    return XR_SUCCESS;
}

XrResult XRAPI_CALL ViewConfigurations(XrInstance, XrSystemId, uint32_t room, uint32_t* count,
                                       XrViewConfigurationType* items)
{
    return List<XrViewConfigurationType, XrViewConfigurationType>(
        {XR_VIEW_CONFIGURATION_TYPE_PRIMARY_STEREO}, room, count, items,
        [](auto& item, const auto& type) { item = type; });
}
XrResult XRAPI_CALL ConfigurationProperties(XrInstance, XrSystemId, XrViewConfigurationType type,
                                            XrViewConfigurationProperties* properties)
{
    properties->viewConfigurationType = type;
    properties->fovMutable = false;
    return XR_SUCCESS;
}
XrResult XRAPI_CALL ConfigurationViews(XrInstance, XrSystemId, XrViewConfigurationType,
                                       uint32_t room, uint32_t* count,
                                       XrViewConfigurationView* items)
{
    return List<XrViewConfigurationView, int>(
        {0, 1}, room, count, items, [](XrViewConfigurationView& item, int) {
            item.recommendedImageRectWidth = WIDTH;
            item.recommendedImageRectHeight = HEIGHT;
            item.maxImageRectWidth = item.maxImageRectHeight = 4096;
            item.recommendedSwapchainSampleCount = item.maxSwapchainSampleCount = 1;
        });
}
XrResult XRAPI_CALL BlendModes(XrInstance, XrSystemId, XrViewConfigurationType, uint32_t room,
                               uint32_t* count, XrEnvironmentBlendMode* items)
{
    std::vector<XrEnvironmentBlendMode> modes;
    if (The().script.modes.contains("opaque"))
        modes.push_back(XR_ENVIRONMENT_BLEND_MODE_OPAQUE);
    if (The().script.modes.contains("alpha"))
        modes.push_back(XR_ENVIRONMENT_BLEND_MODE_ALPHA_BLEND);
    return List<XrEnvironmentBlendMode, XrEnvironmentBlendMode>(
        modes, room, count, items, [](auto& item, const auto& mode) { item = mode; });
}

template <class Requirements>
XrResult XRAPI_CALL GraphicsRequirements(XrInstance, XrSystemId, Requirements* needs)
{
    const bool embedded = needs->type == XR_TYPE_GRAPHICS_REQUIREMENTS_OPENGL_ES_KHR;
    needs->minApiVersionSupported = XR_MAKE_VERSION(embedded ? 3 : 4, 0, 0);
    needs->maxApiVersionSupported = XR_MAKE_VERSION(embedded ? 3 : 4, 2, 0);
    The().asked_graphics |= embedded;
    return XR_SUCCESS;
}

// ── Session ──

XrResult XRAPI_CALL CreateSession(XrInstance, const XrSessionCreateInfo* info, XrSession* session)
{
    Runtime& r = The();
    if (!r.asked_graphics)
        return Fault(XR_ERROR_GRAPHICS_REQUIREMENTS_CALL_MISSING,
                     "a session before the graphics requirements were asked for");
    if (!r.script.session)
        return XR_ERROR_RUNTIME_FAILURE;
    auto* binding = static_cast<const XrGraphicsBindingEGLMNDX*>(info->next);
    if (binding && binding->type == XrStructureType(XR_TYPE_GRAPHICS_BINDING_OPENGL_XLIB_KHR))
        binding = reinterpret_cast<const XrGraphicsBindingEGLMNDX*>(
            static_cast<const XrGraphicsBindingOpenGLXlibKHR*>(info->next)->xDisplay);
    if (!binding || binding->type != XR_TYPE_GRAPHICS_BINDING_EGL_MNDX || !binding->context ||
        !binding->getProcAddress)
        return Fault(XR_ERROR_GRAPHICS_DEVICE_INVALID, "a session without the program's graphics");
    r.display = binding->display;
    r.context = binding->context;
    eglMakeCurrent(r.display, EGL_NO_SURFACE, EGL_NO_SURFACE, r.context);
    r.session.emplace();
    r.session->time = XrTime(r.frame + 100) * FRAME_TIME;
    *session = As<XrSession>(1);
    GoOn();
    return XR_SUCCESS;
}

XrResult XRAPI_CALL BeginSession(XrSession, const XrSessionBeginInfo*)
{
    MUST_LIVE;
    Session& session = *The().session;
    if (session.state != XR_SESSION_STATE_READY)
        return Fault(XR_ERROR_SESSION_NOT_READY, "a session begins before it is ready");
    session.running = true;
    session.ended_one = false;
    return XR_SUCCESS;
}
XrResult XRAPI_CALL EndSession(XrSession)
{
    MUST_LIVE;
    Session& session = *The().session;
    if (session.state != XR_SESSION_STATE_STOPPING)
        return Fault(XR_ERROR_SESSION_NOT_STOPPING, "a session ends without being asked to");
    session.running = session.synced = false;
    Enter(XR_SESSION_STATE_IDLE);
    return XR_SUCCESS;
}
XrResult XRAPI_CALL RequestExit(XrSession)
{
    The().script.exiting = true;
    The().script.level = Level::Idle;
    return XR_SUCCESS;
}

XrResult XRAPI_CALL ReferenceSpaces(XrSession, uint32_t room, uint32_t* count,
                                    XrReferenceSpaceType* items)
{
    MUST_LIVE;
    std::vector<XrReferenceSpaceType> types{XR_REFERENCE_SPACE_TYPE_VIEW,
                                            XR_REFERENCE_SPACE_TYPE_LOCAL};
    if (The().script.stage)
        types.push_back(XR_REFERENCE_SPACE_TYPE_STAGE);
    return List<XrReferenceSpaceType, XrReferenceSpaceType>(
        types, room, count, items, [](auto& item, const auto& type) { item = type; });
}
XrResult XRAPI_CALL CreateReferenceSpace(XrSession, const XrReferenceSpaceCreateInfo* info,
                                         XrSpace* space)
{
    MUST_LIVE;
    if (info->referenceSpaceType == XR_REFERENCE_SPACE_TYPE_STAGE && !The().script.stage)
        return Fault(XR_ERROR_REFERENCE_SPACE_UNSUPPORTED, "a space that isn't offered");
    The().spaces[++The().last_handle] = {info->referenceSpaceType, In(info->poseInReferenceSpace)};
    *space = As<XrSpace>(The().last_handle);
    return XR_SUCCESS;
}
XrResult XRAPI_CALL CreateActionSpace(XrSession, const XrActionSpaceCreateInfo* info,
                                      XrSpace* space)
{
    MUST_LIVE;
    Space made{.offset = In(info->poseInActionSpace), .action = info->action};
    made.hand = The().paths.at(info->subactionPath).ends_with("right");
    The().spaces[++The().last_handle] = made;
    *space = As<XrSpace>(The().last_handle);
    return XR_SUCCESS;
}
XrResult XRAPI_CALL DestroySpace(XrSpace space)
{
    The().spaces.erase(Number(space));
    return XR_SUCCESS;
}
XrResult XRAPI_CALL BoundsRect(XrSession, XrReferenceSpaceType type, XrExtent2Df* bounds)
{
    MUST_LIVE;
    const auto& size = The().script.bounds;
    The().script.Report({{"bounds", size}});
    if (type != XR_REFERENCE_SPACE_TYPE_STAGE || size.size() != 2) {
        *bounds = {0, 0};
        return XR_SPACE_BOUNDS_UNAVAILABLE;
    }
    *bounds = {float(size[0]), float(size[1])};
    return XR_SUCCESS;
}

XrResult XRAPI_CALL LocateSpace(XrSpace space, XrSpace base, XrTime time, XrSpaceLocation* location)
{
    MUST_LIVE;
    Runtime& r = The();
    if (r.session->begun && time != r.session->time)
        Fault(XR_SUCCESS, "a pose for another time than the picture's");
    const auto place = Place(r.spaces.at(Number(space))), from = Place(r.spaces.at(Number(base)));
    location->locationFlags = 0;
    location->pose = {}; // no rotation at all: nobody may read it
    if (!place || !from)
        return XR_SUCCESS;
    location->locationFlags =
        XR_SPACE_LOCATION_POSITION_VALID_BIT | XR_SPACE_LOCATION_ORIENTATION_VALID_BIT |
        XR_SPACE_LOCATION_POSITION_TRACKED_BIT | XR_SPACE_LOCATION_ORIENTATION_TRACKED_BIT;
    location->pose = Out(from->Inverse() * *place);
    return XR_SUCCESS;
}

XrResult XRAPI_CALL LocateViews(XrSession, const XrViewLocateInfo* info, XrViewState* state,
                                uint32_t room, uint32_t* count, XrView* views)
{
    MUST_LIVE;
    Session& session = *The().session;
    *count = 2;
    if (room < 2)
        return room ? XR_ERROR_SIZE_INSUFFICIENT : XR_SUCCESS;
    if (info->displayTime != session.time)
        Fault(XR_SUCCESS, "views for another time than the picture's");
    const Pose from = *Place(The().spaces.at(Number(info->space)));
    const double turned_out = glm::radians(5.0);
    for (int eye : {0, 1}) {
        const double side = eye == 0 ? 1 : -1;
        const Pose in_head{{-0.032 * side, 0, 0},
                           glm::angleAxis(turned_out * side, glm::dvec3(0, 1, 0))};
        views[eye].pose = Out(from.Inverse() * The().script.head * in_head);
        views[eye].fov = {eye == 0 ? -0.9f : -0.7f, eye == 0 ? 0.7f : 0.9f, 0.75f, -0.85f};
        session.views[eye] = views[eye];
    }
    session.views_time = info->displayTime;
    session.views_space = info->space;
    state->viewStateFlags = XR_VIEW_STATE_POSITION_VALID_BIT | XR_VIEW_STATE_ORIENTATION_VALID_BIT |
                            XR_VIEW_STATE_POSITION_TRACKED_BIT |
                            XR_VIEW_STATE_ORIENTATION_TRACKED_BIT;
    return XR_SUCCESS;
}

// ── Pictures ──

constexpr std::array<int64_t, 3> FORMATS{0x805B /* GL_RGBA16 */, GL_SRGB8_ALPHA8, GL_RGBA8};

XrResult XRAPI_CALL SwapchainFormats(XrSession, uint32_t room, uint32_t* count, int64_t* items)
{
    MUST_LIVE;
    return List<int64_t, int64_t>({FORMATS.begin(), FORMATS.end()}, room, count, items,
                                  [](int64_t& item, const int64_t& format) { item = format; });
}
XrResult XRAPI_CALL CreateSwapchain(XrSession, const XrSwapchainCreateInfo* info,
                                    XrSwapchain* swapchain)
{
    MUST_LIVE;
    Runtime& r = The();
    if (info->format != GL_SRGB8_ALPHA8 || info->sampleCount != 1 || info->arraySize != 1 ||
        info->faceCount != 1 || info->mipCount != 1)
        return Fault(XR_ERROR_SWAPCHAIN_FORMAT_UNSUPPORTED, "pictures of an unexpected kind");
    eglMakeCurrent(r.display, EGL_NO_SURFACE, EGL_NO_SURFACE, r.context);
    Swapchain made;
    glGenTextures(Swapchain::IMAGES, made.textures.data());
    for (GLuint texture : made.textures) {
        glBindTexture(GL_TEXTURE_2D, texture);
        glTexStorage2D(GL_TEXTURE_2D, 1, GL_SRGB8_ALPHA8, GLsizei(info->width),
                       GLsizei(info->height));
    }
    glBindTexture(GL_TEXTURE_2D, 0);
    r.swapchains[++r.last_handle] = made;
    *swapchain = As<XrSwapchain>(r.last_handle);
    return XR_SUCCESS;
}
XrResult XRAPI_CALL DestroySwapchain(XrSwapchain swapchain)
{
    Swapchain& old = The().swapchains.at(Number(swapchain));
    glDeleteTextures(Swapchain::IMAGES, old.textures.data());
    The().swapchains.erase(Number(swapchain));
    return XR_SUCCESS;
}
XrResult XRAPI_CALL SwapchainImages(XrSwapchain swapchain, uint32_t room, uint32_t* count,
                                    XrSwapchainImageBaseHeader* images)
{
    MUST_LIVE;
    const auto& textures = The().swapchains.at(Number(swapchain)).textures;
    return List<XrSwapchainImageOpenGLESKHR, GLuint>(
        {textures.begin(), textures.end()}, room, count,
        reinterpret_cast<XrSwapchainImageOpenGLESKHR*>(images),
        [](XrSwapchainImageOpenGLESKHR& image, const GLuint& texture) { image.image = texture; });
}
XrResult XRAPI_CALL AcquireImage(XrSwapchain swapchain, const XrSwapchainImageAcquireInfo*,
                                 uint32_t* index)
{
    MUST_LIVE;
    Swapchain& chain = The().swapchains.at(Number(swapchain));
    if (chain.acquired >= 0)
        return Fault(XR_ERROR_CALL_ORDER_INVALID, "an image is taken before the last was released");
    chain.acquired = std::exchange(chain.next, (chain.next + 1) % Swapchain::IMAGES);
    chain.waited = false;
    *index = uint32_t(chain.acquired);
    return XR_SUCCESS;
}
XrResult XRAPI_CALL WaitImage(XrSwapchain swapchain, const XrSwapchainImageWaitInfo*)
{
    MUST_LIVE;
    Swapchain& chain = The().swapchains.at(Number(swapchain));
    if (chain.acquired < 0 || std::exchange(chain.waited, true))
        return Fault(XR_ERROR_CALL_ORDER_INVALID, "a wait for no image");
    return XR_SUCCESS;
}
XrResult XRAPI_CALL ReleaseImage(XrSwapchain swapchain, const XrSwapchainImageReleaseInfo*)
{
    MUST_LIVE;
    Swapchain& chain = The().swapchains.at(Number(swapchain));
    if (!chain.waited)
        return Fault(XR_ERROR_CALL_ORDER_INVALID, "an image is released that nobody waited for");
    chain.last = std::exchange(chain.acquired, -1);
    chain.waited = false;
    chain.released_in = The().frame;
    return XR_SUCCESS;
}

void Save(const Swapchain& chain, const std::string& file)
{
    GLint before = 0;
    glGetIntegerv(GL_READ_FRAMEBUFFER_BINDING, &before);
    GLuint framebuffer = 0;
    glGenFramebuffers(1, &framebuffer);
    glBindFramebuffer(GL_READ_FRAMEBUFFER, framebuffer);
    glFramebufferTexture2D(GL_READ_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D,
                           chain.textures[chain.last], 0);
    std::vector<uint8_t> pixels(size_t(WIDTH) * HEIGHT * 4);
    glReadPixels(0, 0, WIDTH, HEIGHT, GL_RGBA, GL_UNSIGNED_BYTE, pixels.data());
    glBindFramebuffer(GL_READ_FRAMEBUFFER, before);
    glDeleteFramebuffers(1, &framebuffer);

    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = WIDTH;
    image.height = HEIGHT;
    image.format = PNG_FORMAT_RGBA;
    if (!png_image_write_to_file(&image, file.c_str(), 0, pixels.data(), -WIDTH * 4, nullptr))
        Fault(XR_SUCCESS, "the test can't write " + file);
}

XrResult XRAPI_CALL WaitFrame(XrSession, const XrFrameWaitInfo*, XrFrameState* state)
{
    MUST_LIVE;
    Runtime& r = The();
    Session& session = *r.session;
    if (!session.running)
        return Fault(XR_ERROR_SESSION_NOT_RUNNING, "a wait for a frame outside a session");
    if (session.waited) // real ones hang for ever
        return Fault(XR_ERROR_CALL_ORDER_INVALID, "a second wait before the frame began");
    session.waited = true;
    r.frame++;
    r.script.Read(r.frame);
    session.time += FRAME_TIME;
    if (r.script.real_time) {
        // The next picture that can still be in time.
        const auto now = std::chrono::steady_clock::now().time_since_epoch();
        const XrTime earliest = std::chrono::nanoseconds(now).count();
        session.time = std::max(session.time, (earliest / FRAME_TIME + 1) * FRAME_TIME);
        std::this_thread::sleep_for(std::chrono::nanoseconds(session.time - FRAME_TIME - earliest));
    }
    if (std::exchange(session.bounds, r.script.bounds) != r.script.bounds)
        r.script.recenterings.push_back(r.origin); // a new boundary comes with the same event
    for (const Pose& place : std::exchange(r.script.recenterings, {})) {
        r.origin = place;
        XrEventDataReferenceSpaceChangePending event{
            XR_TYPE_EVENT_DATA_REFERENCE_SPACE_CHANGE_PENDING};
        event.session = As<XrSession>(1);
        event.referenceSpaceType = XR_REFERENCE_SPACE_TYPE_STAGE;
        event.changeTime = session.time;
        event.poseInPreviousSpace.orientation.w = 1;
        Send(event);
    }
    state->predictedDisplayTime = session.time;
    state->predictedDisplayPeriod = FRAME_TIME;
    state->shouldRender = r.script.render && session.state >= XR_SESSION_STATE_VISIBLE &&
                          session.state <= XR_SESSION_STATE_FOCUSED;
    return XR_SUCCESS;
}
XrResult XRAPI_CALL BeginFrame(XrSession, const XrFrameBeginInfo*)
{
    MUST_LIVE;
    Session& session = *The().session;
    if (!std::exchange(session.waited, false))
        return Fault(XR_ERROR_CALL_ORDER_INVALID, "a frame begins without a wait");
    if (std::exchange(session.begun, true))
        Fault(XR_SUCCESS, "a frame begins before the last one ended");
    return XR_SUCCESS;
}

void CheckLayer(const XrCompositionLayerBaseHeader& header)
{
    Runtime& r = The();
    const Session& session = *r.session;
    if (header.type != XR_TYPE_COMPOSITION_LAYER_PROJECTION) {
        Fault(XR_SUCCESS, "a layer of another kind");
        return;
    }
    const auto& layer = reinterpret_cast<const XrCompositionLayerProjection&>(header);
    if (layer.viewCount != 2 || session.views_time != session.time ||
        layer.space != session.views_space) {
        Fault(XR_SUCCESS, "a layer whose views were not located for it");
        return;
    }
    for (int eye : {0, 1}) {
        const XrCompositionLayerProjectionView& view = layer.views[eye];
        if (std::memcmp(&view.pose, &session.views[eye].pose, sizeof view.pose) != 0 ||
            std::memcmp(&view.fov, &session.views[eye].fov, sizeof view.fov) != 0)
            Fault(XR_SUCCESS, "an eye is shown from elsewhere than it was located");
        const Swapchain& chain = r.swapchains.at(Number(view.subImage.swapchain));
        if (chain.released_in != r.frame || chain.acquired >= 0)
            Fault(XR_SUCCESS, "an eye without a picture of this frame");
        else if (!r.script.save.empty())
            Save(chain, r.script.save + "-" + HANDS[eye] + ".png");
    }
    r.script.save.clear();
}

XrResult XRAPI_CALL EndFrame(XrSession, const XrFrameEndInfo* info)
{
    MUST_LIVE;
    Runtime& r = The();
    Session& session = *r.session;
    eglMakeCurrent(r.display, EGL_NO_SURFACE, EGL_NO_SURFACE, r.context);
    if (!std::exchange(session.begun, false))
        return Fault(XR_ERROR_CALL_ORDER_INVALID, "a frame ends that hasn't begun");
    if (info->displayTime != session.time)
        return Fault(XR_ERROR_TIME_INVALID, "a frame for another time");
    const bool offered = (info->environmentBlendMode == XR_ENVIRONMENT_BLEND_MODE_OPAQUE &&
                          r.script.modes.contains("opaque")) ||
                         (info->environmentBlendMode == XR_ENVIRONMENT_BLEND_MODE_ALPHA_BLEND &&
                          r.script.modes.contains("alpha"));
    if (!offered)
        return Fault(XR_ERROR_ENVIRONMENT_BLEND_MODE_UNSUPPORTED, "a way to blend not offered");
    for (const auto& [handle, chain] : r.swapchains)
        if (chain.acquired >= 0 && r.script.fail.empty())
            Fault(XR_SUCCESS, "an image wasn't released when the frame ended");
    bool shows_room = false;
    for (uint32_t i = 0; i < info->layerCount; i++) {
        CheckLayer(*info->layers[i]);
        shows_room |= (info->layers[i]->layerFlags &
                       XR_COMPOSITION_LAYER_BLEND_TEXTURE_SOURCE_ALPHA_BIT) != 0;
    }
    r.script.Report({{"frame", r.frame},
                     {"layers", info->layerCount},
                     {"blend", int(info->environmentBlendMode)},
                     {"alpha", shows_room}});
    session.ended_one = true;
    return XR_SUCCESS;
}

// ── Hands ──

// What the controllers have, without the hand; an "l:" or "r:" before it: only that one.
const std::map<std::string, std::string>& Profiles()
{
    static const std::map<std::string, std::string> profiles{
        {"khr/simple_controller", "select/click menu/click"},
        {"oculus/touch_controller",
         "l:x/click l:y/click l:menu/click r:a/click r:b/click squeeze/value trigger/value "
         "trigger/touch thumbstick thumbstick/click thumbstick/touch"},
        {"valve/index_controller",
         "a/click b/click squeeze/value squeeze/force trigger/value trigger/click thumbstick "
         "thumbstick/click trackpad trackpad/force trackpad/touch"},
        {"htc/vive_controller",
         "squeeze/click menu/click trigger/value trigger/click trackpad trackpad/click "
         "trackpad/touch"},
        {"microsoft/motion_controller",
         "menu/click squeeze/click trigger/value thumbstick thumbstick/click trackpad "
         "trackpad/click trackpad/touch"}};
    return profiles;
}

bool Has(const std::string& profile, const std::string& path)
{
    const bool left = path.starts_with("/user/hand/left/");
    if (!left && !path.starts_with("/user/hand/right/"))
        return false;
    std::string rest = path.substr(left ? 16 : 17);
    if (rest == "input/grip/pose" || rest == "input/aim/pose" || rest == "output/haptic")
        return true;
    if (!rest.starts_with("input/"))
        return false;
    rest = rest.substr(6);
    const std::string all = " " + Profiles().at(profile) + " ";
    return all.find(" " + rest + " ") != all.npos ||
           all.find((left ? " l:" : " r:") + rest + " ") != all.npos;
}

XrResult XRAPI_CALL CreateActionSet(XrInstance, const XrActionSetCreateInfo*, XrActionSet* set)
{
    *set = As<XrActionSet>(++The().last_handle);
    return XR_SUCCESS;
}
XrResult XRAPI_CALL CreateAction(XrActionSet, const XrActionCreateInfo* info, XrAction* action)
{
    The().actions[++The().last_handle] = {info->actionType};
    *action = As<XrAction>(The().last_handle);
    return XR_SUCCESS;
}
XrResult XRAPI_CALL Suggest(XrInstance, const XrInteractionProfileSuggestedBinding* suggested)
{
    Runtime& r = The();
    if (r.session && r.session->attached)
        return Fault(XR_ERROR_ACTIONSETS_ALREADY_ATTACHED, "a suggestion after the attachment");
    const std::string profile =
        r.paths.at(suggested->interactionProfile).substr(std::strlen("/interaction_profiles/"));
    if (!Profiles().contains(profile))
        return XR_ERROR_PATH_UNSUPPORTED;
    std::vector<std::pair<XrAction, std::string>> bindings;
    for (uint32_t i = 0; i < suggested->countSuggestedBindings; i++) {
        const XrActionSuggestedBinding& one = suggested->suggestedBindings[i];
        if (!Has(profile, r.paths.at(one.binding)))
            return Fault(XR_ERROR_PATH_UNSUPPORTED, profile + " has no " + r.paths.at(one.binding));
        bindings.emplace_back(one.action, r.paths.at(one.binding));
    }
    r.bindings[profile] = std::move(bindings);
    return XR_SUCCESS;
}
XrResult XRAPI_CALL Attach(XrSession, const XrSessionActionSetsAttachInfo*)
{
    MUST_LIVE;
    if (std::exchange(The().session->attached, true))
        return Fault(XR_ERROR_ACTIONSETS_ALREADY_ATTACHED, "a second attachment");
    return XR_SUCCESS;
}
XrResult XRAPI_CALL SyncActions(XrSession, const XrActionsSyncInfo*)
{
    MUST_LIVE;
    Session& session = *The().session;
    if (!session.attached)
        return Fault(XR_ERROR_ACTIONSET_NOT_ATTACHED, "actions that aren't attached");
    session.synced = session.state == XR_SESSION_STATE_FOCUSED;
    return session.synced ? XR_SUCCESS : XR_SESSION_NOT_FOCUSED;
}

double Input(const std::string& path) // "left/input/trigger/value"
{
    std::string short_path = path;
    short_path.erase(short_path.find("input/"), 6);
    const auto& inputs = The().script.inputs;
    const auto found = inputs.find(short_path);
    return found == inputs.end() ? 0 : found->second;
}
template <class State>
std::optional<std::string> Active(const XrActionStateGetInfo* info, State* state, XrActionType type)
{
    Runtime& r = The();
    if (r.actions.at(Number(info->action)).type != type)
        Fault(XR_SUCCESS, "an action is read as another kind");
    const int hand = r.paths.at(info->subactionPath).ends_with("right");
    const auto path = Bound(info->action, hand);
    state->isActive = path && Held(hand);
    state->currentState = {};
    return state->isActive ? path : std::nullopt;
}
XrResult XRAPI_CALL StateFloat(XrSession, const XrActionStateGetInfo* info, XrActionStateFloat* s)
{
    MUST_LIVE;
    if (const auto path = Active(info, s, XR_ACTION_TYPE_FLOAT_INPUT))
        s->currentState = float(Input(*path));
    return XR_SUCCESS;
}
XrResult XRAPI_CALL StateBoolean(XrSession, const XrActionStateGetInfo* info,
                                 XrActionStateBoolean* s)
{
    MUST_LIVE;
    constexpr double SWITCHES = 0.7; // without any play
    if (const auto path = Active(info, s, XR_ACTION_TYPE_BOOLEAN_INPUT))
        s->currentState = Input(*path) >= SWITCHES;
    return XR_SUCCESS;
}
XrResult XRAPI_CALL StateVector(XrSession, const XrActionStateGetInfo* info,
                                XrActionStateVector2f* s)
{
    MUST_LIVE;
    if (const auto path = Active(info, s, XR_ACTION_TYPE_VECTOR2F_INPUT))
        s->currentState = {float(Input(*path + "/x")), float(Input(*path + "/y"))};
    return XR_SUCCESS;
}
XrResult XRAPI_CALL StatePose(XrSession, const XrActionStateGetInfo* info, XrActionStatePose* s)
{
    MUST_LIVE;
    const int hand = The().paths.at(info->subactionPath).ends_with("right");
    s->isActive = Bound(info->action, hand) && Held(hand);
    return XR_SUCCESS;
}
XrResult XRAPI_CALL Haptic(XrSession, const XrHapticActionInfo* info, const XrHapticBaseHeader* how)
{
    MUST_LIVE;
    const auto& pulse = reinterpret_cast<const XrHapticVibration&>(*how);
    if (!(pulse.amplitude >= 0 && pulse.amplitude <= 1) || pulse.duration <= 0)
        return Fault(XR_ERROR_VALIDATION_FAILURE, "a pulse of no possible strength or length");
    const int hand = The().paths.at(info->subactionPath).ends_with("right");
    The().script.Report({{"pulse", HANDS[hand]},
                         {"strength", pulse.amplitude},
                         {"seconds", double(pulse.duration) * 1e-9}});
    return XR_SUCCESS;
}

template <class...>
XrResult XRAPI_CALL Destroyed(void*)
{
    return XR_SUCCESS;
}

XrResult XRAPI_CALL GetFunction(XrInstance, const char* name, PFN_xrVoidFunction* function)
{
#define FUNCTION(name, own) {#name, reinterpret_cast<PFN_xrVoidFunction>(own)}
    static const std::map<std::string, PFN_xrVoidFunction> functions{
        FUNCTION(xrGetInstanceProcAddr, GetFunction),
        FUNCTION(xrEnumerateInstanceExtensionProperties, Extensions),
        FUNCTION(xrCreateInstance, CreateInstance),
        FUNCTION(xrDestroyInstance, DestroyInstance),
        FUNCTION(xrGetInstanceProperties, InstanceProperties),
        FUNCTION(xrGetSystem, GetSystem),
        FUNCTION(xrGetSystemProperties, SystemProperties),
        FUNCTION(xrPollEvent, PollEvent),
        FUNCTION(xrStringToPath, StringToPath),
        FUNCTION(xrPathToString, PathToString),
        FUNCTION(xrEnumerateViewConfigurations, ViewConfigurations),
        FUNCTION(xrGetViewConfigurationProperties, ConfigurationProperties),
        FUNCTION(xrEnumerateViewConfigurationViews, ConfigurationViews),
        FUNCTION(xrEnumerateEnvironmentBlendModes, BlendModes),
        FUNCTION(xrGetOpenGLESGraphicsRequirementsKHR,
                 GraphicsRequirements<XrGraphicsRequirementsOpenGLESKHR>),
        FUNCTION(xrGetOpenGLGraphicsRequirementsKHR,
                 GraphicsRequirements<XrGraphicsRequirementsOpenGLKHR>),
        FUNCTION(xrCreateSession, CreateSession),
        FUNCTION(xrDestroySession, DestroySession),
        FUNCTION(xrBeginSession, BeginSession),
        FUNCTION(xrEndSession, EndSession),
        FUNCTION(xrRequestExitSession, RequestExit),
        FUNCTION(xrEnumerateReferenceSpaces, ReferenceSpaces),
        FUNCTION(xrCreateReferenceSpace, CreateReferenceSpace),
        FUNCTION(xrCreateActionSpace, CreateActionSpace),
        FUNCTION(xrDestroySpace, DestroySpace),
        FUNCTION(xrGetReferenceSpaceBoundsRect, BoundsRect),
        FUNCTION(xrLocateSpace, LocateSpace),
        FUNCTION(xrLocateViews, LocateViews),
        FUNCTION(xrEnumerateSwapchainFormats, SwapchainFormats),
        FUNCTION(xrCreateSwapchain, CreateSwapchain),
        FUNCTION(xrDestroySwapchain, DestroySwapchain),
        FUNCTION(xrEnumerateSwapchainImages, SwapchainImages),
        FUNCTION(xrAcquireSwapchainImage, AcquireImage),
        FUNCTION(xrWaitSwapchainImage, WaitImage),
        FUNCTION(xrReleaseSwapchainImage, ReleaseImage),
        FUNCTION(xrWaitFrame, WaitFrame),
        FUNCTION(xrBeginFrame, BeginFrame),
        FUNCTION(xrEndFrame, EndFrame),
        FUNCTION(xrCreateActionSet, CreateActionSet),
        FUNCTION(xrDestroyActionSet, Destroyed<>),
        FUNCTION(xrCreateAction, CreateAction),
        FUNCTION(xrDestroyAction, Destroyed<>),
        FUNCTION(xrSuggestInteractionProfileBindings, Suggest),
        FUNCTION(xrAttachSessionActionSets, Attach),
        FUNCTION(xrSyncActions, SyncActions),
        FUNCTION(xrGetActionStateFloat, StateFloat),
        FUNCTION(xrGetActionStateBoolean, StateBoolean),
        FUNCTION(xrGetActionStateVector2f, StateVector),
        FUNCTION(xrGetActionStatePose, StatePose),
        FUNCTION(xrApplyHapticFeedback, Haptic),
    };
    const auto found = functions.find(name);
    *function = found == functions.end() ? nullptr : found->second;
    return *function ? XR_SUCCESS : XR_ERROR_FUNCTION_UNSUPPORTED;
}

} // namespace

FOR_THE_LOADER XrResult XRAPI_CALL xrNegotiateLoaderRuntimeInterface(const LoaderInfo*,
                                                                     RuntimeRequest* request)
{
    request->interface = 1;
    request->api = XR_CURRENT_API_VERSION;
    request->get_function = GetFunction;
    return XR_SUCCESS;
}
