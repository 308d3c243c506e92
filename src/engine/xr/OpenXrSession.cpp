/*
 * Runs one OpenXR session on the current EGL context: its spaces, a swapchain for each eye, the
 * hands and the frame cycle. A frame goes BeginFrame, Latch, Take for each eye, EndFrame.
 * BeginFrame waits for the display time, Latch finds head and eyes for that time and gives the
 * eyes to Display, Take copies a drawn picture into the swapchain, and EndFrame submits both. The
 * flags begun, located and taken carry success from step to step, so after a failure the later
 * steps do nothing or the frame ends without a picture.
 */
#include <algorithm>
#include <cmath>

#include "engine/gpu/Gl.h"
#include "engine/xr/OpenXrParts.h"

namespace engine::openxr {

namespace {

// Extension functions have to be looked up by name through the instance. The cast isn't checked,
// so Function must be the very type that belongs to the name.
template <class Function>
Function Find(const Runtime& runtime, const char* name)
{
    PFN_xrVoidFunction found = nullptr;
    runtime.Need(xrGetInstanceProcAddr(runtime.instance, name, &found), name);
    return reinterpret_cast<Function>(found);
}

} // namespace

Session::Session(Runtime& runtime) : runtime(runtime)
{
    gl::Use();
    // Runtimes refuse a session before they have been asked this.
    XrGraphicsRequirementsOpenGLESKHR needs{XR_TYPE_GRAPHICS_REQUIREMENTS_OPENGL_ES_KHR};
    runtime.Need(Find<PFN_xrGetOpenGLESGraphicsRequirementsKHR>(
                     runtime, "xrGetOpenGLESGraphicsRequirementsKHR")(runtime.instance,
                                                                      runtime.system, &needs),
                 "xrGetOpenGLESGraphicsRequirementsKHR");
    XrGraphicsBindingEGLMNDX graphics{XR_TYPE_GRAPHICS_BINDING_EGL_MNDX};
    graphics.getProcAddress = eglGetProcAddress;
    // The session binds to the display and context current on this thread, so the engine's context
    // has to be current here.
    graphics.display = eglGetCurrentDisplay();
    graphics.config = EGL_NO_CONFIG_KHR;
    graphics.context = eglGetCurrentContext();
    XrSessionCreateInfo info{XR_TYPE_SESSION_CREATE_INFO};
    info.next = &graphics;
    info.systemId = runtime.system;
    runtime.Need(xrCreateSession(runtime.instance, &info, &session), "xrCreateSession");
    try {
        // The runtime may recommend more than a texture can hold. Each side is cut by itself,
        // 5000x3000 with a limit of 4096 becoming 4096x3000, and the result is stored in runtime
        // because MakePicture, Take and EndFrame all use that size.
        GLint most = 0;
        glGetIntegerv(GL_MAX_TEXTURE_SIZE, &most);
        runtime.width = std::min(runtime.width, int(most));
        runtime.height = std::min(runtime.height, int(most));
        MakeSpaces();
        for (Picture& picture : pictures)
            MakePicture(picture);
        hands = std::make_unique<Hands>(runtime, session);
    } catch (...) {
        xrDestroySession(session);
        throw;
    }
    glGenFramebuffers(1, &framebuffer);
    Display::SetSize(runtime.width, runtime.height);
}

Session::~Session()
{
    glDeleteFramebuffers(1, &framebuffer);
    xrDestroySession(session); // and all that was made in it
}

void Session::MakeSpaces()
{
    uint32_t count = 0;
    runtime.Need(xrEnumerateReferenceSpaces(session, 0, &count, nullptr),
                 "xrEnumerateReferenceSpaces");
    std::vector<XrReferenceSpaceType> types(count);
    runtime.Need(xrEnumerateReferenceSpaces(session, count, &count, types.data()),
                 "xrEnumerateReferenceSpaces");
    has_stage = std::ranges::find(types, XR_REFERENCE_SPACE_TYPE_STAGE) != types.end();

    XrReferenceSpaceCreateInfo info{XR_TYPE_REFERENCE_SPACE_CREATE_INFO};
    info.poseInReferenceSpace.orientation.w = 1;
    info.referenceSpaceType = XR_REFERENCE_SPACE_TYPE_VIEW;
    runtime.Need(xrCreateReferenceSpace(session, &info, &view), "xrCreateReferenceSpace");
    info.referenceSpaceType = XR_REFERENCE_SPACE_TYPE_STAGE;
    if (!has_stage) {
        // It begins at the head of a person of usual height.
        constexpr float EYES = 1.6f;
        // Moving the origin 1.6 down puts the floor at zero: a head at y 0 in LOCAL space then has
        // y 1.6 in the room.
        info.referenceSpaceType = XR_REFERENCE_SPACE_TYPE_LOCAL;
        info.poseInReferenceSpace.position.y = -EYES;
    }
    runtime.Need(xrCreateReferenceSpace(session, &info, &room), "xrCreateReferenceSpace");
}

void Session::MakePicture(Picture& picture)
{
    uint32_t count = 0;
    runtime.Need(xrEnumerateSwapchainFormats(session, 0, &count, nullptr),
                 "xrEnumerateSwapchainFormats");
    std::vector<int64_t> formats(count);
    runtime.Need(xrEnumerateSwapchainFormats(session, count, &count, formats.data()),
                 "xrEnumerateSwapchainFormats");
    // As the display's own, so that colours pass unchanged. Runtimes name others first.
    if (std::ranges::find(formats, GL_SRGB8_ALPHA8) == formats.end())
        throw NoHeadset("the OpenXR runtime takes no pictures of the usual kind");

    XrSwapchainCreateInfo info{XR_TYPE_SWAPCHAIN_CREATE_INFO};
    info.usageFlags = XR_SWAPCHAIN_USAGE_COLOR_ATTACHMENT_BIT | XR_SWAPCHAIN_USAGE_SAMPLED_BIT;
    info.format = GL_SRGB8_ALPHA8;
    info.sampleCount = info.faceCount = info.arraySize = info.mipCount = 1;
    info.width = uint32_t(runtime.width);
    info.height = uint32_t(runtime.height);
    runtime.Need(xrCreateSwapchain(session, &info, &picture.swapchain), "xrCreateSwapchain");
    runtime.Need(xrEnumerateSwapchainImages(picture.swapchain, 0, &count, nullptr),
                 "xrEnumerateSwapchainImages");
    std::vector<XrSwapchainImageOpenGLESKHR> images(count, {XR_TYPE_SWAPCHAIN_IMAGE_OPENGL_ES_KHR});
    runtime.Need(
        xrEnumerateSwapchainImages(picture.swapchain, count, &count,
                                   reinterpret_cast<XrSwapchainImageBaseHeader*>(images.data())),
        "xrEnumerateSwapchainImages");
    // The order counts: xrAcquireSwapchainImage returns an index into this list.
    for (const XrSwapchainImageOpenGLESKHR& image : images)
        picture.textures.push_back(image.image);
}

void Session::Begin()
{
    XrSessionBeginInfo info{XR_TYPE_SESSION_BEGIN_INFO};
    info.primaryViewConfigurationType = XR_VIEW_CONFIGURATION_TYPE_PRIMARY_STEREO;
    running = runtime.Ok(xrBeginSession(session, &info), "xrBeginSession");
}

void Session::End()
{
    // A wait left over from this session mustn't count in the next one, whose first frame needs
    // its own.
    running = waited = false;
    runtime.Ok(xrEndSession(session), "xrEndSession");
}

// ── Frames ──

std::optional<XrTime> Session::BeginFrame()
{
    // acquired and ready stay as they are: an image that wasn't released is still held, and Take
    // goes on with it.
    located = false;
    for (Picture& picture : pictures)
        picture.taken = false;
    if (!waited) { // a second wait before the frame begins would never end
        XrFrameState state{XR_TYPE_FRAME_STATE};
        waited = runtime.Ok(xrWaitFrame(session, nullptr, &state), "xrWaitFrame");
        wanted = waited && state.shouldRender;
        time = waited ? state.predictedDisplayTime : time;
    }
    // If beginning fails, waited stays true, and the next call tries to begin again with the same
    // time instead of waiting.
    begun = waited && runtime.Ok(xrBeginFrame(session, nullptr), "xrBeginFrame");
    if (!begun)
        return std::nullopt;
    waited = false;
    return time;
}

void Session::Latch()
{
    if (!begun)
        return;
    constexpr XrSpaceLocationFlags VALID =
        XR_SPACE_LOCATION_POSITION_VALID_BIT | XR_SPACE_LOCATION_ORIENTATION_VALID_BIT;
    // Without a valid pose head keeps its last value and located stays false, so EndFrame shows no
    // picture.
    XrSpaceLocation location{XR_TYPE_SPACE_LOCATION};
    if (!runtime.Ok(xrLocateSpace(view, room, time, &location), "xrLocateSpace") ||
        (location.locationFlags & VALID) != VALID)
        return;
    head = {true, ToRoom(location.pose.position), ToRoom(location.pose.orientation)};

    XrViewLocateInfo info{XR_TYPE_VIEW_LOCATE_INFO};
    info.viewConfigurationType = XR_VIEW_CONFIGURATION_TYPE_PRIMARY_STEREO;
    info.displayTime = time;
    info.space = room;
    XrViewState state{XR_TYPE_VIEW_STATE};
    std::array<XrView, 2> seen;
    seen.fill({XR_TYPE_VIEW});
    uint32_t count = 0;
    if (!runtime.Ok(xrLocateViews(session, &info, &state, 2, &count, seen.data()),
                    "xrLocateViews") ||
        (state.viewStateFlags & VALID) != VALID) // the same two bits
        return;
    views = seen;
    located = true;

    Display::eyes.resize(2);
    // Eyes are stored relative to the head, so the head's pose is taken out: with an unturned head
    // at x 1 and an eye at x 1.03, the eye's own position is x 0.03.
    const Quaternion back = glm::conjugate(head.rotation);
    for (int i : {0, 1}) {
        Eye& eye = Display::eyes[i];
        eye.position = back * (ToRoom(views[i].pose.position) - head.position);
        eye.rotation = back * ToRoom(views[i].pose.orientation);
        // Tangents give the edges of the view at distance 1; an angle of -45 degrees to the left
        // becomes -1.
        eye.left = std::tan(views[i].fov.angleLeft);
        eye.right = std::tan(views[i].fov.angleRight);
        eye.up = std::tan(views[i].fov.angleUp);
        eye.down = std::tan(views[i].fov.angleDown);
        eye.take = [this, i] { Take(i); };
    }
}

// The picture's samples are resolved on the way into the headset's own image.
void Session::Take(int i)
{
    if (!begun)
        return;
    Picture& picture = pictures[i];
    // Acquire, wait and release must follow in this order. A step that succeeded is remembered in
    // acquired and ready, so after a failure the next call resumes there and doesn't take a second
    // image.
    uint32_t index = 0;
    if (!picture.acquired && runtime.Ok(xrAcquireSwapchainImage(picture.swapchain, nullptr, &index),
                                        "xrAcquireSwapchainImage"))
        picture.acquired = index;
    if (!picture.acquired)
        return;
    XrSwapchainImageWaitInfo wait{XR_TYPE_SWAPCHAIN_IMAGE_WAIT_INFO};
    // A shorter timeout could end in XR_TIMEOUT_EXPIRED, which counts as success and would let Ok
    // pass while the image is still in use.
    wait.timeout = XR_INFINITE_DURATION;
    if (!picture.ready)
        picture.ready =
            runtime.Ok(xrWaitSwapchainImage(picture.swapchain, &wait), "xrWaitSwapchainImage");
    if (!picture.ready)
        return;
    // Only the draw framebuffer is changed and put back. The source is whatever is bound for
    // reading, so the caller must have bound the eye's picture there.
    GLint before = 0;
    glGetIntegerv(GL_DRAW_FRAMEBUFFER_BINDING, &before);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer);
    glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_TEXTURE_2D,
                           picture.textures.at(*picture.acquired), 0);
    // A scissor left on would clip the blit.
    glDisable(GL_SCISSOR_TEST);
    glBlitFramebuffer(0, 0, runtime.width, runtime.height, 0, 0, runtime.width, runtime.height,
                      GL_COLOR_BUFFER_BIT, GL_NEAREST);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, GLuint(before));
    gl::CheckDraw("handing on the picture", "for the headset");
    // xrEndFrame shows the image released last, so the release has to come before it.
    picture.taken =
        runtime.Ok(xrReleaseSwapchainImage(picture.swapchain, nullptr), "xrReleaseSwapchainImage");
    if (picture.taken) {
        picture.acquired.reset();
        picture.ready = false;
    }
}

