#include "render/HQEdgesBuilder.h"

#include "engine/frame/Log.h"
#include "render/LightDirection.h"

using namespace engine;

namespace {

constexpr int MOST_WORDS = (128 << 20) / 4; // a kernel writes to no more of a buffer

} // namespace

void HQEdgesBuilder::FindEdges(Ref<ComputeProgram> program, DrawnMesh& mesh,
                               Ref<GpuBuffer> hash_table, bool hidden_as_dashed)
{
    int triangles = mesh.buffers.triangle_count;
    int64_t words = int64_t(6) * triangles + HQEDGES_FIRST_INDEX;
    if (words > MOST_WORDS && !std::exchange(warned, true))
        Log::Warning("A part of the model has too many edges; some are left out");
    words = std::min<int64_t>(words, MOST_WORDS);
    mesh.hqedges_args_indices =
        Owned<GpuBuffer>(GpuBuffer::Create(int(words), 4, INDIRECT | INDEX | STORAGE));
    const uint32_t arguments[] = {0, 1, HQEDGES_FIRST_INDEX, 0, 0};
    mesh.hqedges_args_indices->Write(arguments, 0, 5);

    program->Set("RWMHashTable", hash_table);
    program->Set("MStop", HQEDGES_HASHTABLE_SIZE / 4);
    DispatchBig(program, program->FindKernel("InitializeMHashTable"), HQEDGES_HASHTABLE_SIZE / 4);
    program->Set("MEdgeRenderingAccess", mesh.buffers.edges_count_or_borders_offset / 4);
    program->Set("MEdgeRenderingRoom", words);
    program->Set("MEdgeRenderingMinValue",
                 hidden_as_dashed ? BorderByte::VISIBLE : BorderByte::ALWAYS_VISIBLE);
    program->Set("MStop", triangles);
    program->Set("MTriangles", mesh.buffers.Shown().triangles.Get());
    program->Set("RWMArgsIndices", mesh.hqedges_args_indices.Get());
    program->Set("MCompactVertices", mesh.buffers.Shown().vertices.Get());
    program->Set("MNormals", mesh.buffers.Shown().normals.Get());
    DispatchBig(program, program->FindKernel("ExtractRealEdgeIndices"), triangles);
}

void HQEdgesBuilder::Flush(const ZozeRevezu& renderer, ZozeRevezu::State& state,
                           const Matrix4x4& matrix)
{
    static const Prop CHECK_FOR_DASHED{"H_CHECK_FOR_DASHED"}, WITH_FADEOUT{"H_WITH_FADEOUT"};
    static const Prop VERTICES{"MCompactVertices"}, NORMALS{"MNormals"};
    static const Prop PAIRS{"CBufMaterialPairColorOrTexID"};
    unsigned opts = state.edge_style.opts;
    bool hidden_as_dashed = opts & EdgeStyle::DrawHiddenAsDashedHQEdges;

    Owned<GpuBuffer> hash_table;
    for (auto [mesh, pseudoopaque] : render_bigmeshes) {
        if (mesh->hqedges_args_indices.Get())
            continue;
        if (!hash_table.Get())
            hash_table = Owned<GpuBuffer>(GpuBuffer::Create(HQEDGES_HASHTABLE_SIZE, 4, STORAGE));
        FindEdges(renderer.hsComputeShader, *mesh, hash_table.Get(), hidden_as_dashed);
    }

    // Those seen through faces come first, so that the others lie on top.
    for (int pass : {1, 0}) {
        if (pass == 1 && !(opts & EdgeStyle::DrawTransparencyHQEdges))
            continue;
        for (auto [mesh, pseudoopaque] : render_bigmeshes) {
            CommandBuffer& commands =
                *(pseudoopaque ? state.cmdbuf_pseudoopaque : state.cmdbuf_opaque).Get();
            Properties block;
            block.Set(VERTICES, mesh->buffers.Shown().vertices.Get());
            block.Set(NORMALS, mesh->buffers.Shown().normals.Get());
            block.SetConstants(PAIRS, mesh->pair_table.Get(), 0, MATERIALPAIR_BLOCK_BYTES);
            commands.SetKeyword(CHECK_FOR_DASHED,
                                hidden_as_dashed || mesh->info->faces->any_edge_visible_but_dashed);
            if (pass == 1)
                commands.SetKeyword(WITH_FADEOUT, opts & EdgeStyle::FadeOutTransparency);
            Vertices vertices;
            vertices.indices = vertices.arguments = mesh->hqedges_args_indices.Get();
            commands.DrawProcedural(Topology::Lines, vertices, matrix, renderer.hqEdgeMaterial,
                                    pass, block, mesh->within);
        }
    }
}
