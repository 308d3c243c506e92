// The section plane's marker: a frame in the plane, with an arrow towards what stays.

#include "content/OverlayIds.h"
#include "content/tools/framework/Toolbox.h"
#include "content/tools/transform/Looks.h"
#include "content/vrui/Solids.h"
#include "engine/scene/Template.h"
#include "notes/T_SectionPlane.h"

using namespace engine;

namespace {

// The outer corners of the frame lie at 0.0315 * 1.414 = 0.0446 from the middle, just within that
// reach. A larger HALF would put them outside it.
constexpr float HALF = 0.03f; // metres; a hand takes the plane up to 4.5 cm from its middle

// Everything scales with half, so the small pointer in the hand and the large markers keep the
// same proportions. A null pane leaves the frame open.
void AddFrame(SceneObject& root, const char* frame, const char* pane, float half = HALF)
{
    const auto cube = Resource<Mesh>("Cube");
    // The extra thickness closes the corners: with half = 0.03 the bars are 0.003 thick and 0.063
    // long, and end at 0.0315, flush with the outer faces of the bars they meet.
    const float thickness = half / 10, length = 2 * half + thickness;
    for (float side : {-half, half}) {
        AddPart(root.transform, "Frame", cube, frame, {side, 0, 0}, {thickness, length, thickness});
        AddPart(root.transform, "Frame", cube, frame, {0, side, 0}, {length, thickness, thickness});
    }
    // The pane reaches to the middle of the bars and has a quarter of their depth, so its edges
    // are hidden inside them.
    if (pane)
        AddPart(root.transform, "Frame", cube, pane, Vector3(0),
                {2 * half, 2 * half, thickness / 4});
    // The arrow leaves the middle along +Z, square to the frame. At full size it is 0.03 long,
    // with a head 0.006 in radius and 0.012 in length.
    arrows::AddStraight(root, frame, Vector3(0), {0, 0, half}, thickness,
                        {.radius = half / 5, .length = half / 2.5f});
}

} // namespace

// The arguments after the id go to AddFrame as they are: frame material, pane material or nullptr,
// and half if it differs from HALF.
#define MARKER(path, id, ...)                                                                      \
    ENGINE_TEMPLATE(path, [](SceneObject& root) {                                                  \
        root.Add<O_Pointer>()->overlay_id = id;                                                    \
        AddFrame(root, __VA_ARGS__);                                                               \
    })
MARKER("Tools/Section Plane Pointer", OV_SECTION_PLANE_TOOL, "Pointers/Orange", nullptr, 0.009f)
MARKER("Notes/Section plane moving", OV_SECTION_PLANE_MOVING, "Pointers/Orange",
       "Notes/Moving pane")
MARKER("Notes/Section plane", OV_SECTION_PLANE, "Pointers/Steel", "Notes/Pane")
MARKER("Notes/Section plane selected", OV_SECTION_PLANE_SELECTED, "Pointers/Signal",
       "Notes/Selected pane")

static void Paint(Material& m, float r, float g, float b, float a)
{
    m.Set("_Color", Color{r, g, b, a});
}
ENGINE_MATERIAL("Notes/Moving pane", "UnlitTransparent",
                [](Material& m) { Paint(m, 1, 0.6f, 0.1f, 0.35f); })
ENGINE_MATERIAL("Notes/Pane", "UnlitTransparent",
                [](Material& m) { Paint(m, 0.35f, 0.5f, 0.7f, 0.3f); })
ENGINE_MATERIAL("Notes/Selected pane", "UnlitTransparent",
                [](Material& m) { Paint(m, 0.9f, 0.1f, 0.15f, 0.35f); })

static const bool SECTION_PLANE = AddTool("Section Plane", [](GrayTool& icon) {
    icon.toolPrefab = Resource<O_Pointer>("Tools/Section Plane Pointer");
    auto tool = icon.object->Add<T_SectionPlane>();
    // The three markers have the same shape and size and differ in colour and overlay id, so the
    // plane does not seem to jump when one replaces another.
    tool->starPlaneMovingPrefab = Resource<O_Pointer>("Notes/Section plane moving");
    tool->starPlaneFixedPrefab = Resource<O_Pointer>("Notes/Section plane");
    tool->starPlaneSelectPrefab = Resource<O_Pointer>("Notes/Section plane selected");
});
