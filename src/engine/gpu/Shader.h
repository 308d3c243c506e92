#pragma once
// GPU buffers, blocks of shader values, materials and compute programs.

#include <concepts>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/gpu/Texture.h"

namespace engine {

enum Use : unsigned { STORAGE = 1, CONSTANT = 2, VERTEX = 4, INDEX = 8, INDIRECT = 16 };

struct BufferStore;
class GpuBuffer : public Object {
public:
    static Ref<GpuBuffer> Create(int count, int stride, unsigned uses); // zeroed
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
struct ConstantRange {
    Ref<GpuBuffer> buffer;
    int offset = 0, bytes = 0;
};
using ShaderValue =
    std::variant<int, float, Vector4, LinearColor, Matrix4x4, Ref<Texture>, Ref<GpuBuffer>,
                 std::vector<float>, std::vector<Vector4>, ConstantRange>;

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
