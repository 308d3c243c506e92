/*
 * Carries out recorded commands and turns them into draws, clears, copies and compute runs. A
 * Painter first gathers the camera's matrices, the lights and the fog; Run then calls the
 * commands, which call back into its methods. Draws of meshes and of bare vertices meet in
 * ForEachPass, which picks the program, sets values and state and issues the draw. Targets are
 * switched through Bind, which notes who drew last, so that Resume can bring a painter's target
 * back after another one has drawn. Temporary targets and buffers of instance matrices outlive the
 * painter in pools and are used again.
 */
#include "engine/gpu/Painter.h"

#include "engine/frame/Frame.h"
#include "engine/frame/Log.h"
#include "engine/gpu/Lists.h"
#include "engine/gpu/ShaderValues.h"
#include "engine/scene/Template.h"

namespace engine {

namespace {

// Numbers begin at 1, so 0 is nobody. An address wouldn't do, as a later painter may get the same
// one.
uint64_t painters = 0, last_painter = 0; // who drew last

struct Spare { // a released temporary target
    std::unique_ptr<TextureStore> store;
    int frame;
};
std::vector<Spare>& Spares()
{
    static std::vector<Spare> spares;
    return spares;
}

std::unique_ptr<TextureStore> TakeSpare(const TargetInfo& info)
{
    auto& spares = Spares();
    // Released in frame 100, a spare can be taken up to frame 110 and goes at the first request
    // after that.
    std::erase_if(spares, [](const Spare& spare) { return spare.frame < Frame::Number() - 10; });
    for (size_t i = 0; i < spares.size(); i++) {
        const TargetInfo& own = spares[i].store->info;
        // Everything that shapes the memory must be equal. The filter isn't compared: GetTemporary
        // keeps it beside the store.
        if (own.width == info.width && own.height == info.height && own.format == info.format &&
            own.depth_bits == info.depth_bits && own.samples == info.samples &&
            own.mipmaps == info.mipmaps && own.srgb == info.srgb) {
            // Comes back with whatever was drawn into it last, so who takes it must clear it or
            // cover it wholly.
            auto store = std::move(spares[i].store);
            spares.erase(spares.begin() + i);
            return store;
        }
    }
    auto store = std::make_unique<TextureStore>();
    store->is_target = true;
    store->info = info;
    store->width = info.width;
    store->height = info.height;
    store->format = info.format;
    store->srgb = info.srgb;
    return store;
}

GLenum Mode(Topology topology)
{
    switch (topology) {
    case Topology::Triangles:
        return GL_TRIANGLES;
    case Topology::Lines:
        return GL_LINES;
    case Topology::LineStrip:
        return GL_LINE_STRIP;
    case Topology::Points:
        return GL_POINTS;
    case Topology::Quads:
        break;
    }
    // The library has no quads; UploadIndices splits them, which bare vertices don't pass through.
    throw std::invalid_argument("quads are drawn from meshes only");
}

Ref<Mesh> BlitQuad() // x, y and texture coordinates from 0 to 1
{
    static Ref<Mesh> quad;
    if (!quad) {
        quad = Mesh::Create("Blit");
        // The corners run clockwise, which SetState takes for the visible side.
        quad->vertices = {{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}};
        quad->uv = {{0, 0, 0, 0}, {0, 1, 0, 0}, {1, 1, 0, 0}, {1, 0, 0, 0}};
        quad->sub_meshes = {{Topology::Triangles, {0, 1, 2, 0, 2, 3}}};
    }
    return quad;
}

Ref<Material> BlitMaterial()
{
    static Ref<Material> material;
    if (!material)
        material = Material::Create(Resource<Shader>("Blit"));
    return material;
}

} // namespace

// ── Matrices of instanced draws ──

namespace {

// A buffer whose draws of three frames ago are surely done: its memory is taken again as it is,
// since new memory costs several times what filling it does.
struct Chunk {
    GLuint buffer = 0;
    int64_t size = 0, used = 0;
    int frame = 0;
};
// A chunk last used in frame 10 is left alone in 11 and 12 and taken again in 13.
constexpr int FRAMES_UNDER_WAY = 3;
std::vector<Chunk>& Chunks()
{
    static std::vector<Chunk> chunks;
    return chunks;
}

// Finds room for one draw's matrices: behind those of this frame, in a chunk old enough to start
// over, or in a new one. The reference holds until the list of chunks changes.
Chunk& ChunkFor(int64_t bytes)
{
    const int frame = Frame::Number();
    for (Chunk& chunk : Chunks()) {
        if (chunk.frame != frame) {
            // Still read by the GPU perhaps, or too small even when empty.
            if (chunk.frame > frame - FRAMES_UNDER_WAY || chunk.size < bytes)
                continue;
            chunk.frame = frame;
            chunk.used = 0;
        }
        if (chunk.size - chunk.used >= bytes)
            return chunk;
    }
    // At least 1 MiB, room for 16384 matrices of 64 bytes, so that many small draws share a
    // buffer.
    Chunk chunk{0, std::max(bytes, int64_t{1} << 20), 0, frame};
    glGenBuffers(1, &chunk.buffer);
    glBindBuffer(GL_ARRAY_BUFFER, chunk.buffer);
    glBufferData(GL_ARRAY_BUFFER, chunk.size, nullptr, GL_DYNAMIC_DRAW);
    return Chunks().emplace_back(chunk);
}

} // namespace

// Copies the matrices to the GPU and tells where they lie, for DrawMesh in the same frame. There
// must be at least one: the library maps no empty range, and that ends in the exception.
InstanceRange StoreInstances(std::span<const Matrix4x4> places)
{
    gl::Use();
    const auto bytes = static_cast<int64_t>(places.size_bytes());
    Chunk& chunk = ChunkFor(bytes);
    glBindBuffer(GL_ARRAY_BUFFER, chunk.buffer);
    // Unsynchronized, so the library doesn't wait for draws that read this buffer. That is right
    // only because ChunkFor hands out bytes which no draw under way uses.
    void* memory = glMapBufferRange(GL_ARRAY_BUFFER, chunk.used, bytes,
                                    GL_MAP_WRITE_BIT | GL_MAP_UNSYNCHRONIZED_BIT);
    if (!memory)
        throw std::runtime_error("the GPU refused memory for " + std::to_string(places.size()) +
                                 " matrices");
    std::memcpy(memory, places.data(), bytes);
    glUnmapBuffer(GL_ARRAY_BUFFER);
    InstanceRange range{chunk.buffer, chunk.used, static_cast<int>(places.size())};
    // After the range has taken the old value as its offset.
    chunk.used += bytes;
    return range;
}

void RecycleInstances()
{
    std::erase_if(Chunks(), [](const Chunk& chunk) {
        // Gives back what a peak has left behind: a chunk not used for more than 100 frames.
        const bool idle = chunk.frame < Frame::Number() - 100;
        if (idle)
            gl::Release(gl::Kind::Buffer, chunk.buffer);
        return idle;
    });
}

// ── Painter ──

namespace {

// The camera's projection, with depth in the order that the device has.
Matrix4x4 DrawnProjection(const Camera& camera)
{
    const float angle = glm::radians(camera.field_of_view), aspect = camera.Aspect();
    const float near = camera.near_plane, far = camera.far_plane;
    if (!gl::ReversedDepth()) {
        // Steps of depth grow with the square of the distance, and shrink with the near plane's.
        constexpr float NEAREST = 0.05f;
        // A near plane of 0.01 is raised to 0.05 here, so nearer things are cut off; an
        // orthographic camera keeps its own.
        return camera.orthographic
                   ? camera.Projection()
                   : glm::perspectiveLH_NO(angle, aspect, std::max(near, NEAREST), far);
    }
    const float height = camera.half_height, width = height * aspect;
    // Near and far change places, which turns depth round: 1 at the near plane, 0 at the far one.
    // A half height of 5 at an aspect of 2 shows x from -10 to 10.
    return camera.orthographic ? glm::orthoLH_ZO(-width, width, -height, height, far, near)
                               : glm::perspectiveLH_ZO(angle, aspect, far, near);
}

} // namespace

// Takes the surroundings as they are now; lights that change later don't reach this painter.
// Without a camera, whatever needs the camera's target throws.
Painter::Painter(Camera* camera, const Eye* eye)
    : globals(GlobalProperties()), camera(camera), number(++painters)
{
    gl::Use();
    if (camera) {
        const Camera::Viewpoint from = ViewOf(*camera, eye);
        view = WorldTo(from);
        projection = SeenBy(eye, DrawnProjection(*camera));
        // Kept twice: UseUnitSquare overwrites the one that draws use, and Run restores it from
        // the other.
        view_projection = own_view_projection = projection * view;
        position = from.position;
    }
    std::vector<std::pair<float, Light*>> lights;
    AllLights().ForEachRunning([&](Light& light) { lights.emplace_back(light.intensity, &light); });
    // Stable, so that lights of equal intensity keep their order and don't change places from
    // frame to frame.
    std::stable_sort(lights.begin(), lights.end(),
                     [](auto& a, auto& b) { return a.first > b.first; });
    // The four brightest count, the others are left out.
    for (size_t i = 0; i < lights.size() && i < 4; i++) {
        const Light& light = *lights[i].second;
        light_directions.push_back(light.transform->Forward());
        light_colors.push_back(Vector3(LinearColor(light.color).linear) * light.intensity);
    }
    const Surroundings& around = TheSurroundings();
    // Zero density stands for no fog, whatever number the settings still hold.
    const float density = around.fog == Surroundings::FogMode::Off ? 0 : around.fog_density;
    fog = Vector4(float(around.fog), around.fog_start, around.fog_end, density);
    fog_color = LinearColor(around.fog_color).linear;
}

Painter::~Painter()
{
    // Bind may have left this on, and code that draws without Bind would then see nothing.
    glDisable(GL_RASTERIZER_DISCARD);
    for (auto& [name, temporary] : temporaries)
        if (temporary.store)
            Spares().push_back({std::move(temporary.store), Frame::Number()});
    // Kept until now because Blit may return to a framebuffer made by an earlier command.
    for (GLuint framebuffer : framebuffers)
        gl::Release(gl::Kind::Framebuffer, framebuffer);
}

// Runs the commands in order, beginning at the camera's target if there is a camera. One that
// throws ends alone, and those behind it still run.
void Painter::Run(CommandBuffer& commands)
{
    if (camera)
        UseCameraTarget();
    for (size_t i = 0; i < GpuAccess::Commands(commands).commands.size(); i++) {
        try {
            GpuAccess::Commands(commands).commands[i](*this);
        } catch (const DeadReference&) {
            // What a recorded draw needs may be gone by now; the others still draw.
        } catch (...) {
            Log::Exception();
        }
    }
    // A command may have left the unit square behind; the next buffer begins with the camera's
    // view again.
    view_projection = own_view_projection;
}

// ── Targets ──

void Painter::Resume()
{
    // Notes this painter as the last one even when nothing is bound. A width of 0 means that no
    // target was chosen yet.
    if (std::exchange(last_painter, number) != number && target.width)
        Bind(target);
}

void Painter::Bind(Target next)
{
    last_painter = number;
    target = std::move(next);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, target.framebuffer);
    glViewport(0, 0, target.width, target.height);
    glDisable(GL_SCISSOR_TEST);
    // This drops what comes after the vertex stage; vertex shaders still run, and so do their
    // writes to storage blocks.
    if (Unseen())
        glEnable(GL_RASTERIZER_DISCARD);
    else
        glDisable(GL_RASTERIZER_DISCARD);
    // Which outputs are open belongs to the framebuffer, so the old count says nothing about the
    // new one. Zero makes SetOutputs set them anew.
    outputs = 0;
    SetOutputs(target.colors);
}

