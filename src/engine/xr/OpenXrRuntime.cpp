/*
 * Opens OpenXR and gathers what a session builds on: the instance, the system, the size of one
 * eye's picture and the blend modes. The constructor checks the extensions, makes the instance and
 * then has FindSystem fill in the rest. Set-up calls go through Need, which throws NoHeadset, so
 * nobody gets a half-opened runtime. Calls that may fail while frames run go through Ok, which
 * returns false and either logs or, when the instance or session is gone, sets lost.
 */
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <set>

#include <openxr/openxr_reflection.h>

#include "engine/frame/Log.h"
#include "engine/xr/OpenXrParts.h"

namespace engine::openxr {

namespace {

constexpr const char* PICO = "XR_BD_controller_interaction";

std::string Name(XrResult result)
{
    // The list macro makes one case of each result the header knows. A code from a newer runtime
    // falls through to its bare number.
    switch (result) {
#define NAME(name, value)                                                                          \
    case name:                                                                                     \
        return #name;
        XR_LIST_ENUM_XrResult(NAME)
#undef NAME
                default : return "result " +
                          std::to_string(int(result));
    }
}

std::set<std::string> Extensions()
{
    uint32_t count = 0;
    // Fails like this, too, when nothing is installed.
    if (XR_FAILED(xrEnumerateInstanceExtensionProperties(nullptr, 0, &count, nullptr)))
        throw NoHeadset("there is no OpenXR runtime", false);
    // OpenXR fills only structures whose type is already set, so each entry gets it here, before
    // the second call.
    std::vector<XrExtensionProperties> found(count, {XR_TYPE_EXTENSION_PROPERTIES});
    if (XR_FAILED(xrEnumerateInstanceExtensionProperties(nullptr, count, &count, found.data())))
        throw NoHeadset("the OpenXR runtime doesn't say what it can do");
    std::set<std::string> names;
    for (const XrExtensionProperties& one : found)
        names.insert(one.extensionName);
    return names;
}

} // namespace

Runtime::Runtime(bool even_simulated)
{
    // A value that is already set stays, so the loader can still be made to talk from outside.
    setenv("XR_LOADER_DEBUG", "none", false); // or it prints ten lines when there is no runtime
    const std::set<std::string> offered = Extensions();
    std::vector<const char*> wanted{XR_MNDX_EGL_ENABLE_EXTENSION_NAME,
                                    XR_KHR_OPENGL_ES_ENABLE_EXTENSION_NAME};
    // Checked by hand so that the message names what is missing; xrCreateInstance would only give
    // an error code.
    for (const char* name : wanted)
        if (!offered.contains(name))
            throw NoHeadset("the OpenXR runtime lacks " + std::string(name));
    knows_pico = offered.contains(PICO);
    if (knows_pico)
        wanted.push_back(PICO);

    XrInstanceCreateInfo info{XR_TYPE_INSTANCE_CREATE_INFO};
    std::strcpy(info.applicationInfo.applicationName, "Quorvane");
    info.applicationInfo.apiVersion = XR_MAKE_VERSION(1, 0, 0);
    info.enabledExtensionCount = uint32_t(wanted.size());
    info.enabledExtensionNames = wanted.data();
    // Most runtimes say here already that no headset is connected.
    if (const XrResult result = xrCreateInstance(&info, &instance); XR_FAILED(result))
        throw NoHeadset("the OpenXR runtime finds none (" + Name(result) + ")");
    // The destructor doesn't run when a constructor throws, so the instance has to be destroyed
    // here.
    try {
        FindSystem(even_simulated);
    } catch (...) {
        xrDestroyInstance(instance);
        throw;
    }
}

Runtime::~Runtime()
{
    xrDestroyInstance(instance);
}

void Runtime::FindSystem(bool even_simulated)
{
    XrSystemGetInfo wanted{XR_TYPE_SYSTEM_GET_INFO};
    wanted.formFactor = XR_FORM_FACTOR_HEAD_MOUNTED_DISPLAY;
    Need(xrGetSystem(instance, &wanted, &system), "xrGetSystem");
    XrSystemProperties properties{XR_TYPE_SYSTEM_PROPERTIES};
    Need(xrGetSystemProperties(instance, system, &properties), "xrGetSystemProperties");
    headset = properties.systemName;
    if (!even_simulated && headset.find("Simulated HMD") != headset.npos)
        throw NoHeadset("the OpenXR runtime only simulates one");

    constexpr auto STEREO = XR_VIEW_CONFIGURATION_TYPE_PRIMARY_STEREO;
    uint32_t count = 0;
    std::array<XrViewConfigurationView, 2> eyes;
    eyes.fill({XR_TYPE_VIEW_CONFIGURATION_VIEW});
    // Stereo has two views by definition, so room for two is given without asking for the count
    // first.
    Need(xrEnumerateViewConfigurationViews(instance, system, STEREO, 2, &count, eyes.data()),
         "xrEnumerateViewConfigurationViews");
    // Both eyes share one size, the larger of each measure: 1800x1900 and 1760x1920 give
    // 1800x1920.
    for (const XrViewConfigurationView& eye : eyes) {
        width = std::max(width, int(eye.recommendedImageRectWidth));
        height = std::max(height, int(eye.recommendedImageRectHeight));
    }
    Need(xrEnumerateEnvironmentBlendModes(instance, system, STEREO, 0, &count, nullptr),
         "xrEnumerateEnvironmentBlendModes");
    blends.resize(count);
    Need(xrEnumerateEnvironmentBlendModes(instance, system, STEREO, count, &count, blends.data()),
         "xrEnumerateEnvironmentBlendModes");
    if (blends.empty() || width == 0 || height == 0)
        throw NoHeadset("the OpenXR runtime has no way to show pictures");
}

bool Runtime::Ok(XrResult result, const char* call)
{
    if (XR_SUCCEEDED(result))
        return true;
    // A loss isn't logged; callers look at lost instead, as EndFrame does.
    if (result == XR_ERROR_INSTANCE_LOST || result == XR_ERROR_SESSION_LOST) {
        lost = true;
        return false;
    }
    // A call that fails in every frame would flood the log, so each pair of call and result is
    // written once in the whole run.
    static std::set<std::pair<std::string, XrResult>> said;
    if (said.emplace(call, result).second)
        Log::Error("OpenXR: " + std::string(call) + " gives " + Name(result));
    return false;
}

// Only negative results count as failed; a qualified success passes.
void Runtime::Need(XrResult result, const char* call) const
{
    if (XR_FAILED(result))
        throw NoHeadset("the OpenXR runtime refuses " + std::string(call) + " (" + Name(result) +
                        ")");
}

XrPath Runtime::Path(const std::string& text)
{
    XrPath path = XR_NULL_PATH;
    Need(xrStringToPath(instance, text.c_str(), &path), "xrStringToPath");
    return path;
}

} // namespace engine::openxr
