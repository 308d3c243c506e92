#include "engine/gpu/Camera.h"

#include "engine/frame/Frame.h"
#include "engine/frame/Steps.h"
#include "engine/gpu/Lists.h"
#include "engine/gpu/Painter.h"
#include "engine/gpu/Views.h"
#include "engine/scene/Template.h"

namespace engine {

ENGINE_COMPONENT(Camera)
ENGINE_COMPONENT(Light)

Event<Camera&> Camera::before_cull;

LiveList<Camera>& AllCameras()
{
    static auto* list = new LiveList<Camera>; // outlives the last camera
    return *list;
}

LiveList<Light>& AllLights()
{
    static auto* list = new LiveList<Light>;
    return *list;
}

Camera::Camera()
{
    AllCameras().Add(this);
}

Camera::~Camera()
{
    AllCameras().Remove(this);
}

Light::Light()
{
    AllLights().Add(this);
}

Light::~Light()
{
    AllLights().Remove(this);
}

Ref<Camera> Camera::Main()
{
    Ref<Camera> found;
    AllCameras().ForEachRunning([&](Camera& camera) {
        if (!found && camera.object->tag == "MainCamera")
            found = &camera;
    });
    return found;
}

// ── The display ──

namespace {

struct DisplayState {
    int width = 1024, height = 1024;
    Ref<RenderTexture> target;
};
DisplayState& TheDisplay()
{
    static DisplayState display;
    return display;
}

} // namespace

bool Display::seen = true;
std::vector<Eye> Display::eyes;

Ref<RenderTexture> Display::Target()
{
    DisplayState& display = TheDisplay();
    const int samples = std::max(Gpu().samples, 1);
    if (display.target) {
        const TargetInfo info = display.target->Info();
        if (info.width == display.width && info.height == display.height && info.samples == samples)
            return display.target;
        Destroy(display.target);
    }
    display.target = RenderTexture::Create({.width = display.width,
                                            .height = display.height,
                                            .depth_bits = 24,
                                            .samples = samples,
                                            .srgb = true});
    display.target->name = "Display";
    return display.target;
}

void Display::SetSize(int width, int height)
{
    TheDisplay().width = std::max(width, 1);
    TheDisplay().height = std::max(height, 1);
}

TextureStore* TargetOf(const Camera& camera)
{
    Ref<RenderTexture> target = camera.target;
    if (!target.Id())
        target = Display::Target();
    return target ? &GpuAccess::Store<Texture>(*target) : nullptr;
}

// ── Geometry ──

int Camera::PixelWidth() const
{
    return target ? target->Width() : TheDisplay().width;
}

int Camera::PixelHeight() const
{
    return target ? target->Height() : TheDisplay().height;
}

float Camera::Aspect() const
{
    return float(PixelWidth()) / float(PixelHeight());
}

Matrix4x4 Camera::Projection() const
{
    if (orthographic) {
        const float half_width = half_height * Aspect();
        return glm::orthoLH_NO(-half_width, half_width, -half_height, half_height, near_plane,
                               far_plane);
    }
    return glm::perspectiveLH_NO(glm::radians(field_of_view), Aspect(), near_plane, far_plane);
}

Camera::Viewpoint Camera::View() const
{
    return viewpoint.value_or(Viewpoint{transform->Position(), transform->Rotation()});
}

Camera::Viewpoint ViewOf(const Camera& camera, const Eye* eye)
{
    const Camera::Viewpoint head = camera.View();
    if (!eye)
        return head;
    const float scale = camera.transform->WorldScale().x; // of a person who has grown or shrunk
    return {head.position + head.rotation * eye->position * scale, head.rotation * eye->rotation};
}

Matrix4x4 SeenBy(const Eye* eye, Matrix4x4 projection)
{
    if (!eye)
        return projection;
    // x and y end between -1 and 1 where the view does; what lies ahead may be off the middle.
    projection[0][0] = 2 / (eye->right - eye->left);
    projection[1][1] = 2 / (eye->up - eye->down);
    projection[2][0] = -(eye->right + eye->left) / (eye->right - eye->left);
    projection[2][1] = -(eye->up + eye->down) / (eye->up - eye->down);
    return projection;
}

Matrix4x4 Camera::WorldToCamera() const
{
    return WorldTo(View());
}

Matrix4x4 WorldTo(const Camera::Viewpoint& view)
{
    // Scale of the camera's object doesn't distort what it sees.
    const Matrix4x4 turn = glm::mat4_cast(glm::conjugate(view.rotation));
    return turn * glm::translate(Matrix4x4(1), -view.position);
}

static std::vector<Eye> EyesOf(const Camera& camera) // none: it draws as from one
{
    const bool is_head = !camera.target.Id() && !Display::eyes.empty() &&
                         Camera::Main().Id() == camera.Id() && !camera.orthographic;
    return is_head ? Display::eyes : std::vector<Eye>();
}

std::vector<Matrix4x4> ViewsOf(const Camera& camera)
{
    std::vector<Matrix4x4> views;
    for (const Eye& eye : EyesOf(camera))
        views.push_back(SeenBy(&eye, camera.Projection()) * WorldTo(ViewOf(camera, &eye)));
    if (views.empty())
        views.push_back(camera.Projection() * camera.WorldToCamera());
    return views;
}

Vector2 Camera::ToPixel(Vector3 world) const
{
    const Vector4 clip = Projection() * WorldToCamera() * Vector4(world, 1);
    return (Vector2(clip) / clip.w * 0.5f + 0.5f) * Vector2(PixelWidth(), PixelHeight());
}

void Camera::Attach(Stage stage, Ref<CommandBuffer> commands)
{
    attached.emplace_back(stage, commands);
}

void Camera::Detach(Stage stage, Ref<CommandBuffer> commands)
{
    std::erase(attached, std::pair(stage, commands));
}

void Camera::DetachAll()
{
    attached.clear();
}

// ── Draws of one frame ──

namespace {

struct Extra { // a draw that no component stands for
    Ref<Mesh> mesh;
    int sub_mesh = 0;
    Matrix4x4 place{1};
    InstanceRange instances;
    Topology topology = Topology::Triangles;
    Vertices vertices; // of a procedural draw, which has no mesh
    Bounds bounds;
    bool has_bounds = false;
    Ref<Material> material;
    DrawOptions options;
    Properties block;
};

struct Extras {
    std::vector<Extra> frame;               // for all cameras until the next frame
    std::vector<std::vector<Extra>*> culls; // for the draws about to start, innermost last
};
Extras& TheExtras()
{
    static Extras extras;
    return extras;
}

void AddExtra(Extra extra, Ref<Material> material, const DrawOptions& options)
{
    extra.material = material;
    extra.options = options;
    if (options.block)
        extra.block = *options.block;
    extra.options.block = nullptr;
    Extras& all = TheExtras();
    (all.culls.empty() ? all.frame : *all.culls.back()).push_back(std::move(extra));
}

} // namespace

void Draw(Ref<Mesh> mesh, int sub_mesh, const Matrix4x4& place, Ref<Material> material,
          DrawOptions options)
{
    inner::RequireMainThread("Draw");
    Extra extra;
    extra.mesh = mesh;
    extra.sub_mesh = sub_mesh;
    extra.place = place;
    AddExtra(std::move(extra), material, options);
}

void DrawInstanced(Ref<Mesh> mesh, int sub_mesh, std::span<const Matrix4x4> places,
                   Ref<Material> material, DrawOptions options)
{
    if (places.empty())
        return;
    Extra extra;
    extra.mesh = mesh;
    extra.sub_mesh = sub_mesh;
    extra.place = places[0]; // says whether they are mirrored, and how far away they are
    extra.instances = StoreInstances(places);
    AddExtra(std::move(extra), material, options);
}

void DrawProcedural(Topology topology, const Vertices& vertices, const Bounds& bounds,
                    Ref<Material> material, DrawOptions options)
{
    inner::RequireMainThread("DrawProcedural");
    if (topology == Topology::Quads)
        throw std::invalid_argument("quads are drawn from meshes only");
    Extra extra;
    extra.topology = topology;
    extra.vertices = vertices;
    extra.bounds = bounds;
    extra.has_bounds = true;
    AddExtra(std::move(extra), material, options);
}

// ── One camera's picture ──

void SetBlocks(DrawSettings& settings, Renderer& renderer, int slot)
{
    settings.blocks = {};
    for (const auto& [own_slot, block] : GpuAccess::Blocks(renderer)) {
        if (own_slot == slot)
            settings.blocks[0] = &block;
        else if (own_slot == -1)
            settings.blocks[1] = &block;
    }
}

namespace {

struct Item {
    int queue = 0, sorting = 0;
    float distance = 0;
    Renderer* renderer = nullptr;
    const Extra* extra = nullptr;
    Mesh* mesh = nullptr;
    int sub_mesh = 0;
    DrawSettings settings;
};

class Picture {
public:
    Picture(Camera& camera, Ref<Shader> replacement, std::string_view tag)
        : camera(camera), replacement(replacement), tag(tag)
    {
    }

