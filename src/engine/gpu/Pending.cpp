// What is not written yet of this folder.
#include "engine/NotBuilt.h"
#include "engine/gpu/Camera.h"

namespace engine {

// Gives the functions declared for textures, buffers, meshes, command buffers and cameras a body
// that throws NotBuilt with the function's own name, so a call ends in an exception and never in a
// made-up result. The empty structs complete the store types, and the defaulted constructors and
// destructors at the end rely on them standing above. A program may hold one definition of each
// name, so a working body in another source file has to replace the one here. A second one stops
// the link, while a second, different struct of the same name may go unreported.
struct TextureStore {};
struct BufferStore {};
struct ShaderStore {};
struct MeshStore {};
struct Recording {};

// Parameters stay unnamed because the body reads none of them. Their types must still match the
// declaration exactly, or this defines something else and the declared function stays without a
// body.
Ref<Texture> Texture::Create(const Image&, bool, bool)
{
    throw NotBuilt("Texture::Create");
}
Ref<Texture> Texture::CreateArray(const std::vector<std::vector<Image>>&)
{
    throw NotBuilt("Texture::CreateArray");
}
Ref<Texture> Texture::White()
{
    throw NotBuilt("Texture::White");
}
Ref<Texture> Texture::Grey()
{
    throw NotBuilt("Texture::Grey");
}
void Texture::Replace(const Image&)
{
    throw NotBuilt("Texture::Replace");
}
// Asking for a size throws as well. A returned 0 would let callers go on and divide by it or make
// empty targets.
int Texture::Width() const
{
    throw NotBuilt("Texture::Width");
}
int Texture::Height() const
{
    throw NotBuilt("Texture::Height");
}
Ref<RenderTexture> RenderTexture::Create(TargetInfo)
{
    throw NotBuilt("RenderTexture::Create");
}
// Throws instead of answering false, so a caller that tries one format after another leaves at the
// first question and does not reach its fallback.
bool RenderTexture::Supports(Format)
{
    throw NotBuilt("RenderTexture::Supports");
}
TargetInfo RenderTexture::Info() const
{
    throw NotBuilt("RenderTexture::Info");
}
bool RenderTexture::Lost() const
{
    throw NotBuilt("RenderTexture::Lost");
}
// A destructor that calls this must catch the exception itself: destructors are noexcept by
// default, and one that lets an exception out ends the program.
void RenderTexture::Discard()
{
    throw NotBuilt("RenderTexture::Discard");
}
Image ReadTexture(Ref<Texture>, Format)
{
    throw NotBuilt("ReadTexture");
}
Ref<GpuBuffer> GpuBuffer::Create(int, int, unsigned)
{
    throw NotBuilt("GpuBuffer::Create");
}
void GpuBuffer::Write(const void*, int, int)
{
    throw NotBuilt("GpuBuffer::Write");
}
// Throws before the pointer is touched, so the caller's memory keeps what it held.
void GpuBuffer::Read(void*, int, int)
{
    throw NotBuilt("GpuBuffer::Read");
}
// The exception takes the place of any "not found" number, so a caller's check of the result is
// not reached.
int Shader::FindPass(std::string_view) const
{
    throw NotBuilt("Shader::FindPass");
}
std::string Shader::Tag(std::string_view) const
{
    throw NotBuilt("Shader::Tag");
}
Ref<Material> Material::Create(Ref<Shader>)
{
    throw NotBuilt("Material::Create");
}
Ref<Material> Material::Copy() const
{
    throw NotBuilt("Material::Copy");
}
void Material::CopyFrom(const Material&)
{
    throw NotBuilt("Material::CopyFrom");
}
int ComputeProgram::FindKernel(std::string_view) const
{
    throw NotBuilt("ComputeProgram::FindKernel");
}
int ComputeProgram::GroupWidth(int) const
{
    throw NotBuilt("ComputeProgram::GroupWidth");
}
Ref<Mesh> Mesh::Create(std::string)
{
    throw NotBuilt("Mesh::Create");
}
void Mesh::Changed()
{
    throw NotBuilt("Mesh::Changed");
}
void Mesh::VerticesChanged()
{
    throw NotBuilt("Mesh::VerticesChanged");
}
void Mesh::ComputeBounds()
{
    throw NotBuilt("Mesh::ComputeBounds");
}
void Mesh::ComputeNormals()
{
    throw NotBuilt("Mesh::ComputeNormals");
}
void Mesh::UseBuffers(Ref<GpuBuffer>, std::vector<int>, Ref<GpuBuffer>)
{
    throw NotBuilt("Mesh::UseBuffers");
}
void Mesh::SetRange(int, int)
{
    throw NotBuilt("Mesh::SetRange");
}
void Renderer::SetBlock(const Properties&, int)
{
    throw NotBuilt("Renderer::SetBlock");
}
Bounds Renderer::WorldBounds() const
{
    throw NotBuilt("Renderer::WorldBounds");
}
// The return type needs its Renderer:: because it comes before the name that puts the compiler
// inside the class.
Renderer::Shape MeshRenderer::ShapeFor(const Camera*) const
{
    throw NotBuilt("MeshRenderer::ShapeFor");
}
Renderer::Shape SkinnedRenderer::ShapeFor(const Camera*) const
{
    throw NotBuilt("SkinnedRenderer::ShapeFor");
}
Renderer::Shape LineRenderer::ShapeFor(const Camera*) const
{
    throw NotBuilt("LineRenderer::ShapeFor");
}
Ref<CommandBuffer> CommandBuffer::Create(std::string)
{
    throw NotBuilt("CommandBuffer::Create");
}
void CommandBuffer::Clear()
{
    throw NotBuilt("CommandBuffer::Clear");
}
// Recording throws by itself: a caller that fills a buffer stops at its first command, well before
// Execute.
void CommandBuffer::Put(Prop, ShaderValue)
{
    throw NotBuilt("CommandBuffer::Put");
}
void CommandBuffer::SetConstants(Prop, Ref<GpuBuffer>, int, int)
{
    throw NotBuilt("CommandBuffer::SetConstants");
}
void CommandBuffer::SetKeyword(Prop, bool)
{
    throw NotBuilt("CommandBuffer::SetKeyword");
}
void CommandBuffer::GetTemporary(Prop, TargetInfo, Filter)
{
    throw NotBuilt("CommandBuffer::GetTemporary");
}
void CommandBuffer::ReleaseTemporary(Prop)
{
    throw NotBuilt("CommandBuffer::ReleaseTemporary");
}
void CommandBuffer::SetTarget(Ref<RenderTexture>)
{
    throw NotBuilt("CommandBuffer::SetTarget");
}
void CommandBuffer::SetTargets(std::vector<Prop>, Prop)
{
    throw NotBuilt("CommandBuffer::SetTargets");
}
void CommandBuffer::ClearTarget(bool, bool, Vector4)
{
    throw NotBuilt("CommandBuffer::ClearTarget");
}
void CommandBuffer::Draw(Ref<Mesh>, int, const Matrix4x4&, Ref<Material>, int, const Properties&)
{
    throw NotBuilt("CommandBuffer::Draw");
}
// Gives the same text as the overload above. "CommandBuffer::Draw" alone does not tell which was
// called; the argument types at the call do.
void CommandBuffer::Draw(Ref<Renderer>, Ref<Material>)
{
    throw NotBuilt("CommandBuffer::Draw");
}
void CommandBuffer::DrawProcedural(Topology, const Vertices&, const Matrix4x4&, Ref<Material>, int,
                                   const Properties&)
{
    throw NotBuilt("CommandBuffer::DrawProcedural");
}
void CommandBuffer::Blit(Ref<Texture>, Ref<RenderTexture>, Ref<Material>, int, Rect)
{
    throw NotBuilt("CommandBuffer::Blit");
}
void CommandBuffer::Copy(Ref<Texture>, int, int, int, int, Ref<RenderTexture>, int, int)
{
    throw NotBuilt("CommandBuffer::Copy");
}
void CommandBuffer::UseUnitSquare()
{
    throw NotBuilt("CommandBuffer::UseUnitSquare");
}
void CommandBuffer::Dispatch(Ref<ComputeProgram>, int, int)
{
    throw NotBuilt("CommandBuffer::Dispatch");
}
void CommandBuffer::Write(Ref<GpuBuffer>, const void*, int, int)
{
    throw NotBuilt("CommandBuffer::Write");
}
void Execute(CommandBuffer&)
{
    throw NotBuilt("Execute");
}
Ref<Camera> Camera::Main()
{
    throw NotBuilt("Camera::Main");
}
int Camera::PixelWidth() const
{
    throw NotBuilt("Camera::PixelWidth");
}
int Camera::PixelHeight() const
{
    throw NotBuilt("Camera::PixelHeight");
}
float Camera::Aspect() const
{
    throw NotBuilt("Camera::Aspect");
}
Matrix4x4 Camera::Projection() const
{
    throw NotBuilt("Camera::Projection");
}
Matrix4x4 Camera::WorldToCamera() const
{
    throw NotBuilt("Camera::WorldToCamera");
}
Vector2 Camera::ToPixel(Vector3) const
{
    throw NotBuilt("Camera::ToPixel");
}
void Camera::Render()
{
    throw NotBuilt("Camera::Render");
}
// Shares its text with the overload that takes no arguments, so look at the call to tell them
// apart.
void Camera::Render(Ref<Shader>, std::string_view)
{
    throw NotBuilt("Camera::Render");
}
void Camera::Attach(Stage, Ref<CommandBuffer>)
{
    throw NotBuilt("Camera::Attach");
}
void Camera::Detach(Stage, Ref<CommandBuffer>)
{
    throw NotBuilt("Camera::Detach");
}
void Camera::DetachAll()
{
    throw NotBuilt("Camera::DetachAll");
}
// A free function, so its text is plain "Draw", which sets it apart from "CommandBuffer::Draw".
void Draw(Ref<Mesh>, int, const Matrix4x4&, Ref<Material>, DrawOptions)
{
    throw NotBuilt("Draw");
}
void DrawInstanced(Ref<Mesh>, int, std::span<const Matrix4x4>, Ref<Material>, DrawOptions)
{
    throw NotBuilt("DrawInstanced");
}
void DrawProcedural(Topology, const Vertices&, const Bounds&, Ref<Material>, DrawOptions)
{
    throw NotBuilt("DrawProcedural");
}
std::array<float, 27> Surroundings::ProbeAt(Vector3) const
{
    throw NotBuilt("Surroundings::ProbeAt");
}
// Throwing spares this an object to refer to. A body that returns must hand out one that outlives
// the call, never a local.
Surroundings& TheSurroundings()
{
    throw NotBuilt("TheSurroundings");
}
GpuFacts& Gpu()
{
    throw NotBuilt("Gpu");
}
DrawCounters TakeDrawCounters()
{
    throw NotBuilt("TakeDrawCounters");
}
// A static member needs this one definition outside the class. If its construction happens at run
// time, its order against statics of other source files is not fixed, so their initialisers should
// not count on it.
Event<Camera&> Camera::before_cull;
// Defaulted here and not in the class, so that the compiler generates the code where the store
// types are complete. Deleting through a std::unique_ptr needs the full type, and a constructor
// may need it too, to destroy members already made when a later one throws.
Texture::Texture() = default;
Texture::~Texture() = default;
GpuBuffer::GpuBuffer() = default;
GpuBuffer::~GpuBuffer() = default;
Shader::Shader() = default;
Shader::~Shader() = default;
ComputeProgram::ComputeProgram() = default;
ComputeProgram::~ComputeProgram() = default;
Mesh::Mesh() = default;
Mesh::~Mesh() = default;
CommandBuffer::CommandBuffer() = default;
CommandBuffer::~CommandBuffer() = default;
Renderer::Renderer() = default;
Renderer::~Renderer() = default;
LineRenderer::~LineRenderer() = default;
Camera::Camera() = default;
Camera::~Camera() = default;
Light::Light() = default;
Light::~Light() = default;

} // namespace engine