// Only what ends in the display: other textures may be looked at later.
bool Painter::Unseen() const
{
    // Once the display is seen, or when the camera draws into a texture of its own, everything
    // must be drawn.
    if (Display::seen || !camera || camera->target.Id())
        return false;
    const TextureStore* display = TargetOf(*camera);
    // One texture that is neither the display nor a temporary of this painter is enough to make
    // the draws count.
    return std::all_of(
        target.textures.begin(), target.textures.end(), [&](const TextureStore* store) {
            return store == display ||
                   std::any_of(temporaries.begin(), temporaries.end(), [&](const auto& temporary) {
                       return temporary.second.store.get() == store;
                   });
        });
}

// Opens as many colour outputs as the shader writes, but no more than the target has.
void Painter::SetOutputs(int count)
{
    count = std::min(count, target.colors);
    if (count == outputs)
        return;
    outputs = count;
    if (!target.framebuffer) // the window has one, whatever it is called
        return;
    std::array<GLenum, 8> buffers{};
    // Where a shader writes nothing, an open output would get undefined values. With three colours
    // and one output the list is attachment 0, none, none; the library wants attachment i at place
    // i.
    for (int i = 0; i < target.colors; i++)
        buffers[i] = i < count ? GL_COLOR_ATTACHMENT0 + i : GL_NONE;
    glDrawBuffers(target.colors, buffers.data());
}

