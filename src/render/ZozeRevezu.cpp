/*
 * Keeps the model's big meshes on the GPU and has command buffers draw them on the cameras that
 * show the model. PreCull attaches the buffers to a camera at first sight and, once a frame, runs
 * MainThreadFlushGeometry: new meshes are adopted, uploads prepared within a budget, then tables,
 * buffers and command buffers are renewed. The geometry thread shares BigMeshes with it, guarded
 * by updates_lock and announced by pending_updates. Animation matrices are collected in a table in
 * main memory and uploaded by an action that runs after the flush.
 */
#include "render/ZozeRevezu.h"

#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "engine/scene/Template.h"
#include "render/DefaultNormals.h"
#include "render/DrawnModel.h"
#include "render/EdgeColors.h"
#include "render/EdgesProfile.h"
#include "render/HQEdgesBuilder.h"
#include "render/LightDirection.h"
#include "render/PassthroughMeshObj.h"

using namespace engine;

ENGINE_COMPONENT(ZozeRevezu)

ZozeRevezu::State::State() : small_shared_stuff(SharedTable::SIZE, Vector4(0))
{
    for (int i = 0; i < SharedTable::DEFAULT_NORMALS; ++i) {
        small_shared_stuff[2 * i] = Vector4(DefaultNormals()[i].u, 0);
        small_shared_stuff[2 * i + 1] = Vector4(DefaultNormals()[i].v, 0);
    }
    // Starts with identity matrices: three rows each, with the 1 on the diagonal. Offset 4 is the
    // middle row of the second matrix and gets its 1 in y.
    for (int i = SharedTable::ANIM_MATRICES; i < SharedTable::SIZE; ++i)
        small_shared_stuff[i][(i - SharedTable::ANIM_MATRICES) % 3] = 1;
}
ZozeRevezu::State::~State() = default;

ZozeRevezu::ZozeRevezu() : state(std::make_unique<State>()) {}
ZozeRevezu::~ZozeRevezu() = default;

// ── Life ──

void ZozeRevezu::OnStart()
{
    State& s = *state;
    if (!Gpu().version.starts_with("OpenGL"))
        Log::Error("GraphicsDeviceVersion is '" + Gpu().version +
                   "' but is_running_openGL is True");

    s.gb_small_shared_stuff = Owned<GpuBuffer>(GpuBuffer::Create(SharedTable::SIZE, 16, CONSTANT));
    s.gb_small_shared_stuff->Write(s.small_shared_stuff.data(), 0, SharedTable::SIZE);

    s.FindPasses(*this);
    auto make = [](const char* name) { return Owned<CommandBuffer>(CommandBuffer::Create(name)); };
    s.cmdbuf_opaque = make("BigMesh-opaque");
    s.cmdbuf_transparent = make("BigMesh-transparent");
    s.cmdbuf_pseudoopaque = make("BigMesh-pseudoopaque");
    s.cmdbuf_shadows = make("BigMesh-shadows");
    s.ldr = std::make_unique<LightDirectionRecomputer>(hsComputeShader, "RecomputeLightDirection");
    s.hqedgesbuilder = std::make_unique<HQEdgesBuilder>();

    s.before_cull = Camera::before_cull.Add([me = Ref<ZozeRevezu>(this)](Camera& camera) {
        if (me)
            me->state->PreCull(*me, camera);
    });
    s.passthrough_token =
        PassthroughMeshObj::onChangePassthrough().Add([me = Ref<ZozeRevezu>(this)] {
            if (me)
                me->InvalidateCmdbufs();
        });
    s.started = true;
    // Makes the first PreCull do a full flush, also for geometry that was fed before the start.
    s.meshes->pending_updates = true;

    static const Prop SHADOWS{"MVSMEnableShadows"}, AMBIENT{"MAmbientLightingFactors"};
    // These properties are global, so a value that somebody set before stays; the defaults fill in
    // where there is none.
    if (!GlobalProperties().Has(SHADOWS))
        SetGlobalShadows(1);
    if (!GlobalProperties().Has(AMBIENT))
        SetGlobalAmbientLight(0.5f, 0.2f);
    GlobalProperties().Set("MRevLightDirection",
                           LightDirectionRecomputer::ComputeMRevLightDirection(s.light_direction));
}

