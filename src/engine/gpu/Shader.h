#pragma once
// GPU buffers, blocks of shader values, materials and compute programs.

#include <string_view>
#include <vector>

#include "engine/gpu/Texture.h"

namespace engine {

enum Use : unsigned { STORAGE = 1, CONSTANT = 2, VERTEX = 4, INDEX = 8, INDIRECT = 16 };
class GpuBuffer : public Object {
public:
    static Ref<GpuBuffer> Create(int count, int stride, unsigned uses);
    int Count() const;
    int Stride() const;
    void Write(const void* source, int first, int count); // in elements; beyond the end throws
    void Read(void* target, int first, int count);        // waits for the GPU
};
struct Prop {
    Prop(const char* name);
    int id;
};                 // a name keeps its number for the whole run
class Properties { // a block of shader values
public:
    template <class V>
    void Set(Prop name, const V& value); // int, float, Vector4, Color, Matrix4x4, Ref of texture or
                                         // buffer, vector of float or Vector4
    void SetConstants(Prop block, Ref<GpuBuffer> buffer, int offset, int bytes);
    void SetKeyword(Prop name, bool on);
    template <class V>
    std::optional<V> Get(Prop name) const;
    bool Has(Prop name) const;
    void Clear();
};
Properties& GlobalProperties(); // for every shader, across scenes, until set again
class Shader : public Object {
public:
    int FindPass(std::string_view name) const; // -1: none
    std::string Tag(std::string_view name) const;
};
class Material : public Object, public Properties {
public:
    static Ref<Material> Create(Ref<Shader> shader);
    Ref<Material> Copy() const;
    void CopyFrom(const Material& other); // all values
    Ref<Shader> shader;
    int queue = 2000; // from 2500 on: transparent, drawn far to near within a queue
};
class ComputeProgram : public Object, public Properties {
public:
    int FindKernel(std::string_view name) const;
    int GroupWidth(int kernel) const;
};

} // namespace engine
