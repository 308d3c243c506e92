#pragma once
// What the renderer keeps on the main thread: each big mesh as it is drawn, the command buffers,
// and the settings that they are built from.

#include <map>

#include "render/BigMeshes.h"
#include "render/ComputeBuffersUVQ.h"
#include "render/ModelFeed.h"
#include "render/ZozeRevezu.h"

struct DrawnMesh {
    const std::shared_ptr<MeshInfo> info;
    ComputeBuffersUVQ buffers;
    engine::Ref<engine::Material> rendering_material_o, rendering_material_t;
    engine::Properties mpb;
    engine::Owned<engine::GpuBuffer> pair_table;
    engine::Owned<engine::GpuBuffer> hqedges_args_indices; // made when high-quality edges are drawn
    bool nonempty = false, failed = false;                 // failed: the last upload threw
    BBox bounds;                                           // at rest
    engine::Bounds within;                                 // with what animations move
    engine::MeshParts parts;                               // likewise

    explicit DrawnMesh(std::shared_ptr<MeshInfo> info) : info(std::move(info)) {}
    bool IsEdges() const { return info->transparent_sides == TransparentSides::Edges; }
    int Kind() const { return int(info->transparent_sides); }
};

// How the faces of one kind are drawn; passes are -1 where there is none.
struct KindPasses {
    int opaque = -1, transparent = -1;
    int early_depth = -1; // of the early-depth material, for ambient occlusion
    int early_cull = 0;   // 0 off, 1 front, 2 back
    bool passthrough = false;
    bool pseudo_opaque = false;
    int pseudo_depth = -1; // of the transparent material, before the blended colour
};

class HQEdgesBuilder;
class EdgesProfile;
class LightDirectionRecomputer;

struct ZozeRevezu::State {
    std::shared_ptr<BigMeshes> meshes = std::make_shared<BigMeshes>();
    std::shared_ptr<ModelFeed> feed;
    std::vector<std::unique_ptr<DrawnMesh>> drawn; // as of the last upload; 0: standalone edges
    bool started = false;

    engine::Event<engine::Camera&>::Token before_cull = 0;
    engine::Event<>::Token passthrough_token = 0;
    std::vector<engine::Ref<engine::Camera>> cameras; // that carry the command buffers
    int prev_frame_count = -1;                        // of the last upload

    engine::Owned<engine::CommandBuffer> cmdbuf_opaque, cmdbuf_transparent, cmdbuf_pseudoopaque,
        cmdbuf_shadows;
    std::optional<engine::Matrix4x4> cmdbufs_matrix; // for which they were built; none: build anew
    bool cmdbuf_shadows_needs_update = true;
    std::array<KindPasses, NUM_TRANSPARENT_SIDES> passes;
    int transparent_edges = -1; // a pass of the transparent material
    // Copies of the template's materials with another side left out.
    std::map<std::pair<uint64_t, int>, engine::Owned<engine::Material>> culling;
    engine::Owned<engine::Material> passthrough_depth, shadow_depth, shadow_depth_back;

    engine::Owned<engine::GpuBuffer> gb_small_shared_stuff;
    engine::Owned<engine::GpuBuffer> gb_edge_colors; // made when edges have colours
    std::vector<engine::Vector4> small_shared_stuff;
    bool animation_upload_pending = false;
    engine::Bounds animated_reach; // for which the command buffers were built

    engine::Vector3 light_direction{0, -1, 0};
    bool update_light_direction = false; // the stored light is old
    std::unique_ptr<LightDirectionRecomputer> ldr;
    float light_probe_factor = 1, pseudo_opaque_alpha = 1, fastssao = 0;
    bool high_quality = true, write_depth_texture = false;
    EdgeStyle edge_style;
    engine::Event<ZozeRevezu&>::Token fade_token = 0;

    std::unique_ptr<HQEdgesBuilder> hqedgesbuilder;
    std::unique_ptr<EdgesProfile> edges_profile;

    State();
    ~State();

    std::vector<std::shared_ptr<MeshInfo>> FaceMeshes() const; // those fed so far

    // ZozeRevezu.cpp: bringing the GPU up to date
    void PreCull(ZozeRevezu& owner, engine::Camera& camera);
    void MainThreadFlushGeometry(ZozeRevezu& owner);
    void RefreshOutlines(ZozeRevezu& owner);
    void AdoptMeshes(ZozeRevezu& owner);
    void BuildPairTable(DrawnMesh& mesh);
    bool PrepareUploads();
    void Upload(DrawnMesh& mesh);
    void BindBuffers(DrawnMesh& mesh);
    engine::Ref<engine::Material> Culling(engine::Ref<engine::Material> base, int cull);

    // CommandBuffers.cpp: drawing it
    void FindPasses(ZozeRevezu& owner);
    void BuildCommandBuffers(ZozeRevezu& owner, const engine::Matrix4x4& matrix);
    void StartCommandBuffers(ZozeRevezu& owner);
    void SetEdgeLook(ZozeRevezu& owner);
    void LightFaces();
    class Actions;
    void AddFaces(ZozeRevezu& owner, DrawnMesh& mesh, const engine::Matrix4x4& matrix,
                  Actions& actions);
    void AddPseudoOpaqueFaces(DrawnMesh& mesh, const engine::Matrix4x4& matrix, Actions& actions);
    engine::Bounds WhereDrawn(const DrawnMesh& mesh) const;
    engine::MeshParts PartsOf(const DrawnMesh& mesh) const;
    engine::Bounds FindAnimatedReach() const;
    void BuildShadows(ZozeRevezu& owner);
    void DrawStandaloneEdges(ZozeRevezu& owner, DrawnMesh& mesh, unsigned opts,
                             const engine::Matrix4x4& matrix);
    engine::Ref<engine::Material> PassthroughDepth(ZozeRevezu& owner);
};