    void Draw()
    {
        std::vector<Extra> own;
        {
            Extras& extras = TheExtras();
            extras.culls.push_back(&own);
            struct Back {
                ~Back() { TheExtras().culls.pop_back(); }
            } back;
            Camera::before_cull(camera);
            CallEach(*camera.object, inner::PRE_CULL,
                     [&](Component& component) { component.OnPreCull(camera); });
        }
        if (!TargetOf(camera)) {
            Log::Error("camera " + camera.object->name +
                       " draws nothing: its target has been destroyed");
            return;
        }
        // Each thing is found once for both eyes: their own work is small, the search isn't.
        const std::vector<Eye> eyes = EyesOf(camera);
        for (const Matrix4x4& view : ViewsOf(camera))
            views.push_back(FrustumPlanes(view));
        head = camera.View().position;
        Cull(own);
        for (const Eye& eye : eyes)
            PaintFor(eye);
        if (eyes.empty())
            Paint(nullptr);
        CallEach(*camera.object, inner::POST_RENDER,
                 [&](Component& component) { component.OnPostRender(camera); });
    }

private:
    using Planes = std::array<Vector4, 6>;
    bool Sees(const Bounds& bounds) const
    {
        return std::any_of(views.begin(), views.end(),
                           [&](const Planes& planes) { return IsWithin(planes, bounds); });
    }
    bool SeesLayer(int layer) const { return camera.culling_mask >> (layer & 31) & 1; }

