#pragma once
// GPU buffers, blocks of shader values, materials and compute programs.
//
// Shaders are files in content/shaders, GLSL ES 3.20 with a few lines around it:
//
//     queue SEE_THROUGH              // of materials made from it, by Queue.h; 2000 when left out
//     tag RenderType Glass           // for Camera::Render with a replacement
//     keywords WITH_FOG THICK        // #defined when on, compiled on first use
//     default _Color 1 1 1 1         // a value that nobody has set; otherwise that is 0
//     --common                       // source for all stages of all passes
//     pass FRONT                     // `kernel NAME` in a compute program
//     cull back                      // off, front, back, or the name of a float: 0, 1, 2
//     blend alpha                    // off, alpha, premultiplied, add
//     depth test                     // test, write, both, off
//     color off                      // writes depth only
//     define SIDES 2
//     --vertex                       // and --fragment, or --compute; what a pass leaves out is
//     …                              // that of the pass before, where PASS_FRONT tells them apart
//
// `#include "Lighting.glsl"` takes in another file of the folder. The engine supplies the values
// listed at the top of Program.cpp (`e_view_projection`, `e_object_to_world`, …); kernels find
// their place in `e_thread` and `e_group`. Vertex inputs are 0 position, 1 normal, 2 colour
// (linear), 3 and 4 texture coordinates; 8 to 11 are taken. Beside a sampler NAME a shader may
// declare `vec4 NAME_size` (width, height, 1 / width, 1 / height) and `float NAME_bias`, its
// texture's mip bias.
//
// A buffer is bound as it is declared: as a storage block, a constant block, or an `usamplerBuffer`
// whose texels are the largest of 16, 12, 8 and 4 bytes that divide an element. A shader reaches
// Gpu().max_buffer_texels of them; what lies behind is drawn with a BufferRange that begins there.

#include <concepts>
#include <functional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/gpu/Texture.h"

namespace engine {

enum Use : unsigned {
    STORAGE = 1,
    CONSTANT = 2,
    VERTEX = 4,
    INDEX = 8,
    INDIRECT = 16,
    UNCLEARED = 32 // nobody reads what he hasn't written: clearing large ones takes long
};

struct BufferStore;
class GpuBuffer : public Object {
public:
    static Ref<GpuBuffer> Create(int count, int stride, unsigned uses); // zeroed, or not
    ~GpuBuffer() override;
    int Count() const { return count; }
    int Stride() const { return stride; }
    void Write(const void* source, int first, int count); // in elements; beyond the end throws
    void Read(void* target, int first, int count);        // waits for the GPU

private:
    GpuBuffer();
    friend struct GpuAccess;
    int count = 0, stride = 0;
    std::unique_ptr<BufferStore> store;
};

struct Prop { // a name keeps its number for the whole run
    Prop(const char* name);
    Prop(const std::string& name) : Prop(name.c_str()) {}
    const std::string& Name() const;
    int id;
};

struct LinearColor { // a colour as it was set, and as shaders see it
    Color set;
    Vector4 linear{0};
    LinearColor(Color color);
};
struct BufferRange {
    Ref<GpuBuffer> buffer;
    int offset = 0, bytes = 0; // offset: a multiple of 256; bytes 0: up to the end
};
using ShaderValue =
    std::variant<int, float, Vector4, LinearColor, Matrix4x4, Ref<Texture>, Ref<GpuBuffer>,
                 std::vector<float>, std::vector<Vector4>, BufferRange>;

class Properties { // a block of shader values
public:
    // int, float, Vector4, Color, Matrix4x4, Ref of texture or buffer, vector of float or Vector4.
    // A texture that is none reads as white, as does one that nobody set.
    template <class V>
    void Set(Prop name, const V& value)
    {
        Put(name, Value(value));
    }
    void SetConstants(Prop block, Ref<GpuBuffer> buffer, int offset, int bytes);
    void SetKeyword(Prop name, bool on);
    template <class V>
    std::optional<V> Get(Prop name) const; // numbers are converted into each other; else none
    bool Has(Prop name) const { return Find(name.id) != nullptr; }
    bool Keyword(Prop name) const;
    bool Empty() const { return values.empty() && keywords.empty(); }
    void Clear();