TextureStore& Painter::CameraTarget()
{
    TextureStore* store = camera ? TargetOf(*camera) : nullptr;
    if (!store)
        throw std::logic_error("there is no camera whose target could be used");
    return *store;
}

void Painter::UseCameraTarget()
{
    UseTarget(CameraTarget());
}

void Painter::UseTarget(TextureStore& store)
{
    // Before the next line, which reads the framebuffer's name.
    store.Allocate();
    Bind({store.framebuffer, {&store}, store.width, store.height, 1});
}

TextureStore& Painter::Attachment(Prop name)
{
    // This one name stands for the camera's own target; the others must have come from
    // GetTemporary.
    if (name.id == CAMERA_TARGET.id)
        return CameraTarget();
    auto found = temporaries.find(name.id);
    if (found == temporaries.end() || !found->second.store)
        throw std::logic_error("there is no temporary target " + name.Name());
    return *found->second.store;
}

// Binds several colour targets and one for depth through a new framebuffer. First it settles the
// number of samples, then the stores get their memory, and then they are attached, as attaching
// needs their names.
void Painter::UseTargets(const std::vector<Prop>& colors, Prop depth)
{
    if (colors.empty() || colors.size() > 8)
        throw std::invalid_argument("1 to 8 colour targets are possible");
    std::vector<TextureStore*> stores;
    for (Prop color : colors)
        stores.push_back(&Attachment(color));
    TextureStore& depth_store = Attachment(depth);
    // All must have as many samples; who has no memory yet follows the others.
    int samples = -1;
    for (TextureStore* store : stores)
        if (store->name || store->info.samples > samples)
            samples = store->info.samples;
    // When the camera's target is among the colours, its number of samples overrules what the loop
    // found.
    if (camera)
        for (Prop color : colors)
            if (color.id == CAMERA_TARGET.id)
                samples = CameraTarget().info.samples;
    for (TextureStore* store : stores) {
        // With memory the number is fixed. Depth isn't adapted, so it must be asked for with
        // samples that fit.
        if (!store->name)
            store->info.samples = samples;
        store->Allocate();
    }
    depth_store.Allocate();

    GLuint framebuffer = 0;
    glGenFramebuffers(1, &framebuffer);
    framebuffers.push_back(framebuffer);
    glBindFramebuffer(GL_DRAW_FRAMEBUFFER, framebuffer);
    for (size_t i = 0; i < stores.size(); i++) {
        const GLenum place = GL_COLOR_ATTACHMENT0 + GLenum(i);
        // A store's `samples` names the multisampled renderbuffer, `info.samples` is their number.
        // Where there is such a renderbuffer, draws go there and not into the texture.
        if (stores[i]->samples)
            glFramebufferRenderbuffer(GL_DRAW_FRAMEBUFFER, place, GL_RENDERBUFFER,
                                      stores[i]->samples);
        else
            glFramebufferTexture2D(GL_DRAW_FRAMEBUFFER, place, GL_TEXTURE_2D, stores[i]->name, 0);
    }
    if (depth_store.depth)
        glFramebufferRenderbuffer(GL_DRAW_FRAMEBUFFER, GL_DEPTH_ATTACHMENT, GL_RENDERBUFFER,
                                  depth_store.depth);
    const int count = static_cast<int>(stores.size());
    // Read before the list is moved away in the next line.
    const int width = stores[0]->width, height = stores[0]->height;
    Bind({framebuffer, std::move(stores), width, height, count});
    if (glCheckFramebufferStatus(GL_DRAW_FRAMEBUFFER) != GL_FRAMEBUFFER_COMPLETE) {
        // Later draws then stop at the missing target and don't go to an incomplete framebuffer.
        target = {};
        throw std::logic_error("these targets don't go together: they differ in size or samples");
    }
}

