#pragma once
// Edges with a thickness, free meshes, and labels between two points.

#include <optional>

#include "engine/ui/Text.h"
#include "tools/overlays/OverlayList.h"
#include "vrui/DistanceKeypad.h"

class O_Cylinder : public Overlay { // its template: diameter 1, height 2 along Y
public:
    void InitResources() override;
    void SetMaterial(engine::Ref<engine::Material> mat);
    void SetPosition(engine::Vector3 p1, engine::Vector3 p2, float thickness);
    static void AdjustCylinderTransform(engine::Transform& tr, engine::Vector3 p1,
                                        engine::Vector3 p2, float thickness, bool inside_model);
    void SerializeOverlay(ISerialization& ser) override;
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;

private:
    engine::Vector3 p1p2{0};
    float thickness = 0;
    engine::Ref<engine::Renderer> mesh_renderer;
};

class O_Mesh : public Overlay {
public:
    void InitResources() override;
    void FreeResources() override;
    // Empty; the caller fills it and says Changed. A second material draws the same once more.
    engine::Mesh& NewMesh(engine::Ref<engine::Material> mat,
                          engine::Ref<engine::Material> mat2 = {});
    void DuplicateToBlinkAfterAccept(OverlayList& ovlist, ExecuteOp& execute_op) override;
    void SerializeOverlay(ISerialization& ser) override;
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;

private:
    engine::Owned<engine::Mesh> mesh;
    engine::Ref<engine::Renderer> mesh_renderer;
    engine::Ref<engine::MeshHolder> mesh_filter;
};

class O_TextHint : public Overlay, public IDistanceLabel {
public:
    engine::Ref<engine::Text> ui_text, ui_seethrough_text; // the same words, the second through all
    std::vector<engine::Color> colors;                     // 1 normal, 2 highlighted, 4 darker
    bool other_ctrl_hovers_here = false;

    // Stands along the line between the two points and turns to the head; grows with its distance.
    void SetPositionAndText(engine::Vector3 p1, engine::Vector3 p2, int color_index,
                            const std::string& text, std::optional<engine::Vector3> pcenter = {},
                            bool from_near_headset = false);
    void ChangeText(const std::string& text);
    void ChangeColor(int color_index) { ChangeColor(colors.at(size_t(color_index))); }
    void ChangeColor(engine::Color color);
    std::array<engine::Vector3, 4> Corners() const; // of the words, in the world
    // For the other hand, which may click it.
    ClickZone GetClickZone() const override;
    void SetHighlighted() override { ChangeColor(0); }
    void ClearText() override { ChangeText({}); }
    void SerializeOverlay(ISerialization& ser) override;
    void DeserializeOverlay(IDeserialization& deser, engine::Vector3 scale) override;

private:
    std::string measured_text; // how large it is, in its own units
    engine::Vector2 measured{0};
};

BOOST_DESCRIBE_STRUCT(O_Cylinder, (Overlay), ())
BOOST_DESCRIBE_STRUCT(O_Mesh, (Overlay), ())
BOOST_DESCRIBE_STRUCT(O_TextHint, (Overlay), (ui_text, ui_seethrough_text, colors))
