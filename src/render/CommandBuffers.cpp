// The part of the renderer that says what is drawn when. One draw a big mesh and pass; the command
// buffers are built anew when something was uploaded, when the model moved, or when a setting
// changed.

#include <cmath>

#include "engine/frame/Log.h"
#include "engine/xr/Xr.h"
#include "render/DashPatterns.h"
#include "render/DrawnModel.h"
#include "render/EdgeColors.h"
#include "render/EdgesProfile.h"
#include "render/HQEdgesBuilder.h"
#include "render/LightDirection.h"
#include "render/PassthroughMeshObj.h"

using namespace engine;

namespace {

// Below this a pseudo-opaque face casts no shadow.
constexpr float PSEUDO_OPAQUE_ALPHA_SHADOW_THRESHOLD = 0.3973f;

namespace kw {
const Prop SHOW_EDGES{"H_SHOW_EDGES"}, HIGH_QUALITY{"H_HIGH_QUALITY"}, EDGE_COLORS{"H_EDGE_COLORS"};
const Prop THICK_EDGE{"H_THICK_EDGE"}, WITH_FADEOUT{"H_WITH_FADEOUT"};
const Prop ANIM_NO_BRANCH{"H_ANIM_NO_BRANCH"};
} // namespace kw

namespace prop {
const Prop FIX_ALPHA{"MPostProcessFixAlpha"}, FORCE_DITHERING{"MShadowForceDithering"};
const Prop EDGE_WIDTH{"MEdgeWidth"}, ALTERNATE_COLOR{"AlternateStemColor"};
const Prop EDGE_COLORS_ARRAY{"MEdgeColorsArray"}, SKIPPED_COLOR{"SkippedContentFrameColor"};
const Prop LOCAL_CAMERA{"MEdgeLocalCameraPos"}, EXTRA_THICKNESS{"MProfileEdgeExtraThickness"};
const Prop SHARED{"CBufZozeRevezu"}, LIGHT_COLOR{"MLightColor0"};
const Prop DEPTH_TEXTURE{"MCameraDepthTexture0"}, DEPTH_TEXTURE_F{"MCameraDepthTextureF"};
const Prop DEPTH_TEXEL_SIZE{"_CameraDepthTexture_TexelSize"};
const Prop SSAO_INFO{"MFastSSAOScreenInfo"}, SSAO_SAMPLES{"MFastSSAOSamples"};
const Prop ENABLE_SHADOWS{"MVSMEnableShadows"}, DARKER_AREAS{"MVSMDarkerAreas"};
const Prop REV_LIGHT_DIRECTION{"MRevLightDirection"}, AMBIENT{"MAmbientLightingFactors"};
} // namespace prop

} // namespace

// What one rebuild draws, sorted by when; equal keys keep the order of the meshes.
class ZozeRevezu::State::Actions {
public:
    static constexpr int EARLY_DEPTH = -20, RESTORE_TARGETS = -15, OPAQUE_TWO_SIDED = -10,
                         OTHER_OPAQUE = -9, RELEASE_TARGETS = -5, TRANSPARENT_EDGES = -1,
                         TRANSPARENT = 0, PSEUDO_DEPTH = 40, PSEUDO_COLOR = 50, EDGES = 99;
    void Add(int key, std::function<void()> run) { actions.emplace_back(key, std::move(run)); }
    void Run()
    {
        std::stable_sort(actions.begin(), actions.end(),
                         [](const auto& a, const auto& b) { return a.first < b.first; });
        for (auto& [key, run] : actions)
            run();
    }

private:
    std::vector<std::pair<int, std::function<void()>>> actions;
};

