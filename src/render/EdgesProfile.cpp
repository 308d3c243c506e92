#include "render/EdgesProfile.h"

#include "engine/frame/Log.h"
#include "geometry/EdgeStyle.h"

using namespace engine;

namespace {

constexpr int MOST_SELECTED = (128 << 20) / sizeof(ProfileEdge); // a kernel writes to no more

// Brings the first `count` elements up to date, in a buffer with room for `room`. Buffers grow by a
// quarter more than needed, and then all must be sent.
template <class T>
void Send(DenseList<T>& list, int count, Owned<GpuBuffer>& buffer, int room)
{
    if (room == 0) {
        list.TakeChanged();
        buffer = {};
        return;
    }
    if (!buffer.Get() || buffer->Count() < room) {
        buffer = Owned<GpuBuffer>(
            GpuBuffer::Create((room + 128) / 4 * 5, sizeof(T), STORAGE | UNCLEARED));
        list.ChangeAll();
    }
    for (const auto& run : list.TakeChanged())
        if (run.first < count)
            buffer->Write(
                &list.Items().PageAt(run.Page()).template Column<0>()[run.first & PAGE_MASK],
                run.first, std::min(count - run.first, run.count));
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

bool EdgesProfile::RefreshNow(DenseList<ProfileEdge>& always,
                              DenseList<ProfileCandidate>& candidates)
{
    static_edges_total = std::min(always.Items().Count(), MOST_SELECTED);
    dynamic_edges_total = std::min(candidates.Items().Count(), MOST_SELECTED - static_edges_total);
    if (static_edges_total < always.Items().Count() ||
        dynamic_edges_total < candidates.Items().Count())
        if (!std::exchange(warned, true))
            Log::Warning("The model has too many outlines; some are left out");
    Send(candidates, dynamic_edges_total, cb_candidates, dynamic_edges_total);
    Send(always, static_edges_total, cb_selected, static_edges_total + dynamic_edges_total);
    return bool(cb_selected.Get());
}

void EdgesProfile::Render(CommandBuffer& commands, Ref<Material> material, unsigned edge_opts,
                          const Matrix4x4& matrix)
{
    static const Prop ARGUMENTS{"RWMArgsIndices"}, SELECTED{"RWMSelectedProfiles"};
    static const Prop WORLD_TO_LOCAL{"MWorldToLocalMatrix"}, CAMERA_WRITTEN{"RWMLocalCameraPos"};
    static const Prop CAMERA_READ{"CBuf_MLocalCameraPos"}, VERTICES{"MEdgeVertices"};
    static const Prop STOP{"MStop"}, WITH_FADEOUT{"H_WITH_FADEOUT"};

    const uint32_t arguments[] = {uint32_t(static_edges_total) * 8, 1, 0, 0, 0};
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
