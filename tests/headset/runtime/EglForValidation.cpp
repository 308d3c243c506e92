// A layer between the program and Khronos' validation layer, which is built without EGL and refuses
// what a program hands over for it. This one wraps it as something that the validation knows; the
// test headset takes it out again.

#include <cstring>
#include <string>
#include <vector>

#include "headset/runtime/Bindings.h"
#include "headset/runtime/Negotiation.h"

namespace {

PFN_xrGetInstanceProcAddr next_function = nullptr;

template <class Function>
Function Next(XrInstance instance, const char* name)
{
    PFN_xrVoidFunction found = nullptr;
    next_function(instance, name, &found);
    return reinterpret_cast<Function>(found);
}

XrInstance the_instance = XR_NULL_HANDLE;

XrResult XRAPI_CALL CreateInstance(const XrInstanceCreateInfo* info, const LayerCreation* layer,
                                   XrInstance* instance)
{
    next_function = layer->next->get_function;
    LayerCreation further = *layer;
    further.next = layer->next->next;
    XrInstanceCreateInfo more = *info;
    std::vector<const char*> extensions(info->enabledExtensionNames,
                                        info->enabledExtensionNames + info->enabledExtensionCount);
    extensions.push_back(XR_KHR_OPENGL_ENABLE_EXTENSION_NAME);
    more.enabledExtensionCount = uint32_t(extensions.size());
    more.enabledExtensionNames = extensions.data();
    const XrResult result = layer->next->create(&more, &further, instance);
    the_instance = *instance;
    return result;
}

XrResult XRAPI_CALL CreateSession(XrInstance instance, const XrSessionCreateInfo* info,
                                  XrSession* session)
{
    // The validation wants the question for this kind of graphics; the headset answers both.
    XrGraphicsRequirementsOpenGLKHR needs{XR_TYPE_GRAPHICS_REQUIREMENTS_OPENGL_KHR};
    Next<PFN_xrGetOpenGLGraphicsRequirementsKHR>(instance, "xrGetOpenGLGraphicsRequirementsKHR")(
        instance, info->systemId, &needs);

    XrGraphicsBindingOpenGLXlibKHR wrapped{XR_TYPE_GRAPHICS_BINDING_OPENGL_XLIB_KHR};
    wrapped.xDisplay = reinterpret_cast<Display*>(const_cast<void*>(info->next));
    wrapped.visualid = 1;
    wrapped.glxFBConfig = reinterpret_cast<GLXFBConfig>(wrapped.xDisplay);
    wrapped.glxDrawable = 1;
    wrapped.glxContext = reinterpret_cast<GLXContext>(wrapped.xDisplay);
    XrSessionCreateInfo changed = *info;
    changed.next = &wrapped;
    return Next<PFN_xrCreateSession>(instance, "xrCreateSession")(instance, &changed, session);
}

XrResult XRAPI_CALL SwapchainImages(XrSwapchain swapchain, uint32_t room, uint32_t* count,
                                    XrSwapchainImageBaseHeader* images)
{
    const auto next =
        Next<PFN_xrEnumerateSwapchainImages>(the_instance, "xrEnumerateSwapchainImages");
    // Both kinds of image have the same fields.
    for (uint32_t i = 0; images && i < room; i++)
        reinterpret_cast<XrSwapchainImageOpenGLESKHR*>(images)[i].type =
            XR_TYPE_SWAPCHAIN_IMAGE_OPENGL_KHR;
    const XrResult result = next(swapchain, room, count, images);
    for (uint32_t i = 0; images && i < room; i++)
        reinterpret_cast<XrSwapchainImageOpenGLESKHR*>(images)[i].type =
            XR_TYPE_SWAPCHAIN_IMAGE_OPENGL_ES_KHR;
    return result;
}

XrResult XRAPI_CALL GetFunction(XrInstance instance, const char* name, PFN_xrVoidFunction* function)
{
    const std::string wanted = name;
    if (wanted == "xrCreateSession")
        *function = reinterpret_cast<PFN_xrVoidFunction>(CreateSession);
    else if (wanted == "xrEnumerateSwapchainImages")
        *function = reinterpret_cast<PFN_xrVoidFunction>(SwapchainImages);
    else
        return next_function(instance, name, function);
    return XR_SUCCESS;
}

} // namespace

FOR_THE_LOADER XrResult XRAPI_CALL xrNegotiateLoaderApiLayerInterface(const LoaderInfo*,
                                                                      const char*,
                                                                      LayerRequest* request)
{
    request->interface = 1;
    request->api = XR_CURRENT_API_VERSION;
    request->get_function = GetFunction;
    request->create = CreateInstance;
    return XR_SUCCESS;
}
