#pragma once
// The two forms in which the program's graphics reach the test headset: as they are, and wrapped
// for the validation layer.

#include <EGL/egl.h>
#include <GLES3/gl32.h>

#define XR_USE_GRAPHICS_API_OPENGL
#define XR_USE_GRAPHICS_API_OPENGL_ES
#define XR_USE_PLATFORM_EGL
#define XR_USE_PLATFORM_XLIB
// Of X's types only the names are needed.
using Display = struct _XDisplay;
using GLXFBConfig = struct __GLXFBConfigRec*;
using GLXContext = struct __GLXcontextRec*;
using GLXDrawable = unsigned long;

#include <openxr/openxr.h>
#include <openxr/openxr_platform.h>
