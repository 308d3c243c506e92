#include "engine/gpu/Gl.h"

#include <EGL/egl.h>
#include <EGL/eglext.h>
#include <GLES2/gl2ext.h>
#include <malloc.h>

#include <fstream>
#include <mutex>

#include "engine/frame/Log.h"
#include "engine/gpu/GpuDevice.h"

namespace engine {

namespace gl {

namespace {

struct Garbage {
    std::mutex lock;
    std::vector<std::pair<Kind, GLuint>> names;
};
Garbage& TheGarbage() // never destroyed: things are released until the very end
{
    static Garbage* garbage = new Garbage;
    return *garbage;
}

bool has_context = false, reversed_depth = false;
bool written = false;

void Fail(const std::string& what)
{
    throw std::runtime_error("no graphics context: " + what);
}

bool HasExtension(std::string_view name)
{
    GLint count = 0;
    glGetIntegerv(GL_NUM_EXTENSIONS, &count);
    for (GLint i = 0; i < count; i++)
        if (name == reinterpret_cast<const char*>(glGetStringi(GL_EXTENSIONS, GLuint(i))))
            return true;
    return false;
}

void ReverseDepth()
{
    if (!HasExtension("GL_EXT_clip_control"))
        return;
    auto clip_control =
        reinterpret_cast<PFNGLCLIPCONTROLEXTPROC>(eglGetProcAddress("glClipControlEXT"));
    if (!clip_control)
        return;
    clip_control(GL_LOWER_LEFT_EXT, GL_ZERO_TO_ONE_EXT);
    reversed_depth = glGetError() == GL_NO_ERROR;
}

// A renderer in software takes up to 100 MB for a picture of many triangles, and gives them back
// behind it. To get them from the system anew takes longer than to draw.
void KeepFreedMemory()
{
#ifdef M_TRIM_THRESHOLD // of the GNU library; what it sets by itself grows to the first of them
    mallopt(M_MMAP_THRESHOLD, 32 << 20);
    mallopt(M_TRIM_THRESHOLD, 128 << 20);
#endif
}

void MakeContext()
{
    KeepFreedMemory();
    // A window that was opened before the first use brings its own context.
    if (eglGetCurrentContext() == EGL_NO_CONTEXT) {
        auto get_display = reinterpret_cast<PFNEGLGETPLATFORMDISPLAYEXTPROC>(
            eglGetProcAddress("eglGetPlatformDisplayEXT"));
        if (!get_display)
            Fail("EGL offers no platforms");
        EGLDisplay display =
            get_display(EGL_PLATFORM_SURFACELESS_MESA, EGL_DEFAULT_DISPLAY, nullptr);
        if (display == EGL_NO_DISPLAY || !eglInitialize(display, nullptr, nullptr)) {
            display = eglGetDisplay(EGL_DEFAULT_DISPLAY); // other makers' libraries
            if (display == EGL_NO_DISPLAY || !eglInitialize(display, nullptr, nullptr))
                Fail("EGL can't work without a display");
        }
        eglBindAPI(EGL_OPENGL_ES_API);
        const EGLint wanted[] = {EGL_CONTEXT_MAJOR_VERSION, 3, EGL_CONTEXT_MINOR_VERSION, 2,
                                 EGL_NONE};
        EGLContext context = eglCreateContext(display, EGL_NO_CONFIG_KHR, EGL_NO_CONTEXT, wanted);
        if (context == EGL_NO_CONTEXT ||
            !eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, context))
            Fail("OpenGL ES 3.2 is missing");
    }
    has_context = true;
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glFrontFace(GL_CW); // left-handed: the visible side runs clockwise
    ReverseDepth();
}

void Free(Kind kind, GLuint name)
{
    switch (kind) {
    case Kind::Buffer:
        return glDeleteBuffers(1, &name);
    case Kind::Texture:
        return glDeleteTextures(1, &name);
    case Kind::Renderbuffer:
        return glDeleteRenderbuffers(1, &name);
    case Kind::Framebuffer:
        return glDeleteFramebuffers(1, &name);
    case Kind::VertexArray:
        return glDeleteVertexArrays(1, &name);
    case Kind::Program:
        return glDeleteProgram(name);
    }
}

const char* ErrorText(GLenum error)
{
    switch (error) {
    case GL_INVALID_ENUM:
        return "invalid enum";
    case GL_INVALID_VALUE:
        return "invalid value";
    case GL_INVALID_OPERATION:
        return "invalid operation";
    case GL_INVALID_FRAMEBUFFER_OPERATION:
        return "incomplete target";
    case GL_OUT_OF_MEMORY:
        return "out of memory";
    default:
        return "unknown error";
    }
}

} // namespace

void Use()
{
    inner::RequireMainThread("the GPU");
    if (!has_context)
        MakeContext();
    Garbage& garbage = TheGarbage();
    std::vector<std::pair<Kind, GLuint>> names;
    {
        std::lock_guard guard(garbage.lock);
        if (garbage.names.empty())
            return;
        names.swap(garbage.names);
    }
    for (auto [kind, name] : names)
        Free(kind, name);
}

bool IsUsed()
{
    return has_context;
}

void GiveBack()
{
    if (!std::exchange(has_context, false))
        return;
    const EGLDisplay display = eglGetCurrentDisplay();
    const EGLContext context = eglGetCurrentContext();
    eglMakeCurrent(display, EGL_NO_SURFACE, EGL_NO_SURFACE, EGL_NO_CONTEXT);
    eglDestroyContext(display, context);
}

bool ReversedDepth()
{
    Use();
    return reversed_depth;
}

void Release(Kind kind, GLuint name)
{
    if (!name)
        return;
    Garbage& garbage = TheGarbage();
    std::lock_guard guard(garbage.lock);
    garbage.names.emplace_back(kind, name);
}

void Check(const char* what, const std::string& name, const std::string& part)
{
    GLenum error = glGetError();
    if (error == GL_NO_ERROR)
        return;
    std::string text = std::string("GPU: ") + ErrorText(error) + " while " + what;
    if (!name.empty())
        text += " " + name;
    if (!part.empty())
        text += ", pass " + part;
    while (glGetError() != GL_NO_ERROR) {
    }
    if (error == GL_OUT_OF_MEMORY)
        throw OutOfGpuMemory(text);
    Log::Error(text);
}
void CheckDraw(const char* what, const std::string& name, const std::string& part)
{
#ifdef _GLIBCXX_ASSERTIONS // as in all builds but releases
    Guarded([&] { Check(what, name, part); });
#endif
}
void CheckFrame()
{
    Guarded([] { Check("drawing a frame"); });
}

void MarkWritten()
{
    written = true;
}

void Barrier()
{
    if (std::exchange(written, false))
        glMemoryBarrier(GL_ALL_BARRIER_BITS);
}

Counters& TheCounters()
{
    static Counters counters;
    return counters;
}

// Where the device stands in the system, and what some drivers say of its memory.
static GpuDevice AskThePlatform()
{
    GpuDevice facts;
    const auto ask_display = reinterpret_cast<PFNEGLQUERYDISPLAYATTRIBEXTPROC>(
        eglGetProcAddress("eglQueryDisplayAttribEXT"));
    const auto ask_device = reinterpret_cast<PFNEGLQUERYDEVICESTRINGEXTPROC>(
        eglGetProcAddress("eglQueryDeviceStringEXT"));
    EGLAttrib device = 0;
    if (ask_display && ask_device && ask_display(eglGetCurrentDisplay(), EGL_DEVICE_EXT, &device) &&
        device)
        if (const char* file =
                ask_device(reinterpret_cast<EGLDeviceEXT>(device), EGL_DRM_DEVICE_FILE_EXT)) {
            const std::string folder =
                "/sys/class/drm/" + std::string(file).substr(std::string(file).rfind('/') + 1);
            auto read = [&](const char* name) {
                int number = 0;
                std::ifstream(folder + "/device/" + name) >> std::hex >> number;
                return number;
            };
            facts.id = read("device");
            facts.vendor_id = read("vendor");
        }
    constexpr GLenum DEDICATED_MEMORY = 0x9047; // of GL_NVX_gpu_memory_info, in KB
    const char* extensions = reinterpret_cast<const char*>(glGetString(GL_EXTENSIONS));
    if (extensions && std::strstr(extensions, "GL_NVX_gpu_memory_info")) {
        GLint kilobytes = 0;
        glGetIntegerv(DEDICATED_MEMORY, &kilobytes);
        facts.memory = kilobytes / 1024;
    }
    return facts;
}

} // namespace gl

GpuFacts& Gpu()
{
    static GpuFacts facts = [] {
        gl::Use();
        auto text = [](GLenum what) {
            return std::string(reinterpret_cast<const char*>(glGetString(what)));
        };
        GpuFacts found{text(GL_RENDERER), text(GL_VENDOR), text(GL_VERSION)};
        glGetIntegerv(GL_MAX_TEXTURE_SIZE, &found.max_texture_size);
        glGetIntegerv(GL_MAX_TEXTURE_BUFFER_SIZE, &found.max_buffer_texels);
        GLint most = 1;
        glGetIntegerv(GL_MAX_SAMPLES, &most);
        found.samples = std::min(found.samples, most);
        return found;
    }();
    return facts;
}

const GpuDevice& DescribeGpu()
{
    gl::Use();
    static const GpuDevice device = gl::AskThePlatform();
    return device;
}

DrawCounters TakeDrawCounters()
{
    gl::Counters& counters = gl::TheCounters();
    return {std::exchange(counters.draws, 0), counters.instances,
            std::exchange(counters.triangles, 0), std::exchange(counters.uploaded, 0),
            std::exchange(counters.read_back, 0)};
}

} // namespace engine
