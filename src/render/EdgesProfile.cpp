#include "render/EdgesProfile.h"

#include "engine/frame/Log.h"
#include "geometry/EdgeStyle.h"

using namespace engine;

namespace {

constexpr int MOST_SELECTED = (128 << 20) / sizeof(ProfileEdge); // a kernel writes to no more

// Buffers grow by a quarter more than needed.
void MakeRoom(Owned<GpuBuffer>& buffer, int count, int stride)
{
    if (count == 0)
        buffer = {};
    else if (!buffer.Get() || buffer->Count() < count)
        buffer = Owned<GpuBuffer>(GpuBuffer::Create((count + 128) / 4 * 5, stride, STORAGE));
}

} // namespace

EdgesProfile::EdgesProfile(Ref<ComputeProgram> program)
    : program(program), init_kernel(program->FindKernel("SetLocalCameraPos")),
      select_kernel(program->FindKernel("SelectProfileEdges")),
      divide_kernel(program->FindKernel("DivideCountBy4")),
      cb_edges_indirectargs(GpuBuffer::Create(5, 4, INDIRECT | STORAGE)),
      cb_local_camera_pos(GpuBuffer::Create(128, 16, CONSTANT | STORAGE))
{
}

bool EdgesProfile::RefreshNow(const ProfileBlocks& blocks)
{
    std::vector<ProfileEdge> always;
    std::vector<ProfileCandidate> candidates;
    blocks.ForEach([&](const ProfileBlocks::EdgesBlock& block) {
        always.insert(always.end(), block.static_edges.begin(), block.static_edges.end());
        candidates.insert(candidates.end(), block.dynamic_edges.begin(), block.dynamic_edges.end());
    });
    if (always.size() + candidates.size() > MOST_SELECTED) {
        if (!std::exchange(warned, true))
            Log::Warning("The model has too many outlines; some are left out");
        always.resize(std::min(always.size(), std::size_t(MOST_SELECTED)));
        candidates.resize(std::min(candidates.size(), MOST_SELECTED - always.size()));
    }
    static_edges_total = int(always.size());
    dynamic_edges_total = int(candidates.size());
    MakeRoom(cb_candidates, dynamic_edges_total, sizeof(ProfileCandidate));
    MakeRoom(cb_selected, static_edges_total + dynamic_edges_total, sizeof(ProfileEdge));
    if (dynamic_edges_total > 0)
        cb_candidates->Write(candidates.data(), 0, dynamic_edges_total);
    if (static_edges_total > 0)
        cb_selected->Write(always.data(), 0, static_edges_total);
    return bool(cb_selected.Get());
}

void EdgesProfile::Render(CommandBuffer& commands, Ref<Material> material, unsigned edge_opts,
                          const Matrix4x4& matrix)
{
    static const Prop ARGUMENTS{"RWMArgsIndices"}, SELECTED{"RWMSelectedProfiles"};
    static const Prop WORLD_TO_LOCAL{"MWorldToLocalMatrix"}, CAMERA_WRITTEN{"RWMLocalCameraPos"};
    static const Prop CAMERA_READ{"CBuf_MLocalCameraPos"}, VERTICES{"MEdgeVertices"};
    static const Prop STOP{"MStop"}, WITH_FADEOUT{"H_WITH_FADEOUT"};

    const std::uint32_t arguments[] = {std::uint32_t(static_edges_total) * 8, 1, 0, 0, 0};
    commands.Write(cb_edges_indirectargs.Get(), arguments, 0, 5);
    program->Set(ARGUMENTS, cb_edges_indirectargs.Get());
    if (dynamic_edges_total > 0) {
        program->Set(WORLD_TO_LOCAL, glm::inverse(matrix));
        program->Set(CAMERA_WRITTEN, cb_local_camera_pos.Get());
        commands.Dispatch(program, init_kernel, 1);
        program->SetConstants(CAMERA_READ, cb_local_camera_pos.Get(), 0, 2048);
        program->Set(SELECTED, cb_selected.Get());
        program->Set(VERTICES, cb_candidates.Get());
        program->Set(STOP, dynamic_edges_total);
        int width = program->GroupWidth(select_kernel);
        commands.Dispatch(program, select_kernel, (dynamic_edges_total + width - 1) / width);
    }
    Properties block;
    block.Set(VERTICES, cb_selected.Get());
    Vertices vertices;
    vertices.arguments = cb_edges_indirectargs.Get();
    if (edge_opts & EdgeStyle::DrawThickProfiles)
        commands.DrawProcedural(Topology::Lines, vertices, matrix, material, 0, block);
    if (edge_opts & EdgeStyle::DrawTransparencyProfiles) {
        commands.Dispatch(program, divide_kernel, 1); // thin lines: two vertices, not eight
        commands.SetKeyword(WITH_FADEOUT, edge_opts & EdgeStyle::FadeOutTransparency);
        commands.DrawProcedural(Topology::Lines, vertices, matrix, material, 1, block);
    }
}
