/*
 * Renders a dialog's canvas into a texture and translates world points into pixels of that
 * picture. PrepareForRendering must run first: it sets up the texture, the camera and the quads,
 * and DrawOnce then draws on demand. Fits and RenderTextureMustBeRecomputed report when the
 * texture no longer matches or has lost its content. Raycasts go through the same camera, so hits
 * agree with what is drawn.
 */
#include "vrui/DialogPicture.h"

#include "engine/physics/Physics.h"
#include "engine/scene/Template.h"

using namespace engine;

using DialogPicture = Dialog::DialogRenderer;
ENGINE_COMPONENT(DialogPicture)

Ref<RectTransform> DialogPicture::Rectangle() const
{
    return transform.As<RectTransform>();
}

// A copy of a dialog brings these along.
Ref<SceneObject> DialogPicture::Part(const char* name)
{
    if (auto found = transform->Find(name))
        return found->object;
    return SceneObject::Create(name, transform);
}

// Rounds to the nearest pixel, so 100.4 units at 1.5 pixels each give 151. The minimum of 1 keeps
// an empty rectangle from asking for a texture without size.
static std::pair<int, int> PixelSize(const Rect& area, float pixels_per_unit)
{
    return {std::max(1, int(area.width * pixels_per_unit + 0.5f)),
            std::max(1, int(area.height * pixels_per_unit + 0.5f))};
}

bool DialogPicture::Fits() const
{
    // A texture from outside always fits, as its size isn't chosen here.
    if (!render_texture || !own_render_texture)
        return bool(render_texture);
    return PixelSize(Rectangle()->Area(), pixels_per_unit) ==
           std::pair(render_texture->Width(), render_texture->Height());
}

// May be called again: its own old texture is destroyed, while the camera and quads are found by
// name and set up anew.
void DialogPicture::PrepareForRendering(const std::vector<Ref<Material>>& materials,
                                        Ref<RenderTexture> outside)
{
    AddTouchBox();
    const Rect area = Rectangle()->Area();
    // Must precede the change of the flag below, which tells whether the old texture is ours to
    // destroy.
    if (own_render_texture)
        Destroy(render_texture);
    own_render_texture = !outside;
    if (outside) {
        render_texture = outside;
    } else {
        const auto [width, height] = PixelSize(area, pixels_per_unit);
        render_texture = RenderTexture::Create(
            {.width = width, .height = height, .depth_bits = 32, .mipmaps = true, .srgb = true});
        render_texture->filter = Filter::Trilinear;
        render_texture->wrap_u = render_texture->wrap_v = Wrap::Clamp;
    }

    auto eye = Part("Ortho Camera");
    ortho_camera = eye->Get<Camera>() ? eye->Get<Camera>() : eye->Add<Camera>();
    // Disabled, because it draws only when DrawOnce asks for it.
    ortho_camera->SetEnabled(false);
    eye->transform->SetLocalPosition({area.x + area.width / 2, area.y + area.height / 2, 0});
    eye->transform->SetLocalRotation({1, 0, 0, 0});
    ortho_camera->clear = Clear::Color;
    ortho_camera->culling_mask = 1u << RENDER_layer;
    ortho_camera->orthographic = true;
    // Canvas units become world units here: a height of 300 at a scale of 0.001 gives 0.15.
    ortho_camera->half_height = glm::length(transform->VectorToWorld({0, area.height / 2, 0}));
    // The camera lies in the plane of the dialog, so the range must start behind it to include
    // what stands out towards the viewer.
    ortho_camera->near_plane = -10;
    ortho_camera->far_plane = 10;
    ortho_camera->target = render_texture;
    object->Get<Canvas>()->event_camera = ortho_camera;
    if (outside)
        return;
    // Throws if there is no front material; a texture from outside returns before this.
    ShowOn("Front", materials.at(0), false);
    if (materials.size() > 1 && materials[1])
        ShowOn("Back", materials[1], true);
}

