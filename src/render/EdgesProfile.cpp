/*
 * Draws outline edges from one shared buffer: the always-drawn edges lie at its start, and a
 * kernel puts those it picks from the candidates behind them. RefreshNow sets the counts and
 * uploads changes, and must come before Render, which records commands that reset the draw
 * arguments, run the kernels and draw in batches of drawn_at_once edges. The thick and the thin
 * pass share these arguments, so their order matters.
 */
#include "render/EdgesProfile.h"

#include <bit>

#include "engine/frame/Log.h"
#include "engine/gpu/Camera.h"
#include "geometry/EdgeStyle.h"

using namespace engine;

namespace {

constexpr int MOST_SELECTED = (128 << 20) / sizeof(ProfileEdge); // a kernel writes to no more

struct DrawArguments {
    uint32_t vertices = 0, instances = 1, zeros[3] = {};
};

// So many edges of a buffer are reached by one draw or run of a kernel: usually all. A power of 2,
// so that those of the next one begin where a range may.
int AtOnce(int texels_each)
{
    // With room for 65536 texels and 7 to an edge, 9362 edges would fit, and 8192 are taken.
    return int(std::bit_floor(unsigned(Gpu().max_buffer_texels / texels_each)));
}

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
    // A room of 1000 gives 1128 / 4 * 5 = 1410 elements. The cap can't cut below `room`, since
    // RefreshNow asks for at most MOST_SELECTED.
    if (!buffer.Get() || buffer->Count() < room) {
        buffer = Owned<GpuBuffer>(GpuBuffer::Create(std::min((room + 128) / 4 * 5, MOST_SELECTED),
                                                    sizeof(T), STORAGE | UNCLEARED));
        list.ChangeAll();
    }
    // A run stays within one page, so its elements lie side by side in memory; what reaches past
    // `count` is cut off.
    for (const auto& run : list.TakeChanged())
        if (run.first < count)
            buffer->Write(
                &list.Items().PageAt(run.Page()).template Column<0>()[run.first & PAGE_MASK],
                run.first, std::min(count - run.first, run.count));
}

} // namespace

// Members are initialised in the order of their declaration, so drawn_at_once must stay declared
// before cb_edges_indirectargs, whose size depends on it. The 128 elements of 16 bytes are the
// 2048 bytes that Render binds as constants.
EdgesProfile::EdgesProfile(Ref<ComputeProgram> program)
    : program(program), init_kernel(program->FindKernel("SetLocalCameraPos")),
      select_kernel(program->FindKernel("SelectProfileEdges")),
      divide_kernel(program->FindKernel("DivideCountBy4")), drawn_at_once(AtOnce(7)),
      cb_edges_indirectargs(GpuBuffer::Create(MOST_SELECTED / drawn_at_once + 1,
                                              sizeof(DrawArguments), INDIRECT | STORAGE)),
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
    // Only the always-drawn edges are sent, but there is room for the candidates too, as all of
    // them may be picked.
    Send(always, static_edges_total, cb_selected, static_edges_total + dynamic_edges_total);
    return bool(cb_selected.Get());
}

void EdgesProfile::Render(CommandBuffer& commands, Ref<Material> material, unsigned edge_opts,
                          const Matrix4x4& matrix)
{
    static const Prop ARGUMENTS{"RWMArgsIndices"}, SELECTED{"RWMSelectedProfiles"};
    static const Prop WORLD_TO_LOCAL{"MWorldToLocalMatrix"}, CAMERA_WRITTEN{"RWMLocalCameraPos"};
    static const Prop CAMERA_READ{"CBuf_MLocalCameraPos"}, VERTICES{"MEdgeVertices"};
    static const Prop STOP{"MStop"}, BEFORE{"MEdgesBefore"}, DRAW_BITS{"MDrawBits"};
    static const Prop WITH_FADEOUT{"H_WITH_FADEOUT"};

    std::vector<DrawArguments> draws;
    // Only always-drawn edges are counted here. With 10000 of them, 5000 candidates and 8192 edges
    // to a draw, the two draws start with 65536 and 14464 vertices. A draw that lies wholly behind
    // the always-drawn edges starts at 0, but still needs its record.
    for (int first = 0; first < static_edges_total + dynamic_edges_total; first += drawn_at_once) {
        const int always = std::clamp(static_edges_total - first, 0, drawn_at_once);
        draws.push_back({.vertices = uint32_t(always) * 8});
    }
    commands.Write(cb_edges_indirectargs.Get(), draws.data(), 0, int(draws.size()));
    program->Set(ARGUMENTS, cb_edges_indirectargs.Get());
    if (dynamic_edges_total > 0) {
        program->Set(WORLD_TO_LOCAL, glm::inverse(matrix));
        program->Set(CAMERA_WRITTEN, cb_local_camera_pos.Get());
        commands.Dispatch(program, init_kernel, 1);
        program->SetConstants(CAMERA_READ, cb_local_camera_pos.Get(), 0, 2048);
        program->Set(SELECTED, cb_selected.Get());
        // 8192 edges to a draw give 13 here: the index of an edge, shifted right by 13, is the
        // number of its draw.
        program->Set(DRAW_BITS, std::countr_zero(unsigned(drawn_at_once)));
        const int width = program->GroupWidth(select_kernel), read_at_once = AtOnce(3);
        for (int first = 0; first < dynamic_edges_total; first += read_at_once) {
            const int count = std::min(dynamic_edges_total - first, read_at_once);
            program->Set(VERTICES,
                         BufferRange{cb_candidates.Get(), first * int(sizeof(ProfileCandidate))});
            program->Set(STOP, count);
            program->Set(BEFORE, static_edges_total + first);
            // Rounded up to whole groups: 1000 candidates at a width of 64 take 16 groups, enough
            // for 1024, so the exact count goes along in STOP.
            commands.Dispatch(program, select_kernel, (count + width - 1) / width);
        }
    }
    auto draw = [&](int pass) {
        for (int i = 0; i < int(draws.size()); ++i) {
            Properties block;
            block.Set(VERTICES,
                      BufferRange{cb_selected.Get(), i * drawn_at_once * int(sizeof(ProfileEdge))});
            Vertices vertices;
            vertices.arguments = cb_edges_indirectargs.Get();
            vertices.arguments_offset = i * int(sizeof(DrawArguments));
            commands.DrawProcedural(Topology::Lines, vertices, matrix, material, pass, block);
        }
    };
    // The thick pass has to come first, for the divide below changes the arguments in place: 65536
    // vertices become 16384.
    if (edge_opts & EdgeStyle::DrawThickProfiles)
        draw(0);
    if (edge_opts & EdgeStyle::DrawTransparencyProfiles) {
        // Thin lines: two vertices, not eight.
        commands.Dispatch(program, divide_kernel, int(draws.size()));
        commands.SetKeyword(WITH_FADEOUT, edge_opts & EdgeStyle::FadeOutTransparency);
        draw(1);
    }
}
