#include "render/ShadowVSM.h"

#include <cmath>
#include <stdexcept>

#include "core/SentrySdk.h"
#include "engine/frame/Frame.h"
#include "engine/gpu/Memory.h"
#include "engine/gpu/MeshParts.h"
#include "engine/scene/Template.h"

using namespace engine;

ENGINE_COMPONENT(ShadowVSM)

namespace {

constexpr int64_t MOST_DRAWN = 3 * 300'000; // indices in one frame, beside the picture itself

Format FirstSupported(std::initializer_list<Format> formats, const char* otherwise)
{
    for (Format format : formats)
        if (RenderTexture::Supports(format))
            return format;
    throw std::runtime_error(otherwise);
}

} // namespace

// ── Updates ──

bool ShadowVSM::UpdateShadowsFull(const ShadowParameters& parameters)
{
    if (!Prepare(parameters))
        return false;
    for (int level = numCascades - 1; level >= 0; --level) {
        DrawCascade(parameters, level);
        KeepCascade(parameters, level);
    }
    Finish(parameters);
    depth = {}, blurred = {};
    return true;
}

std::unique_ptr<ShadowVSM::Increment>
ShadowVSM::UpdateShadowsIncrementalCascade(const ShadowParameters& parameters)
{
    if (!Prepare(parameters))
        return {};
    auto increment = std::make_unique<Increment>();
    increment->owner = this;
    increment->parameters = parameters;
    increment->next_cascade = numCascades - 1;
    return increment;
}

bool ShadowVSM::Increment::Step()
{
    if (!owner->HasMemory())
        return true;
    if (drawn) {
        const bool begins = *drawn == 0;
        Portion portion(*drawn, MOST_DRAWN);
        owner->DrawCascade(parameters, next_cascade, begins);
        drawn = portion.Rest();
        if (drawn || !begins)
            return true;
    }
    owner->KeepCascade(parameters, next_cascade);
    drawn = 0;
    if (next_cascade-- > 0)
        return true;
    owner->Finish(parameters);
    return false;
}

Owned<RenderTexture> ShadowVSM::MakeBackTarget() const
{
    constexpr const char* NONE = "RGFloat and ARGBFloat modes are both not supported!";
    TargetInfo info;
    info.width = resolutionAndroid;
    info.height = resolutionAndroid * numCascades;
    info.format =
        FullPrecision()
            ? FirstSupported({Format::RGFloat, Format::ARGBFloat}, NONE)
            : FirstSupported({Format::RGHalf, Format::RGFloat, Format::ARGBHalf, Format::ARGBFloat},
                             NONE);
    Owned<RenderTexture> made(RenderTexture::Create(info));
    made->wrap_u = made->wrap_v = Wrap::Clamp;
    return made;
}

bool ShadowVSM::Prepare(const ShadowParameters& parameters)
{
    if (numCascades <= 0 || resolutionAndroid <= 0)
        return false;
    if (back_target.Get() && (back_target->Info().width != resolutionAndroid ||
                              back_target->Info().height != resolutionAndroid * numCascades))
        DestroyTargets();
    // The old map stays in use until the new one is complete.
    if (!render_back_target.Get())
        render_back_target = MakeBackTarget();

    if (!shadow_camera.Get()) {
        // Below nobody: it stands in the model's own coordinates, and must not move with the model.
        shadow_camera = Owned<SceneObject>(SceneObject::Create("shadow cam (not saved)"));
        Ref<Camera> camera = shadow_camera->Add<Camera>();
        camera->SetEnabled(false);
        camera->orthographic = true;
        camera->background = {0, 0, 0, 0};
        camera->culling_mask = 0; // only the command buffer draws
    }
    if (!blur_material.Get()) {
        blur_material = Owned<Material>(Material::Create(blurShader));
        blits = Owned<CommandBuffer>(CommandBuffer::Create("Shadow blur"));
    }
    blur_material->Set("_Color", Color{0, 0, 0, 0});
    blur_material->Set("BlurPixelSize",
                       Vector4(1.0f / resolutionAndroid, 1.0f / resolutionAndroid, 0, 0));

    Ref<Camera> camera = shadow_camera->Get<Camera>();
    camera->DetachAll();
    if (parameters.depthCommandBuffer)
        camera->Attach(Stage::BeforeOpaque, parameters.depthCommandBuffer);
    camera->transform->SetPosition(parameters.position);
    camera->transform->SetRotation(parameters.rotation);
    return true;
}

// How deep the floor lies behind the map, from (x, y) of the texture: x * X + y * Y + Z. W = 0: it
// isn't there, or the sun doesn't reach it.
static Vector4 FloorDepth(const Camera& camera, const std::optional<Vector4>& floor)
{
    constexpr float DEEPEST = 64, FLATTEST = 0.01f;
    const Vector3 normal = floor ? Vector3(*floor) : Vector3(0);
    const float against = -glm::dot(normal, camera.transform->Forward());
    if (against < FLATTEST * glm::length(normal) || normal == Vector3(0))
        return Vector4(0);
    const float to_depth = DEEPEST / (camera.far_plane * against), half = camera.half_height;
    const float x = 2 * half * glm::dot(normal, camera.transform->Right()) * to_depth;
    const float y = 2 * half * glm::dot(normal, camera.transform->Up()) * to_depth;
    const float middle = (glm::dot(normal, camera.transform->Position()) + floor->w) * to_depth;
    return {x, y, middle - (x + y) / 2, 1};
}

