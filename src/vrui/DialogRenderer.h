#pragma once
// The pixel grid of a dialog's hit tests: a camera that looks straight at one canvas and never
// draws. Each canvas of a dialog has its own.

#include "engine/ui/Pointer.h"

class PopupDialogCanvas;

class DialogRenderer : public engine::Component {
public:
    engine::Ref<engine::Camera> ortho_camera;
    float pixels_per_unit = 1;

    // Brings one to each canvas below, and lowers the density of pixels where a canvas is too large
    // for the device.
    static void UpdateDialogRenderers(PopupDialogCanvas& pdc, bool force_creation);

    // All graphics at that point. One that is hit only with the tolerance around it loses to one
    // that is hit exactly.
    void CustomRaycast(engine::Vector3 world_position, std::vector<engine::Hit>& results);
    engine::Vector2 ScreenPoint(engine::Vector3 world_position) const; // from the lower left corner

private:
    void PrepareForRendering(float pixels_per_unit);
    void FitCamera();
    engine::Ref<engine::RectTransform> Rectangle() const;

    struct Seen { // where a graphic lies on the canvas, until it moves
        uint64_t graphic = 0;
        const engine::RectTransform* rectangle = nullptr; // lives as long as the graphic
        uint64_t version = 0;                             // of both places in the world
        bool tilted = false;                              // no plain rectangle for the canvas
        engine::Vector2 min{0}, max{0};                   // canvas units
    };
    void Look(Seen& seen, uint64_t version) const;
    bool Holds(const Seen& seen, engine::Vector2 point) const;
    void AddHit(const Seen& seen, const engine::Graphic& graphic, engine::Vector2 tip,
                engine::Vector2 pixel, std::vector<engine::Hit>& results) const;
    std::vector<Seen> graphics;

    engine::Owned<engine::RenderTexture> grid;
    engine::Ref<engine::Canvas> canvas;
    uint64_t fitted_version = 0; // of the canvas's place, when the camera was fitted
    engine::Vector4 fitted{-1};  // width, height, half the height in the world, density
};
BOOST_DESCRIBE_STRUCT(DialogRenderer, (engine::Component), ())
