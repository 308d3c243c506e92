/*
 * Makes materials and looks things up by name in the stores behind shaders and compute programs.
 * Passes and kernels share one search, as both lie in a ShaderStore's list.
 */
#include "engine/gpu/Program.h"

namespace engine {

ShaderStore::~ShaderStore() = default;

namespace {

int FindPassIn(const ShaderStore& store, std::string_view name)
{
    for (size_t i = 0; i < store.passes.size(); i++)
        if (store.passes[i].name == name)
            return static_cast<int>(i);
    // A draw given a negative pass goes through the shader's whole list of passes, so callers must
    // tell this answer apart from an index.
    return -1;
}

} // namespace

Shader::Shader() = default;
Shader::~Shader() = default;

int Shader::FindPass(std::string_view name) const
{
    return FindPassIn(*store, name);
}

std::string Shader::Tag(std::string_view name) const
{
    for (const auto& [tag, value] : store->tags)
        if (tag == name)
            return value;
    return {};
}

Ref<Material> Material::Create(Ref<Shader> shader)
{
    inner::RequireMainThread("a material");
    auto* material = GpuAccess::Make<Material>();
    material->shader = shader;
    if (shader)
        material->queue = GpuAccess::Store(*shader).queue;
    return material;
}

Ref<Material> Material::Copy() const
{
    Ref<Material> copy = Create(shader);
    copy->name = name;
    // After Create, which has just put the shader's own queue there.
    copy->queue = queue;
    copy->CopyFrom(*this);
    return copy;
}

void Material::CopyFrom(const Material& other)
{
    // The base part alone: shader, name and queue stay as they are.
    static_cast<Properties&>(*this) = other;
}

ComputeProgram::ComputeProgram() = default;
ComputeProgram::~ComputeProgram() = default;

int ComputeProgram::FindKernel(std::string_view name) const
{
    return FindPassIn(*store, name);
}

int ComputeProgram::GroupWidth(int kernel) const
{
    gl::Use();
    // `at` throws for the -1 of a kernel not found; the 0 asks for the variant without keywords.
    Program& program = GetProgram(*store, store->passes.at(kernel), 0);
    if (!program.name)
        throw std::runtime_error("the kernel " + store->passes[kernel].name + " doesn't compile");
    GLint size[3] = {};
    glGetProgramiv(program.name, GL_COMPUTE_WORK_GROUP_SIZE, size);
    return size[0];
}

} // namespace engine
