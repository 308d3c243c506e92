#pragma once
// How OpenXR's loader meets runtimes and layers, as its documentation describes it; the package
// with the API's headers leaves this out.

#include <cstddef>

#include <openxr/openxr.h>

enum NegotiationType : uint32_t {
    LOADER_INFO = 1,
    LAYER_REQUEST,
    RUNTIME_REQUEST,
    LAYER_CREATION,
    NEXT_LAYER
};

struct LoaderInfo {
    NegotiationType type;
    uint32_t version;
    size_t size;
    uint32_t lowest_interface, highest_interface;
    XrVersion lowest_api, highest_api;
};
struct RuntimeRequest {
    NegotiationType type;
    uint32_t version;
    size_t size;
    uint32_t interface;
    XrVersion api;
    PFN_xrGetInstanceProcAddr get_function;
};

struct LayerCreation;
using CreateLayerInstance = XrResult(XRAPI_PTR*)(const XrInstanceCreateInfo*, const LayerCreation*,
                                                 XrInstance*);
struct LayerRequest {
    NegotiationType type;
    uint32_t version;
    size_t size;
    uint32_t interface;
    XrVersion api;
    PFN_xrGetInstanceProcAddr get_function;
    CreateLayerInstance create;
};
struct NextLayer {
    NegotiationType type;
    uint32_t version;
    size_t size;
    char name[XR_MAX_API_LAYER_NAME_SIZE];
    PFN_xrGetInstanceProcAddr get_function;
    CreateLayerInstance create;
    NextLayer* next;
};
struct LayerCreation {
    NegotiationType type;
    uint32_t version;
    size_t size;
    void* loader;
    char settings_file[512];
    NextLayer* next;
};

#define FOR_THE_LOADER extern "C" __attribute__((visibility("default")))
