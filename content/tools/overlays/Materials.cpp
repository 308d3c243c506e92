/*
 * Registers, by path, the materials that pointers and overlays are drawn with. The templates and
 * FillSelectionAssets in Overlays.cpp fetch them by the same paths, so a path changed here must
 * change there too. Each entry pairs a shader with a function that may set its values. Paint
 * writes the colour alone, while Tint also moves the material to the TINTS queue, so the choice
 * between them decides drawing order as well as colour.
 */
#include "content/tools/overlays/Assets.h"

using namespace engine;

// Leaves the queue as it is. The default alpha of 1 suits the solid looks; Faint and Bubble pass
// 0.4 and 0.25 and so are see-through without joining the queue of the tints.
static void Paint(Material& m, float r, float g, float b, float a = 1)
{
    m.Set("_Color", Color{r, g, b, a});
}

ENGINE_MATERIAL("Overlays/Solid", "OverlayLine", [](Material& m) { Paint(m, 1, 1, 1); })
ENGINE_MATERIAL("Overlays/See-through", "UnlitTransparent", [](Material& m) {
    // White at half strength, through Tint and not Paint, because it has to be drawn in the queue
    // of the tints.
    Tint(m, {1, 1, 1, 0.5f});
    m.Set("_Cull", 2.0f); // faces have two sides
})
ENGINE_MATERIAL("Overlays/Tint", "UnlitTransparent", [](Material& m) { Tint(m, {1, 1, 1, 0.35f}); })
ENGINE_MATERIAL("Overlays/Selected face", "OverlaySelectedFace",
                [](Material& m) { m.Set("_InvScale", 90.0f); })
ENGINE_MATERIAL("Overlays/Selected edge", "OverlayThickEdge", [](Material&) {})
ENGINE_MATERIAL("Overlays/Group box", "OverlayDashes",
                [](Material& m) { Paint(m, 0.3f, 0.3f, 0.35f); })
ENGINE_MATERIAL("Overlays/Hidden edge", "OverlayDashes",
                [](Material& m) { Paint(m, 0.15f, 0.15f, 0.15f); })
ENGINE_MATERIAL("Overlays/Thick dashes", "OverlayDashes",
                [](Material& m) { m.Set("_Dash", Vector4(0.05f, 0, 0, 0)); })
ENGINE_MATERIAL("Overlays/Lit", "Lit", [](Material& m) { Paint(m, 1, 1, 1); })
ENGINE_MATERIAL("Overlays/Stroke", "NoteRibbon", [](Material& m) { Paint(m, 1, 0, 0); })
ENGINE_MATERIAL("Overlays/Blink lines", "OverlayLine",
                [](Material& m) { Paint(m, 0.1f, 0.6f, 0.1f); })
ENGINE_MATERIAL("Overlays/Blink faces", "UnlitTransparent",
                [](Material& m) { Tint(m, {0.3f, 0.75f, 0.4f, 0.3f}); })
ENGINE_MATERIAL("Overlays/Blink removed lines", "OverlayLine",
                [](Material& m) { Paint(m, 0.8f, 0.1f, 0.15f); })
ENGINE_MATERIAL("Overlays/Blink removed faces", "UnlitTransparent",
                [](Material& m) { Tint(m, {1, 0.2f, 0.3f, 0.5f}); })

ENGINE_MATERIAL("Pointers/Green", "Lit", [](Material& m) { Paint(m, 0.2f, 0.75f, 0.25f); })
ENGINE_MATERIAL("Pointers/Orange", "Lit", [](Material& m) { Paint(m, 0.95f, 0.55f, 0.1f); })
ENGINE_MATERIAL("Pointers/Yellow", "Lit", [](Material& m) { Paint(m, 1, 0.85f, 0.05f); })
ENGINE_MATERIAL("Pointers/Violet", "Lit", [](Material& m) { Paint(m, 0.55f, 0.2f, 0.7f); })
ENGINE_MATERIAL("Pointers/Steel", "Lit", [](Material& m) { Paint(m, 0.35f, 0.4f, 0.48f); })
ENGINE_MATERIAL("Pointers/Signal", "Lit", [](Material& m) { Paint(m, 0.85f, 0.1f, 0.1f); })
ENGINE_MATERIAL("Pointers/Black", "Unlit", [](Material& m) { Paint(m, 0.02f, 0.02f, 0.02f); })
ENGINE_MATERIAL("Pointers/Faint", "UnlitTransparent",
                [](Material& m) { Paint(m, 0.05f, 0.05f, 0.05f, 0.4f); })
ENGINE_MATERIAL("Pointers/Bubble", "UnlitTransparent",
                [](Material& m) { Paint(m, 0.3f, 0.6f, 1, 0.25f); })
