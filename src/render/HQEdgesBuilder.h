#pragma once
// High-quality edges: lines along those sides of triangles that are real edges, each listed once. A
// kernel finds them when a mesh has changed; then they are drawn from the list. Main thread.

#include "render/DrawnModel.h"

class HQEdgesBuilder {
public:
    void Setup() { render_bigmeshes.clear(); } // a new round of command buffers
    void Add(DrawnMesh& mesh, bool pseudoopaque)
    {
        render_bigmeshes.push_back({&mesh, pseudoopaque});
    }
    void Flush(const ZozeRevezu& renderer, ZozeRevezu::State& state,
               const engine::Matrix4x4& matrix);

private:
    struct Drawn {
        DrawnMesh* mesh;
        bool pseudoopaque;
    };
    std::vector<Drawn> render_bigmeshes;
    bool warned = false;

    void FindEdges(engine::Ref<engine::ComputeProgram> program, DrawnMesh& mesh,
                   engine::Ref<engine::GpuBuffer> hash_table, bool hidden_as_dashed);
};