namespace {

int Samples()
{
    return std::max(Gpu().samples, 1);
}

struct PixelSize {
    float width, height;
};
PixelSize EyeSize()
{
    if (TheDevice().Present()) {
        TargetInfo eye = TheDevice().EyeTarget();
        return {float(eye.width), float(eye.height)};
    }
    if (Ref<Camera> main = Camera::Main())
        return {float(main->PixelWidth()), float(main->PixelHeight())};
    return {1, 1};
}

// Depth into a texture of its own, together with the colours.
void KeepDepthTexture(CommandBuffer& opaque)
{
    TargetInfo info;
    info.format = Format::RFloat;
    info.samples = Samples();
    opaque.GetTemporary(prop::DEPTH_TEXTURE, info, Filter::Point);
    opaque.SetTargets({prop::DEPTH_TEXTURE}, CAMERA_TARGET);
    opaque.ClearTarget(false, true, Vector4(1));
    PixelSize size = EyeSize();
    if (TheDevice().Present())
        size = {std::floor(size.width * TheDevice().EyeScale()),
                std::floor(size.height * TheDevice().EyeScale())};
    opaque.Set(prop::DEPTH_TEXEL_SIZE,
               Vector4(1 / size.width, 1 / size.height, size.width, size.height));
    opaque.SetTargets({CAMERA_TARGET, prop::DEPTH_TEXTURE}, CAMERA_TARGET);
}

// Distances at half the size, and where around a pixel to look for what darkens it.
void SetupFastSSAO(CommandBuffer& opaque, float strength, bool with_depth_texture,
                   ZozeRevezu::State::Actions& actions)
{
    if (strength <= 0) {
        opaque.Set(prop::SSAO_INFO, Vector4(0));
        return;
    }
    PixelSize eye = EyeSize();
    TargetInfo info;
    info.width = int(eye.width * 0.5f + 0.9f);
    info.height = int(eye.height * 0.5f + 0.9f);
    info.format = Format::RFloat;
    info.depth_bits = 24;
    opaque.GetTemporary(prop::DEPTH_TEXTURE_F, info, Filter::Point);
    opaque.SetTargets({prop::DEPTH_TEXTURE_F}, prop::DEPTH_TEXTURE_F);
    opaque.ClearTarget(true, true, Vector4(9999999, 0, 0, 1));

    float radius = 0.4f + 0.70000005f * std::clamp(strength * 0.4f / 0.7f, 0.0f, 1.0f);
    constexpr float RING_OFFSETS[] = {0, -0.72f, 1.44f, -3.0f};
    std::vector<Vector4> samples;
    for (float offset : RING_OFFSETS)
        for (int j = 0; j < 5; ++j) {
            float r = radius * (j + 3) * 2.4f, a = (offset + j) * 1.7f;
            samples.emplace_back(std::cos(a) * r * 1.4142135f, std::sin(a) * r * 1.4142135f, 0, 0);
        }
    opaque.Set(prop::SSAO_SAMPLES, samples);

    using Actions = ZozeRevezu::State::Actions;
    actions.Add(Actions::RESTORE_TARGETS, [&opaque, with_depth_texture] {
        if (with_depth_texture)
            opaque.SetTargets({CAMERA_TARGET, prop::DEPTH_TEXTURE}, CAMERA_TARGET);
        else
            opaque.SetTarget({});
    });
    actions.Add(Actions::RELEASE_TARGETS,
                [&opaque] { opaque.ReleaseTemporary(prop::DEPTH_TEXTURE_F); });

    float tangent = 0.57735f, width = eye.width, height = eye.height;
    if (Ref<Camera> main = Camera::Main()) {
        tangent = std::tan(main->field_of_view * 0.017453292f * 0.5f);
        width = float(main->PixelWidth());
        height = float(main->PixelHeight());
    }
    opaque.Set(prop::SSAO_INFO, Vector4(0.4f * strength + 0.15f, tangent / (0.25f * height),
                                        -tangent * width / height, -tangent));
}

} // namespace

// ── Passes ──