void ZozeRevezu::OnDestroyed()
{
    Camera::before_cull.Remove(state->before_cull);
    PassthroughMeshObj::onChangePassthrough().Remove(state->passthrough_token);
    for (Ref<Camera> camera : state->cameras) {
        if (!camera)
            continue;
        camera->Detach(Stage::BeforeOpaque, state->cmdbuf_opaque.Get());
        camera->Detach(Stage::BeforeTransparent, state->cmdbuf_transparent.Get());
        camera->Detach(Stage::AfterTransparent, state->cmdbuf_pseudoopaque.Get());
    }
    for (const auto& mesh : state->FaceMeshes())
        mesh->faces->mdata.Dispose();
    // The geometry may hold the feed longer; what belongs to the GPU goes now.
    state = std::make_unique<State>();
}

std::shared_ptr<IModelFeed> ZozeRevezu::Feed()
{
    if (!state->feed) {
        state->meshes->KeepMeshesWithin(Gpu().max_buffer_texels);
        state->feed = std::make_shared<ModelFeed>(state->meshes, Ref<ZozeRevezu>(this));
    }
    return state->feed;
}

std::shared_ptr<BigMeshes> ZozeRevezu::Meshes() const
{
    return state->meshes;
}

void ZozeRevezu::Flush()
{
    state->meshes->Flush();
}
bool ZozeRevezu::WaitingToFlush() const
{
    return state->meshes->WaitingToFlush();
}
void ZozeRevezu::MaterialsHaveBeenUpdated()
{
    state->meshes->MaterialsHaveBeenUpdated();
}
void ZozeRevezu::EdgesProfilesHaveBeenUpdated()
{
    state->meshes->profiles.changed = true;
}

// ── Once a frame ──

void ZozeRevezu::State::PreCull(ZozeRevezu& owner, Camera& camera)
{
    if (!camera.Enabled() && !camera.object->Get<IDrawsModel>())
        return;
    Ref<Camera> here(&camera);
    // Attaching comes before the frame check below, so a second camera that turns up in the same
    // frame gets its buffers too.
    if (std::find(cameras.begin(), cameras.end(), here) == cameras.end()) {
        Log::Info("ZozeRevezu " + owner.object->name + " starting on camera " +
                  camera.object->name);
        std::erase_if(cameras, [](const Ref<Camera>& known) { return !known; });
        cameras.push_back(here);
        camera.Attach(Stage::BeforeOpaque, cmdbuf_opaque.Get());
        camera.Attach(Stage::BeforeTransparent, cmdbuf_transparent.Get());
        camera.Attach(Stage::AfterTransparent, cmdbuf_pseudoopaque.Get());
    }
    // With three cameras the first does the work and the other two leave here.
    if (Frame::Number() == prev_frame_count)
        return;
    prev_frame_count = Frame::Number();
    MainThreadFlushGeometry(owner);
    owner.actionAfterFirstPreCull(owner);
}

