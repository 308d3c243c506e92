#pragma once
// Where a dialog feels the hands that reach into its solid of colours (VRColorPicker.h): a disc on
// the canvas, below the solid. Whoever wants a colour talks to this one, as IColorWheel.

#include "engine/ui/Pointer.h"
#include "painting/VRColorPicker.h"
#include "vrui/IColorWheel.h"
#include "vrui/PopupDialogCanvas.h"

class ColorWheel : public engine::Graphic,
                   public IColorWheel,
                   public engine::PointerHandler,
                   public ICustomPointerHoverHandler {
public:
    // ── Set in the template ──
    float radius = 100; // canvas units, around the pivot
    engine::Ref<VRColorPicker> vrColorPicker;

    bool interactable() const { return _interactable; } // off: hands change nothing
    void SetInteractable(bool on);
    engine::Color GammaColor() const override;
    void SetGammaColor(engine::Color color) override; // its alpha becomes 1

    bool Accepts(engine::Vector2 pixel, const engine::Camera& camera) const override;
    bool Handles(engine::PointerEvent kind) const override;
    void On(engine::PointerEvent kind, engine::Pointer& pointer) override;
    void OnHover(engine::Pointer& pointer) override;

private:
    struct Hovering {
        const engine::Pointer* hand; // only compared
        int frame;
        engine::Vector3 place;
    };
    std::vector<Hovering> hovering;
    bool _interactable = true;
};
BOOST_DESCRIBE_STRUCT(ColorWheel, (engine::Graphic), (radius, vrColorPicker))