void Painter::ClearTarget(bool depth, bool color, Vector4 value)
{
    Resume();
    if (!target.width)
        throw std::logic_error("there is no target to clear");
    if (color) {
        // Clearing obeys the colour mask and the open outputs, and the last draw may have narrowed
        // both.
        glColorMask(true, true, true, true);
        SetOutputs(target.colors);
        for (int i = 0; i < target.colors; i++)
            glClearBufferfv(GL_COLOR, i, &value.x);
        for (TextureStore* store : target.textures)
            store->MarkDrawn();
    }
    if (depth) {
        // The mask holds for clearing, too, and a pass without depth writes leaves it off.
        glDepthMask(true);
        const float far = gl::FarDepth();
        glClearBufferfv(GL_DEPTH, 0, &far);
    }
}

// Adds the box's reach along the normal to its centre's distance; below 0 the whole box lies
// outside that plane. For the plane x >= 0, a centre at -2 with extent 1 gives -1 and is out, with
// extent 3 it gives 1 and stays. Only the sign counts, so planes needn't be normalized. A box near
// a corner may stay though it isn't seen.
bool IsWithin(const std::array<Vector4, 6>& planes, const Bounds& bounds)
{
    return std::ranges::none_of(planes, [&](const Vector4& plane) {
        const Vector3 normal(plane);
        return glm::dot(normal, bounds.center) + plane.w +
                   glm::dot(glm::abs(normal), bounds.extents) <
               0;
    });
}