void ZozeRevezu::State::FindPasses(ZozeRevezu& owner)
{
    auto find = [](Ref<Material> material, const char* name) {
        int pass = material && material->shader ? material->shader->FindPass(name) : -1;
        if (pass < 0)
            Log::Error(std::string("pass not found: ") + name);
        return pass;
    };
    auto opaque = [&](const char* name) { return find(owner.faceOpaqueMaterial, name); };
    auto transparent = [&](const char* name) { return find(owner.faceTransparentMaterial, name); };
    auto early = [&](const char* name) { return find(owner.faceEarlyDepthMaterial, name); };
    constexpr int FRONT = 1, BACK = 2;

    int two_sided = opaque("OPAQUE_TWO_SIDED");
    int front_only = opaque("FRONT_OPAQUE_BACK_DEPTHONLY");
    int blended = transparent("TRANSPARENT_TWO_SIDED");
    transparent_edges = transparent("EDGES");
    int early_opaque = early("OPAQUE"), early_back = early("BACK_DEPTHONLY");
    auto& p = passes;
    p[0] = {.opaque = two_sided, .early_depth = early_opaque};
    p[1] = {.opaque = two_sided,
            .transparent = blended,
            .early_depth = early_opaque,
            .early_cull = BACK};
    p[2] = {.transparent = blended};
    p[3] = {.opaque = front_only, .transparent = blended, .early_depth = early_back};
    p[4] = {.opaque = front_only,
            .transparent = blended,
            .early_depth = early_back,
            .early_cull = FRONT};
    p[5] = {.opaque = opaque("DEPTHONLY_TWO_SIDED"),
            .transparent = blended,
            .early_depth = early("DEPTHONLY_TWO_SIDED")};
    p[7] = {.transparent = transparent("PSEUDOOPAQUE_TWO_SIDED"),
            .pseudo_opaque = true,
            .pseudo_depth = transparent("DEPTH_PSEUDOOPAQUE_TWO_SIDED")};
    p[8] = {.transparent = blended,
            .pseudo_opaque = true,
            .pseudo_depth = transparent("DEPTH_FRONT_PSEUDOOPAQUE_BACK_CULLED")};
    p[9] = {.transparent = blended, .pseudo_opaque = true};
    p[10] = {.opaque = opaque("PASSTHROUGH_MAT"),
             .early_depth = early_back,
             .early_cull = FRONT,
             .passthrough = true};
}

// ── Building ──

void ZozeRevezu::State::BuildCommandBuffers(ZozeRevezu& owner, const Matrix4x4& matrix)
{
    cmdbufs_matrix = matrix;
    CommandBuffer& opaque = *cmdbuf_opaque.Get();
    StartCommandBuffers(owner);
    SetEdgeLook(owner);
    PassthroughMeshObj::DrawPassthroughMesh(*cmdbuf_transparent.Get());
    const unsigned opts = edge_style.opts;
    const bool hq_edges = opts & EdgeStyle::DrawHQEdges;
    if (hq_edges)
        hqedgesbuilder->Setup();

    animated_reach = FindAnimatedReach();
    animated_reach.extents *= 1.25f; // they go on
    Actions actions;
    if (write_depth_texture)
        KeepDepthTexture(opaque);
    SetupFastSSAO(opaque, fastssao, write_depth_texture, actions);
    LightFaces();

    for (const auto& each : drawn) {
        DrawnMesh& mesh = *each;
        if (!mesh.nonempty)
            continue;
        mesh.within = WhereDrawn(mesh);
        mesh.parts = PartsOf(mesh);
        if (mesh.IsEdges()) {
            actions.Add(Actions::EDGES,
                        [&, opts] { DrawStandaloneEdges(owner, mesh, opts, matrix); });
            continue;
        }
        const bool as_pseudoopaque = passes[mesh.Kind()].pseudo_opaque && pseudo_opaque_alpha < 1;
        if (as_pseudoopaque)
            AddPseudoOpaqueFaces(mesh, matrix, actions);
        else
            AddFaces(owner, mesh, matrix, actions);
        if (hq_edges)
            hqedgesbuilder->Add(mesh, as_pseudoopaque);
    }
    actions.Run();

    if (hq_edges)
        hqedgesbuilder->Flush(owner, *this, matrix);
    if (edges_profile)
        edges_profile->Render(opaque, owner.profileEdgeMaterial, opts, matrix);
}

// Empty, but for the settings that all draws share.
void ZozeRevezu::State::StartCommandBuffers(ZozeRevezu& owner)
{
    for (const Ref<CommandBuffer>& commands :
         {cmdbuf_opaque.Get(), cmdbuf_transparent.Get(), cmdbuf_pseudoopaque.Get()}) {
        commands->Clear();
        commands->SetKeyword(kw::SHOW_EDGES, edge_style.opts & EdgeStyle::DrawEdgesOnFaces);
        commands->SetKeyword(kw::HIGH_QUALITY, high_quality);
        commands->Set(prop::EDGE_WIDTH, edge_style.AsKey());
        commands->Set(prop::ALTERNATE_COLOR, LinearColor(owner.alternateStemColor).linear);
        commands->SetConstants(prop::SHARED, gb_small_shared_stuff.Get(), 0,
                               SharedTable::SIZE * 16);
    }
}

