// What shows between two hands that hold the model.

#include "content/OverlayIds.h"
#include "content/vrui/Parts.h"
#include "content/vrui/Solids.h"
#include "engine/scene/Template.h"
#include "navigation/ScalerRotater.h"

using namespace engine;

// Supplies the parts that a grip with two hands shows: a line, a cross and a label for the scale.
// The templates are found by name, so the last one only has to ask for the label and the cross and
// hand them to its ScalerRotater as prefabs. The line is different: it is built here as a child
// and is there from the start, switched off.
ENGINE_MATERIAL("Navigation/Span", "UnlitTransparent",
                [](Material& m) { m.Set("_Color", Color{0.35f, 0.12f, 0.5f, 0.8f}); })

// Its words come with the sizes of their parts, for letters 120 units high.
ENGINE_TEMPLATE("Navigation/Scale Label", [](SceneObject& root) {
    // Letters of 120 units come out 120 * 0.0002 = 0.024 metres high.
    constexpr float LETTER_UNIT = 0.0002f; // metres
    auto hint = root.Add<O_TextHint>();
    hint->overlay_id = OV_SCALE_LABEL;
    const Color dark{0.3f, 0.05f, 0.45f, 1};
    hint->colors = {dark, dark, dark, dark, dark};
    auto canvas = RectTransform::Create("Text", root.transform);
    canvas->Add<Canvas>();
    canvas->transform->SetLocalScale(Vector3(LETTER_UNIT));
    // 1200 by 640 units round the middle, which makes 0.24 by 0.128 metres.
    canvas->transform.As<RectTransform>()->SetOffsets({-600, -320}, {600, 320});
    // Both texts get the same place, size and colour, so that they cover each other exactly; they
    // differ only in the material that is set below.
    for (Ref<Text>* text : {&hint->ui_seethrough_text, &hint->ui_text}) {
        *text = parts::AddText(canvas->transform.As<RectTransform>(), "Words", "", 120,
                               Align::LowerCenter, dark);
        // The lower edge goes to -320 + 340 = 20 units above the middle, 4 millimetres, and the
        // words sit on that edge.
        parts::Fill((*text)->transform.As<RectTransform>(), 0, 340); // above the line
        (*text)->raycast_target = false;
    }
    hint->ui_seethrough_text->material = Resource<Material>("Overlays/Text through all");
})

ENGINE_TEMPLATE("Navigation/Turning Cross", [](SceneObject& root) {
    Solids solids;
    // One thin rod, 6 centimetres long, in three directions at right angles to each other.
    for (const Vector3 angles : {Vector3(0), Vector3(90, 0, 0), Vector3(0, 0, 90)})
        solids.AddTurned({{0, -0.03f}, {0.0011f, -0.03f}, {0.0011f, 0.03f}, {0, 0.03f}},
                         Placed(Vector3(0), angles), 10);
    root.Add<MeshHolder>()->mesh = solids.Finish("Turning cross");
    root.Add<MeshRenderer>()->materials = {Resource<Material>("Pointers/Violet")};
})

ENGINE_TEMPLATE("ScalerRotater", [](SceneObject& root) {
    auto grips = root.Add<ScalerRotater>();
    grips->textHintPrefab = Resource<O_TextHint>("Navigation/Scale Label");
    grips->crossPrefab = Resource<SceneObject>("Navigation/Turning Cross");
    grips->line = SceneObject::Create("Line", root.transform)->Add<LineRenderer>();
    grips->line->materials = {Resource<Material>("Navigation/Span")};
    grips->line->start_width = grips->line->end_width = 0.0025f;
    grips->line->SetEnabled(false);
})
