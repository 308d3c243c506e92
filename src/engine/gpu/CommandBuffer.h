#pragma once
// Recorded drawing: runs as often as a camera that it is attached to draws.

#include <optional>

#include "engine/gpu/Mesh.h"

namespace engine {

struct Vertices {                 // of a procedural draw
    int count = 0, instances = 1; // of indices when there is an index buffer
    Ref<GpuBuffer> indices;
    int index_bytes = 4;
    // Counts come from here; may be the index buffer itself. Five numbers with an index buffer:
    // indices, instances, first index, first vertex, 0; else four: vertices, instances, first, 0.
    Ref<GpuBuffer> arguments;
    int arguments_offset = 0; // in bytes
};

struct Recording;
class CommandBuffer : public Object { // records; runs as often as a camera draws
public:
    static Ref<CommandBuffer> Create(std::string name);
    ~CommandBuffer() override;
    void Clear();
    template <class V>
    void Set(Prop global, const V& value) // as Properties::Set, at this point of the buffer
    {
        Put(global, Properties::Value(value));
    }
    void SetConstants(Prop block, Ref<GpuBuffer> buffer, int offset, int bytes);
    void SetKeyword(Prop name, bool on);
    void GetTemporary(Prop name, TargetInfo info, Filter filter = Filter::Bilinear);
    void ReleaseTemporary(Prop name);
    void SetTarget(Ref<RenderTexture> target); // none: the camera's own
    // Temporaries, or CAMERA_TARGET; contents are kept.
    void SetTargets(std::vector<Prop> colors, Prop depth);
    void ClearTarget(bool depth, bool color, Vector4 value = Vector4(0));
    // Pass -1: all.
    void Draw(Ref<Mesh> mesh, int sub_mesh, const Matrix4x4& place, Ref<Material> material,
              int pass, const Properties& block = {});
    void Draw(Ref<Renderer> renderer, Ref<Material> material);
    // Cameras that don't see `within`, which `place` moves as well, skip the draw.
    void DrawProcedural(Topology topology, const Vertices& vertices, const Matrix4x4& place,
                        Ref<Material> material, int pass, const Properties& block = {},
                        std::optional<Bounds> within = {});
    // The material reads the source as `_MainTex`. No target: the camera's own.
    void Blit(Ref<Texture> source, Ref<RenderTexture> target, Ref<Material> material = {},
              int pass = 0, Rect area = {0, 0, 1, 1});
    void Copy(Ref<Texture> source, int x, int y, int width, int height, Ref<RenderTexture> target,
              int to_x, int to_y);
    void UseUnitSquare(); // x and y from 0 to 1 cover the target
    void Dispatch(Ref<ComputeProgram> program, int kernel, int groups);
    void Write(Ref<GpuBuffer> buffer, const void* source, int first, int count);

private:
    CommandBuffer();
    friend struct GpuAccess;
    void Put(Prop global, ShaderValue value);
    std::unique_ptr<Recording> recording;
};
void Execute(CommandBuffer& commands); // now; leaves no state behind
inline const Prop CAMERA_TARGET{"CameraTarget"};

} // namespace engine