    void Add(Item item, Ref<Material> material, const Vector3& center)
    {
        if (!material || !material->shader)
            return;
        item.settings.material = material;
        if (replacement) {
            const std::string value = material->shader->Tag(tag);
            if (value.empty())
                return;
            item.settings.replacement = replacement;
            item.settings.pass = replacement->FindPass(value);
        }
        item.queue = material->queue;
        item.settings.center = center;
        item.distance = camera.orthographic
                            ? glm::dot(center - head, camera.View().rotation * Vector3(0, 0, 1))
                            : glm::distance(center, head);
        items.push_back(std::move(item));
    }

    void Cull(const std::vector<Extra>& own)
    {
        AllRenderers().ForEachRunning([&](Renderer& renderer) {
            if (SeesLayer(renderer.object->layer))
                Guarded([&] { AddRenderer(renderer); });
        });
        for (const Extra& extra : TheExtras().frame)
            AddExtraDraw(extra);
        for (const Extra& extra : own)
            AddExtraDraw(extra);
        // Opaque things near to far, which spares hidden pixels; transparent ones far to near.
        std::stable_sort(items.begin(), items.end(), [](const Item& a, const Item& b) {
            if (a.queue != b.queue)
                return a.queue < b.queue;
            if (a.queue < TRANSPARENT)
                return a.distance < b.distance;
            return a.sorting != b.sorting ? a.sorting < b.sorting : a.distance > b.distance;
        });
    }

    void AddRenderer(Renderer& renderer)
    {
        const Renderer::Shape shape = renderer.ShapeFor(&camera);
        if (!shape.mesh || !Sees(shape.bounds))
            return;
        const int last = std::max<int>(int(shape.mesh->sub_meshes.size()), 1) - 1;
        for (int slot = 0; slot < int(renderer.materials.size()); slot++) {
            Item item;
            item.renderer = &renderer;
            item.mesh = &*shape.mesh;
            item.sub_mesh = std::min(slot, last);
            item.sorting = shape.sorting;
            item.settings.place = shape.place;
            item.settings.receive_shadows = renderer.receive_shadows;
            item.settings.light_probes = renderer.light_probes;
            SetBlocks(item.settings, renderer, slot);
            Add(std::move(item), renderer.materials[slot], shape.bounds.center);
        }
    }