void Session::EndFrame(XrEnvironmentBlendMode blend)
{
    if (!std::exchange(begun, false) || runtime.lost)
        return;
    std::array<XrCompositionLayerProjectionView, 2> shown;
    for (int i : {0, 1}) {
        shown[i] = {XR_TYPE_COMPOSITION_LAYER_PROJECTION_VIEW};
        // The poses and angles from Latch, those the eyes were given for drawing, so that the
        // runtime can correct for movement since.
        shown[i].pose = views[i].pose;
        shown[i].fov = views[i].fov;
        shown[i].subImage.swapchain = pictures[i].swapchain;
        shown[i].subImage.imageRect.extent = {runtime.width, runtime.height};
    }
    XrCompositionLayerProjection layer{XR_TYPE_COMPOSITION_LAYER_PROJECTION};
    if (blend == XR_ENVIRONMENT_BLEND_MODE_ALPHA_BLEND) // else the picture hides the room
        layer.layerFlags = XR_COMPOSITION_LAYER_BLEND_TEXTURE_SOURCE_ALPHA_BIT;
    layer.space = room;
    layer.viewCount = 2;
    layer.views = shown.data();
    const auto* layers = reinterpret_cast<const XrCompositionLayerBaseHeader*>(&layer);
    XrFrameEndInfo info{XR_TYPE_FRAME_END_INFO};
    info.displayTime = time;
    info.environmentBlendMode = blend;
    // One eye alone would be worse than none.
    info.layerCount = located && pictures[0].taken && pictures[1].taken;
    info.layers = &layers;
    runtime.Ok(xrEndFrame(session, &info), "xrEndFrame");
}

std::vector<Vector3> Session::Boundary()
{
    XrExtent2Df size{};
    if (!has_stage)
        return {};
    const XrResult result =
        xrGetReferenceSpaceBoundsRect(session, XR_REFERENCE_SPACE_TYPE_STAGE, &size);
    // A room without known bounds gives XR_SPACE_BOUNDS_UNAVAILABLE, a success code, so Ok alone
    // isn't enough.
    if (!runtime.Ok(result, "xrGetReferenceSpaceBoundsRect") || result != XR_SUCCESS)
        return {};
    // The rectangle is centred on the stage's origin: 3 by 2 metres gives corners at x 1.5 and z 1
    // on either side.
    const float x = size.width / 2, z = size.height / 2;
    return {{-x, 0, -z}, {-x, 0, z}, {x, 0, z}, {x, 0, -z}};
}

} // namespace engine::openxr