void ZozeRevezu::State::SetEdgeLook(ZozeRevezu& owner)
{
    const unsigned opts = edge_style.opts;
    CommandBuffer& opaque = *cmdbuf_opaque.Get();
    opaque.SetKeyword(kw::EDGE_COLORS, opts & EdgeStyle::ColoredEdges);
    auto colors = EdgeColorsArray();
    colors[int(EdgeColor::Alternate)] = LinearColor(owner.alternateStemColor).linear;
    colors[int(EdgeColor::SkippedContentFrame)] =
        LinearColor(owner.skippedContentFrameColor).linear;
    if (opts & EdgeStyle::ColoredEdges) {
        int count = int(colors.size()), stride = sizeof(colors[0]);
        if (!gb_edge_colors.Get())
            gb_edge_colors = Owned<GpuBuffer>(GpuBuffer::Create(count, stride, CONSTANT));
        gb_edge_colors->Write(colors.data(), 0, count);
        for (const Ref<CommandBuffer>& commands : {cmdbuf_opaque.Get(), cmdbuf_pseudoopaque.Get()})
            commands->SetConstants(prop::EDGE_COLORS_ARRAY, gb_edge_colors.Get(), 0,
                                   count * stride);
    } else
        opaque.Set(prop::SKIPPED_COLOR, colors[int(EdgeColor::SkippedContentFrame)]);
    if (opts & (EdgeStyle::DrawStandaloneEdgesThicker | EdgeStyle::DrawThickProfiles)) {
        float height = TheDevice().Present() ? float(TheDevice().EyeTarget().height) : 1920;
        opaque.Set(prop::EXTRA_THICKNESS, std::min(height / 1920, 1.0f));
    }
}

// In high quality each pixel is lit by itself; otherwise each face keeps how light it is.
void ZozeRevezu::State::LightFaces()
{
    if (!high_quality) {
        if (update_light_direction)
            for (const auto& mesh : drawn)
                if (mesh->nonempty && !mesh->IsEdges())
                    ldr->Recompute(mesh->buffers, light_direction);
        update_light_direction = false;
        return;
    }
    const auto probe = MLightProbeUtility::GetSphericalHarmonicsL2({0, 1, 0}, light_probe_factor);
    Vector4 light(0);
    if (Ref<Light> sun = GetMainLight())
        light = LinearColor(sun->color).linear * sun->intensity;
    for (const auto& mesh : drawn)
        if (mesh->nonempty && !mesh->IsEdges()) {
            MLightProbeUtility::SetSHCoefficients(probe, mesh->mpb);
            mesh->mpb.Set(prop::LIGHT_COLOR, light);
        }
}

static void DrawFaces(CommandBuffer& commands, const DrawnMesh& mesh, const Matrix4x4& matrix,
                      Ref<Material> material, int pass)
{
    commands.SetKeyword(kw::ANIM_NO_BRANCH, mesh.buffers.moving.empty());
    DrawParts(commands, mesh.buffers.mesh.Get(), mesh.parts, matrix, material, pass, mesh.mpb);
}

void ZozeRevezu::State::AddPseudoOpaqueFaces(DrawnMesh& mesh, const Matrix4x4& matrix,
                                             Actions& actions)
{
    if (pseudo_opaque_alpha <= 0)
        return;
    const int kind = mesh.Kind();
    const KindPasses how = passes[kind];
    CommandBuffer& commands = *cmdbuf_pseudoopaque.Get();
    if (how.pseudo_depth >= 0)
        actions.Add(kind + Actions::PSEUDO_DEPTH, [&, how] {
            DrawFaces(commands, mesh, matrix, mesh.rendering_material_t, how.pseudo_depth);
        });
    actions.Add(kind + Actions::PSEUDO_COLOR, [&, how] {
        commands.Set(prop::FIX_ALPHA, pseudo_opaque_alpha);
        DrawFaces(commands, mesh, matrix, mesh.rendering_material_t, how.transparent);
    });
}

