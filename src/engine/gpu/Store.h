#pragma once
// What the GPU holds of this folder's objects, and the way to it for the folder's sources.

#include <future>
#include <map>

#include "engine/gpu/Gl.h"

namespace engine {

struct TextureMemory {
    GLuint name = 0;
    GLuint samples = 0, depth = 0, framebuffer = 0; // of a render texture
};
struct TextureStore : TextureMemory {
    using Memory = TextureMemory;
    GLenum target = GL_TEXTURE_2D;
    int width = 0, height = 0, layers = 0, levels = 1;
    Format format = Format::RGBA32;
    bool srgb = false;

    // Of a render texture. With several samples a pixel is drawn into `samples`, and brought into
    // the texture before somebody reads it.
    bool is_target = false;
    TargetInfo info;
    bool drawn = false, must_resolve = false, must_rebuild_mipmaps = false;

    // How it was last set up for reading.
    int filter = -1, wrap_u = -1, wrap_v = -1;

    TextureStore() = default;
    TextureStore(const TextureStore&) = delete;
    ~TextureStore() { Free(); }
    void Free();
    void Allocate();     // a render texture's memory, cleared
    void TakeMemory();   // new one
    void MakeReadable(); // resolves samples, rebuilds mipmaps
    void MarkDrawn()
    {
        drawn = true;
        must_resolve = samples != 0;
        must_rebuild_mipmaps = info.mipmaps;
    }
    void Bind(int unit, Filter filter, Wrap wrap_u, Wrap wrap_v);
};

struct PixelFormat {
    GLenum inside, outside, type;
    int channels;
};
PixelFormat GlFormat(Format format, bool srgb);

struct BufferStore {
    GLuint name = 0;
    int64_t bytes = 0;
    bool uncleared = false;
    GLuint view = 0; // as a buffer texture, of this part
    struct Viewed {
        GLenum format = 0;
        int64_t offset = 0, bytes = 0;
        bool operator==(const Viewed&) const = default;
    } viewed;
    std::future<void> coming; // its memory, while another thread looks for it
    ~BufferStore();
    bool Ready();
    void Take(const void* content); // new memory, or OutOfGpuMemory
    void Allocate(); // when it has no memory yet; zeroed unless it may stay uncleared
};

struct Program;
struct ShaderPass {
    std::string name;
    std::string vertex, fragment, compute;
    std::vector<std::string> defines;
    int cull = 2; // 0 off, 1 front, 2 back
    int cull_property = -1;
    enum class Blend { Off, Alpha, Premultiplied, Add } blend = Blend::Off;
    bool depth_test = true, depth_write = true, color_write = true;
    std::map<uint64_t, std::unique_ptr<Program>> programs; // by keywords and kind of draw
};
struct ShaderStore {
    std::string name, common;
    std::vector<std::string> files; // itself and those taken in, numbered as in its #line marks
    int queue = 2000;
    std::vector<std::pair<std::string, std::string>> tags;
    std::vector<int> keywords; // ids of Prop
    Properties defaults;
    std::vector<ShaderPass> passes;
    ~ShaderStore();
};

struct MeshStore {
    GLuint vao = 0, vertices = 0, indices = 0;
    bool stale_vertices = true, stale_indices = true;
    bool has_bounds = false;
    struct Range {
        GLenum mode;
        int first, count;
    };
    std::vector<Range> ranges;
    uint32_t max_index = 0;
    Ref<GpuBuffer> outside_vertices, outside_indices;
    std::vector<int> floats;
    int first_index = 0, index_count = -1;
    GLenum index_type = GL_UNSIGNED_INT;
    ~MeshStore();
};

// Uploads what has changed and binds the mesh; false when its buffers are gone.
bool PrepareMesh(Mesh& mesh);

class Painter;
struct Recording {
    std::vector<std::function<void(Painter&)>> commands;
};

struct GpuAccess {
    template <class T>
    static auto& Store(T& thing)
    {
        return *thing.store;
    }
    template <class T>
    static auto& StorePointer(T& thing)
    {
        return thing.store;
    }
    static Recording& Commands(CommandBuffer& buffer) { return *buffer.recording; }
    template <class T>
    static T* Make()
    {
        return new T;
    }
    static auto& Attached(Camera& camera) { return camera.attached; }
    static auto& Blocks(Renderer& renderer) { return renderer.blocks; }
    static const auto& Keywords(const Properties& properties) { return properties.keywords; }
    static const std::string& PropName(int id);
    static const auto& Values(const Properties& properties) { return properties.values; }
};

// A shader file's text; null and a log line when it is damaged.
std::unique_ptr<ShaderStore> ParseShader(const std::string& name, const std::string& text);
template <class T> // Shader or ComputeProgram
Ref<T> MakeShader(const std::string& name, const std::string& text)
{
    std::unique_ptr<ShaderStore> store = ParseShader(name, text);
    if (!store)
        return {};
    T* made = GpuAccess::Make<T>();
    made->name = name.substr(name.rfind('/') + 1);
    GpuAccess::StorePointer(*made) = std::move(store);
    return made;
}
// A file of the program's own content: from the setting `content`, the source tree above the
// program, or where the program is installed.
std::optional<std::string> ReadContent(const std::string& file);

} // namespace engine