    template <class V>
    static ShaderValue Value(const V& value);
    void Put(Prop name, ShaderValue value);
    const ShaderValue* Find(int id) const;

private:
    friend struct GpuAccess;
    struct Entry {
        int id;
        ShaderValue value;
    };
    std::vector<Entry> values;                  // by rising id
    std::vector<std::pair<int, bool>> keywords; // by rising id
};
Properties& GlobalProperties(); // for every shader, across scenes, until set again

struct ShaderStore;
class Shader : public Object { // Resource<Shader>("Lit") is content/shaders/Lit.shader
public:
    ~Shader() override;
    int FindPass(std::string_view name) const; // -1: none
    std::string Tag(std::string_view name) const;

private:
    Shader();
    friend struct GpuAccess;
    std::unique_ptr<ShaderStore> store;
};

class Material : public Object, public Properties {
public:
    static Ref<Material> Create(Ref<Shader> shader); // takes the shader's queue
    Ref<Material> Copy() const;
    void CopyFrom(const Material& other); // all values, keywords too
    Ref<Shader> shader;
    int queue = 2000; // from 2500 on: transparent, drawn far to near within a queue

private:
    Material() = default;
    friend struct GpuAccess;
};

// Materials that Resource<Material> finds, in content/:
//     ENGINE_MATERIAL("Pointers/Red", "Unlit", [](Material& m) { m.Set("_Color", Color{1, 0, 0});
//     })
bool AddMaterial(std::string path, std::string shader, std::function<void(Material&)> fill);
#define ENGINE_MATERIAL(path, shader, ...)                                                         \
    [[maybe_unused]] static const bool ENGINE_JOIN(engine_material_, __COUNTER__) =                \
        ::engine::AddMaterial(path, shader, __VA_ARGS__);

class ComputeProgram : public Object, public Properties { // from shader files with kernels
public:
    ~ComputeProgram() override;
    int FindKernel(std::string_view name) const; // -1: none
    int GroupWidth(int kernel) const;            // threads in a group

private:
    ComputeProgram();
    friend struct GpuAccess;
    std::unique_ptr<ShaderStore> store;
};

template <class V>
ShaderValue Properties::Value(const V& value)
{
    if constexpr (std::integral<V>)
        return static_cast<int>(value);
    else if constexpr (std::floating_point<V>)
        return static_cast<float>(value);
    else if constexpr (std::same_as<V, Color>)
        return LinearColor(value);
    else if constexpr (std::convertible_to<V, Ref<Texture>>)
        return Ref<Texture>(value);
    else if constexpr (std::convertible_to<V, Ref<GpuBuffer>>)
        return Ref<GpuBuffer>(value);
    else
        return ShaderValue(value);
}

template <class V>
std::optional<V> Properties::Get(Prop name) const
{
    const ShaderValue* found = Find(name.id);
    if (!found)
        return std::nullopt;
    if constexpr (std::integral<V> || std::floating_point<V>) {
        if (auto whole = std::get_if<int>(found))
            return static_cast<V>(*whole);
        if (auto real = std::get_if<float>(found))
            return static_cast<V>(*real);
        return std::nullopt;
    } else if constexpr (std::same_as<V, Color>) {
        auto color = std::get_if<LinearColor>(found);
        return color ? std::optional(color->set) : std::nullopt;
    } else {
        if constexpr (std::same_as<V, Vector4>)
            if (auto color = std::get_if<LinearColor>(found))
                return color->linear;
        auto value = std::get_if<V>(found);
        return value ? std::optional<V>(*value) : std::nullopt;
    }
}

} // namespace engine