void ZozeRevezu::State::MainThreadFlushGeometry(ZozeRevezu& owner)
{
    const Matrix4x4& matrix = owner.transform->LocalToWorld();
    if (!meshes->pending_updates) {
        // The command buffers depend on the model's matrix, so a move alone rebuilds them without
        // touching a mesh.
        if (cmdbufs_matrix != matrix)
            BuildCommandBuffers(owner, matrix);
        return;
    }
    // Cleared before the work: clearing it afterwards would lose a change announced in between.
    meshes->pending_updates = false; // what comes from now on is for the next frame
    {
        std::lock_guard hold(meshes->updates_lock);
        AdoptMeshes(owner);
        if (meshes->must_flush && !PrepareUploads()) {
            // must_flush stays set, so nothing of the load shows yet; what was there is drawn on,
            // with new command buffers if the model has moved.
            meshes->pending_updates = true; // the next frame goes on
            if (cmdbufs_matrix != matrix)
                BuildCommandBuffers(owner, matrix);
            return;
        }
        for (auto& mesh : drawn) {
            // The order matters: BuildPairTable clears the property block and makes the table, and
            // BindBuffers then puts the buffers of the finished upload into it.
            if (!mesh->IsEdges() &&
                (mesh->info->materials_updated || meshes->must_refresh_all_materials))
                BuildPairTable(*mesh);
            if (meshes->must_flush)
                Upload(*mesh);
            BindBuffers(*mesh);
        }
        meshes->must_flush = false;
        meshes->must_refresh_all_materials = false;
        meshes->intermediate_auto_flush = 0;
    }
    // Taken and cleared in one step, so a change made while the lists are read sets it again for
    // later.
    if (meshes->profiles.changed.exchange(false))
        RefreshOutlines(owner);
    cmdbuf_shadows_needs_update = true;
    BuildCommandBuffers(owner, matrix);
}

void ZozeRevezu::State::RefreshOutlines(ZozeRevezu& owner)
{
    if (!(edge_style.opts & EdgeStyle::ComputeProfileEdges)) {
        edges_profile.reset();
        return;
    }
    if (!edges_profile)
        edges_profile = std::make_unique<EdgesProfile>(owner.hsComputeShader);
    // Stays true when the lists can't be read now, so the outlines at hand are kept until a later
    // try. When RefreshNow returns false, they are freed.
    bool any = true;
    if (!meshes->profiles.TryRead(
            [&](auto&... lists) { any = edges_profile->RefreshNow(lists...); }))
        meshes->profiles.changed = meshes->pending_updates = true; // the next frame tries again
    if (!any)
        edges_profile.reset();
}

void ZozeRevezu::State::AdoptMeshes(ZozeRevezu& owner)
{
    // drawn runs parallel to th_bigmeshes, index by index: with 2 drawn and 5 known, meshes 2, 3
    // and 4 are adopted. The caller must hold updates_lock.
    while (drawn.size() < meshes->th_bigmeshes.size()) {
        int i = int(drawn.size());
        auto mesh = std::make_unique<DrawnMesh>(meshes->th_bigmeshes[i]);
        if (!mesh->IsEdges()) {
            // Where only one side of a kind belongs to a pass, the other is left out.
            constexpr int OFF = 0, FRONT = 1, BACK = 2;
            int kind = mesh->Kind();
            // Kind 1 culls backs in the opaque pass and fronts in the transparent one; kind 4
            // culls fronts in the opaque pass, kind 3 fronts in the transparent one.
            mesh->rendering_material_o = Culling(owner.faceOpaqueMaterial, kind == 1   ? BACK
                                                                           : kind == 4 ? FRONT
                                                                                       : OFF);
            mesh->rendering_material_t =
                Culling(owner.faceTransparentMaterial, kind == 1 || kind == 3 ? FRONT : OFF);
            mesh->buffers.mesh =
                Owned<Mesh>(Mesh::Create("BigMesh " + std::to_string(i) + " (" +
                                         std::to_string(kind) + " transparent sides)"));
            // Has BuildPairTable run in this same flush; BindBuffers needs the table it creates.
            mesh->info->materials_updated = true;
        }
        drawn.push_back(std::move(mesh));
    }
}

Ref<Material> ZozeRevezu::State::Culling(Ref<Material> base, int cull)
{
    if (cull == 0 || !base)
        return base;
    // One copy for each base and cull mode, made at the first request. Setting MCull on the base
    // itself would change it for its other users.
    auto& copy = culling[{base.Id(), cull}];
    if (!copy.Get()) {
        copy = Owned<Material>(base->Copy());
        copy->Set("MCull", cull);
    }
    return copy.Get();
}