// Each cascade draws to the same ones: to find memory for them takes longer than to draw.
void ShadowVSM::MakeCascadeTargets()
{
    last_update = Clock::FrameTime();
    if (depth.Get() && depth->Info().width == resolutionAndroid)
        return;
    TargetInfo info;
    info.width = info.height = resolutionAndroid;
    info.format = FullPrecision()
                      ? FirstSupported({Format::ARGBFloat}, "ARGBFloat mode is not supported!")
                      : FirstSupported({Format::ARGBHalf, Format::ARGBFloat},
                                       "ARGBFloat mode is not supported!");
    blurred = Owned<RenderTexture>(RenderTexture::Create(info));
    info.depth_bits = 24;
    info.samples = 4;
    depth = Owned<RenderTexture>(RenderTexture::Create(info));
    for (auto* target : {&depth, &blurred})
        (*target)->wrap_u = (*target)->wrap_v = Wrap::Clamp;
}

bool ShadowVSM::HasMemory()
{
    MakeCascadeTargets();
    bool all = true;
    for (Ref<RenderTexture> target : {depth.Get(), blurred.Get(), render_back_target.Get()})
        all &= engine::HasMemory(*target);
    return all;
}

void ShadowVSM::ReleaseIfIdle()
{
    constexpr double SECONDS = 5; // a model that is being moved needs them again and again
    if (depth.Get() && Clock::FrameTime() > last_update + SECONDS)
        depth = {}, blurred = {};
}

void ShadowVSM::DrawCascade(const ShadowParameters& parameters, int level, bool from_start)
{
    SentrySdk::AddBreadcrumb("ComputeCascade " + std::to_string(level));
    Ref<Camera> camera = shadow_camera->Get<Camera>();
    camera->half_height = parameters.scale * firstCascadeLevelSize * std::exp2(float(level));
    camera->far_plane = parameters.scale * depthOfShadowRange;
    camera->near_plane = -camera->far_plane;

    MakeCascadeTargets();
    camera->target = depth.Get();
    camera->clear = from_start ? Clear::Color : Clear::Nothing;
    SentrySdk::AddBreadcrumb("ComputeCascade render");
    if (parameters.renderCamera)
        parameters.renderCamera(camera);
    else
        camera->Render();
    camera->target = nullptr;
}

void ShadowVSM::KeepCascade(const ShadowParameters& parameters, int level)
{
    SentrySdk::AddBreadcrumb("ComputeCascade post-process True");
    Blit(depth.Get(), blurred.Get(), "BLUR_Y");
    SentrySdk::AddBreadcrumb("ComputeCascade final");
    blur_material->Set("FloorDepth", FloorDepth(*shadow_camera->Get<Camera>(), parameters.floor));
    float height = 1.0f / numCascades;
    Blit(blurred.Get(), render_back_target.Get(), "BLUR_LINEAR_AND_SQUARE_PART",
         {0, level * height, 1, height});
}

void ShadowVSM::Blit(Ref<RenderTexture> source, Ref<RenderTexture> target, const char* keyword,
                     Rect area)
{
    blits->Clear();
    if (keyword)
        blits->SetKeyword(keyword, true);
    blits->Blit(source, target, blur_material.Get(), 0, area);
    Execute(*blits.Get());
}

template <class V>
void ShadowVSM::SetForShaders(const char* name, const V& value) const
{
    if (custom_materials.empty())
        GlobalProperties().Set(name, value);
    for (Ref<Material> material : custom_materials)
        material->Set(name, value);
}

void ShadowVSM::Finish(const ShadowParameters& parameters)
{
    // Beyond the last cascade everything is lit.
    float row = 1.0f / (resolutionAndroid * numCascades);
    Blit({}, render_back_target.Get(), nullptr, {0, 1 - row, 1, row});
    std::swap(back_target, render_back_target);

    Matrix4x4 to_light = shadow_camera->transform->WorldToLocal();
    float width = 2 * parameters.scale * firstCascadeLevelSize;
    float depth = 2 * parameters.scale * depthOfShadowRange;
    SetForShaders("VSM_ShadowTex", Ref<Texture>(back_target.Get()));
    SetForShaders("VSM_InvNumCascades", 1.0f / numCascades);
    SetForShaders("VSM_LightMatrix",
                  glm::scale(Matrix4x4(1), Vector3(1 / width, 1 / width, 128 / depth)) * to_light);
    SetForShaders("VSM_LightMatrixNormal",
                  glm::scale(Matrix4x4(1), Vector3(1.2f / resolutionAndroid)) * to_light);
}

// ── End ──

void ShadowVSM::DestroyTargets()
{
    if (back_target.Get())
        SetForShaders("VSM_InvNumCascades", 0.0f); // nothing left to sample
    back_target = {};
    render_back_target = {};
}

void ShadowVSM::DestroyInternals()
{
    DestroyTargets();
    depth = {};
    blurred = {};
    shadow_camera = {};
}

void ShadowVSM::OnDestroyed()
{
    DestroyInternals();
}
