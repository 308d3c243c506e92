#pragma once
// Draws: holds the target, the camera's matrices and the global values while one camera draws or
// one command buffer runs. Painters nest; each finds its target again after another has drawn.

#include "engine/gpu/MeshParts.h"
#include "engine/gpu/Program.h"

namespace engine {

struct InstanceRange { // matrices in a buffer that lives until the next frame
    GLuint buffer = 0;
    int64_t offset = 0;
    int count = 0;
};
InstanceRange StoreInstances(std::span<const Matrix4x4> places);
void RecycleInstances(); // frees what has been idle for long

struct IndexRange {
    int first = 0, count = 0;
};

struct DrawSettings {
    Ref<Material> material;
    Ref<Shader> replacement; // in place of the material's own
    int pass = -1;           // all
    int force_cull = -1;
    Matrix4x4 place{1};
    std::array<const Properties*, 2> blocks{}; // the first wins
    bool receive_shadows = false, light_probes = false;
    Vector3 center{0};              // where the light from around is taken
    std::vector<IndexRange> ranges; // of a sub-mesh or of vertices; none: all of it
};

void SetBlocks(DrawSettings& settings, Renderer& renderer, int slot);

class Painter {
public:
    // No camera: under Execute. An eye: draws as that one sees.
    explicit Painter(Camera* camera, const Eye* eye = nullptr);
    ~Painter();
    Painter(const Painter&) = delete;

    void Run(CommandBuffer& commands); // starts at the camera's target

    void UseCameraTarget();
    void UseTarget(TextureStore& target);
    void UseTargets(const std::vector<Prop>& colors, Prop depth);
    void ClearTarget(bool depth, bool color, Vector4 value);
    void UseUnitSquare();
    void GetTemporary(Prop name, TargetInfo info, Filter filter);
    void ReleaseTemporary(Prop name);

    void DrawMesh(Mesh& mesh, int sub_mesh, const DrawSettings& settings,
                  InstanceRange instances = {});
    void DrawProcedural(Topology topology, const Vertices& vertices, const DrawSettings& settings);
    void Blit(Ref<Texture> source, TextureStore* target, Ref<Material> material, int pass,
              Rect area);
    void Copy(Ref<Texture> source, int x, int y, int width, int height, TextureStore& target,
              int to_x, int to_y);
    void Present(Ref<Texture> picture, int width, int height); // in the window
    void Dispatch(ComputeProgram& program, const Properties& values, int kernel, int groups);

    Camera* ForCamera() const { return camera; }
    bool Sees(const Bounds& bounds, const Matrix4x4& place) const;
    std::vector<IndexRange> SeenOf(const std::vector<MeshPart>& parts,
                                   const Matrix4x4& place) const;

    Properties globals;

private:
    struct Temporary {
        std::unique_ptr<TextureStore> store;
        Filter filter;
    };
    struct Target {
        GLuint framebuffer = 0;
        std::vector<TextureStore*> textures;
        int width = 0, height = 0, colors = 1;
    };
    class Values; // where a draw finds its values

    void Resume(); // after another painter has drawn
    void Bind(Target next);
    bool Unseen() const;
    TextureStore& CameraTarget();
    TextureStore& Attachment(Prop name);
    void ForEachPass(const DrawSettings& settings, bool instanced,
                     const std::function<void()>& draw);
    void SetState(const ShaderPass& pass, const Values& values, const DrawSettings& settings);
    void SetOutputs(int outputs);
    void SetValues(const Program& program, const Values& values, const DrawSettings* settings,
                   const std::string& shader, const ShaderPass& pass);
    void SetSupplied(const Program::Value& value, const DrawSettings& settings);
    void SetValue(const Program::Value& value, const ShaderValue* found);
    void SetTexture(const Program::Value& value, const ShaderValue* found);
    void SetCompanion(const Program::Value& value, const Values& values);

    Camera* camera;
    Matrix4x4 view{1}, projection{1}, view_projection{1};
    Matrix4x4 own_view_projection{1}; // the camera's, while another is in use
    Vector3 position{0};
    std::vector<Vector3> light_directions, light_colors;
    Vector4 fog{0}, fog_color{0};

    Target target;
    int outputs = 1; // of the target that are switched on
    std::map<int, Temporary> temporaries;
    std::vector<GLuint> framebuffers; // made for combinations of targets
    uint64_t number;
};

// False only when they lie beyond one of the planes. Never false for what is in the picture.
bool IsWithin(const std::array<Vector4, 6>& planes, const Bounds& bounds);

// Light from around at a place, as shaders take it; without a place the same from everywhere.
std::array<Vector4, 7> ProbeVectors(const Vector3* place);
TextureStore* TargetOf(const Camera& camera); // none when it has been destroyed

// How an eye sees whose head the camera is; none: the camera itself.
Camera::Viewpoint ViewOf(const Camera& camera, const Eye* eye);
Matrix4x4 WorldTo(const Camera::Viewpoint& view);
Matrix4x4 SeenBy(const Eye* eye, Matrix4x4 projection); // of the camera, any order of depth

} // namespace engine
