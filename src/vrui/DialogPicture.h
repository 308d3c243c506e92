#pragma once
// Draws one canvas of a world-space dialog: a camera that looks straight at it, the texture that
// this camera draws into, and the quads that show the texture.

#include "engine/ui/Pointer.h"
#include "vrui/Dialog.h"

class Dialog::DialogRenderer : public engine::Component {
public:
    engine::Ref<engine::Camera> ortho_camera;
    float pixels_per_unit = 1;

    // `materials`: front, then maybe back. With a texture from outside there are no quads.
    void PrepareForRendering(const std::vector<engine::Ref<engine::Material>>& materials,
                             engine::Ref<engine::RenderTexture> outside);
    bool Fits() const; // false: never prepared, or the canvas has another size since
    void DrawOnce(engine::Color background);
    bool RenderTextureMustBeRecomputed() const;

    engine::Vector2 ScreenPoint(engine::Vector3 world) const; // from the lower left corner
    void CustomRaycast(engine::Vector3 world, std::vector<engine::Hit>& results) const;

    void OnDestroyed() override;

private:
    engine::Ref<engine::RectTransform> Rectangle() const;
    engine::Ref<engine::SceneObject> Part(const char* name);
    void AddTouchBox();
    void ShowOn(const char* name, engine::Ref<engine::Material> material, bool back);

    engine::Ref<engine::RenderTexture> render_texture;
    bool own_render_texture = false;
};
BOOST_DESCRIBE_STRUCT(Dialog::DialogRenderer, (engine::Component), ())
