#pragma once
// Cameras, one-frame draws, the sun and what surrounds the scene.

#include <optional>

#include "engine/frame/Event.h"
#include "engine/gpu/CommandBuffer.h"

namespace engine {

enum class Stage { BeforeOpaque, BeforeTransparent, AfterTransparent };
enum class Clear { Sky, Color, Nothing };
class Camera : public Component {
public:
    Camera();
    ~Camera() override;
    static Event<Camera&> before_cull;
    static Ref<Camera> Main();                                      // the one tagged "MainCamera"
    float field_of_view = 60, near_plane = 0.01f, far_plane = 1000; // vertical degrees; near may be
                                                                    // negative when orthographic
    bool orthographic = false;
    float half_height = 1;
    uint32_t culling_mask = ~0u;
    Clear clear = Clear::Sky;
    Color background;
    Ref<RenderTexture> target;
    struct Viewpoint {
        Vector3 position{0};
        Quaternion rotation{1, 0, 0, 0};
    };
    std::optional<Viewpoint> viewpoint; // draws from there; its object and the head stay
    Viewpoint View() const;             // that one, or its own place
    int PixelWidth() const;
    int PixelHeight() const;
    float Aspect() const;
    Matrix4x4 Projection() const;    // depth from -1 to 1; shaders get the device's own order
    Matrix4x4 WorldToCamera() const; // the camera looks along +Z
    Vector2 ToPixel(Vector3 world) const;
    void Render(); // now
    // Draws only objects whose shader has the tag, with the replacement's pass of the tag's value
    // (all passes when none is called so) and the objects' own values.
    void Render(Ref<Shader> replacement, std::string_view tag);
    void Attach(Stage stage, Ref<CommandBuffer> commands);
    void Detach(Stage stage, Ref<CommandBuffer> commands);
    void DetachAll();

private:
    friend struct GpuAccess;
    std::vector<std::pair<Stage, Ref<CommandBuffer>>> attached;
};

struct Eye { // of a headset
    Vector3 position{0};
    Quaternion rotation{1, 0, 0, 0};               // both relative to the head
    float left = -1, right = 1, up = 1, down = -1; // tangents of the four angles of its view
    std::function<void()> take; // the finished picture: the framebuffer that is bound for reading
};

struct Display { // where cameras without a target draw: the headset's picture, or the window
    static Ref<RenderTexture> Target();         // another one after a change of size or samples
    static void SetSize(int width, int height); // 1024 x 1024 at the start
    // When nobody looks, cameras do all their work but colour no pixel of it.
    static bool seen;
    // The main camera draws for each of them, one after the other, while it has no target of its
    // own. None: as from one eye.
    static std::vector<Eye> eyes;
};

struct DrawOptions {
    Ref<Camera> camera;
    const Properties* block = nullptr;
    int layer = 0;
    bool receive_shadows = false, light_probes = false;
    int sorting = 0; // among transparent things of one queue: before the distance
};
// These three draw in this frame only.
void Draw(Ref<Mesh> mesh, int sub_mesh, const Matrix4x4& place, Ref<Material> material,
          DrawOptions options = {});
void DrawInstanced(Ref<Mesh> mesh, int sub_mesh, std::span<const Matrix4x4> places,
                   Ref<Material> material, DrawOptions options = {});
void DrawProcedural(Topology topology, const Vertices& vertices, const Bounds& bounds,
                    Ref<Material> material, DrawOptions options = {});

class Light : public Component { // directional, along +Z
public:
    Light();
    ~Light() override;
    Color color{1, 1, 1, 1};
    float intensity = 1;
};
BOOST_DESCRIBE_STRUCT(Camera, (Component),
                      (field_of_view, near_plane, far_plane, orthographic, half_height,
                       culling_mask, clear, background, target))
BOOST_DESCRIBE_STRUCT(Light, (Component), (color, intensity))

struct LightProbe {
    Vector3 position{0};
    std::array<float, 27> values{}; // red, green, blue: 9 each
};
struct Surroundings {
    enum class FogMode { Off, Linear, ExponentialSquared };
    Ref<Material> sky;
    FogMode fog = FogMode::Off;
    float fog_start = 0, fog_end = 0, fog_density = 0;
    Color fog_color;
    std::vector<LightProbe> probes;
    std::array<float, 27> ProbeAt(Vector3 place) const;
};
Surroundings& TheSurroundings();
struct GpuFacts {
    std::string name, vendor, version;
    int max_texture_size = 0, samples = 4; // samples: the global count, settable
    // Of a buffer, seen by shaders that read it as a texture. Lower it to draw as small devices do.
    int max_buffer_texels = 0;
};
GpuFacts& Gpu();

struct DrawCounters { // since the last TakeDrawCounters
    int draws = 0;
    std::vector<int> instances; // of each instanced draw of the last frame
    int64_t triangles = 0;      // of meshes, those of instanced draws aside
    int64_t uploaded = 0;       // bytes sent to the GPU
    int64_t read_back = 0;      // bytes of buffers, for which the program waits until it is idle
};
DrawCounters TakeDrawCounters();

} // namespace engine