// The planes before and behind the picture aren't exact, as they follow the order of depth.
bool Painter::Sees(const Bounds& bounds, const Matrix4x4& place) const
{
    // With `place` in the product, the planes lie in the mesh's own space and the bounds needn't
    // be turned.
    return IsWithin(FrustumPlanes(view_projection * place), bounds);
}

std::vector<IndexRange> Painter::SeenOf(const std::vector<MeshPart>& parts,
                                        const Matrix4x4& place) const
{
    // Worked out once for the whole list, as all parts share one place.
    const std::array<Vector4, 6> planes = FrustumPlanes(view_projection * place);
    std::vector<IndexRange> seen; // neighbours in one
    for (const MeshPart& part : parts) {
        // The order matters: Takes counts whatever it is asked about, and only parts in view may
        // count.
        if (!IsWithin(planes, part.bounds) || !Portion::Takes(part))
            continue;
        // Fewer draws: a part of 200 that begins at 300, right behind one of 300 from 0, makes a
        // single range of 500.
        if (!seen.empty() && seen.back().first + seen.back().count == part.first_index)
            seen.back().count += part.index_count;
        else
            seen.push_back({part.first_index, part.index_count});
    }
    return seen;
}

// Maps 0..1 to the whole target: 0 goes to -1 and 1 to 1, and each depth becomes 0. It holds until
// Run ends, unless the caller restores the matrix as Blit does.
void Painter::UseUnitSquare()
{
    // Depth doesn't count: whatever lies in the square is drawn.
    view_projection = Matrix4x4(2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 0, 0, -1, -1, 0, 1);
}

void Painter::GetTemporary(Prop name, TargetInfo info, Filter filter)
{
    // A negative size means that of the camera's target, and so needs a camera.
    if (info.width < 0)
        info.width = CameraTarget().width;
    if (info.height < 0)
        info.height = CameraTarget().height;
    // Released first, so that asking again under the same name and with the same shape gets the
    // same memory back.
    ReleaseTemporary(name);
    temporaries[name.id] = {TakeSpare(info), filter};
}

void Painter::ReleaseTemporary(Prop name)
{
    auto found = temporaries.find(name.id);
    // Releasing an unknown name does nothing.
    if (found == temporaries.end())
        return;
    Spares().push_back({std::move(found->second.store), Frame::Number()});
    temporaries.erase(found);
}

namespace {
// There is one at a time, and Takes reaches it from here because painters aren't told of it.
Portion* portion = nullptr;
}

Portion::Portion(int64_t first, int64_t most) : first(first), end(first + most)
{
    portion = this;
}
Portion::~Portion()
{
    portion = nullptr;
}

std::optional<int64_t> Portion::Rest() const
{
    // Asked after the camera has rendered, as Takes finds out during the draws whether something
    // is left.
    return leaves_some ? std::optional(end) : std::nullopt;
}

// Judges a part by where it begins among the seen ones, so it is drawn whole or not at all. With
// three parts of 60, Portion(0, 100) takes those at 0 and 60 and leaves the one at 120, and Rest
// gives 100; Portion(100, 100) then takes the third and Rest gives none. The parts must come in
// the same order each time.
bool Portion::Takes(const MeshPart& seen)
{
    if (!portion)
        return true;
    const int64_t at = portion->seen;
    portion->seen += seen.index_count;
    portion->leaves_some |= at >= portion->end;
    return at >= portion->first && at < portion->end;
}

// ── Draws ──