    void AddExtraDraw(const Extra& extra)
    {
        if (!SeesLayer(extra.options.layer) ||
            (extra.options.camera.Id() && extra.options.camera != &camera))
            return;
        Item item;
        Bounds bounds = extra.bounds;
        if (!extra.has_bounds) {
            if (!extra.mesh)
                return;
            item.mesh = &*extra.mesh;
            if (item.mesh->bounds.extents == Vector3(0) && !item.mesh->vertices.empty())
                item.mesh->ComputeBounds();
            bounds = Transformed(item.mesh->bounds, extra.place);
        }
        if (!extra.instances.count && !Sees(bounds))
            return;
        item.extra = &extra;
        item.sub_mesh = extra.sub_mesh;
        item.sorting = extra.options.sorting;
        item.settings.place = extra.place;
        item.settings.receive_shadows = extra.options.receive_shadows;
        item.settings.light_probes = extra.options.light_probes;
        item.settings.blocks[0] = &extra.block;
        Add(std::move(item), extra.material, bounds.center);
    }

    void PaintFor(const Eye& eye)
    {
        Paint(&eye);
        if (!Display::seen || !eye.take)
            return;
        GLint before = 0;
        glGetIntegerv(GL_READ_FRAMEBUFFER_BINDING, &before);
        glBindFramebuffer(GL_READ_FRAMEBUFFER, TargetOf(camera)->framebuffer);
        eye.take();
        glBindFramebuffer(GL_READ_FRAMEBUFFER, before);
    }

    void Paint(const Eye* eye)
    {
        Painter painter(&camera, eye);
        painter.UseCameraTarget();
        Ref<Material> sky = camera.clear == Clear::Sky ? TheSurroundings().sky : nullptr;
        if (camera.clear != Clear::Nothing)
            painter.ClearTarget(true, true, LinearColor(camera.background).linear);
        Run(painter, Stage::BeforeOpaque);
        size_t next = 0;
        for (; next < items.size() && items[next].queue < TRANSPARENT; next++)
            Paint(painter, items[next]);
        if (sky)
            PaintSky(painter, sky, ViewOf(camera, eye).position);
        Run(painter, Stage::BeforeTransparent);
        for (; next < items.size(); next++)
            Paint(painter, items[next]);
        Run(painter, Stage::AfterTransparent);
    }

    void Run(Painter& painter, Stage stage)
    {
        for (const auto& [when, commands] : std::vector(GpuAccess::Attached(camera)))
            if (when == stage && commands)
                painter.Run(*commands);
        painter.UseCameraTarget();
    }

    void Paint(Painter& painter, const Item& item)
    {
        Guarded([&] {
            try {
                if (item.mesh)
                    painter.DrawMesh(*item.mesh, item.sub_mesh, item.settings,
                                     item.extra ? item.extra->instances : InstanceRange{});
                else
                    painter.DrawProcedural(item.extra->topology, item.extra->vertices,
                                           item.settings);
            } catch (const DeadReference&) {
                // What it needs is gone: it isn't drawn.
            }
        });
    }

    void PaintSky(Painter& painter, Ref<Material> sky, Vector3 from)
    {
        Guarded([&] {
            DrawSettings settings;
            settings.material = sky;
            settings.force_cull = 0; // seen from inside
            settings.place =
                glm::scale(glm::translate(Matrix4x4(1), from), Vector3(camera.far_plane));
            painter.DrawMesh(*Resource<Mesh>("Cube"), 0, settings);
        });
    }

    static constexpr int TRANSPARENT = 2500;
    Camera& camera;
    Ref<Shader> replacement;
    std::string tag;
    std::vector<Planes> views;
    Vector3 head{0};
    std::vector<Item> items;
};

// ── The frame ──

const bool BEGINS = AddHook(Hook::Begin, [] {
    TheExtras().frame.clear();
    RecycleInstances();
    AllRenderers().Compact();
    AllCameras().Compact();
    AllLights().Compact();
});

const bool DRAWS = AddHook(Hook::Cameras, [] {
    gl::Counters& counters = gl::TheCounters();
    counters.instances.clear();
    counters.in_frame = true;
    AllCameras().ForEachRunning([](Camera& camera) { Guarded([&] { camera.Render(); }); });
    counters.in_frame = false;
    if (gl::IsUsed())
        gl::CheckFrame();
});

} // namespace

void Camera::Render()
{
    Picture(*this, {}, {}).Draw();
}

void Camera::Render(Ref<Shader> replacement, std::string_view tag)
{
    if (!replacement)
        throw std::invalid_argument("there is no shader to draw with");
    Picture(*this, replacement, tag).Draw();
}

} // namespace engine