// Flat, middling rough, not metallic: for textures that have a second slot but no picture for it.
static Ref<Texture> DefaultPbrTexture()
{
    static Ref<Texture> texture;
    if (!texture)
        texture = Texture::Create({1, 1, Format::RGBA32, {128, 128, 255, 0}}, false, false);
    return texture;
}

void ZozeRevezu::State::BuildPairTable(DrawnMesh& mesh)
{
    static const Prop SIZES{"GlobMatTexSizes"};
    static const auto SLOTS = [] {
        std::vector<Prop> slots;
        for (int i = 0; i < NUM_TEXTURES; ++i)
            slots.emplace_back("GlobMatTex" + std::to_string(i));
        return slots;
    }();

    // Shaders need the whole block behind it, however few entries there are.
    if (!mesh.pair_table.Get())
        mesh.pair_table =
            Owned<GpuBuffer>(GpuBuffer::Create(NUM_MATPAIR, sizeof(MaterialPairEntry), CONSTANT));
    std::vector<MaterialPairEntry> table = mesh.info->PairTable();
    mesh.pair_table->Write(table.data(), 0, int(table.size()));

    // Drops textures that are no longer installed, and with them what BindBuffers had set, which
    // is why that must run again afterwards.
    mesh.mpb.Clear();
    std::vector<Vector4> sizes(29);
    for (const auto& [texture, slot] : mesh.info->textures_installed) {
        // A texture of this sort takes two slots in a row: with slot 6 it fills GlobMatTex6 and
        // GlobMatTex7.
        if (texture->has_pbr_texture)
            mesh.mpb.Set(SLOTS[slot + 1],
                         texture->pbr_texture ? texture->pbr_texture : DefaultPbrTexture());
        mesh.mpb.Set(SLOTS[slot], texture->TextureOrGray());
        // The size is stored twice, NUM_TEXTURES_POW2 apart; both places must lie within the 29
        // entries.
        sizes[slot] = sizes[slot + NUM_TEXTURES_POW2] = Vector4(texture->texsize, 0, 0);
    }
    mesh.mpb.Set(SIZES, sizes);
    mesh.info->materials_updated = false;
}

// A large load is spread over frames, and all of it shows at once. True: the rest fits into this
// one.
bool ZozeRevezu::State::PrepareUploads()
{
    UploadBudget budget;
    // The meshes draw on one budget. The search stops at the first that isn't ready, so the later
    // ones wait for the next frame's budget.
    return std::all_of(drawn.begin(), drawn.end(), [&](auto& mesh) {
        bool prepared = true; // what throws does so again in Upload, which says it
        Guarded([&] { prepared = mesh->info->adder->PrepareUploads(mesh->buffers, budget); });
        return prepared;
    });
}

// A mesh whose upload fails isn't drawn and keeps its jobs; the others go on, and the load ends.
void ZozeRevezu::State::Upload(DrawnMesh& mesh)
{
    mesh.hqedges_args_indices = {};
    update_light_direction = true;
    try {
        mesh.info->adder->MainThreadFlush(mesh.buffers, mesh.nonempty, mesh.bounds);
        mesh.failed = false;
    } catch (const std::bad_alloc&) {
        // failed remembers the last try: a mesh that fails in ten flushes running is logged once,
        // and again after a success in between.
        if (!mesh.failed)
            Log::Exception(); // by its own name, which marks the run as one without memory
        mesh.failed = true;
        mesh.nonempty = false;
    } catch (const std::exception& error) {
        if (!mesh.failed)
            Log::Error("Part of the model can't be drawn: " + std::string(error.what()));
        mesh.failed = true;
        mesh.nonempty = false;
    }
}