void Painter::SetState(const ShaderPass& pass, const Values& values, const DrawSettings& settings)
{
    int cull = pass.cull;
    if (pass.cull_property >= 0) {
        // Both sides are drawn if the property has no value, or one that isn't a number.
        cull = 0;
        if (const ShaderValue* found = values.Find(pass.cull_property)) {
            if (auto whole = std::get_if<int>(found))
                cull = *whole;
            else if (auto real = std::get_if<float>(found))
                cull = int(*real);
        }
    }
    // Stronger than the pass and its property; a negative number leaves the choice to them.
    if (settings.force_cull >= 0)
        cull = settings.force_cull;
    if (cull == 0)
        glDisable(GL_CULL_FACE);
    else {
        glEnable(GL_CULL_FACE);
        // 1 hides the front; other numbers but 0 hide the back.
        glCullFace(cull == 1 ? GL_FRONT : GL_BACK);
    }
    // Left-handed: the visible side runs clockwise, in a mirrored object the other way round.
    glFrontFace(glm::determinant(glm::mat3(settings.place)) < 0 ? GL_CCW : GL_CW);

    using Blend = ShaderPass::Blend;
    if (pass.blend == Blend::Off)
        glDisable(GL_BLEND);
    else {
        glEnable(GL_BLEND);
        // Alpha has factors of its own, so that the target's alpha adds up as coverage: 0.5 drawn
        // over 0 leaves 0.5, where the colour's factors would leave 0.25.
        if (pass.blend == Blend::Alpha)
            glBlendFuncSeparate(GL_SRC_ALPHA, GL_ONE_MINUS_SRC_ALPHA, GL_ONE,
                                GL_ONE_MINUS_SRC_ALPHA);
        else if (pass.blend == Blend::Premultiplied)
            glBlendFunc(GL_ONE, GL_ONE_MINUS_SRC_ALPHA);
        else
            glBlendFunc(GL_ONE, GL_ONE);
    }
    // Without the test the library writes no depth either.
    if (pass.depth_test || pass.depth_write)
        glEnable(GL_DEPTH_TEST);
    else
        glDisable(GL_DEPTH_TEST);
    // The test is on for a pass that only writes depth, and must then let everything through.
    // Equal depth passes, so a later pass can draw over the same surface. With reversed depth the
    // nearer value is the greater.
    glDepthFunc(!pass.depth_test ? GL_ALWAYS : gl::ReversedDepth() ? GL_GEQUAL : GL_LEQUAL);
    glDepthMask(pass.depth_write);
    glColorMask(pass.color_write, pass.color_write, pass.color_write, pass.color_write);
}

// Calls `draw` once for each chosen pass whose program compiles, with program, values and state
// already set; `draw` itself has only to bind its geometry and issue the call.
void Painter::ForEachPass(const DrawSettings& settings, bool instanced,
                          const std::function<void()>& draw)
{
    Resume();
    if (!target.width)
        throw std::logic_error("there is no target to draw to");
    Material& material = *settings.material;
    // A replacement changes the shader alone: the material's values still apply.
    Ref<Shader> chosen = settings.replacement ? settings.replacement : material.shader;
    ShaderStore& shader = GpuAccess::Store(*chosen);
    // Added by rank: the draw's own blocks, the material, the globals and last the shader's
    // defaults.
    Values values;
    for (const Properties* block : settings.blocks)
        values.Add(block);
    values.Add(&material);
    values.Add(&globals);
    // Before the defaults are added, so these have no say in which keywords are on.
    const uint64_t variant = values.Variant(shader.keywords) | (instanced ? INSTANCED : 0);
    values.Add(&shader.defaults);

    const int count = static_cast<int>(shader.passes.size());
    if (settings.pass >= count)
        throw std::out_of_range("shader " + shader.name + " has no pass " +
                                std::to_string(settings.pass));
    // A negative pass stands for all of them, one after the other.
    const int first = settings.pass < 0 ? 0 : settings.pass,
              end = settings.pass < 0 ? count : settings.pass + 1;
    for (int i = first; i < end; i++) {
        ShaderPass& pass = shader.passes[i];
        Program& program = GetProgram(shader, pass, variant);
        if (!program.name)
            continue;
        // An earlier draw or kernel may have written what this one reads.
        gl::Barrier();
        glUseProgram(program.name);
        SetValues(program, values, &settings, shader.name, pass);
        SetState(pass, values, settings);
        // The number comes from the program, so it can differ between passes.
        SetOutputs(program.outputs);
        draw();
        gl::TheCounters().draws++;
        if (program.writes)
            gl::MarkWritten();
        gl::CheckDraw("drawing with shader", shader.name, pass.name);
    }
    for (TextureStore* store : target.textures)
        store->MarkDrawn();
}

