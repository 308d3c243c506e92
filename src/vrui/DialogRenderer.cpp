#include "vrui/DialogRenderer.h"

#include "engine/gpu/Texture.h"
#include "vrui/PopupDialogCanvas.h"

using namespace engine;

ENGINE_COMPONENT(DialogRenderer)

namespace {

constexpr int LARGEST_TEXTURE = 16384;
constexpr int EXACT_HIT = 1000000; // in the sorting order: beats every hit by tolerance
// A fingertip of tolerance, in pixels. The first is the exact place.
constexpr std::array<Vector2, 5> SCREEN_DELTAS{Vector2(0, 0), Vector2(0, 15), Vector2(0, -15),
                                               Vector2(25, 0), Vector2(-25, 0)};
constexpr Vector2 REACH(25, 15);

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
    canvas = object->Get<Canvas>();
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
    fitted_version = 0;
    FitCamera();
}

// A dialog grows under the hand that pulls at its corner, and its pixels with it.
void DialogRenderer::FitCamera()
{
    if (std::exchange(fitted_version, transform->WorldVersion()) == transform->WorldVersion())
        return;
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

void DialogRenderer::Look(Seen& seen, uint64_t version) const
{
    seen.version = version;
    const Matrix4x4 way = transform->WorldToLocal() * seen.rectangle->LocalToWorld();
    constexpr float LEVEL = 1e-4f;
    seen.tilted = std::abs(way[0].y) > LEVEL || std::abs(way[0].z) > LEVEL ||
                  std::abs(way[1].x) > LEVEL || std::abs(way[1].z) > LEVEL;
    const auto corners = seen.rectangle->Corners();
    const Vector2 one(way * Vector4(corners[0], 1)), other(way * Vector4(corners[2], 1));
    seen.min = glm::min(one, other);
    seen.max = glm::max(one, other);
}

// The point of the canvas that the graphic has straight behind it, or before it.
bool DialogRenderer::Holds(const Seen& seen, Vector2 point) const
{
    if (!seen.tilted)
        return point.x >= seen.min.x && point.y >= seen.min.y && point.x <= seen.max.x &&
               point.y <= seen.max.y;
    const Matrix4x4 way = seen.rectangle->WorldToLocal() * transform->LocalToWorld();
    const Vector3 from(way * Vector4(point, 0, 1)), ahead(way[2]);
    if (ahead.z == 0)
        return false;
    const Vector3 at = from - ahead * (from.z / ahead.z);
    const Rect area = seen.rectangle->Area();
    return at.x >= area.x && at.y >= area.y && at.x <= area.x + area.width &&
           at.y <= area.y + area.height;
}

void DialogRenderer::CustomRaycast(Vector3 world_position, std::vector<Hit>& results)
{
    if (!canvas || !ortho_camera)
        return;
    FitCamera();
    const Vector2 pixel = ScreenPoint(world_position);
    const Vector2 tip(transform->PointToLocal(world_position));
    const Vector2 lowest = tip - REACH / pixels_per_unit, highest = tip + REACH / pixels_per_unit;
    const uint64_t own_version = transform->WorldVersion();
    const auto& present = canvas->Graphics();
    const size_t count = present.size();
    graphics.resize(count);
    const Ref<Graphic>* graphic = present.data();
    Seen* seen = graphics.data();
    for (size_t i = 0; i < count; ++i, ++graphic, ++seen) {
        if (seen->graphic != graphic->Id())
            *seen = {graphic->Id(), dynamic_cast<RectTransform*>(&*(*graphic)->transform)};
        if (!seen->rectangle)
            continue;
        // Versions only rise, so the later one tells of both.
        const uint64_t version = std::max(seen->rectangle->WorldVersion(), own_version);
        if (seen->version != version)
            Look(*seen, version);
        if (!seen->tilted && (highest.x < seen->min.x || highest.y < seen->min.y ||
                              lowest.x > seen->max.x || lowest.y > seen->max.y))
            continue;
        AddHit(*seen, **graphic, tip, pixel, results);
    }
}

void DialogRenderer::AddHit(const Seen& seen, const Graphic& graphic, Vector2 tip, Vector2 pixel,
                            std::vector<Hit>& results) const
{
    if (!graphic.raycast_target)
        return;
    for (const Vector2& delta : SCREEN_DELTAS) {
        if (!Holds(seen, tip + delta / pixels_per_unit) ||
            !graphic.Accepts(pixel + delta, *ortho_camera))
            continue;
        const int depth = graphic.Depth();
        if (depth < 0 || graphic.Culled())
            return;
        Hit hit;
        hit.object = graphic.object;
        hit.canvas = canvas;
        hit.index = int(results.size());
        hit.depth = depth;
        hit.sorting_layer = canvas->sorting_layer;
        hit.sorting_order = canvas->sorting_order + (delta == Vector2(0) ? EXACT_HIT : 0);
        hit.pixel = pixel;
        results.push_back(hit);
        return;
    }
}