void ZozeRevezu::State::AddFaces(ZozeRevezu& owner, DrawnMesh& mesh, const Matrix4x4& matrix,
                                 Actions& actions)
{
    CommandBuffer& opaque = *cmdbuf_opaque.Get();
    CommandBuffer& transparent = *cmdbuf_transparent.Get();
    const int kind = mesh.Kind();
    KindPasses how = passes[kind];
    Ref<Material> material_o = mesh.rendering_material_o;
    Ref<Material> material_t = mesh.rendering_material_t;
    if (how.pseudo_opaque) { // at full alpha they are what they pretend to be
        int plain = kind - int(TransparentSides::PseudoOpaque);
        how = passes[plain];
        material_o = Culling(owner.faceOpaqueMaterial, plain == 1 ? 2 : 0);
        material_t = Culling(owner.faceTransparentMaterial, plain == 1 ? 1 : 0);
    }
    auto add = [&](int key, CommandBuffer& commands, Ref<Material> material, int pass) {
        actions.Add(key,
                    [&, material, pass] { DrawFaces(commands, mesh, matrix, material, pass); });
    };
    if (how.early_depth >= 0 && fastssao > 0)
        add(Actions::EARLY_DEPTH, opaque,
            how.passthrough ? PassthroughDepth(owner)
                            : Culling(owner.faceEarlyDepthMaterial, how.early_cull),
            how.early_depth);
    if (how.opaque >= 0)
        add(how.opaque == passes[0].opaque ? Actions::OPAQUE_TWO_SIDED : Actions::OTHER_OPAQUE,
            opaque, material_o, how.opaque);
    if (how.transparent < 0)
        return;
    if (edge_style.opts & EdgeStyle::DrawEdgesOnFaces)
        add(Actions::TRANSPARENT_EDGES, transparent, material_t, transparent_edges);
    // What is cut out hides glass behind it by its depth, and comes before glass in front.
    const bool is_cut_out = kind == int(TransparentSides::OpaqueCutout) ||
                            kind == int(TransparentSides::TransparentCutout) ||
                            kind == int(TransparentSides::CutoutCutout);
    actions.Add(Actions::TRANSPARENT + (is_cut_out ? 0 : kind), [&, material_t, how] {
        transparent.Set(prop::FIX_ALPHA, 1.0f);
        DrawFaces(transparent, mesh, matrix, material_t, how.transparent);
    });
}

// What lies behind a window to the real room shows only where the texels are nearly solid.
Ref<Material> ZozeRevezu::State::PassthroughDepth(ZozeRevezu& owner)
{
    if (!passthrough_depth.Get()) {
        passthrough_depth = Owned<Material>(owner.faceEarlyDepthMaterial->Copy());
        passthrough_depth->Set("MCull", 1);
        passthrough_depth->Set(prop::FIX_ALPHA, 0.499f);
    }
    return passthrough_depth.Get();
}

Bounds ZozeRevezu::State::WhereDrawn(const DrawnMesh& mesh) const
{
    Bounds bounds(mesh.bounds);
    if (!mesh.buffers.moving.empty())
        bounds.Enclose(animated_reach);
    return bounds;
}

// What an animation moves is drawn wherever the whole mesh may be; the rest where it stands.
MeshParts ZozeRevezu::State::PartsOf(const DrawnMesh& mesh) const
{
    if (mesh.buffers.moving.empty())
        return mesh.buffers.at_rest;
    auto parts = std::make_shared<std::vector<MeshPart>>(*mesh.buffers.at_rest);
    for (int part : mesh.buffers.moving)
        parts->at(part).bounds = mesh.within;
    return parts;
}

// The whole model, as each animation moves it now.
Bounds ZozeRevezu::State::FindAnimatedReach() const
{
    BBoxBuilder box;
    for (const auto& mesh : drawn)
        if (mesh->nonempty)
            box.Add(mesh->bounds);
    const Bounds still(box.GetBBox());
    Bounds reach = still;
    for (int at = SharedTable::ANIM_MATRICES; at < SharedTable::ANIM_INVERSES; at += 3)
        reach.Enclose(Transformed(
            still, glm::transpose(Matrix4x4(small_shared_stuff[at], small_shared_stuff[at + 1],
                                            small_shared_stuff[at + 2], Vector4(0, 0, 0, 1)))));
    return reach;
}

