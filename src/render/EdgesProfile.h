#pragma once
// Outlines on the GPU. For each camera a kernel picks those candidates that are outlines from where
// it stands, so each eye has its own. Main thread.

#include "engine/gpu/CommandBuffer.h"
#include "render/ProfileBlocks.h"

class EdgesProfile {
public:
    explicit EdgesProfile(engine::Ref<engine::ComputeProgram> program);

    // Sends what has changed. False: there is nothing to draw.
    bool RefreshNow(DenseList<ProfileEdge>& always, DenseList<ProfileCandidate>& candidates);
    void Render(engine::CommandBuffer& commands, engine::Ref<engine::Material> material,
                unsigned edge_opts, const engine::Matrix4x4& matrix);

    engine::Ref<engine::GpuBuffer> Arguments() const { return cb_edges_indirectargs.Get(); }
    int StaticEdges() const { return static_edges_total; }
    int DynamicEdges() const { return dynamic_edges_total; }

private:
    engine::Ref<engine::ComputeProgram> program;
    int init_kernel, select_kernel, divide_kernel;
    int drawn_at_once; // edges: on some devices a draw reaches a part of a long buffer only
    engine::Owned<engine::GpuBuffer> cb_edges_indirectargs; // a draw: vertices, instances, 0, 0, 0
    engine::Owned<engine::GpuBuffer> cb_local_camera_pos;
    engine::Owned<engine::GpuBuffer> cb_candidates; // ProfileCandidate
    // ProfileEdge: first those that are always drawn, then the candidates picked for this draw.
    engine::Owned<engine::GpuBuffer> cb_selected;
    int static_edges_total = 0, dynamic_edges_total = 0;
    bool warned = false;
};
