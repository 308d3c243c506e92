#include "engine/gpu/CommandBuffer.h"

#include "engine/gpu/MeshParts.h"
#include "engine/gpu/Painter.h"

namespace engine {

CommandBuffer::CommandBuffer() : recording(std::make_unique<Recording>()) {}
CommandBuffer::~CommandBuffer() = default;

namespace {

void Record(Recording& recording, std::function<void(Painter&)> command)
{
    recording.commands.push_back(std::move(command));
}

TextureStore& StoreOf(const Ref<RenderTexture>& target)
{
    return GpuAccess::Store<Texture>(*target);
}

} // namespace

Ref<CommandBuffer> CommandBuffer::Create(std::string name)
{
    inner::RequireMainThread("a command buffer");
    Ref<CommandBuffer> buffer = GpuAccess::Make<CommandBuffer>();
    buffer->name = std::move(name);
    return buffer;
}

void CommandBuffer::Clear()
{
    recording->commands.clear();
}

void CommandBuffer::Put(Prop global, ShaderValue value)
{
    Record(*recording, [global, value = std::move(value)](Painter& painter) {
        painter.globals.Put(global, value);
    });
}

void CommandBuffer::SetConstants(Prop block, Ref<GpuBuffer> buffer, int offset, int bytes)
{
    Put(block, BufferRange{buffer, offset, bytes});
}

void CommandBuffer::SetKeyword(Prop name, bool on)
{
    Record(*recording, [=](Painter& painter) { painter.globals.SetKeyword(name, on); });
}

void CommandBuffer::GetTemporary(Prop name, TargetInfo info, Filter filter)
{
    Record(*recording, [=](Painter& painter) { painter.GetTemporary(name, info, filter); });
}

void CommandBuffer::ReleaseTemporary(Prop name)
{
    Record(*recording, [=](Painter& painter) { painter.ReleaseTemporary(name); });
}

void CommandBuffer::SetTarget(Ref<RenderTexture> target)
{
    Record(*recording, [=](Painter& painter) {
        if (target.Id())
            painter.UseTarget(StoreOf(target));
        else
            painter.UseCameraTarget();
    });
}

void CommandBuffer::SetTargets(std::vector<Prop> colors, Prop depth)
{
    Record(*recording, [colors = std::move(colors), depth](Painter& painter) {
        painter.UseTargets(colors, depth);
    });
}

void CommandBuffer::ClearTarget(bool depth, bool color, Vector4 value)
{
    Record(*recording, [=](Painter& painter) { painter.ClearTarget(depth, color, value); });
}

void CommandBuffer::Draw(Ref<Mesh> mesh, int sub_mesh, const Matrix4x4& place,
                         Ref<Material> material, int pass, const Properties& block)
{
    Record(*recording, [=](Painter& painter) {
        DrawSettings settings;
        settings.material = material;
        settings.pass = pass;
        settings.place = place;
        settings.blocks[0] = &block;
        painter.DrawMesh(*mesh, sub_mesh, settings);
    });
}

namespace {

void RecordParts(CommandBuffer& commands, MeshParts parts, const Matrix4x4& place,
                 Ref<Material> material, int pass, const Properties& block,
                 std::function<void(Painter&, const DrawSettings&)> draw)
{
    Record(GpuAccess::Commands(commands), [=](Painter& painter) {
        DrawSettings settings;
        settings.ranges = painter.SeenOf(*parts, place);
        if (settings.ranges.empty())
            return;
        settings.material = material;
        settings.pass = pass;
        settings.place = place;
        settings.blocks[0] = &block;
        draw(painter, settings);
    });
}

} // namespace

void DrawParts(CommandBuffer& commands, Ref<Mesh> mesh, MeshParts parts, const Matrix4x4& place,
               Ref<Material> material, int pass, const Properties& block)
{
    RecordParts(commands, std::move(parts), place, material, pass, block,
                [mesh](Painter& painter, const DrawSettings& settings) {
                    painter.DrawMesh(*mesh, 0, settings);
                });
}

void DrawParts(CommandBuffer& commands, Topology topology, MeshParts parts, const Matrix4x4& place,
               Ref<Material> material, int pass, const Properties& block)
{
    RecordParts(commands, std::move(parts), place, material, pass, block,
                [topology](Painter& painter, const DrawSettings& settings) {
                    painter.DrawProcedural(topology, {}, settings);
                });
}

void CommandBuffer::Draw(Ref<Renderer> renderer, Ref<Material> material)
{
    Record(*recording, [=](Painter& painter) {
        if (!renderer->Running())
            return;
        const Renderer::Shape shape = renderer->ShapeFor(painter.ForCamera());
        if (!shape.mesh)
            return;
        DrawSettings settings;
        settings.material = material;
        settings.place = shape.place;
        settings.center = shape.bounds.center;
        for (size_t i = 0; i < std::max<size_t>(shape.mesh->sub_meshes.size(), 1); i++) {
            SetBlocks(settings, *renderer, int(i));
            painter.DrawMesh(*shape.mesh, int(i), settings);
        }
    });
}

void CommandBuffer::DrawProcedural(Topology topology, const Vertices& vertices,
                                   const Matrix4x4& place, Ref<Material> material, int pass,
                                   const Properties& block, std::optional<Bounds> within)
{
    if (topology == Topology::Quads)
        throw std::invalid_argument("quads are drawn from meshes only");
    Record(*recording, [=](Painter& painter) {
        if (within && !painter.Sees(*within, place))
            return;
        DrawSettings settings;
        settings.material = material;
        settings.pass = pass;
        settings.place = place;
        settings.blocks[0] = &block;
        painter.DrawProcedural(topology, vertices, settings);
    });
}

void CommandBuffer::Blit(Ref<Texture> source, Ref<RenderTexture> target, Ref<Material> material,
                         int pass, Rect area)
{
    Record(*recording, [=](Painter& painter) {
        painter.Blit(source, target.Id() ? &StoreOf(target) : nullptr, material, pass, area);
    });
}

void CommandBuffer::Copy(Ref<Texture> source, int x, int y, int width, int height,
                         Ref<RenderTexture> target, int to_x, int to_y)
{
    Record(*recording, [=](Painter& painter) {
        painter.Copy(source, x, y, width, height, StoreOf(target), to_x, to_y);
    });
}

void CommandBuffer::UseUnitSquare()
{
    Record(*recording, [](Painter& painter) { painter.UseUnitSquare(); });
}

void CommandBuffer::Dispatch(Ref<ComputeProgram> program, int kernel, int groups)
{
    if (kernel < 0)
        throw std::invalid_argument("no such kernel");
    Record(*recording, [program, kernel, groups, values = Properties(*program)](Painter& painter) {
        painter.Dispatch(*program, values, kernel, groups);
    });
}

void CommandBuffer::Write(Ref<GpuBuffer> buffer, const void* source, int first, int count)
{
    const auto* from = static_cast<const uint8_t*>(source);
    std::vector<uint8_t> bytes(from, from + int64_t{count} * buffer->Stride());
    Record(*recording, [buffer, first, count, bytes = std::move(bytes)](Painter&) {
        buffer->Write(bytes.data(), first, count);
    });
}

void Execute(CommandBuffer& commands)
{
    Painter(nullptr).Run(commands);
}

} // namespace engine