void ZozeRevezu::State::DrawStandaloneEdges(ZozeRevezu& owner, DrawnMesh& mesh, unsigned opts,
                                            const Matrix4x4& matrix)
{
    static const Prop SEGMENTS{"MEdgeVertices"}, WORDS{"MEdgeAnimCol"};
    CommandBuffer& opaque = *cmdbuf_opaque.Get();
    const int at_once = Gpu().max_buffer_texels / 2; // shaders reach so many edges: usually all
    auto draw = [&](int pass, int vertices) {        // so many an edge
        for (auto part = mesh.parts->begin(); part != mesh.parts->end();) {
            const int first = part->first_index;
            auto parts = std::make_shared<std::vector<MeshPart>>();
            for (; part != mesh.parts->end() &&
                   part->first_index + part->index_count - first <= at_once;
                 ++part)
                parts->push_back({(part->first_index - first) * vertices,
                                  part->index_count * vertices, part->bounds});
            Properties block;
            block.Set(SEGMENTS, BufferRange{mesh.buffers.Shown().vertices.Get(),
                                            first * int(sizeof(EdgeSegment))});
            block.Set(WORDS, BufferRange{mesh.buffers.Shown().Qs.Get(), first * 2});
            DrawParts(opaque, Topology::Lines, parts, matrix, owner.edgeMaterial, pass, block);
        }
    };
    bool thick = opts & EdgeStyle::DrawStandaloneEdgesThicker;
    opaque.SetKeyword(kw::THICK_EDGE, thick);
    draw(0, thick ? 8 : 2);
    if (opts & EdgeStyle::DrawTransparencyStandaloneEdges) {
        opaque.SetKeyword(kw::WITH_FADEOUT, opts & EdgeStyle::FadeOutTransparency);
        draw(1, 2);
    }
}

// ── Shadows ──

Ref<CommandBuffer> ZozeRevezu::BuildShadowCommandBuffer()
{
    if (state->cmdbuf_shadows_needs_update)
        state->BuildShadows(*this);
    return state->cmdbuf_shadows.Get();
}

void ZozeRevezu::State::BuildShadows(ZozeRevezu& owner)
{
    static const Prop VERTICES{"MCompactVertices"}, NORMALS{"MNormals"};
    cmdbuf_shadows_needs_update = false;
    if (!shadow_depth.Get()) {
        shadow_depth = Owned<Material>(Material::Create(owner.shadowVSMDepthShader));
        shadow_depth_back = Owned<Material>(shadow_depth->Copy());
        shadow_depth_back->Set("MCull", 1);
    }
    CommandBuffer& commands = *cmdbuf_shadows.Get();
    commands.Clear();
    // This runs before any camera has bound it.
    commands.SetConstants(prop::SHARED, gb_small_shared_stuff.Get(), 0, SharedTable::SIZE * 16);
    for (auto mesh = drawn.rbegin(); mesh != drawn.rend(); ++mesh) {
        DrawnMesh& m = **mesh;
        if (!m.nonempty || m.IsEdges())
            continue;
        bool pseudo = passes[m.Kind()].pseudo_opaque;
        if (pseudo && pseudo_opaque_alpha < PSEUDO_OPAQUE_ALPHA_SHADOW_THRESHOLD)
            continue;
        bool passthrough = passes[m.Kind()].passthrough;
        bool whole = m.Kind() == 0 || passthrough || (m.Kind() == 7 && pseudo_opaque_alpha >= 1);
        Properties block; // the pass that leaves out clear texels needs the textures
        if (whole) {
            block.Set(VERTICES, m.buffers.Shown().vertices.Get());
            block.Set(NORMALS, m.buffers.Shown().normals.Get());
        } else {
            block = m.mpb;
        }
        block.Set(prop::FORCE_DITHERING, !pseudo ? 0 : pseudo_opaque_alpha < 1 ? 0.5f : 1);
        DrawParts(commands, m.buffers.mesh.Get(), m.parts, Matrix4x4(1),
                  (passthrough ? shadow_depth_back : shadow_depth).Get(), whole ? 0 : 1, block);
    }
}

// ── Settings ──

void ZozeRevezu::InvalidateCmdbufs()
{
    state->cmdbufs_matrix.reset();
}

bool ZozeRevezu::HighQuality() const
{
    return state->high_quality;
}
void ZozeRevezu::SetHighQuality(bool on)
{
    if (std::exchange(state->high_quality, on) == on)
        return;
    {
        std::lock_guard hold(state->meshes->updates_lock);
        state->meshes->must_refresh_all_materials = true;
    }
    Flush();
}

float ZozeRevezu::FastSSAO() const
{
    return state->fastssao;
}
void ZozeRevezu::SetFastSSAO(float strength)
{
    if (std::exchange(state->fastssao, strength) != strength)
        InvalidateCmdbufs();
}

bool ZozeRevezu::WriteMCameraDepthTexture0() const
{
    return state->write_depth_texture;
}
void ZozeRevezu::SetWriteMCameraDepthTexture0(bool on)
{
    if (std::exchange(state->write_depth_texture, on) != on)
        InvalidateCmdbufs();
}