void ZozeRevezu::State::BindBuffers(DrawnMesh& mesh)
{
    if (!mesh.nonempty || mesh.IsEdges())
        return;
    static const Prop PAIRS{"CBufMaterialPairColorOrTexID"}, BACK_OFFSET{"MTexCoordBackOffset"};
    static const Prop VERTICES{"MCompactVertices"}, NORMALS{"MNormals"};
    mesh.mpb.SetConstants(PAIRS, mesh.pair_table.Get(), 0, MATERIALPAIR_BLOCK_BYTES);
    mesh.mpb.Set(BACK_OFFSET, mesh.buffers.Shown().vertices->Count());
    mesh.mpb.Set(VERTICES, mesh.buffers.Shown().vertices.Get());
    mesh.mpb.Set(NORMALS, mesh.buffers.Shown().normals.Get());
}

// ── Contents ──

std::optional<Bounds> ZozeRevezu::TryGetLocalBounds() const
{
    // Meshes that are empty or failed to upload add nothing; if none is left, there are no bounds
    // rather than a box at zero.
    BBoxBuilder box;
    for (const auto& mesh : state->drawn)
        if (mesh->nonempty)
            box.Add(mesh->bounds);
    if (box.IsEmpty())
        return {};
    return Bounds(box.GetBBox());
}

std::vector<std::shared_ptr<MeshInfo>> ZozeRevezu::State::FaceMeshes() const
{
    // The lock covers just the copying. The shared pointers keep the meshes alive while the caller
    // works on without it.
    std::lock_guard hold(meshes->updates_lock);
    std::vector<std::shared_ptr<MeshInfo>> found;
    for (const auto& mesh : meshes->th_bigmeshes)
        if (mesh->faces)
            found.push_back(mesh);
    return found;
}

bool ZozeRevezu::ApplyMeshColliderData()
{
    bool all_prepared = true;
    // The &= calls Apply for each mesh, also after one that must try again, so whatever is ready
    // becomes colliders now.
    for (const auto& mesh : state->FaceMeshes())
        all_prepared &= mesh->faces->mdata.Apply(meshCollidersPrefab, transform) !=
                        MeshColliderData::EMustTryAgain;
    return all_prepared;
}

void ZozeRevezu::SetAnimationMatrix(int animation_number, const Matrix4x4& matrix)
{
    auto& table = state->small_shared_stuff;
    // Three rows are stored for the matrix and three for its inverse, so the matrix must be
    // invertible and affine. Number 5, row 2 lands 17 entries behind the start of its part.
    Matrix4x4 inverse = glm::inverse(matrix);
    for (int row = 0; row < 3; ++row) {
        table.at(SharedTable::ANIM_MATRICES + 3 * animation_number + row) = Row(matrix, row);
        table.at(SharedTable::ANIM_INVERSES + 3 * animation_number + row) = Row(inverse, row);
    }
    // All changes of a frame go in one upload.
    if (std::exchange(state->animation_upload_pending, true))
        return;
    // The action must remove itself, but its token exists only once Add has returned; the shared
    // pointer lets it be filled in afterwards.
    auto token = std::make_shared<Event<ZozeRevezu&>::Token>();
    *token = actionAfterFirstPreCull.Add([token](ZozeRevezu& me) {
        me.actionAfterFirstPreCull.Remove(*token);
        me.state->animation_upload_pending = false;
        me.state->gb_small_shared_stuff->Write(me.state->small_shared_stuff.data(), 0,
                                               SharedTable::SIZE);
        // Command buffers are rebuilt if animated parts reach beyond the box known so far. For
        // boxes along the axes, testing two opposite corners is enough.
        const Bounds reach = me.state->FindAnimatedReach(), &known = me.state->animated_reach;
        if (!known.Contains(reach.Min()) || !known.Contains(reach.Max()))
            me.InvalidateCmdbufs();
    });
}

// The leading :: picks the free function; without it the method would call itself.
void ZozeRevezu::SetEdgeColorByIndex(uint8_t index, Color color)
{
    ::SetEdgeColorByIndex(index, color);
}
