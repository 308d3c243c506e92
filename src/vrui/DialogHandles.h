#pragma once
// What a dialog is taken by: its title bar moves it, its lower right corner changes its size.

#include "engine/gpu/Mesh.h"
#include "engine/ui/Pointer.h"

class Controller;

class PopupDialogTitle : public engine::Component, public engine::PointerHandler {
public:
    engine::Ref<engine::Material> highlightedMaterial, dragMaterial; // of the bar's cube

    bool Handles(engine::PointerEvent kind) const override;
    void On(engine::PointerEvent kind, engine::Pointer& pointer) override;

private:
    engine::Ref<Controller> TryGetCtrl() const;
    void UpdateMaterial();
    engine::Ref<engine::MeshRenderer> GetCubeTitleRenderer();

    engine::Ref<engine::MeshRenderer> cubeTitleRenderer;
    engine::Ref<engine::Material> defaultMaterial;
    bool has_enter = false, has_drag = false;
};

// Its parent is the rectangle of the dialog's canvas.
class ResizeHandle : public engine::Component, public engine::PointerHandler {
public:
    float minimumX = 200, minimumY = 200; // canvas units

    void SetSize(engine::Vector2 size); // remembered for the next dialog of that name
    void OnStart() override;
    bool Handles(engine::PointerEvent kind) const override;
    void On(engine::PointerEvent kind, engine::Pointer& pointer) override;

private:
    engine::Ref<engine::RectTransform> Panel() const;

    std::string save_size_key;
    engine::Vector2 drag_offset{0};
};
BOOST_DESCRIBE_STRUCT(PopupDialogTitle, (engine::Component), (highlightedMaterial, dragMaterial))
BOOST_DESCRIBE_STRUCT(ResizeHandle, (engine::Component), (minimumX, minimumY))