EdgeStyle ZozeRevezu::ActiveEdgeStyle() const
{
    return state->edge_style;
}
void ZozeRevezu::SetActiveEdgeStyle(const EdgeStyle& style)
{
    EdgeStyle old = std::exchange(state->edge_style, style);
    unsigned changed = old.opts ^ style.opts;
    Vector4 moved = style.AsKey() - old.AsKey();
    if (changed == 0 && glm::dot(moved, moved) < 1e-10f)
        return;
    InvalidateCmdbufs();
    if (changed != 0)
        for (auto& mesh : state->drawn)
            mesh->hqedges_args_indices = {};
    if (changed & EdgeStyle::ComputeProfileEdges) {
        state->meshes->profiles.changed = true;
        state->meshes->pending_updates = true;
    }

    actionAfterFirstPreCull.Remove(state->fade_token);
    if (style.opts & EdgeStyle::FadeOutTransparency)
        state->fade_token = actionAfterFirstPreCull.Add([](ZozeRevezu& me) {
            // Edges seen through faces fade with their distance from the head.
            float reach = me.state->edge_style.regular_edge_backface_maxdist;
            if (Ref<Camera> head = Camera::Main())
                GlobalProperties().Set(prop::LOCAL_CAMERA, Vector4(me.transform->PointToLocal(
                                                                       head->transform->Position()),
                                                                   1 / (reach * reach)));
        });
}

float ZozeRevezu::GetPseudoOpaqueAlpha() const
{
    return state->pseudo_opaque_alpha;
}
bool ZozeRevezu::SetPseudoOpaqueAlpha(float alpha)
{
    float old = std::exchange(state->pseudo_opaque_alpha, alpha);
    if (old == alpha)
        return false;
    InvalidateCmdbufs();
    bool dithered_or_not = (old < 1) != (alpha < 1);
    bool casts = alpha >= PSEUDO_OPAQUE_ALPHA_SHADOW_THRESHOLD;
    bool crossed = casts != (old >= PSEUDO_OPAQUE_ALPHA_SHADOW_THRESHOLD);
    if (crossed || dithered_or_not)
        state->cmdbuf_shadows_needs_update = true;
    return crossed || dithered_or_not;
}

// ── Light ──

void ZozeRevezu::SetLightDirection(Vector3 direction)
{
    Vector3 moved = direction - state->light_direction;
    if (glm::dot(moved, moved) <= 1e-10f)
        return;
    state->light_direction = direction;
    state->update_light_direction = true;
    GlobalProperties().Set(prop::REV_LIGHT_DIRECTION,
                           LightDirectionRecomputer::ComputeMRevLightDirection(direction));
    if (!state->high_quality)
        InvalidateCmdbufs();
}

void ZozeRevezu::SetGlobalAmbientLight(float ambient, float contrast)
{
    float a = std::pow(ambient, 1.2f), shade = a * (1.84f - 0.84f * a);
    GlobalProperties().Set(prop::AMBIENT,
                           Vector4(shade, (0.9f * a + 0.57f - shade) / 127.5f, contrast, 0));
    float factor = 2 * std::clamp(a, 0.0f, 1.0f);
    if (std::exchange(state->light_probe_factor, factor) != factor && state->high_quality)
        InvalidateCmdbufs();
}

void ZozeRevezu::SetGlobalShadows(float fraction)
{
    GlobalProperties().Set(prop::ENABLE_SHADOWS,
                           fraction > 0 ? int(PairWord::RECEIVES_SHADOWS) : 0);
    if (fraction > 0)
        GlobalProperties().Set(prop::DARKER_AREAS,
                               Vector4(1 - fraction, std::pow(1 - fraction, 0.75f), 0, 0));
}

void ZozeRevezu::LightProbesUpdated()
{
    if (state->high_quality)
        InvalidateCmdbufs();
}

Ref<Light> ZozeRevezu::GetMainLight()
{
    static Ref<Light> main_light;
    if (main_light)
        return main_light;
    for (Ref<Light> light : FindAll<Light>())
        if (light->Running() && (!main_light || light->intensity > main_light->intensity))
            main_light = light;
    static bool said = false; // a model that moves asks every frame
    if (!main_light && !std::exchange(said, true))
        Log::Info("ZozeRevezu: main light not found!");
    return main_light;
}

void ZozeRevezu::FixDashedEdgeScale(float model_scale)
{
    ::FixDashedEdgeScale(model_scale);
}
