#include "vrui/DialogRenderer.h"

#include "engine/gpu/Texture.h"
#include "vrui/PopupDialogCanvas.h"

using namespace engine;

ENGINE_COMPONENT(DialogRenderer)

namespace {

constexpr int LARGEST_TEXTURE = 16384;
constexpr int EXACT_HIT = 1000000; // in the sorting order: beats every hit by tolerance
// A fingertip of tolerance, in pixels. The first is the exact place.
constexpr std::array<std::pair<float, float>, 5> SCREEN_DELTAS{
    {{0, 0}, {0, 15}, {0, -15}, {25, 0}, {-25, 0}}};

int ToPixels(float size)
{
    return std::max(int(std::floor(size + 0.5f)), 1);
}

} // namespace

void DialogRenderer::UpdateDialogRenderers(PopupDialogCanvas& pdc, bool force_creation)
{
    auto scaler = pdc.object->Get<Canvas>();
    if (!scaler)
        throw std::logic_error("the dialog " + pdc.object->name + " has no canvas");
    const auto canvases = pdc.object->Below<Canvas>(true);
    float density = scaler->pixels_per_unit;
    const auto largest = float(std::min(Gpu().max_texture_size, LARGEST_TEXTURE));
    for (auto& canvas : canvases)
        if (auto rectangle = canvas->transform.As<RectTransform>()) {
            const Rect area = rectangle->Area();
            const float cap = 0.49f * largest / (std::max(area.width, area.height) + 1);
            if (density > cap) {
                scaler->pixels_per_unit = density = cap;
                force_creation = true;
            }
        }
    for (auto& canvas : canvases) {
        auto renderer = canvas->object->Get<DialogRenderer>();
        if (!renderer)
            renderer = canvas->object->Add<DialogRenderer>();
        else if (!force_creation)
            continue;
        renderer->PrepareForRendering(density);
        canvas->event_camera = renderer->ortho_camera;
    }
}

Ref<RectTransform> DialogRenderer::Rectangle() const
{
    return transform.As<RectTransform>();
}

void DialogRenderer::PrepareForRendering(float new_pixels_per_unit)
{
    pixels_per_unit = new_pixels_per_unit;
    auto eye = transform->Find("Ortho Camera");
    if (!eye)
        eye = SceneObject::Create("Ortho Camera", transform)->transform;
    ortho_camera = eye->object->Get<Camera>();
    if (!ortho_camera)
        ortho_camera = eye->object->Add<Camera>();
    ortho_camera->SetEnabled(false);
    ortho_camera->orthographic = true;
    ortho_camera->near_plane = -10;
    ortho_camera->far_plane = 10;
    FitCamera();
}

// A dialog grows under the hand that pulls at its corner, and its pixels with it.
void DialogRenderer::FitCamera()
{
    const Rect area = Rectangle()->Area();
    const float half_height = glm::length(transform->VectorToWorld({0, area.height / 2, 0}));
    const Vector4 fit(area.width, area.height, half_height, pixels_per_unit);
    if (fit == fitted)
        return;
    fitted = fit;
    ortho_camera->transform->SetLocalPosition(
        {area.x + area.width / 2, area.y + area.height / 2, 0});
    ortho_camera->transform->SetLocalRotation({1, 0, 0, 0});
    ortho_camera->half_height = half_height;
    // Only its size is used. It takes no memory before the first draw, which never comes.
    grid = Owned(RenderTexture::Create({.width = ToPixels(area.width * pixels_per_unit),
                                        .height = ToPixels(area.height * pixels_per_unit)}));
    ortho_camera->target = grid.Get();
}

Vector2 DialogRenderer::ScreenPoint(Vector3 world_position) const
{
    const Vector3 local = transform->PointToLocal(world_position);
    const Rect area = Rectangle()->Area();
    return Vector2(local.x - area.x, local.y - area.y) * pixels_per_unit;
}

void DialogRenderer::CustomRaycast(Vector3 world_position, std::vector<Hit>& results)
{
    auto canvas = object->Get<Canvas>();
    if (!canvas || !ortho_camera)
        return;
    FitCamera();
    const Vector2 pixel = ScreenPoint(world_position);
    const Vector3 ahead = transform->Forward();
    const Vector3 right = transform->VectorToWorld({1 / pixels_per_unit, 0, 0});
    const Vector3 up = transform->VectorToWorld({0, 1 / pixels_per_unit, 0});
    for (const auto& graphic : canvas->Graphics()) {
        if (!graphic->raycast_target)
            continue;
        const auto* place = dynamic_cast<const RectTransform*>(&*graphic->transform);
        if (!place)
            continue;
        // Straight ahead, to the graphic's own plane.
        const Matrix4x4& to_local = place->WorldToLocal();
        const Vector3 tip(to_local * Vector4(world_position, 1));
        const Vector3 way(to_local * Vector4(ahead, 0));
        if (way.z == 0)
            continue;
        const Vector3 slope = way / way.z;
        auto flat = [&](Vector3 v) { return Vector2(v) - Vector2(slope) * v.z; };
        const Vector2 at = flat(tip);
        const Vector2 x = flat(Vector3(to_local * Vector4(right, 0)));
        const Vector2 y = flat(Vector3(to_local * Vector4(up, 0)));
        const Rect area = place->Area();
        for (const auto& [dx, dy] : SCREEN_DELTAS) {
            const Vector2 probe = at + x * dx + y * dy - Vector2(area.x, area.y);
            if (!(probe.x >= 0 && probe.y >= 0 && probe.x <= area.width && probe.y <= area.height))
                continue;
            if (!graphic->Accepts(pixel + Vector2(dx, dy), *ortho_camera))
                continue;
            const int depth = graphic->Depth();
            if (depth < 0 || graphic->Culled())
                break;
            Hit hit;
            hit.object = graphic->object;
            hit.canvas = canvas;
            hit.index = int(results.size());
            hit.depth = depth;
            hit.sorting_layer = canvas->sorting_layer;
            hit.sorting_order = canvas->sorting_order + (dx == 0 && dy == 0 ? EXACT_HIT : 0);
            hit.pixel = pixel;
            results.push_back(hit);
            break;
        }
    }
}