void Painter::DrawMesh(Mesh& mesh, int sub_mesh, const DrawSettings& settings,
                       InstanceRange instances)
{
    if (!PrepareMesh(mesh))
        return;
    MeshStore& store = GpuAccess::Store(mesh);
    if (store.ranges.empty() || sub_mesh < 0)
        return;
    // A number beyond the last sub-mesh draws the last one again, which is how additional
    // materials work.
    const MeshStore::Range range =
        store.ranges[std::min<size_t>(sub_mesh, store.ranges.size() - 1)];
    if (range.count <= 0)
        return;
    auto from = [&](int index) {
        const int bytes = store.index_type == GL_UNSIGNED_SHORT ? 2 : 4;
        // Bytes from the start of the index buffer: index 6 of a range from 30 lies at 72 with 2
        // bytes each.
        return reinterpret_cast<const void*>(size_t(range.first + index) * bytes);
    };
    ForEachPass(settings, instances.count > 0, [&] {
        glBindVertexArray(store.vao);
        // What the mesh doesn't have: white, facing the viewer of an unturned object.
        glVertexAttrib4f(1, 0, 0, -1, 0);
        // These constants belong to the context, not to the vertex array, and are read where no
        // array is enabled; so they are set for each pass.
        glVertexAttrib4f(2, 1, 1, 1, 1);
        glVertexAttrib4f(3, 0, 0, 0, 0);
        if (!instances.count) {
            auto draw = [&](int first, int count) {
                glDrawElements(range.mode, count, store.index_type, from(first));
                if (range.mode == GL_TRIANGLES)
                    gl::TheCounters().triangles += count / 3;
            };
            if (settings.ranges.empty())
                draw(0, range.count);
            // The first index of a range counts from the sub-mesh's beginning, not the buffer's.
            for (auto [first, count] : settings.ranges)
                draw(first, count);
            return;
        }
        glBindBuffer(GL_ARRAY_BUFFER, instances.buffer);
        // A matrix takes four locations, 8 to 11, with one column of 16 bytes each; the next
        // matrix follows after 64.
        for (GLuint column = 0; column < 4; column++) {
            glEnableVertexAttribArray(8 + column);
            glVertexAttribPointer(8 + column, 4, GL_FLOAT, false, 64,
                                  reinterpret_cast<const void*>(instances.offset + column * 16));
            // Moves on once per instance and not per vertex.
            glVertexAttribDivisor(8 + column, 1);
        }
        glDrawElementsInstanced(range.mode, range.count, store.index_type, from(0),
                                instances.count);
        // The vertex array is the mesh's own: left on, these would be read by its next draw
        // without instances, from a buffer that may be gone.
        for (GLuint column = 0; column < 4; column++)
            glDisableVertexAttribArray(8 + column);
        if (gl::TheCounters().in_frame)
            gl::TheCounters().instances.push_back(instances.count);
    });
}

// Draws without a mesh. Numbers come from the arguments buffer if there is one, from the ranges
// for parts, or else from `vertices`; an index buffer may join the first and the last.
void Painter::DrawProcedural(Topology topology, const Vertices& vertices,
                             const DrawSettings& settings)
{
    const GLenum mode = Mode(topology);
    static GLuint empty = 0; // the shader makes its vertices from their numbers
    if (!empty)
        glGenVertexArrays(1, &empty);
    auto name = [](const Ref<GpuBuffer>& buffer) -> GLuint {
        if (!buffer.Id())
            return 0;
        BufferStore& store = GpuAccess::Store(*buffer); // gone: the draw is skipped
        store.Allocate();
        return store.name;
    };
    const GLuint indices = name(vertices.indices), arguments = name(vertices.arguments);
    const GLenum type = vertices.index_bytes == 2 ? GL_UNSIGNED_SHORT : GL_UNSIGNED_INT;
    const bool in_ranges = !settings.ranges.empty();
    // What the arguments buffer holds is known to the GPU alone, so it can't be checked here.
    if (!arguments && !in_ranges && (vertices.count <= 0 || vertices.instances <= 0))
        return;
    // Not the instanced variant, even for several instances: no matrices are bound here, and the
    // shader has to go by the instance's number.
    ForEachPass(settings, false, [&] {
        glBindVertexArray(empty);
        // This binding is kept in the vertex array, so `empty` must be bound before, or a mesh
        // would lose its own index buffer.
        glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices);
        glBindBuffer(GL_DRAW_INDIRECT_BUFFER, arguments);
        // Not an address but an offset in bytes into the bound arguments buffer.
        const void* from =
            reinterpret_cast<const void*>(size_t(arguments ? vertices.arguments_offset : 0));
        if (arguments && indices)
            glDrawElementsIndirect(mode, type, from);
        else if (arguments)
            glDrawArraysIndirect(mode, from);
        else if (indices)
            glDrawElementsInstanced(mode, vertices.count, type, nullptr, vertices.instances);
        else if (!in_ranges)
            glDrawArraysInstanced(mode, 0, vertices.count, vertices.instances);
        // These ranges are of vertices, as nothing is indexed here.
        for (auto [first, count] : settings.ranges)
            glDrawArrays(mode, first, count);
        glBindBuffer(GL_DRAW_INDIRECT_BUFFER, 0);
    });
}