// Reaches 9 cm before the dialog and 2 cm behind it.
void DialogPicture::AddTouchBox()
{
    // An existing collider is left as it is, so repeated preparation doesn't stack boxes.
    if (!object->Below<Collider>().empty())
        return;
    const Rect area = Rectangle()->Area();
    // Converts 0.108 m to local depth. The centre at -0.3125 of it, about -0.034 m, with half the
    // depth to each side, gives -0.088 to 0.020 m.
    const float depth = glm::length(transform->VectorToLocal(transform->Forward() * 0.108f));
    auto box = object->Add<BoxCollider>();
    box->trigger = true;
    box->size = {area.width, area.height, depth};
    box->center = {area.x + area.width / 2, area.y + area.height / 2, -0.3125f * depth};
}

void DialogPicture::ShowOn(const char* name, Ref<Material> material, bool back)
{
    const Rect area = Rectangle()->Area();
    auto quad = Part(name);
    quad->layer = 0;
    quad->transform->SetLocalPosition({area.x + area.width / 2, area.y + area.height / 2, 0});
    // The back is turned round so that it faces the other way.
    quad->transform->SetLocalRotation(back ? Look({0, 0, -1}) : Quaternion(1, 0, 0, 0));
    quad->transform->SetLocalScale({area.width, area.height, 1});
    if (!quad->Get<MeshHolder>()) {
        quad->Add<MeshHolder>();
        quad->Add<MeshRenderer>();
    }
    quad->Get<MeshHolder>()->mesh = Resource<Mesh>("Quad");
    auto renderer = quad->Get<MeshRenderer>();
    renderer->materials = {material};
    // Only the front gets the texture, through a property block, which leaves the shared material
    // untouched.
    if (!back) {
        Properties block;
        block.Set("_MainTex", Ref<Texture>(render_texture));
        renderer->SetBlock(block);
    }
}

void DialogPicture::DrawOnce(Color background)
{
    ortho_camera->background = background;
    // The old content isn't needed, as the camera clears to the background colour first.
    render_texture->Discard();
    ortho_camera->Render();
}

bool DialogPicture::RenderTextureMustBeRecomputed() const
{
    return !render_texture || render_texture->Lost();
}

void DialogPicture::OnDestroyed()
{
    // A texture from outside is left to its owner.
    if (own_render_texture)
        Destroy(render_texture);
}

// Drops the depth, which projects the point straight onto the dialog. With the left edge at -200,
// a local x of 50 at 2 pixels per unit gives 500.
Vector2 DialogPicture::ScreenPoint(Vector3 world) const
{
    const Rect area = Rectangle()->Area();
    const Vector3 at = transform->PointToLocal(world);
    return Vector2(at.x - area.x, at.y - area.y) * pixels_per_unit;
}

void DialogPicture::CustomRaycast(Vector3 world, std::vector<Hit>& results) const
{
    const Vector2 pixel = ScreenPoint(world);
    for (auto& canvas : object->Below<Canvas>()) {
        // Nested canvases count only if they belong to this root; others are skipped.
        if (canvas->Root() != object->Get<Canvas>())
            continue;
        for (const Ref<Graphic>& graphic : canvas->Graphics()) {
            if (!graphic || graphic->Culled() || graphic->Depth() < 0 || !graphic->raycast_target ||
                !graphic->Contains(pixel, *ortho_camera) || !graphic->Accepts(pixel, *ortho_camera))
                continue;
            Hit hit;
            hit.object = graphic->object;
            hit.canvas = canvas;
            // Continues the count of hits already in the list, so the index stays unique when
            // several renderers add to one list.
            hit.index = int(results.size());
            hit.depth = graphic->Depth();
            hit.sorting_layer = canvas->sorting_layer;
            hit.sorting_order = canvas->sorting_order;
            hit.pixel = pixel;
            results.push_back(hit);
        }
    }
}
