#pragma once
// A solid of all colours into which a hand reaches: hue runs around its axis, brightness up along
// it, saturation outwards. What lies above the brightness of the current colour is open, so that
// one sees into it. A ColorWheel brings the hands.
//
// Its own units: y runs along the axis from black (0) to the brightest colours (1). Main thread.

#include "engine/gpu/Mesh.h"
#include "engine/scene/Template.h"

class VRColorPicker : public engine::Component {
public:
    // ── Set in the template ──
    engine::Ref<engine::MeshRenderer> sphere; // marks the colour, and shows it as "_Color1"
    // The marker's second material: seen before bright and before dark colours.
    engine::Ref<engine::Material> sphereSilhouetteBlack, sphereSilhouetteWhite;
    engine::Ref<engine::Material> sphereSilhouetteNearby; // of the markers where hands hover

    // ── The colour, as people name it or in linear light ──
    engine::Color GetGammaColor() const { return col_gamma; }
    void SetGammaColor(engine::Color color) { ApplyColor(color); }
    engine::Color GetLinearColor() const;
    void SetLinearColor(engine::Color color);
    void SetInteractable(bool on); // off: the marker has no silhouette

    // ── Hands, by their places in the world ──
    void DoHover(const std::vector<engine::Vector3>& world_positions); // none: no markers
    void DoDrag(engine::Vector3 world_position);
    void DoRelease() { ApplyColor(col_gamma); } // the marker goes to the colour's own place

    // ── From a colour to its place, and back; places outside count as the nearest inside ──
    static engine::Vector3 Col2Vector3(engine::Color color);
    static engine::Color Vector3_2Col(engine::Vector3 place);

    void OnStart() override;
    void OnDisabled() override { DoHover({}); }

private:
    void ApplyColor(engine::Color color) // shown at its own place
    {
        ApplyColor(color, Col2Vector3(color), Col2Vector3(color));
    }
    // The marker stands at `marker`; a line leads from there to `line_to`.
    void ApplyColor(engine::Color color, engine::Vector3 marker, engine::Vector3 line_to);
    void SetSphereSilhouette(engine::Ref<engine::Material> silhouette);

    engine::Color col_gamma{1, 1, 1, 1};
    bool interactable = true;
    engine::Owned<engine::Mesh> mesh; // from the start on
    std::vector<engine::Ref<engine::MeshRenderer>> hover_spheres;
};
BOOST_DESCRIBE_STRUCT(VRColorPicker, (engine::Component),
                      (sphere, sphereSilhouetteBlack, sphereSilhouetteWhite,
                       sphereSilhouetteNearby))