// Draws the source over an area of the target, given in parts of its size, and then returns to the
// target and matrix from before. No `into` means the camera's target, no material the built-in
// one.
void Painter::Blit(Ref<Texture> source, TextureStore* into, Ref<Material> material, int pass,
                   Rect area)
{
    const Target before = target;
    const Matrix4x4 matrix = view_projection;
    if (into)
        UseTarget(*into);
    else
        UseCameraTarget();
    UseUnitSquare();
    DrawSettings settings;
    settings.material = material.Id() ? material : BlitMaterial();
    settings.pass = pass;
    // Stretches the unit square and moves it: x 0.25 with width 0.5 covers 0.25 to 0.75 of the
    // target.
    settings.place =
        Matrix4x4(area.width, 0, 0, 0, 0, area.height, 0, 0, 0, 0, 1, 0, area.x, area.y, 0, 1);
    static const Prop MAIN{"_MainTex"};
    Properties block;
    // Without a source the block stays empty, and a texture that the material itself has can show.
    if (source.Id())
        block.Set(MAIN, source);
    settings.blocks[0] = &block;
    DrawMesh(*BlitQuad(), 0, settings);
    view_projection = matrix;
    // If nothing was bound before, the next draw must choose its target again.
    if (before.width)
        Bind(before);
    else
        target = {};
}

void Painter::Copy(Ref<Texture> source, int x, int y, int width, int height, TextureStore& into,
                   int to_x, int to_y)
{
    static const Prop FROM{"copy_from"};
    // Checked here because the area would otherwise just be cut at the target's edge, and a part
    // of the copy lost.
    if (x < 0 || y < 0 || width <= 0 || height <= 0 || x + width > source->Width() ||
        y + height > source->Height() || to_x < 0 || to_y < 0 || to_x + width > into.width ||
        to_y + height > into.height)
        throw std::out_of_range("a copy reaches beyond its textures");
    Ref<Material> material = BlitMaterial();
    // What to add to a target pixel to reach its source: from x 10 to x 4 gives 6. The material is
    // shared, which works since Blit draws at once.
    material->Set(FROM, Vector4(x - to_x, y - to_y, 0, 0));
    const float w = float(into.width), h = float(into.height);
    // As parts of the target: 100 pixels from 50, in a width of 200, are 0.25 and 0.5.
    Blit(source, &into, material, material->shader->FindPass("COPY"),
         {to_x / w, to_y / h, width / w, height / h});
}

void Painter::Present(Ref<Texture> picture, int width, int height)
{
    // Framebuffer 0 is the window; it has no store, so the list of textures is empty. Neither the
    // target from before nor its matrix comes back.
    Bind({0, {}, width, height, 1});
    UseUnitSquare();
    Properties block;
    block.Set("_MainTex", picture);
    DrawSettings settings;
    settings.material = BlitMaterial();
    settings.pass = settings.material->shader->FindPass("PRESENT");
    settings.blocks[0] = &block;
    DrawMesh(*BlitQuad(), 0, settings);
}

// Runs a kernel with the same ranks of values as a draw, but without a material and without a
// target. A kernel number outside the list throws.
void Painter::Dispatch(ComputeProgram& compute, const Properties& own, int kernel, int groups)
{
    ShaderStore& shader = GpuAccess::Store(compute);
    ShaderPass& pass = shader.passes.at(kernel);
    Values values;
    values.Add(&own);
    values.Add(&globals);
    // As in ForEachPass, before the defaults.
    const uint64_t variant = values.Variant(shader.keywords);
    values.Add(&shader.defaults);
    Program& program = GetProgram(shader, pass, variant);
    if (!program.name || groups <= 0)
        return;
    gl::Barrier();
    glUseProgram(program.name);
    SetValues(program, values, nullptr, shader.name, pass);
    // Stays -1 if the kernel doesn't ask for its first group.
    GLint first = -1;
    for (const Program::Value& value : program.values)
        if (value.supplied == Supplied::FirstGroup)
            first = value.location;
    constexpr int SLICE = 65535; // more in one go fails
    // 100000 groups run as 65535 and 34465. Group numbers start from 0 in each run, so the second
    // is told 65535 to add.
    for (int done = 0; done < groups; done += SLICE) {
        if (first >= 0)
            glUniform1ui(first, GLuint(done));
        else if (done)
            throw std::logic_error("the kernel " + pass.name +
                                   " must use e_group or e_thread to run in " +
                                   std::to_string(groups) + " groups");
        glDispatchCompute(GLuint(std::min(SLICE, groups - done)), 1, 1);
    }
    // Without asking the program, as a draw does: a kernel has no other way to give results than
    // to write them.
    gl::MarkWritten();
    gl::CheckDraw("running kernel", shader.name, pass.name);
}

} // namespace engine
